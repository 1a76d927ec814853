#pragma once

#include "didu/testkit/older/card/card_keys.h"
#include "didu/testkit/older/card/card_raw_area.h"
#include "didu/testkit/older/card/card_sm9.h"
#include "didu/testkit/older/card_system.h"

#include <map>
#include <string>

// The card system of the older keys' chips: applications with their PINs, files, keys and ciphers.
class SimulatedCardSystem : public CardSystem
{
public:
    struct Settings
    {
        std::string chip = "SIMCHIP"; // its name, by which programs know its limits
        uint8_t version = 35;         // up to 34 PINs and keys come in the clear
        bool formatted = true;
    };

    struct Limits // in bytes
    {
        size_t command, write;
    };

    SimulatedCardSystem(const Settings &settings, const Chip &chip);

    void PowerUp() override;
    std::optional<Bytes> Answer(const CardCommand &command) override;

private:
    struct Application
    {
        std::string name;
        uint8_t administratorPin = 0, userPin = 0; // their numbers
    };

    std::optional<Bytes> AnswerDevice(const CardCommand &command);
    std::optional<Bytes> AnswerPin(const CardCommand &command);
    std::optional<Bytes> AnswerApplication(const CardCommand &command);

    void CreateApplication(const CardCommand &command);
    void DeleteApplication(const std::string &name);
    uint16_t ApplicationNamed(const std::string &name) const;
    Bytes ListApplications() const;
    void LogOut(uint16_t application);
    void WritePin(const Bytes &record, bool isFirst);
    void WriteKey(const Bytes &record);
    void Authenticate(const CardCommand &command);
    Bytes Tries(uint8_t pin);

    const Settings m_settings;
    const Chip m_chip;
    const Limits m_limits;
    CardFiles m_files;
    CardSessions m_sessions;
    CardRawArea m_rawArea;
    CardKeys m_keys;
    CardSm9 m_sm9;

    std::string m_label;
    std::map<uint16_t, Application> m_applications;
    Bytes m_deviceKey;
};
