#pragma once

#include <string>
#include <vector>

// From here on this program and those that it starts have folders of these names and System V IPC
// of their own: empty at first, unseen by other programs, and gone with the last that uses them. So
// simulations and tests that run side by side don't meet in files that belong to the whole machine.
//
// Holds for the calling thread and for threads that it starts later. Where the system doesn't allow
// it everything stays as it is, and the result is false. A second call adds folders.
bool UseOwnFolders(const std::vector<std::string> &folders);
