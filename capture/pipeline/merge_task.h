#pragma once

#include "capture/base/rules/merge_order.h"
#include "capture/pipeline/task_records.h"

#include <QSize>

class SafeFile;

// Joins saved pictures into one new file. Needs no thread of its own.
class MergeTask
{
public:
    MergeTask(const MergeOrder &order, const Resolution &dpi, QSize tile)
        : m_order(order), m_dpi(dpi), m_tile(tile)
    {
    }

    // Gives the new file and its tile. False when there is none; nothing is left of it then, and
    // the reason may stand in place of its path.
    bool Run(OnePicture &result) const;

private:
    bool MakeFile(const QString &path) const;
    bool MakePdfOrTif(const QString &path) const;
    bool MakeOfd(const QString &path) const;
    QPixmap MakeTile(const QString &path) const;

    const MergeOrder m_order;
    const Resolution m_dpi;
    const QSize m_tile;
};
