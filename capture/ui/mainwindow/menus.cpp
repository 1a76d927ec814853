#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"

#include <QCoreApplication>
#include <QDesktopServices>
#include <QProcess>
#include <QUrl>

void VidorraQTMainWindow::on_openTempDir()
{
    QDesktopServices::openUrl(QUrl::fromLocalFile(AppTempDir()));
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
