#pragma once

#include "didu/skf/objects.h"
#include "didu/skf/skf.h"

#include <string>

constexpr size_t kLongestName = 64;

// Behind handles of applications and containers. The text comes first: handle_find compares it. It
// is empty where a later opening shall not find the handle.
struct ApplicationObject
{
    char text[kLongestName + 1];
    std::string application;
};

struct ContainerObject
{
    char text[80];
    std::string application; // that it is in
};
