#include "face/detect/lbpscan/level_scanner.h"

#include "face/detect/lbpscan/tables.h"

#include <opencv2/imgproc.hpp>

#include <cmath>

namespace lbpscan
{

StumpScanner::StumpScanner(const CascadeData &data, const std::vector<cv::Rect> &features)
    : m_data(data), m_features(features)
{
    for (const detect::Stage &stage : data.stages)
        m_thresholds.push_back(static_cast<int>(std::ceil(stage.threshold * double(YvleafUnits))));
    m_firstStageLeaves.resize(data.stages.front().ntrees);
    for (size_t tree = 0; tree < m_firstStageLeaves.size(); tree++)
        for (int code = 0; code < 256; code++)
            m_firstStageLeaves[tree][code] = Leaf(static_cast<int>(tree), code);
}

void StumpScanner::SetPicture(const cv::Mat &shrunken)
{
    cv::integral(shrunken, m_sums, CV_32S);
    m_corners.clear();
    for (const detect::DTreeNode &node : m_data.nodes)
        m_corners.push_back(
            detect::LocatePattern(m_features[node.featureIdx], m_sums.ptr<int>(), m_sums.step1()));
}

int StumpScanner::Leaf(int tree, int code) const
{
    const bool goesLeft = m_data.subsets[8 * tree + (code >> 5)] >> (code & 31) & 1;
    return m_data.leaves_int[2 * tree + (goesLeft ? 0 : 1)];
}

void StumpScanner::SumFirstStage(ptrdiff_t offset, int step, std::vector<int> &sums,
                                 std::vector<uint8_t> &codes) const
{
    std::fill(sums.begin(), sums.end(), 0);
    for (size_t tree = 0; tree < m_firstStageLeaves.size(); tree++) {
        const std::array<int, 256> &leaves = m_firstStageLeaves[tree];
        detect::PatternCodes(m_corners[tree].at, offset, step, static_cast<int>(codes.size()),
                             codes.data());
        for (size_t i = 0; i < sums.size(); i++)
            sums[i] += leaves[codes[i]];
    }
}

bool StumpScanner::PassesLaterStages(ptrdiff_t offset) const
{
    for (size_t i = 1; i < m_data.stages.size(); i++) {
        const detect::Stage &stage = m_data.stages[i];
        int sum = 0;
        for (int tree = stage.first; tree < stage.first + stage.ntrees; tree++)
            sum += Leaf(tree, detect::PatternCode(m_corners[tree].at, offset));
        if (sum < m_thresholds[i])
            return false;
    }
    return true;
}

void StumpScanner::Scan(const detect::PyramidLevel &level, const cv::Range &rows,
                        std::vector<detect::Hit> &hits) const
{
    const int step = Step(level);
    const int count = (level.positions.width + step - 1) / step;
    std::vector<int> sums(count);
    std::vector<uint8_t> codes(count);
    for (int y = rows.start; y < rows.end; y += step) {
        const ptrdiff_t row = static_cast<ptrdiff_t>(m_sums.step1()) * y;
        SumFirstStage(row, step, sums, codes);
        for (int i = 0; i < count; i++) {
            if (sums[i] < m_thresholds.front())
                i++; // nothing like a face here, nor half a step further on
            else if (PassesLaterStages(row + ptrdiff_t(i) * step))
                hits.push_back({detect::BoxInPicture(level, i * step, y)});
        }
    }
}

} // namespace lbpscan
