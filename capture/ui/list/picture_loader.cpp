#include "capture/ui/list/picture_loader.h"

#include "capture/ui/list/large_png.h"

#include <QCoreApplication>
#include <QImageReader>
#include <QRunnable>

namespace
{

class Task : public QRunnable
{
public:
    explicit Task(std::function<void()> work) : m_work(std::move(work)) {}
    void run() override { m_work(); }

private:
    std::function<void()> m_work;
};

// Ends with the application object, through which the pictures are handed over.
QThreadPool &Pool()
{
    static QPointer<QThreadPool> pool;
    if (!pool) {
        pool = new QThreadPool(qApp);
        pool->setMaxThreadCount(qBound(1, QThread::idealThreadCount() / 2, 4));
    }
    return *pool;
}

} // namespace

void PictureLoader::Load(const QString &path, Fit fit, QObject *receiver, Done done)
{
    const QPointer<QObject> guard(receiver);
    Pool().start(new Task([=] {
        const QImage picture = Read(path, fit);
        QMetaObject::invokeMethod(
            qApp,
            [=] {
                if (guard)
                    done(picture);
            },
            Qt::QueuedConnection);
    }));
}

QImage PictureLoader::Read(const QString &path, const Fit &fit)
{
    QImageReader reader(path);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true); // upright, as other programs show it
    const bool isTurned = reader.transformation() & QImageIOHandler::TransformationRotate90;
    QSize size = reader.size();
    if (size.isValid()) {
        constexpr qint64 kLarge = 64'000'000; // pixels
        const bool isLargePng =
            reader.format() == "png" && qint64(size.width()) * size.height() > kLarge;
        size = fit(isTurned ? size.transposed() : size);
        if (isLargePng)
            return ReadLargePng(path, size);
        reader.setScaledSize(isTurned ? size.transposed() : size);
        return reader.read();
    }
    const QImage picture = reader.read(); // some formats know their size only afterwards
    return picture.isNull() ? picture
                            : picture.scaled(fit(picture.size()), Qt::IgnoreAspectRatio,
                                             Qt::SmoothTransformation);
}
