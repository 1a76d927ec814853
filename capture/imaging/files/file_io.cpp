#include "capture/imaging/files/file_io.h"

#include "common/safe_file.h"

#include <opencv2/imgcodecs.hpp>

#include <cstring>
#include <string>

namespace
{

// The ending with its dot; empty when the file name has none, whatever its folders are called.
std::string FileEnding(const std::string &path)
{
    const size_t dot = path.rfind('.');
    const size_t slash = path.rfind('/');
    if (dot == std::string::npos || (slash != std::string::npos && dot < slash))
        return {};
    return path.substr(dot);
}

} // namespace

cv::Mat CFileIO::ReadImage(const char *path)
{
    if (!path)
        return {};
    try {
        return cv::imread(path, cv::IMREAD_COLOR);
    } catch (const std::exception &) { // pictures beyond the size limits
        return {};
    }
}

bool CFileIO::WriteImage(const char *path, cv::Mat image)
{
    if (!path || image.empty())
        return false;
    const std::string ending = FileEnding(path);
    if (ending.size() < 2)
        return false;
    // In memory first: OpenCV's own file writers overlook a full disk.
    std::vector<unsigned char> encoded;
    try {
        if (!cv::imencode(ending, image, encoded))
            return false;
    } catch (const std::exception &) { // no writer for the ending or the kind of picture
        return false;
    }
    return ReplaceFile(path, encoded.data(), encoded.size());
}

void DPCvtChar(const char *source, char *destination, int size)
{
    if (!destination || size < 1)
        return;
    const size_t length = source ? strnlen(source, static_cast<size_t>(size) - 1) : 0;
    if (length > 0)
        memcpy(destination, source, length);
    destination[length] = '\0';
}
