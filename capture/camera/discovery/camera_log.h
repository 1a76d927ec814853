#pragma once

// The camera log "vplog_lumidesk.txt" in the working folder, emptied at the first line of each run.
void LOGOut(const char *format, ...) __attribute__((format(printf, 1, 2)));
