// Cuts the pages out of a folder of simulated photographs (see photograph-scenes) and counts, kind
// by kind, how many come out rightly. With a picture's name: draws those that don't, with what lies
// there in green and what was found in red.

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/pages/page_search.h"
#include "testkit/pages/in_threads.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

namespace
{

using Outline = std::vector<cv::Point2f>;

struct Truth
{
    std::vector<Outline> sheets;
    bool fillsFrame = false;
};

struct Answer
{
    Outline corners; // none: the whole photograph is saved
    bool isRight = false;
    double covered = 0; // of the sheets, the least
    double others = 0;  // relative to the sheets

    bool IsExact() const { return isRight && covered > 0.99 && others < 0.01; }
    const char *Fault() const
    {
        return isRight ? "" : corners.empty() ? "kept whole" : others > 0.1 ? "too much" : "lost";
    }
};

struct Trial
{
    std::string file;
    cv::Mat small; // for drawing
    Truth truth;
    Answer plain, perspective;
};

Truth ReadTruth(const std::string &picture)
{
    Truth truth;
    std::ifstream file(picture.substr(0, picture.rfind('.')) + ".txt");
    for (std::string line; std::getline(file, line);) {
        if (line == "fills-frame") {
            truth.fillsFrame = true;
            continue;
        }
        std::istringstream numbers(line);
        Outline sheet;
        for (cv::Point2f corner; numbers >> corner.x >> corner.y;)
            sheet.push_back(corner);
        truth.sheets.push_back(sheet);
    }
    return truth;
}

// At least 92 % of each sheet, and at most a tenth of other things; the gaps between sheets that
// overlap are no fault of the cut.
Answer Judge(const Outline &corners, const Truth &truth, cv::Size frame)
{
    Answer answer{corners, false, 1, 0};
    if (corners.empty()) { // also right where hardly any desk is in view
        answer.isRight = truth.sheets.empty() || Judge(FrameOf(frame), truth, frame).isRight;
        return answer;
    }
    if (truth.sheets.empty()) {
        answer.covered = truth.fillsFrame ? CommonArea(corners, FrameOf(frame)) / frame.area() : 0;
        return answer;
    }
    const Outline seen = CommonPart(corners, FrameOf(frame));
    Outline all, box(4);
    for (const Outline &sheet : truth.sheets) {
        answer.covered = std::min(answer.covered, CommonArea(seen, sheet) / cv::contourArea(sheet));
        all.insert(all.end(), sheet.begin(), sheet.end());
    }
    if (truth.sheets.size() > 1)
        cv::minAreaRect(all).points(box.data());
    else
        box = all;
    const double wanted = cv::contourArea(box);
    answer.others = (CommonArea(corners, FrameOf(frame)) - CommonArea(seen, box)) / wanted;
    answer.isRight = answer.covered >= 0.92 && answer.others <= 0.1;
    return answer;
}

Trial Try(const std::string &file)
{
    const cv::Mat picture = cv::imread(file, cv::IMREAD_COLOR);
    Trial trial{file, {}, ReadTruth(file), {}, {}};
    cv::resize(picture, trial.small, {}, 0.125, 0.125, cv::INTER_AREA);
    Outline plain, perspective;
    if (const std::optional<FoundPage> page = PageSearch::Find(picture)) {
        plain.resize(4);
        page->box.points(plain.data());
        perspective = page->corners;
    }
    trial.plain = Judge(plain, trial.truth, picture.size());
    trial.perspective = Judge(perspective, trial.truth, picture.size());
    return trial;
}

std::vector<Trial> TryAll(const std::vector<std::string> &files)
{
    std::vector<Trial> trials(files.size());
    testkit::InThreads(static_cast<unsigned>(files.size()),
                       [&](unsigned at) { trials[at] = Try(files[at]); });
    return trials;
}

void DrawOutline(cv::Mat &picture, const Outline &outline, const cv::Scalar &colour)
{
    std::vector<cv::Point> points;
    for (const cv::Point2f &corner : outline)
        points.emplace_back(cvRound(corner.x / 8), cvRound(corner.y / 8));
    cv::polylines(picture, points, true, colour, 2, cv::LINE_AA);
}

// At most sixty, eight in a row.
void DrawWrongOnes(const std::vector<Trial> &trials, const std::string &file)
{
    const cv::Size tile(410, 330);
    std::vector<cv::Mat> tiles;
    for (const Trial &trial : trials) {
        if ((trial.plain.isRight && trial.perspective.isRight) || tiles.size() == 60)
            continue;
        cv::Mat picture = trial.small;
        for (const Outline &sheet : trial.truth.sheets)
            DrawOutline(picture, sheet, {0, 220, 0});
        DrawOutline(picture, trial.perspective.corners, {255, 80, 0});
        DrawOutline(picture, trial.plain.corners, {0, 0, 255});
        cv::putText(picture, trial.file.substr(trial.file.rfind('/') + 1), {4, 14},
                    cv::FONT_HERSHEY_SIMPLEX, 0.5, {0, 255, 255});
        tiles.emplace_back(tile, CV_8UC3, cv::Scalar::all(0));
        picture.copyTo(tiles.back()(cv::Rect({}, picture.size())));
    }
    if (tiles.empty())
        return;
    const int columns = std::min(8, static_cast<int>(tiles.size()));
    const int rows = (static_cast<int>(tiles.size()) + columns - 1) / columns;
    cv::Mat sheet = cv::Mat::zeros(rows * tile.height, columns * tile.width, CV_8UC3);
    for (int i = 0; i < static_cast<int>(tiles.size()); i++)
        tiles[i].copyTo(
            sheet(cv::Rect({i % columns * tile.width, i / columns * tile.height}, tile)));
    cv::imwrite(file, sheet);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 2) {
        fprintf(stderr, "usage: page-trial FOLDER [PICTURE OF WRONG ONES] [KIND]\n");
        return 2;
    }
    std::vector<std::string> files;
    cv::glob(std::string(argv[1]) + "/" + (argc > 3 ? argv[3] : "") + "*.jpg", files);
    cv::setNumThreads(1);
    const std::vector<Trial> trials = TryAll(files);

    struct Count
    {
        int all = 0, plain = 0, perspective = 0, exact = 0;
    };
    std::map<std::string, int> faults;
    std::map<std::string, Count> counts;
    for (const Trial &trial : trials) {
        const std::string name = trial.file.substr(trial.file.rfind('/') + 1);
        Count &count = counts[name.substr(0, name.rfind('-'))];
        count.all++;
        count.plain += trial.plain.isRight;
        count.perspective += trial.perspective.isRight;
        count.exact += trial.perspective.IsExact();
        if (!trial.plain.isRight || !trial.perspective.isRight)
            printf("%-24s covered %.2f, others %.2f; in perspective %.2f, %.2f: %s\n", name.c_str(),
                   trial.plain.covered, trial.plain.others, trial.perspective.covered,
                   trial.perspective.others, trial.plain.Fault());
        faults[trial.plain.Fault()]++;
    }
    for (const auto &[kind, count] : counts)
        printf("%-14s %4d photographs, right: %4d upright, %4d in perspective, to 1 %%: %4d\n",
               kind.c_str(), count.all, count.plain, count.perspective, count.exact);
    for (const auto &[fault, count] : faults)
        printf("%s: %d\n", fault.empty() ? "right" : fault.c_str(), count);
    if (argc > 2)
        DrawWrongOnes(trials, argv[2]);
    return 0;
}
