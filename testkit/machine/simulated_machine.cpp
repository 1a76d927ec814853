#include "testkit/machine/simulated_machine.h"

#include <filesystem>
#include <stdexcept>

#ifdef __SANITIZE_ADDRESS__
// The preloaded library comes before the sanitizer's.
extern "C" const char *__asan_default_options()
{
    return "verify_asan_link_order=0";
}
#endif

SimulatedMachine::SimulatedMachine() : m_testbed(umockdev_testbed_new())
{
    if (!umockdev_in_mock_environment())
        throw std::runtime_error("simulated devices need LD_PRELOAD=libumockdev-preload.so.0");
    gchar *root = umockdev_testbed_get_root_dir(m_testbed);
    m_root = root;
    g_free(root);
    std::filesystem::create_directories(m_root + "/dev/.node"); // hides the machine's own devices
}

SimulatedMachine::~SimulatedMachine()
{
    g_object_unref(m_testbed);
}

void SimulatedMachine::Attach(const std::string &node, std::shared_ptr<DeviceNode> device)
{
    UMockdevIoctlBase *handler = NewRequestHandler(std::move(device));
    umockdev_testbed_attach_ioctl(m_testbed, node.c_str(), handler, nullptr);
    g_object_unref(handler); // the testbed holds it
}

void SimulatedMachine::Detach(const std::string &node)
{
    umockdev_testbed_detach_ioctl(m_testbed, node.c_str(), nullptr);
}

void SimulatedMachine::Announce(const std::string &device, const std::string &action)
{
    umockdev_testbed_uevent(m_testbed, device.c_str(), action.c_str());
}
