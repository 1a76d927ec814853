#pragma once

#include <QImage>
#include <QString>

// Marks, seals and mosaics. CQImagePro and CQImageProEx both offer them.
class PictureDrawing
{
public:
    // Positions: 1 top left, 2 top right, 3 bottom left, 4 bottom right, else the centre. The mark
    // takes the given share of the picture's area, or keeps its size when that is 0.
    static QImage AddWaterMark(QImage picture, QImage mark, int position, float areaRatio);

    // Seals of text; the second text runs along the border. The colour is 0xRRGGBB.
    static QImage MakeEllipseSeal(QString text, QString second, int fontSize, int color, int alpha);
    static QImage MakeRectangleSeal(QString text, QString second, int fontSize, int color,
                                    int alpha);
    static QImage MakeCircleSeal(QString text, QString second, int fontSize, int color, int alpha);
    static QImage MakeBorderlessSeal(QString text, QString second, int fontSize, int color,
                                     int alpha);
    // Kinds: 0 ellipse, 1 circle, 2 rectangle, else without border.
    static QImage MakeWaterMark(int kind, QString text, QString second, int fontSize, int color,
                                int alpha);

    static QImage ToMosaicImage(QImage picture, int blockSize);
    static QImage GenerateBarcode(QString text, int width, int height); // not provided: null
};
