#include "didu/legacy/jni/skf/provider.h"

// The weak one stays null: no library here has it.
extern "C" __attribute__((weak)) ULONG SKF_GetSecureState(HAPPLICATION, ULONG *);

const SkfProvider *FindProvider()
{
#define SKF_PROVIDER_ADDRESS(name) ::SKF_##name,
    static const SkfProvider provider = {SKF_PROVIDER_FUNCTIONS(SKF_PROVIDER_ADDRESS)};
#undef SKF_PROVIDER_ADDRESS
    return &provider;
}

void WriteBridgeLog(const char *, long) {}
