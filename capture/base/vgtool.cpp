#include "capture/base/vgtool.h"

#include "capture/base/cipher_keys.h"
#include "capture/base/ztool.h"
#include "common/encryption_manager.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDebug>
#include <QFile>
#include <QJsonDocument>
#include <QMessageAuthenticationCode>
#include <cstring>
#include <string>

bool VGTool::ReadFile(const QString &path, QByteArray &data)
{
    return ZTool::ReadFile(path, data);
}

bool VGTool::WriteFile(const QString &path, const QByteArray &data)
{
    return ZTool::WriteFile(path, data);
}

QJsonObject VGTool::FileToJson(const QString &path)
{
    return ZTool::FileToJson(path);
}

bool VGTool::JsonToFile(const QJsonObject &object, const QString &path)
{
    return !object.isEmpty() && WriteFile(path, QJsonDocument(object).toJson());
}

QString VGTool::GetMd5(const QByteArray &data)
{
    return ZTool::GetMd5(data);
}

QString VGTool::GetFileMd5(const QString &path)
{
    return ZTool::GetFileMd5(path);
}

QByteArray VGTool::GenerateRandomString(int count)
{
    return ZTool::GenerateRandomString(count);
}

using Cipher = bool (*)(const void *, uint32_t, const char *, void *);

static bool Transform(Cipher cipher, const QByteArray &data, const QByteArray &key,
                      QByteArray &result)
{
    const std::string usedKey = key.isEmpty() ? BrandFileKey() : key.toStdString();
    QByteArray output(data.size(), Qt::Uninitialized);
    if (!cipher(data.constData(), static_cast<uint32_t>(data.size()), usedKey.c_str(),
                output.data()))
        return false;
    result = output;
    return true;
}

static int TransformFile(Cipher cipher, const QString &path, const QByteArray &key,
                         QByteArray &result)
{
    QByteArray content;
    if (!VGTool::ReadFile(path, content) || content.isEmpty())
        return VGTool::InputUnreadable;
    return Transform(cipher, content, key, result) ? VGTool::Done : VGTool::CipherFailed;
}

int VGTool::DecodeFileToData(const QString &path, QByteArray &data, const QByteArray &key)
{
    return TransformFile(CEncryptionManager::DecryptVigenere, path, key, data);
}

int VGTool::EncodeFileToData(const QString &path, QByteArray &data, const QByteArray &key)
{
    return TransformFile(CEncryptionManager::EncryptVigenere, path, key, data);
}

int VGTool::EncodeDataToFile(const QString &path, const QByteArray &data, const QByteArray &key)
{
    if (path.isEmpty() || data.isEmpty())
        return NoInput;
    QByteArray enciphered;
    if (!Transform(CEncryptionManager::EncryptVigenere, data, key, enciphered))
        return CipherFailed;
    return WriteFile(path, enciphered) ? Done : OutputNotWritten;
}

// An asterisk, as many letters as it takes, an asterisk. The letters come from a keyed digest of
// file and salt, run over a counter.
int VGTool::GenerateCheckCode(const QString &path, QByteArray &code, const QString &salt,
                              int length)
{
    QByteArray content;
    if (length < 1 || !ReadFile(path, content) || content.isEmpty())
        return -1;
    const QByteArray seed = QMessageAuthenticationCode::hash(
        content, "VidorraV4 brand data:" + salt.toUtf8(), QCryptographicHash::Sha256);
    QByteArray letters = "*";
    for (int block = 0; letters.size() < length; ++block)
        letters += QMessageAuthenticationCode::hash(QByteArray::number(block), seed,
                                                    QCryptographicHash::Sha256)
                       .toBase64(QByteArray::OmitTrailingEquals);
    letters.truncate(length);
    letters[length - 1] = '*';
    code = letters;
    return 0;
}

qint64 VGTool::SearchCheckCode(const QString &path, const QByteArray &code)
{
    if (code.isEmpty())
        return -1;
    QByteArray content;
    if (!ReadFile(path, content) || content.size() < code.size())
        return -2;
    const int position = content.indexOf(code);
    return position < 0 ? -3 : position;
}

int VGTool::WriteFileAddress(const QString &path, const QByteArray &data, int offset)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadWrite | QIODevice::ExistingOnly))
        return -1;
    if (offset < 0 || offset >= file.size())
        return -2;
    const bool written = file.seek(offset) && file.write(data) == data.size() && file.flush();
    return written ? 0 : -1;
}

QJsonObject VGTool::GenerateBuildInfo(qint64 address, int length, const QString &salt)
{
    if (address < 1 || length < 1)
        return QJsonObject();
    return {{"check_code_address", address},
            {"check_code_length", length},
            {"salt", salt},
            {"tool_version", "191018"},
            {"build_date", QDateTime::currentDateTime().toString("yyyyMMddhhmmss")}};
}

bool VGTool::SearchBinary(const QByteArray &data, int start, int &position,
                          const QByteArray &pattern)
{
    if (data.isEmpty() || pattern.isEmpty() || start < 0)
        return false;
    position = data.indexOf(pattern, start);
    return position >= 0;
}

bool VGTool::IsLittleEndian()
{
    return true;
}

namespace
{

struct ClassIdentifier
{
    quint64 first; // the low 32 bits count
    quint16 second;
    quint16 third;
    quint8 rest[8];
};
static_assert(sizeof(ClassIdentifier) == 24, "callers keep records of this size");

} // namespace

int VGTool::ClsidBinarySize()
{
    return sizeof(ClassIdentifier);
}

bool VGTool::ClsidToString(const void *record, char *text)
{
    if (!record || !text)
        return false;
    ClassIdentifier id;
    memcpy(&id, record, sizeof id);
    const quint8 *rest = id.rest;
    snprintf(text, 37, "%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X",
             static_cast<quint32>(id.first), id.second, id.third, rest[0], rest[1], rest[2],
             rest[3], rest[4], rest[5], rest[6], rest[7]);
    return true;
}

bool VGTool::ClsidStringToBinary(const char *text, unsigned char *record)
{
    if (!text || !record)
        return false;
    QByteArray digits = text;
    if (digits.size() == 36) {
        for (int dash : {23, 18, 13, 8}) {
            if (digits[dash] != '-')
                return false;
            digits.remove(dash, 1);
        }
    }
    if (digits.size() != 32)
        return false;

    unsigned char bytes[16];
    for (int i = 0; i < 16; ++i)
        bytes[i] = HexAsciiToByte(digits[2 * i], digits[2 * i + 1]);
    ClassIdentifier id{};
    id.first = quint32(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    id.second = static_cast<quint16>(bytes[4] << 8 | bytes[5]);
    id.third = static_cast<quint16>(bytes[6] << 8 | bytes[7]);
    memcpy(id.rest, bytes + 8, sizeof id.rest);
    memcpy(record, &id, sizeof id);

    // A character that is no digit was read as 0 and shows now.
    char formatted[37];
    ClsidToString(record, formatted);
    if (QByteArray(formatted).replace('-', "").compare(digits, Qt::CaseInsensitive) == 0)
        return true;
    qDebug().noquote() << QString("Warning:%1 != %2").arg(QString(text), QString(formatted));
    return false;
}

static unsigned char HexDigit(char character)
{
    if (character >= '0' && character <= '9')
        return static_cast<unsigned char>(character - '0');
    if (character >= 'A' && character <= 'F')
        return static_cast<unsigned char>(character - 'A' + 10);
    if (character >= 'a' && character <= 'f')
        return static_cast<unsigned char>(character - 'a' + 10);
    return 0;
}

unsigned char HexAsciiToByte(char high, char low)
{
    return static_cast<unsigned char>(HexDigit(high) << 4 | HexDigit(low));
}
