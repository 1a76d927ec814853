/*
 * Turns the answers of the first network into boxes and works on lists of boxes between the
 * stages. GenerateBoundingBox picks the positions that score high enough, both suppressions hand
 * their rule to KeepBest, which measures with Overlap, and Bbox2Square makes squares that can be
 * cut out. Nothing is stored between calls, but the lists passed in are sorted or changed in
 * place.
 */
#include "face/detect/triscan/face_boxes.h"

#include <algorithm>
#include <cmath>

namespace
{

// Both corners belong to a box, hence the added ones. Boxes with x from 1 to 12 and from 7 to 18
// in the same 12 rows share 6 * 12 = 72 of their 144 pixels: a third of the union, half of the
// smaller.
struct Overlap
{
    Overlap(const FaceRect &a, const FaceRect &b)
    {
        const float width = std::min(a.x2, b.x2) - std::max(a.x1, b.x1) + 1;
        const float height = std::min(a.y2, b.y2) - std::max(a.y1, b.y1) + 1;
        // Without the test, the two negative lengths of boxes that lie apart both ways would
        // multiply to a positive area.
        common = width > 0 && height > 0 ? width * height : 0;
        areaA = Area(a);
        areaB = Area(b);
    }
    static float Area(const FaceRect &r) { return (r.x2 - r.x1 + 1) * (r.y2 - r.y1 + 1); }
    float OfUnion() const { return common / (areaA + areaB - common); }
    float OfSmaller() const { return common / std::min(areaA, areaB); }

    float common, areaA, areaB;
};

// Takes the boxes from high to low scores; `drops` says which of the rest go with each.
template <typename Drops>
std::vector<FaceInfo> KeepBest(std::vector<FaceInfo> &boxes, Drops drops)
{
    std::sort(boxes.begin(), boxes.end(), CompareBBox);
    std::vector<FaceInfo> kept;
    std::vector<bool> isGone(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i) {
        if (isGone[i])
            continue;
        kept.push_back(boxes[i]);
        for (size_t k = i + 1; k < boxes.size(); ++k) {
            if (isGone[k])
                continue;
            const Overlap overlap(boxes[i].bbox, boxes[k].bbox);
            // drops may lower the score of boxes[k] here; the box is copied to kept later, at its
            // own turn, with what is left of the score.
            isGone[k] = overlap.common > 0 && drops(overlap, boxes[k]);
        }
    }
    return kept;
}

} // namespace

bool CompareBBox(const FaceInfo &a, const FaceInfo &b)
{
    return a.bbox.score > b.bbox.score;
}

float IoUofTwoSameImages(const FaceRect &a, const FaceRect &b)
{
    const float width = std::max(0.0f, std::min(a.x2, b.x2) - std::max(a.x1, b.x1));
    const float height = std::max(0.0f, std::min(a.y2, b.y2) - std::max(a.y1, b.y1));
    const float common = width * height;
    return common / ((a.x2 - a.x1) * (a.y2 - a.y1) + (b.x2 - b.x1) * (b.y2 - b.y1) - common);
}

std::vector<FaceInfo> NonMaximumSuppression(std::vector<FaceInfo> &boxes, float threshold,
                                            char type)
{
    return KeepBest(boxes, [=](const Overlap &overlap, const FaceInfo &) {
        // A type other than 'u' or 'm' drops nothing, and the result is the whole list, sorted.
        return (type == 'u' && overlap.OfUnion() > threshold) ||
               (type == 'm' && overlap.OfSmaller() > threshold);
    });
}

std::vector<FaceInfo> SoftNonMaximumSuppression(std::vector<FaceInfo> &boxes, float threshold,
                                                char overlap, char decay)
{
    return KeepBest(boxes, [=](const Overlap &both, FaceInfo &box) {
        const float part = overlap == 'u' ? both.OfUnion() : both.OfSmaller();
        // When a part of 0.6 is above the threshold, a score of 0.9 becomes 0.9 * exp(-0.72),
        // about 0.44, by 'g' and 0.36 by 'l': both fall below a half.
        if (part > threshold && decay == 'g')
            box.bbox.score *= static_cast<float>(std::exp(-static_cast<double>(part) * part / 0.5));
        else if (part > threshold && decay == 'l')
            box.bbox.score *= 1 - part;
        return (decay == 'g' || decay == 'l') && box.bbox.score < 0.5f;
    });
}

void Bbox2Square(std::vector<FaceInfo> &boxes)
{
    for (FaceInfo &box : boxes) {
        FaceRect &r = box.bbox;
        const float width = r.x2 - r.x1, height = r.y2 - r.y1, side = std::max(width, height);
        r.x1 = static_cast<float>(r.x1 + (width - side) * 0.5);
        r.y1 = static_cast<float>(r.y1 + (height - side) * 0.5);
        // The far corners need the near ones before these lose their fraction: 0.5 + 40.5 gives
        // 41, but 0 + 40.5 would give 40.
        r.x2 = std::trunc(r.x1 + side);
        r.y2 = std::trunc(r.y1 + side);
        r.x1 = std::trunc(r.x1);
        r.y1 = std::trunc(r.y1);
    }
}

void GenerateBoundingBox(const Blob<float> *confidence, const Blob<float> *regression,
                         const float &scale, const float &threshold, const int &width,
                         const int &height, std::vector<FaceInfo> &boxes, int firstRow)
{
    boxes.clear();
    // A remainder counts as one more position: 12 pixels give 1, 13 give 2, 640 give 315.
    const int columns = static_cast<int>(std::ceil((width - kCellSide) / 2.0)) + 1;
    const int rows = static_cast<int>(std::ceil((height - kCellSide) / 2.0)) + 1;
    const int positions = columns * rows;
    if (confidence->count() < 2 * positions || regression->count() < 4 * positions)
        return;
    const float *const faces = confidence->cpu_data() + positions;
    const float *const corrections = regression->cpu_data();
    for (int p = 0; p < positions; ++p) {
        // Written this way round, the test also skips a probability that is not a number.
        if (!(faces[p] >= threshold))
            continue;
        const int x = p % columns * kCellStride, y = (firstRow + p / columns) * kCellStride;
        FaceInfo box;
        // Pixels count from one: x = 2 at scale 0.5 gives x1 = 5 and x2 = 28, which are 24 pixels.
        box.bbox = {std::trunc(x / scale + 1), std::trunc(y / scale + 1),
                    std::trunc((x + kCellSide) / scale), std::trunc((y + kCellSide) / scale),
                    faces[p]};
        for (int k = 0; k < 4; ++k)
            box.regression[k] = corrections[p + k * positions];
        boxes.push_back(box);
    }
}

void WrapInputLayer(std::vector<cv::Mat> &planes, Blob<float> *input, const int &height,
                    const int &width)
{
    float *values = input->mutable_cpu_data();
    // height * width is the step from plane to plane, so both must be the blob's own.
    for (int i = 0; i < input->num() * input->channels(); ++i, values += height * width)
        planes.emplace_back(height, width, CV_32FC1, values);
}
