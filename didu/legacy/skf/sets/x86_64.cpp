/*
 * Turns on all five switches that the shared code reads.
 */
#include "didu/legacy/skf/sets/library_set.h"

const LibrarySet g_librarySet = {true, true, true, true, true, SAR_CERTNOTFOUNTERR, 1, 2000};
