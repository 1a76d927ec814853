#include "testkit/pages/typesetter.h"

#include "testkit/pages/unicode.h"

#include <stdexcept>

#include <ft2build.h>
#include FT_FREETYPE_H

namespace testkit
{

namespace
{

const char *FontFile(Language language)
{
    return language == Language::English ? "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf"
                                         : "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
}

void BlendGlyph(cv::Mat &paper, const FT_Bitmap &glyph, cv::Point at, const cv::Vec3b &ink)
{
    const cv::Rect inside({}, paper.size());
    for (int y = 0; y < static_cast<int>(glyph.rows); y++) {
        for (int x = 0; x < static_cast<int>(glyph.width); x++) {
            const cv::Point point = at + cv::Point(x, y);
            if (!inside.contains(point))
                continue;
            const int cover = glyph.buffer[y * glyph.pitch + x];
            cv::Vec3b &pixel = paper.at<cv::Vec3b>(point);
            for (int i = 0; i < 3; i++)
                pixel[i] = static_cast<uchar>((pixel[i] * (255 - cover) + ink[i] * cover) / 255);
        }
    }
}

} // namespace

struct Typesetter::Font
{
    FT_Library library = nullptr;
    FT_Face face = nullptr;

    ~Font()
    {
        FT_Done_Face(face);
        FT_Done_FreeType(library);
    }
};

Typesetter::Typesetter(Language language, double points, double dotsPerInch)
    : m_font(std::make_unique<Font>())
{
    const auto size = static_cast<FT_F26Dot6>(points * 64);
    const auto resolution = static_cast<FT_UInt>(dotsPerInch);
    if (FT_Init_FreeType(&m_font->library) != 0 ||
        FT_New_Face(m_font->library, FontFile(language), 0, &m_font->face) != 0 ||
        FT_Set_Char_Size(m_font->face, 0, size, resolution, resolution) != 0)
        throw std::runtime_error(std::string("cannot use the font ") + FontFile(language));
}

Typesetter::~Typesetter() = default;

int Typesetter::LineHeight() const
{
    return static_cast<int>(m_font->face->size->metrics.height / 64) + 1;
}

int Typesetter::WidthOf(const std::string &utf8) const
{
    FT_Pos width = 0;
    for (char32_t character : ToCodePoints(utf8)) {
        FT_Load_Char(m_font->face, character, FT_LOAD_NO_HINTING);
        width += m_font->face->glyph->advance.x;
    }
    return static_cast<int>(width / 64);
}

void Typesetter::Write(cv::Mat &paper, cv::Point baseline, const std::string &utf8,
                       cv::Vec3b ink) const
{
    FT_Pos x = baseline.x * 64;
    const FT_GlyphSlot glyph = m_font->face->glyph;
    for (char32_t character : ToCodePoints(utf8)) {
        if (FT_Load_Char(m_font->face, character, FT_LOAD_RENDER | FT_LOAD_NO_HINTING) != 0)
            continue;
        BlendGlyph(paper, glyph->bitmap,
                   {static_cast<int>(x / 64) + glyph->bitmap_left, baseline.y - glyph->bitmap_top},
                   ink);
        x += glyph->advance.x;
    }
}

} // namespace testkit
