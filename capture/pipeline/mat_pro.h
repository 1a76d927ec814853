#pragma once

#include "capture/imaging/basics/page_type.h"

#include <QByteArray>
#include <QJsonObject>
#include <QString>
#include <QStringList>
#include <functional>
#include <opencv2/core.hpp>
#include <rapidjson/document.h>
#include <vector>

// How a picture is to be stored as JPEG.
struct MatStorageInfo
{
    int iXdpi;
    int iYdpi;
    int iQuality;
    unsigned uMaxFileSize; // bytes; 0: no limit
};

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

    // ---- What follows is for other programs, which link capture/toolkit: it is written there.
    //
    // Cuts and cleans the picture after a rule; several results for several pages or faces.
    // Faces are found by whoever can: the function is handed in. Without it there are none.
    using FindFaces = std::function<std::vector<cv::Rect>(cv::Mat &picture, bool several)>;
    static std::vector<cv::Mat> ProcessImage(rapidjson::Value &rule, cv::Mat &picture,
                                             const FindFaces &findFaces = {});
    static bool MakeCustomCut(cv::Mat &source, rapidjson::Value &region, cv::Mat &result);
    static bool ReduceShadow(cv::Mat source, cv::Mat &result, int colorMode, EPageType pageType);
    static bool QJson2RapidJson(QJsonObject object, rapidjson::Document &document);

    // ---- Pictures from JSON objects with "base64" and "image_type", or "filepath".
    static cv::Mat SourceImageJson2Mat(rapidjson::Value &source);
    // Base64 data goes into a temporary file, which the caller removes.
    static QString SourceImageJson2FilePath(rapidjson::Value &source);
    static QStringList SourceImageJson2FileList(rapidjson::Value &sources); // all or none

    static cv::Mat File2Mat(QString path);
    static bool Mat2File(cv::Mat &picture, QString path);
    static cv::Mat Base64ToMat(QByteArray text);

    // JPEG in memory. Shrinks the picture, in place, until the size limit is kept.
    static QByteArray StorageMat2Jpg(cv::Mat &picture, MatStorageInfo info);
    static std::vector<QByteArray> StorageMat2Jpg(std::vector<cv::Mat> &pictures,
                                                  MatStorageInfo info);
    // The size that a picture should have so that its file shrinks from the current to the wanted
    // number of bytes. False when it needn't shrink.
    static bool CalculateImageFileSize(unsigned width, unsigned height, unsigned currentSize,
                                       unsigned wantedSize, unsigned &newWidth, unsigned &newHeight,
                                       double extraReduction);
};
