#include "face/detect/panscan/face_rects.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <vector>

namespace
{

struct Face
{
    int x = 0, y = 0, width = 0, height = 0, angle = 0, neighbours = 0;
};

// All edges lie within a fifth of the mean of the smaller width and the smaller height.
bool IsSameFace(const FaceRectEntry &a, const FaceRectEntry &b)
{
    const int tolerance = std::min(a.width, b.width) + std::min(a.height, b.height);
    const auto isNear = [tolerance](int p, int q) { return 10 * std::abs(p - q) <= tolerance; };
    return isNear(a.x, b.x) && isNear(a.y, b.y) && isNear(a.x + a.width, b.x + b.width) &&
           isNear(a.y + a.height, b.y + b.height);
}

// For each hit the first one of its face, when likeness is passed on from hit to hit.
std::vector<int> FirstOfFace(const FaceRects &rects)
{
    std::vector<int> first(rects.count);
    std::iota(first.begin(), first.end(), 0);
    const auto find = [&first](int i) {
        while (first[i] != i)
            i = first[i] = first[first[i]];
        return i;
    };
    for (int i = 0; i < rects.count; i++)
        for (int j = i + 1; j < rects.count; j++)
            if (IsSameFace(rects.entries[i], rects.entries[j])) {
                const int a = find(i), b = find(j);
                first[std::max(a, b)] = std::min(a, b);
            }
    for (int i = 0; i < rects.count; i++)
        first[i] = find(i);
    return first;
}

std::vector<Face> AverageFaces(const FaceRects &rects)
{
    const std::vector<int> firstOfFace = FirstOfFace(rects);
    std::vector<Face> sums(rects.count);
    for (int i = 0; i < rects.count; i++) {
        const FaceRectEntry &entry = rects.entries[i];
        Face &sum = sums[firstOfFace[i]];
        sum.x += entry.x;
        sum.y += entry.y;
        sum.width += entry.width;
        sum.height += entry.height;
        sum.angle += entry.angle;
        sum.neighbours++;
    }
    std::vector<Face> faces;
    for (const Face &sum : sums) {
        const int n = sum.neighbours;
        const auto mean = [n](int value) { return (2 * value + n) / (2 * n); };
        if (n > 0)
            faces.push_back(
                {mean(sum.x), mean(sum.y), mean(sum.width), mean(sum.height), mean(sum.angle), n});
    }
    return faces;
}

bool Covers(const Face &a, const Face &b)
{
    const int width = std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x);
    const int height = std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
    const int64_t smaller = std::min(int64_t(a.width) * a.height, int64_t(b.width) * b.height);
    return width > 0 && height > 0 && 2 * int64_t(width) * height >= smaller;
}

// Another face covers half of it, or lies half within it, and has more hits.
bool IsSuppressed(const std::vector<Face> &faces, size_t i)
{
    for (size_t k = 0; k < faces.size(); k++)
        if (k != i && Covers(faces[k], faces[i]) &&
            (faces[k].neighbours > faces[i].neighbours ||
             (faces[k].neighbours == faces[i].neighbours && k > i)))
            return true;
    return false;
}

} // namespace

void GroupRects(FaceRects &rects, int minNeighbors)
{
    if (minNeighbors <= 0)
        return;
    const std::vector<Face> faces = AverageFaces(rects);
    rects = {};
    for (size_t i = 0; i < faces.size(); i++) {
        const Face &face = faces[i];
        if (face.neighbours >= minNeighbors && !IsSuppressed(faces, i))
            rects.Append({int16_t(face.x), int16_t(face.y), int16_t(face.width),
                          int16_t(face.height), int16_t(face.neighbours), int16_t(face.angle)});
    }
}
