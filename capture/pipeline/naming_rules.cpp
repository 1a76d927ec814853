#include "capture/pipeline/naming_rules.h"

#include "capture/base/log.h"
#include "capture/pipeline/file_formats.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QMutex>
#include <QSet>
#include <algorithm>
#include <limits>

namespace
{

constexpr int kLastMergeNumber = 65534;
const char kNamelessPrefix[] = "Custom-"; // of files that the operator was to name, and didn't

// Shared by all workers, for as long as the program runs.
struct NamingState
{
    int fileNumber = 0;
    int mergeNumber = 0;
    QSet<QString> continued; // beginnings of paths whose numbers from earlier runs are known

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
        wanted.isEmpty() ? kNamelessPrefix + QString::asprintf("%03d", state.fileNumber++)
                         : wanted);
    state.last = wanted;
    return name;
}

QString NumberMerge(NamingState &state)
{
    const QString name = QString::asprintf("%04d", state.mergeNumber);
    state.mergeNumber = state.mergeNumber == kLastMergeNumber ? 0 : state.mergeNumber + 1;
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

// The number behind the prefix in a file's name; -1 when there is none.
int NumberBehind(const QString &prefix, const QString &stem)
{
    constexpr int kMostDigits = 6; // dates, time stamps and barcodes are longer
    const QString digits = stem.mid(prefix.size());
    const bool isNumber =
        stem.startsWith(prefix) && !digits.isEmpty() && digits.size() <= kMostDigits &&
        std::all_of(digits.begin(), digits.end(), [](QChar c) { return c >= '0' && c <= '9'; });
    return isNumber ? digits.toInt() : -1;
}

int HighestNumber(const QString &folder, const QString &prefix)
{
    int highest = -1;
    for (QDirIterator file(folder, QDir::Files); file.hasNext();) {
        file.next();
        highest = std::max(highest, NumberBehind(prefix, file.fileInfo().completeBaseName()));
    }
    return highest;
}

// Running numbers begin anew in every run of the program. In a folder with pictures of earlier runs
// they go on behind those, and fill no gaps that somebody made on purpose.
void Continue(int NamingState::*number, int last, const QString &folder, const QString &prefix)
{
    const QString beginning = QDir::cleanPath(folder) + "/" + prefix;
    {
        const QMutexLocker lock(&namingLock);
        if (naming.continued.contains(beginning))
            return;
    }
    const int highest = HighestNumber(folder, prefix); // may take a while: nobody waits meanwhile
    const QMutexLocker lock(&namingLock);
    naming.continued.insert(beginning);
    if (highest < last)
        naming.*number = std::max(naming.*number, highest + 1);
}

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

void ContinueNumbers(const OutputRule &rule)
{
    constexpr int kNoLast = std::numeric_limits<int>::max();
    if (rule.nameRule == RUNNING_NUMBER)
        Continue(&NamingState::fileNumber, kNoLast, rule.folder, rule.namePrefix);
    else if (rule.nameRule == CUSTOM_NAME && rule.customName.value_or(QString()).isEmpty())
        Continue(&NamingState::fileNumber, kNoLast, rule.folder, kNamelessPrefix);
}

QString NextMergeName(int nameRule, const QString &prefix, const QString &folder)
{
    const NamingRule *namer = Find(nameRule);
    if (!namer || !namer->nameMerge)
        return {};
    if (nameRule == RUNNING_NUMBER && !folder.isEmpty())
        Continue(&NamingState::mergeNumber, kLastMergeNumber, folder, prefix);
    const QMutexLocker lock(&namingLock);
    return prefix + namer->nameMerge(naming);
}
