#include "capture/imaging/cut_page.h"

#include "capture/imaging/border_strips.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/sheet_edges.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>

namespace
{

constexpr double backgroundScale = 0.05;
constexpr int saturationWindow = 9;
constexpr double cornerRadius = 0.02; // of a card's longer side

// How far the frame in which black edges are looked for reaches into the picture. That the side
// margin comes from the height, and the other from the width, is how the ratios were tuned.
struct Margins
{
    Margins(cv::Size picture, float ratio)
        : side(static_cast<int>(picture.height * ratio)),
          top(static_cast<int>(picture.width * ratio))
    {
    }
    int side;
    int top;
};

int CardCornerRadius(cv::Size picture)
{
    return static_cast<int>(std::max(picture.height, picture.width) * cornerRadius);
}

void ClearBetween(cv::Mat &mask, cv::Point from, cv::Point to)
{
    if (from.x <= to.x && from.y <= to.y)
        cv::rectangle(mask, from, to, 0, cv::FILLED);
}

// Paper, ink and black edges of a page, known only near its border.
struct BorderMap
{
    cv::Mat value;  // brightness
    cv::Mat paper;  // 255 where paper is
    cv::Mat black;  // 255 where a black edge is
    cv::Mat soiled; // black edges and what lies close to them: no place to take a colour from
};

// Brightness that still counts as paper, on the small scale.
cv::Mat SmallBackground(const cv::Mat &picture, float ratio)
{
    const int longer = std::max(picture.rows, picture.cols);
    const int side = 2 * static_cast<int>(longer * ratio * 8 * 0.05f * 0.5f) + 1;
    return SmoothBackground(BrightestChannel(Shrink(picture, backgroundScale)),
                            {1, BackgroundSettings::Box, side, 25, 40});
}

// Bright, saturated pixels near the border are coloured paper.
void AddColouredPaper(cv::Mat &paper, const cv::Mat &picture, const cv::Mat &value,
                      const Margins &margins, const BorderStrips &strips)
{
    for (const cv::Rect &strip : strips.Rects()) {
        const cv::Rect seen = GrowWithin(strip, saturationWindow / 2, picture.size());
        cv::Mat hsv, saturation;
        cv::cvtColor(picture(seen), hsv, cv::COLOR_BGR2HSV);
        cv::extractChannel(hsv, saturation, 1);
        cv::blur(saturation, saturation, {saturationWindow, saturationWindow});
        for (int y = strip.y; y < strip.br().y; y++) {
            const bool isTopOrBottom = y < margins.top || y >= picture.rows - margins.top;
            const uchar *brightness = value.ptr(y);
            const uchar *colour = saturation.ptr(y - seen.y);
            uchar *mask = paper.ptr(y);
            for (int x = strip.x; x < strip.br().x; x++) {
                const bool isInBand =
                    isTopOrBottom || x < margins.side || x >= picture.cols - margins.side;
                if (isInBand && !mask[x] && brightness[x] > 80 &&
                    colour[x - seen.x] > 7650 / brightness[x])
                    mask[x] = 255;
            }
        }
    }
}

BorderMap MapBorder(cv::Mat &picture, float ratio, int size)
{
    const Margins margins(picture.size(), ratio);
    const int depth = size + 1;
    const BorderStrips strips(picture.size(), margins.side + depth, margins.top + depth);
    const int reach = depth + 2 * size; // of the closing, beyond the strips
    const BorderStrips seen(picture.size(), margins.side + reach, margins.top + reach);

    BorderMap map;
    map.value.create(picture.size(), CV_8U);
    map.paper = cv::Mat::zeros(picture.size(), CV_8U);
    cv::Mat background;
    cv::resize(SmallBackground(picture, ratio), background, picture.size());
    for (const cv::Rect &strip : seen.Rects()) {
        BrightestChannel(picture(strip)).copyTo(map.value(strip));
        cv::compare(map.value(strip), background(strip), map.paper(strip), cv::CMP_GT);
    }
    if (picture.channels() > 1)
        AddColouredPaper(map.paper, picture, map.value, margins, strips);
    strips.Morph(map.paper, cv::MORPH_CLOSE, size, 0);

    map.black = CreateBlackEdgeMaskImage(picture, ratio, ePageDocument);
    for (const cv::Rect &strip : strips.Rects())
        map.black(strip).setTo(0, map.paper(strip));
    ShowStep("paper", map.paper);
    ShowStep("black edges", map.black);
    map.soiled = map.black.clone();
    strips.Morph(map.soiled, cv::MORPH_DILATE, size, 0);
    return map;
}

// Repaints black edges inwards from the border, up to the first clean paper and in its colour.
class BorderPainter
{
public:
    BorderPainter(cv::Mat &picture, BorderMap &map, bool keepsColour, bool whiten)
        : m_picture(picture), m_map(map), m_keepsColour(keepsColour), m_whiten(whiten)
    {
    }

    void PaintFrom(cv::Point start, cv::Point step, int limit)
    {
        if (m_map.black.at<uchar>(start) != 255)
            return;
        const cv::Rect inside({}, m_picture.size());
        cv::Point point = start;
        for (int i = 0; i < limit && inside.contains(point); i++, point += step) {
            if (m_map.paper.at<uchar>(point) && !m_map.soiled.at<uchar>(point)) {
                Paint(start, step, i + 1, ColourAt(point));
                return;
            }
        }
    }

private:
    cv::Vec3b ColourAt(cv::Point point) const
    {
        if (m_keepsColour)
            return m_picture.at<cv::Vec3b>(point);
        return cv::Vec3b::all(m_whiten ? 255 : m_map.value.at<uchar>(point));
    }

    void Paint(cv::Point point, cv::Point step, int length, const cv::Vec3b &colour)
    {
        for (int i = 0; i < length; i++, point += step) {
            std::copy_n(colour.val, m_picture.channels(),
                        m_picture.ptr(point.y) + point.x * m_picture.channels());
            m_map.black.at<uchar>(point) = 0;
            m_map.soiled.at<uchar>(point) = 0;
            m_map.paper.at<uchar>(point) = 255; // the corners are painted from here
            m_map.value.at<uchar>(point) = colour[0];
        }
    }

    cv::Mat &m_picture;
    BorderMap &m_map;
    const bool m_keepsColour;
    const bool m_whiten;
};

// One border of a picture: where its pixels start, and the ways along it and into the picture.
struct Side
{
    cv::Point start, along, inwards;
    int length;
    int depth; // of the whole picture

    cv::Point At(int position, int depth) const
    {
        return start + along * position + inwards * depth;
    }
};

std::array<Side, 4> SidesOf(cv::Size picture)
{
    const int width = picture.width, height = picture.height;
    return {{{{0, 0}, {1, 0}, {0, 1}, width, height},
             {{0, height - 1}, {1, 0}, {0, -1}, width, height},
             {{0, 0}, {0, 1}, {1, 0}, height, width},
             {{width - 1, 0}, {0, 1}, {-1, 0}, height, width}}};
}

int BrightnessAt(const cv::Mat &picture, cv::Point point)
{
    const uchar *pixel = picture.ptr(point.y) + point.x * picture.channels();
    return *std::max_element(pixel, pixel + picture.channels());
}

// The colour of most of the paper.
cv::Vec3b PaperColour(const cv::Mat &picture)
{
    cv::Mat small = Shrink(picture, backgroundScale), value = BrightestChannel(small);
    cv::Mat sorted = value.reshape(1, 1).clone();
    cv::sort(sorted, sorted, cv::SORT_EVERY_ROW | cv::SORT_ASCENDING);
    const int paper = sorted.at<uchar>(0, sorted.cols * 3 / 4);
    const cv::Scalar colour = cv::mean(small, value >= paper);
    cv::Vec3b result;
    for (int i = 0; i < 3; i++)
        result[i] = cv::saturate_cast<uchar>(colour[picture.channels() > 1 ? i : 0]);
    return result;
}

// Paints over the desk between the border and the sheet's own edge: in the colour of the paper
// beside it, or of the sheet's where a print reaches up to the edge.
class DeskPainter
{
public:
    DeskPainter(cv::Mat &picture, bool keepsColour, bool whiten, int reach)
        : m_picture(picture),
          m_paper(PaperColour(picture)),
          m_darkest(*std::max_element(m_paper.val, m_paper.val + 3) * 17 / 20),
          m_keepsColour(keepsColour),
          m_whiten(whiten),
          m_reach(reach)
    {
    }

    int DarkestPaper() const { return m_darkest; }

    void Paint(const Side &side, const SheetEdge &edge) const
    {
        constexpr int softRim = 3;
        for (int i = 0; i < side.length; i++) {
            const double depth = edge.DepthAt(static_cast<double>(i) / side.length);
            if (depth < 1)
                continue;
            const int end = std::min(static_cast<int>(depth) + softRim, side.depth - 1);
            const cv::Vec3b colour = ColourBehind(side, i, end);
            for (int d = 0; d < end; d++) {
                const cv::Point point = side.At(i, d);
                if (BrightnessAt(m_picture, point) < m_darkest)
                    std::copy_n(colour.val, m_picture.channels(),
                                m_picture.ptr(point.y) + point.x * m_picture.channels());
            }
        }
    }

private:
    cv::Vec3b ColourBehind(const Side &side, int position, int depth) const
    {
        cv::Vec3b colour = m_paper;
        for (int d = depth; d < std::min(depth + m_reach, side.depth); d++) {
            const cv::Point point = side.At(position, d);
            if (BrightnessAt(m_picture, point) < m_darkest)
                continue;
            std::copy_n(m_picture.ptr(point.y) + point.x * m_picture.channels(),
                        m_picture.channels(), colour.val);
            break;
        }
        if (m_keepsColour)
            return colour;
        const int channels = m_picture.channels();
        return cv::Vec3b::all(m_whiten ? 255
                                       : *std::max_element(colour.val, colour.val + channels));
    }

    cv::Mat &m_picture;
    const cv::Vec3b m_paper;
    const int m_darkest; // of what still is paper
    const bool m_keepsColour, m_whiten;
    const int m_reach;
};

// The edge of a crumpled or torn sheet is not straight, but beyond it lies white paper, all along
// the border. A print up to the edge ends on no paper, or at one depth.
bool ShowsDeskBesidePaper(const cv::Mat &picture, const Side &side, int darkestPaper, int limit)
{
    constexpr int step = 4, paperDepth = 8;
    constexpr double fewest = 0.01, mostDepth = 0.016;
    std::vector<int> depths;
    int dark = 0;
    for (int i = 0; i < side.length; i += step) {
        int depth = 0;
        while (depth < limit && BrightnessAt(picture, side.At(i, depth)) < darkestPaper)
            depth++;
        if (depth == 0)
            continue;
        dark++;
        int paper = 0;
        while (depth + paper < side.depth && paper < paperDepth + 2 &&
               BrightnessAt(picture, side.At(i, depth + paper)) >= darkestPaper)
            paper++;
        if (depth < limit && paper >= paperDepth)
            depths.push_back(depth);
    }
    if (dark < fewest * side.length / step || depths.size() < 0.85 * dark)
        return false;
    std::nth_element(depths.begin(), depths.begin() + depths.size() / 2, depths.end());
    return depths[depths.size() / 2] <= std::max(2.0, mostDepth * side.depth);
}

// Beside the round corners of a card.
void WhitenCorners(cv::Mat &picture, int darkestPaper)
{
    cv::Mat beside = CreateBlackEdgeMaskImage(picture, 0, ePageCard);
    beside &= BrightestChannel(picture) < darkestPaper;
    picture.setTo(cv::Scalar::all(255), beside);
}

} // namespace

cv::Mat CreateBlackEdgeMaskImage(cv::Mat &picture, float ratio, EPageType pageType)
{
    cv::Mat mask(picture.size(), CV_8U, cv::Scalar(255));
    const Margins margins(picture.size(), ratio);
    const cv::Point first(margins.side, margins.top);
    const cv::Point last(picture.cols - margins.side, picture.rows - margins.top);
    if (pageType != ePageCard) {
        ClearBetween(mask, first, last - cv::Point(1, 1));
        return mask;
    }
    const int r = CardCornerRadius(picture.size());
    if (last.x - first.x <= 2 * r || last.y - first.y <= 2 * r)
        return mask;
    for (int x : {first.x + r, last.x - r})
        for (int y : {first.y + r, last.y - r})
            cv::circle(mask, {x, y}, r, 0, cv::FILLED);
    ClearBetween(mask, first + cv::Point(r, 0), last - cv::Point(r, 0));
    ClearBetween(mask, first + cv::Point(0, r), last - cv::Point(0, r));
    return mask;
}

bool CCutPage::PadBlackEdgeRegion(cv::Mat &picture, bool whiten, float ratio, int size,
                                  EPageType pageType)
{
    if (IsEmptyPicture(picture))
        return false;
    if (picture.channels() == 1 && pageType == ePageColor) {
        pageType = ePageDocument;
        whiten = false;
    }
    const bool isCard = pageType == ePageCard;
    const DeskPainter desk(picture, pageType == ePageColor, whiten || isCard, size);
    const std::array<SheetEdge, 4> edges = FindSheetEdges(picture);
    const std::array<Side, 4> sides = SidesOf(picture.size());
    const Margins margins(picture.size(), ratio);
    std::vector<std::pair<const Side *, int>> uneven; // and how deep desk may lie there
    for (size_t i = 0; i < 4; i++) {
        const int limit = std::min((i < 2 ? margins.top : margins.side) + size, sides[i].depth - 1);
        if (edges[i].wasFound)
            desk.Paint(sides[i], edges[i]);
        else if (ShowsDeskBesidePaper(picture, sides[i], desk.DarkestPaper(), limit))
            uneven.emplace_back(&sides[i], limit);
    }
    if (isCard)
        WhitenCorners(picture, desk.DarkestPaper());
    if (uneven.empty())
        return true;
    BorderMap map = MapBorder(picture, ratio, size);
    BorderPainter painter(picture, map, pageType == ePageColor, whiten || isCard);
    for (const auto &[side, limit] : uneven)
        for (int i = 0; i < side->length; i++)
            painter.PaintFrom(side->At(i, 0), side->inwards, limit);
    return true;
}
