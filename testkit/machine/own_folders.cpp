#include "testkit/machine/own_folders.h"

#include <fstream>
#include <sched.h>
#include <set>
#include <sys/mount.h>
#include <unistd.h>

namespace
{

// Users who may not do it do it as the root of a user space of their own, in which they stay who
// they are.
bool LeaveOthers()
{
    if (unshare(CLONE_NEWNS | CLONE_NEWIPC) == 0)
        return true;
    const uid_t user = geteuid();
    const gid_t group = getegid();
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS | CLONE_NEWIPC) != 0)
        return false;
    const auto same = [](unsigned id) {
        return std::to_string(id) + " " + std::to_string(id) + " 1";
    };
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << same(user);
    std::ofstream("/proc/self/gid_map") << same(group);
    return true;
}

} // namespace

bool UseOwnFolders(const std::vector<std::string> &folders)
{
    static const bool alone =
        LeaveOthers() && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    static std::set<std::string> done;
    if (!alone)
        return false;
    bool all = true;
    for (const std::string &folder : folders) {
        if (done.count(folder))
            continue;
        if (mount("none", folder.c_str(), "tmpfs", 0, "mode=1777") == 0)
            done.insert(folder);
        else
            all = false;
    }
    return all;
}
