#pragma once

// A cancelled wait is told to the listener, too, as an event without a key.
#ifdef _WIN32
inline void CancelListener() {} // there is none
#else
void CancelListener();
#endif
