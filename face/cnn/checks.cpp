#include "face/cnn/checks.h"

#include <cstdio>

void Note(const std::string &text)
{
    std::fwrite(text.data(), 1, text.size(), stdout);
}

bool Check(bool holds, const char *condition, std::string_view explanation)
{
    if (!holds)
        Note(std::string("Check failed: ") + condition + " " + std::string(explanation));
    return holds;
}
