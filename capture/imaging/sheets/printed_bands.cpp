#include "capture/imaging/sheets/printed_bands.h"

#include "capture/imaging/basics/side_steps.h"
#include "capture/imaging/sheets/even_bands.h"

#include <algorithm>
#include <optional>

namespace
{

// All lengths are pixels of the small picture.
constexpr float beside = 3;       // from an edge to the colours on either side
constexpr double leastStep = 7;   // gray levels
constexpr double muchDarker = 36; // than the paper

// Shadows are darker than the desk, but have its colour.
bool MayBeShadow(const cv::Vec3f &colour, const cv::Vec3f &desk)
{
    const float left = colour.dot(desk) / std::max(1.0f, desk.dot(desk));
    constexpr double tinted = 0.1, clearTint = 12;
    return cv::norm(colour - desk * left) <
           std::clamp(tinted * cv::norm(desk), leastStep, clearTint);
}

bool IsNearer(const cv::Vec3f &colour, const cv::Vec3f &to, const cv::Vec3f &than)
{
    return cv::norm(colour - to) < cv::norm(colour - than);
}

// What lies beyond a side, between the lines on which the sides next to it run.
class Beyond
{
public:
    Beyond(const cv::Mat &picture, const Sheet &sheet, size_t side)
        : m_picture(picture),
          m_from(sheet.corners[side]),
          m_to(sheet.corners[(side + 1) % 4]),
          m_way((m_to - m_from) / cv::norm(m_to - m_from)),
          m_atFrom(m_from - sheet.corners[(side + 3) % 4]),
          m_atTo(m_to - sheet.corners[(side + 2) % 4]),
          m_sheetDepth(static_cast<float>(cv::norm(m_atFrom) + cv::norm(m_atTo)) / 2)
    {
    }

    cv::Point2f From(float depth) const { return m_from + m_atFrom * (depth / m_sheetDepth); }
    cv::Point2f To(float depth) const { return m_to + m_atTo * (depth / m_sheetDepth); }

    // Of a band in any colours that differ from the desk's; 0 when there is none.
    float DepthOfTintedBand() const
    {
        constexpr float deepest = 0.25f; // of the sheet
        constexpr double leastClear = 0.85;
        float found = 0;
        double highest = leastStep;
        for (float depth = beside + 1; depth < deepest * m_sheetDepth; depth++) {
            if (!IsBand(depth))
                continue;
            const SideStep step = StepAlong(m_picture, From(depth), To(depth));
            if (step.clear >= leastClear && step.height > highest) {
                highest = step.height;
                found = depth;
            }
        }
        return found > 0 ? ExactEnd(found) : 0;
    }

private:
    std::optional<cv::Vec3f> ColourAt(float depth) const
    {
        return ColourAlong(m_picture, From(depth) + m_way * beside, To(depth) - m_way * beside);
    }

    // A band is darker than the paper, and has desk on its three other sides.
    bool IsBand(float depth) const
    {
        const auto paper = ColourAt(-beside), band = ColourAt(depth / 2),
                   desk = ColourAt(depth + beside);
        return paper && band && desk && cv::sum(*paper - *band)[0] >= 3 * muchDarker &&
               !MayBeShadow(*band, *desk) && EndsAtCorners(depth, *band, *desk) &&
               !ComesAgain(depth, *band, *desk);
    }

    // A mat below the sheet goes on past them.
    bool EndsAtCorners(float depth, const cv::Vec3f &band, const cv::Vec3f &desk) const
    {
        constexpr float widestFrame = 10, seen = 12;
        const auto endsAt = [&](cv::Point2f corner, cv::Point2f away) {
            const auto past = ColourAlong(m_picture, corner + away * widestFrame,
                                          corner + away * (widestFrame + seen));
            return past && IsNearer(*past, desk, band) && !MayBeShadow(band, *past);
        };
        return endsAt(From(depth / 2), -m_way) && endsAt(To(depth / 2), m_way);
    }

    // As the stripes of a cloth do.
    bool ComesAgain(float depth, const cv::Vec3f &band, const cv::Vec3f &desk) const
    {
        constexpr float widestStripe = 40;
        for (float further = beside; further < widestStripe; further += beside)
            if (const auto colour = ColourAt(depth + further);
                colour && IsNearer(*colour, band, desk) && !MayBeShadow(*colour, desk))
                return true;
        return false;
    }

    // The step is as high wherever the edge lies between the colours that are compared.
    float ExactEnd(float depth) const
    {
        constexpr float stride = 0.5f;
        const cv::Vec3f band = *ColourAt(depth / 2), desk = *ColourAt(depth + beside);
        float end = std::max(depth - beside, depth / 2);
        while (end < depth + beside && IsNearer(ColourAt(end).value_or(desk), band, desk))
            end += stride;
        return end;
    }

    const cv::Mat &m_picture;
    const cv::Point2f m_from, m_to, m_way, m_atFrom, m_atTo;
    const float m_sheetDepth;
};

} // namespace

void ExtendOverBands(const cv::Mat &picture, const CloseView &view, Sheet &sheet)
{
    const std::array<float, 4> even = DepthsOfEvenBands(picture, view, sheet);
    for (size_t side = 0; side < 4; side++) {
        const Beyond beyond(picture, sheet, side);
        float depth = even[side];
        if (depth == 0)
            depth = beyond.DepthOfTintedBand();
        if (depth == 0)
            depth = DepthOfBandToBorder(picture, view, sheet, side);
        sheet.corners[side] = beyond.From(depth);
        sheet.corners[(side + 1) % 4] = beyond.To(depth);
    }
}
