#include "capture/pipeline/saving_turn.h"

#include <QHash>
#include <QList>
#include <QMutex>
#include <QWaitCondition>

namespace
{

// Who waits for which folder, the first one first.
struct Lines
{
    QMutex lock;
    QWaitCondition moved;
    QHash<QString, QList<const SavingTurn *>> byFolder;
};

Lines &AllLines()
{
    static Lines lines;
    return lines;
}

} // namespace

SavingTurn::SavingTurn(const QString &folder) : m_folder(folder)
{
    const QMutexLocker locker(&AllLines().lock);
    AllLines().byFolder[m_folder].append(this);
}

SavingTurn::~SavingTurn()
{
    Lines &lines = AllLines();
    const QMutexLocker locker(&lines.lock);
    QList<const SavingTurn *> &line = lines.byFolder[m_folder];
    line.removeOne(this);
    if (line.isEmpty())
        lines.byFolder.remove(m_folder);
    lines.moved.wakeAll();
}

void SavingTurn::Wait() const
{
    Lines &lines = AllLines();
    const QMutexLocker locker(&lines.lock);
    while (lines.byFolder[m_folder].first() != this)
        lines.moved.wait(&lines.lock);
}
