#include "didu/legacy/transport/raw_usb.h"
#include "didu/shared/hafs_codes.h"

const std::vector<NodeKind> kNodeKinds = {{"/dev/sg", 30}};

unsigned long MyListDevs()
{
    return HAFS_SUCCESS;
}

unsigned long MyConnectDev(const char *, int *)
{
    return HAFS_NOT_SUPPORTED;
}

unsigned long MyDisconnectDev(int)
{
    return HAFS_SUCCESS;
}

unsigned long ClaimUsbKey(int)
{
    return HAFS_NOT_SUPPORTED;
}

void ReleaseUsbKey(int) {}

unsigned long TransmitUsb(const DIDU_DEV &, const uint8_t *, size_t, unsigned long,
                          std::vector<uint8_t> &, Answer &)
{
    return HAFS_NOT_SUPPORTED;
}
