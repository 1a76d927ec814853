#include "didu/testkit/simulated_keys.h"

#include "didu/testkit/machine/key_files.h"
#include "didu/testkit/newer/newer_port.h"
#include "testkit/machine/own_folders.h"
#include "testkit/machine/simulated_machine.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <thread>

class SimulatedKey::Private
{
public:
    SimulatedKeyOptions options;
    FaultPlan faults;
    PowerSupply power;
    std::shared_ptr<NewerPort> port;

    mutable std::mutex mutex; // guards what is there while it is plugged in
    int number = -1;
    std::unique_ptr<KeyFiles> files;
    std::shared_ptr<ScsiNode> node;

    // From the key's own side, in the middle of a command: nothing gets through any more.
    void GoDead()
    {
        std::lock_guard lock(mutex);
        if (node)
            node->Unplug();
    }
};

SimulatedKey::SimulatedKey(std::unique_ptr<Private> d) : d(std::move(d)) {}

SimulatedKey::~SimulatedKey() = default;

std::string SimulatedKey::Node() const
{
    std::lock_guard lock(d->mutex);
    return d->files ? d->files->Node() : "";
}

std::string SimulatedKey::Serial() const
{
    return d->options.serial;
}

void SimulatedKey::Reboot()
{
    d->port->PowerUp();
}

void SimulatedKey::Plan(const KeyFault &fault)
{
    d->faults.Add(fault);
}

void SimulatedKey::ForgetFaults()
{
    d->faults.Clear();
}

void SimulatedKey::CutPowerAfter(long pages)
{
    d->power.CutAfter(pages);
}

long SimulatedKey::PagesWritten() const
{
    return d->power.PagesWritten();
}

long SimulatedKey::Count(int command) const
{
    return d->faults.Count(command);
}

std::map<int, long> SimulatedKey::Counts() const
{
    return d->faults.Counts();
}

void SimulatedKey::ResetCounts()
{
    d->faults.ResetCounts();
}

void SimulatedKey::QueueRandom(const Bytes &bytes)
{
    d->port->WithFirmware([&](NewerFirmware &firmware) { firmware.Random().Queue(bytes); });
}

bool SimulatedKey::Plant(const std::string &folder, const std::string &name, const Bytes &data)
{
    return d->port->WithFirmware(
        [&](NewerFirmware &firmware) { return firmware.Files().Plant(folder, name, data); });
}

int SimulatedKey::OpenCount() const
{
    std::lock_guard lock(d->mutex);
    return d->node ? d->node->OpenCount() : 0;
}

class SimulatedKeys::Private
{
public:
    Private() : hand([this] { PullOut(); }) {}
    ~Private();

    void Connect(SimulatedKey::Private &key);
    void Disconnect(SimulatedKey::Private &key);
    int FreeNumber() const;
    std::string FreePort() const;

    std::mutex mutex;
    SimulatedMachine machine;
    std::vector<std::unique_ptr<SimulatedKey>> keys;

    // Keys that died in the middle of a command are taken away by a thread of its own: the one that
    // serves commands can't wait for itself.
    void PullOutSoon(SimulatedKey::Private &key);
    void PullOut();
    std::mutex dyingMutex;
    std::condition_variable wake;
    std::deque<SimulatedKey::Private *> dying;
    bool stop = false;
    std::thread hand;
};

SimulatedKeys::Private::~Private()
{
    {
        std::lock_guard lock(dyingMutex);
        stop = true;
    }
    wake.notify_all();
    hand.join();
    for (const auto &key : keys)
        Disconnect(*key->d);
}

void SimulatedKeys::Private::PullOutSoon(SimulatedKey::Private &key)
{
    key.GoDead();
    std::lock_guard lock(dyingMutex);
    dying.push_back(&key);
    wake.notify_all();
}

void SimulatedKeys::Private::PullOut()
{
    std::unique_lock lock(dyingMutex);
    while (!stop) {
        if (dying.empty()) {
            wake.wait(lock);
            continue;
        }
        SimulatedKey::Private *key = dying.front();
        lock.unlock();
        {
            std::lock_guard desk(mutex);
            Disconnect(*key);
        }
        lock.lock();
        dying.pop_front();
    }
}

SimulatedKeys::SimulatedKeys()
{
    UseOwnFolders({"/run/lock", "/dev/shm"});
    d = std::make_unique<Private>();
}

SimulatedKeys::~SimulatedKeys() = default;

int SimulatedKeys::Private::FreeNumber() const
{
    int number = 0;
    const auto taken = [&](const std::unique_ptr<SimulatedKey> &key) {
        return key->d->number == number;
    };
    while (std::any_of(keys.begin(), keys.end(), taken))
        ++number;
    return number;
}

std::string SimulatedKeys::Private::FreePort() const
{
    int port = 1;
    const auto taken = [&](const std::unique_ptr<SimulatedKey> &key) {
        return key->d->options.port == std::to_string(port);
    };
    while (std::any_of(keys.begin(), keys.end(), taken))
        ++port;
    return std::to_string(port);
}

SimulatedKey &SimulatedKeys::PlugIn(const SimulatedKeyOptions &options)
{
    std::lock_guard lock(d->mutex);
    std::unique_ptr<SimulatedKey> key(new SimulatedKey(std::make_unique<SimulatedKey::Private>()));
    SimulatedKey::Private *data = key->d.get();
    data->options = options;
    if (options.port.empty())
        data->options.port = d->FreePort();
    if (options.serial.empty()) {
        char serial[16];
        snprintf(serial, sizeof serial, "SIM%05zu", d->keys.size() + 1);
        data->options.serial = serial;
    }
    if (!options.hasSerial)
        data->options.serial.clear();

    const auto pullOut = [this, data] { d->PullOutSoon(*data); };
    data->power.OnCut(pullOut);
    NewerPort::Settings settings;
    settings.firmware = {data->options.serial, options.hiddenAreaInKiB};
    settings.bulkTransfers = options.bulkTransfers;
    data->port = std::make_shared<NewerPort>(settings, data->faults, data->power, pullOut);
    d->keys.push_back(std::move(key));
    d->Connect(*data);
    return *d->keys.back();
}

void SimulatedKeys::Unplug(SimulatedKey &key)
{
    std::lock_guard lock(d->mutex);
    d->Disconnect(*key.d);
}

void SimulatedKeys::Replug(SimulatedKey &key)
{
    std::lock_guard lock(d->mutex);
    d->Disconnect(*key.d);
    d->Connect(*key.d);
}

void SimulatedKeys::Private::Connect(SimulatedKey::Private &key)
{
    UsbIdentity identity;
    identity.vid = "3a59";
    identity.pid = "4500";
    identity.name = "Security Key";
    identity.serial = key.options.serial;
    identity.port = key.options.port;
    identity.interfaceClass = "08";
    identity.interfaceId = "ic08isc06ip50";
    identity.driver = "usb-storage";

    key.power.Restore();
    key.port->PowerUp();
    const int number = FreeNumber();
    auto files =
        std::make_unique<KeyFiles>(machine.Root(), identity, "DIDU", "SecurityKey", number);
    const auto node = std::make_shared<ScsiNode>(key.port);
    machine.Attach(files->Node(), node);
    const std::string usbDevice = files->UsbDevice(), nodeDevice = files->NodeDevice();
    {
        std::lock_guard lock(key.mutex);
        key.number = number;
        key.files = std::move(files);
        key.node = node;
    }
    machine.Announce(usbDevice, "add");
    machine.Announce(nodeDevice, "add");
}

void SimulatedKeys::Private::Disconnect(SimulatedKey::Private &key)
{
    key.GoDead();
    std::unique_ptr<KeyFiles> files;
    std::shared_ptr<ScsiNode> node;
    {
        std::lock_guard lock(key.mutex);
        files.swap(key.files);
        node.swap(key.node);
        key.number = -1;
    }
    if (!files)
        return;
    const std::string usbDevice = files->UsbDevice(), nodeDevice = files->NodeDevice();
    machine.Detach(files->Node());
    machine.Announce(nodeDevice, "remove");
    machine.Announce(usbDevice, "remove");
}
