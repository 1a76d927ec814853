#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/line.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

TEST(Geometry, TheSmallestRectangleHasOneConvention)
{
    for (float angle : {0.0f, -10.0f, -45.0f, -80.0f}) {
        const cv::RotatedRect drawn({200, 150}, {120, 60}, angle);
        const cv::RotatedRect found = MinAreaRect(GetRotatedRectCorners(drawn));
        EXPECT_NEAR(found.angle, angle, 1);
        EXPECT_NEAR(found.size.width, 120, 2) << angle;
        EXPECT_NEAR(found.size.height, 60, 2) << angle;
    }
    const std::vector<cv::Point> line{{0, 0}, {0, 10}};
    EXPECT_EQ(MinAreaRect(line).angle, 0);
    EXPECT_EQ(MinAreaRect(line).size.height, 10);
}

TEST(Geometry, PicturesTurnClockwise)
{
    const cv::Mat source = (cv::Mat_<uchar>(2, 4) << 1, 2, 3, 4, 5, 6, 7, 8);
    const cv::Mat right = (cv::Mat_<uchar>(4, 2) << 5, 1, 6, 2, 7, 3, 8, 4);
    EXPECT_EQ(cv::norm(RotateImage(source, 90), right), 0);
    EXPECT_EQ(cv::norm(RotateImage(source, -270), right), 0);
    EXPECT_EQ(cv::norm(RotateImage(RotateImage(source, 270), 90), source), 0);
    EXPECT_TRUE(RotateImage(source, 45).empty());
    RotateImage(source, 0).setTo(0);
    EXPECT_EQ(source.at<uchar>(0, 0), 1);
}

TEST(Geometry, PolynomialsFitWhatTheyWereMadeFrom)
{
    // As wide as a photograph: the powers of x grow to 10^28 here.
    const std::vector<double> bent{900, 0.3, -2e-4, 6e-8, -7e-12};
    std::vector<cv::Point2f> points;
    for (int x = 100; x < 3200; x += 7)
        points.emplace_back(static_cast<float>(x), static_cast<float>(PolynomialFunction(bent, x)));
    std::vector<double> found;
    ASSERT_TRUE(FitPolynomial(points, found, 4, 0.2f));
    for (int x = 100; x < 3200; x += 100)
        EXPECT_NEAR(PolynomialFunction(found, x), PolynomialFunction(bent, x), 0.05) << x;

    for (size_t i = 0; i < points.size(); i += 4)
        points[i].y += 40;
    EXPECT_FALSE(FitPolynomial(points, found, 4, 0.2f));
    EXPECT_TRUE(FitPolynomial(points, found, 4, 1.0f));

    const std::vector<cv::Point> three{{0, 0}, {1, 1}, {2, 4}};
    ASSERT_TRUE(FitPolynomial(three, found, 4, 0.4f));
    EXPECT_EQ(found.size(), 3u);
    EXPECT_FALSE(FitPolynomial(std::vector<cv::Point>{{1, 1}}, found, 2, 1.0f));
    EXPECT_FALSE(FitPolynomial(three, found, 0, 1.0f));
    EXPECT_EQ(found.size(), 3u) << "left as it was";
    EXPECT_EQ(PolynomialDerivative({1, 2, 3}, 2), 14);
    EXPECT_EQ(PolynomialFunction({}, 2), 0);
}

TEST(Lines, AreFoundWhereTheyWereDrawn)
{
    cv::Mat edges = cv::Mat::zeros(300, 400, CV_8U);
    cv::line(edges, {20, 60}, {380, 90}, 255);
    cv::line(edges, {50, 200}, {150, 202}, 255);
    std::vector<LineFtu> lines;
    const double step = 0.2 * CV_PI / 180;
    DetectHoughLines(edges, lines, 1, 50, 1.0, step, CV_PI / 4, CV_PI * 3 / 4);
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_LT(DisPt2Line(lines[0].vLine, {20, 60}), 1.5);
    EXPECT_LT(DisPt2Line(lines[0].vLine, {380, 90}), 1.5);

    DetectHoughLines(edges, lines, 1, 50, 200.0, 3.0, 1.0, step, CV_PI / 4, CV_PI * 3 / 4);
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NEAR(lines[0].dStrength, std::hypot(360, 30), 8);

    edges.setTo(0);
    DetectHoughLines(edges, lines, 0, 0, 1.0, step, 0, CV_PI);
    EXPECT_TRUE(lines.empty());
}

TEST(Lines, MeetProjectAndOverlap)
{
    const cv::Point2f crossing =
        IntersectPointOfLines(GetLineFtu({0, 10}, {5, 10}), GetLineFtu({20, 0}, {20, 7}));
    EXPECT_NEAR(crossing.x, 20, 1e-4);
    EXPECT_NEAR(crossing.y, 10, 1e-4);
    LineFtu a;
    a.vLine = {1, 0, 0, 5};
    a.vSegment = {0, 5, 10, 5};
    a.dStrength = 10;
    EXPECT_EQ(ProjectPointOnLine(a, {3, 9}), cv::Point2f(3, 5));

    const struct
    {
        float start;
        bool overlaps, isInRange;
    } cases[] = {{5, true, true}, {6, false, true}, {11.9f, false, true}, {12.1f, false, false}};
    for (const auto &c : cases) {
        LineFtu b = a;
        b.vSegment = {c.start, 5, c.start + 10, 5};
        double distance = -1;
        EXPECT_EQ(IsLinesOverlay(a, b, distance), c.overlaps) << c.start;
        EXPECT_EQ(distance, 0);
        EXPECT_EQ(IsInLineRange(a, b), c.isInRange) << c.start;
    }
    cv::Mat row = cv::Mat::zeros(20, 60, CV_8U);
    row(cv::Rect(10, 7, 40, 1)).setTo(255);
    cv::Vec4i segment;
    EXPECT_EQ(GetLine(row, segment, 1, CV_PI / 2, 7), 39);
    EXPECT_EQ(segment, cv::Vec4i(10, 7, 49, 7));
}

TEST(Geometry, CommonAreaOfOutlinesWhoseSidesCoincideOrRunEitherWay)
{
    const std::vector<cv::Point2f> frame = FrameOf({100, 50}), back(frame.rbegin(), frame.rend());
    EXPECT_DOUBLE_EQ(CommonArea(frame, back), 5000);
    EXPECT_DOUBLE_EQ(CommonArea({{50, 0}, {150, 0}, {150, 50}, {50, 50}}, frame), 2500);
    EXPECT_DOUBLE_EQ(CommonArea({{0, -20}, {20, 0}, {0, 20}, {-20, 0}}, back), 200);
    EXPECT_DOUBLE_EQ(CommonArea({{100, 0}, {150, 0}, {150, 50}, {100, 50}}, frame), 0);
    EXPECT_DOUBLE_EQ(CommonArea(frame, {}), 0);
}
