#pragma once

#include "didu/shared/windows_handle.h"

#include <string>

// What programs of all users share on Windows.

// Rights for everybody: programs of all users and sessions work with the same keys.
class ForEverybody
{
public:
    ForEverybody();
    ~ForEverybody() { LocalFree(m_descriptor); }
    ForEverybody(const ForEverybody &) = delete;
    ForEverybody &operator=(const ForEverybody &) = delete;

    SECURITY_ATTRIBUTES *Get() { return &m_attributes; }

private:
    PSECURITY_DESCRIPTOR m_descriptor = nullptr;
    SECURITY_ATTRIBUTES m_attributes = {sizeof m_attributes, nullptr, FALSE};
};

// `isNew` tells that nobody else has the mutex open.
WindowsHandle OpenSharedMutex(const std::string &name, bool &isNew);
// A file that everybody may read and write.
WindowsHandle OpenSharedData(const std::string &name);
