#pragma once

#include "didu/jni/java_values.h"
#include "didu/shared/library_version.h"
#include "didu/transport/keylink.h"

#include <string>

// Version and log, which both bridges offer alike.

inline std::string BuildStamp(const char *bridge)
{
    return std::string(bridge) + ' ' + didu_build_local_time;
}

inline void OpenLog(JNIEnv *env, jstring path, const char *bridge)
{
    const JavaUtf8 file = jstring_to_cstr(env, path);
    if (!file)
        return;
    debug_log_open(file);
    if (debug_log_level() > 1) {
        debug_log_msg("JNI", "=== Build: %s ===", BuildStamp(bridge).c_str());
        debug_log_msg("JNI", "Log file opened: %s", static_cast<const char *>(file));
    }
}

inline void CloseLog()
{
    if (debug_log_level() > 1)
        debug_log_msg("JNI", "Log file closing");
    debug_log_close();
}
