#include "didu/legacy/skf/signed/certificate_requests.h"

#include <openssl/objects.h>
#include <vector>

namespace
{

constexpr size_t kLongestValue = 501, kLongestEmail = 495;

struct NamePart
{
    const char *key, *otherKey;
    int attribute;
    int most;
};
constexpr NamePart kParts[] = {{"CN=", nullptr, NID_commonName, 1},
                               {"C=", nullptr, NID_countryName, 1},
                               {"ST=", "S=", NID_stateOrProvinceName, 1},
                               {"L=", nullptr, NID_localityName, 2},
                               {"T=", nullptr, NID_title, 1},
                               {"O=", nullptr, NID_organizationName, 1},
                               {"OU=", nullptr, NID_organizationalUnitName, 1},
                               {"emailAddress=", nullptr, NID_pkcs9_emailAddress, 1}};

std::vector<std::string> Split(const std::string &text)
{
    std::vector<std::string> parts;
    for (size_t at = 0; at <= text.size();) {
        const size_t end = std::min(text.find(',', at), text.size());
        const size_t begin = std::min(text.find_first_not_of(' ', at), end);
        parts.push_back(text.substr(begin, end - begin));
        at = end + 1;
    }
    return parts;
}

// As they are: nobody's spelling is changed.
void Add(X509_NAME *name, int attribute, const std::string &value, ULONG tooLong)
{
    Require(value.size() <= (attribute == NID_pkcs9_emailAddress ? kLongestEmail : kLongestValue),
            tooLong);
    Require(X509_NAME_add_entry_by_NID(name, attribute, V_ASN1_UTF8STRING,
                                       reinterpret_cast<const uint8_t *>(value.data()),
                                       static_cast<int>(value.size()), -1, 0) > 0,
            SAR_MEMORYERR);
}

int AddAll(X509_NAME *name, const std::vector<std::string> &parts, const char *key,
           const NamePart &part, ULONG tooLong)
{
    int found = 0;
    for (const std::string &text : parts)
        if (found < part.most && text.rfind(key, 0) == 0) {
            Add(name, part.attribute, text.substr(std::string(key).size()), tooLong);
            ++found;
        }
    return found;
}

} // namespace

OpensslName ParseName(const std::string &text, ULONG tooLong)
{
    const std::vector<std::string> parts = Split(text);
    OpensslName name(Made(X509_NAME_new()));
    for (const NamePart &part : kParts)
        if (AddAll(name.get(), parts, part.key, part, tooLong) == 0 && part.otherKey)
            AddAll(name.get(), parts, part.otherKey, part, tooLong);
    Require(i2d_X509_NAME(name.get(), nullptr) > 0); // not when it is no UTF-8
    return name;
}
