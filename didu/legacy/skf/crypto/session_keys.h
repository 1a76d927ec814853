#pragma once

#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/crypto/cipher_stream.h"

#include <optional>

// The session keys and MACs behind callers' handles. A key lies here, or in a session of the card
// when only that can use it.

struct SYM_KEY_INFO
{
    DEVHANDLE hDev;
    CipherChoice choice;
    SecretBytes bKey;                  // empty when the card alone has it
    std::shared_ptr<KeyOnCard> onCard; // null when the host does everything

    std::optional<CipherStream> stream; // since Sym_AlgInit

    // Output that is still to be fetched: by whoever asked for its length or had too little room.
    // Where there is none, the piece that gave none tells whether the next call repeats it.
    struct Waiting
    {
        SecretBytes output;
        SecretBytes piece;
        bool hasEnd = false;
    };
    std::optional<Waiting> waiting;
};

struct MAC_KEY_INFO
{
    HANDLE hKeyHandle;
    CipherStream stream;
    SecretBytes bLast; // the last block
};

HandleTable<SYM_KEY_INFO> &SessionKeys();
HandleTable<MAC_KEY_INFO> &Macs();

// A key of 16 bytes at least, 8 for DES, whose rest doesn't count.
HANDLE Sym_ImportKey(const DeviceCall &call, const CipherChoice &choice, const ByteView &key);
// One that the card made and keeps.
HANDLE SymAddInfo(const DeviceCall &call, const CipherChoice &choice, uint8_t session);

// Begins anew; a failure leaves the key as it was, but for output that waited.
void Sym_AlgInit(const Token &token, SYM_KEY_INFO &key, const CipherStream::Start &start);

// The calls that concern a session key begin by this one: its device must be live.
class KeyCall
{
public:
    explicit KeyCall(HANDLE key);

private:
    const std::shared_ptr<SYM_KEY_INFO> m_key;
    const DeviceCall m_call;

public:
    SYM_KEY_INFO &key;
    const DeviceCall &device;
    const Token &token;
};
