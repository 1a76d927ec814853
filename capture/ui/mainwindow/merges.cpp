#include "capture/ui/mainwindow/merges.h"

#include "capture/base/app_log.h"
#include "capture/base/ztool.h"
#include "capture/ui/file_name_dialog.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/captures.h"
#include "capture/ui/mainwindow/configuration.h"
#include "capture/ui/mainwindow/list_panel.h"
#include "capture/ui/mainwindow/shutter.h"
#include "capture/ui/tell.h"

#include <QDateTime>
#include <QFileInfo>

static constexpr int kLastNumber = 65534;

QString Merges::NewName(const MergeSettings &settings, QWidget &window)
{
    if (settings.nameRule == CUSTOM_NAME)
        return AskForFileName();
    if (settings.nameRule != RUNNING_NUMBER && settings.nameRule != TIME_STAMP)
        return QString();

    const QString &prefix = settings.namePrefix;
    if (!prefix.isEmpty() && !ZTool::IsLegalFileName(prefix, 260)) {
        v4Log(tr("Error: Merged file name prefix (%1) contains illegal characters, please re-set "
                 "it and try again.")
                  .arg(prefix),
              "GetMergedFileName", __LINE__);
        Tell(&window, tr("Error"),
             tr("Error: Merged file name prefix contains illegal characters, please re-set it and "
                "try again."));
        return QString();
    }
    if (settings.nameRule == TIME_STAMP)
        return prefix + QDateTime::currentDateTime().toString("yyyyMMddhhmmss");

    static int number = 0; // shared by all merges since the program's start
    const QString name = prefix + QString("%1").arg(number, 4, 10, QChar('0'));
    number = number == kLastNumber ? 0 : number + 1;
    return name;
}

QStringList Merges::SelectedPictures(int iCount)
{
    if (!Shutter::MinimumTimePassed(Shutter::kMinimumSpacing))
        return {};
    const QStringList files = m_lists.Pages()->GetAllSelectedFileName();
    if (files.isEmpty())
        return {};
    if (iCount > 0 && files.size() != iCount) {
        Tell(&m_window, tr("error"), tr("Wrong Pictures Count For Merging"));
        return {};
    }
    for (const QString &file : files) {
        if (QFileInfo(file).suffix().compare("pdf", Qt::CaseInsensitive) == 0) {
            Tell(&m_window, tr("error"), tr("Can not merge image with %1 file.").arg("pdf"));
            return {};
        }
    }
    return files;
}

void Merges::Merge(MergeKind kind)
{
    static const struct
    {
        MergeKind kind;
        FormatNumber format;
        MergeFolder folder;
        int MergeSettings::*margin; // between two pictures; documents take any number
    } rows[] = {
        {MERGE_TOP_BOTTOM, FORMAT_JPG, kCardFolder, &MergeSettings::topBottomMargin},
        {MERGE_LEFT_RIGHT, FORMAT_JPG, kCardFolder, &MergeSettings::leftRightMargin},
        {MERGE_PDF, FORMAT_PDF, kPdfFolder, nullptr},
        {MERGE_TIF, FORMAT_TIF, kTifFolder, nullptr},
        {MERGE_OFD, FORMAT_OFD, kOfdFolder, nullptr},
    };
    for (const auto &row : rows) {
        if (row.kind != kind)
            continue;
        MergeOrder order;
        order.kind = kind;
        order.sources = SelectedPictures(row.margin ? 2 : 0);
        if (order.sources.isEmpty())
            return;
        const auto settings = Section<MergeSettings>(m_config.Settings());
        order.customName = NewName(settings, m_window);
        if (order.customName->isEmpty())
            return;
        order.nameRule = CUSTOM_NAME;
        order.fileType = row.format;
        order.folder = row.folder.In(settings, GetImageRootDir);
        if (row.margin) {
            order.margin = settings.*row.margin;
            order.asA4 = settings.asA4.value_or(false);
        }
        m_captures.Add(order);
        return;
    }
}
