#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/session_keys.h"

#include <algorithm>

// The MAC is the last block of a chained encipherment, whatever mode the key itself has.

namespace
{

constexpr ULONG kMac = 16;
constexpr size_t kPiece = 32 * 1024;

std::shared_ptr<MAC_KEY_INFO> LiveMac(HANDLE handle)
{
    std::shared_ptr<MAC_KEY_INFO> mac = Macs().Find(handle);
    Require(mac != nullptr);
    return mac;
}

struct MacCall
{
    explicit MacCall(HANDLE handle) : mac(LiveMac(handle)), key(mac->hKeyHandle) {}

    void Update(ByteView data) const
    {
        SecretBytes output(std::min(data.size, kPiece) + kMac);
        while (data.size > 0) {
            const ByteView piece = data.First(std::min(data.size, kPiece));
            data = data.From(piece.size);
            const size_t length = mac->stream.Update(key.token, piece, output.data());
            if (length >= kMac)
                mac->bLast = ByteView(output).First(length).Last(kMac).Copy();
        }
    }

    // SAR_INDATAERR unless all data were whole blocks
    const SecretBytes &Final() const
    {
        mac->stream.Final(key.token);
        Require(!mac->bLast.empty(), SAR_FAIL);
        return mac->bLast;
    }

    const std::shared_ptr<MAC_KEY_INFO> mac;
    const KeyCall key;
};

// Nothing is computed before there is room for it.
bool HasRoom(const BYTE *buffer, ULONG *length)
{
    const bool fits = *length >= kMac;
    *length = kMac;
    Require(!buffer || fits, SAR_BUFFER_TOO_SMALL);
    return buffer != nullptr;
}

} // namespace

ULONG SKF_MacInit(HANDLE hKey, const BLOCKCIPHERPARAM *pMacParam, HANDLE *phMac)
{
    return Export(__func__, {{"hKey", hKey}}, [&] {
        Require(pMacParam && phMac && pMacParam->PaddingType == 0 && pMacParam->IVLen == kMac);
        const KeyCall call(hKey);
        CipherChoice choice = call.key.choice;
        choice.mode = CipherChoice::Cbc;
        *phMac = Macs().Add(
            std::make_shared<MAC_KEY_INFO>(MAC_KEY_INFO{hKey,
                                                        {call.token,
                                                         choice,
                                                         call.key.onCard,
                                                         call.key.bKey,
                                                         {true, false, {pMacParam->IV, kMac}}},
                                                        {}}));
    });
}

ULONG SKF_Mac(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen, BYTE *pbMacData, ULONG *pulMacLen)
{
    return Export(__func__, {{"hMac", hMac}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hMac && pbData && ulDataLen > 0 && pulMacLen);
        const MacCall call(hMac);
        if (!HasRoom(pbMacData, pulMacLen))
            return;
        call.Update({pbData, ulDataLen});
        GiveBytes(call.Final(), pbMacData, pulMacLen);
    });
}

ULONG SKF_MacUpdate(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen)
{
    return Export(__func__, {{"hMac", hMac}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hMac && pbData && ulDataLen > 0);
        MacCall(hMac).Update({pbData, ulDataLen});
    });
}

ULONG SKF_MacFinal(HANDLE hMac, BYTE *pbMacData, ULONG *pulMacDataLen)
{
    return Export(__func__, {{"hMac", hMac}}, [&] {
        Require(hMac && pulMacDataLen);
        const MacCall call(hMac);
        if (HasRoom(pbMacData, pulMacDataLen))
            GiveBytes(call.Final(), pbMacData, pulMacDataLen);
    });
}
