#include "capture/pipeline/merge_task.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/ofd/ofd_document.h"
#include "capture/pipeline/output_name.h"
#include "common/safe_file.h"

#include <QVariant>

MergeTask::MergeTask(CSingleImageProThread &worker, const QJsonObject &rules, QSize tile)
    : m_worker(worker),
      m_rules(rules),
      m_kind(rules["MultiType"].toInt(-1)),
      m_sources(rules["MultiSrc"].toVariant().toStringList()),
      m_tile(tile)
{
}

bool MergeTask::Run()
{
    if (m_kind < TOP_BOTTOM || m_kind > OFD || m_sources.isEmpty())
        return false;
    for (;;) {
        const OutputName name = ClaimOutputPath(m_rules);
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
    if (m_kind == TOP_BOTTOM || m_kind == LEFT_RIGHT)
        return MakePicture(path);

    // The documents' makers replace what they find, so they get a name of their own.
    SafeFile file(path.toUtf8().toStdString());
    const QString temporary = QString::fromStdString(file.TemporaryPath());
    const bool made = m_kind == OFD ? MakeOfd(temporary) : MakePdfOrTif(temporary);
    if (!made || !file.Commit(SafeFile::Existing::Keep))
        return false;
    ZTool::Chmod(path);
    return true;
}

bool MergeTask::MakePicture(const QString &path)
{
    return m_sources.size() == 2 &&
           m_worker.MergeImage(m_sources[0], m_sources[1], path, m_kind,
                               m_rules["MergeMargin"].toInt(), m_rules["MergeAsA4"].toBool());
}

bool MergeTask::MakePdfOrTif(const QString &path)
{
    ZHPdf document;
    if (m_kind == TIF)
        ZHPdf::SetTiffParameter(g_iXdpi, g_iYdpi, -1);
    for (int i = 0; i < m_sources.size(); ++i)
        document.MakeMultiPageFile(m_sources[i].toUtf8().constData(), i, ZHPdf::ADD);
    const int result = document.MakeMultiPageFile(path.toUtf8().constData(), 0, ZHPdf::MAKE);
    if (result != ZHPdf::DONE)
        v4Log(QString("Failed: tif/pdf, error:%1").arg(result), __FUNCTION__, __LINE__);
    return result == ZHPdf::DONE;
}

bool MergeTask::MakeOfd(const QString &path)
{
    OFDDocument document;
    for (const QString &source : m_sources) {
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
    const bool isPicture = m_kind == TOP_BOTTOM || m_kind == LEFT_RIGHT;
    const char *const icon =
        m_kind == TIF ? ":/image/%1/tif_document.png" : ":/image/%1/ocr_double_pdf.png";
    const QString shown = isPicture ? path : QString(icon).arg(g_szUiName);
    const QSize size = isPicture ? m_tile : half;

    QPixmap tile;
    if (!CSingleImageProThread::ScaleImage(shown, tile, size.width(), size.height())) {
        v4Log("Scale failed.", __FUNCTION__, __LINE__);
        tile = CSingleImageProThread::GetNoScaleImage(half.width(), half.height());
    }
    constexpr int kNoTileGroup = -1;
    emit m_worker.sg_onePictureFinished(kNoTileGroup, m_rules["OutputMultiList"].toBool(), tile,
                                        path, true, true, {});
}
