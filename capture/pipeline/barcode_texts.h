#pragma once

#include <QString>
#include <QStringList>
#include <opencv2/core.hpp>
#include <string>

// The texts of all bar and QR codes in the picture, in the order in which they were found.
QStringList ReadBarcodeTexts(cv::Mat picture, bool blackAndWhite);

// Codes carry UTF-8, or else GB18030.
QString DecodeBarcodeText(const std::string &bytes);
