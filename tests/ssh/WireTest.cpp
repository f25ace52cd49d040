/*
 * Checks, without a server, the code that takes in bytes from the other side: packets, the
 * identification line, key agreement, text matching and SCP records. seal and open are a pair that
 * key() gives the same fixed keys, so a test can alter the bytes in between. Damaged input must be
 * refused or cut short, and must not come out as something else.
 */
#include <algorithm>
#include <vector>

#include "core/log/LogNull.h"
#include "crypto/hash/HashState.h"
#include "ssh/client/SshTextMatcher.h"
#include "ssh/kex/SshKeyAgreement.h"
#include "ssh/scp/ScpRecord.h"
#include "ssh/transport/SshPackets.h"
#include "SshTesting.h"
#include "support/Mutations.h"

namespace {

constexpr SshCipher kGcm{"", 16, true}, kCtr{"", 32, false};
constexpr SshMac kPlainMac{"", &kSha1, false}, kLateMac{"", &kSha256, true};
constexpr SshCompression kNone{"", SshCompression::kNever}, kZlib{"", SshCompression::kAtOnce};
// The GCM cipher authenticates by itself and so has no MAC; the two others need one, and the last
// also compresses from the first packet on.
constexpr SshSuite kSuites[] = {{&kGcm, nullptr, &kNone}, {&kCtr, &kPlainMac, &kNone}, {&kCtr, &kLateMac, &kZlib}};

void key(SshPacketStream& stream, const SshSuite& suite) {
    SshKeys keys;
    keys.suite = suite;
    // GCM takes an IV of 12 bytes, the counter mode a whole block of 16.
    keys.iv.appendCharN(1, suite.cipher->isGcm ? 12 : 16);
    keys.key.appendCharN(2, suite.cipher->keySize);
    keys.macKey.appendCharN(3, 20);
    ASSERT_TRUE(stream.useKeys(keys, true));
}

// One writer seals all payloads, because its packet count and compression state run on from one
// packet to the next.
std::string seal(const SshSuite& suite, const std::vector<std::string>& payloads) {
    SshPacketWriter writer;
    key(writer, suite);
    Bytes wire;
    for (const std::string& payload : payloads) EXPECT_TRUE(writer.seal(Bytes(payload), {}, wire));
    return wire.str();
}

// The payloads up to the first fault; the bytes arrive in pieces.
std::vector<std::string> open(const SshSuite& suite, const std::string& wire, size_t pieceSize) {
    SshPacketReader reader;
    key(reader, suite);
    std::vector<std::string> payloads;
    for (size_t at = 0; at < wire.size(); at += pieceSize) {
        reader.input().append(Bytes(wire.substr(at, pieceSize)));
        // One piece can complete several packets, so reading goes on until the reader wants more
        // or reports a fault. Later pieces are still fed after a fault, and must not bring out
        // further payloads.
        for (SshBytes payload; reader.readPacket(payload) == SshPacketReader::kWhole;)
            payloads.emplace_back(payload.chars(), payload.size);
    }
    return payloads;
}

TEST(SshPackets, NothingChangedGetsThrough) {
    const std::vector<std::string> sent = {"x", noise(27), noise(300), "last"};
    for (const SshSuite& suite : kSuites) {
        const std::string wire = seal(suite, sent);
        EXPECT_EQ(open(suite, wire, 1), sent);
        Mutations(1000).of({wire}, [&](const std::string& changed) {
            const std::vector<std::string> got = open(suite, changed, 100);
            // If the whole wire still stands at the front, bytes were only added behind it and all
            // four payloads may arrive. Otherwise at least one has to be lost, and those that came
            // must be the first ones, in order.
            ASSERT_TRUE(changed.rfind(wire, 0) == 0 || got.size() < sent.size());
            ASSERT_TRUE(std::equal(got.begin(), got.end(), sent.begin()));
        });
    }
}

TEST(SshPackets, LengthIsBoundedAlsoWhenCompressed) {
    for (const SshSuite& suite : kSuites) {
        // The writer seals both lengths, so the bound is the reader's: 263000 passes and 264000
        // doesn't. With kZlib the run of x shrinks to a small packet, so the length must be
        // checked after unpacking too.
        EXPECT_EQ(open(suite, seal(suite, {std::string(263000, 'x')}), 65536).size(), 1u);
        EXPECT_EQ(open(suite, seal(suite, {std::string(264000, 'x')}), 65536).size(), 0u);
    }
}

TEST(SshPackets, Identification) {
    // Lines before the identification are skipped, but not without end: 70000 bytes are a fault,
    // be they empty lines or one long line.
    const struct {
        std::string received;
        SshPacketReader::Result result;
    } cases[] = {
        {"hello\r\n\nSSH-2.0-x y\r\n\1\2", SshPacketReader::kWhole},
        {"SSH-1.99-x y\n", SshPacketReader::kWhole},
        {"SSH-2.0-x", SshPacketReader::kIncomplete},
        {"SSH-1.5-x\n", SshPacketReader::kFault},
        {std::string(70000, '\n'), SshPacketReader::kFault},
        {std::string(70000, 'x'), SshPacketReader::kFault},
    };
    for (const auto& c : cases) {
        SshPacketReader reader;
        reader.input().append(Bytes(c.received));
        StringBuffer line;
        EXPECT_EQ(reader.readIdentification(line), c.result) << c.received.substr(0, 20);
        // A whole line comes without its line end, and without the bytes that follow it.
        EXPECT_TRUE(c.result != SshPacketReader::kWhole || line.endsWith("-x y"));
    }
}

TEST(SshKeyAgreement, RefusesValuesThatFixTheSecret) {
    const SshKexMethod x25519{"", SshKexMethod::kX25519, &kSha256, nullptr, 0};
    const SshKexMethod curve{"", SshKexMethod::kEcdh, &kSha256, "nistp256", 0};
    const SshKexMethod group{"", SshKexMethod::kFixedGroup, &kSha256, nullptr, 14};
    // Some values have the wrong form, such as 31 bytes for x25519 or 64 random bytes that are
    // hardly a point on the curve. For the group, 1 would make every secret 1, FF is negative as
    // an SSH number, and 256 bytes of FF behind a zero exceed the 2048-bit prime.
    const struct {
        const SshKexMethod& method;
        std::string value;
    } cases[] = {{x25519, std::string(32, 0)},
                 {x25519, noise(31)},
                 {curve, "\4" + noise(64)},
                 {curve, std::string(1, 0)},
                 {group, "\1"},
                 {group, ""},
                 {group, "\xFF"},
                 {group, '\0' + std::string(256, '\xFF')}};
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer secret;
        EXPECT_FALSE(SshKeyAgreement::begin(c.method, {}, {}, log)->agree(Bytes(c.value), secret, log)) << &c - cases;
    }
    const SshKexMethod exchange{"", SshKexMethod::kGroupExchange, &kSha256, nullptr, 0};
    // Here the group itself comes from the other side, and begin refuses it by returning null.
    EXPECT_FALSE(SshKeyAgreement::begin(exchange, Bytes('\0' + std::string(128, '\xFF')), Bytes("\2"), log));
}

TEST(SshTextMatcher, GoesOnAcrossPieces) {
    // The pieces cut a word, a wildcard match and a colour sequence in the middle. In the first
    // case "Login:" doesn't count because of its capital; "lo", "g" and "in:" together do.
    const struct {
        const char* pattern;
        bool caseSensitive, stripsColors;
        std::vector<const char*> pieces;  // the last one completes the match
    } cases[] = {
        {"login:", true, false, {"Login: lo", "g", "in:"}},
        {"GRÜN", false, false, {"gr", "ün"}},
        {"a*b*a", true, false, {"ba", "b", "b", "a"}},
        {"jo$ ", true, true, {"\x1B[1mjo\x1B[", "0m", "$ "}},
    };
    for (const auto& c : cases) {
        SshTextMatcher matcher(c.caseSensitive, c.stripsColors);
        matcher.addPattern(Text("never"));
        matcher.addPattern(Text(c.pattern));
        // Comparing addresses tells which piece is the last, so a match that is reported too early
        // fails as well.
        for (const auto& piece : c.pieces)
            EXPECT_EQ(matcher.feed(Text(piece)), &piece == &c.pieces.back()) << c.pattern;
    }
}

TEST(ScpRecord, TakesOnlyRecords) {
    ScpRecord record;
    // The size is the largest that an int64_t holds, and the same number plus one is refused
    // below. The name is all that follows the second space, so it keeps its own.
    ASSERT_TRUE(record.parse(Bytes("C0644 9223372036854775807 a b")));
    EXPECT_EQ(record.size, INT64_MAX);
    EXPECT_TRUE(record.name.equals2("a b", 3));
    // 9 is no octal digit, the double space leaves the size empty, and "T1 0 2" has three numbers
    // instead of four.
    for (const char* line :
         {"", "Welcome!", "C0644 9223372036854775808 a", "C0644 -1 a", "C0944 1 a", "C0644  1 a", "E1", "T1 0 2"})
        EXPECT_FALSE(record.parse(Bytes(line))) << line;
    for (const char* line : {"C0644 123456789012345678 name", "T1700000000 0 1700000000 0"})
        Mutations(3000).of({line}, [&](const std::string& changed) {
            // A changed line may still be a good record, so the test asks only that no accepted
            // one has a negative size.
            ASSERT_TRUE(!record.parse(Bytes(changed)) || record.size >= 0);
        });
}

}  // namespace
