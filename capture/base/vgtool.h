#pragma once

#include <QByteArray>
#include <QJsonObject>
#include <QString>

// Tools around the brand data file, which carries the settings of one product line, and the check
// code that binds it to an executable. Everything is static; outputs stay unchanged on failure.
// An empty key selects the default one.
class VGTool
{
public:
    // Result codes of the functions that give an int and take a key.
    enum Result
    {
        Done = 0,
        OutputNotWritten = 2,
        InputUnreadable = 3,
        CipherFailed = 4,
        NoInput = 7
    };

    static bool ReadFile(const QString &path, QByteArray &data);
    static bool WriteFile(const QString &path, const QByteArray &data);
    static QJsonObject FileToJson(const QString &path);
    static bool JsonToFile(const QJsonObject &object, const QString &path); // indented
    static QString GetMd5(const QByteArray &data);
    static QString GetFileMd5(const QString &path);
    static QByteArray GenerateRandomString(int count);

    static int DecodeFileToData(const QString &path, QByteArray &data, const QByteArray &key);
    static int EncodeFileToData(const QString &path, QByteArray &data, const QByteArray &key);
    static int EncodeDataToFile(const QString &path, const QByteArray &data, const QByteArray &key);

    // Depends on every byte of the file and on the salt; -1 when the file is unreadable or empty.
    static int GenerateCheckCode(const QString &path, QByteArray &code, const QString &salt,
                                 int length);
    // Offset of the first occurrence; -1 empty code, -2 unreadable or too short, -3 not found.
    static qint64 SearchCheckCode(const QString &path, const QByteArray &code);
    // Overwrites in place; -1 not opened or not written, -2 offset not below the file's size.
    static int WriteFileAddress(const QString &path, const QByteArray &data, int offset);
    static QJsonObject GenerateBuildInfo(qint64 address, int length, const QString &salt);

    static bool SearchBinary(const QByteArray &data, int start, int &position,
                             const QByteArray &pattern);
    static bool IsLittleEndian();

    // Class identifiers: a record of ClsidBinarySize() bytes and its text of 36 characters.
    static bool ClsidToString(const void *record, char *text);
    static bool ClsidStringToBinary(const char *text, unsigned char *record);
    static int ClsidBinarySize();
};

unsigned char HexAsciiToByte(char high, char low);
