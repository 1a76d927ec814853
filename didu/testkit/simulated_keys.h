#pragma once

#include "didu/testkit/faults.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

// Security keys that exist only below the system-call line: the code under test finds them in /sys
// and /dev, and speaks to them as to real ones.
//
//     SimulatedKeys keys;                    // from here on the machine has no other keys
//     SimulatedKey &key = keys.PlugIn();     // one of the newer generation
//     key.Plan({KeyFault::LoseAnswer, 0x0723});
//
// The program needs LD_PRELOAD=libumockdev-preload.so.0 (room_tests(... SIMULATED) sets it).
// Programs that it starts see the same keys. All operations may be called from any thread.
//
// A newer key comes empty: no applications, and a hidden area whose PIN is "12345678", with ten
// tries. It takes new PINs of 6 to 16 bytes, in the hidden area 6 to 32. What is stored on a key
// outlives unplugging, but not the object.

// An older key comes with an empty flash memory behind the same PIN, and with a card system without
// applications. The user PIN of its first application is the hidden area's, too. Libraries share
// secrets with it: with the first such key, DIDU_LEGACYKEY_SETTINGS names their file to this
// program and those that it starts.

struct NewerKeyOptions
{
    bool bulkTransfers = true;
    unsigned hiddenAreaInKiB = 16 * 1024;
};

struct OlderKeyOptions
{
    enum Connection
    {
        ScsiGeneric, // /dev/sg0
        CdDrive,     // /dev/sr0 alone
        UsbBulkOnly, // no node but that of the USB device
        UsbHid,
        UsbCcid,
    };
    Connection connection = ScsiGeneric;
    std::string kind = "MSC"; // as its inquiry tells: "MSC", "HID" or "CCID"
    bool shortFrames = false; // 250 bytes instead of 4096
    int type = 1;             // 1 to 3: how it frames answers and addresses sectors
    std::string customSerial; // up to 24 characters; empty: none, only the chip's 8 bytes
    std::string flash;        // the file of its flash memory; empty: one without name
    unsigned sectors = 1 << 20;
    unsigned sectorsInPage = 8;
    unsigned secureSectors = 0; // of a disk for the security officer, who can only log in with one

    bool hasCardSystem = true;    // else it only guards its hidden area
    std::string chip = "SIMCHIP"; // its name, by which programs know its limits: "HS08K", ...
    int cardVersion = 35;         // up to 34 new PINs and keys come in the clear
    bool formatted = true;        // the card system, not the hidden area
};

struct SimulatedKeyOptions
{
    std::string port;   // "1", "2.1", ...; empty: a free one
    std::string serial; // of the USB device; empty: one of its own
    bool hasSerial = true;
    NewerKeyOptions newer;
    std::optional<OlderKeyOptions> older; // makes it a key of the older generation
};

class SimulatedKey
{
public:
    ~SimulatedKey();
    SimulatedKey(const SimulatedKey &) = delete;
    SimulatedKey &operator=(const SimulatedKey &) = delete;

    std::string Node() const;   // such as "/dev/sg0"; empty while it is unplugged
    std::string Serial() const; // empty when it has none

    void Reboot(); // its firmware starts anew; it stays plugged in

    void Plan(const KeyFault &fault);
    void ForgetFaults(); // those that are still planned
    // The power goes when so many more flash pages were written, as if the key were pulled out. It
    // is back when the key is plugged in again.
    void CutPowerAfter(long pages);
    long PagesWritten() const;

    // Commands since the beginning, or since the counts were reset; KeyFault says how they are
    // named.
    long Count(int command = KeyFault::kAnyCommand) const;
    std::map<int, long> Counts() const;
    void ResetCounts();

    // The next random numbers of the key: challenges, private keys, secret numbers of signatures.
    void QueueRandom(const std::vector<uint8_t> &bytes);
    // Puts a file into a folder of the hidden area under any name at all, also "../x".
    bool Plant(const std::string &folder, const std::string &name,
               const std::vector<uint8_t> &data);

    int OpenCount() const; // descriptors that programs hold open

private:
    friend class SimulatedKeys;
    class Private;
    explicit SimulatedKey(std::unique_ptr<Private> d);
    std::unique_ptr<Private> d;
};

// The machine's USB ports. One at a time in a process.
class SimulatedKeys
{
public:
    // The libraries keep what they know of keys in /run/lock, /dev/shm and System V IPC. So that
    // tests and people don't meet there, this program and those that it starts get empty ones of
    // their own, where the system allows it.
    enum Surroundings
    {
        OfItsOwn,
        Shared
    };
    explicit SimulatedKeys(Surroundings surroundings = OfItsOwn);
    ~SimulatedKeys();
    SimulatedKeys(const SimulatedKeys &) = delete;
    SimulatedKeys &operator=(const SimulatedKeys &) = delete;

    // The key stays the same object while it is unplugged and plugged in again; this object owns
    // it.
    SimulatedKey &PlugIn(const SimulatedKeyOptions &options = {});
    void Unplug(SimulatedKey &key);
    void Replug(SimulatedKey &key);

private:
    class Private;
    std::unique_ptr<Private> d;
};
