#pragma once

#include "didu/skf/connections.h"
#include "didu/skf/skf.h"
#include "didu/testkit/simulated_keys.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>

// A simulated key with two applications, "First" and "Second", whose user PINs are "first123" and
// "second12", with three tries.
class KeyTest : public testing::Test
{
protected:
    static constexpr const char *kFirstPin = "first123";
    static constexpr const char *kSecondPin = "second12";

    static DEVHANDLE Connect()
    {
        char names[256];
        ULONG size = sizeof names;
        DEVHANDLE device = nullptr;
        EXPECT_EQ(SKF_EnumDev(1, names, &size), 0u);
        EXPECT_EQ(SKF_ConnectDev(names, &device), 0u);
        return device;
    }
    static HAPPLICATION Open(DEVHANDLE device, const char *name)
    {
        HAPPLICATION application = nullptr;
        EXPECT_EQ(SKF_OpenApplication(device, name, &application), 0u);
        return application;
    }
    static HCONTAINER OpenContainer(HAPPLICATION application, const char *name)
    {
        HCONTAINER container = nullptr;
        EXPECT_EQ(SKF_OpenContainer(application, name, &container), 0u);
        return container;
    }
    static ULONG LogIn(HAPPLICATION application, const char *pin)
    {
        ULONG tries = 0;
        return SKF_VerifyPIN(application, USER_TYPE, pin, &tries);
    }
    // With a key pair for signatures.
    static ECCPUBLICKEYBLOB MakeContainer(HAPPLICATION application, const char *name)
    {
        HCONTAINER container = nullptr;
        ECCPUBLICKEYBLOB publicKey{};
        EXPECT_EQ(SKF_CreateContainer(application, name, &container), 0u);
        EXPECT_EQ(SKF_GenECCKeyPair(container, SGD_SM2_1, &publicKey), 0u);
        EXPECT_EQ(SKF_CloseContainer(container), 0u);
        return publicKey;
    }
    static ULONG Sign(HCONTAINER container, ECCSIGNATUREBLOB *signature = nullptr)
    {
        const BYTE digest[32] = {1, 2, 3};
        ECCSIGNATUREBLOB ignored;
        return SKF_ECCSignData(container, digest, sizeof digest, signature ? signature : &ignored);
    }

    void SetUp() override
    {
        const DEVHANDLE device = Connect();
        for (const auto &[name, pin] : {std::pair("First", kFirstPin), {"Second", kSecondPin}}) {
            HAPPLICATION application = nullptr;
            ASSERT_EQ(
                SKF_CreateApplication(device, name, "admin123", 3, pin, 3, 0x10, &application), 0u);
            ASSERT_EQ(LogIn(application, pin), 0u);
            MakeContainer(application, "signer");
            ASSERT_EQ(SKF_CloseApplication(application), 0u);
        }
        ASSERT_EQ(SKF_DisConnectDev(device), 0u);
        ASSERT_TRUE(IsLeftAlone());
        key.ResetCounts();
    }

    // What a test leaves open must not outlive the simulated machine.
    void TearDown() override
    {
        const std::string node = key.Node();
        for (int type = HANDLE_DEVICE; type <= HANDLE_MAC; ++type)
            while (msc_handle *left = handle_find_transport_by_path(type, node.c_str()))
                DropConnection(left);
        EXPECT_TRUE(IsLeftAlone());
    }

    // The simulation learns of a closed descriptor a moment later.
    bool IsLeftAlone() const
    {
        for (int i = 0; i < 200 && key.OpenCount() > 0; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return key.OpenCount() == 0;
    }

    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn();
};
