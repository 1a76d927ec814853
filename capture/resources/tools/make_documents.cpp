// Writes the built-in configuration documents, from which a product line chooses one.
//   make_documents OUTPUT-FOLDER
// They share one table of capture buttons and one set of settings.

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <cstdio>

namespace
{

const QString kRoot = "{***IMAGE_ROOT_DIR***}"; // replaced when a document is loaded

struct Text
{
    const char *simplified;
    const char *traditional;
    const char *english;
};

struct Choices
{
    int cutType;      // 0 full image, 1 outline of the page, 2 custom, 3 book
    int documentType; // 0 white, 1 colour, 2 card
    int fileNameRule; // 0 number, 1 time
    int fileType;     // 0 .jpg, 2 .tif, 3 .pdf
    int colorMode;    // 0 colour, 2 black and white
};

// One capture button. The switches named are on, the others off.
struct Button
{
    const char *id;
    Text name;
    Text tip;
    const char *icon;
    Choices choices;
    const char *switches;
    const char *folder;
};

const Button kButtons[] = {
    {"white",
     {"白底文档", "白底檔案", "White"},
     {"适用于白底的普通文档\n自动裁切并去除阴影", "適用於白底的一般文件\n自動裁切並去除陰影",
      "White Paper"},
     "normal",
     {1, 0, 1, 0, 0},
     "RectCorrect ReduceShadow RemoveBlackEdge",
     "document"},
    {"book",
     {"书籍", "書籍", "Book"},
     {"适用于翻开的书籍和杂志\n自动展平弯曲的书页\n并拆分为左右两页",
      "適用於翻開的書籍和雜誌\n自動展平彎曲的書頁\n並拆分為左右兩頁", "Book-Flatten"},
     "book",
     {3, 0, 0, 0, 0},
     "BookPaging ReduceShadow",
     "book"},
    {"pdf",
     {"单页PDF", "單頁PDF", "PDF"},
     {"适用于白底的普通文档\n每页保存为一个PDF文件", "適用於白底的一般文件\n每頁儲存為一個PDF檔案",
      "Save each page as PDF"},
     "pdf",
     {1, 0, 1, 3, 0},
     "RectCorrect ReduceShadow RemoveBlackEdge",
     "pdf"},
    {"color",
     {"彩页", "彩頁", "Color"},
     {"适用于彩色页面和图片\n自动裁切并优化色彩", "適用於彩色頁面和圖片\n自動裁切並最佳化色彩",
      "Color paper"},
     "ColorPage",
     {1, 1, 1, 0, 0},
     "RectCorrect ReduceShadow RemoveBlackEdge",
     "color"},
    {"barcode",
     {"条码识别", "條碼識別", "Barcode"},
     {"适用于快递单和带条码的文档\n自动识别条码和二维码\n并用识别结果命名文件",
      "適用於託運單和帶條碼的文件\n自動讀取條碼和QR碼\n並以條碼內容命名檔案",
      "Recognize barcode and output"},
     "Express",
     {1, 0, 1, 0, 0},
     "RecognizeBarcode RectCorrect RemoveBlackEdge",
     "barcode"},
    {"card",
     {"身份证", "身份證", "Card"},
     {"适用于身份证等证件\n依次拍摄正反面\n自动合并为一张图片",
      "適用於身份證等證件\n依序拍攝正面和背面\n自動合併為一張圖片", "Card"},
     "idcard",
     {1, 2, 0, 0, 0},
     "CardMerge RectCorrect",
     "idcard"},
    {"binary",
     {"黑白文档", "黑白文件", "B&W"},
     {"适用于只需黑白效果的文档\n保存为TIF文件", "適用於只需黑白效果的文件\n儲存為TIF檔案",
      "Black and white document"},
     "binary",
     {1, 0, 1, 2, 2},
     "RectCorrect ReduceShadow RemoveBlackEdge",
     "binary"},
    {"original",
     {"原图", "原圖", "Original"},
     {"保存完整的拍摄画面\n不做任何处理", "儲存完整的拍攝畫面\n不做任何處理", "Original image"},
     "original",
     {0, 0, 1, 0, 0},
     "",
     "original"},
    {"ocr",
     {"文字识别", "文字辨識", "OCR"},
     {"适用于印刷清晰的文档\n自动识别文字并生成文档",
      "適用於印刷清晰的文件\n自動辨識文字並產生文件", "Recognize text"},
     "ocr",
     {1, 0, 1, 0, 0},
     "UseOCR RectCorrect ReduceShadow RemoveBlackEdge",
     "ocr"},
    {"portrait",
     {"拍照", "拍照", "Shot"},
     {"适用于拍摄人像和场景\n保存完整的拍摄画面", "適用於拍攝人像和場景\n儲存完整的拍攝畫面",
      "Shot"},
     "por_normal",
     {0, 0, 1, 0, 0},
     "",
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

void AddTexts(QJsonObject &rule, const Button &button, const Document &document)
{
    if (document.isEnglish) {
        rule["name"] = button.name.english;
        rule["tooltip"] = button.tip.english;
        return;
    }
    rule["name"] = button.name.simplified;
    rule["name_sc"] = button.name.simplified;
    rule["name_tc"] = button.name.traditional;
    rule["name_en"] = button.name.english;
    rule["tooltip"] = QString(button.id) == "book" ? button.tip.simplified : button.name.simplified;
    rule["tooltip_sc"] = button.tip.simplified;
    rule["tooltip_tc"] = button.tip.traditional;
    rule["tooltip_en"] = button.tip.english;
}

QJsonObject MakeRule(const Button &button, int position, int device, const Document &document)
{
    QJsonObject rule{{"BtnID", position},
                     {"DeviceIdx", device},
                     {"show", true},
                     {"icon", QString(":/image/%1/%2.png").arg(document.skin, button.icon)},
                     {"SetCutPageType", button.choices.cutType},
                     {"DocumentType", button.choices.documentType},
                     {"SetColorMode", button.choices.colorMode},
                     {"FileType", button.choices.fileType},
                     {"JpgQuality", 90},
                     {"FileNameRule", button.choices.fileNameRule},
                     {"FileNamePrefix", ""},
                     {"SavePath", kRoot + "/" + button.folder}};
    AddTexts(rule, button, document);
    const QStringList on = QString(button.switches).split(' ');
    for (const char *name : {"BookPaging", "CardMerge", "RecognizeBarcode", "RectCorrect",
                             "ReduceShadow", "RemoveBlackEdge", "UseOCR", "UseWaterMark"})
        rule[name] = on.contains(name);

    const QString id = button.id;
    const bool isV4Config = QString(document.name).startsWith("v4config");
    if (id == "card" && !IsLinux(document))
        rule["RemoveBlackEdge"] = true;
    if (id == "book" && isV4Config && !IsLinux(document))
        rule["SetColorMode"] = 2;
    if (id == "portrait" && document.isEnglish && !isV4Config)
        rule["SetCutPageType"] = 2;
    return rule;
}

const Button &Find(const QString &id)
{
    for (const Button &button : kButtons)
        if (id == button.id)
            return button;
    qFatal("no button %s", qPrintable(id));
}

QJsonObject MakeSettings(const Document &document)
{
    QJsonObject settings{
        {"BarcodeSetting",
         QJsonObject{{"BarcodeAsFileName", true}, {"SaveRecognizeBarcode", true}}},
        {"ContinuousShotSetting", QJsonObject{{"ContinuousSoundEffect", true},
                                              {"SingleSoundEffect", true},
                                              {"TimingShotInterval", 3}}},
        {"MergeSavePath",
         QJsonObject{{"CardMergeType", 0},
                     {"CardOutputList", 0},
                     {"CustomMergeFileName", true},
                     {"FileNamePrefix", ""},
                     {"FileNameRule", 0},
                     {"RemoveSingleCard", true},
                     {"lrMargin", 0},
                     {"tbMargin", 0},
                     {"MergeCardSavePath", kRoot + "/cards"},
                     {"MergeDoublePdfSavePath", kRoot + "/double_docker_pdf_document"},
                     {"MergePdfSavePath", kRoot + "/pdf_document"},
                     {"MergeOfdSavePath", kRoot + "/ofd_document"},
                     {"MergeTifSavePath", kRoot + "/tif_document"},
                     {"MergeWordSavePath", kRoot + "/word_document"}}},
        {"WaterMarkSetting",
         QJsonObject{{"WaterMarkAngle", 30},
                     {"WaterMarkColor", "#FF00007F"},
                     {"WaterMarkFontFamily", document.isEnglish ? "Times New Roman" : "宋体"},
                     {"WaterMarkFontSize", 100},
                     {"WaterMarkPosition", 2},
                     {"WaterMarkText", document.isEnglish ? "Water Mark Test" : ""}}},
        {"dpi", QJsonObject{{"xdpi", 300}, {"ydpi", 300}}}};
    if (document.hasOcrSetting)
        settings["OCRSetting"] = QJsonObject{{"AutoOpenResult", false}, {"OCRResultFileType", 0}};
    return settings;
}

QJsonObject MakeDocument(const Document &document)
{
    QJsonArray rules;
    for (const QString &id : QString(document.buttons).split(' '))
        rules.append(MakeRule(Find(id), rules.size(), 0, document));
    return {{"version", "4.0.0.56"},
            {"DOC", rules},
            {"POR", QJsonArray{MakeRule(Find("portrait"), 0, 1, document)}},
            {"config", MakeSettings(document)}};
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
