#include "capture/pipeline/naming_rules.h"

#include "capture/base/log.h"
#include "capture/pipeline/file_formats.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QMutex>

namespace
{

// Shared by all workers, for as long as the program runs.
struct NamingState
{
    int fileNumber = 0;
    int mergeNumber = 0;

    // A name given several times in a row gets the suffixes -001, -002, ...
    int rule = -1;
    QString last;
    int repeats = 0;

    QString WithRepeatSuffix(const QString &name)
    {
        if (repeats >= 1 && name == last)
            return name + QString::asprintf("-%03d", repeats++);
        repeats = 1;
        return name;
    }
};

QString Now()
{
    return QDateTime::currentDateTime().toString("yyyyMMddhhmmss");
}

QString NumberFile(NamingState &state, const OutputRule &rule)
{
    return rule.namePrefix + QString::asprintf("%03d", state.fileNumber++);
}

QString StampFile(NamingState &state, const OutputRule &rule)
{
    const QString stamp = Now();
    const QString name = state.WithRepeatSuffix(stamp);
    state.last = stamp;
    return rule.namePrefix + name;
}

QString NameFile(NamingState &state, const OutputRule &rule)
{
    const QString wanted = rule.customName.value_or(QString());
    const QString name = state.WithRepeatSuffix(
        wanted.isEmpty() ? QString::asprintf("Custom-%03d", state.fileNumber++) : wanted);
    state.last = wanted;
    return name;
}

QString NumberMerge(NamingState &state)
{
    constexpr int kLast = 65534;
    const QString name = QString::asprintf("%04d", state.mergeNumber);
    state.mergeNumber = state.mergeNumber == kLast ? 0 : state.mergeNumber + 1;
    return name;
}

QString StampMerge(NamingState &)
{
    return Now();
}

struct NamingRule
{
    const char *name;
    QString (*nameFile)(NamingState &state, const OutputRule &rule);
    QString (*nameMerge)(NamingState &state); // behind the prefix; null: the operator does
};

const NamingRule kRules[] = {
    {QT_TRANSLATE_NOOP("NamingRule", "creatingindex"), NumberFile, NumberMerge}, // RUNNING_NUMBER
    {QT_TRANSLATE_NOOP("NamingRule", "timestamp"), StampFile, StampMerge},       // TIME_STAMP
    {QT_TRANSLATE_NOOP("NamingRule", "custom"), NameFile, nullptr},              // CUSTOM_NAME
};

const NamingRule *Find(int number)
{
    const int count = static_cast<int>(std::size(kRules));
    return number >= 0 && number < count ? &kRules[number] : nullptr;
}

QMutex namingLock;
NamingState naming; // under the lock

} // namespace

QStringList NamesOfNamingRules()
{
    QStringList names;
    for (const NamingRule &rule : kRules)
        names.append(QCoreApplication::translate("NamingRule", rule.name));
    return names;
}

QString NextPath(const OutputRule &rule)
{
    const NamingRule *namer = Find(rule.nameRule);
    const FileFormat *format = FormatOfNumber(rule.fileType);

    const QMutexLocker lock(&namingLock);
    if (std::exchange(naming.rule, rule.nameRule) != rule.nameRule)
        naming.repeats = 0;
    if (!namer || !format) {
        LogError(namer ? QString("unknown file type %1").arg(rule.fileType)
                       : QString("unknown name rule %1").arg(rule.nameRule));
        return {};
    }
    const QString path = rule.folder + "/" + namer->nameFile(naming, rule) + "." + format->suffix;
    return QString(path).replace("//", "/");
}

QString NextMergeName(int nameRule, const QString &prefix)
{
    const NamingRule *namer = Find(nameRule);
    if (!namer || !namer->nameMerge)
        return {};
    const QMutexLocker lock(&namingLock);
    return prefix + namer->nameMerge(naming);
}
