#pragma once

#include <memory>
#include <umockdev.h>

// A device node below the system-call line. All calls come on umockdev's thread, one for all nodes.
class DeviceNode
{
public:
    virtual ~DeviceNode() = default;

    // Each program's open descriptor is a client.
    virtual void Connected(const void *) {}
    virtual void Vanished(const void *) {}
    // Answers the client's request by umockdev_ioctl_client_complete, now or later.
    virtual void Handle(UMockdevIoctlClient *client) = 0;
};

// A node whose requests each carry one record, of the size that the request's number tells.
class RecordNode : public DeviceNode
{
public:
    // Answers 0 or an error number; the argument is the program's, read and written back.
    virtual int Answer(unsigned long request, void *argument, const void *client) = 0;
    // Takes over a request that Answer met with EAGAIN, to complete it later; false when EAGAIN is
    // the answer.
    virtual bool Postpone(UMockdevIoctlClient *client, UMockdevIoctlData *argument) = 0;

private:
    void Handle(UMockdevIoctlClient *client) final;
};

// Connects a node to umockdev. The handler keeps the node alive while any program has it open.
UMockdevIoctlBase *NewRequestHandler(std::shared_ptr<DeviceNode> node);
