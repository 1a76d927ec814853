#include "capture/pipeline/ocr_task_manager.h"

#include "capture/base/log.h"
#include "capture/base/settings.h"

ZOCRThread::ZOCRThread(QObject *parent) : QThread(parent) {}

ZOCRThread::~ZOCRThread()
{
    wait();
}

void ZOCRThread::SetTask(OCR_TASK task, bool start)
{
    m_task = task;
    m_busy = true;
    if (start)
        QThread::start();
}

int ZOCRThread::ExecTask(QJsonObject &task)
{
    task["result"] = QJsonObject{
        {"success", false},
        {"ErrorMsg", tr("current OCR engine does not support current operating system for the time "
                        "being.")}};
    return 0;
}

void ZOCRThread::run()
{
    m_busy = true;
    ExecTask(m_task.jsTask);
    emit sg_taskFinished(m_task.jsTask, m_task.pModule);
    m_busy = false;
}

int ZOCRThread::do_abbyy_ocr(QJsonObject &)
{
    return 0;
}

int ZOCRThread::do_abbyy_merge_ocr(QJsonObject &)
{
    return 0;
}

int ZOCRThread::do_quorin_ocr(QJsonObject &)
{
    return 0;
}

ZOCRThreadManager::ZOCRThreadManager(QObject *parent) : QThread(parent)
{
    for (int i = 0; i < g_iOcrThreadCount; ++i) {
        auto *worker = new ZOCRThread(this);
        connect(
            worker, &QThread::finished, this, [this] { m_dispatcher.Wake(); },
            Qt::DirectConnection);
        m_workers.append(worker);
    }
}

ZOCRThreadManager::~ZOCRThreadManager()
{
    Stop();
    qDeleteAll(m_workers); // each waits for its task
}

void ZOCRThreadManager::AddTask(OCR_TASK task)
{
    AddTask(QList<OCR_TASK>{task});
}

void ZOCRThreadManager::AddTask(QList<OCR_TASK> tasks)
{
    {
        QWriteLocker lock(&m_lock);
        m_tasks.append(tasks);
    }
    m_dispatcher.Wake();
}

bool ZOCRThreadManager::PickOneTask(OCR_TASK &task)
{
    QWriteLocker lock(&m_lock);
    if (m_tasks.isEmpty())
        return false;
    task = m_tasks.takeFirst();
    return true;
}

void ZOCRThreadManager::Stop()
{
    m_dispatcher.Stop();
    quit();
    wait();
}

int ZOCRThreadManager::GetThreadCount() const
{
    return m_workers.size();
}

ZOCRThread *ZOCRThreadManager::GetWorkThread(int index) const
{
    return m_workers.value(index, nullptr);
}

void ZOCRThreadManager::run()
{
    if (m_workers.isEmpty()) {
        LogError(QString("OCR process thread count %1").arg(m_workers.size()));
        return;
    }
    m_dispatcher.Run(m_workers, TaskDispatcher::AtStop::DropWaitingTasks,
                     [this](ZOCRThread &worker) {
                         OCR_TASK task;
                         if (!PickOneTask(task))
                             return false;
                         worker.SetTask(task, true);
                         return true;
                     });
}
