#pragma once

#include "didu/testkit/firmware.h"

// What an older key and its libraries know both. Programs read it from a settings file; the
// simulated key has the values of the example file that comes with the kit.
struct SharedSecrets
{
    Bytes pinProofBlock;   // 16 bytes, enciphered to prove a PIN
    Bytes pinTransportKey; // 32 bytes, guards new PINs on their way
    Bytes keyTransportKey; // 32 bytes, guards new keys
    Bytes deviceKey;       // 16 bytes, proves that a program may change the key itself
};

// The file that programs have to be pointed at to reach simulated keys.
std::string ExampleSecretsFile();

const SharedSecrets &ExampleSecrets();
