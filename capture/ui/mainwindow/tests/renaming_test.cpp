#include "capture/ui/mainwindow/renaming.h"

#include "capture/ui/list/graphics_module.h"
#include "testkit/full_disk.h"
#include "testkit/temporary_folder.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

TEST(Renaming, SaysThatTheDiskIsFull)
{
    const TemporaryFolder folder;
    const QTemporaryDir otherDisk("/dev/shm/v4test-XXXXXX"); // the picture has to be copied there
    const QString path = QString::fromStdString(folder / "page.bmp");
    ASSERT_TRUE(QImage(40, 30, QImage::Format_RGB32).save(path));
    CGraphicsModule tile(path, nullptr, 160, 160, CGraphicsModule::PIC_TYPE_NORMAL);

    const QJsonObject settings{{"name", "${No}"}, {"save_path", otherDisk.path()}};
    QString why;
    {
        const FullDisk full;
        EXPECT_EQ(RenameByPageNumber({&tile}, settings, why), -8);
    }
    EXPECT_TRUE(why.startsWith("The disk is full\n")) << qPrintable(why);
    EXPECT_EQ(tile.GetFileName(), path);
}
