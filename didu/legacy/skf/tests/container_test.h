#pragma once

#include "didu/legacy/skf/tests/older_skf_test.h"
#include "didu/testkit/bytes.h"
#include "testkit/temporary_folder.h"

// The key pair of the published SM2 examples
constexpr char kPublishedPrivate[] =
    "3945208F7B2144B13F36E38AC6D39F95889393692860B51A42FB81EF4DF7C5B8";
constexpr char kPublishedX[] = "09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020";
constexpr char kPublishedY[] = "CCEA490CE26775A52DC6EA718CC1AA600AED05FBF35E084A6632F6072DA9AD13";
constexpr char kPublishedSecret[] =
    "59276E27D506861A16680F3AD9C02DCCEF3CC1FA3CDBE4CE6D54B80DEAC1BC21";
constexpr char kIdentity[] = "1234567812345678";

// A user who is logged in and has a container for keys.
class ContainerTest : public OlderSkfTest
{
protected:
    using OlderSkfTest::OlderSkfTest;
    void SetUp() override
    {
        OlderSkfTest::SetUp();
        application = MakeOpenApplication(device);
        container = MakeContainer(application, "keys");
    }

    // A record with a big number at the end of its field
    template <size_t Size>
    static void Put(BYTE (&field)[Size], const Bytes &number)
    {
        std::fill(std::begin(field), std::end(field), BYTE(0));
        std::copy(number.begin(), number.end(), std::end(field) - number.size());
    }
    template <size_t Size>
    static std::string End(const BYTE (&field)[Size], size_t length = 32)
    {
        return ToHex({std::end(field) - length, std::end(field)});
    }
    static ECCPUBLICKEYBLOB PublicKey(const Bytes &point)
    {
        ECCPUBLICKEYBLOB key{256, {}, {}};
        Put(key.XCoordinate, Part(point, 0, 32));
        Put(key.YCoordinate, Part(point, 32, 32));
        return key;
    }
    static ECCPRIVATEKEYBLOB PrivateKey(const Bytes &number)
    {
        ECCPRIVATEKEYBLOB key{256, {}};
        Put(key.PrivateKey, number);
        return key;
    }
    static ECCPUBLICKEYBLOB Published()
    {
        return PublicKey(FromHex(std::string(kPublishedX) + kPublishedY));
    }

    // What a function gives that fills in bytes.
    template <typename Function>
    static Bytes Fetch(Function function, ULONG expected = SAR_OK)
    {
        ULONG length = 0;
        const ULONG result = function(nullptr, &length);
        EXPECT_EQ(result, expected);
        if (result != SAR_OK)
            return {};
        if (length > 0) {
            Bytes small(length);
            ULONG less = length - 1;
            EXPECT_EQ(function(small.data(), &less), SAR_BUFFER_TOO_SMALL);
            EXPECT_EQ(less, length);
        }
        Bytes bytes(length);
        EXPECT_EQ(function(bytes.data(), &length), SAR_OK);
        bytes.resize(length);
        return bytes;
    }

    // Of a message, by its signer
    Bytes Digest(const std::string &message, const ECCPUBLICKEYBLOB &signer)
    {
        HANDLE hash = nullptr;
        EXPECT_EQ(SKF_DigestInit(device, SGD_SM3, &signer,
                                 reinterpret_cast<const BYTE *>(kIdentity), 16, &hash),
                  SAR_OK);
        Bytes digest(32);
        ULONG length = 32;
        EXPECT_EQ(SKF_Digest(hash, Data(message), ULONG(message.size()), digest.data(), &length),
                  SAR_OK);
        EXPECT_EQ(SKF_CloseHandle(hash), SAR_OK);
        return digest;
    }
    ECCPUBLICKEYBLOB NewSm2Pair(HCONTAINER in, bool isSignature = true)
    {
        ECCPUBLICKEYBLOB made{};
        EXPECT_EQ(SKF_GenECCKeyPairExZN(in, isSignature, 0, &made), SAR_OK);
        return made;
    }

    // Files for the openssl program, and what it says
    std::string File(const std::string &name, const Bytes &content)
    {
        std::ofstream(folder / name, std::ios::binary)
            .write(reinterpret_cast<const char *>(content.data()), long(content.size()));
        return folder / name;
    }
    bool Openssl(const std::string &command) const
    {
        return system(("cd " + folder.Path() + " && openssl " + command + " >out 2>&1").c_str()) ==
               0;
    }
    static Bytes SubjectPublicKeyInfo(const ECCPUBLICKEYBLOB &key)
    {
        return FromHex("3059301306072A8648CE3D020106082A811CCF5501822D03420004" +
                       End(key.XCoordinate) + End(key.YCoordinate));
    }

    const TemporaryFolder folder;
    HAPPLICATION application = nullptr;
    HCONTAINER container = nullptr;
};
