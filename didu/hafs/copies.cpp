#include "didu/hafs/copies.h"

#include "didu/hafs/export.h"

#include <algorithm>
#include <vector>

namespace
{

std::vector<std::u16string> PartsOf(const HiddenPath &path)
{
    std::vector<std::u16string> parts(1);
    for (const char16_t unit : path) {
        if (unit != u'/' && unit != u'\\')
            parts.back().push_back(unit);
        else if (!parts.back().empty())
            parts.emplace_back();
    }
    if (parts.back().empty())
        parts.pop_back();
    return parts;
}

// A copy there would overwrite what it reads, or never end.
bool IsWithin(const HiddenPath &path, const HiddenPath &directory)
{
    const std::vector<std::u16string> inner = PartsOf(path);
    const std::vector<std::u16string> outer = PartsOf(directory);
    return inner.size() >= outer.size() && std::equal(outer.begin(), outer.end(), inner.begin());
}

template <typename From, typename To>
bool GoesIntoItself(const From &, const To &)
{
    return false;
}

bool GoesIntoItself(const HiddenPath &from, const HiddenPath &to)
{
    return IsWithin(to, from);
}

template <typename From, typename To, typename Copier>
unsigned long Copy(const char *name, int device, const From *from, const To *to, Copier copy)
{
    return Export(name, device, [&] {
        Require(from && to, HAFS_INVALID_PARAMETER);
        const std::basic_string<From> source(from);
        const std::basic_string<To> target(to);
        Require(!GoesIntoItself(source, target), HAFS_INVALID_PARAMETER);
        Check(copy(device, source, target));
    });
}

const auto aFile = [](int device, const auto &from, const auto &to) {
    return CopyFile(device, from, to);
};

const auto aTree = [](int device, const auto &from, const auto &to) {
    return CopyTree(device, from, to);
};

} // namespace

unsigned long HAFS_CopyHostFileToHA(int device, const char *hostPath, const HAFS_CHAR *path)
{
    return Copy("CopyHostFileToHA", device, hostPath, path, aFile);
}

unsigned long HAFS_CopyHAFileToHost(int device, const HAFS_CHAR *path, const char *hostPath)
{
    return Copy("CopyHAFileToHost", device, path, hostPath, aFile);
}

unsigned long HAFS_CopyHAFileToHA(int device, const HAFS_CHAR *from, const HAFS_CHAR *to)
{
    return Copy("CopyHAFileToHA", device, from, to, aFile);
}

unsigned long HAFS_CopyHostDirToHA(int device, const char *hostPath, const HAFS_CHAR *path)
{
    return Copy("CopyHostDirToHA", device, hostPath, path, aTree);
}

unsigned long HAFS_CopyHADirToHost(int device, const HAFS_CHAR *path, const char *hostPath)
{
    return Copy("CopyHADirToHost", device, path, hostPath, aTree);
}

unsigned long HAFS_CopyHADirToHA(int device, const HAFS_CHAR *from, const HAFS_CHAR *to)
{
    return Copy("CopyHADirToHA", device, from, to, aTree);
}
