#pragma once

#include "capture/base/rules/press.h"
#include "capture/base/rules/shared_settings.h"

#include <opencv2/core.hpp>
#include <vector>

// What a cut may ask for besides the frame.
struct CutRequest
{
    int flags = 0; // their meaning depends on the way: see CaptureOrder::CutFlags
    CutDetails details;
    std::optional<CutPageRect> rectangle;
};

// How pages come out of the camera's frame. The table of all ways is the one place that knows them:
// a new one is a row there, with its function.
struct WayToCut
{
    int cutType; // as rules store it
    const char *name;
    bool isForPortraits; // also for the portrait camera, not for documents alone
    bool isForBooks;     // not in product lines without books
    // Appends the pages. False when the frame can't be cut that way; it is kept whole then.
    bool (*cut)(const cv::Mat &frame, const CutRequest &request, std::vector<cv::Mat> &pages);

    QString Name() const; // in the interface's language
};

// For one of the cameras of this product line.
std::vector<WayToCut> WaysToCut(bool isDocumentCamera);
const WayToCut *FindWayToCut(int cutType); // null for unknown ones

bool CutFrame(const cv::Mat &frame, int cutType, const CutRequest &request,
              std::vector<cv::Mat> &pages);
