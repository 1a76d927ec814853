#include "didu/skf/objects.h"

#include <mutex>
#include <unordered_map>

namespace
{

struct Objects
{
    std::mutex mutex;
    std::unordered_map<void *, std::shared_ptr<void>> byAddress; // guarded by mutex
};

// Never destroyed: handles may outlive the program's last statement.
Objects &AllObjects()
{
    static auto &objects = *new Objects;
    return objects;
}

} // namespace

void KeepObject(std::shared_ptr<void> object)
{
    Objects &all = AllObjects();
    const std::lock_guard<std::mutex> lock(all.mutex);
    void *address = object.get();
    all.byAddress[address] = std::move(object);
}

std::shared_ptr<void> FindObject(void *address)
{
    Objects &all = AllObjects();
    const std::lock_guard<std::mutex> lock(all.mutex);
    const auto found = all.byAddress.find(address);
    return found == all.byAddress.end() ? nullptr : found->second;
}

void ReleaseObject(void *address)
{
    Objects &all = AllObjects();
    std::shared_ptr<void> last; // destroyed without the lock
    const std::lock_guard<std::mutex> lock(all.mutex);
    const auto found = all.byAddress.find(address);
    if (found == all.byAddress.end())
        return;
    last = std::move(found->second);
    all.byAddress.erase(found);
}
