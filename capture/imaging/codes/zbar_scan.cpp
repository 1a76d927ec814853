#include "capture/imaging/codes/zbar_scan.h"

#include <memory>
#include <zbar.h>

using namespace zbar;

namespace
{

using ScannerHandle = std::unique_ptr<zbar_image_scanner_t, decltype(&zbar_image_scanner_destroy)>;
using ImageHandle = std::unique_ptr<zbar_image_t, decltype(&zbar_image_destroy)>;

void Configure(zbar_image_scanner_t *scanner, CodeKinds kinds)
{
    if (kinds == CodeKinds::QrOnly)
        zbar_image_scanner_set_config(scanner, ZBAR_NONE, ZBAR_CFG_ENABLE, 0);
    zbar_image_scanner_set_config(scanner, ZBAR_QRCODE, ZBAR_CFG_ENABLE,
                                  kinds != CodeKinds::AllButQr);
    // Without this ZBar guesses the character set of a text and converts it, often wrongly.
    zbar_image_scanner_set_config(scanner, ZBAR_QRCODE, ZBAR_CFG_BINARY, 1);
}

std::string TextOf(const zbar_symbol_t *symbol)
{
    const std::string text = zbar_symbol_get_data(symbol); // texts end at their first zero byte
    const bool marked =
        zbar_symbol_get_type(symbol) == ZBAR_QRCODE && text.compare(0, 3, "\xEF\xBB\xBF") == 0;
    return marked ? text.substr(3) : text;
}

} // namespace

bool ScanWithZBar(const cv::Mat &gray, CodeKinds kinds, std::vector<ScannedCode> &codes)
{
    const cv::Mat packed = gray.isContinuous() ? gray : gray.clone();
    const ScannerHandle scanner(zbar_image_scanner_create(), zbar_image_scanner_destroy);
    const ImageHandle image(zbar_image_create(), zbar_image_destroy);
    if (!scanner || !image)
        return false;
    Configure(scanner.get(), kinds);
    zbar_image_set_format(image.get(), zbar_fourcc('Y', '8', '0', '0'));
    zbar_image_set_size(image.get(), packed.cols, packed.rows);
    zbar_image_set_data(image.get(), packed.data, packed.total(), nullptr);
    if (zbar_scan_image(scanner.get(), image.get()) < 0)
        return false;

    for (const zbar_symbol_t *symbol = zbar_image_first_symbol(image.get()); symbol;
         symbol = zbar_symbol_next(symbol)) {
        const zbar_symbol_type_t type = zbar_symbol_get_type(symbol);
        if (type == ZBAR_PARTIAL)
            continue;
        ScannedCode code{zbar_get_symbol_name(type), TextOf(symbol), {}};
        for (unsigned i = 0; i < zbar_symbol_get_loc_size(symbol); ++i)
            code.outline.emplace_back(zbar_symbol_get_loc_x(symbol, i),
                                      zbar_symbol_get_loc_y(symbol, i));
        codes.push_back(std::move(code));
    }
    return true;
}

void Append(std::vector<std::string> &codes, const std::vector<ScannedCode> &found)
{
    for (const ScannedCode &code : found) {
        codes.push_back(code.name);
        codes.push_back(code.text);
    }
}
