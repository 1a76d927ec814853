#pragma once

#include <opencv2/core.hpp>

#include <string>
#include <vector>

enum class CodeKinds
{
    All,
    QrOnly,
    AllButQr
};

struct ScannedCode
{
    std::string name;
    std::string text; // the bytes that stand in the code
    std::vector<cv::Point> outline;
};

// Reads the codes of a one-channel picture with ZBar. False when ZBar is not available.
bool ScanWithZBar(const cv::Mat &gray, CodeKinds kinds, std::vector<ScannedCode> &codes);

// As the pairs of name and text that a caller's list takes.
void Append(std::vector<std::string> &codes, const std::vector<ScannedCode> &found);
