#include "capture/camera/profile/profile_json.h"

using rapidjson::Document;
using rapidjson::Value;

namespace ProfileJson
{

const Value *Member(const Value &object, const char *name)
{
    if (!object.IsObject())
        return nullptr;
    const auto found = object.FindMember(name);
    return found == object.MemberEnd() ? nullptr : &found->value;
}

const char *TextMember(const Value &object, const char *name)
{
    const Value *value = Member(object, name);
    return value && value->IsString() ? value->GetString() : nullptr;
}

const Value *ArrayMember(const Value &object, const char *name)
{
    const Value *value = Member(object, name);
    return value && value->IsArray() ? value : nullptr;
}

bool IsNumbers(const Value &value, unsigned count)
{
    if (!value.IsArray() || value.Size() != count)
        return false;
    for (const Value &number : value.GetArray())
        if (!number.IsInt())
            return false;
    return true;
}

void SetMember(Document &table, Value &object, const char *name, Value &value)
{
    const auto found = object.FindMember(name);
    if (found != object.MemberEnd())
        found->value = value;
    else
        object.AddMember(Text(table, name), value, table.GetAllocator());
}

Value Text(Document &table, const std::string &text)
{
    return Value(text.c_str(), static_cast<unsigned>(text.size()), table.GetAllocator());
}

Value Numbers(Document &table, std::initializer_list<int> numbers)
{
    Value array(rapidjson::kArrayType);
    for (int number : numbers)
        array.PushBack(number, table.GetAllocator());
    return array;
}

Value &ArrayToExtend(Document &table, const char *name)
{
    if (!table.IsObject())
        table.SetObject();
    if (!ArrayMember(table, name)) {
        Value empty(rapidjson::kArrayType);
        SetMember(table, table, name, empty);
    }
    return table[name];
}

} // namespace ProfileJson
