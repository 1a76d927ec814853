#pragma once

#include <opencv2/core.hpp>

#include <string>
#include <vector>

// Barcodes as clean black-and-white pictures with their quiet zones.

// EAN-13 of 12 or 13 digits.
cv::Mat DrawEan13(const std::string &digits, int pixelsPerBar, int height);

// "Code128", "Code39", "ITF", "Codabar" or "EAN-8".
cv::Mat DrawLinearCode(const std::string &symbology, const std::string &text, int pixelsPerBar,
                       int height);

// Bars given as hexadecimal digits, four to each; a set bit is black.
cv::Mat DrawBars(const std::string &digits, int pixelsPerBar, int height);

// A QR code that holds exactly these bytes, without naming a character set.
cv::Mat DrawQrCode(const std::string &bytes, int pixelsPerModule);

// Several that hold a text together, about forty bytes each.
std::vector<cv::Mat> DrawQrCodes(const std::string &bytes, int pixelsPerModule);
