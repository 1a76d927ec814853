#pragma once

#include <cstdint>

// What must be set up on a key before a command may run.
enum class CommandNeeds
{
    Nothing,
    Application, // the one that it is meant for
    Login,       // and the PINs that were verified there
    Container,   // and the container that its first four bytes name
    HiddenArea,  // the PIN of the hidden area
    Everything   // nobody knows what it does
};

CommandNeeds NeedsOf(uint16_t code);
