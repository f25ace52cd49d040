/*
 * Compares the three kinds of Argon2 with the tags of the RFC and checks that derive returns false
 * for costs outside its limits.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "crypto/kdf/Argon2.h"
#include "support/Hex.h"

TEST(Argon2, VectorsOfRfc9106) {
    const struct {
        Argon2::Kind kind;
        const char* tag;
    } cases[] = {
        {Argon2::kArgon2d, "512b391b6f1162975371d30919734294f868e3be3984f3c1a13a4db9fabe4acb"},
        {Argon2::kArgon2i, "c814d9d1dc7f37aa13f0d77f2494bda1c8de6b016dd388d29952a4c4672b6ce8"},
        {Argon2::kArgon2id, "0d640df58d78766c08c037a34a8b53c9d01ef0452d75b65eb52520e96b01e659"},
    };
    LogNull log;
    DataBuffer password, salt, secret, associated, out;
    password.appendCharN(1, 32);
    salt.appendCharN(2, 16);
    secret.appendCharN(3, 8);
    associated.appendCharN(4, 12);
    for (const auto& c : cases) {
        ASSERT_TRUE((Argon2{c.kind, 32, 3, 4, &secret, &associated}.derive(password, salt, 32, out, log)));
        EXPECT_EQ(toHex(out), c.tag);
    }
}

TEST(Argon2, RefusesCostsOutOfRange) {
    // Memory in KiB, passes and lanes. Argon2 needs 8 KiB for each lane, so 15 is too little for 2
    // lanes. In the last row 8 * 2^30 is 2^33, which is 0 in 32 bits, so a check that multiplies
    // in 32 bits would let it pass.
    const uint32_t cases[][3] = {
        {(256 << 10) + 1, 1, 1}, {256 << 10, 9, 1}, {8, (256 << 10) + 1, 1}, {8, 0, 1}, {8, 1, 0}, {15, 1, 2},
        {64, 1, 1u << 30}};
    LogNull log;
    DataBuffer none, out;
    for (const auto& c : cases)
        EXPECT_FALSE((Argon2{Argon2::kArgon2id, c[0], c[1], c[2]}.derive(none, none, 32, out, log)));
}
