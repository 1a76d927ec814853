#include "face/engine/picture_decoder.h"

#include <cstdlib>
#include <opencv2/imgcodecs.hpp>
#include <string_view>

namespace
{

constexpr uint64_t kMostPixels = 100000000;
constexpr int kMostScans = 100; // progressive pictures have about ten

using Bytes = std::basic_string_view<unsigned char>;

uint64_t BigEndian(Bytes data, size_t at, size_t count)
{
    uint64_t value = 0;
    for (size_t i = 0; i < count; ++i)
        value = value << 8 | data[at + i];
    return value;
}

int32_t LittleEndian(Bytes data, size_t at)
{
    return int32_t(unsigned(data[at]) | unsigned(data[at + 1]) << 8 | unsigned(data[at + 2]) << 16 |
                   unsigned(data[at + 3]) << 24);
}

// The size stands in the frame's segment, behind any number of others.
uint64_t PixelsOfJpeg(Bytes data)
{
    size_t at = 2;
    while (at + 9 <= data.size()) {
        if (data[at] != 0xFF)
            return 0;
        const int marker = data[at + 1];
        const bool isFrame =
            marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
        if (isFrame)
            return BigEndian(data, at + 5, 2) * BigEndian(data, at + 7, 2);
        at += marker == 0xFF ? 1 : 2 + size_t(BigEndian(data, at + 2, 2));
    }
    return 0;
}

// Each scan of a JPEG goes over the whole picture: a small file with thousands would take hours.
bool HasTooManyScans(Bytes data)
{
    static const unsigned char kStartOfScan[] = {0xFF, 0xDA}; // never occurs within a scan
    int scans = 0;
    for (size_t at = 0; (at = data.find(kStartOfScan, at, 2)) != data.npos; ++at)
        ++scans;
    return scans > kMostScans;
}

uint64_t PixelCount(Bytes data)
{
    const auto startsWith = [&](std::string_view magic) {
        return data.size() >= 26 &&
               std::equal(magic.begin(), magic.end(), data.begin(), [](char a, unsigned char b) {
                   return static_cast<unsigned char>(a) == b;
               });
    };
    if (startsWith("\xFF\xD8\xFF"))
        return HasTooManyScans(data) ? 0 : PixelsOfJpeg(data);
    if (startsWith("\x89PNG\r\n\x1A\n"))
        return BigEndian(data, 16, 4) * BigEndian(data, 20, 4);
    if (startsWith("BM")) // the height is negative when the first row comes first
        return uint64_t(std::abs(int64_t(LittleEndian(data, 18)) * LittleEndian(data, 22)));
    return 0;
}

} // namespace

cv::Mat DecodePicture(const unsigned char *data, int size)
{
    if (!data || size <= 0)
        return {};
    const uint64_t pixels = PixelCount(Bytes(data, size_t(size)));
    if (pixels == 0 || pixels > kMostPixels)
        return {};
    const cv::Mat bytes(1, size, CV_8U, const_cast<unsigned char *>(data));
    return cv::imdecode(bytes, cv::IMREAD_COLOR);
}
