#include "capture/imaging/recognize_barcode.h"

#include "capture/imaging/code_merging.h"
#include "capture/imaging/geometry.h"
#include "capture/imaging/linear_codes.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/zbar_scan.h"

#include <opencv2/imgproc.hpp>

namespace
{

// Black where a pixel is darker than those around it, which holds for pale codes and under shadows,
// or far darker than the paper, which fills large modules. The paper is seen on a tenth of the
// picture, where a median over modules and writing is cheap.
cv::Mat WithoutShadows(const cv::Mat &gray, int blockSize)
{
    constexpr int around = 31, offset = 10;
    constexpr double darkestPaper = 0.35;
    const int window = (4 * blockSize + 1) / 20 * 2 + 1;
    cv::Mat bright;
    cv::adaptiveThreshold(gray, bright, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY, around,
                          offset);
    return bright &
           (gray > darkestPaper *
                       EstimateBackground(gray, {0.1, BackgroundSettings::Median, window, 0, 0}));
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
    const cv::Mat gray = alreadyBinarized ? ToGrayBlueHeavy(image) : ToGray(image);
    AddUnseen(codes, ReadLinearCodes(gray, OutsideReader()));
    // Black and white brings out small and pale QR codes, and what lies under a shadow.
    std::vector<ScannedCode> found;
    if (!ScanWithZBar(alreadyBinarized ? gray : WithoutShadows(gray, m_blockSize),
                      CodeKinds::QrOnly, found))
        return wasRead;
    AddUnseen(codes, found);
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
