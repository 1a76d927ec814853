#include "face/detect/cascadex/feature_evaluator_ex.h"

#include <opencv2/imgproc.hpp>

LBPEvaluatorEx::LBPEvaluatorEx(const std::vector<CascadeFeature> &features)
    : m_features(std::make_shared<std::vector<CascadeFeature>>(features))
{
}

std::unique_ptr<FeatureEvaluatorEx> LBPEvaluatorEx::clone() const
{
    return std::make_unique<LBPEvaluatorEx>(*this);
}

bool LBPEvaluatorEx::setImage(const cv::Mat &gray, cv::Size window)
{
    m_window = window;
    if (gray.cols < window.width || gray.rows < window.height)
        return false;
    m_sums.release(); // copies may still look at the last picture's
    cv::integral(gray, m_sums, CV_32S);
    std::vector<detect::PatternCorners> corners;
    for (const CascadeFeature &feature : *m_features)
        corners.push_back(detect::LocatePattern(feature.cell, m_sums.ptr<int>(), m_sums.step1()));
    m_corners = std::make_shared<std::vector<detect::PatternCorners>>(std::move(corners));
    return true;
}

bool LBPEvaluatorEx::setWindow(cv::Point corner)
{
    if (corner.x < 0 || corner.y < 0 || corner.x + m_window.width >= m_sums.cols ||
        corner.y + m_window.height >= m_sums.rows)
        return false;
    m_offset = static_cast<ptrdiff_t>(m_sums.step1()) * corner.y + corner.x;
    return true;
}
