#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Owned.h"
#include "support/TempDir.h"
#include "support/Texts.h"

// What the tests of keys and their objects share.

// A folder in which other programs make and judge files.
class Workshop : public TempDir {
  public:
    // What the commands print; they must succeed.
    std::string run(const std::string& commands) const {
        std::string output;
        EXPECT_EQ(runCommand("cd " + dir() + " && (" + commands + ") 2>errors", &output), 0) << commands << "\n"
                                                                                             << file("errors");
        return output;
    }
    std::string file(const std::string& name) const { return read(path(name)); }
};

// Commands that write key.pem.
struct KeyKind {
    const char *type, *generate;
    int bits;
};
inline const KeyKind kKeyKinds[] = {
    {"rsa", "openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out key.pem", 1024},
    {"dsa", "openssl dsaparam -genkey -noout -out key.pem 1024", 1024},
    {"ecc", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-521 -out key.pem", 521},
    {"ed25519", "openssl genpkey -algorithm ED25519 -out key.pem", 256},
};

inline std::string pemBlock(const std::string& label, const std::string& bytes) {
    StringBuffer base64;
    Bytes(bytes).encodeDB("base64", base64);
    return "-----BEGIN " + label + "-----\n" + base64.getString() + "\n-----END " + label + "-----\n";
}

// The key of the first test of RFC 8032.
inline const std::string kEdSeed = "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60";
inline const std::string kEdPublic = "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a";
inline const std::string kEdPkcs8 = fromHex("302e020100300506032b657004220420" + kEdSeed);
