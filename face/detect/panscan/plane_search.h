#pragma once

#include "face/detect/panscan/face_rects.h"

#include <cstdint>
#include <memory>

// The searches behind the functions of panscan.h, which explains their arguments. They take a plain
// plane of gray pixels, and say besides how many hits each face had and from which side it was
// seen. Null for a search that can't be.
using PlaneSearch = std::unique_ptr<FaceRects>(const uint8_t *plane, int width, int height,
                                               int step, float scaleFactor, int minNeighbors,
                                               int minSize, int maxSize, int mode, int parts,
                                               int pause);

PlaneSearch panscan_frontal;
PlaneSearch panscan_multiview;
PlaneSearch panscan_multiview_reinforce;
