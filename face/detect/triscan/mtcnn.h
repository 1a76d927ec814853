#pragma once

#include "face/detect/triscan/face_boxes.h"
#include "face/detect/triscan/mtc_extractor.h"

#include <opencv2/core.hpp>
#include <vector>

// Finds faces with three networks: the first looks at every position of the picture in many sizes,
// the other two look again at what it proposes. Serves one call at a time.
class MTCNN
{
public:
    explicit MTCNN(const char *path);
    MTCNN(const unsigned char *const *cursor, const unsigned char *end);
    ~MTCNN();
    MTCNN(const MTCNN &) = delete;
    MTCNN &operator=(const MTCNN &) = delete;

    bool IsComplete() const; // all networks are there

    // Faces of at least minSize pixels, the best first; the picture has 8 bits and three channels.
    // factor lies between 0 and 1 and is the ratio of neighbouring scales, thresholds has one for
    // each stage. When a stage before the last finds nothing, faces stays as it was. Throws when a
    // network fails.
    int Detect(const cv::Mat &image, std::vector<FaceInfo> &faces, const float *thresholds,
               const int &minSize, const float &factor, bool parallel);

    // The boxes with their corrections applied; those that turn inside out are left out.
    std::vector<FaceInfo> BoxRegress(std::vector<FaceInfo> &boxes, const int &stage);

    // Appends to padded what lies within the picture of each box of regressed.
    void Padding(const int &width, const int &height);

    // Keeps in out the boxes that the network of stage 2 or 3 takes for faces. padded belongs to
    // them, and is empty afterwards.
    void ClassifyFace(std::vector<FaceInfo> boxes, const cv::Mat &image,
                      std::vector<MTCExtractor *> extractors, float threshold, int stage,
                      std::vector<FaceInfo> &out);

    void destroy();

private:
    std::vector<MTCExtractor *> extractors; // three sets, each for a thread of the first stage
    std::vector<FaceInfo> candidates;       // of the first stage
    std::vector<FaceInfo> regressed;        // squares for the next stage
    std::vector<FaceInfo> padded;           // the same, one for one, cut at the picture's border
};
