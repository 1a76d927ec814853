#pragma once

#include "face/detect/testpictures/turned_head.h"

#include <string>
#include <vector>

// Portraits in files and folders, as far as a face is found in them; leaning heads too.
std::vector<Portrait> FindPortraits(const std::vector<std::string> &paths);

// The first hundred pictures of 25 x 25 numbers, each a face, in a file of the numpy library.
std::vector<Portrait> ReadBareFaces(const std::string &path);

// All pictures in files and folders, in the order of their names, gray and at most this wide.
std::vector<cv::Mat> ReadPictures(const std::vector<std::string> &paths, int maxWidth);
