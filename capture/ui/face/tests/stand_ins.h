#pragma once

/* What the two stand-in libraries answer, and what they were asked. Tests reach each library's own
   record under its exported name. */

struct FaceStandIn
{
    int initResult;
    int featureLength;
    int detectionResult;
    const char *reply;
    int featureResult;
    float score;
    int releases;
};

struct LiveStandIn
{
    int initResult;
    int inputResult;
    int neededFrames; /* so many make a decision */
    int decision;
    volatile int frames;
    int width;
    int height;
    volatile int stop;
};
