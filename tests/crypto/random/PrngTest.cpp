/*
 * Feeds the random generators fixed entropy and compares what they give, or checks that two
 * outputs differ where the seed isn't fixed. A generator is started, given entropy, made ready and
 * then read; its state can be exported as text and imported into another.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/random/_zvPrngFortuna.h"
#include "crypto/random/_zvPrngR250.h"

namespace {

std::string read(_zvPrng& prng, unsigned int n) {
    LogNull log;
    DataBuffer bytes;
    StringBuffer hex;
    EXPECT_TRUE(prng.prng_read(n, bytes, log));
    EXPECT_EQ(n, bytes.getSize());
    bytes.encodeDB("hexlower", hex);
    return hex.getString();
}

// Adds one event of n equal bytes, so a test can describe its entropy by two numbers.
void add(_zvPrng& prng, int value, int n) {
    LogNull log;
    const std::string event(static_cast<size_t>(n), static_cast<char>(value));
    EXPECT_TRUE(
        prng.prng_addEntropy(reinterpret_cast<const unsigned char*>(event.data()), static_cast<unsigned int>(n), log));
}

// The expected values come from another implementation of the same rules.
TEST(Fortuna, GivesTheSameForTheSameEntropy) {
    LogNull log;
    _zvPrngFortuna prng;
    EXPECT_TRUE(prng.prng_start(log));
    for (int i = 0; i < 3; i++) add(prng, i, 10 * i + 20);
    EXPECT_TRUE(prng.prng_ready(log));
    // These values depend on everything before them: one more read or event, or another order,
    // changes those that follow.
    EXPECT_EQ("5e40dee9476aafc4aeb27f5406cfb3add443d1dd", read(prng, 20));
    for (int i = 0; i < 24; i++) read(prng, 33);  // every tenth read reseeds
    EXPECT_EQ("146ccc7e8ec181636ef809b5f0e36107a22701ef61c717c6b9702653da99c53fa5", read(prng, 33));
    for (int i = 0; i < 65; i++) add(prng, i, 40);  // so does enough entropy
    EXPECT_EQ("4438acfafdf7c0c3c7270d7f8e2b83e5", read(prng, 16));

    StringBuffer entropy;
    EXPECT_TRUE(prng.prng_exportEntropy(entropy, log));
    // As long as 1024 bytes in base64: 342 groups of 4 characters.
    EXPECT_EQ(1368u, entropy.getSize());
    _zvPrngFortuna other;
    EXPECT_TRUE(other.prng_start(log));
    EXPECT_TRUE(other.prng_importEntropy(entropy, log));
    EXPECT_TRUE(other.prng_ready(log));
    EXPECT_EQ("d8", read(other, 1));
    EXPECT_EQ("ea76093352951fd9b1bb9a9c5f1a72acd6", read(other, 17));
}

TEST(Fortuna, SeedsItselfWhenNobodyDid) {
    LogNull log;
    // Each stops at a different point: a is started, b is also made ready, and c gets neither
    // call. Reading must succeed for all three, with bytes that differ from c's.
    _zvPrngFortuna a, b, c;
    EXPECT_TRUE(a.prng_start(log));
    EXPECT_TRUE(b.prng_start(log));
    EXPECT_TRUE(b.prng_ready(log));
    EXPECT_NE(read(a, 16), read(c, 16));
    EXPECT_NE(read(b, 16), read(c, 16));
}

TEST(PrngR250, DrawsFromTheProcess) {
    LogNull log;
    _zvPrngR250 prng;
    StringBuffer entropy;
    EXPECT_TRUE(prng.prng_start(log));
    add(prng, 1, 100);
    EXPECT_TRUE(prng.prng_ready(log));
    EXPECT_NE(read(prng, 16), read(prng, 16));
    EXPECT_TRUE(prng.prng_exportEntropy(entropy, log));
    // As long as 32 bytes in base64: 11 groups of 4 characters.
    EXPECT_EQ(44u, entropy.getSize());
    EXPECT_TRUE(prng.prng_importEntropy(entropy, log));
}

}  // namespace
