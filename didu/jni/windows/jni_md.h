#pragma once

// What the Java Native Interface means by its types and calls on Windows. A JDK brings this header
// only for the system that it runs on.

#define JNIEXPORT __declspec(dllexport)
#define JNIIMPORT __declspec(dllimport)
#define JNICALL __stdcall

typedef long jint;
typedef long long jlong;
typedef signed char jbyte;
