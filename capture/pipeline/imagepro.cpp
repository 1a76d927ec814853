#include "capture/pipeline/imagepro.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/capture_task.h"
#include "capture/pipeline/guarded.h"
#include "capture/pipeline/merge_task.h"
#include "capture/pipeline/saving_turn.h"

#include <QReadWriteLock>

CSingleImageProThread::CSingleImageProThread(QObject *parent) : QThread(parent)
{
    InitStaticValue(false);
}

CSingleImageProThread::~CSingleImageProThread()
{
    wait();
}

void CSingleImageProThread::SetSrcImage(cv::Mat frame)
{
    m_matBuffer = frame;
}

void CSingleImageProThread::SetTaskData(QJsonObject rules)
{
    if (rules.isEmpty()) {
        v4Log("Error: Json Data is empty, set data for image thread failed.", __FUNCTION__,
              __LINE__);
        return;
    }
    m_jsTaskData = rules;
}

void CSingleImageProThread::SetTaskId(int id)
{
    m_iTaskId = id;
}

void CSingleImageProThread::SetScaleSize(int width, int height)
{
    m_iScaleWidth = width;
    m_iScaleHeight = height;
}

void CSingleImageProThread::run()
{
    m_bBusy = true;
    if (!m_jsTaskData.isEmpty()) {
        // Here and not where the task comes from: a network folder may take a minute to answer.
        const QString folder = m_jsTaskData["SavePath"].toString(".");
        if (!ZTool::mkdir(folder))
            emit sg_savePathMissing(folder);
        if (m_jsTaskData["MultiType"].toInt(-1) < 0)
            do_image_process();
        else
            do_image_merge();
    }
    m_savingTurn.reset(); // others wait for it, whatever this task was
    m_bBusy = false;
}

void CSingleImageProThread::TakeSavingTurn()
{
    m_savingTurn = std::make_unique<SavingTurn>(m_jsTaskData["SavePath"].toString());
}

void CSingleImageProThread::do_image_process()
{
    const int id = m_jsTaskData["ModuleIdx"].toInt(-1);
    if (id < 0) {
        v4Log("Module Index Error", __FUNCTION__, __LINE__);
    } else {
        m_iJpgQuality = m_jsTaskData["JpgQuality"].toInt(90);
        Guarded(__FUNCTION__, [this] {
            CaptureTask task(*this, m_jsTaskData, {m_iScaleWidth, m_iScaleHeight});
            task.Run(std::move(m_matBuffer), m_savingTurn.get());
            return true;
        });
        emit sg_oneTaskFinished(id, m_jsTaskData["Multipage"].toBool(), false);
    }
    m_matBuffer.release();
    emit sg_taskProcessFinished(std::exchange(m_iTaskId, 0));
}

void CSingleImageProThread::do_image_merge()
{
    QJsonObject data{{"IsCardMerge", m_jsTaskData["IsCardMerge"].toBool()}};
    if (m_jsTaskData.contains("PairNumber"))
        data["PairNumber"] = m_jsTaskData["PairNumber"];

    m_iJpgQuality = m_jsTaskData["JpgQuality"].toInt(90);
    const bool merged = Guarded(__FUNCTION__, [this] {
        return MergeTask(*this, m_jsTaskData, {m_iScaleWidth, m_iScaleHeight}).Run();
    });
    const int taskId = std::exchange(m_iTaskId, 0);
    if (merged)
        emit sg_taskProcessFinished(taskId);
    emit sg_mergeProcessFinished(merged, data);
    if (!merged)
        emit sg_taskProcessFinished(taskId);
}

namespace
{

struct ButtonTemplates
{
    QReadWriteLock lock;
    QJsonObject m_sJsTemplateBarcode, m_sJsTemplateOCR;
};

ButtonTemplates &Templates()
{
    static ButtonTemplates templates;
    return templates;
}

QJsonObject MakeTemplate(const char *icon, const QString &tooltip)
{
    const QString path = QString(":/image/%1/%2").arg(g_szUiName, icon);
    return {{"icon", path + ".png"},
            {"iconHover", path + "_hover.png"},
            {"tooltip", tooltip},
            {"width", 24},
            {"height", 24}};
}

} // namespace

void CSingleImageProThread::InitStaticValue(bool force)
{
    ButtonTemplates &templates = Templates();
    QWriteLocker lock(&templates.lock);
    if (!templates.m_sJsTemplateBarcode.isEmpty() && !force)
        return;
    templates.m_sJsTemplateBarcode =
        MakeTemplate("mini_barcode", tr("Barcode, click to view result"));
    templates.m_sJsTemplateOCR = MakeTemplate("mini_ocr_wait", tr("OCR waitting"));
}

QJsonObject CSingleImageProThread::GetTemplateJson(TaskType type)
{
    ButtonTemplates &templates = Templates();
    QReadLocker lock(&templates.lock);
    if (type == TASK_BARCODE)
        return templates.m_sJsTemplateBarcode;
    return type == TASK_OCR ? templates.m_sJsTemplateOCR : QJsonObject();
}
