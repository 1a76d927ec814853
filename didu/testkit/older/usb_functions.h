#pragma once

#include "didu/testkit/machine/usb_node.h"
#include "didu/testkit/older/older_key.h"
#include "testkit/machine/usb_device_files.h"

// Older keys that programs talk to over USB, without the kernel's SCSI driver between them.

enum class UsbKind
{
    BulkOnly, // SCSI commands in the wrappers of USB mass storage
    Hid,      // feature reports
    Ccid,     // a card reader's messages
};

std::shared_ptr<UsbFunction> MakeUsbFunction(UsbKind kind, std::shared_ptr<OlderKey> key);

// Vendor, product, interface and descriptors of such a key.
void DescribeUsbKey(UsbKind kind, UsbIdentity &identity);
