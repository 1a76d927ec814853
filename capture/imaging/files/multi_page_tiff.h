#pragma once

#include "capture/imaging/files/file_io.h"

#include <opencv2/core.hpp>

#include <string>

typedef struct tiff TIFF;

// Writes TIFF files page by page. Page modes: 0 colour (JPEG), 1 gray (JPEG), 2 black and white
// (Group 4). One thread per writer, one writer per file.
//
//     CMultiPageTiff tiff;
//     tiff.SetDPI(300, 300);
//     if (tiff.Create(path, 1) && tiff.AppendingImage(path, picture, 0)) ...
class CMultiPageTiff : public CFileIO
{
public:
    void SetDPI(int x, int y);
    void SetJPGQuality(int quality); // at least 25

    // Begins a new document. Its first page takes the place of an older file; until then, and when
    // that page fails, the older file stays. False when the folder can't be written or this writer
    // has begun a document already.
    bool Create(const char *path, int pageLimit);

    // Adds a numbered page to the document begun, up to its limit.
    bool AddImage(const cv::Mat &image, int pageMode);
    bool AddImage(const char *sourcePath, int pageMode);

    // Adds a page to the file at the path. After a failure the file is as it was.
    bool AppendingImage(const char *path, const cv::Mat &image, int pageMode);
    bool AppendingImage(const char *path, const char *sourcePath, int pageMode);

    // Removes a page, counted from 0. The only page stays.
    bool RemoveOnePage(const char *path, int pageIndex);

    // The page writers: tags, pixels and directory of one page.
    bool WriteRGBImageInfo(TIFF *file, const cv::Mat &image);
    bool WriteGrayImageInfo(TIFF *file, const cv::Mat &image);
    bool WriteBinaryImageInfo(TIFF *file, const cv::Mat &image);

private:
    bool WritePage(TIFF *file, const cv::Mat &image, int pageMode);
    bool IsNewDocument(const std::string &path) const;
    bool Append(const std::string &path, const cv::Mat &image, int pageMode, bool numbered);

    int m_xDpi = 200;
    int m_yDpi = 200;
    int m_pageLimit = 0;
    int m_pageCount = 0;
    int m_jpegQuality = 50;
    std::string m_document;    // the path given to Create
    bool m_isPageless = false; // nothing was written to it yet
};
