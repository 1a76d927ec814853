#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/pipeline/picture_conversion.h"
#include "capture/pipeline/tests/task_runner.h"
#include "capture/pipeline/watermark.h"
#include "testkit/temporary_folder.h"

#include <gmock/gmock.h>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace
{

const cv::Scalar kWhite(255, 255, 255), kRed(0, 0, 255), kBlack(0, 0, 0);

cv::Rect Share(const cv::Mat &picture, double left, double top, double right, double bottom)
{
    return {cv::Point(cvRound(left * picture.cols), cvRound(top * picture.rows)),
            cv::Point(cvRound(right * picture.cols), cvRound(bottom * picture.rows))};
}

cv::Mat CardWithEmblem()
{
    cv::Mat card(540, 856, CV_8UC3, kWhite);
    card(Share(card, 0.05, 0.1, 0.25, 0.4)).setTo(kRed);
    return card;
}

// The other side: dashes along the bottom stand for a line of text.
cv::Mat CardWithText()
{
    cv::Mat card(540, 856, CV_8UC3, kWhite);
    for (double x = 0.36; x < 0.88; x += 0.04)
        card(Share(card, x, 0.85, x + 0.02, 0.88)).setTo(kBlack);
    return card;
}

bool Same(const cv::Mat &a, const cv::Mat &b)
{
    return a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) == 0;
}

} // namespace

TEST(CardDirection, TurnsCardsUpright)
{
    for (const cv::Mat &upright : {CardWithEmblem(), CardWithText()}) {
        for (int turn : {-1, int(cv::ROTATE_180), int(cv::ROTATE_90_COUNTERCLOCKWISE),
                         int(cv::ROTATE_90_CLOCKWISE)}) {
            cv::Mat card = upright.clone(), result;
            if (turn >= 0)
                cv::rotate(upright, card, turn);
            const cv::Mat before = card.clone();
            ASSERT_TRUE(CMatPro::CorrectIDCardDirection(card, result)) << turn;
            EXPECT_TRUE(Same(result, upright)) << turn;
            EXPECT_TRUE(Same(card, before)) << turn;
        }
    }
}

TEST(CardDirection, LeavesOtherPicturesAlone)
{
    cv::Mat halfLine = CardWithText();
    halfLine(Share(halfLine, 0, 0, 0.62, 1)).setTo(kWhite);
    cv::Mat gray;
    cv::cvtColor(CardWithEmblem(), gray, cv::COLOR_BGR2GRAY);
    const cv::Mat others[] = {
        cv::Mat(), cv::Mat(500, 500, CV_8UC3, kRed), cv::Mat(540, 856, CV_8UC3, kWhite), halfLine,
        gray,      cv::Mat(2, 3, CV_8UC3, kWhite)};
    for (const cv::Mat &other : others) {
        cv::Mat result;
        EXPECT_FALSE(CMatPro::CorrectIDCardDirection(other, result));
        EXPECT_TRUE(result.empty());
    }
}

TEST(ColorMode, MakesGrayAndBlackAndWhite)
{
    cv::Mat result;
    const cv::Mat red(60, 80, CV_8UC3, kRed);
    ASSERT_TRUE(CMatPro::MakeColorMode(red, result, 0));
    EXPECT_EQ(result.data, red.data);
    ASSERT_TRUE(CMatPro::MakeColorMode(red, result, 1));
    EXPECT_EQ(result.at<uchar>(0, 0), 29);
    for (int mode : {-1, 3})
        EXPECT_FALSE(CMatPro::MakeColorMode(red, result, mode));
    EXPECT_FALSE(CMatPro::MakeColorMode(cv::Mat(60, 80, CV_16UC3, kRed), result, 2));

    cv::Mat page(400, 600, CV_8UC3, cv::Scalar(200, 210, 205));
    cv::putText(page, "TEXT", {100, 250}, cv::FONT_HERSHEY_SIMPLEX, 4, kBlack, 12);
    ASSERT_TRUE(CMatPro::MakeColorMode(page, result, 2));
    EXPECT_EQ(cv::countNonZero(result == 0) + cv::countNonZero(result == 255), 400 * 600);
    EXPECT_GT(cv::countNonZero(result == 0), 3000);
    EXPECT_EQ(result.at<uchar>(50, 50), 255);
}

TEST(Resize, LeavesSomethingOfAThinStrip)
{
    cv::Mat result;
    ASSERT_TRUE(CSingleImageProThread().ResizeImage(cv::Mat(2, 900, CV_8UC3, kRed), result, 0.2f));
    EXPECT_EQ(result.size(), cv::Size(180, 1));
}

TEST(Conversion, KeepsColorsBetweenMatricesAndPictures)
{
    // An odd width: rows of pictures are padded.
    QImage picture;
    cv::Mat color(2, 3, CV_8UC3, cv::Scalar(30, 20, 10)), back;
    ASSERT_EQ(MatToImage(color, picture), Conversion::Done);
    EXPECT_EQ(picture.pixelColor(2, 1), QColor(10, 20, 30));
    for (QImage::Format format : {QImage::Format_RGB888, QImage::Format_RGB32}) {
        ASSERT_EQ(ImageToMat(picture.convertToFormat(format), back), Conversion::Done);
        EXPECT_TRUE(Same(back, color));
    }
    cv::Mat alpha(2, 3, CV_8UC4, cv::Scalar(30, 20, 10, 128));
    ASSERT_EQ(MatToImage(alpha, picture), Conversion::Done);
    EXPECT_EQ(picture.pixelColor(2, 1), QColor(10, 20, 30, 128));
    ASSERT_EQ(ImageToMat(picture, back), Conversion::Done);
    EXPECT_TRUE(Same(back, alpha));

    EXPECT_EQ(MatToImage(cv::Mat(2, 2, CV_16UC1), picture), Conversion::Unsupported);
    EXPECT_EQ(ImageToMat(QImage(2, 2, QImage::Format_Grayscale8), back), Conversion::Unsupported);
}

TEST(Watermark, IsNeverCutOff)
{
    QFont font("Noto Sans CJK SC");
    font.setPixelSize(130);
    const auto inkOf = [&font](cv::Size size, int position, int angle) {
        cv::Mat picture(size, CV_8UC1, cv::Scalar(255));
        DrawWatermark(picture, {"CONFIDENTIAL", font, Qt::black, position, angle});
        return cv::boundingRect(255 - picture);
    };
    const double wholeText = inkOf({3000, 3000}, 2, 0).size().aspectRatio();
    for (const cv::Size size : {cv::Size(1100, 1600), cv::Size(700, 440)}) {
        const cv::Rect inside({1, 1}, size - cv::Size(2, 2));
        for (int position = 0; position < 5; ++position) {
            EXPECT_NEAR(inkOf(size, position, 0).size().aspectRatio(), wholeText, 0.5);
            for (int angle : {0, 30, 90, -45}) {
                const cv::Rect ink = inkOf(size, position, angle);
                EXPECT_EQ(ink & inside, ink) << size << position << " " << angle;
            }
        }
    }
}

TEST(Watermark, StandsWhereItIsAskedFor)
{
    struct Case
    {
        int position, angle;
        cv::Point2d middle; // of the ink, in shares of the picture
    };
    const Case cases[] = {{0, 0, {0.08, 0.11}},  {1, 0, {0.92, 0.11}},  {2, 0, {0.5, 0.5}},
                          {3, 0, {0.08, 0.89}},  {4, 0, {0.92, 0.89}},  {9, 0, {0.5, 0.5}},
                          {0, 45, {0.08, 0.11}}, {4, 90, {0.92, 0.89}}, {2, -30, {0.5, 0.5}}};
    QFont font("Noto Sans CJK SC");
    font.setPixelSize(50);
    for (const Case &c : cases) {
        cv::Mat picture(1000, 1500, CV_8UC3, kWhite);
        DrawWatermark(picture, {"MARK\nMARK", font, Qt::red, c.position, c.angle});
        cv::Mat green;
        cv::extractChannel(picture, green, 1);
        const cv::Rect ink = cv::boundingRect(255 - green);
        EXPECT_NEAR((ink.x + ink.width / 2.0) / picture.cols, c.middle.x, 0.05) << c.position;
        EXPECT_NEAR((ink.y + ink.height / 2.0) / picture.rows, c.middle.y, 0.05) << c.position;

        // The quick way gives what the whole overlay gives.
        cv::Mat slow(1000, 1500, CV_8UC3, kWhite), overlay;
        QImage water = CSingleImageProThread::GetWaterImage("MARK\nMARK", 1500, 1000, font, Qt::red,
                                                            c.position, c.angle);
        ASSERT_EQ(ImageToMat(water, overlay), Conversion::Done);
        CSingleImageProThread::cvAdd4cMat(slow, overlay);
        EXPECT_TRUE(Same(slow, picture)) << c.position << " " << c.angle;
    }
}

TEST(Watermark, HasItsColourAndOpacityInEverySize)
{
    QFont font("Noto Sans CJK SC");
    font.setBold(true);
    for (const QColor &ink : {QColor(255, 0, 0, 128), QColor(0, 0, 255, 40), QColor(20, 160, 90)}) {
        for (int pixels : {30, 64, 65, 130}) {
            font.setPixelSize(pixels);
            cv::Mat picture(400, 800, CV_8UC3, kWhite);
            DrawWatermark(picture, {"MARK", font, ink, 2, 0});
            const int parts[] = {ink.blue(), ink.green(), ink.red()};
            for (int i = 0; i < 3; ++i) {
                cv::Mat channel;
                cv::extractChannel(picture, channel, i);
                double inked;
                cv::minMaxLoc(channel, &inked);
                EXPECT_NEAR(inked, 255 - (255 - parts[i]) * ink.alphaF(), 2)
                    << pixels << " " << i << " of " << ink.name(QColor::HexArgb).toStdString();
            }
        }
    }
}

// On a black-and-white TIF half transparent ink is neither, and blue has no red or green to see.
TEST(Watermark, ShowsInEveryColourModeAndFormat)
{
    TaskRunner runner;
    const cv::Mat page(480, 640, CV_8UC3, cv::Scalar::all(250));
    for (const char *color : {"#FF00007F", "#0000FF7F"}) {
        const QJsonObject mark{
            {"WaterMarkText", "MARK"}, {"WaterMarkColor", color}, {"WaterMarkPosition", 2}};
        for (int mode : {0, 1, 2}) {
            for (int type : {0, 2}) {
                TemporaryFolder folder;
                const OneTaskPicture group = runner.Capture(
                    page, CaptureRule(folder.Path(),
                                      {{"UseWaterMark", true},
                                       {"SetColorMode", mode},
                                       {"FileType", type},
                                       {"CustomFileName", "Marked"},
                                       {"config", QJsonObject{{"WaterMarkSetting", mark}}}}));
                const cv::Mat saved = cv::imread(group.listPictures.value(0).strFile.toStdString());
                ASSERT_EQ(saved.rows, page.rows);
                cv::Mat channel;
                cv::extractChannel(saved, channel, 1);
                EXPECT_GT(cv::countNonZero(channel < 160), 100) << color << mode << type;
            }
        }
    }
}
