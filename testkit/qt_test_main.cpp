// Runs a room's tests with an application object, so that they can use widgets, pictures and
// queued signals.

#include <QApplication>
#include <gmock/gmock.h>

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
