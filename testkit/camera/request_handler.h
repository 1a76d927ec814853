#pragma once

#include <memory>
#include <umockdev.h>

// A device node below the system-call line. All calls come on umockdev's thread.
class DeviceNode
{
public:
    virtual ~DeviceNode() = default;

    // Each program's open descriptor is a client.
    virtual void Connected(const void *client) = 0;
    virtual void Vanished(const void *client) = 0;
    // Answers 0 or an error number; the argument is the program's, read and written back.
    virtual int Answer(unsigned long request, void *argument, const void *client) = 0;
    // Takes over a request that Answer met with EAGAIN, to complete it later; false when EAGAIN is
    // the answer.
    virtual bool Postpone(UMockdevIoctlClient *client, UMockdevIoctlData *argument) = 0;
};

// Connects a node to umockdev. The handler keeps the node alive while any program has it open.
UMockdevIoctlBase *NewRequestHandler(std::shared_ptr<DeviceNode> node);
