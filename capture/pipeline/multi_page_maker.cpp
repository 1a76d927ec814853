#include "capture/pipeline/multi_page_maker.h"

#include "capture/base/log.h"
#include "capture/base/ztool.h"
#include "capture/imaging/files/multi_page_tiff.h"
#include "capture/pipeline/file_formats.h"
#include "capture/pipeline/pdf_writer.h"
#include "capture/pipeline/picture_files.h"
#include "common/safe_file.h"

#include <QFileInfo>
#include <QHash>
#include <algorithm>

std::atomic<int> ZHPdf::s_iTiffXDpi{200};
std::atomic<int> ZHPdf::s_iTiffYDpi{200};
std::atomic<int> ZHPdf::s_iTiffJpgQuality{70};

int CheckFileType(QString path)
{
    if (const FileFormat *format = FormatOfFile(path))
        return format->code;
    static const QHash<QString, int> others = {{"avi", 201}, {"mp4", 202}, {"wmv", 203},
                                               {"txt", 300}, {"doc", 301}, {"docx", 301},
                                               {"xls", 302}, {"zip", 400}};
    return others.value(QFileInfo(path).suffix().toLower(), FILE_UNKNOWN);
}

// Pages that were left out on purpose have this name.
static bool IsPicture(const QString &page)
{
    if (page.isEmpty() || page.compare("NULL", Qt::CaseInsensitive) == 0)
        return false;
    if (IsFileFor(FileFormat::MERGED, page))
        return true;
    LogError(QString("Unknown file type: %1").arg(page));
    return false;
}

void ZHPdf::SetTiffParameter(int xDpi, int yDpi, int jpegQuality)
{
    s_iTiffXDpi = xDpi;
    s_iTiffYDpi = yDpi;
    s_iTiffJpgQuality = jpegQuality;
}

int ZHPdf::MakeMultiPageFile(const char *path, int index, int operation)
{
    if (!path)
        path = "";
    switch (operation) {
    case ADD: {
        const int count = static_cast<int>(m_pages.size());
        m_pages.insert(m_pages.begin() + std::clamp(index, 0, count), path);
        return DONE;
    }
    case REMOVE: {
        const auto page = std::find(m_pages.begin(), m_pages.end(), path);
        if (page != m_pages.end())
            m_pages.erase(page);
        return DONE;
    }
    case CLEAR:
        m_pages.clear();
        return DONE;
    case MAKE:
        switch (CheckFileType(QString::fromUtf8(path))) {
        case FILE_TIF:
            return MakeMultiPageTIF(path);
        case FILE_PDF:
            return MakeMultiPagePDF(path);
        default:
            return UNKNOWN_DOCUMENT;
        }
    default:
        return UNKNOWN_OPERATION;
    }
}

int ZHPdf::MakeMultiPagePDF(const char *path)
{
    if (m_pages.empty())
        return NO_PAGES;
    SafeFile file(path);
    PdfWriter document(file);
    bool hasPages = false;
    for (const std::string &name : m_pages) {
        const QString page = QString::fromStdString(name);
        if (!IsPicture(page))
            continue;
        if (!document.AddJpeg(JpegOfFile(page))) {
            LogError(QString("Load image %1 for make multi-page failed.").arg(page));
            return BAD_PAGE;
        }
        hasPages = true;
    }
    if (!hasPages)
        return NO_PAGES;
    // The merge that asked for the document gives it its final name, and waits for the disk then.
    const bool written =
        document.Finish() && file.Commit(SafeFile::Existing::Replace, SafeFile::Disk::DoNotWait);
    return written ? DONE : NOT_WRITTEN;
}

int ZHPdf::MakeMultiPageTIF(const char *path)
{
    if (m_pages.empty()) {
        LogError("tiff file count is 0");
        return NO_PAGES;
    }
    SafeFile file(path);
    const char *const target = file.TemporaryPath().c_str();
    CMultiPageTiff document;
    document.SetDPI(s_iTiffXDpi, s_iTiffYDpi);
    const int quality = s_iTiffJpgQuality;
    if (quality >= 1 && quality <= 100)
        document.SetJPGQuality(quality);
    if (!document.Create(target, 1)) {
        LogError("Create tiff object failed");
        return NO_TIF;
    }

    bool hasPages = false;
    for (const std::string &name : m_pages) {
        const QString page = QString::fromStdString(name);
        if (!IsPicture(page))
            continue;
        const cv::Mat picture = ReadColorPicture(page);
        if (picture.empty() || !document.AppendingImage(target, picture, 0)) {
            const char *const message = picture.empty() ? "read image failed for tiff: %1"
                                                        : "Append image failed for tiff: %1";
            LogError(QString(message).arg(page));
            // The pages so far are kept, but never in place of an older document.
            if (hasPages)
                file.Commit(SafeFile::Existing::Keep);
            return BAD_PAGE;
        }
        hasPages = true;
    }
    if (!hasPages)
        return NO_PAGES;
    return file.Commit(SafeFile::Existing::Replace) ? DONE : NOT_WRITTEN;
}

std::string ZHPdf::QString2string(QString text, char *codecName)
{
    return ZTool::QString2string(text, codecName);
}
