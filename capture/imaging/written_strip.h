#pragma once

#include "capture/imaging/close_view.h"

// Of all the lines of writing together that stand on the even ground with which the strip begins; 0
// when there are none. The strip may leave the photograph.
float HeightOfWriting(const CloseView &view, const Strip &strip);
