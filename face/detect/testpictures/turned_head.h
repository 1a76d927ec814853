#pragma once

#include <opencv2/core.hpp>

// A frontal face whose place is known. Lengths on a head are measured in its size: about from ear
// to ear, and as much up and down.
struct Portrait
{
    cv::Mat picture; // gray
    cv::Point2f centre;
    float size;
    float roll = 0;      // by how much the head leans, in radians
    bool isBare = false; // there is nothing around the face in the picture
};

// What the picture of a head shows.
struct HeadView
{
    double yaw = 0;    // radians; above 0 the head looks to the right side of the picture
    double roll = 0;   // radians
    double size = 1;   // of the picture's edge, in the head's size
    cv::Point2d shift; // of the picture's centre, in the head's size
    bool mirrored = false;
    double length = 1; // of the head from nose to nape, beside the usual one
};

// Draws a portrait as if the head had been turned: its picture lies on a simple shape of a head.
// What a portrait doesn't show, the sides of the head, becomes hair.
cv::Mat DrawTurnedHead(const Portrait &portrait, const HeadView &view, const cv::Mat &background,
                       double hairline);

// A plain cut-out, for heads that aren't turned.
cv::Mat CutOutHead(const Portrait &portrait, const HeadView &view, int edge);

// Where the middle of a turned face lies, right of the middle of its head, in the head's size.
double MiddleOfFace(double yaw);
