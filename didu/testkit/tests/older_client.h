#pragma once

#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/older/shared_secrets.h"
#include "didu/testkit/tests/scsi_client.h"

// A program that talks to an older key with long frames of type 1.
class OlderClient
{
public:
    explicit OlderClient(const std::string &node) : scsi(node) {}

    // The answer with its status word, in hex.
    std::string Ask(const std::string &hex)
    {
        Bytes command = FromHex(hex);
        const size_t padding = 4 - command.size() % 4;
        command.insert(command.end(), padding, static_cast<uint8_t>(padding));
        if (!scsi.Send(Block({0xFF, 2}), command).Good())
            return "not sent";
        const Bytes frame = scsi.Receive(Block({0xFF, 3}), 4096).data;
        if (frame.size() < 8)
            return "no answer";
        const size_t length = frame[2] * 256u + frame[3];
        return length < 4 ? "no answer"
                          : ToHex({&frame[4], &frame[4 + length - frame[3 + length]]});
    }

    // Proves the PIN as the libraries do: by a block enciphered under what the PIN and a challenge
    // give.
    std::string Verify(const std::string &pin, const std::string &head = "00200201129100")
    {
        Bytes digest(pin.begin(), pin.end());
        Append(digest, FromHex(Ask("0084000010").substr(0, 32)));
        for (int i = 0; i < 8; ++i)
            digest = ciphers::Digest("SHA1", digest);
        const Bytes key(digest.begin(), digest.begin() + 16);
        return Ask(head +
                   ToHex(ciphers::Encrypt("AES-128-CBC", key, ciphers::Digest("SHA1", digest),
                                          ExampleSecrets().pinProofBlock)));
    }

    static Bytes Block(Bytes head)
    {
        head.resize(16);
        return head;
    }

    ScsiClient scsi;
};
