#pragma once

#include <string>
#include <string_view>

// How the runtime reports: plain text on standard output without line ends. Nothing here throws or
// stops the process; who calls Check decides what follows.

// Writes the text as it stands, for instance "LOG INFO " and a note.
void Note(const std::string &text);

// Writes "Check failed: ", the condition and a blank, then the explanation, unless it holds.
// Returns whether it holds.
bool Check(bool holds, const char *condition, std::string_view explanation = {});
