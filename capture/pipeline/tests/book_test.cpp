#include "capture/pipeline/tests/task_runner.h"
#include "testkit/pages/book_spread.h"
#include "testkit/temporary_folder.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace
{

QJsonObject BookRule(const TemporaryFolder &folder, int angle)
{
    return CaptureRule(folder.Path(), {{"CustomFileName", "Spread"},
                                       {"SetCutPageType", 3},
                                       {"BookPaging", true},
                                       {"RotateAngle", angle}});
}

cv::Mat Page(int firstLine)
{
    cv::Mat page(2000, 1400, CV_8UC3, cv::Scalar::all(240));
    for (int y = firstLine; y < 1880; y += 44)
        cv::putText(page, "paper under the camera lies in light", {130, y},
                    cv::FONT_HERSHEY_COMPLEX, 1.6, cv::Scalar::all(40), 2, cv::LINE_AA);
    return page;
}

cv::Mat ReadGray(const QString &path)
{
    return cv::imread(path.toStdString(), cv::IMREAD_GRAYSCALE);
}

cv::Mat Turned(const cv::Mat &picture, int code)
{
    cv::Mat turned;
    cv::rotate(picture, turned, code);
    return turned;
}

} // namespace

// The preview's line for the fold turns with the preview, but who turns it may want to read.
TEST(Book, MayLieForTheCameraOrForTheOperatorWhenThePreviewIsTurned)
{
    SpreadSettings lying;
    lying.frame = {2592, 1944};
    const cv::Mat photo = PhotographSpread(Page(170), Page(1000), lying);
    const std::tuple<int, cv::Mat, bool> cases[] = {
        {0, photo, true},
        {90, photo, false},
        {90, Turned(photo, cv::ROTATE_90_COUNTERCLOCKWISE), true},
        {270, Turned(photo, cv::ROTATE_90_CLOCKWISE), true},
    };
    TaskRunner runner;
    for (const auto &[angle, frame, isUpright] : cases) {
        SCOPED_TRACE(angle);
        TemporaryFolder folder;
        const OneTaskPicture group = runner.Capture(frame, BookRule(folder, angle));
        ASSERT_EQ(group.listPictures.size(), 2);
        const cv::Mat first = ReadGray(group.listPictures[0].strFile);
        const cv::Mat second = ReadGray(group.listPictures[1].strFile);
        EXPECT_EQ(first.rows > first.cols, isUpright);
        EXPECT_GT(cv::countNonZero(first < 120),
                  1.5 * cv::countNonZero(second < 120)); // more lines
    }
}

TEST(Book, ThatCannotBeFlattenedSaysSoUpright)
{
    TaskRunner runner;
    const cv::Mat blank(480, 640, CV_8UC3, cv::Scalar::all(255));
    for (int angle : {0, 90, 180, 270}) {
        TemporaryFolder folder;
        const OneTaskPicture group = runner.Capture(blank, BookRule(folder, angle));
        const cv::Mat saved = cv::imread(group.listPictures.value(0).strFile.toStdString());
        ASSERT_EQ(saved.cols, angle % 180 == 0 ? 640 : 480);
        cv::Mat green;
        cv::extractChannel(saved, green, 1);
        const cv::Rect text = cv::boundingRect(green < 128);
        EXPECT_GT(text.width, 3 * text.height) << angle;
    }
}
