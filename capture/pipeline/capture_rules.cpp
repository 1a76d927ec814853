#include "capture/pipeline/capture_rules.h"

#include "capture/base/app_log.h"
#include "capture/base/gui_tool.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"

#include <QJsonArray>

namespace
{

constexpr int kCard = 2; // "DocumentType"

EPageType PageType(int documentType)
{
    switch (documentType) {
    case 0:
        return ePageDocument;
    case 1:
        return ePageColor;
    case kCard:
        return ePageCard;
    default:
        v4Log(QString("Error document type : %1").arg(documentType), __FUNCTION__, __LINE__);
        return ePageDocument;
    }
}

WatermarkText Watermark(const QJsonObject &setting)
{
    constexpr int kDefaultSize = 30;
    const int size = setting["WaterMarkFontSize"].toInt();
    return {setting["WaterMarkText"].toString().replace("\\n", "\n"),
            QFont(setting["WaterMarkFontFamily"].toString(), size > 0 ? size : kDefaultSize),
            ZQTGuiTool::ParseColorString(setting["WaterMarkColor"].toString()),
            setting["WaterMarkPosition"].toInt(), -setting["WaterMarkAngle"].toInt()};
}

} // namespace

CaptureRules::CaptureRules(const QJsonObject &rules)
{
    const QJsonObject config = rules["config"].toObject();
    id = rules["ModuleIdx"].toInt(-1);
    multipage = rules["Multipage"].toBool();
    isScaled = rules["IsScaled"].toBool();
    rotateAngle = rules["RotateAngle"].toInt();

    cutType = rules["SetCutPageType"].toInt();
    if (cutType == CUT_AUTOMATIC || cutType == CUT_BOOK)
        cutDetails = config["cut_detail"].toObject();
    splitBook = rules["BookPaging"].toBool();
    swapBookPages = cutDetails["left_right_order"].toInt() != 0;
    correctRectangle = rules["RectCorrect"].toBool();

    // Pages of text have the proportions of cards too, so cards must be what the rule is for.
    const int documentType = rules["DocumentType"].toInt();
    const bool cardMerge = rules["CardMerge"].toBool();
    turnCards = config["MergeSavePath"].toObject()["CorrectIDCardDirection"].toBool() &&
                (documentType == kCard || cardMerge);

    colorMode = rules["SetColorMode"].toInt();
    pageType = PageType(documentType);
    reduceShadow = rules["ReduceShadow"].toBool();
    removeBlackEdge = rules["RemoveBlackEdge"].toBool();
    const QJsonArray resolution = rules["SetResolution"].toArray(); // device slot, width, height
    if (resolution.size() == 3) {
        width = resolution[1].toInt();
        height = resolution[2].toInt();
    }

    const QJsonObject barcode = config["BarcodeSetting"].toObject();
    constexpr int kCustomName = 2; // "FileNameRule"
    readBarcodes = rules["RecognizeBarcode"].toBool();
    barcodeAsFileName = readBarcodes && barcode["BarcodeAsFileName"].toBool() &&
                        rules["FileNameRule"].toInt() != kCustomName;
    saveBarcodes = readBarcodes && barcode["SaveRecognizeBarcode"].toBool();

    const QJsonObject markSetting = config["WaterMarkSetting"].toObject();
    watermark = Watermark(markSetting);
    watermarkFontFamily = markSetting["WaterMarkFontFamily"].toString();
    useWatermark = rules["UseWaterMark"].toBool() && !watermark.text.isEmpty();

    useOcr = rules["UseOCR"].toBool() && !cardMerge;
    ocrSetting = config["OCRSetting"].toObject();
    jpegQuality = rules["JpgQuality"].toInt(90);
    tamperProof = g_bAddImageFileCheckCode &&
                  ZTool::GetIntValue(config["other_detail"].toObject(), "tamper_proof", 0) != 0;
}

int CaptureRules::CutFlags() const
{
    if (cutType == CUT_BOOK)
        return reduceShadow | splitBook << 1 | (colorMode == BLACK_AND_WHITE) << 2;
    return reduceShadow | removeBlackEdge << 1 | correctRectangle << 2;
}
