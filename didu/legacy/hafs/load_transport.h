#pragma once

// On Windows the transport is another library's: DIduSC.dll, beside this one. Loads it unless that
// is done; it may have come since the last time. Throws HAFS_UNKNOWN_ERROR.
#ifdef _WIN32
void LoadTransport();
#else
inline void LoadTransport() {}
#endif
