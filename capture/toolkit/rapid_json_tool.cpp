#include "capture/toolkit/rapid_json_tool.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>

namespace
{

// Null when there is nothing to read.
const rapidjson::Value *Select(const rapidjson::Value &value, const std::string &key)
{
    if (value.IsNull())
        return nullptr;
    if (!value.IsObject())
        return &value;
    const auto member = key.empty() ? value.MemberEnd() : value.FindMember(key.c_str());
    return member == value.MemberEnd() ? nullptr : &member->value;
}

} // namespace

int RapidJsonTool::GetIntValue(rapidjson::Value &value, std::string key, int base, int defaultValue)
{
    if (value.IsNull())
        return defaultValue;
    if (base < 1) {
        printf("warning: error base:%d (%s)\n", base, __FUNCTION__);
        return defaultValue;
    }
    const rapidjson::Value *found = Select(value, key);
    if (!found)
        return defaultValue;
    if (found->IsString()) {
        std::string text = found->GetString();
        if (base == 16 && text.find("0x") != std::string::npos)
            text.erase(0, 2);
        return static_cast<int>(strtol(text.c_str(), nullptr, base));
    }
    if (found->IsBool())
        return found->GetBool();
    return found->IsInt() ? found->GetInt() : defaultValue;
}

bool RapidJsonTool::GetBoolValue(rapidjson::Value &value, std::string key, bool defaultValue)
{
    const rapidjson::Value *found = Select(value, key);
    if (!found)
        return defaultValue;
    if (found->IsString()) {
        const int first = tolower(static_cast<unsigned char>(found->GetString()[0]));
        if (first == '0' || first == 'f')
            return false;
        const bool digit = first >= '1' && first <= '9';
        const bool letter = first >= 'a' && first <= 'e';
        return digit || letter || first == 't' || defaultValue;
    }
    if (found->IsBool())
        return found->GetBool();
    return found->IsInt() ? found->GetInt() != 0 : defaultValue;
}

std::string RapidJsonTool::GetStringValue(rapidjson::Value &value, std::string key,
                                          std::string defaultValue)
{
    const rapidjson::Value *found = Select(value, key);
    return found && found->IsString() ? found->GetString() : defaultValue;
}
