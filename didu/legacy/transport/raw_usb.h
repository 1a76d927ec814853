#pragma once

#include "didu/legacy/transport/frames.h"
#include "didu/legacy/transport/open_keys.h"

// Keys that no SCSI node answers for, reached with libusb. The build without libusb has none.

// Where the node search looks: the first kind that has a key hides the others.
struct NodeKind
{
    const char *prefix; // "/dev/sg"
    int number;         // of nodes
};
extern const std::vector<NodeKind> kNodeKinds;

unsigned long MyListDevs(); // brings the device list up to date
unsigned long MyConnectDev(const char *path, int *handle);
unsigned long MyDisconnectDev(int handle);

// Nobody else can exchange anything with the key in between. Waits for it.
unsigned long ClaimUsbKey(int handle);
void ReleaseUsbKey(int handle);

// One exchange with a claimed key. The frame holds what the answer is a view of.
unsigned long TransmitUsb(const DIDU_DEV &device, const uint8_t *command, size_t length,
                          unsigned long timeOutMode, std::vector<uint8_t> &frame, Answer &answer);
