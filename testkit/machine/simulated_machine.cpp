#include "testkit/machine/simulated_machine.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <mutex>
#include <stdexcept>

#ifdef __SANITIZE_ADDRESS__
// The preloaded library comes before the sanitizer's.
extern "C" const char *__asan_default_options()
{
    return "verify_asan_link_order=0";
}
#endif

#ifdef __SANITIZE_THREAD__
// These have ways of their own to hand work from thread to thread. Programs with Qt say more.
extern "C" __attribute__((weak)) const char *__tsan_default_suppressions()
{
    return "race:libglib\nrace:libumockdev\n";
}
#endif

// What umockdev knows of a node. It stays for good: umockdev ends programs that are just opening a
// node when its handler is taken away.
class SimulatedMachine::Socket : public DeviceNode
{
public:
    void Plug(std::shared_ptr<DeviceNode> device)
    {
        std::lock_guard lock(m_mutex);
        m_device = std::move(device);
    }

    void Connected(const void *client) override
    {
        std::shared_ptr<DeviceNode> device;
        {
            std::lock_guard lock(m_mutex);
            device = m_device;
            if (!m_thread)
                m_thread = g_main_context_ref_thread_default();
        }
        if (device)
            device->Connected(client);
        m_opened[client] = std::move(device);
    }

    void Vanished(const void *client) override
    {
        const auto found = m_opened.find(client);
        if (found == m_opened.end())
            return; // after the end
        if (found->second)
            found->second->Vanished(client);
        m_opened.erase(found);
    }

    // The machine ends, whoever has the node open. On the devices' thread.
    void Close()
    {
        Plug(nullptr);
        while (!m_opened.empty())
            Vanished(m_opened.begin()->first);
    }

    void Handle(UMockdevIoctlClient *client) override
    {
        const auto found = m_opened.find(client);
        const std::shared_ptr<DeviceNode> device =
            found == m_opened.end() ? nullptr : found->second;
        if (device)
            device->Handle(client);
        else
            umockdev_ioctl_client_complete(client, -1, ENODEV);
    }

    GMainContext *Thread()
    {
        std::lock_guard lock(m_mutex);
        return m_thread;
    }

private:
    std::mutex m_mutex;
    GMainContext *m_thread = nullptr;     // where calls come from; lives as long as the process
    std::shared_ptr<DeviceNode> m_device; // whoever opens the node gets this one
    std::map<const void *, std::shared_ptr<DeviceNode>> m_opened; // only umockdev's thread
};

// umockdev starts a thread that reads the environment, and only then sets its variable. Adding one
// moves the environment away under that thread; changing one doesn't.
static UMockdevTestbed *NewTestbed()
{
    setenv("UMOCKDEV_DIR", "", 0);
    return umockdev_testbed_new();
}

SimulatedMachine::SimulatedMachine() : m_testbed(NewTestbed())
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
    // Devices have threads of their own, which must not outlive the program's libraries.
    CallOnDeviceThread([this] {
        for (const auto &[node, socket] : m_sockets)
            socket->Close();
    });
    g_object_unref(m_testbed);
}

void SimulatedMachine::Attach(const std::string &node, std::shared_ptr<DeviceNode> device)
{
    std::shared_ptr<Socket> &socket = m_sockets[node];
    if (socket)
        return socket->Plug(std::move(device));
    socket = std::make_shared<Socket>();
    socket->Plug(std::move(device));
    UMockdevIoctlBase *handler = NewRequestHandler(socket);
    umockdev_testbed_attach_ioctl(m_testbed, node.c_str(), handler, nullptr);
    g_object_unref(handler); // the testbed holds it
}

void SimulatedMachine::Detach(const std::string &node)
{
    m_sockets.at(node)->Plug(nullptr);
}

void SimulatedMachine::CallOnDeviceThread(std::function<void()> function)
{
    GMainContext *thread = nullptr;
    for (const auto &[node, socket] : m_sockets)
        if (!thread)
            thread = socket->Thread();
    if (!thread)
        return;
    using Task = std::packaged_task<void()>;
    auto *task = new Task(std::move(function));
    const std::future<void> done = task->get_future();
    g_main_context_invoke(
        thread,
        [](gpointer data) -> gboolean {
            const std::unique_ptr<Task> own(static_cast<Task *>(data));
            (*own)();
            return G_SOURCE_REMOVE;
        },
        task);
    done.wait();
}

void SimulatedMachine::Announce(const std::string &device, const std::string &action)
{
    umockdev_testbed_uevent(m_testbed, device.c_str(), action.c_str());
}
