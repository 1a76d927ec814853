#pragma once

#include "testkit/pages/photo_box.h"

#include <opencv2/core.hpp>

#include <string>
#include <vector>

namespace testkit
{

// A photograph that is hard to cut, made with random numbers, and what has to come out of it.
struct Scene
{
    cv::Mat picture;
    // Outlines of the sheets, as far as they lie in the frame. None on an empty desk.
    std::vector<std::vector<cv::Point2f>> sheets;
    // What lies beside them and comes along whole or not at all.
    std::vector<std::vector<cv::Point2f>> beside;
    bool fillsFrame = false; // the whole photograph is a right answer as well
};

// plain, band, cover, magazine, photo, passport, card, frame-filling, faint, receipt, corner, arm,
// pattern, lamp, soft-lamp, grain, mat, cut-off, empty, crumpled, till, pale-desk, pair.
const std::vector<std::string> &SceneKinds();

// The same kind, seed and photographs make the same scene.
Scene MakeScene(const std::string &kind, unsigned seed, const PhotoBox &photos);

// Takes that share of the light beyond a straight line across the frame; the rim is that many
// pixels wide. The scene is CV_32FC3.
void CastLampShadow(cv::Mat &scene, double share, double softness, Dice &dice);
// The same where a hand and its arm reach in between the lamp and the desk.
void CastHandShadow(cv::Mat &scene, double share, double softness, Dice &dice);
// As a lamp that is less white than daylight shows the scene. With glare, more light falls on a
// part of it than the camera can tell.
void CastWarmLight(cv::Mat &scene, bool hasGlare, Dice &dice);

} // namespace testkit
