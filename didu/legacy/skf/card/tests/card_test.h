/*
 * Gives card tests a simulated key that is plugged in before the test's own members are built, so
 * that a derived fixture can open a Token from FirstKey. MakeApplication then prepares that token
 * for work with files and keys, and the remaining helpers turn texts and bytes into views and
 * back.
 */
#pragma once

#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/card/pin_commands.h"
#include "didu/testkit/bytes.h"
#include "didu/testkit/simulated_keys.h"
#include "testkit/machine/own_folders.h"

#include <gmock/gmock.h>

// A simulated card, and the functions that send it commands.
class CardTest : public testing::Test
{
protected:
    explicit CardTest(const OlderKeyOptions &options = {}) : key(keys.PlugIn(Older(options))) {}

    static SimulatedKeyOptions Older(const OlderKeyOptions &options)
    {
        SimulatedKeyOptions all;
        all.older = options;
        return all;
    }

    // Keys can be opened once they were listed.
    static std::string FirstKey() { return ZNCryptListDevs().at(0); }

    // An application whose user is logged in, with files for keys.
    void MakeApplication(Token &on)
    {
        on.SetAppInfo(0x9100, 0x0201);
        ZNCryptCreateApp(on, "tried", {kAdministratorPin, 5, 0x30}, {kUserPin, 3, 1}, 0);
        unsigned left = 0;
        ZNCryptVerifyEncryptedPin(on, PinType::User, kUserPin, left);
    }
    static void MakeFile(const Token &on, uint16_t id, CardFileType type, size_t size = 1000)
    {
        ZNCryptCreateFile(on, {id, type, size, 0, 1, 1});
    }

    // Views own nothing. One made from a temporary holds only to the end of the statement, which
    // is enough for an argument.
    static ByteView View(const std::string &text) { return {text.data(), text.size()}; }
    static ByteView View(const Bytes &bytes) { return {bytes.data(), bytes.size()}; }
    static Bytes Plain(const ByteView &bytes) { return {bytes.begin(), bytes.end()}; }
    static Bytes Content(size_t length)
    {
        Bytes content(length);
        // The second term shifts each further block of 256 by one, so blocks that were swapped or
        // repeated are noticed: byte 0 is 0, byte 256 is 1.
        for (size_t i = 0; i < length; ++i)
            content[i] = static_cast<uint8_t>(i * 7 + i / 256);
        return content;
    }

    static constexpr char kAdministratorPin[] = "admin-1234", kUserPin[] = "user-1234";

    // Members are built in this order: the folders are set before the simulation starts, and keys
    // must exist before key is bound to what PlugIn returns.
    const bool hasOwnLogs = UseOwnFolders({"/tmp"});
    SimulatedKeys keys;
    SimulatedKey &key;
};
