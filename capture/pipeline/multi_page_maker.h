#pragma once

#include <QString>
#include <atomic>
#include <string>
#include <vector>

// What a path's suffix names. Codes from 200 on are films, texts and archives. Those up to FILE_TIF
// are pictures.
enum FileCode
{
    FILE_UNKNOWN = -2,
    FILE_JPEG = 0,
    FILE_BMP = 1,
    FILE_PNG = 2,
    FILE_GIF = 3,
    FILE_TIF = 7,
    FILE_PDF = 100,
};

int CheckFileType(QString path);

// Makes one PDF or TIF document of picture files, a page each. One object for one document, used by
// one thread.
class ZHPdf
{
public:
    enum Result
    {
        DONE = 0,
        UNKNOWN_DOCUMENT = 1600,
        UNKNOWN_OPERATION = 1601,
        NO_PAGES = 1602,
        NOT_WRITTEN = 1604,
        NO_TIF = 1605,
        BAD_PAGE = 1606,
    };
    enum Operation
    {
        ADD = 0,
        REMOVE = 1,
        CLEAR = 2,
        MAKE = 3
    };

    // For all TIF documents: dots per inch, and the quality of colour pages (1 to 100).
    static void SetTiffParameter(int xDpi, int yDpi, int jpegQuality);

    // ADD puts the path before the page at the index, REMOVE takes its first page away, MAKE writes
    // the document. Paths are UTF-8.
    int MakeMultiPageFile(const char *path, int index, int operation);
    int MakeMultiPagePDF(const char *path);
    int MakeMultiPageTIF(const char *path);

    static std::string QString2string(QString text, char *codecName);

private:
    std::vector<std::string> m_pages;

    static std::atomic<int> s_iTiffXDpi;
    static std::atomic<int> s_iTiffYDpi;
    static std::atomic<int> s_iTiffJpgQuality;
};
