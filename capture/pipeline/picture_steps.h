#pragma once

#include "capture/imaging/basics/page_type.h"

#include <QPixmap>
#include <opencv2/core.hpp>

// What happens to a picture between the cut and the file. Plain functions: any thread may call
// them. Each leaves the source alone, and gives false and no result when there is nothing to do or
// it can't be done.

bool ReduceShadow(const cv::Mat &picture, cv::Mat &result, int colorMode, EPageType pageType);
bool TurnPicture(const cv::Mat &picture, cv::Mat &result, int angle); // clockwise quarter turns
bool ResizePicture(const cv::Mat &picture, cv::Mat &result, float factor);

// The preview and other captures look at the same frame: whoever draws takes a copy first.
void MakeOwn(cv::Mat &picture);

// Thumbnails, in proportion inside the given size.
bool MakeThumbnail(const cv::Mat &picture, QPixmap &result, QSize size);
bool MakeThumbnail(const QString &path, QPixmap &result, QSize size);
QPixmap SymbolTile(const QString &name, QSize size); // a picture of the skin
QPixmap BadPictureTile(QSize size);                  // stands for a picture that failed

// As MatToImage and ImageToMat, with a line in the log when they can't.
bool ToImage(const cv::Mat &matrix, QImage &picture);
bool ToMat(const QImage &picture, cv::Mat &matrix);
bool ToPixmap(const cv::Mat &matrix, QPixmap &pixmap);
