// Processing driven by a rule of its own.

#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/books/dewarp_image.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/pages/page_search.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/toolkit/mat_progress.h"
#include "capture/toolkit/rapid_json_tool.h"

#include <QDebug>
#include <QJsonDocument>
#include <opencv2/imgproc.hpp>

namespace
{

enum Cut
{
    NONE = 0,
    AUTOMATIC = 1,
    CUSTOM = 2,
    BOOK = 3,
    FACES = 4,
    NOTHING = 5
};
enum Color
{
    COLORED = 0,
    GRAY = 1,
    BLACK_AND_WHITE = 2
};

struct Rule
{
    explicit Rule(rapidjson::Value &json)
    {
        const auto number = [&json](const char *key, int minimum, int maximum, int otherwise) {
            return CMatPro::CorrectIntValue(RapidJsonTool::GetIntValue(json, key, 10, otherwise),
                                            minimum, maximum, otherwise);
        };
        const auto flag = [&json](const char *key, bool otherwise) {
            return RapidJsonTool::GetBoolValue(json, key, otherwise);
        };
        cut = number("cut_type", NONE, NOTHING, NONE);
        several = flag("multi_object", false);
        rotate = RapidJsonTool::GetIntValue(json, "rotate", 10, 0);
        width = number("fixed_width", 0, 6000, 0);
        height = number("fixed_height", 0, 6000, 0);
        splitPage = flag("split_page", true);
        reduceShadow = flag("reduce_shadow", cut == BOOK);
        color = number("color_type", COLORED, BLACK_AND_WHITE, COLORED);
        removeBlackEdge = flag("remove_black_edge", false);
        correctRectangle = flag("rect_correct", false) && !HasFixedSize();
        const EPageType types[] = {ePageDocument, ePageColor, ePageCard};
        pageType = types[number("document_type", 0, 2, 1)];
        sealMode = flag("seal_mode", false);
        pageEdge = number("page_edge", -1000, 1000, 20);
        padding = number("auto_cut_padding", -1000, 1000, 0);
        swapPages = number("left_right_order", 0, 1, 0) == 1;
        turnCards = flag("correct_idcard_direction", false);
    }

    bool HasFixedSize() const { return width > 0 && height > 0; }
    bool IsQuarterTurn() const { return rotate != 0 && rotate % 90 == 0; }

    int cut, rotate, width, height, color, pageEdge, padding;
    bool several, splitPage, reduceShadow, removeBlackEdge, correctRectangle, sealMode, swapPages,
        turnCards;
    EPageType pageType;
};

cv::Mat CutPageOut(const cv::Mat &source, const FoundPage &found, const Rule &rule)
{
    if (rule.correctRectangle)
        return CutBetween(source, found.corners, rule.padding);
    const cv::Mat page = CCutPage().GetSubImage(source, found.box);
    if (page.empty() || !rule.HasFixedSize())
        return page;
    const bool lying = rule.width > rule.height && page.cols > page.rows;
    cv::Mat resized;
    cv::resize(page, resized,
               lying ? cv::Size(rule.width, rule.height) : cv::Size(rule.height, rule.width));
    return resized;
}

std::vector<cv::Mat> CutPages(const cv::Mat &source, const Rule &rule)
{
    std::vector<FoundPage> foundPages;
    if (rule.several)
        foundPages = PageSearch::FindAll(source);
    else if (const std::optional<FoundPage> found = PageSearch::Find(source))
        foundPages.push_back(*found);
    if (foundPages.empty())
        qDebug("%s(%d): cutPage.GetCutRect failed.\r\n", "ProcessImage", 242);

    std::vector<cv::Mat> pages;
    for (const FoundPage &found : foundPages) {
        const cv::Mat page = CutPageOut(source, found, rule);
        if (!page.empty())
            pages.push_back(page);
    }
    return pages;
}

bool FlattenBook(const cv::Mat &source, const Rule &rule, std::vector<cv::Mat> &pages)
{
    pagecam::CDewarpImage dewarper;
    const bool binarize = rule.color == BLACK_AND_WHITE;
    if (!rule.splitPage) {
        cv::Mat page;
        const bool done =
            dewarper.DewarpImage(source, page, rule.pageEdge, rule.reduceShadow, binarize);
        if (done && !page.empty())
            pages.push_back(page);
        return done;
    }
    const bool done =
        dewarper.DewarpImage(source, pages, rule.pageEdge, rule.reduceShadow, binarize);
    if (done && rule.swapPages && pages.size() >= 2)
        std::swap(pages[0], pages[1]);
    return done;
}

// The face with the hair and shoulders around it, in the proportions of a passport picture.
cv::Rect PortraitAround(const cv::Rect &face, const Rule &rule)
{
    int w = static_cast<int>(1.5 * face.width), h = w * 126 / 102;
    int x = std::max(0, face.x - (w - face.width) / 2);
    int y = std::max(0, face.y - (h - face.height) / 2);
    const float ratio = rule.HasFixedSize() ? static_cast<float>(rule.width) / rule.height : 0;
    if (ratio > 0.001 && w * h > 0) {
        int wider = 2 * w, higher = static_cast<int>(1.5 * h);
        if (static_cast<float>(wider) / higher <= ratio)
            wider = static_cast<int>(ratio * higher);
        else
            higher = static_cast<int>(wider / ratio);
        y -= (higher - h) / 2;
        x -= (wider - w) / 2;
        w = wider;
        h = higher;
    }
    return {x, y, w, h};
}

std::vector<cv::Mat> CutFaces(cv::Mat &source, const Rule &rule, const CMatPro::FindFaces &find)
{
    std::vector<cv::Mat> portraits;
    if (!find)
        return portraits;
    for (const cv::Rect &face : find(source, rule.several)) {
        cv::Mat portrait;
        if (!CMatProgress::CutImage(source, portrait, PortraitAround(face, rule)))
            continue;
        if (rule.HasFixedSize())
            cv::resize(portrait, portrait, cv::Size(rule.width, rule.height));
        portraits.push_back(portrait);
    }
    return portraits;
}

// Turns, cleans and colours what was cut.
void FinishPicture(cv::Mat &picture, const Rule &rule)
{
    const bool wasCut = rule.cut == AUTOMATIC || rule.cut == CUSTOM;
    cv::Mat result;
    if (rule.IsQuarterTurn() && rule.cut != CUSTOM) // those were turned when they were cut
        picture = RotateImage(picture, rule.rotate);
    // Cards as they lie now: nothing may turn them again.
    if (rule.turnCards && wasCut && CMatPro::CorrectIDCardDirection(picture, result))
        picture = result;
    if (rule.removeBlackEdge && wasCut) {
        picture = picture.clone(); // it may still be the caller's
        CCutPage().PadBlackEdgeRegion(picture, false, rule.correctRectangle ? 0.02f : 0.025f, 21,
                                      ePageColor);
    }
    const bool isPage = rule.cut != BOOK && rule.cut != FACES;
    if (isPage && rule.reduceShadow && rule.color != BLACK_AND_WHITE &&
        CMatPro::ReduceShadow(picture, result, rule.color, rule.pageType)) {
        if (rule.sealMode)
            CMatPro::EnhanceRChannel(result);
        picture = result;
    }
    const bool mayRecolor = rule.cut != FACES && (rule.cut != BOOK || rule.color == GRAY);
    if (mayRecolor && CMatPro::MakeColorMode(picture, result, rule.color))
        picture = result;
}

// Into (-90, 90], as far as two half turns go.
int ReduceAngle(int angle)
{
    if (angle >= 360)
        angle %= 360;
    for (int i = 0; i < 2 && angle > 90; ++i)
        angle -= 180;
    for (int i = 0; i < 2 && angle <= -91; ++i)
        angle += 180;
    return angle;
}

int Length(rapidjson::Value &region, const char *key, int whole)
{
    const std::string text = RapidJsonTool::GetStringValue(region, key, "");
    return ZTool::ConvertUnitNumber(QString::fromStdString(text), whole, -1);
}

cv::Mat CutRectangle(const cv::Mat &source, rapidjson::Value &region)
{
    for (const char *edge : {"left", "right", "top", "bottom"})
        if (RapidJsonTool::GetStringValue(region, edge, "").empty())
            return {};
    const int left = Length(region, "left", source.cols),
              right = Length(region, "right", source.cols);
    const int top = Length(region, "top", source.rows),
              bottom = Length(region, "bottom", source.rows);
    if (left >= right || top > bottom)
        return {};
    const int angle = ReduceAngle(RapidJsonTool::GetIntValue(region, "angle", 10, 0));
    const cv::Point2f center(static_cast<float>((left + right) / 2),
                             static_cast<float>((top + bottom) / 2));
    const cv::Size2f size(static_cast<float>(right - left), static_cast<float>(bottom - top));
    return CCutPage().GetSubImage(source, cv::RotatedRect(center, size, static_cast<float>(angle)));
}

cv::Mat CutPolygon(const cv::Mat &source, rapidjson::Value &region)
{
    if (!region.IsObject() || !region.HasMember("points") || !region["points"].IsArray())
        return {};
    std::vector<cv::Point2f> corners;
    for (rapidjson::Value &point : region["points"].GetArray())
        if (point.IsObject() && point.HasMember("x") && point.HasMember("y"))
            corners.emplace_back(static_cast<float>(Length(point, "x", source.cols)),
                                 static_cast<float>(Length(point, "y", source.rows)));
    return corners.empty() ? cv::Mat() : CCutPage().GetSubImage(source, corners);
}

} // namespace

std::vector<cv::Mat> CMatPro::ProcessImage(rapidjson::Value &json, cv::Mat &picture,
                                           const FindFaces &findFaces)
{
    if (!json.IsObject())
        return {};
    const Rule rule(json);
    std::vector<cv::Mat> pictures;
    switch (rule.cut) {
    case AUTOMATIC:
        pictures = CutPages(picture, rule);
        break;
    case CUSTOM: {
        cv::Mat cut;
        const auto region = json.FindMember("custom_rect");
        const bool given = region != json.MemberEnd() && region->value.IsObject();
        if (given && MakeCustomCut(picture, region->value, cut))
            pictures.push_back(rule.IsQuarterTurn() ? RotateImage(cut, rule.rotate) : cut);
        break;
    }
    case BOOK:
        if (g_bNoBookFlatten || !FlattenBook(picture, rule, pictures))
            return pictures;
        if (rule.rotate != 0 && rule.rotate % 180 == 0 && rule.splitPage && pictures.size() == 2)
            std::swap(pictures[0], pictures[1]);
        break;
    case FACES:
        pictures = CutFaces(picture, rule, findFaces);
        break;
    }
    if (pictures.empty() && rule.cut != BOOK)
        pictures.push_back(picture);
    for (cv::Mat &result : pictures)
        FinishPicture(result, rule);
    return pictures;
}

bool CMatPro::MakeCustomCut(cv::Mat &source, rapidjson::Value &region, cv::Mat &result)
{
    if (source.empty() || region.IsNull())
        return false;
    const QString type =
        QString::fromStdString(RapidJsonTool::GetStringValue(region, "rect_type", "rectangle"));
    const bool polygon = type.compare("polygon", Qt::CaseInsensitive) == 0;
    result = polygon ? CutPolygon(source, region) : CutRectangle(source, region);
    return !result.empty();
}

bool CMatPro::ReduceShadow(cv::Mat source, cv::Mat &result, int colorMode, EPageType pageType)
{
    if (source.empty() || colorMode < COLORED || colorMode > BLACK_AND_WHITE)
        return false;
    if (colorMode == BLACK_AND_WHITE) {
        result = source;
        return true;
    }
    return CImageProcess().GrayStretchEx(source, result, 200, 255, 90, pageType);
}

bool CMatPro::QJson2RapidJson(QJsonObject object, rapidjson::Document &document)
{
    if (object.isEmpty())
        return false;
    document.Parse(QJsonDocument(object).toJson().constData());
    return document.IsObject();
}
