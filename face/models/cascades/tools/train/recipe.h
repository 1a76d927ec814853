#pragma once

#include <string>
#include <vector>

// What a cascade is trained for, and its size.
struct Recipe
{
    std::string name;
    double fromYaw, toYaw; // degrees by which heads are turned to the right side of the picture
    std::vector<int> weakCounts; // of each stage

    // The marks by which a table is recognised stay from one training to the next: stages are
    // shifted until they have these thresholds, and the first pattern begins like this.
    std::vector<int> thresholds = {};
    std::vector<int> firstPattern = {}; // block, reject threshold and first scores

    bool IsTurned() const { return fromYaw > 0; }
};

const Recipe &RecipeFor(const std::string &name);
