#include "capture/ui/screen_room.h"

#include <QScreen>
#include <algorithm>
#include <cmath>
#include <vector>

static const char kScale[] = "QT_SCALE_FACTOR";

double ScaleThatFits(QSize room, double density)
{
    if (density <= 1) // the toolkit draws nothing smaller than pixel by pixel
        return 1;
    const double scale = std::min(double(room.width()) / kSmallestWindow.width(),
                                  double(room.height()) / kSmallestWindow.height());
    // In whole hundredths, so that a rounded window is no pixel too large.
    return std::clamp(std::floor(scale * 100) / 100, 1 / density, 1.0);
}

static double ScaleThatFits()
{
    const QScreen *screen = QGuiApplication::primaryScreen();
    return screen ? ScaleThatFits(screen->availableGeometry().size(), screen->devicePixelRatio())
                  : 1;
}

std::unique_ptr<QApplication> MakeApplication(int &argc, char **argv)
{
    // The toolkit takes its own arguments out of the list.
    const std::vector<char *> arguments(argv, argv + argc);
    auto application = std::make_unique<QApplication>(argc, argv);
    const double scale = ScaleThatFits();
    if (scale == 1)
        return application;

    // It reads the scale only while it starts. Programs that we start have a scale of their own.
    application.reset();
    const QByteArray wanted = qgetenv(kScale);
    const double wantedScale = wanted.isEmpty() ? 1 : wanted.toDouble();
    qputenv(kScale, QByteArray::number(wantedScale * scale));
    argc = static_cast<int>(arguments.size());
    std::copy(arguments.begin(), arguments.end(), argv);
    application = std::make_unique<QApplication>(argc, argv);
    if (wanted.isEmpty())
        qunsetenv(kScale);
    else
        qputenv(kScale, wanted);
    return application;
}
