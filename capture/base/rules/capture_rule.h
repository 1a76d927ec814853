#pragma once

#include "capture/base/rules/output_rule.h"

// Stored with every rule: the numbers must keep their meaning.
enum CutType
{
    CUT_NONE = 0,
    CUT_AUTOMATIC = 1,
    CUT_FIXED = 2, // the rectangle that is drawn on the preview
    CUT_BOOK = 3
};
enum ColorMode
{
    COLOR = 0,
    GRAY = 1,
    BLACK_AND_WHITE = 2
};
enum DocumentType
{
    WHITE_PAGE = 0,
    COLOR_PAGE = 1,
    CARD = 2
};

// What one capture button asks for.
struct CaptureRule : OutputRule
{
    int id = 0;      // gives the button its short-cut
    int device = -1; // the camera's slot; none is stated in a rule that somebody wrote by hand
    QString name;
    QString tip;
    QString icon;                      // of the resources, or a file of the operator's
    std::optional<QString> resolution; // "640*480"; none or empty: as the preview is

    int cutType = CUT_NONE;
    bool splitBook = false;
    bool removeBlackEdge = false;
    bool correctRectangle = false;
    bool reduceShadow = false;
    int colorMode = COLOR;
    int documentType = WHITE_PAGE;
    bool readBarcodes = false;
    bool useWatermark = false;
    bool useOcr = false;
    bool mergeCards = false;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        OutputRule::List(self, member);
        member("BtnID", self.id);
        member("DeviceIdx", self.device);
        member("name", self.name);
        member("tooltip", self.tip);
        member("icon", self.icon);
        member("default_resolution", self.resolution);
        member("SetCutPageType", self.cutType);
        member("BookPaging", self.splitBook);
        member("RemoveBlackEdge", self.removeBlackEdge);
        member("RectCorrect", self.correctRectangle);
        member("ReduceShadow", self.reduceShadow);
        member("SetColorMode", self.colorMode);
        member("DocumentType", self.documentType);
        member("RecognizeBarcode", self.readBarcodes);
        member("UseWaterMark", self.useWatermark);
        member("UseOCR", self.useOcr);
        member("CardMerge", self.mergeCards);
    }
};
