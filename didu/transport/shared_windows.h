#pragma once

#include "didu/transport/windows_handle.h"

#include <string>

// What programs of all users share on Windows.

// `isNew` tells that nobody else has the mutex open.
WindowsHandle OpenSharedMutex(const std::string &name, bool &isNew);
// A file that everybody may read and write.
WindowsHandle OpenSharedData(const std::string &name);
