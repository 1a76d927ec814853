#include "capture/pipeline/pdf_writer.h"

#include "common/safe_file.h"

#include <algorithm>
#include <cmath>

namespace
{

// The first objects of every document.
constexpr int kCatalog = 1, kPageTree = 2;

QByteArray Number(double value)
{
    return QByteArray::number(value, 'g', 8);
}

} // namespace

JpegHeader ReadJpegHeader(const QByteArray &jpeg)
{
    const auto byte = [&jpeg](int at) { return static_cast<uchar>(jpeg[at]); };
    const auto word = [&byte](int at) { return byte(at) << 8 | byte(at + 1); };
    constexpr int kAdobe = 0xEE, kLongestFrameHeader = 10;

    JpegHeader header;
    if (!jpeg.startsWith("\xFF\xD8"))
        return {};
    for (int at = 2; at + kLongestFrameHeader <= jpeg.size() && byte(at) == 0xFF;) {
        const int marker = byte(at + 1);
        if (marker == 0xFF) { // filler
            ++at;
            continue;
        }
        // Baseline, extended and progressive frames; readers know no others.
        if (marker >= 0xC0 && marker <= 0xC2) {
            if (byte(at + 4) != 8)
                return {};
            header.height = word(at + 5);
            header.width = word(at + 7);
            header.channels = byte(at + 9);
            const bool known = header.channels == 1 || header.channels == 3 || header.channels == 4;
            return known && header.height > 0 ? header : JpegHeader();
        }
        header.byAdobe |= marker == kAdobe && jpeg.mid(at + 4, 5) == "Adobe";
        at += 2 + word(at + 2);
    }
    return {};
}

PdfWriter::PdfWriter(SafeFile &file) : m_file(file), m_offsets(kPageTree)
{
    Write("%PDF-1.4\n%\xE2\xE3\xCF\xD3\n");
}

void PdfWriter::Write(const QByteArray &bytes)
{
    m_failed |= !m_file.Write(bytes.constData(), static_cast<size_t>(bytes.size()));
    m_size += bytes.size();
}

int PdfWriter::BeginObject(int number)
{
    if (number == 0) {
        m_offsets.push_back(0);
        number = static_cast<int>(m_offsets.size());
    }
    m_offsets[static_cast<size_t>(number - 1)] = m_size;
    Write(QByteArray::number(number) + " 0 obj\n");
    return number;
}

void PdfWriter::WriteStream(const QByteArray &dictionary, const QByteArray &data)
{
    Write("<< " + dictionary + "/Length " + QByteArray::number(data.size()) + " >>\nstream\n");
    Write(data);
    Write("\nendstream\nendobj\n");
}

bool PdfWriter::AddJpeg(const QByteArray &jpeg)
{
    const JpegHeader header = ReadJpegHeader(jpeg);
    if (header.width == 0)
        return false;
    const char *const colors = header.channels == 1   ? "/DeviceGray "
                               : header.channels == 3 ? "/DeviceRGB "
                                                      : "/DeviceCMYK ";
    const bool inverted = header.channels == 4 && header.byAdobe;
    m_pictures.push_back({BeginObject(), header.width, header.height});
    WriteStream("/Type /XObject /Subtype /Image /BitsPerComponent 8 /Filter /DCTDecode /Width " +
                    Number(header.width) + " /Height " + Number(header.height) + " /ColorSpace " +
                    colors + (inverted ? "/Decode [1 0 1 0 1 0 1 0] " : ""),
                jpeg);
    return !m_failed;
}

PdfWriter::PageSize PdfWriter::CommonPageSize() const
{
    constexpr float kA4Ratio = 1.414f;
    constexpr float kMargin = 1.05f;
    constexpr double kLongestSide = 14400; // what a page may have

    int longest = 0, widest = 0; // the largest long side and the largest short side
    for (const Picture &picture : m_pictures) {
        longest = std::max(longest, std::max(picture.width, picture.height));
        widest = std::max(widest, std::min(picture.width, picture.height));
    }

    const auto enlarged = [](int side) { return std::trunc(static_cast<float>(side) * kMargin); };
    float pageLong, pageShort;
    if (static_cast<float>(longest) / static_cast<float>(widest) > kA4Ratio) {
        pageLong = enlarged(longest);
        pageShort = std::trunc(pageLong / kA4Ratio);
    } else {
        pageShort = enlarged(widest);
        pageLong = std::trunc(pageShort * kA4Ratio);
    }
    const double scale = std::min(1.0, kLongestSide / pageLong);
    return {pageLong * scale, pageShort * scale, scale};
}

void PdfWriter::WritePage(const Picture &picture, const PageSize &size)
{
    const bool lying = picture.width > picture.height;
    const double pageWidth = lying ? size.longSide : size.shortSide;
    const double pageHeight = lying ? size.shortSide : size.longSide;
    const double width = picture.width * size.scale, height = picture.height * size.scale;
    const QByteArray place = Number(std::trunc((pageWidth - width) / 2)) + " " +
                             Number(std::trunc((pageHeight - height) / 2));

    const int content = BeginObject();
    WriteStream("", "q " + Number(width) + " 0 0 " + Number(height) + " " + place + " cm /P Do Q");
    const int page = BeginObject();
    Write("<< /Type /Page /Parent 2 0 R /MediaBox [0 0 " + Number(pageWidth) + " " +
          Number(pageHeight) + "] /Contents " + Number(content) +
          " 0 R /Resources << /XObject << /P " + Number(picture.object) +
          " 0 R >> >> >>\nendobj\n");
    m_pages += Number(page) + " 0 R ";
}

bool PdfWriter::Finish()
{
    if (m_pictures.empty())
        return false;
    const PageSize size = CommonPageSize();
    for (const Picture &picture : m_pictures)
        WritePage(picture, size);
    BeginObject(kPageTree);
    Write("<< /Type /Pages /Count " + Number(m_pictures.size()) + " /Kids [" + m_pages +
          "] >>\nendobj\n");
    BeginObject(kCatalog);
    Write("<< /Type /Catalog /Pages 2 0 R /PageMode /UseNone >>\nendobj\n");
    WriteEnd();
    return !m_failed;
}

// Where each object begins: how readers find their way.
void PdfWriter::WriteEnd()
{
    const qint64 start = m_size;
    const QByteArray count = Number(m_offsets.size() + 1);
    QByteArray table = "xref\n0 " + count + "\n0000000000 65535 f \n";
    for (const qint64 offset : m_offsets)
        table += QByteArray::number(offset).rightJustified(10, '0') + " 00000 n \n";
    Write(table + "trailer\n<< /Size " + count + " /Root 1 0 R >>\nstartxref\n" +
          QByteArray::number(start) + "\n%%EOF\n");
}
