#pragma once

#include "capture/base/rules/shared_settings.h"

#include <QStringList>
#include <opencv2/core.hpp>

class SafeFile;

// How one picture is written.
struct WriteOptions
{
    int colorMode = 0;
    int jpegQuality = OutputRule().jpegQuality;
    Resolution dpi;
    bool isMarked = false; // with a check code, where the format has room for one
};

// A format of saved pictures. The table of all is the one place that knows them: a new one is a row
// there, with its writer.
struct FileFormat
{
    enum Use
    {
        OFFERED = 1 << 0,      // to capture buttons
        IMPORTED = 1 << 1,     // the file dialogs show it
        SHOWN = 1 << 2,        // as a tile
        MERGED = 1 << 3,       // into other pictures and documents
        CARD_SIDE = 1 << 4,    // capture buttons for identity cards may ask for it
        READ = 1 << 5,         // by text recognition
        READ_AT_ONCE = 1 << 8, // right after the capture
        MARKED = 1 << 6,       // may carry a check code and still be read
        HAS_QUALITY = 1 << 7,  // that the operator chooses
        SHOWN_IN_OFD = 1 << 9, // by every reader; other pictures go into the document as a JPEG
    };

    int number;         // FormatNumber; -1 for what is only read
    const char *suffix; // without the dot
    int code;           // FileCode
    int uses;
    const char *symbol; // stands for it on a tile; null: the tile shows what is in it
    bool (*write)(SafeFile &file, const cv::Mat &picture, const WriteOptions &options);

    bool Is(Use use) const { return uses & use; }
};

const std::vector<FileFormat> &FileFormats();
const FileFormat *FormatOfNumber(int number); // null for unknown ones, as the next
const FileFormat *FormatOfFile(const QString &path);
bool IsFileFor(FileFormat::Use use, const QString &path);

// For file dialogs: "(*.jpg *.png)".
QString PatternsFor(FileFormat::Use use);

// Writes the format that the suffix names. Never replaces a file; false when it could not be
// written whole, and then nothing is left of it.
bool WritePicture(const cv::Mat &picture, const QString &path, const WriteOptions &options);
