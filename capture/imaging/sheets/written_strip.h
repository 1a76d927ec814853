#pragma once

#include "capture/imaging/sheets/close_view.h"

// Whether writing stands on the even ground with which the strip begins. The strip may leave the
// photograph.
bool HasWriting(const CloseView &view, const Strip &strip);
