#pragma once

#include "didu/legacy/skf/sets/library_set.h"
#include "didu/legacy/skf/skf.h"
#include "didu/testkit/simulated_keys.h"
#include "testkit/machine/own_folders.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

// A simulated older key, and this program's connection to it. The same tests run with both sets of
// the library.
class OlderSkfTest : public testing::Test
{
protected:
    static constexpr char kAdministratorPin[] = "admin-1234";
    static constexpr char kUserPin[] = "user-1234";

    explicit OlderSkfTest(const OlderKeyOptions &options = {}) : key(keys.PlugIn(Older(options))) {}

    static SimulatedKeyOptions Older(const OlderKeyOptions &options = {})
    {
        SimulatedKeyOptions all;
        all.older = options;
        return all;
    }

    void SetUp() override { device = Connect(Keys().front().c_str()); }
    void TearDown() override { SKF_DisConnectDev(device); }

    static std::vector<std::string> Names(const std::string &list)
    {
        std::vector<std::string> names;
        for (const char *name = list.c_str(); *name; name += strlen(name) + 1)
            names.emplace_back(name);
        return names;
    }
    // What a function gives that fills in names.
    template <typename Function>
    static std::vector<std::string> Names(Function function)
    {
        ULONG length = 0;
        EXPECT_EQ(function(nullptr, &length), SAR_OK);
        std::string list(length, '?');
        EXPECT_EQ(function(list.data(), &length), SAR_OK);
        EXPECT_EQ(length, list.size());
        return Names(list);
    }
    static std::vector<std::string> Keys()
    {
        return Names([](LPSTR list, ULONG *length) { return SKF_EnumDev(1, list, length); });
    }
    static std::vector<std::string> ContainersOf(HAPPLICATION application)
    {
        return Names([=](LPSTR list, ULONG *length) {
            return SKF_EnumContainer(application, list, length);
        });
    }

    static DEVHANDLE Connect(const char *name = "769")
    {
        DEVHANDLE connected = nullptr;
        EXPECT_EQ(SKF_ConnectDev(name, &connected), SAR_OK);
        return connected;
    }
    static HAPPLICATION MakeApplication(DEVHANDLE on, const char *name = "First",
                                        DWORD createRights = SECURE_USER_ACCOUNT)
    {
        HAPPLICATION made = nullptr;
        EXPECT_EQ(
            SKF_CreateApplication(on, name, kAdministratorPin, 5, kUserPin, 3, createRights, &made),
            SAR_OK);
        return made;
    }
    static ULONG LogIn(HAPPLICATION application, const char *pin = kUserPin, ULONG type = USER_TYPE,
                       ULONG *tries = nullptr)
    {
        ULONG ignored = 0;
        return SKF_VerifyPIN(application, type, pin, tries ? tries : &ignored);
    }
    static HAPPLICATION MakeOpenApplication(DEVHANDLE on, const char *name = "First")
    {
        const HAPPLICATION made = MakeApplication(on, name);
        EXPECT_EQ(LogIn(made), SAR_OK);
        return made;
    }
    static HCONTAINER MakeContainer(HAPPLICATION application, const char *name)
    {
        HCONTAINER made = nullptr;
        EXPECT_EQ(SKF_CreateContainer(application, name, &made), SAR_OK);
        return made;
    }
    // "none" without one.
    static std::string CertificateOf(HCONTAINER container, bool isSignature = true)
    {
        ULONG length = 0;
        const ULONG result = SKF_ExportCertificate(container, isSignature, nullptr, &length);
        if (result == SAR_CERTNOTFOUNTERR)
            return "none";
        std::string certificate(length, '?');
        EXPECT_EQ(SKF_ExportCertificate(container, isSignature, Data(certificate), &length),
                  SAR_OK);
        return certificate;
    }
    static ULONG ImportCertificate(HCONTAINER container, const std::string &certificate,
                                   bool isSignature = true)
    {
        return SKF_ImportCertificate(container, isSignature, Data(certificate),
                                     static_cast<ULONG>(certificate.size()));
    }

    static BYTE *Data(std::string &text) { return reinterpret_cast<BYTE *>(text.data()); }
    static const BYTE *Data(const std::string &text)
    {
        return reinterpret_cast<const BYTE *>(text.data());
    }
    // Differs wherever a piece could be lost, doubled or misplaced.
    static std::string Content(size_t length, unsigned seed = 1)
    {
        std::string content(length, '\0');
        for (char &byte : content) {
            seed = seed * 1103515245 + 12345;
            byte = static_cast<char>(seed >> 16);
        }
        return content;
    }

    const bool hasOwnLogs = UseOwnFolders({"/tmp"});
    SimulatedKeys keys;
    SimulatedKey &key;
    DEVHANDLE device = nullptr;
};
