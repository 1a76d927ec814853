#pragma once

#include "capture/imaging/page_type.h"
#include "capture/pipeline/watermark.h"

#include <QJsonObject>

enum CutType
{
    CUT_NONE = 0,
    CUT_AUTOMATIC = 1,
    CUT_FIXED = 2,
    CUT_BOOK = 3
};
enum ColorMode
{
    COLOR = 0,
    GRAY = 1,
    BLACK_AND_WHITE = 2
};

// What a capture button's rule object asks for.
struct CaptureRules
{
    explicit CaptureRules(const QJsonObject &rules);

    // As GetCuttedImage takes them; their meaning depends on the cut type.
    int CutFlags() const;
    bool IsQuarterTurn() const { return rotateAngle != 0 && rotateAngle % 90 == 0; }

    int id; // the capture's tile group
    bool multipage;
    bool isScaled; // the list shows a thumbnail already
    int rotateAngle;

    int cutType;
    QJsonObject cutDetails;
    bool splitBook, swapBookPages;
    bool correctRectangle;
    bool turnCards;

    int colorMode;
    EPageType pageType;
    bool reduceShadow, removeBlackEdge;
    int width = 0, height = 0; // the device's nominal resolution; 0 when it isn't known

    bool readBarcodes, barcodeAsFileName, saveBarcodes;
    bool useWatermark;
    WatermarkText watermark;
    QString watermarkFontFamily;
    bool useOcr;
    QJsonObject ocrSetting;
    int jpegQuality;
    bool tamperProof;
};
