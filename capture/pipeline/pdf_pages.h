#pragma once

#include <QByteArray>
#include <QString>
#include <hpdf.h>
#include <memory>
#include <vector>

class SafeFile;

// A PDF document of JPEG pictures. All pages have one size, a little larger than the largest
// picture and in the proportions of A4; wide pictures get it lying.
class PdfPages
{
public:
    PdfPages();
    bool IsValid() const { return m_document != nullptr; }
    bool AddJpeg(const QByteArray &jpeg); // embedded as it is; false when it is no picture
    bool Write(SafeFile &file);

private:
    struct PageSize
    {
        float longSide, shortSide;
        float scale; // of the pictures
    };
    PageSize CommonPageSize() const;
    bool AddPage(HPDF_Image picture, const PageSize &size);

    struct Free
    {
        void operator()(HPDF_Doc document) const { HPDF_Free(document); }
    };
    std::unique_ptr<std::remove_pointer_t<HPDF_Doc>, Free> m_document;
    std::vector<HPDF_Image> m_pictures; // owned by the document
};
