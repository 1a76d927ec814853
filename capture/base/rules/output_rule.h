#pragma once

#include "capture/base/rules/json_record.h"

// Both are stored with every rule: the numbers must keep their meaning.
enum FormatNumber
{
    FORMAT_JPG = 0,
    FORMAT_BMP = 1,
    FORMAT_TIF = 2,
    FORMAT_PDF = 3,
    FORMAT_PNG = 4,
    FORMAT_OFD = 5
};
enum NameRule
{
    RUNNING_NUMBER = 0,
    TIME_STAMP = 1,
    CUSTOM_NAME = 2 // asked for each time
};

struct ValueRange
{
    int lowest, highest;

    int Clamp(int value) const { return value < lowest ? lowest : qMin(value, highest); }
    bool Holds(int value) const { return value >= lowest && value <= highest; }
};

// Where a new picture or document goes, and how it is named and written.
struct OutputRule : JsonRecord
{
    static constexpr ValueRange kJpegQuality{20, 100};

    QString folder;
    int fileType = FORMAT_JPG;
    int jpegQuality = 90;
    int nameRule = RUNNING_NUMBER;
    QString namePrefix;
    std::optional<QString> customName; // without folder and ending; no stored rule has one

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("SavePath", self.folder);
        member("FileType", self.fileType);
        member("JpgQuality", self.jpegQuality);
        member("FileNameRule", self.nameRule);
        member("FileNamePrefix", self.namePrefix);
        member("CustomFileName", self.customName);
    }
};
