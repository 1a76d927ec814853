// Writes the built-in configuration documents, from which a product line chooses one.
//   make_documents OUTPUT-FOLDER
// They share one table of capture buttons and one set of settings.

#include "capture/base/rules/built_in_texts.h"
#include "capture/base/rules/capture_rule.h"
#include "capture/base/rules/config_document.h"
#include "capture/base/rules/languages.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QJsonDocument>
#include <cstdio>
#include <vector>

namespace
{

const QString kRoot = kPicturesFolderMark;

// In the order of the languages. One without a text shows the first.
using Texts = std::vector<const char *>;

struct Choices
{
    CutType cutType;
    DocumentType documentType;
    NameRule nameRule;
    FormatNumber fileType;
    ColorMode colorMode;
};

// One capture button. The switches named are on, the others off.
struct Button
{
    const char *id;
    Texts name;
    Texts tip;
    const char *icon;
    Choices choices;
    std::vector<bool CaptureRule::*> switches;
    const char *folder;
};

const Button kButtons[] = {
    {"white",
     {"白底文档", "白底檔案", "White"},
     {"适用于白底的普通文档\n自动裁切并去除阴影", "適用於白底的一般文件\n自動裁切並去除陰影",
      "White Paper"},
     "normal",
     {CUT_AUTOMATIC, WHITE_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {&CaptureRule::correctRectangle, &CaptureRule::reduceShadow, &CaptureRule::removeBlackEdge},
     "document"},
    {"book",
     {"书籍", "書籍", "Book"},
     {"适用于翻开的书籍和杂志\n自动展平弯曲的书页\n并拆分为左右两页",
      "適用於翻開的書籍和雜誌\n自動展平彎曲的書頁\n並拆分為左右兩頁", "Book-Flatten"},
     "book",
     {CUT_BOOK, WHITE_PAGE, RUNNING_NUMBER, FORMAT_JPG, COLOR},
     {&CaptureRule::splitBook, &CaptureRule::reduceShadow},
     "book"},
    {"pdf",
     {"单页PDF", "單頁PDF", "PDF"},
     {"适用于白底的普通文档\n每页保存为一个PDF文件", "適用於白底的一般文件\n每頁儲存為一個PDF檔案",
      "Save each page as PDF"},
     "pdf",
     {CUT_AUTOMATIC, WHITE_PAGE, TIME_STAMP, FORMAT_PDF, COLOR},
     {&CaptureRule::correctRectangle, &CaptureRule::reduceShadow, &CaptureRule::removeBlackEdge},
     "pdf"},
    {"color",
     {"彩页", "彩頁", "Color"},
     {"适用于彩色页面和图片\n自动裁切并优化色彩", "適用於彩色頁面和圖片\n自動裁切並最佳化色彩",
      "Color paper"},
     "ColorPage",
     {CUT_AUTOMATIC, COLOR_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {&CaptureRule::correctRectangle, &CaptureRule::reduceShadow, &CaptureRule::removeBlackEdge},
     "color"},
    {"barcode",
     {"条码识别", "條碼識別", "Barcode"},
     {"适用于快递单和带条码的文档\n自动识别条码和二维码\n并用识别结果命名文件",
      "適用於託運單和帶條碼的文件\n自動讀取條碼和QR碼\n並以條碼內容命名檔案",
      "Recognize barcode and output"},
     "Express",
     {CUT_AUTOMATIC, WHITE_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {&CaptureRule::readBarcodes, &CaptureRule::correctRectangle, &CaptureRule::removeBlackEdge},
     "barcode"},
    {"card",
     {"身份证", "身份證", "Card"},
     {"适用于身份证等证件\n依次拍摄正反面\n自动合并为一张图片",
      "適用於身份證等證件\n依序拍攝正面和背面\n自動合併為一張圖片", "Card"},
     "idcard",
     {CUT_AUTOMATIC, CARD, RUNNING_NUMBER, FORMAT_JPG, COLOR},
     {&CaptureRule::mergeCards, &CaptureRule::correctRectangle},
     "idcard"},
    {"binary",
     {"黑白文档", "黑白文件", "B&W"},
     {"适用于只需黑白效果的文档\n保存为TIF文件", "適用於只需黑白效果的文件\n儲存為TIF檔案",
      "Black and white document"},
     "binary",
     {CUT_AUTOMATIC, WHITE_PAGE, TIME_STAMP, FORMAT_TIF, BLACK_AND_WHITE},
     {&CaptureRule::correctRectangle, &CaptureRule::reduceShadow, &CaptureRule::removeBlackEdge},
     "binary"},
    {"original",
     {"原图", "原圖", "Original"},
     {"保存完整的拍摄画面\n不做任何处理", "儲存完整的拍攝畫面\n不做任何處理", "Original image"},
     "original",
     {CUT_NONE, WHITE_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {},
     "original"},
    {"ocr",
     {"文字识别", "文字辨識", "OCR"},
     {"适用于印刷清晰的文档\n自动识别文字并生成文档",
      "適用於印刷清晰的文件\n自動辨識文字並產生文件", "Recognize text"},
     "ocr",
     {CUT_AUTOMATIC, WHITE_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {&CaptureRule::useOcr, &CaptureRule::correctRectangle, &CaptureRule::reduceShadow,
      &CaptureRule::removeBlackEdge},
     "ocr"},
    {"portrait",
     {"拍照", "拍照", "Shot"},
     {"适用于拍摄人像和场景\n保存完整的拍摄画面", "適用於拍攝人像和場景\n儲存完整的拍攝畫面",
      "Shot"},
     "por_normal",
     {CUT_NONE, WHITE_PAGE, TIME_STAMP, FORMAT_JPG, COLOR},
     {},
     "por"},
};

struct Document
{
    const char *name;
    const char *skin; // whose icons
    const char *buttons;
    bool hasOcrSetting;
    bool isEnglish; // English texts alone
};

constexpr char kLinux[] = "white book color barcode card original";
constexpr char kFull[] = "white book pdf color card barcode binary original";
constexpr char kNoBook[] = "white original pdf color card barcode binary ocr";
constexpr char kNoBookNoOcr[] = "white original color barcode card binary";

const Document kDocuments[] = {
    {"VidorraV4.dat.linux", "Dark", kLinux, false, false},
    {"v4config.dat.linux", "Bright", kLinux, false, false},
    {"VidorraV4.dat", "Dark", kFull, true, false},
    {"v4config.dat", "Bright", kFull, true, false},
    {"VidorraV4.dat.en", "Dark", kFull, true, true},
    {"v4config.dat.en", "Bright", kFull, true, true},
    {"VidorraV4.dat.nobook", "Dark", kNoBook, true, false},
    {"v4config.dat.nobook", "Bright", kNoBook, true, false},
    {"VidorraV4.dat.nobook.noocr", "Dark", kNoBookNoOcr, false, false},
    {"v4config.dat.nobook.noocr", "Bright", kNoBookNoOcr, false, false},
};

bool IsLinux(const Document &document)
{
    return QString(document.name).endsWith(".linux");
}

void AddTexts(CaptureRule &rule, const Button &button, const Document &document)
{
    if (document.isEnglish) {
        constexpr int kEnglish = 2;
        rule.name = button.name[kEnglish];
        rule.tip = button.tip[kEnglish];
        return;
    }
    rule.name = button.name[0];
    rule.tip = QString(button.id) == "book" ? button.tip[0] : button.name[0];
    for (size_t i = 0; i < button.name.size(); ++i)
        StoreButtonTexts(rule.unknown, kLanguages[i].textEnding, button.name[i], button.tip[i]);
}

QJsonObject MakeRule(const Button &button, int position, int device, const Document &document)
{
    CaptureRule rule;
    rule.unknown["show"] = true;
    rule.id = position;
    rule.device = device;
    rule.icon = QString(":/image/%1/%2.png").arg(document.skin, button.icon);
    rule.cutType = button.choices.cutType;
    rule.documentType = button.choices.documentType;
    rule.colorMode = button.choices.colorMode;
    rule.fileType = button.choices.fileType;
    rule.nameRule = button.choices.nameRule;
    rule.folder = kRoot + "/" + button.folder;
    AddTexts(rule, button, document);
    for (bool CaptureRule::*isOn : button.switches)
        rule.*isOn = true;

    const QString id = button.id;
    const bool isV4Config = QString(document.name).startsWith("v4config");
    if (id == "card" && !IsLinux(document))
        rule.removeBlackEdge = true;
    if (id == "book" && isV4Config && !IsLinux(document))
        rule.colorMode = BLACK_AND_WHITE;
    if (id == "portrait" && document.isEnglish && !isV4Config)
        rule.cutType = CUT_FIXED;
    return ToJson(rule);
}

const Button &Find(const QString &id)
{
    for (const Button &button : kButtons)
        if (id == button.id)
            return button;
    qFatal("no button %s", qPrintable(id));
}

MergeSettings MakeMergeSettings()
{
    MergeSettings merges;
    merges.unknown["CustomMergeFileName"] = true;
    merges.removeSingleCards = true;
    for (const MergeFolder &folder : kMergeFolders)
        merges.*folder.stated = kRoot + "/" + folder.usualName;
    return merges;
}

WatermarkSettings MakeWatermark(bool isEnglish)
{
    WatermarkSettings mark;
    mark.angle = 30;
    mark.color = "#FF00007F";
    mark.fontFamily = isEnglish ? "Times New Roman" : "宋体";
    mark.fontSize = 100;
    mark.position = 2;
    mark.text = isEnglish ? "Water Mark Test" : "";
    return mark;
}

QJsonObject MakeSettings(const Document &document)
{
    BarcodeSettings barcodes;
    barcodes.saveTexts = barcodes.nameFiles = true;
    TimedShots shots;
    shots.seconds = 3;
    shots.soundOfSingleShots = shots.soundOfTimedShots = true;
    OcrSettings ocr;
    ocr.resultType = 0;

    QJsonObject settings;
    StoreSection(settings, barcodes);
    StoreSection(settings, shots);
    StoreSection(settings, MakeMergeSettings());
    StoreSection(settings, MakeWatermark(document.isEnglish));
    StoreSection(settings, Resolution());
    if (document.hasOcrSetting)
        StoreSection(settings, ocr);
    return settings;
}

QJsonObject MakeDocument(const Document &document)
{
    ConfigDocument config;
    config.version = "4.0.0.56";
    for (const QString &id : QString(document.buttons).split(' '))
        config.documentRules.append(MakeRule(Find(id), config.documentRules.size(), 0, document));
    config.portraitRules.append(MakeRule(Find("portrait"), 0, 1, document));
    config.settings = MakeSettings(document);
    return ToJson(config);
}

} // namespace

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const QDir folder(application.arguments().value(1));
    if (!folder.mkpath("."))
        return 1;
    for (const Document &document : kDocuments) {
        QFile file(folder.filePath(document.name));
        const QByteArray text = QJsonDocument(MakeDocument(document)).toJson();
        if (!file.open(QIODevice::WriteOnly) || file.write(text) != text.size()) {
            std::fprintf(stderr, "make_documents: can't write %s\n", qPrintable(file.fileName()));
            return 1;
        }
    }
    return 0;
}
