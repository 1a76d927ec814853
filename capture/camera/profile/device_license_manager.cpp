#include "capture/camera/profile/device_license_manager.h"

#include "capture/camera/profile/profile_json.h"
#include "common/encryption_manager.h"
#include "common/file_pro.h"

#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

using namespace ProfileJson;

namespace
{

void WriteJson(const rapidjson::Value &value, std::string &content, bool pretty)
{
    rapidjson::StringBuffer buffer;
    if (pretty) {
        rapidjson::PrettyWriter<rapidjson::StringBuffer> writer(buffer);
        value.Accept(writer);
    } else {
        rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
        value.Accept(writer);
    }
    content.assign(buffer.GetString(), buffer.GetSize());
}

void WriteMember(const rapidjson::Document &table, const char *name, std::string &content,
                 bool pretty)
{
    if (const rapidjson::Value *member = Member(table, name))
        WriteJson(*member, content, pretty);
}

} // namespace

int CDeviceLicenseManager::LoadLicense(std::string path, std::string key)
{
    if (!CFilePro::exists(path))
        return PROFILE_NO_FILE;
    const long size = CFilePro::size(path);
    if (size <= 0)
        return PROFILE_EMPTY_FILE;
    std::string text(static_cast<size_t>(size), '\0');
    if (CFilePro::LoadFile(path, text.data(), text.size()) != CFilePro::kOk)
        return PROFILE_READ_FAILED;
    if (!CEncryptionManager::DecryptVigenere(text.data(), static_cast<uint32_t>(text.size()),
                                             key.c_str(), text.data()))
        return PROFILE_DECIPHER_FAILED;
    return SetLicenseContent(text);
}

int CDeviceLicenseManager::SetLicenseContent(std::string content)
{
    rapidjson::Document parsed;
    parsed.Parse<rapidjson::kParseIterativeFlag>(content.c_str());
    if (parsed.HasParseError())
        return PROFILE_REJECTED;
    m_table.Swap(parsed);
    const bool complete = Member(m_table, kSolutions) && Member(m_table, kProducts);
    return complete ? PROFILE_OK : PROFILE_REJECTED;
}

void CDeviceLicenseManager::GetLicenseContent(std::string &content, bool pretty)
{
    if (!m_table.IsNull())
        WriteJson(m_table, content, pretty);
}

int CDeviceLicenseManager::SaveLicense(std::string path, std::string key)
{
    std::string text;
    GetLicenseContent(text, false);
    if (text.empty())
        return PROFILE_WRITE_FAILED;
    if (!CEncryptionManager::EncryptVigenere(text.data(), static_cast<uint32_t>(text.size()),
                                             key.c_str(), text.data()))
        return PROFILE_REJECTED;
    const int result = CFilePro::SaveFile(text.data(), static_cast<int>(text.size()), path);
    return result == CFilePro::kOk ? PROFILE_OK : PROFILE_WRITE_FAILED;
}

void CDeviceLicenseManager::GetProducts(std::string &content, bool pretty)
{
    WriteMember(m_table, kProducts, content, pretty);
}

void CDeviceLicenseManager::GetHardwareSolutions(std::string &content, bool pretty)
{
    WriteMember(m_table, kSolutions, content, pretty);
}

void CDeviceLicenseManager::GetHardwareSolutionDictionary(std::string &content, bool pretty)
{
    WriteMember(m_table, kDictionary, content, pretty);
}

int CDeviceLicenseManager::SetProducts(std::string content)
{
    return StoreArray(kProducts, content, false);
}

int CDeviceLicenseManager::SetHardwareSolutions(std::string content)
{
    return StoreArray(kSolutions, content, true);
}

int CDeviceLicenseManager::SetHardwareSolutionDictionary(std::string content)
{
    return StoreArray(kDictionary, content, true);
}

int CDeviceLicenseManager::StoreArray(const char *name, const std::string &content, bool append)
{
    rapidjson::Document parsed(&m_table.GetAllocator());
    parsed.Parse<rapidjson::kParseIterativeFlag>(content.c_str());
    if (parsed.HasParseError() || !parsed.IsArray() || parsed.Empty())
        return PROFILE_REJECTED;
    rapidjson::Value &array = ArrayToExtend(m_table, name);
    if (!append)
        array.Clear();
    for (rapidjson::Value &element : parsed.GetArray())
        array.PushBack(element, m_table.GetAllocator());
    return PROFILE_OK;
}
