#include "capture/pipeline/merge_task.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/ofd/ofd_document.h"
#include "capture/pipeline/output_name.h"
#include "common/safe_file.h"

MergeTask::MergeTask(CSingleImageProThread &worker, const MergeOrder &order, QSize tile)
    : m_worker(worker), m_order(order), m_tile(tile)
{
}

bool MergeTask::MakesPicture() const
{
    return m_order.kind == MERGE_TOP_BOTTOM || m_order.kind == MERGE_LEFT_RIGHT;
}

bool MergeTask::Run()
{
    if (m_order.kind < MERGE_TOP_BOTTOM || m_order.kind > MERGE_OFD || m_order.sources.isEmpty())
        return false;
    for (;;) {
        const OutputName name = ClaimOutputPath(m_order);
        if (name.Path().isEmpty()) {
            v4Log("Can not get file name when run multi page process.", __FUNCTION__, __LINE__);
            return false;
        }
        if (MakeFile(name.Path())) {
            ReportPicture(name.Path());
            return true;
        }
        if (!PathIsTaken(name.Path())) // else another program was quicker
            return false;
    }
}

bool MergeTask::MakeFile(const QString &path)
{
    if (MakesPicture())
        return MakePicture(path);

    // The documents' makers replace what they find, so they get a name of their own.
    SafeFile file(path.toUtf8().toStdString());
    const QString temporary = QString::fromStdString(file.TemporaryPath());
    const bool made = m_order.kind == MERGE_OFD ? MakeOfd(temporary) : MakePdfOrTif(temporary);
    if (!made || !file.Commit(SafeFile::Existing::Keep))
        return false;
    ZTool::Chmod(path);
    return true;
}

bool MergeTask::MakePicture(const QString &path)
{
    return m_order.sources.size() == 2 &&
           m_worker.MergeImage(m_order.sources[0], m_order.sources[1], path, m_order.kind,
                               m_order.margin, m_order.asA4);
}

bool MergeTask::MakePdfOrTif(const QString &path)
{
    ZHPdf document;
    if (m_order.kind == MERGE_TIF)
        ZHPdf::SetTiffParameter(m_worker.GetResolution().x, m_worker.GetResolution().y, -1);
    for (int i = 0; i < m_order.sources.size(); ++i)
        document.MakeMultiPageFile(m_order.sources[i].toUtf8().constData(), i, ZHPdf::ADD);
    const int result = document.MakeMultiPageFile(path.toUtf8().constData(), 0, ZHPdf::MAKE);
    if (result != ZHPdf::DONE)
        v4Log(QString("Failed: tif/pdf, error:%1").arg(result), __FUNCTION__, __LINE__);
    return result == ZHPdf::DONE;
}

bool MergeTask::MakeOfd(const QString &path)
{
    OFDDocument document;
    for (const QString &source : m_order.sources) {
        if (!document.AddPage(source)) {
            v4Log("add ofd page failed", __FUNCTION__, __LINE__);
            return false;
        }
    }
    if (!document.Save(path)) {
        v4Log("Save ofd document failed.", __FUNCTION__, __LINE__);
        return false;
    }
    return true;
}

void MergeTask::ReportPicture(const QString &path)
{
    const QSize half = m_tile / 2;
    const bool isPicture = MakesPicture();
    const char *const icon =
        m_order.kind == MERGE_TIF ? ":/image/%1/tif_document.png" : ":/image/%1/ocr_double_pdf.png";
    const QString shown = isPicture ? path : QString(icon).arg(g_szUiName);
    const QSize size = isPicture ? m_tile : half;

    QPixmap tile;
    if (!CSingleImageProThread::ScaleImage(shown, tile, size.width(), size.height())) {
        v4Log("Scale failed.", __FUNCTION__, __LINE__);
        tile = CSingleImageProThread::GetNoScaleImage(half.width(), half.height());
    }
    constexpr int kNoTileGroup = -1;
    emit m_worker.sg_onePictureFinished(kNoTileGroup, m_order.forPageList, tile, path, true, true,
                                        {});
}
