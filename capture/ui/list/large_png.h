#pragma once

#include <QImage>
#include <QSize>
#include <QString>

// A PNG file in a smaller size. It is read row by row: a picture of a few hundred kilobytes can
// unfold to gigabytes. Null when it can't be read that way, as interlaced ones can't.
QImage ReadLargePng(const QString &path, QSize size);
