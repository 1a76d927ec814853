#include "testkit/pages/desks.h"

#include <opencv2/imgproc.hpp>

namespace testkit
{

namespace
{

cv::Mat Noise(cv::Size coarse, cv::Size frame, double deviation, Dice &dice)
{
    cv::Mat small(coarse, CV_32F), noise;
    cv::RNG(dice.Seed()).fill(small, cv::RNG::NORMAL, 0, deviation);
    cv::resize(small, noise, frame, 0, 0, cv::INTER_CUBIC);
    return noise;
}

// Streaks along the desk, as brightness.
cv::Mat Grain(cv::Size frame, double depth, Dice &dice)
{
    const cv::Mat slow = Noise({5, 4}, frame, depth * 0.7, dice);
    const cv::Mat broad =
        Noise({frame.width / 400 + 2, frame.height / 14}, frame, depth * 0.8, dice);
    const cv::Mat fine = Noise({frame.width / 90, frame.height / 5}, frame, depth, dice);
    return fine + broad + slow;
}

void DrawJoints(cv::Mat &grain, Dice &dice)
{
    const int boards = dice.Count(2, 6);
    for (int i = 1; i < boards; i++) {
        const int y = grain.rows * i / boards + dice.Count(-40, 40);
        const int width = dice.Count(3, 14);
        const cv::Scalar depth(-dice.Between(20, 60));
        const int end = y + dice.Count(-30, 30);
        cv::line(grain, {0, y}, {grain.cols, end}, depth, width, cv::LINE_AA);
    }
}

void DrawStreaks(cv::Mat &grain, Dice &dice)
{
    for (int i = dice.Count(5, 25); i > 0; i--) {
        const int x = dice.Count(-500, grain.cols), y = dice.Count(0, grain.rows);
        const cv::Scalar depth(dice.Between(-35, 15));
        const double turn = dice.Between(-2, 2);
        const int length = dice.Count(200, 1500), width = dice.Count(5, 40);
        cv::ellipse(grain, {x, y}, {length, width}, turn, 0, 360, depth, cv::FILLED, cv::LINE_AA);
    }
    cv::GaussianBlur(grain, grain, {}, 3);
}

cv::Mat Tinted(const cv::Mat &brightness, const cv::Vec3d &tint)
{
    std::vector<cv::Mat> channels;
    for (int i = 0; i < 3; i++)
        channels.push_back(brightness * tint[i]);
    cv::Mat colour;
    cv::merge(channels, colour);
    return colour;
}

cv::Mat Checks(cv::Size frame, double tone, Dice &dice)
{
    const int side = dice.Count(60, 260);
    const double turn = dice.Chance(0.5) ? 0 : dice.Between(-0.7, 0.7);
    const cv::Vec3d pale(tone * 1.5, tone * 1.5, tone * 1.5);
    const double red = dice.Between(0.5, 1.3), green = dice.Between(0.2, 1);
    const double blue = dice.Between(0.2, 1);
    const cv::Vec3d strong(blue * tone, green * tone, red * tone);
    const double c = std::cos(turn), s = std::sin(turn);
    cv::Mat cloth(frame, CV_32FC3);
    for (int y = 0; y < frame.height; y++)
        for (int x = 0; x < frame.width; x++) {
            const int column = cvFloor((c * x + s * y) / side),
                      row = cvFloor((c * y - s * x) / side);
            const double share = ((column & 1) + (row & 1)) * 0.5;
            cloth.at<cv::Vec3f>(y, x) = pale * (1 - share) + strong * share;
        }
    return cloth;
}

cv::Mat Blotches(cv::Size frame, double tone, Dice &dice)
{
    const int side = dice.Count(50, 200);
    const cv::Mat noise = Noise(frame / side, frame, 1, dice);
    cv::Mat blotches(frame, CV_32F, cv::Scalar(tone));
    blotches.setTo(tone * dice.Between(0.45, 0.75), noise > 0.2);
    blotches.setTo(tone * dice.Between(1.2, 1.5), noise < -0.8);
    return blotches;
}

cv::Mat Rules(cv::Size frame, double tone, Dice &dice)
{
    const double step = dice.Between(55, 110), turn = dice.Between(-0.7, 0.7);
    const cv::Point2d along(std::cos(turn), std::sin(turn)), across(-along.y, along.x);
    const cv::Point2d centre(frame.width * 0.5, frame.height * 0.5);
    const double reach = frame.width;
    cv::Mat mat(frame, CV_32FC3, cv::Scalar(tone * 0.9, tone, tone * 0.5));
    for (double at = -reach; at < reach; at += step)
        for (const auto &[way, aside] : {std::pair(along, across), std::pair(across, along)})
            cv::line(mat, cv::Point(centre + aside * at - way * reach),
                     cv::Point(centre + aside * at + way * reach), cv::Scalar::all(tone + 90), 4,
                     cv::LINE_AA);
    return mat;
}

cv::Mat Tiles(cv::Size frame, double tone, Dice &dice)
{
    cv::Mat tiles = Noise({24, 18}, frame, tone * 0.03, dice) + tone;
    tiles += Noise(frame / 6, frame, tone * 0.02, dice);
    const int side = dice.Count(350, 900), width = dice.Count(5, 16);
    const cv::Scalar joint(tone * dice.Between(0.4, 0.8));
    for (int x = dice.Count(0, side); x < frame.width; x += side)
        cv::line(tiles, {x, 0}, {x, frame.height}, joint, width, cv::LINE_AA);
    for (int y = dice.Count(0, side); y < frame.height; y += side)
        cv::line(tiles, {0, y}, {frame.width, y}, joint, width, cv::LINE_AA);
    return tiles;
}

} // namespace

cv::Mat DrawDesk(Desk desk, cv::Size frame, double tone, Dice &dice)
{
    const double brown = dice.Between(0, 0.35);
    const cv::Vec3d tint(1 - brown, 1 - brown * 0.3, 1 + brown * 0.6);
    const double red = 1 + dice.Between(-0.05, 0.05), blue = 1 + dice.Between(-0.05, 0.05);
    const cv::Vec3d pale(blue, 1, red);
    cv::Mat scene;
    switch (desk) {
    case Desk::Plain:
        scene = Tinted(Noise({6, 5}, frame, 2, dice) + tone, pale);
        break;
    case Desk::Wood:
        scene = Tinted(Grain(frame, 3 + tone * dice.Between(0.01, 0.05), dice) + tone, tint);
        break;
    case Desk::Grained: {
        cv::Mat grain = Grain(frame, tone * dice.Between(0.06, 0.12), dice);
        DrawStreaks(grain, dice);
        if (dice.Chance(0.5))
            DrawJoints(grain, dice);
        scene = Tinted(grain + tone, tint);
        break;
    }
    case Desk::Checked:
        scene = Checks(frame, tone, dice);
        break;
    case Desk::Blotched:
        scene = Tinted(Blotches(frame, tone, dice), pale);
        break;
    case Desk::Ruled:
        scene = Rules(frame, tone, dice);
        break;
    case Desk::Tiled:
        scene = Tinted(Tiles(frame, tone, dice), pale);
        break;
    case Desk::Coarse: {
        const cv::Mat grain =
            Noise({frame.width / 60, frame.height / 12}, frame, 3 + tone * 0.04, dice);
        scene = Tinted(grain + tone, {0.78, 0.93, 1});
        break;
    }
    }
    if (desk == Desk::Grained && dice.Chance(0.3)) { // boards that run the other way
        cv::Mat turned;
        cv::rotate(scene, turned, cv::ROTATE_90_CLOCKWISE);
        cv::resize(turned, scene, frame);
    }
    return cv::max(scene, 3);
}

} // namespace testkit
