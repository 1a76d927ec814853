#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/widgets/file_path_selector.h"
#include "capture/base/ztool.h"

#include <QApplication>
#include <QDialog>
#include <QPushButton>
#include <QTimer>
#include <gtest/gtest.h>

TEST(ImageRootDirTest, AsksWhenThereIsNoHome)
{
    const QByteArray oldHome = qgetenv("HOME"), authority = qgetenv("XAUTHORITY");
    const auto setHome = [](const QByteArray &home) {
        qputenv("HOME", home);
        ZTool::s_strHomePath.clear();
        g_strRootImageDir.clear();
    };
    qunsetenv("XAUTHORITY");
    setHome("/home/alice");
    EXPECT_EQ(GetImageRootDir(), "/home/alice/DocImage");

    setHome("/root");
    bool asked = false;
    QTimer::singleShot(0, [&] {
        auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        ASSERT_NE(dialog, nullptr);
        auto *selector = dialog->findChild<ZFilePathSelector *>();
        QPushButton *ok = nullptr;
        for (QPushButton *button : dialog->findChildren<QPushButton *>())
            if (button->text() == "OK")
                ok = button;
        ASSERT_TRUE(selector && ok);
        dialog->close();
        ok->click(); // without a folder
        EXPECT_TRUE(dialog->isVisible());
        asked = true;
        selector->SetText("/data/pages", false);
        ok->click();
    });
    EXPECT_EQ(GetImageRootDir(), "/data/pages");
    EXPECT_TRUE(asked);
    EXPECT_EQ(GetImageRootDir(), "/data/pages");

    setHome(oldHome);
    if (!authority.isNull())
        qputenv("XAUTHORITY", authority);
}
