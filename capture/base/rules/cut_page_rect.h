#pragma once

// The rectangle that the operator drew on the picture, in picture pixels: the top left corner of
// the unturned rectangle, its size, and the angle in degrees by which it is turned about its
// centre. All zero when there is none.
struct CutPageRect
{
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    float angle = 0;
};
