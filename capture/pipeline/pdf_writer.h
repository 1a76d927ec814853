#pragma once

#include <QByteArray>
#include <vector>

class SafeFile;

// Writes a PDF document of JPEG pictures, a page each. All pages have one size, a little larger
// than the largest picture and in the proportions of A4; wide pictures get it lying.
//
// The pictures go straight into the file, byte for byte, so a document of any length needs the
// memory of one picture.
class PdfWriter
{
public:
    explicit PdfWriter(SafeFile &file);

    bool AddJpeg(const QByteArray &jpeg); // false when it is no picture or can't be written
    bool Finish();                        // false also without pages; the caller commits the file

private:
    struct Picture
    {
        int object; // its number in the document
        int width, height;
    };
    struct PageSize
    {
        double longSide, shortSide;
        double scale; // of the pictures
    };

    PageSize CommonPageSize() const;
    void WritePage(const Picture &picture, const PageSize &size);
    void WriteEnd();
    // Begins an object and gives its number; or begins the one whose number was kept free.
    int BeginObject(int number = 0);
    void WriteStream(const QByteArray &dictionary, const QByteArray &data);
    void Write(const QByteArray &bytes);

    SafeFile &m_file;
    bool m_failed = false;
    qint64 m_size = 0;
    std::vector<qint64> m_offsets; // where each object begins
    std::vector<Picture> m_pictures;
    QByteArray m_pages; // references to the page objects
};

// What stands at the beginning of a JPEG. Without width: not one that a PDF can hold.
struct JpegHeader
{
    int width = 0, height = 0;
    int channels = 0;
    bool byAdobe = false; // whose inks are stored inverted
};
JpegHeader ReadJpegHeader(const QByteArray &jpeg);
