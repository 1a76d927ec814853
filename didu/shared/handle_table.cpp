#include "didu/shared/handle_table.h"

#include <atomic>

uintptr_t NextHandleNumber()
{
    static std::atomic<uintptr_t> last{0};
    return ++last;
}
