#pragma once

#include "capture/imaging/codes/zbar_scan.h"

#include <string>
#include <vector>

// Appends, as pairs of name and text, the codes that the list doesn't hold yet.
void AddUnseen(std::vector<std::string> &codes, const std::vector<ScannedCode> &found);
