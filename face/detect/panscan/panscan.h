#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Finds faces, some turned ones too. Everything that libpanscan offers; several threads may call
// it.
//
// image: 8-bit gray, up to 32767 pixels wide and high. scaleFactor: from one searched size to the
// next, above 1. minNeighbors: hits that a face needs; 0 gives the hits themselves. minSize,
// maxSize: edges of the smallest and the largest face, a maxSize of 0 sets no bound. mode: 0 one
// thread, 1 several. With mode 1, parts (0 to 10) splits the search into bursts with a pause (1 to
// 20 ms) after each, so that other work isn't held up.
//
// 0 when faces were found: the largest comes first. Else -1, and faces stays as it was.
extern "C" {

int FaceDetectFrontal(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                      int minNeighbors, int minSize, int maxSize, int mode, int parts, int pause);

// Also finds about half of the upright heads that are turned to either side.
int FaceDetectMultiview(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                        int minNeighbors, int minSize, int maxSize, int mode, int parts, int pause);

// The same with a view more between frontal and turned: finds about two of three, and takes longer.
int FaceDetectMultiviewReinforce(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                                 int minNeighbors, int minSize, int maxSize, int mode, int parts,
                                 int pause);
}
