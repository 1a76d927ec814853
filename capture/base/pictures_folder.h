#pragma once

#include <QString>

// The folder below which captured pictures are saved. Asks the user when there is none, so call it
// on the interface's thread.
QString GetImageRootDir();
