#pragma once

#include "face/cnn/blob.h"

#include <opencv2/core.hpp>
#include <vector>

// Boxes of the three-stage detector, and what it does with lists of them.

struct FaceRect // in pixels of the picture
{
    float x1, y1; // upper left corner
    float x2, y2; // lower right corner
    float score;  // the probability of a face by the stage that made the box
};

struct FaceInfo
{
    FaceRect bbox = {};
    float regression[4] = {}; // corrections of x1, y1, x2, y2 in parts of the box's size
    float landmarks[12] = {}; // room for points; not filled
};

bool CompareBBox(const FaceInfo &a, const FaceInfo &b); // the larger score first

float IoUofTwoSameImages(const FaceRect &a, const FaceRect &b);

// Keeps the best of boxes that overlap by more than the threshold. The overlap is a part of both
// boxes' union ('u') or of the smaller box ('m'). Sorts the boxes; the result goes from high to low
// scores.
std::vector<FaceInfo> NonMaximumSuppression(std::vector<FaceInfo> &boxes, float threshold,
                                            char type);

// The same, but overlapping boxes lose some of their score, by a bell curve ('g') or linearly
// ('l'), and go only when it falls below a half.
std::vector<FaceInfo> SoftNonMaximumSuppression(std::vector<FaceInfo> &boxes, float threshold,
                                                char overlap, char decay);

// Makes every box a square around its middle, in whole pixels.
void Bbox2Square(std::vector<FaceInfo> &boxes);

// The first network answers for squares of this side that lie so far apart.
constexpr int kCellSide = 12, kCellStride = 2;

// The boxes of one scale of the picture, of what the first network says about each of its
// positions. The sizes are those of the scaled picture, or of a strip of it whose answers begin at
// firstRow; the boxes are in pixels of the picture itself.
void GenerateBoundingBox(const Blob<float> *confidence, const Blob<float> *regression,
                         const float &scale, const float &threshold, const int &width,
                         const int &height, std::vector<FaceInfo> &boxes, int firstRow = 0);

// Appends a matrix for each plane of the blob that looks into the blob's own memory.
void WrapInputLayer(std::vector<cv::Mat> &planes, Blob<float> *input, const int &height,
                    const int &width);
