#pragma once

#include "didu/skf/skf.h"
#include "didu/transport/keylink.h"

// A connection lives as long as handles stand on it.

// The connection to a listed key, which may be in use already. SAR_DEVICE_REMOVED for a name that
// isn't listed, or a key that can't be opened.
DEVHANDLE ConnectKey(const char *name);
// Closes it unless a handle is left.
void CloseIfUnused(msc_handle *transport);
// After its key is gone: destroys its handles and closes it. A thread that is still talking through
// it finishes first.
void DropConnection(msc_handle *transport);
