#include "capture/imaging/sheets/close_view.h"

Strip StripBeyond(const std::array<cv::Point2f, 4> &corners, size_t side, float length)
{
    const cv::Point2f from = corners[side], to = corners[(side + 1) % 4];
    const cv::Point2f atFrom = from - corners[(side + 3) % 4], atTo = to - corners[(side + 2) % 4];
    const double depth = (cv::norm(atFrom) + cv::norm(atTo)) / 2;
    const cv::Point2f along = (to - from) * (Strip::inset / cv::norm(to - from));
    const Strip atSide{from + along, to - along, atFrom / depth, atTo / depth};
    return {atSide.From(Strip::pastBlur), atSide.To(Strip::pastBlur), atSide.wayOfFrom,
            atSide.wayOfTo, length};
}
