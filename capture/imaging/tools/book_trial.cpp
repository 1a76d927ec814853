// Flattens simulated photographs of open books and counts, kind by kind, how many come out as their
// two pages, how many photographs are kept and how many books lose a page.

#include "capture/imaging/books/dewarp_image.h"
#include "testkit/pages/in_threads.h"
#include "testkit/pages/spreads.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>

namespace
{

constexpr double alike = 0.4;

struct Count
{
    int both = 0, kept = 0, lost = 0;
    double band = 0; // gray levels that the paper is darker at the spine, the mean over all pages
};

// How much darker the paper at the spine is than elsewhere on the page.
double BandAtSpine(const cv::Mat &page, bool isLeft)
{
    cv::Mat gray, columns;
    cv::cvtColor(page, gray, cv::COLOR_BGR2GRAY);
    cv::morphologyEx(gray, gray, cv::MORPH_CLOSE,
                     cv::Mat::ones(1, 15, CV_8U)); // a frame is no band
    cv::sort(gray.rowRange(gray.rows / 8, gray.rows * 7 / 8), columns,
             cv::SORT_EVERY_COLUMN | cv::SORT_ASCENDING);
    const cv::Mat paper = columns.row(columns.rows * 9 / 10);
    const int width = page.cols / 25, shadowless = page.cols / 3;
    const cv::Range spine = isLeft ? cv::Range(page.cols - width, page.cols) : cv::Range(0, width);
    return cv::mean(paper.colRange(shadowless, 2 * shadowless))[0] -
           cv::mean(paper.colRange(spine))[0];
}

void Save(const std::string &folder, const std::string &name, const testkit::Spread &spread,
          const std::vector<cv::Mat> &pages)
{
    cv::Mat small;
    cv::resize(spread.picture, small, {800, 600}, 0, 0, cv::INTER_AREA);
    for (const cv::Mat &page : pages) {
        cv::Mat result;
        const int width = std::max(1, page.cols * 600 / page.rows);
        cv::resize(page, result, {width, 600}, 0, 0, cv::INTER_AREA);
        cv::copyMakeBorder(result, result, 0, 0, 8, 0, cv::BORDER_CONSTANT, {0, 0, 255});
        cv::hconcat(small, result, small);
    }
    cv::imwrite(folder + "/" + name + ".jpg", small);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 4) {
        fprintf(stderr, "usage: book-trial KIND|all FIRST-SEED COUNT [FOLDER OF PHOTOGRAPHS TO "
                        "PRINT] [FOLDER FOR WRONG ONES]\n");
        return 2;
    }
    const testkit::PhotoBox photos(argc > 4 ? argv[4] : "");
    const unsigned first = static_cast<unsigned>(atoi(argv[2]));
    const unsigned spreads = static_cast<unsigned>(atoi(argv[3]));
    cv::setNumThreads(1);
    for (const std::string &kind : testkit::SpreadKinds()) {
        if (kind != argv[1] && std::string("all") != argv[1])
            continue;
        Count count;
        std::mutex mutex;
        testkit::InThreads(spreads, [&](unsigned at) {
            const unsigned seed = first + at;
            const testkit::Spread spread = testkit::MakeSpread(kind, seed, photos);
            std::vector<cv::Mat> pages;
            const bool kept =
                !pagecam::CDewarpImage().DewarpImage(spread.picture, pages, 20, true, false);
            const bool both = pages.size() == 2 &&
                              testkit::Likeness(pages[0], spread.left) > alike &&
                              testkit::Likeness(pages[1], spread.right) > alike;
            const std::lock_guard<std::mutex> lock(mutex);
            count.kept += kept;
            count.both += both;
            count.lost += !kept && !both;
            if (both)
                count.band += BandAtSpine(pages[0], true) + BandAtSpine(pages[1], false);
            else if (argc > 5)
                Save(argv[5], kind + "-" + std::to_string(seed), spread, pages);
        });
        printf("%-6s both pages: %d, photograph kept: %d, a page lost: %d; spine darker by %.1f\n",
               kind.c_str(), count.both, count.kept, count.lost,
               count.band / std::max(1, 2 * count.both));
    }
    return 0;
}
