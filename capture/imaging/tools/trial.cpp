#include "capture/imaging/tools/trial.h"

#include "testkit/pages/in_threads.h"

#include <opencv2/imgcodecs.hpp>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>

namespace
{

double WorkedMilliseconds()
{
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

void PrintLine(const std::string &trial, const std::string &kind, const std::string &seeds,
               const std::vector<Outcome> &outcomes)
{
    int right = 0, all = 0;
    double error = 0;
    std::vector<double> times;
    for (const Outcome &outcome : outcomes) {
        right += outcome.right;
        all += outcome.all;
        error += outcome.error;
        times.push_back(outcome.milliseconds);
    }
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    printf("%-7s %-16s %-9s %3d/%-3d %6.1f %6.0f\n", trial.c_str(), kind.c_str(), seeds.c_str(),
           right, all, error / static_cast<double>(outcomes.size()), times[times.size() / 2]);
    fflush(stdout);
}

} // namespace

int RunTrial(int argc, char **argv, const std::vector<std::string> &kinds, const Attempt &attempt)
{
    const std::string program = std::filesystem::path(argv[0]).filename();
    unsigned first = 0, last = 0;
    if (argc < 3 || sscanf(argv[2], "%u-%u", &first, &last) != 2 || last < first) {
        fprintf(stderr,
                "usage: %s KIND|all FIRST-LAST [FOLDER FOR WRONG ONES] [FOLDER OF PHOTOGRAPHS TO "
                "PRINT]\nFIRST and LAST are seeds, as in 1-50; kinds:",
                program.c_str());
        for (const std::string &kind : kinds)
            fprintf(stderr, " %s", kind.c_str());
        fprintf(stderr, "\n");
        return 2;
    }
    const std::string wanted = argv[1], folder = argc > 3 ? argv[3] : "";
    if (!folder.empty())
        std::filesystem::create_directories(folder);
    const testkit::PhotoBox photos(argc > 4 ? argv[4] : "");
    cv::setNumThreads(1);
    bool isKnown = false;
    for (const std::string &kind : kinds) {
        if (kind != wanted && wanted != "all")
            continue;
        isKnown = true;
        std::vector<Outcome> outcomes(last - first + 1);
        testkit::InThreads(last - first + 1, [&](unsigned at) {
            const unsigned seed = first + at;
            cv::setRNGSeed(static_cast<int>(seed)); // whichever thread comes to it
            Outcome &outcome = outcomes[at] = attempt(kind, seed, photos);
            if (outcome.right < outcome.all && !folder.empty())
                cv::imwrite(folder + "/" + kind + "-" + std::to_string(seed) + ".jpg",
                            outcome.drawing);
            outcome.drawing.release();
        });
        PrintLine(program.substr(0, program.find('-')), kind, argv[2], outcomes);
    }
    if (!isKnown)
        fprintf(stderr, "%s knows no kind %s\n", program.c_str(), wanted.c_str());
    return isKnown ? 0 : 2;
}

Stopwatch::Stopwatch() : m_start(WorkedMilliseconds()) {}

double Stopwatch::Milliseconds() const
{
    return WorkedMilliseconds() - m_start;
}
