#pragma once

#include <cstdint>

// The SM3 digest of GB/T 32905, for systems and libraries that have no other one.

struct sch_context
{
    uint32_t total[2]; // bytes so far: low word, high word
    uint32_t state[8];
    unsigned char buffer[64]; // the block that isn't full yet
};

void tcm_sch_starts(sch_context *context);
void tcm_sch_update(sch_context *context, const unsigned char *input, unsigned int length);
void tcm_sch_finish(sch_context *context, unsigned char *digest); // 32 bytes
