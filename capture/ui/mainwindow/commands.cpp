#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/restart.h"
#include "capture/base/rules/output_rule.h"
#include "capture/base/settings.h"
#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/file_formats.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/list_panel.h"
#include "capture/ui/open_file.h"
#include "capture/ui/tell.h"

#include <QCollator>
#include <QCoreApplication>
#include <QFileDialog>
#include <QFileInfo>
#include <QProcess>
#include <algorithm>

// File dialogs list "scan-001.jpg" before "scan.jpg", which was captured before it. Files in any
// other order were put into it by the operator.
static void PutRepeatsBehind(QStringList &files)
{
    QCollator collator;
    collator.setNumericMode(true);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    const auto by = [&collator](QString (QFileInfo::*part)() const) {
        return [&collator, part](const QString &one, const QString &other) {
            return collator.compare((QFileInfo(one).*part)(), (QFileInfo(other).*part)()) < 0;
        };
    };
    if (std::is_sorted(files.begin(), files.end(), by(&QFileInfo::fileName)))
        std::stable_sort(files.begin(), files.end(), by(&QFileInfo::completeBaseName));
}

void VidorraQTMainWindow::on_importImage()
{
    CImageListWidget *pages = m_pLists->Pages();
    QStringList files = QFileDialog::getOpenFileNames(
        this, tr("Select import image files"),
        ZTool::NearestFolder(FromJson<OutputRule>(m_jsCurrentRule).folder),
        tr("Images") + " " + PatternsFor(FileFormat::IMPORTED));
    for (const QString &known : pages->GetAllFileName())
        files.removeAll(known);
    PutRepeatsBehind(files);
    if (!files.isEmpty())
        pages->AddModules(files, -1);
}

void VidorraQTMainWindow::on_cleanModule()
{
    if (!m_pLists->ShowsPages())
        return;
    const QList<CGraphicsModule *> modules = m_pLists->Pages()->GetAllSelectedModule();
    if (modules.isEmpty())
        return;
    if (std::any_of(modules.begin(), modules.end(),
                    [](CGraphicsModule *module) { return module->IsOCRWaiting(); }))
        Tell(this, "",
             tr("There some ocr task is going now, can not do remove operation currently."));
    else
        m_pLists->Pages()->RemoveSelectedModule();
}

void VidorraQTMainWindow::on_help()
{
    const QString name =
        g_strHelpFile.empty() ? "User's_Manual_CN.pdf" : QString::fromStdString(g_strHelpFile);
    const QFileInfo manual(QCoreApplication::applicationDirPath() + "/" + name);
    if (manual.isFile())
        OpenLocalFile(manual.absoluteFilePath());
    else
        Tell(this, tr("error"), tr("Can not find user's manual : %1.").arg(manual.fileName()));
}

void VidorraQTMainWindow::on_check_tamper_proof()
{
    const QString path = GetInputFileNameByPopDlg();
    if (!path.isEmpty())
        Tell(this, "", ZTool::CheckFileTamperProof(path) ? tr("file is ok") : tr("file is not ok"));
}

void VidorraQTMainWindow::on_openTempDir()
{
    OpenLocalFile(AppTempDir());
}

void VidorraQTMainWindow::on_showAppInfo()
{
    const QString version = QString::fromStdString(g_strVersion);
    QString title = GetBuildOptionString() + ":" + QString::number(g_iDeviceBrand - 40000);
    QString text;
    if (g_strAboutInfo.empty()) {
        text = tr("VERSION:%1").arg(version) + (ZTool::IsRoot() ? " [1]" : " [0]");
    } else {
        text = QString::fromStdString(g_strAboutInfo)
                   .replace("${version}", version)
                   .replace("\\n", "\n");
        title += "-v" + version;
    }
    // The blanks keep the box from being narrower than its title.
    QMessageBox::information(this, title, text + QString(32, ' '));
}

void VidorraQTMainWindow::on_otherAppStart()
{
    const QObject *action = sender();
    const QString program = action ? action->property("program").toString() : QString();
    if (program.isEmpty() ||
        !QProcess::startDetached(program, action->property("arguments").toStringList()))
        return;
    const QString then = action->property("this_app_action").toString();
    if (then.compare("exit", Qt::CaseInsensitive) == 0)
        QCoreApplication::exit(0);
    else if (then.compare("restart", Qt::CaseInsensitive) == 0)
        RebootApplication();
}
