#pragma once

#include <QJsonObject>
#include <QSize>
#include <QStringList>

class CSingleImageProThread;
class SafeFile;

// Joins saved pictures into one new file. Lives on its worker's thread for as long as that takes.
class MergeTask
{
public:
    MergeTask(CSingleImageProThread &worker, const QJsonObject &rules, QSize tile);

    // Reports the new file. False when there is none; nothing is left of it then.
    bool Run();

private:
    enum Kind
    {
        TOP_BOTTOM = 0,
        LEFT_RIGHT = 1,
        PDF = 2,
        TIF = 3,
        OFD = 4
    };

    bool MakeFile(const QString &path);
    bool MakePicture(const QString &path);
    bool MakePdfOrTif(const QString &path);
    bool MakeOfd(const QString &path);
    void ReportPicture(const QString &path);

    CSingleImageProThread &m_worker;
    const QJsonObject m_rules;
    const int m_kind;
    const QStringList m_sources;
    const QSize m_tile;
};
