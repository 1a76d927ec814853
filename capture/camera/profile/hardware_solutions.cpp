// The device profile table's hardware solutions.

#include "capture/camera/profile/device_license_manager.h"
#include "capture/camera/profile/profile_json.h"

#include <algorithm>

using rapidjson::Value;
using namespace ProfileJson;

namespace
{

constexpr char kName[] = "solutionTypeName";
constexpr char kParameters[] = "parameters";

// Flags differ between kernels and are never compared.
bool Fits(const Value &parameters, const tagHardwareSolutionParameter &control)
{
    const Value *range = Member(parameters, control.m_strControlName.c_str());
    return range && IsNumbers(*range, 5) && (*range)[0].GetInt() == control.m_iMinimum &&
           (*range)[1].GetInt() == control.m_iMaximum && (*range)[2].GetInt() == control.m_iStep &&
           (*range)[3].GetInt() == control.m_iDefault;
}

const Value *Parameters(const Value &solution)
{
    const Value *parameters = Member(solution, kParameters);
    return parameters && parameters->IsObject() ? parameters : nullptr;
}

bool Contains(const std::vector<std::string> &names, const std::string &name)
{
    return std::find(names.begin(), names.end(), name) != names.end();
}

} // namespace

bool CDeviceLicenseManager::ParseSolutionParameter(
    const Value &parameters, std::vector<tagHardwareSolutionParameter> &records)
{
    records.clear();
    if (!parameters.IsObject())
        return false;
    for (const auto &member : parameters.GetObject()) {
        const Value &range = member.value;
        if (!IsNumbers(range, 5))
            continue;
        tagHardwareSolutionParameter record;
        record.m_strControlName = member.name.GetString();
        record.m_iMinimum = range[0].GetInt();
        record.m_iMaximum = range[1].GetInt();
        record.m_iStep = range[2].GetInt();
        record.m_iDefault = range[3].GetInt();
        record.m_iFlags = range[4].GetInt();
        records.push_back(record);
    }
    return !records.empty();
}

bool CDeviceLicenseManager::GenerateSolutionParameter(
    const std::vector<tagHardwareSolutionParameter> &records, rapidjson::Document &document,
    Value &parameters)
{
    parameters.SetObject();
    for (const tagHardwareSolutionParameter &record : records) {
        Value name = Text(document, record.m_strControlName);
        Value range = Numbers(document, {record.m_iMinimum, record.m_iMaximum, record.m_iStep,
                                         record.m_iDefault, record.m_iFlags});
        parameters.AddMember(name, range, document.GetAllocator());
    }
    return true;
}

bool CDeviceLicenseManager::SearchHardwareSolution(tagHardwareSolutionParameter control,
                                                   const std::vector<std::string> &candidates,
                                                   std::vector<std::string> &names)
{
    const Value *solutions = ArrayMember(m_table, kSolutions);
    if (!solutions)
        return false;
    std::vector<std::string> fitting;
    for (const Value &solution : solutions->GetArray()) {
        const char *name = TextMember(solution, kName);
        const Value *parameters = Parameters(solution);
        if (name && parameters && (candidates.empty() || Contains(candidates, name)) &&
            !Contains(fitting, name) && Fits(*parameters, control))
            fitting.push_back(name);
    }
    names.swap(fitting);
    return !names.empty();
}

bool CDeviceLicenseManager::SearchHardwareSolution(
    const std::vector<tagHardwareSolutionParameter> &records, std::string &name)
{
    const Value *solutions = ArrayMember(m_table, kSolutions);
    if (!solutions || solutions->Empty())
        return false;
    for (const Value &solution : solutions->GetArray()) {
        const char *solutionName = TextMember(solution, kName);
        const Value *parameters = Parameters(solution);
        const auto fits = [&](const auto &record) { return Fits(*parameters, record); };
        if (solutionName && parameters && std::all_of(records.begin(), records.end(), fits)) {
            name = solutionName;
            return true;
        }
    }
    name.clear();
    return false;
}

bool CDeviceLicenseManager::SearchHardwareSolution(
    std::string name, std::vector<std::vector<tagHardwareSolutionParameter>> &records)
{
    const Value *solutions = ArrayMember(m_table, kSolutions);
    if (!solutions)
        return false;
    records.clear();
    for (const Value &solution : solutions->GetArray()) {
        const char *solutionName = TextMember(solution, kName);
        const Value *parameters = Parameters(solution);
        std::vector<tagHardwareSolutionParameter> controls;
        if (solutionName && name == solutionName && parameters &&
            ParseSolutionParameter(*parameters, controls))
            records.push_back(controls);
    }
    return !records.empty();
}

int CDeviceLicenseManager::AddHardwareSolution(
    std::string name, const std::vector<tagHardwareSolutionParameter> &records)
{
    std::string present;
    if (SearchHardwareSolution(records, present))
        return present == name ? PROFILE_ALREADY_PRESENT : PROFILE_OTHER_SOLUTION;
    Value solution(rapidjson::kObjectType), nameText = Text(m_table, name), parameters;
    GenerateSolutionParameter(records, m_table, parameters);
    SetMember(m_table, solution, kName, nameText);
    SetMember(m_table, solution, kParameters, parameters);
    ArrayToExtend(m_table, kSolutions).PushBack(solution, m_table.GetAllocator());
    return PROFILE_OK;
}

int CDeviceLicenseManager::RemoveHardwareSolution(std::string,
                                                  const std::vector<tagHardwareSolutionParameter> &)
{
    return PROFILE_NOT_SUPPORTED;
}
