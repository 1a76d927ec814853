#pragma once

#include "didu/testkit/crypto/random_source.h"
#include "didu/testkit/newer/hidden_area.h"
#include "didu/testkit/newer/payload.h"

#include <map>
#include <memory>
#include <optional>
#include <string>

// What a key of the newer generation does with commands. It knows one session, whoever is speaking:
// the current application and who is logged in there. Numbers of applications and containers are
// given out in the order of their opening, and anew after each power-up.
class NewerFirmware
{
public:
    struct Settings
    {
        std::string serial;
        uint32_t hiddenAreaInKiB = 16 * 1024;
    };

    NewerFirmware(const Settings &settings, PowerSupply &power);

    void PowerUp();
    // An APDU in, the answer's data and status word out.
    Bytes Answer(const uint8_t *command, size_t length);

    HiddenArea &Files() { return m_hiddenArea; }
    RandomSource &Random() { return m_random; }

private:
    struct KeyPair
    {
        Bytes privateKey, publicKey;
    };
    // Index 1 signs, index 0 encrypts, as the flag of the commands says.
    struct Container
    {
        std::optional<KeyPair> keys[2];
        Bytes certificates[2];
    };
    struct Pin
    {
        std::string text;
        uint32_t triesLeft = 0;
        bool first = true; // never changed
    };
    struct CardFile
    {
        Bytes data;
        uint32_t readRights = 0, writeRights = 0;
    };
    struct Application
    {
        Pin pins[2]; // administrator, user
        uint32_t tries = 0;
        uint32_t createFileRights = 0;
        std::map<std::string, Container> containers;
        std::map<std::string, CardFile> files;
    };
    using Handler = Bytes (NewerFirmware::*)(Payload &);

    static const std::map<uint16_t, Handler> &Handlers();

    // Device
    Bytes Connect(Payload &payload);
    Bytes Nothing(Payload &payload);
    Bytes SetLabel(Payload &payload);
    Bytes DeviceInformation(Payload &payload);
    Bytes RawExchange(Payload &payload);
    Bytes Authenticate(Payload &payload);
    Bytes GiveRandom(Payload &payload);
    // Applications and PINs
    Bytes CreateApplication(Payload &payload);
    Bytes ListApplications(Payload &payload);
    Bytes DeleteApplication(Payload &payload);
    Bytes OpenApplication(Payload &payload);
    Bytes CloseApplication(Payload &payload);
    Bytes VerifyPin(Payload &payload);
    Bytes ChangePin(Payload &payload);
    Bytes PinInformation(Payload &payload);
    Bytes UnblockPin(Payload &payload);
    Bytes LogOut(Payload &payload);
    // Containers and certificates
    Bytes CreateContainer(Payload &payload);
    Bytes DeleteContainer(Payload &payload);
    Bytes ListContainers(Payload &payload);
    Bytes OpenContainer(Payload &payload);
    Bytes CloseContainer(Payload &payload);
    Bytes ContainerType(Payload &payload);
    Bytes ImportCertificate(Payload &payload);
    Bytes ExportCertificate(Payload &payload);
    Bytes ExportPublicKey(Payload &payload);
    // SM2
    Bytes GenerateKeyPair(Payload &payload);
    Bytes ImportKeyPair(Payload &payload);
    Bytes Sign(Payload &payload);
    Bytes Verify(Payload &payload);
    Bytes ExportSessionKey(Payload &payload);
    Bytes EncryptWithGivenKey(Payload &payload);
    Bytes DecryptWithGivenKey(Payload &payload);
    Bytes SignWithGivenKey(Payload &payload);
    Bytes ImportSessionKey(Payload &payload);
    // Files
    Bytes CreateFile(Payload &payload);
    Bytes DeleteFile(Payload &payload);
    Bytes ListFiles(Payload &payload);
    Bytes FileInformation(Payload &payload);
    Bytes ReadFile(Payload &payload);
    Bytes WriteFile(Payload &payload);

    Application &Current(); // refuses when none is open
    Application &CurrentForUser();
    Container &ContainerOf(uint32_t number);
    CardFile &FileNamed(const std::string &name);
    void CheckRights(uint32_t rights) const;
    void CheckPin(Application &application, uint32_t type, const std::string &given);
    uint32_t NumberOf(const std::string &name);

    const Settings m_settings;
    PowerSupply &m_power;
    RandomSource m_random;
    HiddenArea m_hiddenArea;
    std::string m_label;
    std::map<std::string, Application> m_applications;

    // The session
    Bytes m_nonce;
    Bytes m_challenge; // the last random numbers that were asked for
    bool m_inRawExchange = false;
    std::string m_current;             // application; empty: none
    uint32_t m_loggedIn = 0;           // rights: kAdministrator, kUser
    std::vector<std::string> m_opened; // what each number stands for
};
