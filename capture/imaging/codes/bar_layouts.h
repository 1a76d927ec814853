#pragma once

#include <vector>

// Widths of bars and spaces in turn, in modules.
using Widths = std::vector<double>;

// What may stand at one place of a code.
using Alphabet = std::vector<Widths>;

// All places of a code, from its first bar to its last.
using Layout = std::vector<const Alphabet *>;

// Every kind of linear code that has so many bars, whatever it says.
std::vector<Layout> LayoutsOf(int bars);
