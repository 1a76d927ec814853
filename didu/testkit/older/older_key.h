#pragma once

#include "didu/testkit/command_channel.h"
#include "didu/testkit/key_hardware.h"
#include "didu/testkit/older/card_system.h"
#include "didu/testkit/older/flash.h"

#include <memory>
#include <mutex>

// A key of the older generation: a card chip, and a flash memory whose sectors the host reads and
// writes once the hidden area's PIN is verified.
class OlderKey : public KeyHardware
{
public:
    struct Settings
    {
        std::string kind = "MSC"; // as its inquiry has it: "MSC", "HID" or "CCID"
        bool shortFrames = false; // 250 bytes instead of 4096
        int type = 1;             // 1 to 3: how it frames answers and addresses sectors
        Bytes serial;             // 8 bytes
        std::string customSerial; // up to 24 characters; empty: none
        std::string flash;        // its file; empty: one without name
        uint32_t sectors = 1 << 20;
        uint32_t sectorsInPage = 8;
        uint32_t secureSectors = 0; // of a disk that only the security officer opens
        MakeCardSystem cardSystem;  // none: the chip only guards the hidden area
    };

    OlderKey(const Settings &settings, FaultPlan &faults, PowerSupply &power,
             std::function<void()> pullOut);

    ScsiAnswer Execute(const ScsiCommand &command) override;
    void PowerUp() override;
    RandomSource &Random() override { return m_random; }
    bool Plant(const std::string &, const std::string &, const Bytes &) override { return false; }

    // An APDU as it is, for keys that don't wrap it in SCSI commands. The answer follows the same
    // rules as there.
    std::chrono::milliseconds Send(const uint8_t *command, size_t length);
    std::optional<Bytes> Fetch();
    // The frame in which a key with long frames sends its answer.
    static Bytes LongFrame(const Bytes &answer, int type);
    // The length of a padded APDU without its padding.
    static size_t UnpaddedLength(const uint8_t *command, size_t length);

private:
    Bytes Answer(const uint8_t *command, size_t length);
    std::optional<Bytes> AnswerOwn(const CardCommand &command);
    Bytes IdentityRecord() const;
    void Restart();

    ScsiAnswer TakeCommand(const ScsiCommand &command);
    ScsiAnswer GiveAnswer(const ScsiCommand &command);
    ScsiAnswer MoveSectors(const ScsiCommand &command);

    const Settings m_settings;
    std::mutex m_mutex;
    RandomSource m_random;
    Flash m_flash;
    CardLogin m_login;
    std::unique_ptr<CardSystem> m_cardSystem;
    CommandChannel m_channel;
};
