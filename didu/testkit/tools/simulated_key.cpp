// Runs a program on a machine with simulated security keys, and lets scripts pull them out, restart
// them and make them fail.

#include "didu/testkit/bytes.h"
#include "didu/testkit/simulated_keys.h"
#include "testkit/machine/steered_run.h"

#include <cstdlib>
#include <functional>
#include <iostream>
#include <map>
#include <sstream>

namespace
{

const char kUsage[] = R"(Try everything that needs a security key without having one.

  simulated-key [options] -- COMMAND [ARGUMENT...]
      runs COMMAND on a machine whose only security keys are simulated
  simulated-key [--control PATH] --tell ORDER...
      gives an order while that command runs

For example, a shell in which every program finds a key, and another terminal that pulls it out:

  simulated-key -- bash
  simulated-key --tell unplug

Options:
  --key newer            a key of the newer generation (this is the default)
  --key older            a key of the older generation
  --control PATH         where orders are taken; COMMAND finds it by itself
  --shared               let COMMAND see the machine's own /run/lock, /dev/shm and System V IPC, where
                         the libraries keep what they know of keys; else it has empty ones of its own

Options of the key that was named last; repeat --key for several:
  --serial TEXT          serial number of the USB device; "-" for a key without one
  --no-bulk              newer key: it has no channel for bulk transfers
  --hidden-area NUMBER   newer key: size of its hidden area in KiB (default 16384)
  --flash FILE           older key: keep its flash memory in this file; hafsck checks it
  --sectors NUMBER       older key: size of its flash memory, hidden area included, in units of 512
                         bytes (default 1048576)
  --type NUMBER          older key: 1 (default), 2 or 3, as its chip frames answers
  --short-frames         older key: frames of 250 bytes instead of 4096
  --custom-serial TEXT   older key: the serial number that its vendor wrote on it
  --chip NAME            older key: its chip, by which programs know its limits: HS08K, BHZ-S03,
                         Core3310, CIU98320 or any other
  --card-version NUMBER  older key: 35 (default), or 34 for one that takes new PINs in the clear
  --connection HOW       older key: sg (default) or sr for the kernel's SCSI nodes;
                         bulk, hid or ccid for a key that only libusb reaches

Keys come without applications: SKF_CreateApplication makes the first. The hidden area of both
generations opens with the PIN 12345678. On an older key it must be formatted first, and the first
application brings a new PIN for it, that of its user. The key for device authentication is the text
1234567812345678 on newer keys, 7390215473902154 on older ones. What is stored on a key lasts until
COMMAND ends, except in a flash file. Programs for older keys find the secrets that they share with a
key in the file that DIDU_LEGACYKEY_SETTINGS names.

Orders; "2:" before one means the second key ("2:unplug"), and so on:
  unplug, plug           the key's plug
  reboot                 its firmware starts anew, while the key stays plugged in
  random HEX             the next random numbers, to recompute published examples
  power-cut PAGES        the power goes when so many more flash pages were written
  plant FOLDER NAME      a file of any name in the hidden area, even "../x"
  count [CODE]           how many commands came, or how many of this one
  reset-counts
  faults-over            forget the faults that are still planned

Faults; CODE is a command's INS and P1 in hex, such as 0723, or "any":
  status CODE WORD       refuse it with this status word
  lose CODE              do it, but let its answer get lost
  delay CODE MS          need so many milliseconds for it
  unplug-at CODE         do it, and be pulled out before the answer
  reboot-at CODE         restart instead of doing it
Each happens once. Add "after N" to let N pass before, "every N" for each Nth only, and "times N" for
more than one (0: for ever):

  simulated-key --tell lose 0723 every 5 times 0
)";

const Steering kSteering = {"simulated-key", "SIMULATED_KEY_CONTROL", ""};

struct Arguments
{
    std::vector<SimulatedKeyOptions> keys;
    Steering steering = kSteering;
    bool shared = false;
    std::vector<std::string> order;
    std::vector<char *> command;
};

OlderKeyOptions::Connection ConnectionCalled(const std::string &name)
{
    static const std::map<std::string, OlderKeyOptions::Connection> connections = {
        {"sg", OlderKeyOptions::ScsiGeneric},
        {"sr", OlderKeyOptions::CdDrive},
        {"bulk", OlderKeyOptions::UsbBulkOnly},
        {"hid", OlderKeyOptions::UsbHid},
        {"ccid", OlderKeyOptions::UsbCcid}};
    const auto found = connections.find(name);
    if (found == connections.end())
        Complain(kSteering, "keys aren't connected by \"" + name + "\"; see --help");
    return found->second;
}

// Takes the options that come before the command or the order.
class OptionReader
{
public:
    explicit OptionReader(Arguments &arguments) : m_arguments(arguments) {}

    bool TakeAlone(const std::string &option)
    {
        const std::map<std::string, std::function<void()>> known = {
            {"--shared", [&] { m_arguments.shared = true; }},
            {"--no-bulk", [&] { Key().newer.bulkTransfers = false; }},
            {"--short-frames", [&] { Older().shortFrames = true; }},
        };
        const auto found = known.find(option);
        if (found != known.end())
            found->second();
        return found != known.end();
    }

    bool TakeWithValue(const std::string &option, const std::string &value)
    {
        const std::map<std::string, std::function<void()>> known = {
            {"--key", [&] { AddKey(value); }},
            {"--control", [&] { m_arguments.steering.control = value; }},
            {"--serial",
             [&] {
                 Key().serial = value;
                 Key().hasSerial = value != "-";
             }},
            {"--hidden-area", [&] { Key().newer.hiddenAreaInKiB = Positive(value, 1u << 21); }},
            {"--flash", [&] { Older().flash = value; }},
            {"--sectors", [&] { Older().sectors = Positive(value, 1u << 31); }},
            {"--type", [&] { Older().type = static_cast<int>(Positive(value, 3)); }},
            {"--custom-serial", [&] { Older().customSerial = value; }},
            {"--chip", [&] { Older().chip = value; }},
            {"--card-version",
             [&] { Older().cardVersion = static_cast<int>(Positive(value, 255)); }},
            {"--connection", [&] { Older().connection = ConnectionCalled(value); }},
        };
        const auto found = known.find(option);
        if (found != known.end())
            found->second();
        return found != known.end();
    }

    SimulatedKeyOptions &Key()
    {
        if (m_arguments.keys.empty())
            m_arguments.keys.emplace_back();
        return m_arguments.keys.back();
    }

private:
    OlderKeyOptions &Older()
    {
        if (!Key().older)
            Complain(kSteering, "that option is one of older keys: name one by --key older");
        return *Key().older;
    }

    void AddKey(const std::string &kind)
    {
        if (kind != "newer" && kind != "older")
            Complain(kSteering, "there are no keys of the kind \"" + kind + "\"; see --help");
        m_arguments.keys.emplace_back();
        if (kind == "older")
            m_arguments.keys.back().older.emplace();
    }

    static unsigned Positive(const std::string &text, unsigned long most)
    {
        char *end = nullptr;
        const unsigned long number = std::strtoul(text.c_str(), &end, 10);
        if (*end || number < 1 || number > most)
            Complain(kSteering, text + " is out of range here");
        return static_cast<unsigned>(number);
    }

    Arguments &m_arguments;
};

Arguments Parse(int argc, char **argv)
{
    Arguments arguments;
    OptionReader reader(arguments);
    for (int i = 1; i < argc; ++i) {
        const std::string option = argv[i];
        if (option == "--help") {
            std::cout << kUsage;
            std::exit(0);
        }
        if (option == "--") {
            arguments.command.assign(argv + i + 1, argv + argc);
            break;
        }
        if (option == "--tell") {
            arguments.order.assign(argv + i + 1, argv + argc);
            break;
        }
        if (!reader.TakeAlone(option) && (++i == argc || !reader.TakeWithValue(option, argv[i])))
            Complain(kSteering, option + " wants a value, or is unknown; see --help");
    }
    reader.Key(); // one at least
    return arguments;
}

// A word that is no number of this kind is a complaint.
struct NoNumber
{
    std::string word;
};

int Number(const std::string &word, int base)
{
    size_t end = 0;
    try {
        const int number = std::stoi(word, &end, base);
        if (end == word.size())
            return number;
    } catch (const std::logic_error &) {
    }
    throw NoNumber{word};
}

int CommandCode(const std::string &word)
{
    return word == "any" ? KeyFault::kAnyCommand : Number(word, 16);
}

Bytes RandomFrom(const std::string &text)
{
    Bytes bytes;
    for (size_t i = 0; i < text.size(); i += 2)
        bytes.push_back(static_cast<uint8_t>(Number(text.substr(i, 2), 16)));
    return bytes;
}

std::string CountsOf(const SimulatedKey &key)
{
    std::ostringstream text;
    text << std::hex << std::uppercase;
    for (const auto &[command, count] : key.Counts()) {
        text.width(4);
        text.fill('0');
        text << command << " " << std::dec << count << std::hex << "\n";
    }
    const std::string lines = text.str();
    return lines.substr(0, lines.size() - !lines.empty());
}

// What a person could do to the keys.
class Hand
{
public:
    Hand(const std::vector<SimulatedKeyOptions> &keys, SimulatedKeys::Surroundings surroundings)
        : m_ports(surroundings)
    {
        for (const SimulatedKeyOptions &options : keys)
            m_keys.push_back(&m_ports.PlugIn(options));
    }

    OrderAnswer Obey(std::vector<std::string> order)
    {
        size_t index = 1;
        try {
            const size_t colon = order[0].find(':');
            if (colon != std::string::npos) {
                index = static_cast<size_t>(Number(order[0].substr(0, colon), 10));
                order[0].erase(0, colon + 1);
                if (order[0].empty()) // a blank stood behind it
                    order.erase(order.begin());
            }
            if (index < 1 || index > m_keys.size())
                return OrderAnswer::Refused("there is no such key");
            if (order.empty())
                return OrderAnswer::Refused("which order?");
            SimulatedKey &key = *m_keys[index - 1];
            return IsFault(order[0]) ? Plan(key, order) : Do(key, order);
        } catch (const NoNumber &no) {
            return OrderAnswer::Refused("\"" + no.word + "\" is no number here");
        }
    }

private:
    struct FaultWord
    {
        KeyFault::Kind kind;
        int valueBase; // 0: takes no value
    };
    static const std::map<std::string, FaultWord> &FaultWords()
    {
        static const std::map<std::string, FaultWord> words = {
            {"status", {KeyFault::Status, 16}},   {"lose", {KeyFault::LoseAnswer, 0}},
            {"delay", {KeyFault::Delay, 10}},     {"unplug-at", {KeyFault::Unplug, 0}},
            {"reboot-at", {KeyFault::Reboot, 0}},
        };
        return words;
    }
    static bool IsFault(const std::string &word) { return FaultWords().count(word) > 0; }

    static OrderAnswer Plan(SimulatedKey &key, const std::vector<std::string> &order)
    {
        const FaultWord &word = FaultWords().at(order[0]);
        const size_t fixed = word.valueBase ? 3 : 2;
        if (order.size() < fixed || (order.size() - fixed) % 2 != 0)
            return OrderAnswer::Refused("that fault needs other words; see --help");
        KeyFault fault;
        fault.kind = word.kind;
        fault.command = CommandCode(order[1]);
        if (word.valueBase)
            fault.value = Number(order[2], word.valueBase);
        const std::map<std::string, int KeyFault::*> details = {
            {"after", &KeyFault::after}, {"every", &KeyFault::every}, {"times", &KeyFault::times}};
        for (size_t i = fixed; i < order.size(); i += 2) {
            const auto detail = details.find(order[i]);
            if (detail == details.end())
                return OrderAnswer::Refused("I don't know \"" + order[i] + "\"");
            fault.*detail->second = Number(order[i + 1], 10);
        }
        key.Plan(fault);
        return OrderAnswer::Done();
    }

    OrderAnswer Do(SimulatedKey &key, const std::vector<std::string> &order)
    {
        struct Order
        {
            size_t words; // with its values
            std::function<void()> function;
        };
        const std::map<std::string, Order> orders = {
            {"unplug", {1, [&] { m_ports.Unplug(key); }}},
            {"plug", {1, [&] { m_ports.Replug(key); }}},
            {"reboot", {1, [&] { key.Reboot(); }}},
            {"random", {2, [&] { key.QueueRandom(RandomFrom(order[1])); }}},
            {"power-cut", {2, [&] { key.CutPowerAfter(Number(order[1], 10)); }}},
            {"plant", {3, [&] { key.Plant(order[1], order[2], Bytes(10, 'x')); }}},
            {"reset-counts", {1, [&] { key.ResetCounts(); }}},
            {"faults-over", {1, [&] { key.ForgetFaults(); }}},
        };
        if (order[0] == "count" && order.size() <= 2)
            return OrderAnswer::Done(order.size() == 1
                                         ? CountsOf(key)
                                         : std::to_string(key.Count(CommandCode(order[1]))));
        const auto found = orders.find(order[0]);
        if (found == orders.end() || found->second.words != order.size())
            return OrderAnswer::Refused("I don't understand that order; see --help");
        found->second.function();
        return OrderAnswer::Done();
    }

    SimulatedKeys m_ports;
    std::vector<SimulatedKey *> m_keys;
};

} // namespace

int main(int argc, char **argv)
{
    const Arguments arguments = Parse(argc, argv);
    if (!arguments.order.empty())
        return Tell(arguments.steering, arguments.order);
    if (arguments.command.empty())
        Complain(kSteering, "which command? See --help");
    NeedSimulationLibrary(arguments.steering, argv);
    SteeredRun run(arguments.steering);
    Hand hand(arguments.keys, arguments.shared ? SimulatedKeys::Shared : SimulatedKeys::OfItsOwn);
    return run.Run(arguments.command,
                   [&](const std::vector<std::string> &order) { return hand.Obey(order); });
}
