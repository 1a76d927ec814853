#pragma once

#include "didu/transport/pal.h"

#include <string>
#include <vector>

// How a key is called until the computer restarts.
struct KeyName
{
    int index;             // from 1, for its name
    std::string namingKey; // for everything that programs share about it
};

// Finds each of the plugged-in keys in the table, which has a line "serial<tab>port" for every key
// seen since the computer started; `addition` takes the lines that are missing. A key is known by
// its serial wherever it is plugged in, and by its port when it has none. Where keys share a
// serial, each stays what it was when the other came.
std::vector<KeyName> NameKeys(const std::vector<UsbScsiDevice> &keys, const std::string &table,
                              std::string &addition);
