#pragma once

#include <rapidjson/document.h>
#include <string>

// Reads values leniently: a number may be given as a text, and whatever can't be used gives the
// default. The key names a member when the value is an object; otherwise the value itself is read.
class RapidJsonTool
{
public:
    static int GetIntValue(rapidjson::Value &value, std::string key, int base, int defaultValue);
    static bool GetBoolValue(rapidjson::Value &value, std::string key, bool defaultValue);
    static std::string GetStringValue(rapidjson::Value &value, std::string key,
                                      std::string defaultValue);
};
