#pragma once

#include "didu/testkit/command_channel.h"
#include "didu/testkit/key_hardware.h"
#include "didu/testkit/newer/newer_firmware.h"

#include <mutex>

// A key of the newer generation: takes SCSI commands and hands APDUs to its firmware.
class NewerKey : public KeyHardware
{
public:
    struct Settings
    {
        NewerFirmware::Settings firmware;
        bool bulkTransfers = true;
    };

    NewerKey(const Settings &settings, FaultPlan &faults, PowerSupply &power,
             std::function<void()> pullOut);

    ScsiAnswer Execute(const ScsiCommand &command) override;
    void PowerUp() override;
    RandomSource &Random() override { return m_firmware.Random(); }
    bool Plant(const std::string &folder, const std::string &name, const Bytes &data) override;

private:
    ScsiAnswer MoveInBulk(const ScsiCommand &command);

    const bool m_bulkTransfers;
    std::mutex m_mutex;
    NewerFirmware m_firmware;
    CommandChannel m_channel;
};
