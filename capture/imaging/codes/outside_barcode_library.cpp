#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/codes/outside_reader.h"
#include "capture/imaging/codes/recognize_barcode.h"
#include "capture/imaging/pages/cut_page.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <dlfcn.h>
#include <fcntl.h>
#include <opencv2/imgproc.hpp>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr int kTextSize = 4096;
constexpr int kMostCodes = 128;
constexpr int kLeastSide = 24; // of a barcode, in pixels

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kOpenFlags = RTLD_NOW; // the sanitizers end a program that binds deeply
#else
constexpr int kOpenFlags = RTLD_NOW | RTLD_DEEPBIND;
#endif

std::string OwnFolder()
{
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    const std::string program(path, length > 0 ? static_cast<size_t>(length) : 0);
    return program.substr(0, program.rfind('/') + 1);
}

// Splits a reply: names and texts stand without separators, their lengths beside them.
std::vector<ScannedCode> Split(const std::string &text, const int *lengths, int count)
{
    std::vector<ScannedCode> codes;
    size_t next = 0;
    const auto take = [&](int length) {
        const size_t from = std::min(next, text.size());
        next += static_cast<size_t>(std::max(length, 0));
        return text.substr(from, next - from);
    };
    for (int i = 0; i < std::min(count, kMostCodes); ++i) {
        const std::string name = take(lengths[2 * i]);
        if (next > text.size())
            break;
        codes.push_back({name, take(lengths[2 * i + 1]), {}});
    }
    return codes;
}

std::vector<ScannedCode> ReadRegions(const OutsideReader &reader, cv::Mat &image)
{
    std::vector<ScannedCode> codes;
    for (const cv::Mat &region : DetectBarcode(image)) {
        std::vector<ScannedCode> found = reader.Read(region);
        if (found.empty()) {
            cv::Mat upsideDown;
            cv::flip(region, upsideDown, 0);
            found = reader.Read(upsideDown);
        }
        codes.insert(codes.end(), found.begin(), found.end());
    }
    return codes;
}

// Marks in the picture that are darker than the paper around them.
cv::Mat DarkMarks(const cv::Mat &gray, int shorterSide)
{
    const int window = static_cast<int>(shorterSide * 0.05);
    const double scale = std::max(250.0 / std::max(gray.rows, gray.cols), 200.0 / shorterSide);
    const int kernel = static_cast<int>((std::max(window, 10) * 2 + 1) * scale * 0.5) * 2 + 1;
    return gray < EstimateBackground(gray, {scale, BackgroundSettings::Median, kernel, 20, 0});
}

bool LooksLikeBarcode(const std::vector<cv::Point> &contour, const cv::RotatedRect &box,
                      cv::Size picture)
{
    const double area = cv::contourArea(contour);
    return area / picture.area() >= 0.0001 && box.size.width >= kLeastSide &&
           box.size.height >= kLeastSide && area / box.size.area() >= 0.9;
}

std::string &LogFolder()
{
    static std::string folder;
    return folder;
}

// A file and nothing else: a pipe would wait for a reader, and a link lead elsewhere.
int OpenLog()
{
    if (LogFolder().empty())
        return -1;
    const int log = open((LogFolder() + "/_barcode_log_.txt").c_str(),
                         O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    struct stat status;
    if (log < 0 || (fstat(log, &status) == 0 && S_ISREG(status.st_mode) && ftruncate(log, 0) == 0))
        return log;
    close(log);
    return -1;
}

} // namespace

void OutsideReader::CloseLibrary::operator()(void *library) const
{
    dlclose(library);
}

OutsideReader::OutsideReader()
{
    const std::string folder = OwnFolder();
    if (folder.empty()) {
        _RBC_LOGOut("%s, %d, hHandle = NULL", "ZXingBarcode", 305);
        return;
    }
    m_library.reset(dlopen((folder + "libZXingBarcode.so").c_str(), kOpenFlags));
    if (!m_library) {
        _RBC_LOGOut("%s, %d, hHandle = NULL", "ZXingBarcode", 315);
        return;
    }
    m_read = reinterpret_cast<ReadCodes>(dlsym(m_library.get(), "ZXingBarcode"));
    if (!m_read)
        _RBC_LOGOut("%s, %d, funZXingBarcode = NULL", "ZXingBarcode", 324);
}

std::vector<ScannedCode> OutsideReader::Read(const cv::Mat &image) const
{
    if (!m_read)
        return {};
    const cv::Mat packed = image.isContinuous() ? image : image.clone();
    std::vector<char> text(kTextSize + 1, '\0');
    std::array<int, 2 * kMostCodes> lengths{};
    const int count = m_read(packed.data, packed.cols, packed.rows, packed.channels(), text.data(),
                             kTextSize, lengths.data(), kMostCodes);
    return Split(text.data(), lengths.data(), count);
}

bool ZXingBarcode(cv::Mat &image, std::vector<std::string> &codes)
{
    const OutsideReader reader;
    if (!reader.IsThere())
        return false;
    std::vector<ScannedCode> found = reader.Read(image);
    if (found.empty())
        found = ReadRegions(reader, image);
    Append(codes, found);
    _RBC_LOGOut("%s, %d, Barcode Num = %d", "ZXingBarcode", 396, static_cast<int>(found.size()));
    return !found.empty();
}

std::vector<cv::Mat> DetectBarcode(cv::Mat &image)
{
    std::vector<cv::Mat> regions;
    const int shorterSide = std::min(image.rows, image.cols);
    if (IsEmptyPicture(image) || shorterSide < kLeastSide)
        return regions;
    cv::Mat marks = DarkMarks(ToGray(image), shorterSide);
    // The bars of a code flow into one blob.
    const int reach = std::max(static_cast<int>(shorterSide * 0.002 * 2 + 1), 11);
    cv::dilate(marks, marks, cv::Mat::ones(1, reach, CV_8U));

    for (const std::vector<cv::Point> &contour : OuterContours(marks)) {
        cv::RotatedRect box = MinAreaRect(contour);
        if (!LooksLikeBarcode(contour, box, image.size()))
            continue;
        box.size = box.size * 1.2f;
        const cv::Mat region = CCutPage().GetSubImage(image, box);
        if (!region.empty())
            regions.push_back(region);
    }
    return regions;
}

void SetBarcodeLogFolder(const std::string &folder)
{
    LogFolder() = folder;
}

void _RBC_LOGOut(const char *format, ...)
{
    static const int log = OpenLog();
    if (log < 0)
        return;
    char message[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);

    const time_t now = time(nullptr);
    tm local;
    localtime_r(&now, &local);
    char when[64];
    strftime(when, sizeof when, "%Y-%m-%d %H-%M-%S", &local);

    const std::string line = std::string(when) + " : " + message + "\n";
    if (write(log, line.data(), line.size()) < 0)
        return; // a lost line is no reason to stop reading codes
}
