#pragma once

#include <cstddef>
#include <cstdint>

// "VaultFs|flavor=perf|git=v1.0-0-g0123abc|built=2026-08-06T07:38:52Z", with its closing zero. The
// length is the buffer's at first and the text's afterwards; a null buffer asks for the length
// alone. Each family of libraries has its own result codes, so the caller names them.
uint32_t didu_fill_version(const char *library, char *buffer, size_t *length, uint32_t success,
                           uint32_t bufferTooSmall, uint32_t noLength);

// Which source a library was built from, and when. didu_build_stamp() in CMake gives them to one.
extern const char didu_build_description[]; // as git describes it
extern const char didu_build_time[];        // "2026-08-06T07:38:52Z"
extern const char didu_build_local_time[];  // "Aug  6 2026 09:38:52"
