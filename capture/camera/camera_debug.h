#pragma once

#include <QDebug>
#include <QString>

// A line for whoever looks into a problem, with the function that wrote it.
#define CAMERA_DEBUG(...)                                                                          \
    qDebug("%s (%d): %s", __func__, __LINE__, qPrintable(QString::asprintf(__VA_ARGS__)))
