#include "capture/ui/list/graphics_module.h"
#include "capture/ui/list/large_picture.h"
#include "capture/ui/list/result_buttons.h"
#include "testkit/temporary_folder.h"

#include <QApplication>
#include <QTest>
#include <gmock/gmock.h>

namespace
{

enum Kind
{
    Barcode,
    Waiting,
    Succeeded,
    Failed
};

QJsonObject Button(Kind kind, int id = 1)
{
    QJsonObject task{{"id", id}, {"type", kind == Barcode ? 0 : 1}};
    if (kind == Succeeded || kind == Failed)
        task["result"] = QJsonObject{{"success", kind == Succeeded}};
    return {{"task", task}};
}

QJsonArray Buttons(const std::vector<Kind> &kinds, int firstId = 1)
{
    QJsonArray buttons;
    for (Kind kind : kinds)
        buttons.append(Button(kind, firstId++));
    return buttons;
}

struct Append
{
    std::vector<Kind> before;
    std::vector<Kind> added;
    std::vector<int> left; // by id: 1, 2, ... for those before, 11, 12, ... for the added ones
};

void PrintTo(const Append &append, std::ostream *out)
{
    *out << append.added.size() << " to " << append.before.size();
}

class ResultButtons : public testing::TestWithParam<Append>
{
};

TEST_P(ResultButtons, KeepTheNewestFour)
{
    ZRectButtonList row(nullptr);
    row.AppendData(Buttons(GetParam().before));
    row.AppendData(Buttons(GetParam().added, 11));
    std::vector<int> ids;
    for (const ZRectButton *button : row.GetButtons())
        ids.push_back(button->GetId());
    EXPECT_EQ(ids, GetParam().left);
}

INSTANTIATE_TEST_SUITE_P(
    , ResultButtons,
    testing::Values(
        Append{{Failed, Barcode, Failed, Succeeded}, {Waiting}, {2, 4, 11}},
        Append{{Barcode, Succeeded, Succeeded, Waiting}, {Waiting}, {2, 3, 4, 11}},
        Append{{Failed, Barcode, Barcode}, {Waiting}, {1, 2, 3, 11}},
        Append{{Barcode}, {Barcode, Barcode, Barcode, Barcode, Barcode}, {1, 11, 12, 13, 14, 15}},
        Append{{}, {Barcode, Barcode, Barcode, Barcode, Barcode}, {11, 12, 13, 14, 15}}));

TEST(TileResults, ATileStaysWhileAnyRequestWaits)
{
    CGraphicsModule tile(QPixmap(10, 10), nullptr, 160, 160, CGraphicsModule::PIC_TYPE_NORMAL);
    tile.SetRectButtonData(Buttons({Succeeded, Waiting}));
    EXPECT_EQ(tile.GetOCRStatus(), 2);
    EXPECT_TRUE(tile.IsOCRWaiting());
    EXPECT_FALSE(tile.DeleteImageFile());

    tile.SetOCRResult({{"id", 2}, {"type", 1}, {"result", QJsonObject{{"ErrorMsg", "no"}}}});
    EXPECT_FALSE(tile.IsOCRWaiting());
    QJsonArray buttons;
    tile.GetRectButtonData(buttons);
    EXPECT_EQ(buttons[1].toObject()["tooltip"].toString(), "OCR failed");
    EXPECT_EQ(tile.GetMaxTaskId(), 2);
}

// The pointer still rests on the tile, whose large picture lies above all windows.
TEST(TileResults, TheLargePictureMakesWayForTheBarcodesText)
{
    TemporaryFolder folder;
    const QString path = QString::fromStdString(folder / "page.png");
    ASSERT_TRUE(QImage(40, 30, QImage::Format_RGB32).save(path));
    CGraphicsModule tile(path, nullptr, 160, 160, CGraphicsModule::PIC_TYPE_NORMAL);
    const QJsonObject task{{"id", 0}, {"type", 0}, {"BarcodeResult", "4006381333931"}};
    tile.SetRectButtonData({QJsonObject{{"task", task}}});
    tile.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&tile));

    const auto showsLargePicture = [&tile] {
        const auto *large = tile.findChild<CLargePicViewWidget *>();
        return large && large->isVisible();
    };
    QEvent enter(QEvent::Enter);
    QApplication::sendEvent(&tile, &enter);
    ASSERT_TRUE(QTest::qWaitFor(showsLargePicture, 60000));
    QTest::mouseClick(tile.findChild<ZRectButton *>(), Qt::LeftButton);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !showsLargePicture(); }, 60000));
}

TEST(TileResults, TheBarcodesTextFollowsItsPicture)
{
    TemporaryFolder folder;
    const auto path = [&folder](const char *name) { return QString::fromStdString(folder / name); };
    for (const char *name : {"000.jpg", "000.txt", "Bill.txt"})
        std::ofstream(folder / name) << name;
    CGraphicsModule tile(QPixmap(10, 10), nullptr, 160, 160, CGraphicsModule::PIC_TYPE_NORMAL);
    tile.SetFileName(path("000.jpg"));
    const QJsonObject task{{"id", 0}, {"type", 0}, {"TargetFile", path("000.txt")}};
    tile.SetRectButtonData({QJsonObject{{"task", task}}});

    ASSERT_TRUE(tile.Rename(path("Bill.jpg")));
    EXPECT_EQ(ReadWhole(folder / "Bill-001.txt"), "000.txt");
    EXPECT_EQ(ReadWhole(folder / "Bill.txt"), "Bill.txt"); // somebody else's
    ASSERT_TRUE(tile.Rename(path("Letter.jpg")));
    EXPECT_EQ(ReadWhole(folder / "Letter.txt"), "000.txt");
    EXPECT_TRUE(tile.DeleteImageFile());
    EXPECT_EQ(folder.Count(), 1u);
}

} // namespace
