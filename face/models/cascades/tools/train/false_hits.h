#pragma once

#include "face/models/cascades/tools/train/boosting.h"

// Windows of pictures without faces that pass all stages so far, from many places and sizes. Fewer
// than wanted when they become too rare.
std::vector<cv::Mat> FindFalseHits(const std::vector<cv::Mat> &pictures,
                                   const std::vector<TrainedStage> &stages, size_t wanted);
