#include "capture/pipeline/pdf_pages.h"

#include "common/safe_file.h"

#include <algorithm>

PdfPages::PdfPages() : m_document(HPDF_New(nullptr, nullptr))
{
    if (!m_document)
        return;
    HPDF_SetPageMode(m_document.get(), HPDF_PAGE_MODE_USE_NONE);
    HPDF_SetCompressionMode(m_document.get(), HPDF_COMP_ALL);
}

bool PdfPages::AddJpeg(const QByteArray &jpeg)
{
    if (!m_document || jpeg.isEmpty())
        return false;
    const HPDF_Image picture = HPDF_LoadJpegImageFromMem(
        m_document.get(), reinterpret_cast<const HPDF_BYTE *>(jpeg.constData()),
        static_cast<HPDF_UINT>(jpeg.size()));
    if (!picture || HPDF_Image_GetWidth(picture) == 0 || HPDF_Image_GetHeight(picture) == 0)
        return false;
    m_pictures.push_back(picture);
    return true;
}

PdfPages::PageSize PdfPages::CommonPageSize() const
{
    constexpr float kA4Ratio = 1.414f;
    constexpr float kMargin = 1.05f;
    constexpr float kLongestSide = 14400; // what a PDF page may have

    unsigned longest = 0, widest = 0; // the largest long side and the largest short side
    for (const HPDF_Image picture : m_pictures) {
        const auto [shortSide, longSide] =
            std::minmax({HPDF_Image_GetWidth(picture), HPDF_Image_GetHeight(picture)});
        longest = std::max(longest, longSide);
        widest = std::max(widest, shortSide);
    }

    unsigned pageLong, pageShort;
    if (static_cast<float>(longest) / static_cast<float>(widest) > kA4Ratio) {
        pageLong = static_cast<unsigned>(static_cast<float>(longest) * kMargin);
        pageShort = static_cast<unsigned>(static_cast<float>(pageLong) / kA4Ratio);
    } else {
        pageShort = static_cast<unsigned>(static_cast<float>(widest) * kMargin);
        pageLong = static_cast<unsigned>(static_cast<float>(pageShort) * kA4Ratio);
    }
    const float scale = std::min(1.0f, kLongestSide / static_cast<float>(pageLong));
    return {static_cast<float>(pageLong) * scale, static_cast<float>(pageShort) * scale, scale};
}

bool PdfPages::AddPage(HPDF_Image picture, const PageSize &size)
{
    const HPDF_Page page = HPDF_AddPage(m_document.get());
    if (!page)
        return false;
    const float width = static_cast<float>(HPDF_Image_GetWidth(picture)) * size.scale;
    const float height = static_cast<float>(HPDF_Image_GetHeight(picture)) * size.scale;
    const float pageWidth = width > height ? size.longSide : size.shortSide;
    const float pageHeight = width > height ? size.shortSide : size.longSide;
    const auto middle = [](float whole, float part) { return std::trunc((whole - part) / 2); };
    return HPDF_Page_SetWidth(page, pageWidth) == HPDF_OK &&
           HPDF_Page_SetHeight(page, pageHeight) == HPDF_OK &&
           HPDF_Page_DrawImage(page, picture, middle(pageWidth, width), middle(pageHeight, height),
                               width, height) == HPDF_OK;
}

bool PdfPages::Write(SafeFile &file)
{
    if (!m_document || m_pictures.empty())
        return false;
    const PageSize size = CommonPageSize();
    for (const HPDF_Image picture : m_pictures)
        if (!AddPage(picture, size))
            return false;

    // The library's own file writer doesn't notice when the end of the document can't be written.
    if (HPDF_SaveToStream(m_document.get()) != HPDF_OK)
        return false;
    std::vector<HPDF_BYTE> part(1 << 20);
    for (HPDF_UINT32 left = HPDF_GetStreamSize(m_document.get()); left > 0;) {
        HPDF_UINT32 count = static_cast<HPDF_UINT32>(part.size());
        HPDF_ReadFromStream(m_document.get(), part.data(), &count);
        if (count == 0 || !file.Write(part.data(), count))
            return false;
        left -= count;
    }
    return true;
}
