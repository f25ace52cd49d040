// What needs no connection: offers, hellos, and the checks that mustn't be oracles.
#include <gtest/gtest.h>

#include "core/containers/_zvStringTable.h"
#include "core/log/LogNull.h"
#include "net/tls/certs/TlsCertificates.h"
#include "net/tls/keys/TlsKeyShare.h"
#include "net/tls/messages/TlsCertificateRequest.h"
#include "net/tls/messages/TlsServerHello.h"
#include "net/tls/messages/TlsServerKeyExchange.h"
#include "net/tls/record/TlsRecordMac.h"
#include "net/tls/TlsCipherSuites.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"
#include "support/Hex.h"
#include "support/Mutations.h"

using namespace std::string_literals;

namespace {

TlsBytes view(const std::string& bytes) { return {bytes.data(), static_cast<unsigned int>(bytes.size())}; }

// Puts the length of the bytes, not of the hex digits, in front as two bytes, high one first:
// "0023 0000" is four bytes and becomes "00040023 0000".
std::string withLength(const std::string& hex) {
    const size_t size = fromHex(hex).size();
    return toHex(std::string{static_cast<char>(size >> 8), static_cast<char>(size)}) + hex;
}

// A client's offer of TLS 1.3 and 1.2 that the tests below parse answers against. The key share is
// just the random bytes again, since no secret is agreed on here and only its length has to suit
// the group.
struct Offer : TlsClientOffer {
    Offer() {
        random.appendCharN(7, kTlsRandomSize);
        TlsSuitePolicy("best-practices", log).buildOffer(kTls12, cipherSuites);
        keyShareGroup = kX25519;
        keyShare = random;
        serverName = TlsBytes::ofText("example.test");
    }
    LogNull log;
};

// `count` is in suites of two bytes each, and `first` is the hex with which the list must begin.
// The row with "nonsense, rc4, ARCFOUR" shows three rules: the order asked for is kept, unknown
// names are passed over, and two names for the same suites add them once, which leaves 0035, c011,
// 0005 and 0004. A list of nothing but unknown names offers nothing; it doesn't fall back to a
// default.
TEST(TlsSuitePolicy, Offers) {
    const struct {
        const char *allowed, *options;
        unsigned int version, count;
        const char* first;
    } rows[] = {{"", "TLS_NO_GCM", kTls12, 34, "130113031302c02b"},
                {" Best-Practices ", "", kTls12, 31, "1301"},
                {"rsa2048, secure-renegotiation", "", kTls12, 34, "1301"},
                {"all", "", kTls11, 11, "c0130033002f"},
                {"tls_rsa_with_aes_256_cbc_sha, nonsense, rc4, ARCFOUR", "", kTls12, 4, "0035c01100050004"},
                {"aes", "TLS_NO_GCM,TLS_NO_DHE,TLS_NO_ECDHE", kTls12, 4, "0035003d002f003c"},
                {"gcm", "", kTls12, 10, "13011302c02b"},
                {"nonsense", "", kTls12, 0, ""}};
    for (const auto& row : rows) {
        LogNull log;
        // The options reach the policy through the log, so they have to be set before it is built.
        log.setUncommonOptions(row.options);
        DataBuffer ids;
        TlsSuitePolicy(row.allowed, log).buildOffer(row.version, ids);
        EXPECT_EQ(ids.getSize() / 2, row.count) << row.allowed;
        EXPECT_EQ(toHex(ids).substr(0, strlen(row.first)), row.first) << row.allowed;
    }
}

TEST(TlsClientHello, HasItsExtensionsInOrderAndIsPaddedTo512Bytes) {
    auto extensionsOf = [](const Offer& offer, unsigned int size) {
        DataBuffer message;
        EXPECT_TRUE(offer.buildClientHelloMessage(message));
        EXPECT_EQ(message.getSize(), size);
        TlsReader reader(message);
        // Skips the handshake header, the version, the random and the length byte of an empty
        // session id. The suites and the compression methods follow, with lengths of two bytes and
        // one.
        reader.bytes(4 + 2 + 32 + 1);
        reader.field(2);
        reader.field(1);
        std::vector<unsigned int> types;
        // The body of the loop reads an extension's type, and the step then skips its content by
        // the length in front of it.
        for (TlsReader block(reader.field(2)); !block.atEnd(); block.field(2)) types.push_back(block.number(2));
        return types;
    };
    Offer offer;
    EXPECT_EQ(extensionsOf(offer, 512), (std::vector<unsigned int>{43, 13, 51, 10, 0, 23, 0xFF01, 11, 45, 28, 21}));
    const std::string name(255, 'n'), tooLong(256, 'n');
    // Without a key share the hello is one for TLS 1.2: 43, 51 and 45 go. At 705 bytes it is
    // beyond 512 already, so 21, the padding, goes too.
    offer.keyShareGroup = kNoTlsGroup;
    offer.serverName = offer.alpnProtocol = view(name);
    EXPECT_EQ(extensionsOf(offer, 705), (std::vector<unsigned int>{13, 10, 0, 23, 0xFF01, 11, 16, 5, 28}));
    // ALPN gives a protocol's name one byte of length, so 255 is the longest that fits, and 256
    // must fail instead of being cut to 0.
    offer.alpnProtocol = view(tooLong);
    DataBuffer message;
    EXPECT_FALSE(offer.buildClientHelloMessage(message));
}

// `kMarked` is 31 bytes, 24 of filler and the seven letters; the row that uses it adds the last
// byte of the random. TLS 1.3 servers end it with 01 when they settle for TLS 1.2 and with 00 for
// anything older, so a client that offered 1.3 must refuse both.
const std::string kRandom(64, '1'), kMarked = std::string(48, '1') + toHex("DOWNGRD");
const std::string kTls13Extensions = "002b 0002 0304  0033 0024 001d 0020" + kRandom;

// Each row is version, random, session id, suite, compression and perhaps extensions; -1 stands
// for no alert. Bytes that don't parse give 50, choices that break the rules 47, and an extension
// that wasn't offered 110. In "01ab" the server returns a session id of one byte though the client
// sent none.
TEST(TlsServerHello, TakesOnlyWhatWasOffered) {
    const struct {
        std::string hex;
        int alert;
    } rows[] = {{"0303" + kRandom + "00 c02f 00", -1},
                {"0303" + kRandom + "00 c02f 00 0000", -1},
                {"0303" + kRandom + "00 1301 00" + withLength(kTls13Extensions), -1},
                {"0303" + kRandom + "00 c02f 00 0000 00", 50},
                {"0303" + kRandom + "00 000a 00", 47},  // a suite that we know
                {"0303" + kRandom + "00 1301 00", 47},
                {"0302" + kRandom + "00 c02f 00", 47},
                {"0304" + kRandom + "00 1301 00", 47},
                {"0303" + kRandom + "00 c02f 01", 47},
                {"0303" + kRandom + "00 c02f 00" + withLength(kTls13Extensions), 47},
                {"0303" + kRandom + "01ab 1301 00" + withLength(kTls13Extensions), 47},
                {"0303" + kRandom + "00 1301 00" + withLength(kTls13Extensions + "0017 0000"), 47},
                {"0303" + kRandom + "00 c02f 00" + withLength("002b 0002 0303"), 47},
                {"0303" + kRandom + "00 c02f 00" + withLength("0017 0000 0017 0000"), 47},
                {"0303" + kRandom + "00 c02f 00" + withLength("0023 0000"), 110},
                {"0303" + kRandom + "00 c02f 00" + withLength("001c 0002 003f"), 47},
                {"0303" + kMarked + "01 00 c02f 00", 47},
                {"0301" + kMarked + "00 00 002f 00", 47}};
    for (const auto& row : rows) {
        Offer offer;
        TlsServerHello hello;
        const std::string body = fromHex(row.hex);
        TlsAlert alert = hello.parse(view(body), offer, offer.log);
        // The choices are looked at only in a hello that parsed, so the first failure decides the
        // alert.
        if (alert == TlsAlert::kNone) alert = hello.checkChoices(offer, offer.log);
        EXPECT_EQ(static_cast<int>(alert), row.alert) << row.hex;
    }
}

// A wrong length or an empty list gives 50, while a second host name, well formed but forbidden,
// gives 47. In the good name "0000 0006 0004 00 0001 61" the entry takes 1 + 2 + 1 = 4 bytes, and
// the extension 6 with the list's own length.
TEST(TlsClientHello, IsReadStrictly) {
    const std::string start = "0303" + kRandom, suites = "0002 002f 0100";
    const struct {
        std::string hex;
        int alert;
    } rows[] = {{start + "00" + suites, -1},
                {start + "20" + kRandom + suites, -1},
                {start + "21 00" + kRandom + suites, 50},
                {start + "00 0003 002f00 0100", 50},
                {start + "00 0000 0100", 50},
                {start + "00 0002 002f 00", 50},
                {start + "00" + suites + withLength("0000 0006 0004 00 0001 61"), -1},
                {start + "00" + suites + withLength("0000 0000"), 50},
                {start + "00" + suites + withLength("0000 0005 0003 00 0000"), 50},
                {start + "00" + suites + withLength("0000 0007 0004 00 0001 61 00"), 50},
                {start + "00" + suites + withLength("0000 000a 0008 00 0001 61 00 0001 62"), 47},
                {start + "00" + suites + withLength("000d 0004 0002 0401"), -1},
                {start + "00" + suites + withLength("000d 0002 0000"), 50},
                {start + "00" + suites + withLength("000d 0005 0003 040104"), 50},
                {start + "00" + suites + withLength("000a 0005 0002 0017 00"), 50}};
    for (const auto& row : rows) {
        LogNull log;
        const std::string body = fromHex(row.hex);
        EXPECT_EQ(static_cast<int>(TlsClientHello().parse(view(body), log)), row.alert) << row.hex;
    }
}

TEST(TlsRecordMac, FindsTheMacBehindAnyPaddingAndRefusesAnyChange) {
    const std::string key = "key", content(70, 'c');
    for (const HashAlgorithm* hash : {&kSha1, &kSha384}) {
        TlsRecordMac mac(kTls12, *hash, view(key));
        unsigned char header[13] = {}, digest[64];
        // The last byte of the header is the low byte of the content's length, which the MAC
        // covers; verify() has to find the same 70 by itself.
        header[12] = 70;
        mac.calculateMac(header, view(content), digest);
        for (int padding = 0; padding < 256; ++padding) {
            // Padding of n is n + 1 bytes of value n, the last of them being the length.
            const std::string plain = content + std::string(digest, digest + hash->digestSize) +
                                      std::string(padding + 1, static_cast<char>(padding));
            unsigned int size = 0;
            ASSERT_TRUE(mac.verify(header, view(plain), 16, size)) << padding;
            ASSERT_EQ(size, 70u);
            // Touches the last byte of the content, the first of the MAC, the first of the padding
            // and the length byte. With a padding of 0 the last two are the same byte.
            for (size_t at : {size_t{69}, size_t{70}, size_t{70} + hash->digestSize, plain.size() - 1}) {
                std::string changed = plain;
                changed[at] ^= 0x40;
                ASSERT_FALSE(mac.verify(header, view(changed), 16, size)) << padding << " " << at;
            }
        }
        unsigned int size = 0;
        // The last byte, 63, claims all 64 bytes as padding, which leaves no room for a MAC. The
        // check must notice that before it looks for one in front of the buffer.
        EXPECT_FALSE(mac.verify(header, view(std::string(64, 63)), 16, size)) << "nothing but padding";
    }
}

TEST(TlsKeyShare, AMalformedPreMasterSecretBecomesARandomOne) {
    LogNull log;
    rsa_key key;
    ASSERT_TRUE(Rsa2::make_key(96, 65537, key, log));
    const std::string secret = fromHex("0303") + std::string(46, 's');
    // The block fills the key's 96 bytes: 00 02, 45 bytes of padding, a zero and the 48 bytes of
    // the secret, which starts with the version.
    const std::string good = fromHex("0002") + std::string(45, 'p') + '\0' + secret;
    // Only the first change is harmless, as one nonzero padding byte is as good as another. The
    // others spoil the two leading bytes, end the padding early, remove the zero at 47 or alter
    // the version at 48 and 49.
    const std::pair<size_t, char> changes[] = {{2, 'q'}, {0, 1}, {1, 1}, {2, 0}, {46, 0}, {47, 'p'}, {48, 2}, {49, 1}};
    for (const auto& [at, byte] : changes) {
        std::string block = good;
        block[at] = byte;
        DataBuffer encrypted, result;
        ASSERT_TRUE(RsaExponent::exptmod(key, RsaExponent::kPublic, bytesOf(block), 96, encrypted, log));
        // Succeeds for a spoiled block as well. An error here, or another length, would tell the
        // sender whether its padding was right.
        ASSERT_TRUE(decryptPreMasterSecret(key, kTls12, encrypted, result));
        EXPECT_EQ(result.getSize(), 48u);
        EXPECT_EQ(result.containsSubstring("ssssssss"), byte == 'q') << at;
    }
}

TEST(TlsKeyShare, RefusesValuesThatGiveTheSecretAway) {
    LogNull log;
    DataBuffer p, g, secret;
    const auto dh = TlsKeyShare::inOwnDhGroup(kFfdhe2048, p, g, log);
    // The prime is odd, so taking one from its last byte gives p - 1 without a borrow. Powers of
    // 0, 1 and p - 1 can only be 0, 1 or p - 1, whatever our exponent is.
    std::string minusOne = fromHex(toHex(p));
    --minusOne.back();
    for (const std::string& value : {std::string(), fromHex("00"), fromHex("01"), minusOne, fromHex(toHex(p))}) {
        EXPECT_FALSE(dh->agree(view(value), secret, log));
    }
    EXPECT_FALSE(TlsKeyShare::onGroup(kX25519, log)->agree(view(std::string(32, 0)), secret, log));
    EXPECT_FALSE(TlsKeyShare::onGroup(kSecp256r1, log)->agree(view(std::string(65, 4)), secret, log));
    TlsAlert alert = TlsAlert::kNone;
    // 64 bytes make a prime of 512 bits, below the 1024 asked for.
    EXPECT_FALSE(TlsKeyShare::inPeersDhGroup(view(std::string(64, '\xff')), g, 1024, alert, log));
    EXPECT_EQ(alert, TlsAlert::kInsufficientSecurity);
}

// The sanitizers judge.
TEST(TlsMessages, SurviveMutations) {
    Offer offer;
    DataBuffer hello;
    offer.buildClientHelloMessage(hello);
    const std::string names = withLength(withLength("300c310a300806035504030c0141"));
    // Drops the handshake header, four bytes or eight digits, because the parsers take only the
    // body.
    const std::string seeds[] = {toHex(hello).substr(8),
                                 "0303" + kRandom + "00 1301 00" + withLength(kTls13Extensions),
                                 "03 0017 03 040102 0401 0002 abcd",
                                 "0001 17 0001 02 0001 05 0401 0001 00",
                                 "02 0140 0004 0401 0201" + names,
                                 "00" + withLength("002f" + withLength(names)),
                                 "00 00000a 000005 3003020100 0000",
                                 withLength("001c 0002 4001 0000 0000")};
    Mutations damaged(5000, "\0\1\2\3\4\x10"s);
    damaged.m_fewest = 0;
    damaged.m_most = 2;
    int numTaken = 0;
    while (damaged.next()) {
        const std::string text = damaged.copyOf(fromHex(damaged.anyOf(seeds)));
        // A vector of just this size lets the address sanitizer catch a read one byte past the
        // end, which a string's terminator or spare room could hide.
        const std::vector<unsigned char> exact(text.begin(), text.end());
        const TlsBytes body(exact.data(), static_cast<unsigned int>(exact.size()));
        const unsigned int version = kTls11 + damaged.below(3);
        _zvStringTable caNames;
        unsigned int limit = 0;
        // Every parser gets every text, also those shaped for another message.
        for (TlsAlert alert : {TlsClientHello().parse(body, offer.log), TlsServerHello().parse(body, offer, offer.log),
                               TlsServerKeyExchange().parse(body, damaged.below(2), version, offer.log),
                               TlsCertificateRequest().parse(body, version, caNames, offer.log),
                               TlsCertificates().parse(body, version, offer.log),
                               processEncryptedExtensions(body, offer, limit, offer.log)}) {
            numTaken += alert == TlsAlert::kNone;
        }
    }
    // Shows that enough texts still parse to reach the code behind the first checks.
    EXPECT_GT(numTaken, 100);
}

}  // namespace
