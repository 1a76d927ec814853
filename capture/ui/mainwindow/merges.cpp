#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/pipeline/imagepro.h"
#include "capture/ui/list/image_list_widget.h"

#include <QDateTime>
#include <QFileInfo>

namespace
{

constexpr int kMinimumSpacing = 600; // between two captures or merges, in milliseconds
constexpr int kLastMergeNumber = 65534;

} // namespace

// The name without folder and ending; empty when there is to be no merge. The user knows why then.
QString VidorraQTMainWindow::GetMergedFileName(const MergeSettings &settings)
{
    if (settings.nameRule == CUSTOM_NAME)
        return GetCustomFileNameByPopDlg();
    if (settings.nameRule != RUNNING_NUMBER && settings.nameRule != TIME_STAMP)
        return QString();

    const QString &prefix = settings.namePrefix;
    if (!prefix.isEmpty() && !CSingleImageProThread::IsLegalFileName(prefix, 260)) {
        v4Log(tr("Error: Merged file name prefix (%1) contains illegal characters, please re-set "
                 "it and try again.")
                  .arg(prefix),
              "GetMergedFileName", __LINE__);
        Tell(tr("Error"), tr("Error: Merged file name prefix contains illegal characters, please "
                             "re-set it and try again."));
        return QString();
    }
    if (settings.nameRule == TIME_STAMP)
        return prefix + QDateTime::currentDateTime().toString("yyyyMMddhhmmss");

    static int number = 0; // shared by all merges since the program's start
    const QString name = prefix + QString("%1").arg(number, 4, 10, QChar('0'));
    number = number == kLastMergeNumber ? 0 : number + 1;
    return name;
}

// The selected pictures in page order; none when they can't be merged.
QStringList VidorraQTMainWindow::PicturesToMerge(int iCount)
{
    if (!MinimumTimePassed(kMinimumSpacing))
        return {};
    const QStringList files = m_pMultiPageList->GetAllSelectedFileName();
    if (files.isEmpty())
        return {};
    if (iCount > 0 && files.size() != iCount) {
        Tell(tr("error"), tr("Wrong Pictures Count For Merging"));
        return {};
    }
    for (const QString &file : files) {
        if (QFileInfo(file).suffix().compare("pdf", Qt::CaseInsensitive) == 0) {
            Tell(tr("error"), tr("Can not merge image with %1 file.").arg("pdf"));
            return {};
        }
    }
    return files;
}

void VidorraQTMainWindow::MergePictures(MergeKind kind, int iFileType, const MergeFolder &folder)
{
    const bool isPair = kind == MERGE_TOP_BOTTOM || kind == MERGE_LEFT_RIGHT;
    const QStringList files = PicturesToMerge(isPair ? 2 : 0);
    if (files.isEmpty())
        return;
    const auto settings = Settings<MergeSettings>();
    const QString name = GetMergedFileName(settings);
    if (name.isEmpty())
        return;

    MergeOrder order;
    order.kind = kind;
    order.sources = files;
    order.folder = folder.In(settings, GetImageRootDir);
    order.fileType = iFileType;
    order.nameRule = CUSTOM_NAME;
    order.customName = name;
    if (isPair) {
        order.margin =
            kind == MERGE_TOP_BOTTOM ? settings.topBottomMargin : settings.leftRightMargin;
        order.asA4 = settings.asA4.value_or(false);
    }
    AddImageTask(cv::Mat(), ToJson(order));
}

void VidorraQTMainWindow::on_mergeTB()
{
    MergePictures(MERGE_TOP_BOTTOM, FORMAT_JPG, kCardFolder);
}

void VidorraQTMainWindow::on_mergeLF()
{
    MergePictures(MERGE_LEFT_RIGHT, FORMAT_JPG, kCardFolder);
}

void VidorraQTMainWindow::on_makeMultiPagePDF()
{
    MergePictures(MERGE_PDF, FORMAT_PDF, kPdfFolder);
}

void VidorraQTMainWindow::on_makeMultiPageTIF()
{
    MergePictures(MERGE_TIF, FORMAT_TIF, kTifFolder);
}

void VidorraQTMainWindow::on_mergeOfd()
{
    MergePictures(MERGE_OFD, FORMAT_OFD, kOfdFolder);
}

void VidorraQTMainWindow::on_mergeWord()
{
    DoOCRMerge(0);
}

void VidorraQTMainWindow::on_mergeDoublePdf()
{
    DoOCRMerge(1);
}

void VidorraQTMainWindow::on_mergedImageFinish(bool bMergedOk, QJsonObject jsData)
{
    const auto mark = FromJson<MergeMark>(jsData);
    if (mark.isCard)
        FinishCardPair(mark.cardPair.value_or(0), bMergedOk);
    if (!bMergedOk)
        Tell(tr("Merge Image Failed"), tr("Merge Image Failed"));
    else if (!mark.isCard && m_bIsMultiPageList)
        on_changeImageList(); // to the list that receives the merged picture
}
