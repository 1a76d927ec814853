#include "capture/ui/list/large_png.h"

#include <QFile>
#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <memory>
#include <png.h>
#include <vector>

namespace
{

constexpr png_uint_32 kSamples = 8; // across and down, for each pixel of the small picture
constexpr int kChannels = 4;

struct CloseFile
{
    void operator()(FILE *file) const { fclose(file); }
};

// Means over the samples that fall on each pixel of one row of the small picture.
class RowMeans
{
public:
    RowMeans(png_uint_32 sourceWidth, int width)
        : m_sourceWidth(sourceWidth), m_width(width), m_sums(size_t(width) * kChannels)
    {
    }

    void Add(const png_byte *row)
    {
        const png_uint_32 step = std::max(1u, m_sourceWidth / png_uint_32(m_width) / kSamples);
        for (int x = 0; x < m_width; ++x) {
            quint32 *sum = &m_sums[size_t(x) * kChannels];
            for (png_uint_32 i = Begin(x); i < Begin(x + 1); i += step)
                for (int c = 0; c < kChannels; ++c)
                    sum[c] += row[size_t(i) * kChannels + size_t(c)];
        }
        m_step = step;
        ++m_rows;
    }

    void Store(uchar *row)
    {
        for (int x = 0; x < m_width; ++x) {
            const quint32 count = (Begin(x + 1) - Begin(x) + m_step - 1) / m_step * m_rows;
            for (int c = 0; c < kChannels; ++c) {
                quint32 &sum = m_sums[size_t(x) * kChannels + size_t(c)];
                row[x * kChannels + c] = uchar(sum / std::max(1u, count));
                sum = 0;
            }
        }
        m_rows = 0;
    }

private:
    png_uint_32 Begin(int x) const
    {
        return png_uint_32(quint64(m_sourceWidth) * quint64(x) / quint64(m_width));
    }

    png_uint_32 m_sourceWidth;
    int m_width;
    png_uint_32 m_step = 1;
    quint32 m_rows = 0;
    std::vector<quint32> m_sums;
};

// Everything that owns memory stands outside: libpng reports failures by jumping back in here.
struct Reading
{
    png_structp png;
    png_infop info;
    std::vector<png_byte> row;
    std::unique_ptr<RowMeans> means;
    QImage picture;

    bool Run(FILE *file, QSize size)
    {
        if (setjmp(png_jmpbuf(png)))
            return false;
        png_init_io(png, file);
        png_read_info(png, info);
        if (png_get_interlace_type(png, info) != PNG_INTERLACE_NONE)
            return false;
        png_set_expand(png);
        png_set_scale_16(png);
        png_set_gray_to_rgb(png);
        png_set_bgr(png);
        png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
        png_read_update_info(png, info);
        return Prepare(size) && ReadRows();
    }

    bool Prepare(QSize size)
    {
        picture = QImage(size, QImage::Format_ARGB32);
        row.resize(png_get_rowbytes(png, info));
        means = std::make_unique<RowMeans>(png_get_image_width(png, info), size.width());
        return !picture.isNull() &&
               row.size() == size_t(png_get_image_width(png, info)) * kChannels;
    }

    bool ReadRows()
    {
        const png_uint_32 height = png_get_image_height(png, info);
        const png_uint_32 step = std::max(1u, height / png_uint_32(picture.height()) / kSamples);
        png_uint_32 next = 0;
        for (int y = 0; y < picture.height(); ++y) {
            const auto end =
                png_uint_32(quint64(height) * quint64(y + 1) / quint64(picture.height()));
            for (png_uint_32 first = next; next < end; ++next) {
                png_read_row(png, row.data(), nullptr);
                if ((next - first) % step == 0)
                    means->Add(row.data());
            }
            means->Store(picture.scanLine(y));
        }
        return true;
    }
};

} // namespace

QImage ReadLargePng(const QString &path, QSize size)
{
    const std::unique_ptr<FILE, CloseFile> file(fopen(QFile::encodeName(path).constData(), "rbe"));
    if (!file || size.isEmpty())
        return {};
    Reading reading;
    reading.png = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr,
        [](png_structp png, png_const_charp) { png_longjmp(png, 1); },
        [](png_structp, png_const_charp) {});
    reading.info = reading.png ? png_create_info_struct(reading.png) : nullptr;
    const bool read = reading.info && reading.Run(file.get(), size);
    png_destroy_read_struct(&reading.png, &reading.info, nullptr);
    return read ? reading.picture : QImage();
}
