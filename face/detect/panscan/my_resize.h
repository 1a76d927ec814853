#pragma once

#include "face/detect/panscan/single_scale.h"

// Resizes a plane with linear interpolation, in whole numbers: the same result on every machine.
void myResize(const GrayPlane &source, uint8_t *destination, int width, int height, int step);

// Writes each row from right to left. Both planes have the same step.
void myFlip(const GrayPlane &source, uint8_t *destination);
