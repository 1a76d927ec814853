#pragma once

#include "capture/base/rules/output_rule.h"

// What holds for all capture buttons. Each section of the settings is a record with a name:
//
//     const CutDetails cut = Section<CutDetails>(settings);
//     StoreSection(settings, cut);

template <class Record>
Record Section(const QJsonObject &settings, Record defaults = {})
{
    return FromJson(settings.value(QLatin1String(Record::kName)).toObject(), std::move(defaults));
}

template <class Record>
void StoreSection(QJsonObject &settings, const Record &record)
{
    settings[QLatin1String(Record::kName)] = ToJson(record);
}

// Where merged pictures and documents go, and how they are made.
struct MergeSettings : JsonRecord
{
    static constexpr char kName[] = "MergeSavePath";
    static constexpr ValueRange kMargin{0, 999};

    // A folder that is not stated lies in the folder of saved pictures: see MergeFolder.
    std::optional<QString> pdfFolder, tifFolder, ofdFolder, cardFolder, wordFolder, textPdfFolder;
    int leftRightMargin = 0; // pixels between the two pictures
    int topBottomMargin = 0;
    int nameRule = RUNNING_NUMBER;
    QString namePrefix;

    int cardMergeType = 0;  // 0 one above the other, 1 beside each other
    int cardOutputList = 0; // 0 the list that is shown, 1 single pictures, 2 pages
    bool removeSingleCards = false;
    std::optional<bool> turnCards; // upright; none is stated in built-in documents: no
    std::optional<bool> asA4;      // the same

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("MergePdfSavePath", self.pdfFolder);
        member("MergeTifSavePath", self.tifFolder);
        member("MergeOfdSavePath", self.ofdFolder);
        member("MergeCardSavePath", self.cardFolder);
        member("MergeWordSavePath", self.wordFolder);
        member("MergeDoublePdfSavePath", self.textPdfFolder);
        member("lrMargin", self.leftRightMargin);
        member("tbMargin", self.topBottomMargin);
        member("FileNameRule", self.nameRule);
        member("FileNamePrefix", self.namePrefix);
        member("CardMergeType", self.cardMergeType);
        member("CardOutputList", self.cardOutputList);
        member("RemoveSingleCard", self.removeSingleCards);
        member("CorrectIDCardDirection", self.turnCards);
        member("MergeAsA4", self.asA4);
    }
};

// The folders of MergeSettings, each with the name that it has in the folder of saved pictures.
struct MergeFolder
{
    std::optional<QString> MergeSettings::*stated;
    const char *usualName;

    // The folder of saved pictures is asked for only when it is needed.
    QString In(const MergeSettings &settings, QString (*picturesFolder)()) const
    {
        const std::optional<QString> &folder = settings.*stated;
        return folder ? *folder : picturesFolder() + "/" + usualName;
    }
};
constexpr MergeFolder kPdfFolder{&MergeSettings::pdfFolder, "pdf_document"};
constexpr MergeFolder kTifFolder{&MergeSettings::tifFolder, "tif_document"};
constexpr MergeFolder kOfdFolder{&MergeSettings::ofdFolder, "ofd_document"};
constexpr MergeFolder kCardFolder{&MergeSettings::cardFolder, "cards"};
constexpr MergeFolder kWordFolder{&MergeSettings::wordFolder, "word_document"};
constexpr MergeFolder kTextPdfFolder{&MergeSettings::textPdfFolder, "double_docker_pdf_document"};
constexpr MergeFolder kMergeFolders[] = {kPdfFolder,  kTifFolder,  kOfdFolder,
                                         kCardFolder, kWordFolder, kTextPdfFolder};

struct TimedShots : JsonRecord
{
    static constexpr char kName[] = "ContinuousShotSetting";
    static constexpr ValueRange kSeconds{1, 60};

    int seconds = 1; // from one shot to the next
    bool soundOfSingleShots = false;
    bool soundOfTimedShots = false;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("TimingShotInterval", self.seconds);
        member("SingleSoundEffect", self.soundOfSingleShots);
        member("ContinuousSoundEffect", self.soundOfTimedShots);
    }
};

struct OcrSettings : JsonRecord
{
    static constexpr char kName[] = "OCRSetting";

    int resultType = -1; // 0 docx, 1 PDF with text, 2 xlsx, 3 txt
    bool openResult = false;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("OCRResultFileType", self.resultType);
        member("AutoOpenResult", self.openResult);
    }
};

struct WatermarkSettings : JsonRecord
{
    static constexpr char kName[] = "WaterMarkSetting";
    static constexpr int kUsualFontSize = 30;

    QString text; // "\n" stands for a new line
    QString fontFamily = "SongTi";
    int fontSize = kUsualFontSize;
    QString color;    // #RRGGBBAA
    int position = 0; // 0 top left, 1 top right, 2 centre, 3 bottom left, 4 bottom right
    int angle = 0;

    int FontSize() const { return fontSize > 0 ? fontSize : kUsualFontSize; }

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("WaterMarkText", self.text);
        member("WaterMarkFontFamily", self.fontFamily);
        member("WaterMarkFontSize", self.fontSize);
        member("WaterMarkColor", self.color);
        member("WaterMarkPosition", self.position);
        member("WaterMarkAngle", self.angle);
    }
};

struct BarcodeSettings : JsonRecord
{
    static constexpr char kName[] = "BarcodeSetting";

    bool saveTexts = false; // in a file beside the picture
    bool nameFiles = false;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("SaveRecognizeBarcode", self.saveTexts);
        member("BarcodeAsFileName", self.nameFiles);
    }
};

// Dots per inch, written into saved pictures. What a brand's programs start with is their own.
struct Resolution : JsonRecord
{
    static constexpr char kName[] = "dpi";
    static constexpr ValueRange kRange{50, 7200};

    int x = 300, y = 300;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("xdpi", self.x);
        member("ydpi", self.y);
    }
};

struct CutDetails : JsonRecord
{
    static constexpr char kName[] = "cut_detail";
    static constexpr ValueRange kPixels{-1000, 1000};

    int rightPageFirst = 0; // any other number: yes
    // Taken off; a negative number adds to the picture.
    int bookEdge = 20; // at the left and the right of a flattened book
    int trim = 0;      // at each side of a page

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("left_right_order", self.rightPageFirst);
        member("page_edge", self.bookEdge);
        member("auto_cut_padding", self.trim);
    }
};

struct MarkingSettings : JsonRecord
{
    static constexpr char kName[] = "other_detail";

    // Written as "0" or "1"; numbers and truth values are read too.
    struct Switch
    {
        bool isOn = false;
    } tamperProof;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("tamper_proof", self.tamperProof);
    }
};

inline void Read(const QJsonValue &stored, MarkingSettings::Switch &value)
{
    value.isOn = stored.toBool() || stored.toInt() != 0 || stored.toString().toInt() != 0;
}
inline void Write(QJsonObject &object, const char *key, const MarkingSettings::Switch &value)
{
    object[QLatin1String(key)] = value.isOn ? "1" : "0";
}
