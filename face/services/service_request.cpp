#include "face/services/service_request.h"

#include "face/framework/base64/base64_utl.h"
#include "face/framework/common/yv_util.h"

#include <charconv>
#include <climits>
#include <cstdint>
#include <memory>
#include <sys/stat.h>
#include <websocketpp/utf8_validator.hpp>

namespace
{

constexpr off_t kLargestFile = 100 << 20;
constexpr size_t kMostFields = 16; // no command has more
constexpr size_t kLongestCommand = 64;

bool IsReadable(const std::string &path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
           status.st_size <= kLargestFile;
}

template <typename Number>
bool Parse(std::string_view text, Number &number)
{
    const char *const end = text.data() + text.size();
    const auto [last, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && last == end;
}

} // namespace

std::vector<std::string_view> SplitRequest(std::string_view text)
{
    std::vector<std::string_view> fields;
    for (;;) {
        const size_t end = text.find(kSeparator);
        fields.push_back(text.substr(0, end));
        if (end == text.npos || fields.size() > kMostFields)
            return fields;
        text.remove_prefix(end + kSeparator.size());
    }
}

std::string_view SendableStart(std::string_view text)
{
    websocketpp::utf8_validator::validator validator;
    size_t end = 0;
    for (size_t i = 0; i < text.size() && validator.consume(uint8_t(text[i])); ++i)
        if (validator.complete())
            end = i + 1;
    return text.substr(0, end);
}

std::string RefuseUnknown(std::string_view request, int result)
{
    return MakeReply(SendableStart(SplitRequest(request)[0].substr(0, kLongestCommand)), result);
}

bool ToNumber(std::string_view text, int &number)
{
    return Parse(text, number);
}

bool ToNumber(std::string_view text, float &number)
{
    return Parse(text, number);
}

ServiceBytes DecodeBase64(std::string_view text)
{
    unsigned char *data = nullptr;
    uint32_t size = 0;
    if (!CBase64Utl::Base64Decode(std::string(text), data, size, false))
        return {};
    const std::unique_ptr<unsigned char[]> owner(data);
    return ServiceBytes(data, data + size);
}

// A path may look like Base64, and a small picture like a path: the file decides.
ServiceBytes ReadPicture(std::string_view pathOrBase64)
{
    if (pathOrBase64.size() < PATH_MAX) {
        const std::string sent(pathOrBase64);
        for (const std::string &path : {sent, CYvUtil::Utf8ToGbk(sent)}) {
            if (!IsReadable(path))
                continue;
            std::string content;
            CYvUtil::ReadFileData(path, content);
            return ServiceBytes(content.begin(), content.end());
        }
    }
    return DecodeBase64(pathOrBase64);
}
