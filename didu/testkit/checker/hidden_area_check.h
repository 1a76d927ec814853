#pragma once

#include <string>
#include <vector>

// What a look at the flash memory of an older key found in its hidden area.
struct HiddenAreaReport
{
    // Each in a sentence. Clusters that nobody refers to cost room only; they are left behind when
    // the power goes.
    std::vector<std::string> damage;
    std::vector<std::string> lost;

    int files = 0, folders = 0;
    unsigned usedClusters = 0;
    int pendingCopies = 0; // in the journal, which the next connect brings to their places
};

// Reads the file of the flash memory, as the next program will that connects: with the journal's
// pending copies in their places. Throws std::runtime_error when the file can't be read.
HiddenAreaReport CheckHiddenArea(const std::string &flashFile);
