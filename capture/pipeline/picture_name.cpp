// Names after the capture rule.

#include "capture/base/app_log.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/output_name.h"

#include <QDateTime>
#include <QMutex>

namespace
{

// A name given several times in a row gets the suffixes -001, -002, ...
struct Repeats
{
    QString last;
    int index = 0;

    QString SuffixFor(const QString &name)
    {
        if (index >= 1 && name == last)
            return QString::asprintf("-%03d", index++);
        index = 1;
        return {};
    }
};

// Shared by all workers, for as long as the program runs.
struct NamingState
{
    QMutex lock;
    int m_iFileIdx = 0;
    Repeats timeStamps;
    Repeats customNames;
};

NamingState &Naming()
{
    static NamingState state;
    return state;
}

QString NameByTime(NamingState &state)
{
    const QString stamp = QDateTime::currentDateTime().toString("yyyyMMddhhmmss");
    const QString suffix = state.timeStamps.SuffixFor(stamp);
    state.timeStamps.last = stamp;
    return stamp + suffix;
}

QString CustomName(NamingState &state, const QString &wanted)
{
    const QString name =
        wanted.isEmpty() ? QString::asprintf("Custom-%03d", state.m_iFileIdx++) : wanted;
    const QString suffix = state.customNames.SuffixFor(name);
    state.customNames.last = wanted;
    return name + suffix;
}

} // namespace

QString SuffixOfFileType(int type)
{
    static const char *const suffixes[] = {".jpg", ".bmp", ".tif", ".pdf", ".png", ".ofd"};
    return type >= 0 && type < static_cast<int>(std::size(suffixes)) ? suffixes[type] : QString();
}

QString CSingleImageProThread::GetPicFileName(QJsonObject rules)
{
    if (rules.isEmpty()) {
        v4Log("Wrong: empty json", __FUNCTION__, __LINE__);
        return {};
    }
    return NextPath(FromJson<OutputRule>(rules));
}

QString NextPath(const OutputRule &rule)
{
    NamingState &state = Naming();
    QMutexLocker lock(&state.lock);
    if (rule.nameRule != TIME_STAMP)
        state.timeStamps = {};
    if (rule.nameRule != CUSTOM_NAME)
        state.customNames = {};

    QString name;
    switch (rule.nameRule) {
    case RUNNING_NUMBER:
        name = rule.namePrefix + QString::asprintf("%03d", state.m_iFileIdx++);
        break;
    case TIME_STAMP:
        name = rule.namePrefix + NameByTime(state);
        break;
    case CUSTOM_NAME:
        name = CustomName(state, rule.customName.value_or(QString()));
        break;
    default:
        v4Log(QString("Error name rule %1").arg(rule.nameRule), __FUNCTION__, __LINE__);
        return {};
    }

    const QString suffix = SuffixOfFileType(rule.fileType);
    if (suffix.isEmpty()) {
        v4Log(QString("Error file type %1").arg(rule.fileType), __FUNCTION__, __LINE__);
        return {};
    }
    QString path = rule.folder + "/" + name + suffix;
    return path.replace("//", "/");
}

bool CSingleImageProThread::IsLegalFileName(QString name, int maximumLength)
{
    return ZTool::IsLegalFileName(name, maximumLength);
}

int CSingleImageProThread::CheckFileType(QString path)
{
    return ::CheckFileType(path);
}

QString CSingleImageProThread::GetTmpFileName()
{
    return AppTempDir() + "/" + QDateTime::currentDateTime().toString("yyMMddhhmmss");
}
