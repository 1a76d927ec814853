#pragma once

#include "didu/hafs/hafs.h"

#include <string>

using HostPath = std::string;
using HiddenPath = std::u16string;

// One file: success means that all of it arrived, and a failure leaves no half of it as long as the
// key answers. A host file takes its name only when it is complete.
unsigned long CopyFile(int device, const HostPath &from, const HiddenPath &to);
unsigned long CopyFile(int device, const HiddenPath &from, const HostPath &to);
unsigned long CopyFile(int device, const HiddenPath &from, const HiddenPath &to);

// Everything in a directory, as hafs.h says.
unsigned long CopyTree(int device, const HostPath &from, const HiddenPath &to);
unsigned long CopyTree(int device, const HiddenPath &from, const HostPath &to);
unsigned long CopyTree(int device, const HiddenPath &from, const HiddenPath &to);
