#pragma once

#include "capture/imaging/page_type.h"

#include <QJsonObject>
#include <opencv2/core.hpp>
#include <rapidjson/document.h>
#include <vector>

// Colour modes, card orientation, and processing driven by a rule of its own. Pictures have 8-bit
// samples. Keeps no state; any thread may call it.
class CMatPro
{
public:
    // 0 colour (shares the pixels), 1 gray, 2 black and white.
    static bool MakeColorMode(cv::Mat source, cv::Mat &destination, int mode);
    // True when the picture is an identity card; the destination then shows it upright.
    static bool CorrectIDCardDirection(cv::Mat source, cv::Mat &destination);
    static bool EnhanceRChannel(cv::Mat &picture); // brightens reddish pixels, in place
    static cv::RotatedRect MakeFixedSize(cv::RotatedRect rect, float ratio); // only ever grows
    static int CorrectIntValue(int value, int minimum, int maximum, int fallback);

    // Cuts and cleans the picture after the rule; several results for several pages or faces.
    static std::vector<cv::Mat> ProcessImage(rapidjson::Value &rule, cv::Mat &picture);
    static bool MakeCustomCut(cv::Mat &source, rapidjson::Value &region, cv::Mat &result);
    static bool ReduceShadow(cv::Mat source, cv::Mat &result, int colorMode, EPageType pageType);
    static bool QJson2RapidJson(QJsonObject &object, rapidjson::Document &document);
};
