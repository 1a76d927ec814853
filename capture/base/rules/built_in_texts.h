#pragma once

#include <QJsonObject>
#include <QString>

// Stands for the folder of saved pictures in built-in documents, which are older than their user.
constexpr char kPicturesFolderMark[] = "{***IMAGE_ROOT_DIR***}";

// What belongs to the product has its texts in every language: "name_tc" beside "name". Gives the
// latter where there is none in that language.
inline QString TextInLanguage(const QJsonObject &object, const QString &key, const char *ending)
{
    return object[key + ending].toString(object[key].toString());
}

// A built-in button with its texts in that language.
inline QJsonObject ButtonInLanguage(QJsonObject rule, const char *ending)
{
    for (const char *key : {"name", "tooltip"})
        if (rule.contains(key))
            rule[key] = TextInLanguage(rule, key, ending);
    return rule;
}

inline void StoreButtonTexts(QJsonObject &rule, const QString &ending, const QString &name,
                             const QString &tip)
{
    rule["name" + ending] = name;
    rule["tooltip" + ending] = tip;
}
