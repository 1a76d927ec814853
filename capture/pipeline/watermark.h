#pragma once

#include <QColor>
#include <QFont>
#include <QString>
#include <opencv2/core.hpp>

struct WatermarkText
{
    QString text; // may have several lines
    QFont font;
    QColor color;
    int position;        // 0 top left, 1 top right, 2 centre, 3 bottom left, 4 bottom right
    int angle;           // degrees, clockwise
    bool asDots = false; // for files that know black and white only
};

// Stamps the text onto the picture, in place.
void DrawWatermark(cv::Mat &picture, WatermarkText mark);
