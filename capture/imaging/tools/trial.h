#pragma once

#include "testkit/pages/photo_box.h"

#include <opencv2/core.hpp>

#include <functional>
#include <string>
#include <vector>

// How one picture came out.
struct Outcome
{
    int right = 0, all = 1; // of what has to come out
    double error = 0;       // each trial says of what
    double milliseconds = 0;
    cv::Mat drawing; // what to look at when it is wrong
};

// Called on several threads.
using Attempt =
    std::function<Outcome(const std::string &kind, unsigned seed, const testkit::PhotoBox &photos)>;

// The main function of every trial: makes the pictures that its arguments ask for and prints a line
// of the score (see score.txt) for each kind.
int RunTrial(int argc, char **argv, const std::vector<std::string> &kinds, const Attempt &attempt);

// Time that the calling thread has worked since this was made.
class Stopwatch
{
public:
    Stopwatch();
    double Milliseconds() const;

private:
    double m_start;
};
