#pragma once

#include "didu/skf/objects.h"
#include "didu/skf/skf.h"

#include <atomic>
#include <string>

constexpr size_t kLongestName = 64;

// Behind handles of applications and containers, which a key numbers anew after each restart: what
// counts are the names. The text comes first: handle_find compares it. It is empty where a later
// opening shall not find the handle.
struct ApplicationObject
{
    char text[kLongestName + 1];
    std::string application;
};

struct ContainerObject
{
    char text[1 + 2 * kLongestName + 1];
    std::string application; // that it is in
    std::string container;
    std::atomic<uint32_t> number; // that the key gave it last
};
