#include "capture/base/skin.h"

#include "capture/base/settings.h"

#include <QDir>
#include <QFile>
#include <QMap>
#include <QTextStream>
#include <algorithm>

namespace
{

struct Skin
{
    QString name;
    QMap<QString, QString> values;
};

Skin ReadSkin(const QString &name)
{
    Skin skin{name, {}};
    QFile file(QString(":/style/") + name + ".skin");
    if (!file.open(QIODevice::ReadOnly))
        return skin;
    for (const QString &line : QString::fromUtf8(file.readAll()).split('\n'))
        if (!line.startsWith('#') && line.contains(':'))
            skin.values[line.section(':', 0, 0)] = line.section(':', 1).trimmed();
    return skin;
}

const Skin *Find(int number)
{
    static const QMap<int, Skin> skins = [] {
        QMap<int, Skin> all;
        for (const QString &file : QDir(":/style").entryList({"*.skin"})) {
            const Skin skin = ReadSkin(file.section('.', 0, 0));
            all[skin.values["number"].toInt()] = skin;
        }
        return all;
    }();
    const auto skin = skins.constFind(number == 0 ? g_iUiStyle : number);
    return skin == skins.constEnd() ? nullptr : &*skin;
}

} // namespace

bool IsSkin(int number)
{
    return number != 0 && Find(number);
}

QString SkinName(int number)
{
    return IsSkin(number) ? Find(number)->name : QString();
}

char SkinLetter(int number)
{
    return IsSkin(number) ? SkinValue("letter", number).toLatin1().at(0) : 'O';
}

QString SkinValue(const char *name, int number)
{
    const Skin *skin = Find(number);
    return skin ? skin->values.value(QLatin1String(name)) : QString();
}

QColor SkinColor(const char *name, int number)
{
    return QColor(SkinValue(name, number));
}

QString FillInSkin(QString sheet, int number)
{
    const Skin *skin = Find(number);
    if (!skin)
        return sheet;
    // Longest names first, so that @hover doesn't eat the beginning of @hoverText.
    QStringList names = skin->values.keys();
    std::sort(names.begin(), names.end(),
              [](const QString &one, const QString &other) { return one.size() > other.size(); });
    for (const QString &name : names)
        sheet.replace("@" + name, skin->values[name]);
    return sheet;
}
