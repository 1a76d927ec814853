#pragma once

#include <QColor>
#include <QFont>
#include <QImage>
#include <QRect>
#include <QString>
#include <opencv2/core.hpp>
#include <rapidjson/document.h>

// A text watermark as a JSON object describes it, all values as texts. Positions: 0 top left, 1 top
// right, 2 bottom left, 3 bottom right, 4 centre.
class CWaterMarkInfo
{
public:
    void GetWaterMarkInfo(const rapidjson::Value &description);
    void AddWaterMark(cv::Mat &picture); // replaces it by a marked copy

    static QRect GetRectByPos(int width, int height, QFont font, QString text, int position);
    static bool Mat2QImage(cv::Mat &picture, QImage &image);
    static bool QImage2Mat(QImage &image, cv::Mat &picture);
    static int CorrectIntValue(int value, int minimum, int maximum, int fallback);

    bool m_bValid = false; // nothing is painted before a description was read
    int m_iPos = 4;
    QString m_strContent; // empty: the date and time
    int m_iTransparency = 128;
    int m_iFontSize = 32; // points
    QString m_strFont = "Microsoft YaHei";
    QColor m_color = QColor(0, 0, 255, 128);
    int m_iAngle = 0; // counter-clockwise
};
