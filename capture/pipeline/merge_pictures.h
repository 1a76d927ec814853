#pragma once

#include "capture/pipeline/file_formats.h"

#include <QSize>

// Two pictures into one: above each other, side by side, or both sides of a card on an A4 page.

struct PairLayout
{
    int kind; // MERGE_TOP_BOTTOM or MERGE_LEFT_RIGHT
    int margin;
    bool asA4; // if they are the sides of a card
};

// False, and no file, when there are not two sources that can be read.
bool MergeTwoPictures(const QStringList &sources, const QString &output, const PairLayout &layout,
                      const WriteOptions &options);

bool PutAbove(const cv::Mat &top, const cv::Mat &bottom, cv::Mat &result, int margin);
bool PutBeside(const cv::Mat &left, const cv::Mat &right, cv::Mat &result, int margin);
bool PutOnA4(const cv::Mat &merged, cv::Mat &page, int margin);

bool HasCardShape(QSize size);
bool AreOfLikeSize(QSize first, QSize second);
