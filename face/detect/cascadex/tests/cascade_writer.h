#pragma once

#include "face/detect/cascadex/cascade_file.h"

#include <cstdint>
#include <string>
#include <vector>

// The words of a cascade file, in its order.
std::vector<int32_t> CascadeWords(const CascadeFile &cascade);

void WriteWords(const std::string &path, const std::vector<int32_t> &words);

// The frontal face cascade of OpenCV.
CascadeFile FaceCascade();
