#pragma once

#include "didu/hafs/key_command.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/hafs_commands.h"
#include "didu/shared/handle_table.h"
#include "didu/transport/key_turn.h"

#include <atomic>
#include <cstdint>

// What is open in the hidden area of a key. The key closes all of it when somebody logs out, and
// gives the numbers out again: whoever has an object from before must not reach what came after it.

// A file. One thread at a time uses it.
struct hafs_file
{
    static constexpr uint16_t kAnyUse = hafs_commands::kFileLength;

    DevicePointer device;
    uint32_t number;                     // the key's own
    std::atomic<bool> isReplaced{false}; // another one has its number
    uint32_t offset = 0;
    // The key's own position is in doubt, because the answer to a command that moves it was lost.
    bool isKeyAstray = false;
};

// A listing of a directory.
struct hafs_find
{
    static constexpr uint16_t kAnyUse = hafs_commands::kFindNext;

    DevicePointer device;
    uint32_t number;
    std::atomic<bool> isReplaced{false};
    uint32_t listed = 1; // entries
};

HandleTable<hafs_file> &OpenFiles();
HandleTable<hafs_find> &OpenFinds();

// Ends the files and listings of a connection: their handles are stale from now on.
void ForgetOpenObjects(const hafs_device &device);

// The handle of a file or listing that was opened just now, null without memory. For the thread
// that has had the key since.
template <typename Object>
void *MakeHandle(HandleTable<Object> &table, const DevicePointer &device, uint32_t number)
{
    table.ForEach([&](Object &old) {
        if (old.device == device && old.number == number)
            old.isReplaced = true;
    });
    return table.Create(device, number);
}

// Runs `work` on the file or listing, unless it has ended. Nobody else has the key meanwhile, nor
// for so long since the beginning.
template <typename Object, typename Work>
unsigned long WorkOn(const Object &object, Work work, int32_t timeMs = 5000)
{
    Payload number;
    number.Number(object.number);
    const KeyTurn turn(object.device->transport, Object::kAnyUse, number.Data(), number.Size(),
                       timeMs);
    if (turn.Refusal() != 0)
        return arb_to_hafs_err(turn.Refusal());
    return object.isReplaced ? HAFS_INVALID_FILE_HANDLE : work();
}

// Sends a command on the file or listing; its number leads the payload.
template <typename Object, typename... Answers>
unsigned long SendOn(const Object &object, uint16_t code, const Payload &payload,
                     Answers &&...answers)
{
    return WorkOn(object, [&] { return Send(*object.device, code, payload, answers...); });
}
