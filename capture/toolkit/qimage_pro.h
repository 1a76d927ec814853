#pragma once

#include "capture/toolkit/picture_drawing.h"

#include <QList>
#include <QPixmap>
#include <QStringList>
#include <opencv2/core.hpp>

// Tools for Qt pictures. Nothing here keeps state; any thread may call it.

// Raw buffers, gray, rotation, and two pictures into one file. Kinds of buffers: 0 ARGB32, 1
// RGB888, 2 gray, 3 one bit a pixel.
class CQImagePro : public PictureDrawing
{
public:
    // The caller releases the buffer with delete[]. One-bit pictures come out inverted.
    static bool QImage2UChar(QImage picture, unsigned char **buffer, int &width, int &height,
                             int &kind, int &bytesPerLine);
    // Kinds 0 to 2 look into the buffer, which must outlive the picture.
    static bool UChar2QImage(unsigned char *buffer, QImage &picture, int width, int height,
                             int kind, int bytesPerLine);
    static QImage Img2Gray(QImage picture);
    static bool Img2Gray(QString source, QString target);
    static QImage RotateImage(QImage picture, int angle); // by quarter turns, clockwise
    static bool RotateImage(QString source, QString target, int angle);

    static bool MergeImageLR(QImage left, QImage right, QString target);
    static bool MergeImageTB(QImage top, QImage bottom, QString target);
    static bool MergeImageLR(QString left, QString right, QString target);
    static bool MergeImageTB(QString top, QString bottom, QString target);
};

struct tagRecognizeResult
{
    QString m_strType;
    QString m_strText;
};

// Exchange with OpenCV, barcodes and documents.
class CQImageProEx : public PictureDrawing
{
public:
    // Always copies. Gray matrices become black-and-white pictures.
    static cv::Mat QImage2Mat(QImage picture);
    static void Mat2QImage(cv::Mat &matrix, QImage &picture);

    static QImage Img2Mono(QImage picture);
    static bool Img2Mono(QString source, QString target);
    static cv::Mat PngFile2Mat(QString path);
    static bool Mat2QPixmap(cv::Mat &matrix, QPixmap &pixmap);
    static bool ScaleImage(cv::Mat &matrix, QPixmap &pixmap, int width, int height);
    static bool SaveImage(cv::Mat &matrix, QString path);
    // Modes: 0 linear codes, 1 QR codes, 2 both. 1 when something was read.
    static int RecognizeBarcode(cv::Mat &matrix, QList<tagRecognizeResult> &results, int mode);

    static bool MakeMultiPageTIF(QList<QImage> pages, QString path); // adds to an existing file
    static bool MakeMultiPageTIF(QStringList pages, QString path);
    static bool MakeMultiPagePDF(QStringList pages, QString path);
    static bool MakeMultiPagePDF(QList<QImage> pages, QString path);
    static void Print2File(QString path, unsigned char *bytes, int count); // as decimal numbers
};
