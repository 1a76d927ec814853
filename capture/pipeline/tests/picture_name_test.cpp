#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"

#include <QFileInfo>
#include <gmock/gmock.h>

namespace
{

QString Name(int rule, const QString &custom = QString(), const QString &prefix = QString())
{
    const QJsonObject rules{{"FileNameRule", rule},
                            {"CustomFileName", custom},
                            {"FileNamePrefix", prefix},
                            {"SavePath", "/a/"}};
    return QFileInfo(CSingleImageProThread::GetPicFileName(rules)).completeBaseName();
}

} // namespace

TEST(PictureName, CountsRepeatedCustomNames)
{
    Name(0); // any other rule begins the count anew
    for (const char *expected : {"Scan", "Scan-001", "Scan-002"})
        EXPECT_EQ(Name(2, "Scan"), expected);
    EXPECT_EQ(Name(2, "Other"), "Other");
    EXPECT_EQ(Name(2, "Scan"), "Scan");
    Name(1);
    EXPECT_EQ(Name(2, "Scan"), "Scan");
}

TEST(PictureName, NumbersAndTimeStamps)
{
    const int number = Name(0, "", "Doc").mid(3).toInt();
    EXPECT_EQ(Name(0, "", "Doc"), QString::asprintf("Doc%03d", number + 1));
    EXPECT_EQ(Name(2), QString::asprintf("Custom-%03d", number + 2));
    EXPECT_EQ(Name(2), QString::asprintf("Custom-%03d", number + 3));

    QStringList stamps; // three within one second, sooner or later
    do {
        Name(0);
        stamps = QStringList{Name(1, "", "T"), Name(1, "", "T"), Name(1, "", "T")};
    } while (!stamps[2].startsWith(stamps[0]));
    EXPECT_TRUE(QRegExp("T\\d{14}").exactMatch(stamps[0]));
    EXPECT_EQ(stamps[1], stamps[0] + "-001");
    EXPECT_EQ(stamps[2], stamps[0] + "-002");
}

TEST(PictureName, HasTheFolderAndTheTypeOfTheRule)
{
    QJsonObject rules{{"FileNameRule", 2}, {"SavePath", "/a//b/"}};
    const char *const suffixes[] = {".jpg", ".bmp", ".tif", ".pdf", ".png", ".ofd"};
    for (int type = 0; type < 6; ++type) {
        rules["FileType"] = type;
        rules["CustomFileName"] = QString("n%1").arg(type);
        EXPECT_EQ(CSingleImageProThread::GetPicFileName(rules),
                  QString("/a/b/n%1%2").arg(QString::number(type), suffixes[type]));
    }
    rules["FileType"] = 999;
    EXPECT_EQ(CSingleImageProThread::GetPicFileName(rules), "");
    EXPECT_EQ(CSingleImageProThread::GetPicFileName({}), "");
}

TEST(PictureName, TellsTheFileType)
{
    const std::pair<const char *, int> cases[] = {
        {"a.JPEG", 0},  {"a.b.png", 2},  {"a.gif", 3}, {"a.tif", 7}, {"a.tiff", -2},
        {"a.PDF", 100}, {"a.Docx", 301}, {"", -2},     {"a", -2},    {"a.png/b", -2},
    };
    for (const auto &[path, type] : cases)
        EXPECT_EQ(CheckFileType(path), type) << path;
}
