#pragma once

#include "testkit/machine/request_handler.h"

#include <functional>
#include <map>
#include <memory>
#include <string>

// From its making on, this program and those that it starts see no devices of the real machine but
// only those that are declared below the root folder. One at a time in a process.
//
// The program needs LD_PRELOAD=libumockdev-preload.so.0 (room_tests(... SIMULATED) sets it).
class SimulatedMachine
{
public:
    SimulatedMachine(); // throws std::runtime_error without the preloaded library
    ~SimulatedMachine();
    SimulatedMachine(const SimulatedMachine &) = delete;
    SimulatedMachine &operator=(const SimulatedMachine &) = delete;

    const std::string &Root() const { return m_root; }

    // Requests on descriptors of the node ("/dev/video0") go to the device that was attached when
    // it was opened, also when that is detached by now. Attach a device before its node can be
    // seen.
    void Attach(const std::string &node, std::shared_ptr<DeviceNode> device);
    void Detach(const std::string &node);
    // Has the thread that serves the devices call the function, and waits for it. Does nothing when
    // no device was ever opened.
    void CallOnDeviceThread(std::function<void()> function);
    // Tells the programs that listen to udev; the action is "add" or "remove".
    void Announce(const std::string &device, const std::string &action);

private:
    UMockdevTestbed *m_testbed = nullptr;
    std::string m_root;
    class Socket;
    std::map<std::string, std::shared_ptr<Socket>> m_sockets; // by node
};
