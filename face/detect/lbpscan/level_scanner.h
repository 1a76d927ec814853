#pragma once

#include "face/detect/lbpscan/classifier.h"
#include "face/detect/shared/block_pattern.h"
#include "face/detect/shared/pyramid_search.h"

#include <array>

namespace lbpscan
{

// Evaluates a cascade of single-node trees. The first stage, which sees every window, is worked out
// for a whole row at once; the few windows that pass it go on one by one.
class StumpScanner : public detect::LevelScanner
{
public:
    StumpScanner(const CascadeData &data, const std::vector<cv::Rect> &features);

    int Step(const detect::PyramidLevel &level) const override { return level.factor > 2 ? 1 : 2; }
    void SetPicture(const cv::Mat &shrunken) override;
    void Scan(const detect::PyramidLevel &level, const cv::Range &rows,
              std::vector<detect::Hit> &hits) const override;

private:
    int Leaf(int tree, int code) const;
    void SumFirstStage(ptrdiff_t offset, int step, std::vector<int> &sums,
                       std::vector<uint8_t> &codes) const;
    bool PassesLaterStages(ptrdiff_t offset) const;

    const CascadeData &m_data;
    const std::vector<cv::Rect> &m_features;
    std::vector<int> m_thresholds;                        // of the stages, in the leaves' units
    std::vector<std::array<int, 256>> m_firstStageLeaves; // by tree and code
    cv::Mat m_sums;
    std::vector<detect::PatternCorners> m_corners; // one for each tree, in their order
};

} // namespace lbpscan
