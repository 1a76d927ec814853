#pragma once

#include "didu/testkit/faults.h"
#include "didu/testkit/machine/scsi_node.h"
#include "didu/testkit/newer/newer_firmware.h"

#include <mutex>

// The USB side of a newer key: takes SCSI commands, hands APDUs to the firmware and holds its
// answer until it is fetched. There is one answer for the whole key: whoever fetches gets it, once.
class NewerPort : public ScsiDevice
{
public:
    struct Settings
    {
        NewerFirmware::Settings firmware;
        bool bulkTransfers = true;
    };

    NewerPort(const Settings &settings, FaultPlan &faults, PowerSupply &power,
              std::function<void()> pullOut);

    ScsiAnswer Execute(const ScsiCommand &command) override;
    void PowerUp();
    // For whatever concerns the firmware directly, from any thread.
    template <class Function>
    auto WithFirmware(Function function)
    {
        std::lock_guard lock(m_mutex);
        return function(m_firmware);
    }

private:
    ScsiAnswer Inquire(const ScsiCommand &command) const;
    ScsiAnswer TakeCommand(const ScsiCommand &command);
    ScsiAnswer GiveAnswer(const ScsiCommand &command);
    ScsiAnswer MoveInBulk(const ScsiCommand &command);
    bool MeetsFault(int code, ScsiAnswer &answer, FaultPlan::Verdict &verdict);

    const bool m_bulkTransfers;
    FaultPlan &m_faults;
    const std::function<void()> m_pullOut;
    std::mutex m_mutex;
    NewerFirmware m_firmware;
    Bytes m_answer;
    bool m_answerLost = false;
};
