#pragma once

#include <QJsonArray>
#include <QJsonObject>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <optional>

// Reads and writes records that stand in a JSON document. A record lists its members once, each
// with its key; what a new record holds are the defaults, for members that are missing or of
// another type.
//
//     struct Resolution : JsonRecord
//     {
//         int x = 300, y = 300;
//
//         template <class Self, class Member> static void List(Self &self, Member &&member)
//         {
//             member("xdpi", self.x);
//             member("ydpi", self.y);
//         }
//     };
//
//     Resolution resolution = FromJson<Resolution>(object);
//     object = ToJson(resolution);
struct JsonRecord
{
    QJsonObject unknown; // the object that it was read from: what it holds besides is written back
};

namespace json_members
{

inline void Read(const QJsonValue &stored, int &value)
{
    value = stored.toInt(value);
}
inline void Read(const QJsonValue &stored, bool &value)
{
    value = stored.toBool(value);
}
inline void Read(const QJsonValue &stored, QString &value)
{
    value = stored.toString(value);
}
inline void Read(const QJsonValue &stored, QJsonObject &value)
{
    value = stored.toObject();
}
inline void Read(const QJsonValue &stored, QJsonArray &value)
{
    value = stored.toArray();
}
inline void Read(const QJsonValue &stored, QStringList &value)
{
    value = stored.toVariant().toStringList();
}
inline void Read(const QJsonValue &stored, std::optional<QString> &value)
{
    value = stored.isString() ? std::optional(stored.toString()) : std::nullopt;
}
inline void Read(const QJsonValue &stored, std::optional<bool> &value)
{
    value = stored.isBool() ? std::optional(stored.toBool()) : std::nullopt;
}
inline void Read(const QJsonValue &stored, std::optional<int> &value)
{
    value = stored.isDouble() ? std::optional(stored.toInt()) : std::nullopt;
}

template <class Value>
void Write(QJsonObject &object, const char *key, const Value &value)
{
    object[QLatin1String(key)] = value;
}
inline void Write(QJsonObject &object, const char *key, const QStringList &value)
{
    object[QLatin1String(key)] = QJsonArray::fromStringList(value);
}
template <class Value>
void Write(QJsonObject &object, const char *key, const std::optional<Value> &value)
{
    if (value)
        object[QLatin1String(key)] = *value;
}

} // namespace json_members

template <class Record>
Record FromJson(const QJsonObject &object, Record defaults = {})
{
    using json_members::Read;
    Record::List(defaults, [&object](const char *key, auto &value) {
        Read(object.value(QLatin1String(key)), value);
    });
    defaults.unknown = object;
    return defaults;
}

// Writes the record's members over those of the object.
template <class Record>
void WriteMembers(const Record &record, QJsonObject &object)
{
    using json_members::Write;
    Record::List(record,
                 [&object](const char *key, const auto &value) { Write(object, key, value); });
}

template <class Record>
QJsonObject ToJson(const Record &record)
{
    QJsonObject object = record.unknown;
    WriteMembers(record, object);
    return object;
}
