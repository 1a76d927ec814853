/*
 * Turns off all five switches that the shared code reads.
 */
#include "didu/legacy/skf/sets/library_set.h"

const LibrarySet g_librarySet = {false, false, false, false, false, SAR_KEYNOTFOUNTERR, 6, 860};
