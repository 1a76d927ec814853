#pragma once

#include "didu/legacy/skf/core/handles.h"
#include "didu/legacy/skf/core/record_file.h"
#include "didu/legacy/skf/core/result_codes.h"
#include "didu/legacy/skf/core/semaphores.h"

#include <memory>
#include <optional>

// Every exported function begins by one of these and does its work while it lives: nobody else uses
// the key meanwhile, the handles are live ones, and commands mean the right application and
// container. They can't be nested: exported functions don't call each other while they have one.
//
//     return Export(__func__, {{"hContainer", hContainer}}, [&] {
//         Require(hContainer && pBlob);
//         ContainerCall call(hContainer);
//         ... ZNCryptReadSM2PubKey(call.token, call.PublicKeyFile(true)) ...
//     });

class DeviceCall
{
public:
    // Objects such as session keys have a device, too: theirs has to be live as well.
    explicit DeviceCall(DEVHANDLE device, ULONG codeWhenGone = SAR_INVALIDPARAMERR);

    const DEVHANDLE handle;

private:
    const LibraryHold m_libraryHold; // this first, then the key
    const std::shared_ptr<SKF_DEV_HANDLE> m_device;
    const SemaphoreHold m_deviceHold;

public:
    SKF_DEV_HANDLE &device;
    Token &token;
};

// Refused when another application has taken the place of this one.
class ApplicationCall : public DeviceCall
{
public:
    explicit ApplicationCall(HAPPLICATION application);

    const ApplicationPlace &Place() const { return IN_GetPinIDAndRight(info.ulAppID); }
    // Must be logged in, and stays so until the call ends: programs that use the hidden area wait,
    // too. Their log-out, between two steps, would leave a key pair or a certificate half replaced.
    void RequireUser() const;

    const HAPPLICATION handle;
    const SKF_APP_INFO info;
    RecordFile records; // as the key has them now

private:
    mutable std::optional<Token::Transaction> m_untilTheEnd;
};

class ContainerCall : public ApplicationCall
{
public:
    // The container is looked up by its name: another one may have got its place since.
    explicit ContainerCall(HCONTAINER container, ULONG codeWhenGone = SAR_FILE_NOT_EXIST);

    // Numbers of its files
    uint16_t Base() const { return static_cast<uint16_t>(info.ulAppID + 16 * index); }
    uint16_t PublicKeyFile(bool isSignature) const { return At(isSignature ? 1 : 4); }
    uint16_t PrivateKeyFile(bool isSignature) const { return At(isSignature ? 2 : 5); }
    uint16_t CertificateFile(bool isSignature) const { return At(isSignature ? 3 : 6); }

    // Keeps a changed record on the key.
    void Update(const SKF_CON_CTX &changed);

    const std::string name;
    const unsigned index; // 0 to 11
    SKF_CON_CTX record;

private:
    uint16_t At(int number) const { return static_cast<uint16_t>(Base() + number); }
};
