#pragma once

#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/core/call.h"

#include <functional>
#include <optional>

// Replacing the files of a container. Whatever fails on the way, even the power: the container's
// record never names a file that isn't there.

struct KeyFileKind
{
    CardFileType publicType, privateType;
    size_t publicSize, privateSize;
    bool mayBeThere = false; // files that can't be deleted are written over
};
constexpr KeyFileKind kRsaFiles = {CardFileType::RsaPublic, CardFileType::RsaPrivate, 512, 1000};
constexpr KeyFileKind kSm2Files = {CardFileType::Sm2Public, CardFileType::Sm2Private, 512, 1000};
constexpr KeyFileKind kImportedSm2Files = {CardFileType::Sm2Public, CardFileType::Sm2Private, 256,
                                           256};

// Makes both files anew and lets `fill` put the keys into them; a failure leaves no pair. Whoever
// calls has checked everything else before: the old pair goes first. Needs the user's login.
void ReplaceKeyPair(ContainerCall &container, bool isSignature, const KeyFileKind &kind,
                    ContainerType type, const std::function<void()> &fill);

// A file that anybody may read, to be put back when its replacement fails.
class KeptFile
{
public:
    // What is there under that number, to be made again as that file is described.
    KeptFile(const Token &token, const CardFile &file);
    bool IsThere() const { return m_content.has_value(); }
    uint16_t Number() const { return m_file.id; }
    bool PutBack() const; // false when there was none, or this fails, too

private:
    const Token &m_token;
    CardFile m_file;
    std::optional<SecretBytes> m_content;
};

// Deletes whatever has that number, if the rights suffice; other failures show in what comes next.
void MakeWay(const Token &token, uint16_t file);
