/*
 * Checks the registry that maps hash names and object identifiers to numeric ids, and the hashing
 * of memory and data sources by such an id. Hashing a source is compared with hashing the same
 * bytes in memory, and the latter with the openssl command where it is installed. A scripted
 * source supplies short, empty and failing reads, and a progress event asks for an abort, so the
 * paths that end early are covered too.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "asn1/Oid.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Hmac.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// Case, separators and surrounding words don't matter for known names. An unknown name gives -1,
// whereas an empty or null name falls back to 1, which is SHA-1.
TEST(HashRegistry, ReadsNamesLeniently) {
    const struct {
        const char* name;
        int id;
    } cases[] = {{"SHA1", 1},     {"sha1_96", 15},
                 {"SHA1-96", 15}, {"SHA3-224", 19},
                 {"sha3", 20},    {"SHA3_512", 22},
                 {"sha-384", 2},  {"sha384WithRSAEncryption", 2},
                 {"GOST", -1},    {"SHA256 Tree Hash", 17},
                 {" NONE ", -1},  {"sha256-tree-combine", 18},
                 {"md4", 8},      {"RIPEMD-160", 10},
                 {"Blake2b", 25}, {"BLAKE2B-128", 23},
                 {"HAVAL", -1},   {"ssl_shamd5", -1},
                 {"sha224", 28},  {"\tSha_256 digest\r\n", 7},
                 {"", 1},         {nullptr, 1}};
    LogNull log;
    for (const auto& c : cases) EXPECT_EQ(c.id, _zvHash::hashId(c.name, log)) << (c.name ? c.name : "null");
}

TEST(HashRegistry, KnowsObjectIdentifiers) {
    for (int id = -1; id < 30; ++id) {
        Oid oid;
        StringBuffer text;
        // Ids without an identifier are skipped; for the others, the way to the identifier and
        // back must return the same id.
        if (!_zvHash::getPkcs1Oid(id, oid)) continue;
        oid.getString(text);
        EXPECT_EQ(id, _zvHash::oidToHashAlg(text)) << text.getString();
    }
    StringBuffer text;
    EXPECT_TRUE(_zvHash::hashNameToOid("sha3-512", text));
    EXPECT_STREQ("2.16.840.1.101.3.4.2.10", text.getString());
    EXPECT_FALSE(_zvHash::hashNameToOid("md4", text));
    // The failed lookup has to clear the text, which still held the identifier found before it.
    EXPECT_STREQ("", text.getString());
    // The identifier must match exactly: the trailing space makes it unknown, which is reported as
    // 0, not -1.
    EXPECT_EQ(0, _zvHash::oidToHashAlg("1.3.14.3.2.26 "));
}

// The hex digits are uppercase, so values compared with this result must be uppercase as well.
std::string digest(const std::string& data, int id) {
    DataBuffer out;
    StringBuffer hex;
    _zvHash::doHash(data.data(), static_cast<unsigned int>(data.size()), id, out);
    out.toHexString(hex);
    return hex.getString();
}

TEST(HashRegistry, AppendsAsManyBytesAsTheIdHas) {
    const std::string sha1 = "A9993E364706816ABA3E25717850C26C9CD0D89D";
    EXPECT_EQ(sha1, digest("abc", 1));
    // Id 15 is SHA-1 cut to 96 bits: 12 bytes, or 24 hex digits.
    EXPECT_EQ(sha1.substr(0, 24), digest("abc", 15));
    EXPECT_EQ("", digest("abc", 99));
    EXPECT_EQ("", digest("abc", 18));  // no list of digests
}

// Delivers its bytes in short pieces, with empty reads between them, and may fail after some.
class Trickle : public _zvDataSource {
  public:
    Trickle(const std::string& data, size_t failAt) : m_data(data), m_failAt(failAt) {}
    bool _endOfStream() override { return m_at == m_data.size(); }
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&, unsigned int,
                     LogBase&) override {
        // Fails once the position has reached the limit, not exactly at it: a limit of 1200000 is
        // passed after 293 pieces, at byte 1201007. A limit equal to the data's size lets the
        // whole source be read, since the last piece already reports the end.
        if (m_at >= m_failAt) return false;
        // Flips before use, so the first read is an empty one. A reader that took zero bytes for
        // the end would stop there.
        m_empty = !m_empty;
        // 4099 is three more than a multiple of 128, so the pieces drift across block boundaries.
        got = m_empty ? 0 : static_cast<unsigned int>(std::min<size_t>({max, 4099, m_data.size() - m_at}));
        m_data.copy(buf, got, m_at);
        m_at += got;
        eof = _endOfStream();
        return true;
    }

  private:
    // Held by reference, so the string must outlive the source.
    const std::string& m_data;
    size_t m_failAt, m_at = 0;
    bool m_empty = false;
};

TEST(HashRegistry, DigestsSources) {
    std::string data(2500000, '\0');
    for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i * i >> 9);
    LogNull log;
    for (int id = 0; id < 28; ++id) {
        SCOPED_TRACE(id);
        // The ids that can be computed from a source; for the others hashDataSource must return
        // false.
        const bool streams = (id >= 1 && id <= 5) || (id >= 7 && id <= 12) || id == 15 || id == 17 || id >= 19;
        Trickle source(data, data.size()), broken(data, 1200000);
        DataBuffer out, copy;
        StringBuffer hex;
        EXPECT_EQ(streams, _zvHash::hashDataSource(source, id, &copy, out, nullptr, log));
        if (!streams) continue;
        out.toHexString(hex);
        EXPECT_EQ(digest(data, id), hex.getString());
        EXPECT_TRUE(copy.equals2(data.data(), static_cast<unsigned int>(data.size())));
        // A file that can't be read whole has no digest.
        EXPECT_FALSE(_zvHash::hashDataSource(broken, id, nullptr, out, nullptr, log));
        // The output still holds the digest from the successful run; the failed one must not have
        // added to it.
        EXPECT_EQ(_zvHash::hashLen(id), out.getSize());
    }
}

struct StopsAtOnce : ProgressEvent {
    void pevPercentDone(int, bool& abort) override { abort = true; }
};

struct ErrorCounter : LogBase {
    bool LogError(const char* text) override {
        m_errors += std::string(text) + "\n";
        return true;
    }
    std::string m_errors;
};

TEST(HashRegistry, StopsWhenTheMonitorAsks) {
    const std::string data(100000, 'x');
    Trickle source(data, data.size());
    StopsAtOnce event;
    ProgressMonitor monitor(&event, 0, 100, data.size());
    ErrorCounter log;
    DataBuffer out, copy;
    EXPECT_FALSE(_zvHash::hashDataSource(source, 7, &copy, out, &monitor, log));
    EXPECT_EQ("SHA-256 aborted by application\n", log.m_errors);
    EXPECT_TRUE(out.empty());
    // The abort takes effect after the first non-empty piece, which has already reached the copy.
    EXPECT_EQ(4099u, copy.getSize());
}

TEST(HashPeer, OpensslComputesTheSame) {
    if (runCommand("openssl version") != 0) GTEST_SKIP() << "no openssl command";
    TempDir dir;
    std::string data;
    for (unsigned int i = 0; i < 70001; ++i) data += static_cast<char>(i * i >> 9);
    const std::string file = dir.write("data", data);
    LogNull log;
    for (const char* name : {"md4", "md5", "ripemd160", "sha1", "sha256", "sha384", "sha512", "sha3-224", "sha3-256",
                             "sha3-384", "sha3-512", "blake2b512"}) {
        std::string printed;
        // MD4 is found in OpenSSL's legacy provider, and naming that one means the default must be
        // named too. With -r the digest comes first on the line, so the text before the first
        // space is the digest.
        const std::string command = std::string("openssl dgst -provider legacy -provider default -r -") + name;
        ASSERT_EQ(0, runCommand(command + " " + file, &printed)) << printed;
        StringBuffer theirs(printed.substr(0, printed.find(' ')).c_str());
        theirs.toUpperCase();
        EXPECT_EQ(digest(data, _zvHash::hashId(name, log)), theirs.getString()) << name;
    }
    // HMAC under a key longer than a block.
    const std::string key(150, 'k');
    std::string printed;
    ASSERT_EQ(0, runCommand("openssl dgst -r -sha3-256 -hmac " + key + " " + file, &printed)) << printed;
    DataBuffer mac;
    Hmac::doHMAC(data.data(), 70001, key.data(), 150, _zvHash::idSha3_256, mac, log);
    StringBuffer hex;
    mac.encodeDB("hexlower", hex);
    EXPECT_EQ(hex.getString(), printed.substr(0, printed.find(' ')));
}

}  // namespace
