/*
 * Searches a picture in three stages. Detect gathers the candidates of all scales, thins them out
 * and corrects them; then, for stages 2 and 3, it makes squares of them, cuts these at the border
 * in Padding and lets ClassifyFace judge them. The lists between the steps are members, and padded
 * matches regressed by index, so Padding must run right before ClassifyFace, on the same boxes.
 */
#include "face/detect/triscan/mtcnn.h"

#include "face/detect/triscan/stage1.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <tbb/parallel_for.h>

namespace
{

// GroupScales makes as many groups, and a group's number also picks its networks and its list of
// results.
constexpr int kSets = 3;

// Whether the part of a box within the picture can be cut out, and the rest be filled up.
// Corrections can push a box over the border, and those of a bad model anywhere.
bool CanBeCut(const FaceRect &box, const FaceRect &inside, const cv::Mat &image)
{
    // For 640 x 480 pixels the limit is 4480, which bounds the borders that CutSquare adds. A
    // coordinate that is not a number fails the comparisons too.
    const float limit = 4.0f * (image.cols + image.rows);
    return inside.x1 <= inside.x2 && inside.y1 <= inside.y2 && std::abs(box.x1) < limit &&
           std::abs(box.y1) < limit && std::abs(box.x2) < limit && std::abs(box.y2) < limit;
}

// The square of a box, black where it leaves the picture. Boxes count pixels from one.
cv::Mat CutSquare(const cv::Mat &image, const FaceRect &box, const FaceRect &inside)
{
    const auto whole = [](float value) { return static_cast<int>(value); };
    // Range counts from zero and leaves out its end, so pixels 1 to 24 become 0 to 24.
    const cv::Mat part = image(cv::Range(whole(inside.y1 - 1), whole(inside.y2)),
                               cv::Range(whole(inside.x1 - 1), whole(inside.x2)));
    // A box from -3 to 20 is cut to 1 to 20; 4 black columns on the left bring it back to 24.
    const int top = whole(std::abs(inside.y1 - box.y1)),
              bottom = whole(std::abs(inside.y2 - box.y2));
    const int left = whole(std::abs(inside.x1 - box.x1)),
              right = whole(std::abs(inside.x2 - box.x2));
    if (top + bottom + left + right == 0)
        return part;
    cv::Mat square;
    // Isolated: what lies beside the part in the picture doesn't belong to the border.
    cv::copyMakeBorder(part, square, top, bottom, left, right,
                       cv::BORDER_CONSTANT | cv::BORDER_ISOLATED, cv::Scalar::all(0));
    return square;
}

} // namespace

MTCNN::MTCNN(const char *path)
{
    for (int i = 0; i < kSets; ++i)
        extractors.push_back(new MTCExtractor(path));
}

MTCNN::MTCNN(const unsigned char *const *cursor, const unsigned char *end)
{
    for (int i = 0; i < kSets; ++i) {
        // A fresh copy of the cursor lets every set read the same bytes and leaves the caller's
        // where it was.
        const unsigned char *start = *cursor;
        extractors.push_back(new MTCExtractor(&start, end));
    }
}

MTCNN::~MTCNN()
{
    destroy();
}

void MTCNN::destroy()
{
    for (MTCExtractor *extractor : extractors)
        delete extractor;
    extractors.clear();
}

bool MTCNN::IsComplete() const
{
    return extractors.size() == kSets &&
           std::all_of(extractors.begin(), extractors.end(),
                       [](const MTCExtractor *extractor) { return extractor->IsComplete(); });
}

int MTCNN::Detect(const cv::Mat &image, std::vector<FaceInfo> &faces, const float *thresholds,
                  const int &minSize, const float &factor, bool parallel)
{
    // A call that threw may have left boxes behind, and Padding only appends.
    candidates.clear();
    regressed.clear();
    padded.clear();

    std::vector<float> scales = PyramidScales(image.size(), minSize, factor);
    if (parallel) {
        cv::Mat copy = image.clone();
        std::vector<std::vector<int>> groups = GroupScales(static_cast<int>(scales.size()));
        std::vector<std::vector<FaceInfo>> results(kSets);
        tbb::parallel_for(
            tbb::blocked_range<int>(0, kSets, 1),
            Parallel_stage1(thresholds[0], &copy, &extractors, &scales, &results, &groups));
        // The groups hold consecutive scales, so joining their lists in order gives the candidates
        // in the same order as one thread does.
        for (const std::vector<FaceInfo> &result : results)
            candidates.insert(candidates.end(), result.begin(), result.end());
    } else {
        for (float scale : scales) {
            const std::vector<FaceInfo> found =
                ScanAtScale(*extractors[0]->pnet, image, scale, thresholds[0]);
            candidates.insert(candidates.end(), found.begin(), found.end());
        }
    }
    if (candidates.empty())
        return 0;

    candidates = NonMaximumSuppression(candidates, 0.7f, 'u');
    regressed = BoxRegress(candidates, 1);
    candidates.clear();
    std::vector<FaceInfo> found;
    // When stage 2 leaves nothing, the loop ends before faces is touched; when stage 3 accepts
    // nothing, faces becomes empty.
    for (int stage = 2; stage <= 3 && !regressed.empty(); ++stage) {
        Bbox2Square(regressed);
        Padding(image.cols, image.rows);
        ClassifyFace(regressed, image, extractors, thresholds[stage - 1], stage, found);
        if (stage == 2)
            found = NonMaximumSuppression(found, 0.7f, 'u');
        regressed = BoxRegress(found, stage);
        // Measured by the smaller box: a small one inside a large one is fully covered, though it
        // may be a minor part of their union.
        if (stage == 3)
            faces = NonMaximumSuppression(regressed, 0.7f, 'm');
    }
    regressed.clear();
    return 0;
}

std::vector<FaceInfo> MTCNN::BoxRegress(std::vector<FaceInfo> &boxes, const int &stage)
{
    std::vector<FaceInfo> corrected;
    for (FaceInfo box : boxes) {
        FaceRect &r = box.bbox;
        // For x from 11 to 34 in stage 2 the width is 24, and a correction of -0.25 moves x1 to
        // 17. Stage 1 takes 23 as the width.
        const float width = r.x2 - r.x1 + (stage != 1), height = r.y2 - r.y1 + (stage != 1);
        r.x1 -= box.regression[0] * width;
        r.y1 -= box.regression[1] * height;
        r.x2 -= box.regression[2] * width;
        r.y2 -= box.regression[3] * height;
        if (r.x1 < r.x2 && r.y1 < r.y2)
            corrected.push_back(box);
    }
    return corrected;
}

void MTCNN::Padding(const int &width, const int &height)
{
    for (FaceInfo box : regressed) {
        FaceRect &r = box.bbox;
        r.x2 = std::min(r.x2, static_cast<float>(width));
        r.y2 = std::min(r.y2, static_cast<float>(height));
        r.x1 = std::max(r.x1, 1.0f);
        r.y1 = std::max(r.y1, 1.0f);
        // A box wholly outside the picture gets crossed corners; it is kept so that the indices
        // match, and CanBeCut refuses it.
        padded.push_back(box);
    }
}

void MTCNN::ClassifyFace(std::vector<FaceInfo> boxes, const cv::Mat &image,
                         std::vector<MTCExtractor *> extractors, float threshold, int stage,
                         std::vector<FaceInfo> &out)
{
    out.clear();
    std::vector<FaceInfo> inside;
    // Emptied before anything can return or throw, so the next Padding starts afresh.
    inside.swap(padded);
    std::vector<size_t> usable;
    for (size_t k = 0; k < boxes.size(); ++k)
        if (CanBeCut(boxes[k].bbox, inside[k].bbox, image))
            usable.push_back(k);
    if (usable.empty())
        return;

    Net<float> &net = stage == 2 ? *extractors[0]->rnet : *extractors[0]->onet;
    Blob<float> *const input = net.input_blobs()[0];
    const int height = input->height(), width = input->width();
    input->Reshape(static_cast<int>(usable.size()), input->channels(), height, width);
    net.Reshape();
    if (net.failed())
        throw std::runtime_error("a network can't take that many candidates");
    std::vector<cv::Mat> planes;
    // This comes after both Reshape calls, as the planes point into the blob's memory for this
    // number of candidates.
    WrapInputLayer(planes, input, height, width);
    cv::Mat face;
    for (size_t i = 0; i < usable.size(); ++i) {
        const cv::Mat square = CutSquare(image, boxes[usable[i]].bbox, inside[usable[i]].bbox);
        cv::resize(square, face, {width, height}, 0, 0, cv::INTER_LINEAR);
        face.convertTo(face, CV_32FC3);
        cv::subtract(face, cv::Scalar(127.5, 0, 0),
                     face); // the first channel only: so the networks learned
        face *= 0.0078125;
        // The planes already have the size and type of the result, so split writes right into the
        // network's input.
        cv::split(face, &planes[3 * i]);
    }
    const std::vector<Blob<float> *> &answers = net.ForwardExtract();
    if (net.failed() || answers[0]->count() != 4 * input->num() ||
        answers[1]->count() != 2 * input->num())
        throw std::runtime_error("a network failed");

    const float *const corrections = answers[0]->cpu_data();
    const float *const probabilities = answers[1]->cpu_data();
    for (size_t i = 0; i < usable.size(); ++i) {
        if (!(probabilities[2 * i + 1] > threshold))
            continue;
        FaceInfo accepted;
        // Corrections are in parts of the square the network saw, so the square goes on, not its
        // part within the picture.
        accepted.bbox = boxes[usable[i]].bbox;
        accepted.bbox.score = probabilities[2 * i + 1];
        std::copy_n(corrections + 4 * i, 4, accepted.regression);
        out.push_back(accepted);
    }
}
