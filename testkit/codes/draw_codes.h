#pragma once

#include <opencv2/core.hpp>

#include <string>

// Barcodes as clean black-and-white pictures with their quiet zones.

// EAN-13 of 12 or 13 digits.
cv::Mat DrawEan13(const std::string &digits, int pixelsPerBar, int height);

// A QR code that holds exactly these bytes, without naming a character set.
cv::Mat DrawQrCode(const std::string &bytes, int pixelsPerModule);
