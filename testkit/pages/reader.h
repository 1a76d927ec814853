#pragma once

#include "testkit/pages/typesetter.h"

#include <opencv2/core.hpp>

#include <string>
#include <vector>

namespace testkit
{

// What the text recognition program tesseract reads; empty when it isn't installed.
std::string ReadText(const cv::Mat &picture, Language language);

// How many characters are wrong, missing or too many, as a share of the true ones; spaces and line
// breaks don't count.
double CharacterErrors(const std::vector<std::string> &truth, const std::string &read);

} // namespace testkit
