#pragma once

#include "capture/camera/camera_records.h"

#include <optional>
#include <string>
#include <vector>

// What is known of the cameras' chips and sensors where no device profile says it.

// Number of a named chip and sensor combination; -1 when it isn't listed.
int SolutionNumber(const std::string &name);

// A camera's sharpness control gives its hardware away. Known is false for a default value that
// stands for nothing; a known one may still leave the type open.
struct HardwareGuess
{
    bool known = false;
    std::optional<int> type;
};
HardwareGuess GuessDocumentHardware(int sharpnessDefault, int sharpnessMaximum, bool hasGain);
HardwareGuess GuessPortraitHardware(int sharpnessDefault, int sharpnessMaximum);

// Default capture sizes; null when there is none for the camera.
const tagResolution *DefaultDocumentSize(int type, const std::string &vid, const std::string &pid);
const tagResolution *DefaultPortraitSize(int type);

// Sizes that the application offers beyond what the document camera reports.
struct ExtraSizes
{
    std::vector<tagResolution> sizes;
    bool mark = false; // a size that the camera does report is then never asked of it
};
const ExtraSizes *ExtraDocumentSizes(int type, const std::string &vid, const std::string &pid);
