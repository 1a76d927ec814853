#pragma once

#include "didu/hafs/command_channel.h"
#include "didu/shared/failure.h"
#include "didu/shared/hafs_codes.h"

// Runs what an exported function does, and gives its result to the caller and the log.
template <typename Work>
unsigned long Export(const char *function, Work work)
{
    return hafs_flow_ret(function, ResultOf(HAFS_OUT_OF_MEMORY, HAFS_UNKNOWN_ERROR, work));
}

// The log tells, too, that it was called, and for which device, file or listing.
template <typename Subject, typename Work>
unsigned long Export(const char *function, Subject subject, Work work)
{
    hafs_flow_enter(function, subject);
    return Export(function, work);
}
