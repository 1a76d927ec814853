#pragma once

#include "testkit/pages/typesetter.h"

#include <random>
#include <string>

namespace testkit
{

// A sentence of ordinary words, always the same for the same state of the generator.
std::string MakeSentence(Language language, std::mt19937 &random);

} // namespace testkit
