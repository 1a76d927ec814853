// The device profile table's products.

#include "capture/camera/profile/device_license_manager.h"
#include "capture/camera/profile/profile_json.h"
#include "common/string_pro.h"

using rapidjson::Value;
using namespace ProfileJson;

namespace
{

constexpr char kVid[] = "vid";
constexpr char kPid[] = "pid";
constexpr char kType[] = "deviceType";
constexpr char kDefault[] = "defaultValues";
constexpr char kExtraSizes[] = "fakeResolutions";
constexpr int kExtraSizeTag = 200;

bool Is(const Value &product, const std::string &vid, const std::string &pid)
{
    const char *productVid = TextMember(product, kVid), *productPid = TextMember(product, kPid);
    return productVid && productPid && CStringPro::CompareNoCase(productVid, vid) &&
           CStringPro::CompareNoCase(productPid, pid);
}

// The first product of these identifiers that passes the test; null when there is none.
template <typename Test>
const Value *Find(const rapidjson::Document &table, const std::string &vid, const std::string &pid,
                  Test test)
{
    if (const Value *products = ArrayMember(table, kProducts))
        for (const Value &product : products->GetArray())
            if (Is(product, vid, pid) && test(product))
                return &product;
    return nullptr;
}

bool HasDefault(const Value &product)
{
    const Value *values = Member(product, kDefault);
    return values && IsNumbers(*values, 3);
}

void ReadDefault(const Value &product, tagResolution &resolution)
{
    const Value &values = product[kDefault];
    resolution.m_iWidth = values[0].GetInt();
    resolution.m_iHeight = values[1].GetInt();
    resolution.m_iTag = values[2].GetInt();
}

void AppendExtraSizes(const Value &product, std::vector<tagResolution> &resolutions)
{
    if (const Value *sizes = ArrayMember(product, kExtraSizes))
        for (const Value &size : sizes->GetArray())
            if (IsNumbers(size, 2))
                resolutions.push_back({size[0].GetInt(), size[1].GetInt(), kExtraSizeTag, true});
}

bool IsUsable(const tagResolution &size)
{
    return size.m_iWidth > 0 && size.m_iHeight > 0 && size.m_iTag > 0;
}

// The product to change, made when there is none.
Value &ProductToChange(rapidjson::Document &table, const std::string &vid, const std::string &pid)
{
    Value &products = ArrayToExtend(table, kProducts);
    for (Value &product : products.GetArray())
        if (Is(product, vid, pid))
            return product;
    Value product(rapidjson::kObjectType);
    Value vidText = Text(table, vid), pidText = Text(table, pid);
    SetMember(table, product, kVid, vidText);
    SetMember(table, product, kPid, pidText);
    products.PushBack(product, table.GetAllocator());
    return products[products.Size() - 1];
}

} // namespace

bool CDeviceLicenseManager::GetProductType(std::string vid, std::string pid,
                                           std::string &deviceType)
{
    const Value *product = Find(m_table, vid, pid, [](const Value &candidate) {
        return TextMember(candidate, kType) != nullptr;
    });
    if (product)
        deviceType = TextMember(*product, kType);
    return product != nullptr;
}

bool CDeviceLicenseManager::GetProductDefaultValue(std::string vid, std::string pid,
                                                   tagResolution &resolution)
{
    const Value *product = Find(m_table, vid, pid, HasDefault);
    if (product)
        ReadDefault(*product, resolution);
    return product != nullptr;
}

bool CDeviceLicenseManager::GetProductFakeResolutions(std::string vid, std::string pid,
                                                      std::vector<tagResolution> &resolutions)
{
    if (!Member(m_table, kProducts))
        return false;
    resolutions.clear();
    // A product without extra sizes settles the matter; one whose sizes are no list is passed over.
    const Value *product = Find(m_table, vid, pid, [](const Value &candidate) {
        return !Member(candidate, kExtraSizes) || ArrayMember(candidate, kExtraSizes);
    });
    if (product)
        AppendExtraSizes(*product, resolutions);
    return !resolutions.empty();
}

bool CDeviceLicenseManager::SearchProduct(std::string vid, std::string pid, std::string &deviceType,
                                          tagResolution &resolution,
                                          std::vector<tagResolution> &resolutions)
{
    if (!ArrayMember(m_table, kProducts))
        return false;
    resolutions.clear();
    const Value *product = Find(m_table, vid, pid, [](const Value &candidate) {
        return HasDefault(candidate) && TextMember(candidate, kType);
    });
    if (!product)
        return false;
    ReadDefault(*product, resolution);
    AppendExtraSizes(*product, resolutions);
    deviceType = TextMember(*product, kType);
    return true;
}

int CDeviceLicenseManager::SetProductDefaultValue(std::string vid, std::string pid,
                                                  tagResolution resolution)
{
    if (!IsUsable(resolution))
        return PROFILE_BAD_SIZE;
    Value values = Numbers(m_table, {resolution.m_iWidth, resolution.m_iHeight, resolution.m_iTag});
    SetMember(m_table, ProductToChange(m_table, vid, pid), kDefault, values);
    return PROFILE_OK;
}

void CDeviceLicenseManager::SetProductType(std::string vid, std::string pid, std::string deviceType)
{
    Value text = Text(m_table, deviceType);
    SetMember(m_table, ProductToChange(m_table, vid, pid), kType, text);
}

int CDeviceLicenseManager::SetProductFakeResolutions(std::string vid, std::string pid,
                                                     std::vector<tagResolution> &resolutions)
{
    Value sizes(rapidjson::kArrayType);
    for (const tagResolution &size : resolutions)
        if (IsUsable(size))
            sizes.PushBack(Numbers(m_table, {size.m_iWidth, size.m_iHeight}),
                           m_table.GetAllocator());
    if (sizes.Empty())
        return PROFILE_NO_USABLE_SIZE;
    SetMember(m_table, ProductToChange(m_table, vid, pid), kExtraSizes, sizes);
    return PROFILE_OK;
}

int CDeviceLicenseManager::AddProductFakeResolution(std::string vid, std::string pid,
                                                    tagResolution resolution)
{
    if (!IsUsable(resolution))
        return PROFILE_BAD_SIZE;
    const Value *known = Find(m_table, vid, pid, [](const Value &) { return true; });
    std::vector<tagResolution> listed;
    if (known)
        AppendExtraSizes(*known, listed);
    for (const tagResolution &size : listed)
        if (size.m_iWidth == resolution.m_iWidth && size.m_iHeight == resolution.m_iHeight)
            return PROFILE_SIZE_LISTED;

    Value &product = ProductToChange(m_table, vid, pid);
    if (!ArrayMember(product, kExtraSizes)) {
        Value none(rapidjson::kArrayType);
        SetMember(m_table, product, kExtraSizes, none);
    }
    product[kExtraSizes].PushBack(Numbers(m_table, {resolution.m_iWidth, resolution.m_iHeight}),
                                  m_table.GetAllocator());
    return PROFILE_OK;
}

int CDeviceLicenseManager::AddProduct(std::string vid, std::string pid, std::string deviceType,
                                      tagResolution &resolution,
                                      std::vector<tagResolution> &resolutions)
{
    int result = SetProductDefaultValue(vid, pid, resolution);
    if (result == PROFILE_OK && !resolutions.empty())
        result = SetProductFakeResolutions(vid, pid, resolutions);
    if (result == PROFILE_OK)
        SetProductType(vid, pid, deviceType);
    return result;
}
