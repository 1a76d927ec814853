#include "capture/imaging/recognize_barcode.h"

#include "capture/imaging/code_merging.h"
#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/zbar_scan.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace
{

// Black where a pixel is clearly darker than the paper around it. The level lies in the middle of a
// blurred edge: nearer to the paper's it would widen bars and modules until they can't be read. The
// paper is seen on a tenth of the picture, where a median over bars and writing is cheap.
cv::Mat WithoutShadows(const cv::Mat &gray, int blockSize)
{
    constexpr double darkestPaper = 0.6;
    const int window = (4 * blockSize + 1) / 20 * 2 + 1;
    return gray >
           darkestPaper * EstimateBackground(gray, {0.1, BackgroundSettings::Median, window, 0, 0});
}

bool LiesOnOneOf(const std::vector<ScannedCode> &codes, const ScannedCode &code)
{
    const cv::Rect place = cv::boundingRect(code.outline);
    return std::any_of(codes.begin(), codes.end(), [&](const ScannedCode &other) {
        return !(place & cv::boundingRect(other.outline)).empty();
    });
}

// In black and white thin bars lose their width, and one check digit lets many a wrong number pass.
bool IsThinRetailCode(const ScannedCode &code)
{
    constexpr int shortest = 240; // pixels, for 95 modules
    const cv::Rect box = cv::boundingRect(code.outline);
    return (code.name.compare(0, 3, "EAN") == 0 || code.name.compare(0, 3, "UPC") == 0) &&
           std::max(box.width, box.height) < shortest;
}

} // namespace

bool CRecognizeBarcode::Recognize(std::vector<std::string> &codes, cv::Mat &image,
                                  bool alreadyBinarized)
{
    codes.clear();
    if (IsEmptyPicture(image))
        return false;
    // Each reader sees codes that the others miss.
    const bool wasRead = ZXingBarcode(image, codes);
    std::vector<ScannedCode> found, more;
    if (!ScanWithZBar(alreadyBinarized ? ToGrayBlueHeavy(image) : ToGray(image), CodeKinds::All,
                      found))
        return wasRead;
    AddUnseen(codes, found);
    if (alreadyBinarized)
        return true;
    // Black and white brings out QR codes in large pictures and what lies under a shadow. Where the
    // gray picture has shown a code, that reading holds: thin bars lose width in black and white.
    ScanWithZBar(WithoutShadows(ToGray(image), m_blockSize), CodeKinds::All, more);
    more.erase(std::remove_if(more.begin(), more.end(),
                              [&](const ScannedCode &code) {
                                  return LiesOnOneOf(found, code) || IsThinRetailCode(code);
                              }),
               more.end());
    AddUnseen(codes, more);
    return true;
}

int CRecognizeBarcode::ExeRecognizeBarcode(std::vector<std::string> &codes, cv::Mat &image)
{
    if (IsEmptyPicture(image))
        return 0;
    std::vector<ScannedCode> found;
    if (!ScanWithZBar(ToGrayBlueHeavy(image), CodeKinds::All, found))
        return 1;
    Append(codes, found);
    return 0;
}

bool CRecognizeBarcode::RecognizeQRCode(std::vector<std::string> &codes, cv::Mat &image,
                                        std::vector<cv::RotatedRect> &outlines, int openingSize)
{
    if (IsEmptyPicture(image))
        return false;
    codes.clear();
    outlines.clear();
    image = ToGray(image);
    cv::Mat binary = WithoutShadows(image, m_blockSize);
    if (openingSize > 0)
        cv::morphologyEx(
            binary, binary, cv::MORPH_OPEN,
            cv::getStructuringElement(cv::MORPH_RECT, cv::Size(openingSize, openingSize)));

    std::vector<ScannedCode> found;
    ScanWithZBar(binary, CodeKinds::QrOnly, found);
    if (found.empty()) // pale codes are no darker than a shadow
        ScanWithZBar(image, CodeKinds::QrOnly, found);
    Append(codes, found);
    for (const ScannedCode &code : found)
        outlines.push_back(MinAreaRect(code.outline));
    return true;
}

bool CRecognizeBarcode::RecognizeQRCode(std::vector<std::string> &codes, cv::Mat &image,
                                        int openingSize)
{
    std::vector<cv::RotatedRect> outlines;
    return RecognizeQRCode(codes, image, outlines, openingSize);
}
