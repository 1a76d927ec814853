#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/pipeline/imagepro.h"
#include "capture/ui/list/image_list_widget.h"

#include <QDateTime>
#include <QFileInfo>
#include <QJsonArray>

namespace
{

constexpr int kMinimumSpacing = 600; // between two captures or merges, in milliseconds
constexpr int kLastMergeNumber = 65534;

} // namespace

// The name without folder and ending; empty when there is to be no merge. The user knows why then.
QString VidorraQTMainWindow::GetMergedFileName(const QJsonObject &jsMergeSettings)
{
    const int rule = jsMergeSettings["FileNameRule"].toInt();
    if (rule == 2)
        return GetCustomFileNameByPopDlg();
    if (rule != 0 && rule != 1)
        return QString();

    const QString prefix = jsMergeSettings["FileNamePrefix"].toString();
    if (!prefix.isEmpty() && !CSingleImageProThread::IsLegalFileName(prefix, 260)) {
        v4Log(tr("Error: Merged file name prefix (%1) contains illegal characters, please re-set "
                 "it and try again.")
                  .arg(prefix),
              "GetMergedFileName", __LINE__);
        Tell(tr("Error"), tr("Error: Merged file name prefix contains illegal characters, please "
                             "re-set it and try again."));
        return QString();
    }
    if (rule == 1)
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

void VidorraQTMainWindow::MergePictures(int iMultiType, int iFileType, const char *pathKey,
                                        const char *defaultFolder, const char *marginKey)
{
    const bool isPair = marginKey != nullptr;
    const QStringList files = PicturesToMerge(isPair ? 2 : 0);
    if (files.isEmpty())
        return;
    const QJsonObject settings = Settings("MergeSavePath");
    const QString name = GetMergedFileName(settings);
    if (name.isEmpty())
        return;

    QJsonObject task;
    task["CustomFileName"] = name;
    task["MultiSrc"] = QJsonArray::fromStringList(files);
    task["MultiType"] = iMultiType;
    task["SavePath"] = MergeFolder(pathKey, defaultFolder);
    task["FileNameRule"] = 2; // "CustomFileName"
    task["FileType"] = iFileType;
    if (isPair) {
        task["MergeMargin"] = settings[marginKey].toInt();
        task["MergeAsA4"] = settings["MergeAsA4"].toBool();
    }
    AddImageTask(cv::Mat(), task);
}

QString VidorraQTMainWindow::MergeFolder(const char *pathKey, const char *defaultFolder) const
{
    const QJsonValue folder = Settings("MergeSavePath")[pathKey];
    return folder.isString() ? folder.toString() : GetImageRootDir() + "/" + defaultFolder;
}

void VidorraQTMainWindow::on_mergeTB()
{
    MergePictures(0, 0, "MergeCardSavePath", "cards", "tbMargin");
}

void VidorraQTMainWindow::on_mergeLF()
{
    MergePictures(1, 0, "MergeCardSavePath", "cards", "lrMargin");
}

void VidorraQTMainWindow::on_makeMultiPagePDF()
{
    MergePictures(2, 3, "MergePdfSavePath", "pdf_document");
}

void VidorraQTMainWindow::on_makeMultiPageTIF()
{
    MergePictures(3, 2, "MergeTifSavePath", "tif_document");
}

void VidorraQTMainWindow::on_mergeOfd()
{
    MergePictures(4, 5, "MergeOfdSavePath", "ofd_document");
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
    const bool isCard = jsData["IsCardMerge"].toBool();
    if (isCard)
        FinishCardPair(jsData["PairNumber"].toInt(), bMergedOk);
    if (!bMergedOk)
        Tell(tr("Merge Image Failed"), tr("Merge Image Failed"));
    else if (!isCard && m_bIsMultiPageList)
        on_changeImageList(); // to the list that receives the merged picture
}
