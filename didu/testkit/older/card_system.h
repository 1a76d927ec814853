#pragma once

#include "didu/testkit/older/card_command.h"
#include "didu/testkit/older/card_login.h"

#include <memory>

// What the chip of an older key does besides guarding the hidden area: its files, keys and ciphers.
// The key asks it first, and answers the rest itself.
class CardSystem
{
public:
    // What belongs to the whole chip.
    struct Chip
    {
        CardLogin &login;
        RandomSource &random;
        PowerSupply &power;
    };

    virtual ~CardSystem() = default;
    virtual void PowerUp() = 0; // forgets whatever isn't stored
    // The answer's data, or none for a command that it doesn't know. Refuses by throwing.
    virtual std::optional<Bytes> Answer(const CardCommand &command) = 0;
};

// Makes the card system of a key.
using MakeCardSystem = std::function<std::unique_ptr<CardSystem>(const CardSystem::Chip &)>;
