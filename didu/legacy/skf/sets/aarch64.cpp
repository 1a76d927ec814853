#include "didu/legacy/skf/library_set.h"

const LibrarySet g_librarySet = {false, false, false, false, 6, 860};
