#include "capture/barcodelib/zxing_barcode.h"

#include "capture/barcodelib/erase_bars.h"

#define ZX_USE_UTF8 1
#include <ZXing/ReadBarcode.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

namespace
{

struct Code
{
    std::string name;
    std::string text;
};

constexpr int kMostLinearCodes = 32;

ZXing::ImageView ViewOf(const cv::Mat &gray)
{
    return {gray.data, gray.cols, gray.rows, ZXing::ImageFormat::Lum,
            static_cast<int>(gray.step[0])};
}

ZXing::DecodeHints ThoroughSearch(ZXing::BarcodeFormats formats)
{
    ZXing::DecodeHints hints;
    hints.setFormats(formats).setTryHarder(true).setTryRotate(true);
    return hints;
}

void Append(std::vector<Code> &codes, const ZXing::Result &result)
{
    const std::string text = result.text();
    // The reply ends at its first zero byte, so a text can't hold one.
    codes.push_back({ToString(result.format()), text.substr(0, text.find('\0'))});
}

void ReadQrCodes(const cv::Mat &gray, std::vector<Code> &codes)
{
    const auto hints = ThoroughSearch(ZXing::BarcodeFormat::QRCode);
    for (const ZXing::Result &result : ZXing::ReadBarcodes(ViewOf(gray), hints))
        if (result.isValid())
            Append(codes, result);
}

// Asked for several linear codes at once, the reader ends the process as soon as it finds one
// (version 1.4.0). So it is asked for one, which is erased before the next question.
void ReadLinearCodes(cv::Mat gray, std::vector<Code> &codes)
{
    const auto hints = ThoroughSearch(ZXing::BarcodeFormat::LinearCodes);
    for (int i = 0; i < kMostLinearCodes; ++i) {
        const ZXing::Result result = ZXing::ReadBarcode(ViewOf(gray), hints);
        if (!result.isValid())
            return;
        Append(codes, result);
        const ZXing::PointI start = result.position().topLeft();
        const ZXing::PointI end = result.position().bottomRight();
        EraseBars(gray, {start.x, start.y}, {end.x, end.y});
    }
}

int Tell(const std::vector<Code> &codes, char *text, int textSize, int *lengths, int maximumCodes)
{
    int told = 0;
    size_t used = 0;
    for (const Code &code : codes) {
        const std::string both = code.name + code.text;
        if (told == maximumCodes || used + both.size() + 1 > static_cast<size_t>(textSize))
            break;
        std::copy(both.begin(), both.end(), text + used);
        used += both.size();
        lengths[2 * told] = static_cast<int>(code.name.size());
        lengths[2 * told + 1] = static_cast<int>(code.text.size());
        ++told;
    }
    text[used] = '\0';
    return told;
}

} // namespace

extern "C" __attribute__((visibility("default"))) int
ZXingBarcode(const unsigned char *pixels, int width, int height, int channels, char *text,
             int textSize, int *lengths, int maximumCodes)
{
    if (!pixels || width < 1 || height < 1 || (channels != 1 && channels != 3) || !text ||
        textSize < 1 || !lengths)
        return 0;
    try {
        const cv::Mat picture(height, width, CV_8UC(channels), const_cast<unsigned char *>(pixels));
        cv::Mat gray;
        if (channels == 3)
            cv::cvtColor(picture, gray, cv::COLOR_BGR2GRAY);
        else
            gray = picture.clone();

        std::vector<Code> codes;
        ReadQrCodes(gray, codes);
        ReadLinearCodes(gray, codes);
        return Tell(codes, text, textSize, lengths, maximumCodes);
    } catch (const std::exception &) {
        return 0;
    }
}
