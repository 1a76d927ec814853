#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

class QZipWriter;

// Packs files and folders. The forms with an archive path replace an older archive only when the
// new one is complete.
class Zip
{
public:
    static bool ReadFile(QString path, QByteArray &bytes);
    static bool CompressFile(QString file, QZipWriter &writer, QString prefix);
    static bool CompressFile(QStringList files, QString archive, QString prefix);
    static bool CompressFile(QString file, QString archive, QString prefix);
    static bool CompressFolder(QString folder, QZipWriter &writer, QString prefix);
    static bool CompressFolder(QString folder, QString archive, QString prefix);
};
