#pragma once

#include <string>

// Keys of the enciphered data files. Whoever ships files under other keys names them in
// "VidorraV4.ini" beside the program:
//
//     [keys]
//     brand_file=...
//     profile_file=...
//
// A key has 1 to 33 bytes; anything else counts as not given. The file is read once.
std::string BrandFileKey();
std::string ProfileFileKey();
