#pragma once

#include "didu/legacy/jni/skf/native_call.h"

// Names of keys, applications and containers, and what opens them: natives of several classes do
// so.

jobjectArray ListDevices(const JavaCall &java);
jlong Connect(const JavaCall &java, const char *name);

using ListNames = ULONG (*)(HANDLE, LPSTR, ULONG *);
jobjectArray List(const JavaCall &java, ListNames list, jlong of);

// Opens what has that name, or the first when Java gives none.
using OpenNamed = ULONG (*)(HANDLE, const char *, HANDLE *);
jlong Open(const JavaCall &java, OpenNamed open, jlong of, const char *name);
