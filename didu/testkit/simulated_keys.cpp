#include "didu/testkit/simulated_keys.h"

#include "didu/testkit/machine/key_files.h"
#include "didu/testkit/newer/newer_key.h"
#include "didu/testkit/older/card/simulated_card_system.h"
#include "didu/testkit/older/shared_secrets.h"
#include "didu/testkit/older/usb_functions.h"
#include "didu/transport/key_wire.h"
#include "testkit/machine/own_folders.h"
#include "testkit/machine/simulated_machine.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <openssl/crypto.h>
#include <thread>

class SimulatedKey::Private
{
public:
    SimulatedKeyOptions options;
    FaultPlan faults;
    PowerSupply power;
    UsbIdentity identity;
    KeyNodeKind nodeKind = KeyNodeKind::ScsiGeneric;
    std::string inquiry; // as the kernel shows it
    std::shared_ptr<KeyHardware> hardware;
    std::shared_ptr<UsbFunction> usb; // speaks for the hardware where programs come over USB

    mutable std::mutex mutex; // guards what is there while it is plugged in
    int number = -1;
    std::unique_ptr<KeyFiles> files;
    std::shared_ptr<KeyNode> node;

    void MakeNewer(const std::function<void()> &pullOut);
    void MakeOlder(size_t index, const std::function<void()> &pullOut);
    std::shared_ptr<KeyNode> NewNode() const;
    // From the key's own side, in the middle of a command: nothing gets through any more.
    std::shared_ptr<KeyNode> GoDead()
    {
        std::lock_guard lock(mutex);
        if (node)
            node->Unplug();
        return node;
    }
};

void SimulatedKey::Private::MakeNewer(const std::function<void()> &pullOut)
{
    DescribeUsbKey(UsbKind::BulkOnly, identity);
    identity.pid = "4500"; // no older key
    identity.driver = "usb-storage";
    inquiry = std::string(key_wire::kInquiryVendor) + key_wire::kInquiryProduct;
    NewerKey::Settings settings;
    settings.firmware = {options.serial, options.newer.hiddenAreaInKiB};
    settings.bulkTransfers = options.newer.bulkTransfers;
    hardware = std::make_shared<NewerKey>(settings, faults, power, pullOut);
}

void SimulatedKey::Private::MakeOlder(size_t index, const std::function<void()> &pullOut)
{
    const OlderKeyOptions &older = *options.older;
    OlderKey::Settings settings;
    settings.kind = older.kind;
    settings.shortFrames = older.shortFrames;
    settings.type = older.type;
    settings.serial = {0x01, 0x02, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, static_cast<uint8_t>(index)};
    settings.customSerial = older.customSerial;
    settings.flash = older.flash;
    settings.sectors = older.sectors;
    settings.sectorsInPage = older.sectorsInPage;
    settings.secureSectors = older.secureSectors;
    if (older.hasCardSystem)
        settings.cardSystem = [=](const CardSystem::Chip &chip) {
            return std::make_unique<SimulatedCardSystem>(
                SimulatedCardSystem::Settings{older.chip, static_cast<uint8_t>(older.cardVersion),
                                              older.formatted},
                chip);
        };
    const auto key = std::make_shared<OlderKey>(settings, faults, power, pullOut);
    hardware = key;

    const bool isScsi = older.connection <= OlderKeyOptions::CdDrive;
    const auto kind = isScsi
                          ? UsbKind::BulkOnly
                          : static_cast<UsbKind>(older.connection - OlderKeyOptions::UsbBulkOnly);
    DescribeUsbKey(kind, identity);
    if (isScsi) {
        identity.driver = "usb-storage";
        nodeKind = older.connection == OlderKeyOptions::CdDrive ? KeyNodeKind::CdDrive
                                                                : KeyNodeKind::ScsiGeneric;
    } else {
        nodeKind = KeyNodeKind::Usb;
        usb = MakeUsbFunction(kind, key);
    }
}

std::shared_ptr<KeyNode> SimulatedKey::Private::NewNode() const
{
    if (usb)
        return std::make_shared<UsbNode>(usb);
    return std::make_shared<ScsiNode>(hardware);
}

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
    d->hardware->PowerUp();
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
    d->hardware->Random().Queue(bytes);
}

bool SimulatedKey::Plant(const std::string &folder, const std::string &name, const Bytes &data)
{
    return d->hardware->Plant(folder, name, data);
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
    int lastAddress = 1; // on the USB bus; never given twice

    // Keys that died in the middle of a command are taken away by a thread of its own: the one that
    // serves commands can't wait for itself.
    void PullOutSoon(SimulatedKey::Private &key);
    void PullOut();
    std::mutex dyingMutex;
    std::condition_variable wake;
    struct Dying
    {
        SimulatedKey::Private *key;
        std::shared_ptr<KeyNode> node; // tells whether it was plugged in anew since
    };
    std::deque<Dying> dying;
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
    // That thread may outlive OpenSSL, which then can't give back what it holds for it.
    machine.CallOnDeviceThread([] { OPENSSL_thread_stop(); });
}

void SimulatedKeys::Private::PullOutSoon(SimulatedKey::Private &key)
{
    const std::shared_ptr<KeyNode> node = key.GoDead();
    std::lock_guard lock(dyingMutex);
    dying.push_back({&key, node});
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
        const Dying dead = dying.front();
        dying.pop_front();
        lock.unlock();
        {
            std::lock_guard desk(mutex);
            if (dead.key->node == dead.node)
                Disconnect(*dead.key);
        }
        lock.lock();
    }
}

SimulatedKeys::SimulatedKeys(Surroundings surroundings)
{
    if (surroundings == OfItsOwn)
        UseOwnFolders({"/run/lock", "/dev/shm"});
    // Before the machine has its thread, which reads the environment.
    setenv("DIDU_LEGACYKEY_SETTINGS", ExampleSecretsFile().c_str(), 0);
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
    data->identity.name = "Security Key";
    data->identity.serial = data->options.serial;
    data->identity.port = data->options.port;
    if (options.older)
        data->MakeOlder(d->keys.size() + 1, pullOut);
    else
        data->MakeNewer(pullOut);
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
    key.power.Restore();
    key.hardware->PowerUp();
    const int number = FreeNumber();
    key.identity.number = ++lastAddress;
    const std::shared_ptr<KeyNode> node = key.NewNode();
    machine.Attach(KeyFiles::NodeOf(key.identity, key.nodeKind, number), node);
    auto files =
        std::make_unique<KeyFiles>(machine.Root(), key.identity, key.nodeKind, number, key.inquiry);
    const std::vector<std::string> devices = files->Devices();
    {
        std::lock_guard lock(key.mutex);
        key.number = number;
        key.files = std::move(files);
        key.node = node;
    }
    for (const std::string &device : devices)
        machine.Announce(device, "add");
}

void SimulatedKeys::Private::Disconnect(SimulatedKey::Private &key)
{
    key.GoDead();
    std::unique_ptr<KeyFiles> files;
    std::shared_ptr<KeyNode> node;
    {
        std::lock_guard lock(key.mutex);
        files.swap(key.files);
        node.swap(key.node);
        key.number = -1;
    }
    if (!files)
        return;
    machine.Detach(files->Node());
    for (auto device = files->Devices().rbegin(); device != files->Devices().rend(); ++device)
        machine.Announce(*device, "remove");
}
