#pragma once

#include <rapidjson/document.h>
#include <string>

// Reading and changing the device profile table without tripping over entries of another shape.
namespace ProfileJson
{

constexpr char kProducts[] = "products";
constexpr char kSolutions[] = "solutions";
constexpr char kDictionary[] = "solutionDictionary";

// Null when the value is no object or lacks the member.
const rapidjson::Value *Member(const rapidjson::Value &object, const char *name);
// The same for a text, an array, and an array of whole numbers with a fixed count.
const char *TextMember(const rapidjson::Value &object, const char *name);
const rapidjson::Value *ArrayMember(const rapidjson::Value &object, const char *name);
bool IsNumbers(const rapidjson::Value &value, unsigned count);

// Sets or adds a member.
void SetMember(rapidjson::Document &table, rapidjson::Value &object, const char *name,
               rapidjson::Value &value);
rapidjson::Value Text(rapidjson::Document &table, const std::string &text);
rapidjson::Value Numbers(rapidjson::Document &table, std::initializer_list<int> numbers);
// The table's array of this name, made when there is none.
rapidjson::Value &ArrayToExtend(rapidjson::Document &table, const char *name);

} // namespace ProfileJson
