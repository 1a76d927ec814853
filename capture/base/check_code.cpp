// The check codes of ZTool. A marked file ends with 42 bytes: three blanks, four random characters,
// the check code of everything before them, three blanks. Readers of JPEG, PNG and BMP ignore them.
#include "capture/base/ztool.h"

#include "common/safe_file.h"

#include <QCryptographicHash>
#include <QFile>

namespace
{

constexpr int kCodeLength = 32;
constexpr int kCodeOffset = 7;
constexpr int kTrailerLength = 42;
const QByteArray kBlanks = "   ";
const QByteArray kSalt = "V4";

QByteArray CodeOfDigest(const QByteArray &digest)
{
    return digest.toHex().toBase64().left(kCodeLength);
}

// Digest of the next `length` bytes and the salt, without holding the file in memory; empty when
// they can't be read.
QByteArray DigestOf(QFile &file, qint64 length, const QByteArray &salt)
{
    QCryptographicHash hash(QCryptographicHash::Md5);
    QByteArray piece(1 << 18, Qt::Uninitialized);
    while (length > 0) {
        const qint64 count = file.read(piece.data(), qMin<qint64>(length, piece.size()));
        if (count <= 0)
            return QByteArray();
        hash.addData(piece.constData(), static_cast<int>(count));
        length -= count;
    }
    hash.addData(salt);
    return hash.result();
}

} // namespace

QByteArray ZTool::GetMd5(const QByteArray &data)
{
    if (data.isEmpty())
        return QByteArray();
    return QCryptographicHash::hash(data, QCryptographicHash::Md5).toHex();
}

QByteArray ZTool::MakeCheckCode(const QByteArray &data)
{
    if (data.isEmpty())
        return QByteArray();
    return CodeOfDigest(QCryptographicHash::hash(data + kSalt, QCryptographicHash::Md5));
}

QString ZTool::GetFileMd5(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) || file.size() == 0)
        return QString();
    return QString::fromLatin1(DigestOf(file, file.size(), QByteArray()).toHex());
}

bool ZTool::MakeFileTamperProof(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) || file.size() == 0)
        return false;
    const QByteArray digest = DigestOf(file, file.size(), kSalt);
    if (digest.isEmpty())
        return false;
    const QByteArray trailer = kBlanks + GenerateRandomString(4) + CodeOfDigest(digest) + kBlanks;
    return AppendToFile(QFile::encodeName(path).toStdString(), trailer.constData(),
                        static_cast<size_t>(trailer.size()));
}

bool ZTool::CheckFileTamperProof(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) || file.size() <= kTrailerLength)
        return false;
    const qint64 contentLength = file.size() - kTrailerLength;
    const QByteArray digest = DigestOf(file, contentLength, kSalt);
    const QByteArray trailer = file.read(kTrailerLength);
    return !digest.isEmpty() && trailer.size() == kTrailerLength && trailer.startsWith(kBlanks) &&
           trailer.endsWith(kBlanks) &&
           trailer.mid(kCodeOffset, kCodeLength) == CodeOfDigest(digest);
}
