#include "capture/pipeline/imagepro.h"

#include "capture/base/log.h"
#include "capture/base/settings.h"
#include "capture/pipeline/capture_task.h"
#include "capture/pipeline/guarded.h"
#include "capture/pipeline/merge_task.h"
#include "capture/pipeline/result_buttons.h"
#include "capture/pipeline/saving_turn.h"

CSingleImageProThread::CSingleImageProThread(QObject *parent) : QThread(parent)
{
    m_dpi.x = g_iXdpi;
    m_dpi.y = g_iYdpi;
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
        LogError("Json Data is empty, set data for image thread failed.");
        return;
    }
    m_jsTaskData = rules;
    m_iJpgQuality = FromJson<OutputRule>(rules).jpegQuality;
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
        if (IsMerge(m_jsTaskData))
            do_image_merge();
        else
            do_image_process();
    }
    m_savingTurn.reset(); // others wait for it, whatever this task was
    m_bBusy = false;
}

void CSingleImageProThread::TakeSavingTurn()
{
    m_savingTurn = std::make_unique<SavingTurn>(FromJson<OutputRule>(m_jsTaskData).folder);
}

void CSingleImageProThread::do_image_process()
{
    const CaptureOrder order(m_jsTaskData);
    if (order.press.tileGroup < 0) {
        LogError("Module Index Error");
    } else {
        const int group = order.press.tileGroup;
        const bool pages = order.press.forPageList;
        TaskReport report;
        report.earlyLook = [=](const QPixmap &thumbnail) {
            emit sg_scalePictureFinished(group, pages, thumbnail);
        };
        report.picture = [=](const OnePicture &made) {
            emit sg_onePictureFinished(group, pages, made.pixmap, made.strFile, false, false,
                                       made.jsButtons);
        };
        report.trouble = [=](const QString &news) { emit sg_captureTrouble(news); };
        Guarded(__FUNCTION__, [&] {
            CaptureTask task(order, m_dpi, {m_iScaleWidth, m_iScaleHeight}, report);
            task.Run(std::move(m_matBuffer), m_savingTurn.get());
        });
        emit sg_oneTaskFinished(group, pages, false);
    }
    m_matBuffer.release();
    emit sg_taskProcessFinished(std::exchange(m_iTaskId, 0));
}

void CSingleImageProThread::do_image_merge()
{
    auto order = FromJson<MergeOrder>(m_jsTaskData);
    const bool merged = Guarded(__FUNCTION__, [&] {
        OnePicture picture;
        if (!MergeTask(order, m_dpi, {m_iScaleWidth, m_iScaleHeight}).Run(picture)) {
            if (!picture.strFile.isEmpty())
                order.mark.failure = picture.strFile;
            return false;
        }
        constexpr int kNoTileGroup = -1;
        emit sg_onePictureFinished(kNoTileGroup, order.forPageList, picture.pixmap, picture.strFile,
                                   true, true, picture.jsButtons);
        return true;
    });
    const int taskId = std::exchange(m_iTaskId, 0);
    if (merged)
        emit sg_taskProcessFinished(taskId);
    emit sg_mergeProcessFinished(merged, ToJson(order.mark));
    if (!merged)
        emit sg_taskProcessFinished(taskId);
}

void CSingleImageProThread::InitStaticValue(bool force)
{
    MakeResultButtons(force);
}

QJsonObject CSingleImageProThread::GetTemplateJson(TaskType type)
{
    return ResultButton(type);
}
