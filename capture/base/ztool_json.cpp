// The JSON functions of ZTool.
#include "capture/base/ztool.h"

#include <QJsonDocument>

QString ZTool::JsonToString(const QJsonObject &object)
{
    return QString::fromUtf8(QJsonDocument(object).toJson(QJsonDocument::Compact).constData());
}

QJsonObject ZTool::StringToJson(const QString &text)
{
    return QJsonDocument::fromJson(text.toUtf8()).object();
}

QJsonArray ZTool::StringToJsonArray(const QString &text)
{
    return QJsonDocument::fromJson(text.toUtf8()).array();
}

QJsonObject ZTool::ByteArrayToJson(const QByteArray &bytes)
{
    // Through QString, so that stray bytes in a text cost that text alone and not the document.
    return StringToJson(QString::fromUtf8(bytes.constData()));
}

int ZTool::GetIntValue(const QJsonObject &object, const QString &key, int defaultValue)
{
    if (object.isEmpty() || key.isEmpty())
        return defaultValue;
    const QJsonValue value = object.value(key);
    if (value.isString())
        return value.toString().toInt();
    if (value.isBool())
        return value.toBool() ? 1 : 0;
    return value.toInt(defaultValue);
}

QJsonValue ZTool::GetJsonValue(const QString &keyPath, const QJsonObject &object)
{
    if (keyPath.isEmpty())
        return QJsonValue::Null;
    QJsonValue value = object;
    for (const QString &key : keyPath.split('/')) {
        if (!value.isObject())
            break;
        value = value.toObject().value(key);
    }
    return value;
}

void ZTool::SetJsonValue(const QString &keyPath, const QJsonValue &value, QJsonObject &object)
{
    if (keyPath.isEmpty())
        return;
    const int slash = keyPath.indexOf('/');
    if (slash < 0) {
        object.insert(keyPath, value);
        return;
    }
    const QString first = keyPath.left(slash);
    QJsonObject member = object.value(first).toObject();
    SetJsonValue(keyPath.mid(slash + 1), value, member);
    object.insert(first, member);
}

void ZTool::AddJsonObject(QJsonObject &target, const QJsonObject &source, bool overwrite)
{
    for (auto member = source.begin(); member != source.end(); ++member)
        if (!member.key().isEmpty() && (overwrite || !target.contains(member.key())))
            target.insert(member.key(), member.value());
}

static QJsonArray MergeArrays(const QJsonArray &first, const QJsonArray &second)
{
    QJsonArray merged = second;
    for (int i = 0; i < first.size(); ++i) {
        QJsonValue element = first[i];
        if (element.isObject())
            element = ZTool::MergeJsonObject(element.toObject(), second.at(i).toObject());
        if (i < merged.size())
            merged.replace(i, element);
        else
            merged.append(element);
    }
    return merged;
}

QJsonObject ZTool::MergeJsonObject(const QJsonObject &first, const QJsonObject &second)
{
    QJsonObject merged = second;
    for (auto member = first.begin(); member != first.end(); ++member) {
        const QJsonValue value = member.value();
        const QJsonValue other = second.value(member.key());
        if (value.isObject() && other.isObject())
            merged.insert(member.key(), MergeJsonObject(value.toObject(), other.toObject()));
        else if (value.isArray() && other.isArray())
            merged.insert(member.key(), MergeArrays(value.toArray(), other.toArray()));
        else
            merged.insert(member.key(), value);
    }
    return merged;
}

bool ZTool::JsonToFile(const QJsonObject &object, const QString &path)
{
    return !object.isEmpty() &&
           WriteFile(path, QJsonDocument(object).toJson(QJsonDocument::Compact));
}

QJsonObject ZTool::FileToJson(const QString &path)
{
    QByteArray data;
    return ReadFile(path, data) ? ByteArrayToJson(data) : QJsonObject();
}

QJsonValue ZTool::WithJsonChanges(const QJsonValue &document, const QJsonValue &before,
                                  const QJsonValue &after)
{
    if (before == after)
        return document;
    if (document.isObject() && before.isObject() && after.isObject()) {
        const QJsonObject old = before.toObject(), changed = after.toObject();
        QJsonObject result = document.toObject();
        for (const QString &key : old.keys())
            if (!changed.contains(key))
                result.remove(key);
        for (auto member = changed.begin(); member != changed.end(); ++member)
            if (old.value(member.key()) != member.value())
                result[member.key()] = WithJsonChanges(result.value(member.key()),
                                                       old.value(member.key()), member.value());
        return result;
    }
    if (document.isArray() && before.isArray() && after.isArray()) {
        const QJsonArray old = before.toArray(), changed = after.toArray();
        QJsonArray result = document.toArray();
        if (old.size() == changed.size() && result.size() == changed.size()) {
            for (int i = 0; i < result.size(); ++i)
                result[i] = WithJsonChanges(result.at(i), old[i], changed[i]);
            return result;
        }
    }
    return after;
}
