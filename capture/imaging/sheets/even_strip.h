#pragma once

#include "capture/imaging/sheets/close_view.h"

#include <optional>

// How far along the strip the even colour with which it begins ends in a sharp edge, as print does
// at the edge of its sheet: against another colour, or only against grain. What lies behind must
// differ from the colour so many times as much as that varies; writing on it doesn't count. None
// when the colour isn't even, goes on, or fades as shadows do. It must begin within the first
// pixels.
std::optional<float> EndOfEvenColour(const CloseView &view, const Strip &strip, float clearness,
                                     float latestStart = 1.5f);
