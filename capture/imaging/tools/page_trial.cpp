// Cuts pages out of simulated photographs. Right is what holds every sheet whole and hardly
// anything else, cut upright and in perspective alike; the error is the part of the sheets that is
// missing or too much, in percent. Wrong ones are drawn with what lies there in green, and what was
// found in red and, in perspective, blue.

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/pages/page_search.h"
#include "capture/imaging/tools/trial.h"
#include "testkit/pages/scenes.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace
{

using Outline = std::vector<cv::Point2f>;

struct Verdict
{
    bool isRight = false;
    double error = 0;
};

double Covered(const Outline &sheet, const Outline &seen)
{
    return CommonArea(seen, sheet) / cv::contourArea(sheet);
}

// At least 92 % of each sheet, and at most a tenth of other things; the gaps between sheets that
// overlap are no fault of the cut.
Verdict Judge(const Outline &corners, const testkit::Scene &scene)
{
    const Outline frame = FrameOf(scene.picture.size());
    if (scene.sheets.empty())
        return {corners.empty(), corners.empty() ? 0 : 100.0};
    const Outline seen = CommonPart(corners.empty() ? frame : corners, frame);
    std::vector<Outline> sheets = scene.sheets;
    bool isWhole = true;
    for (const Outline &thing : scene.beside) {
        const double covered = Covered(thing, seen);
        isWhole = isWhole && (covered < 0.08 || covered >= 0.92);
        if (covered >= 0.92)
            sheets.push_back(thing);
    }
    double covered = 1;
    Outline all, box(4);
    for (const Outline &sheet : sheets) {
        covered = std::min(covered, Covered(sheet, seen));
        all.insert(all.end(), sheet.begin(), sheet.end());
    }
    if (sheets.size() > 1)
        cv::minAreaRect(all).points(box.data());
    else
        box = all;
    const double others = (cv::contourArea(seen) - CommonArea(seen, box)) / cv::contourArea(box);
    const bool mayBeKept = corners.empty() && scene.fillsFrame;
    return {isWhole && covered >= 0.92 && (others <= 0.1 || mayBeKept),
            std::min(100.0, 100 * (1 - covered + others))};
}

// The corners are the middles of pixels, and those come out whole.
Outline WithRim(Outline corners)
{
    const cv::Scalar centre = cv::mean(corners);
    for (cv::Point2f &corner : corners) {
        corner.x += corner.x < centre[0] ? -0.5f : 0.5f;
        corner.y += corner.y < centre[1] ? -0.5f : 0.5f;
    }
    return corners;
}

void DrawOutline(cv::Mat &picture, const Outline &outline, const cv::Scalar &colour)
{
    const std::vector<cv::Point> points(outline.begin(), outline.end());
    cv::polylines(picture, points, true, colour, 12, cv::LINE_AA);
}

Outcome Try(const std::string &kind, unsigned seed, const testkit::PhotoBox &photos)
{
    const testkit::Scene scene = testkit::MakeScene(kind, seed, photos);
    const Stopwatch watch;
    Outline upright, perspective;
    if (const std::optional<FoundPage> page = PageSearch::Find(scene.picture)) {
        upright.resize(4);
        page->box.points(upright.data());
        perspective = WithRim(page->corners);
    }
    Outcome outcome;
    outcome.milliseconds = watch.Milliseconds();
    const Verdict verdict = Judge(perspective, scene);
    outcome.right = verdict.isRight && Judge(upright, scene).isRight;
    outcome.error = verdict.error;

    outcome.drawing = scene.picture;
    for (const std::vector<Outline> &things : {scene.sheets, scene.beside})
        for (const Outline &thing : things)
            DrawOutline(outcome.drawing, thing, {0, 220, 0});
    DrawOutline(outcome.drawing, perspective, {255, 80, 0});
    DrawOutline(outcome.drawing, upright, {0, 0, 255});
    cv::resize(outcome.drawing, outcome.drawing, {}, 0.25, 0.25, cv::INTER_AREA);
    return outcome;
}

} // namespace

int main(int argc, char **argv)
{
    return RunTrial(argc, argv, testkit::SceneKinds(), Try);
}
