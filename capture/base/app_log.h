#pragma once

// The log and the application's folders together, as they once were one.
#include "capture/base/log.h"
#include "capture/base/pictures_folder.h"
#include "capture/base/restart.h"
#include "capture/base/working_folders.h"
