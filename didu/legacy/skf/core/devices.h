#pragma once

#include <string>
#include <vector>

// The keys as SKF_EnumDev names them.
std::vector<std::string> IN_EnumDev();
