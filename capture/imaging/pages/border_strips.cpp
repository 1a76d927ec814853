#include "capture/imaging/pages/border_strips.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

BorderStrips::BorderStrips(cv::Size picture, int sideDepth, int topDepth)
{
    const int dy = std::clamp(topDepth, 0, (picture.height + 1) / 2);
    const int dx = std::clamp(sideDepth, 0, (picture.width + 1) / 2);
    const int bottom = std::max(picture.height - dy, dy);
    const int right = std::max(picture.width - dx, dx);
    for (const cv::Rect &rect : {cv::Rect(0, 0, picture.width, dy),
                                 cv::Rect(0, bottom, picture.width, picture.height - bottom),
                                 cv::Rect(0, dy, dx, bottom - dy),
                                 cv::Rect(right, dy, picture.width - right, bottom - dy)})
        if (!rect.empty())
            m_rects.push_back(rect);
}

cv::Rect GrowWithin(const cv::Rect &rect, int margin, cv::Size picture)
{
    return cv::Rect(rect.x - margin, rect.y - margin, rect.width + 2 * margin,
                    rect.height + 2 * margin) &
           cv::Rect({}, picture);
}

void BorderStrips::Morph(cv::Mat &mask, int operation, int elementSize, int surround) const
{
    const cv::Mat element =
        cv::getStructuringElement(cv::MORPH_ELLIPSE, {elementSize, elementSize});
    std::vector<cv::Mat> results;
    for (const cv::Rect &strip : m_rects) {
        // What lies within two elements of a strip can reach into it.
        const cv::Rect grown = GrowWithin(strip, 2 * elementSize, mask.size());
        cv::Mat padded;
        cv::copyMakeBorder(mask(grown), padded, elementSize, elementSize, elementSize, elementSize,
                           cv::BORDER_CONSTANT | cv::BORDER_ISOLATED, surround);
        cv::morphologyEx(padded, padded, operation, element);
        const cv::Point offset = strip.tl() - grown.tl() + cv::Point(elementSize, elementSize);
        results.push_back(padded(cv::Rect(offset, strip.size())));
    }
    for (size_t i = 0; i < m_rects.size(); i++)
        results[i].copyTo(mask(m_rects[i]));
}
