#pragma once

#include <QByteArray>
#include <QJsonArray>
#include <QJsonObject>
#include <QJsonValue>
#include <QObject>
#include <QRect>
#include <QString>
#include <string>
#include <sys/time.h>

// General tools: JSON, files, folders, the user, processes, numbers and rectangles. Never made:
// everything is static, and any thread may call it.
class ZTool : public QObject
{
    Q_OBJECT
public:
    explicit ZTool(QObject *parent = nullptr);

    // JSON. A key path such as "a/b" names the member b of the object a.
    static QString JsonToString(const QJsonObject &object); // compact
    static QJsonObject StringToJson(const QString &text);
    static QJsonArray StringToJsonArray(const QString &text);
    static QJsonObject ByteArrayToJson(const QByteArray &bytes);
    // Texts count as decimal numbers (0 when they are none), booleans as 0 or 1.
    static int GetIntValue(const QJsonObject &object, const QString &key, int defaultValue);
    static QJsonValue GetJsonValue(const QString &keyPath, const QJsonObject &object);
    static void SetJsonValue(const QString &keyPath, const QJsonValue &value, QJsonObject &object);
    static void AddJsonObject(QJsonObject &target, const QJsonObject &source, bool overwrite);
    // The second object with the first merged into it; values of the first win.
    static QJsonObject MergeJsonObject(const QJsonObject &first, const QJsonObject &second);
    // A document that somebody else may have changed too, with what happened from `before` to
    // `after`: members that stayed the same there are left alone.
    static QJsonValue WithJsonChanges(const QJsonValue &document, const QJsonValue &before,
                                      const QJsonValue &after);
    static bool JsonToFile(const QJsonObject &object, const QString &path); // compact
    static QJsonObject FileToJson(const QString &path);

    // Files, folders and names. Writing replaces the file whole or not at all.
    static bool ReadFile(const QString &path, QByteArray &data);
    static bool WriteFile(const QString &path, const QByteArray &data);
    // Makes the folder with its parents; true when it exists afterwards. An existing folder is not
    // changed. What root makes belongs to the desktop user.
    static bool mkdir(const QString &path);
    // As root: gives the file to the desktop user. Otherwise nothing, and true.
    static bool Chmod(const QString &path);
    // Where to begin asking for a file or folder: the path itself when it is a folder, else the
    // nearest one above it; the user's home when there is no path.
    static QString NearestFolder(const QString &path);
    static void CheckPath(QString &path); // "\" to "/", "//" to "/"
    static bool CleanDirectory(const QString &folder, bool removeFolder);
    static QString GetOneFilePath(const QString &folder, const QString &suffix);
    static bool GetTempDirectory(char *buffer, int size);
    static bool GetTempDirectory(wchar_t *buffer, int size);
    static bool IsLegalFileName(const QString &name, int maximumLength);
    static QString GetHomePath(bool &found); // of the desktop user, also under sudo

    // Processes and users.
    static bool ExecuteCmd(const char *command, std::string &output);
    static bool ProcessIsAlive(const QString &name, int id);
    static bool Killer(const QString &name, int id);
    static bool IsRoot();
    // Starts a program, given with or without arguments after a blank. False when there is none.
    static bool RunApp(const QString &program, bool unused = false);
    static int gettimeofday(struct timeval *time, struct timezone *zone);

    // Texts and numbers.
    static std::string QString2string(const QString &text, const char *codec);
    static QString STRINGToQString(const std::string &text);
    static std::string QStringToSTRING(const QString &text);
    static QString CreateUUID(); // 36 characters, without braces
    static QString MakePathStringByUUID(const QString &, const QString &, const QString &);
    static QByteArray GenerateRandomString(int length); // no secret: unique names and filler
    static QString ms2string(int milliseconds);
    static QString FileSize2String(quint64 size);
    // -1, 0 or 1; -10 when a text is empty. A missing part is older than 0.
    static int CompareVersion(const QString &first, const QString &second,
                              const QString &separator);
    static int CorrectIntValue(int value, int minimum, int maximum, int defaultValue);
    static int ConvertUnitNumber(const QString &text, int base, int defaultValue); // "50%", "12px"
    static float px2pt(int pixels, int dpi);

    // Rectangles.
    static QRect CenterRect(const QRect &area, const QSize &size); // shrunk to fit, in proportion
    static QRect ReduceRect(const QRect &rectangle, int margin);

    // Check codes. A marked picture carries 42 more bytes at its end, and opens as before.
    static QByteArray GetMd5(const QByteArray &data); // 32 hexadecimal digits; empty for no data
    static QByteArray MakeCheckCode(const QByteArray &data);
    static QString GetFileMd5(const QString &path);
    static bool MakeFileTamperProof(const QString &path); // false leaves the file as it was
    static bool CheckFileTamperProof(const QString &path);

    static QString s_strHomePath;
    static bool s_bRoot;
};
