#pragma once

#include <string>

// Whether bytes that aren't UTF-8 are Shift-JIS rather than GB18030, in which the same bytes are
// Chinese characters that hardly anybody uses.
bool LooksJapanese(const std::string &bytes);
