#include "capture/base/app_log.h"

#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "common/safe_file.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QFile>
#include <fcntl.h>
#include <unistd.h>

namespace
{

const char *const kVersion = "4.1.2.0";
constexpr int kBuildNumber = 301;

// One write of the whole line at the end of the file.
void AppendLine(const QByteArray &path, const QByteArray &line)
{
    const int file =
        open(path.constData(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file < 0)
        return;
    WriteAll(file, line.constData(), static_cast<size_t>(line.size()));
    close(file);
}

} // namespace

bool v4InitLog()
{
    const QString folder = AppTempDir() + "/log";
    if (!ZTool::mkdir(folder))
        return false;
    g_strLogPath =
        QString("%1/%2.log").arg(folder, QDateTime::currentDateTime().toString("yyyyMMdd"));
    v4Log(QString("application started, version:%1:%2:%3")
              .arg(kVersion, QString::number(kBuildNumber), GetBuildOptionString()),
          "v4InitLog", 528);
    return true;
}

void v4Log(const QString &message, const QString &function, int line)
{
    const QWriteLocker locker(&g_lockerLog);
    if (g_strLogPath.isEmpty())
        return;
    QString time = QDateTime::currentDateTime().toString("yyyyMMddhhmmss");
    if (line > 0)
        time += QString("#%1").arg(line);
    const QString text = QString("%1: %2: %3%4").arg(time, function, message, g_strNewLine);
    AppendLine(QFile::encodeName(g_strLogPath), text.toLocal8Bit());
}

int RebootApplication()
{
    QCoreApplication::exit(kRestartCode);
    return -1;
}
