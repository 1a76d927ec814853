#pragma once

#include "didu/legacy/skf/sm9/sm9_commands.h"

#include <functional>

// Makes the file of a master public key anew and lets `fill` see to its content; a failure brings
// the old key back, which other containers may need.
void ReplaceMasterKey(const ApplicationCall &call, const MasterKeyKind &kind, size_t fileSize,
                      const std::function<void()> &fill);
