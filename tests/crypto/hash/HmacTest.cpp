/*
 * Compares HMAC results with published values, for messages given whole and as a set of buffers,
 * and checks what a destroyed HMAC state leaves in memory. The first two go through Hmac with a
 * numeric hash id; the last drives HmacState directly in storage the test owns, because that
 * storage must stay readable after the object is gone.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <string>

#include "core/buffers/_zvBufferSet.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/HmacState.h"

namespace {

std::string hmac(const std::string& key, const std::string& data, int hashId) {
    DataBuffer out;
    StringBuffer hex;
    LogNull log;
    Hmac::doHMAC(data.data(), static_cast<unsigned int>(data.size()), key.data(), static_cast<unsigned int>(key.size()),
                 hashId, out, log);
    out.toHexString(hex);
    hex.toLowerCase();
    return hex.getString();
}

TEST(Hmac, GivesThePublishedValues) {
    // 131 bytes exceed the 64-byte block of SHA-256 and the 128-byte block of SHA-512, so both
    // cases first hash the key.
    const std::string longKey(131, '\xAA'), longer = "Test Using Larger Than Block-Size Key - Hash Key First";
    const std::string what = "what do ya want for nothing?";
    const struct {
        std::string key, data;
        int hashId;
        const char* mac;
    } cases[] = {
        {"Jefe", what, 5, "750c783e6ab0b503eaa86e310a5db738"},
        {"Jefe", what, 1, "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {"Jefe", what, 15, "effcdf6ae5eb2fa2d27416d5"},
        {"Jefe", what, 7, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
        {"Jefe", what, 2,
         "af45d2e376484031617f78d2b58a6b1b9c7ef464f5a01b47e42ec3736322445e8e2240ca5e69e2c78b3239ecfab21649"},
        {longKey, longer, 7, "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
        {longKey, longer, 3,
         "80b24263c7c1a3ebb71493c1dd7be8b49b46d1f41b4aeec1121b013783f8f3526b56d037e05f2598bd0fd2215d6a1e52"
         "95e64f73f63f0aec8b915a985d786598"},
        // Of NIST: a key of the block's length.
        {std::string("\x00\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0a\x0b\x0c\x0d\x0e\x0f\x10\x11\x12\x13\x14\x15\x16\x17"
                     "\x18\x19\x1a\x1b\x1c\x1d\x1e\x1f",
                     32),
         "Sample message for keylen<blocklen", 20, "4fe8e202c4f058e8dddc23d8c34e467343e23555e24fc2f025d598f558f67205"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.mac, hmac(c.key, c.data, c.hashId)) << c.hashId;
}

TEST(Hmac, TakesPiecesAsOneMessage) {
    _zvBufferSet pieces;
    // Entries 0 and 2 are left unset and must count as empty. The 11 and 17 bytes of the others
    // form the same 28-byte message as above.
    pieces.m_count = 4;
    pieces.m_data[1] = reinterpret_cast<const unsigned char*>("what do ya ");
    pieces.m_length[1] = 11;
    pieces.m_data[3] = reinterpret_cast<const unsigned char*>("want for nothing?");
    pieces.m_length[3] = 17;
    DataBuffer out;
    StringBuffer hex;
    LogNull log;
    EXPECT_TRUE(Hmac::doHMAC_bs(pieces, "Jefe", 4, 5, out, log));
    out.toHexString(hex);
    EXPECT_STREQ("750C783E6AB0B503EAA86E310A5DB738", hex.getString());
}

// In a release build too.
TEST(Hmac, LeavesNothingOfTheKeyBehind) {
    alignas(HmacState) unsigned char place[sizeof(HmacState)];
    // Clearing the storage first means that bytes the object never writes, such as padding, aren't
    // counted as remains.
    memset(place, 0, sizeof place);
    HmacState* hmac = new (place) HmacState(kSha256, "key", 3);
    hmac->add("The quick brown fox", 19);
    // Called explicitly because placement new leaves destruction to the caller; the array itself
    // lives on and can be inspected.
    hmac->~HmacState();
    const auto left = sizeof place - std::count(place, place + sizeof place, 0);
    EXPECT_LE(left, 16u);  // a pointer and counts
}

}  // namespace
