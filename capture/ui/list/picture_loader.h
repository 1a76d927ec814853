#pragma once

#include <QImage>
#include <QPointer>
#include <QSize>
#include <QString>
#include <QThreadPool>
#include <functional>

// Reads pictures for the screen, beside the interface's thread and only as large as they are shown:
// a JPEG file is then decoded several times faster than in full.
class PictureLoader
{
public:
    using Fit = std::function<QSize(QSize)>;  // the shown size for the file's own one
    using Done = std::function<void(QImage)>; // gets a null picture when it can't be read

    // `done` runs on the interface's thread, unless the receiver has gone by then.
    static void Load(const QString &path, Fit fit, QObject *receiver, Done done);

    static QImage Read(const QString &path, const Fit &fit); // at once, on the calling thread
};
