#pragma once

#include "didu/testkit/crypto/rsa.h"
#include "didu/testkit/crypto/sm2.h"
#include "didu/testkit/firmware.h"

// Keys as they lie in the chip's files, where programs read and write them, too: elements with a
// tag, a length of two bytes and a value, up to an end mark.

void AppendElement(Bytes &to, uint8_t tag, const Bytes &value);

// RSA: the length in bits comes first.
Bytes RsaHeader(const rsa::Key &key);
Bytes PublicRsaFile(const rsa::Key &key);
Bytes PrivateRsaFile(const rsa::Key &key);
rsa::Key RsaKeyIn(const Bytes &file); // refuses what is no key

// SM2: the public key, and the private one if there is one.
constexpr uint8_t kPublicElement = 0x30; // the point after 04
constexpr uint8_t kPrivateElement = 0x31;
Bytes Sm2File(const Bytes &publicKey, const Bytes *privateKey = nullptr);
Bytes Sm2Element(const Bytes &file, uint8_t tag); // refuses when there is none

// Ciphers of SM2 have their parts in another order on the card: 04, point, text, digest.
Bytes ToCardCipher(const Bytes &cipher);
Bytes FromCardCipher(const Bytes &card);
