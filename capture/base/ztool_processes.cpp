// The functions of ZTool around processes and users.
#include "capture/base/ztool.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <unistd.h>

bool ZTool::s_bRoot = false;

bool ZTool::ExecuteCmd(const char *command, std::string &output)
{
    if (!command || strlen(command) > 1023)
        return false;
    FILE *pipe = popen(command, "re");
    if (!pipe)
        return false;
    char piece[1024];
    while (fgets(piece, sizeof piece, pipe))
        output += piece;
    pclose(pipe);
    return true;
}

bool ZTool::ProcessIsAlive(const QString &name, int id)
{
    if (id <= 0)
        return false;
    const QString folder = QString("/proc/%1/").arg(id);
    for (const char *file : {"comm", "cmdline"}) {
        QByteArray text;
        if (ReadFile(folder + file, text) &&
            QString::fromUtf8(text.replace('\0', ' ')).contains(name))
            return true;
    }
    return false;
}

bool ZTool::Killer(const QString &name, int id)
{
    return !ProcessIsAlive(name, id) || kill(id, SIGKILL) == 0;
}

bool ZTool::IsRoot()
{
    // Also true for whoever came here through sudo.
    static const bool answer = s_bRoot = qEnvironmentVariable("USER").trimmed() == "root" ||
                                         qEnvironmentVariable("LOGNAME").trimmed() == "root" ||
                                         geteuid() == 0 || QDir::homePath().startsWith("/root") ||
                                         !qEnvironmentVariableIsEmpty("SUDO_USER");
    return answer;
}

bool ZTool::RunApp(const QString &program, bool)
{
    // Paths may hold blanks themselves: the longest beginning that names a file is the program.
    for (int end = program.size(); end > 0; end = program.lastIndexOf(' ', end - 1)) {
        const QFileInfo file(program.left(end));
        if (file.isFile())
            return QProcess::startDetached(file.absoluteFilePath(),
                                           QProcess::splitCommand(program.mid(end)));
    }
    return false;
}

int ZTool::gettimeofday(struct timeval *time, struct timezone *zone)
{
    return ::gettimeofday(time, zone);
}
