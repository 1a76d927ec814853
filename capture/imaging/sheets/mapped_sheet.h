#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet.h"

#include <opencv2/core.hpp>

#include <optional>

// The four corners that agree best with the map, whatever the picture shows.
PageMap::Corners FitToMap(const PageMap &map);

// Lays four sides around what the map tells and moves each onto the edge beside it, however faint
// that is or however many others there are. None when no outline can agree with the map by so much.
// The picture (blue, green and red) should be small and free of writing.
std::optional<Sheet> FindMappedSheet(const cv::Mat &picture, const PageMap &map,
                                     double leastAgreement);
