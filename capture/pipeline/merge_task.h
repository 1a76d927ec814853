#pragma once

#include "capture/base/rules/merge_order.h"

#include <QSize>

class CSingleImageProThread;
class SafeFile;

// Joins saved pictures into one new file. Lives on its worker's thread for as long as that takes.
class MergeTask
{
public:
    MergeTask(CSingleImageProThread &worker, const MergeOrder &order, QSize tile);

    // Reports the new file. False when there is none; nothing is left of it then.
    bool Run();

private:
    bool MakesPicture() const;
    bool MakeFile(const QString &path);
    bool MakePicture(const QString &path);
    bool MakePdfOrTif(const QString &path);
    bool MakeOfd(const QString &path);
    void ReportPicture(const QString &path);

    CSingleImageProThread &m_worker;
    const MergeOrder m_order;
    const QSize m_tile;
};
