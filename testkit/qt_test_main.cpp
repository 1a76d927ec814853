// Runs a room's tests with an application object, so that they can use widgets, pictures and
// queued signals.

#include <QApplication>
#include <gmock/gmock.h>

int main(int argc, char **argv)
{
    // Listing the tests, as the build does, needs no display either.
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") &&
        qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
