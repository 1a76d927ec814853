#pragma once

#include "capture/camera/camera_records.h"

#include <climits>
#include <map>
#include <rapidjson/document.h>
#include <string>
#include <vector>

// One video control of a hardware solution, as V4L2 reports it.
struct tagHardwareSolutionParameter
{
    std::string m_strControlName;
    int m_iMinimum = INT_MIN;
    int m_iMaximum = INT_MAX;
    int m_iDefault = INT_MIN;
    int m_iStep = 0;
    int m_iFlags = INT_MIN;
};

// The device profile table: which USB cameras serve which kind, at which sizes, and how the
// hardware solution of a camera is recognised from its controls. It lives enciphered in the file
// "license.vd"; where that is missing the camera layer decides by its built-in tables.
//
// Every operation passes over entries of an unexpected shape. An instance serves one thread at a
// time. Results: 0, or one of the codes below.
class CDeviceLicenseManager
{
public:
    enum Result
    {
        PROFILE_OK = 0,
        PROFILE_NO_FILE = -20999,
        PROFILE_EMPTY_FILE = -20998,
        PROFILE_READ_FAILED = -20997,
        PROFILE_DECIPHER_FAILED = -20996,
        PROFILE_REJECTED = -20995,
        PROFILE_WRITE_FAILED = -20993,
        PROFILE_ALREADY_PRESENT = -20992,
        PROFILE_OTHER_SOLUTION = -20991,
        PROFILE_SIZE_LISTED = -20989,
        PROFILE_NO_USABLE_SIZE = -20988,
        PROFILE_NO_ENUMERATION = -20987,
        PROFILE_NO_SOURCE_TEXT = -2994,
        PROFILE_BAD_SIZE = -13,
        PROFILE_NOT_SUPPORTED = -98,
        PROFILE_NO_SUCH_NAME = -1,
    };

    CDeviceLicenseManager() = default;
    CDeviceLicenseManager(const CDeviceLicenseManager &) = delete;
    CDeviceLicenseManager &operator=(const CDeviceLicenseManager &) = delete;

    // Whole contents
    int LoadLicense(std::string path, std::string key);
    int SetLicenseContent(std::string content);
    void GetLicenseContent(std::string &content, bool pretty);
    int SaveLicense(std::string path, std::string key);
    void GetProducts(std::string &content, bool pretty);
    void GetHardwareSolutions(std::string &content, bool pretty);
    void GetHardwareSolutionDictionary(std::string &content, bool pretty);
    int SetProducts(std::string content); // replaces; the next two append
    int SetHardwareSolutions(std::string content);
    int SetHardwareSolutionDictionary(std::string content);

    // Products
    bool GetProductType(std::string vid, std::string pid, std::string &deviceType);
    bool GetProductDefaultValue(std::string vid, std::string pid, tagResolution &resolution);
    bool GetProductFakeResolutions(std::string vid, std::string pid,
                                   std::vector<tagResolution> &resolutions);
    bool SearchProduct(std::string vid, std::string pid, std::string &deviceType,
                       tagResolution &resolution, std::vector<tagResolution> &resolutions);
    int SetProductDefaultValue(std::string vid, std::string pid, tagResolution resolution);
    void SetProductType(std::string vid, std::string pid, std::string deviceType);
    int SetProductFakeResolutions(std::string vid, std::string pid,
                                  std::vector<tagResolution> &resolutions);
    int AddProductFakeResolution(std::string vid, std::string pid, tagResolution resolution);
    int AddProduct(std::string vid, std::string pid, std::string deviceType,
                   tagResolution &resolution, std::vector<tagResolution> &resolutions);

    // Hardware solutions
    bool ParseSolutionParameter(const rapidjson::Value &parameters,
                                std::vector<tagHardwareSolutionParameter> &records);
    bool GenerateSolutionParameter(const std::vector<tagHardwareSolutionParameter> &records,
                                   rapidjson::Document &document, rapidjson::Value &parameters);
    // Narrows the candidates by one control; an empty list stands for all solutions. The two lists
    // may be one and the same.
    bool SearchHardwareSolution(tagHardwareSolutionParameter control,
                                const std::vector<std::string> &candidates,
                                std::vector<std::string> &names);
    bool SearchHardwareSolution(const std::vector<tagHardwareSolutionParameter> &records,
                                std::string &name);
    bool SearchHardwareSolution(std::string name,
                                std::vector<std::vector<tagHardwareSolutionParameter>> &records);
    int AddHardwareSolution(std::string name,
                            const std::vector<tagHardwareSolutionParameter> &records);
    int RemoveHardwareSolution(std::string name,
                               const std::vector<tagHardwareSolutionParameter> &records);

    // Solution dictionary: numbers and names
    bool SearchHardwareSolutionInDictionary(int id, std::string name);
    int AddHardwareSolutionToDictionary(int id, std::string name);
    int RemoveHardwareSolutionFromDictionary(int id, std::string name);
    std::string GetHardwareSolutionName(int id);
    int GetHardwareSolutionID(std::string name);
    void GetHardwareSolutionDictionary(std::map<int, std::string> &names);
    // Makes the dictionary from the enumeration E_VIDEO_DEVICE_TYPE in a source text.
    int GenerateHardwareSolutionDictionary(std::string path);

private:
    int StoreArray(const char *name, const std::string &content, bool append);

    rapidjson::Document m_table;
};
