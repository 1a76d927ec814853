// The device profile table's dictionary: numbers and names of hardware solutions.

#include "capture/camera/profile/device_license_manager.h"
#include "capture/camera/profile/profile_json.h"
#include "common/file_pro.h"
#include "common/string_pro.h"

#include <cstdlib>

using rapidjson::Value;
using namespace ProfileJson;

namespace
{

constexpr char kId[] = "ID";
constexpr char kName[] = "name";
constexpr char kEnumeration[] = "E_VIDEO_DEVICE_TYPE";

struct Entry
{
    int id;
    std::string name;
};

std::vector<Entry> ReadEntries(const rapidjson::Document &table)
{
    std::vector<Entry> entries;
    if (const Value *dictionary = ArrayMember(table, kDictionary))
        for (const Value &entry : dictionary->GetArray()) {
            const Value *id = Member(entry, kId);
            const char *name = TextMember(entry, kName);
            if (id && id->IsInt() && name)
                entries.push_back({id->GetInt(), name});
        }
    return entries;
}

void Append(rapidjson::Document &table, Value &dictionary, const Entry &entry)
{
    Value object(rapidjson::kObjectType), id(entry.id), name = Text(table, entry.name);
    SetMember(table, object, kId, id);
    SetMember(table, object, kName, name);
    dictionary.PushBack(object, table.GetAllocator());
}

std::string WithoutComments(const std::string &source)
{
    std::string text;
    for (size_t at = 0; at < source.size();) {
        if (source.compare(at, 2, "//") == 0) {
            at = std::min(source.find('\n', at), source.size());
        } else if (source.compare(at, 2, "/*") == 0) {
            const size_t end = source.find("*/", at + 2);
            at = end == std::string::npos ? source.size() : end + 2;
        } else {
            text += source[at++];
        }
    }
    return text;
}

// What stands between the braces of the enumeration; empty when there is none.
std::string EnumerationBody(const std::string &source)
{
    const size_t name = source.find(kEnumeration);
    const size_t begin = name == std::string::npos ? name : source.find('{', name);
    const size_t end = begin == std::string::npos ? begin : source.find('}', begin);
    return end == std::string::npos ? std::string() : source.substr(begin + 1, end - begin - 1);
}

// One entry a line. The first line stands for "no device" and is passed over; a line without a
// value counts on from the one before.
std::vector<Entry> ParseEntries(const std::string &body)
{
    std::vector<std::string> lines, pieces;
    CStringPro::SplitString(body, "\n", lines, false);
    std::vector<Entry> entries;
    bool first = true;
    int counter = -1;
    for (const std::string &line : lines) {
        const std::string text = CStringPro::TrimString(line.substr(0, line.find(',')));
        if (text.empty())
            continue;
        if (first) {
            first = false;
            continue;
        }
        const int count = CStringPro::SplitString(text, "=", pieces, false);
        if (count == 1)
            ++counter;
        else if (count == 2)
            counter = static_cast<int>(
                std::strtol(CStringPro::TrimString(pieces[1]).c_str(), nullptr, 0));
        else
            continue;
        entries.push_back({counter, CStringPro::TrimString(pieces[0])});
    }
    return entries;
}

} // namespace

bool CDeviceLicenseManager::SearchHardwareSolutionInDictionary(int id, std::string name)
{
    for (const Entry &entry : ReadEntries(m_table))
        if (entry.id == id || CStringPro::CompareNoCase(entry.name, name))
            return true;
    return false;
}

int CDeviceLicenseManager::AddHardwareSolutionToDictionary(int id, std::string name)
{
    if (SearchHardwareSolutionInDictionary(id, name))
        return PROFILE_ALREADY_PRESENT;
    Append(m_table, ArrayToExtend(m_table, kDictionary), {id, name});
    return PROFILE_OK;
}

int CDeviceLicenseManager::RemoveHardwareSolutionFromDictionary(int, std::string)
{
    return PROFILE_NOT_SUPPORTED;
}

std::string CDeviceLicenseManager::GetHardwareSolutionName(int id)
{
    for (const Entry &entry : ReadEntries(m_table))
        if (entry.id == id)
            return entry.name;
    return {};
}

int CDeviceLicenseManager::GetHardwareSolutionID(std::string name)
{
    for (const Entry &entry : ReadEntries(m_table))
        if (CStringPro::CompareNoCase(entry.name, name))
            return entry.id;
    return PROFILE_NO_SUCH_NAME;
}

void CDeviceLicenseManager::GetHardwareSolutionDictionary(std::map<int, std::string> &names)
{
    for (const Entry &entry : ReadEntries(m_table))
        names.emplace(entry.id, entry.name);
}

int CDeviceLicenseManager::GenerateHardwareSolutionDictionary(std::string path)
{
    const long size = CFilePro::size(path);
    if (size <= 0)
        return PROFILE_NO_SOURCE_TEXT;
    std::string source(static_cast<size_t>(size), '\0');
    const int result = CFilePro::LoadFile(path, source.data(), source.size());
    if (result != CFilePro::kOk)
        return result;
    const std::vector<Entry> entries = ParseEntries(EnumerationBody(WithoutComments(source)));
    if (entries.empty())
        return PROFILE_NO_ENUMERATION;
    Value &dictionary = ArrayToExtend(m_table, kDictionary);
    dictionary.Clear();
    for (const Entry &entry : entries)
        Append(m_table, dictionary, entry);
    return PROFILE_OK;
}
