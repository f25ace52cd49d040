/*
 * Checks CMS enveloping in both directions against the openssl command: what envelope() builds is
 * decrypted by openssl, and what openssl encrypts goes through Opener, which loads a message and
 * then decrypts it with the keys of a Certs. Further tests cut into a finished message at a path
 * of element indexes, to plant another key, algorithm or cipher text, and look at the content and
 * the log. The certificates come from the shared TestCa.
 */
#include <zelvane/ZvSettings.h>

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cms/CmsTest.h"
#include "pki/cms/Pkcs7.h"
#include "pki/store/CertMgr.h"
#include "publickey/rsa/Rsa2.h"
#include "support/Mutations.h"

using namespace cms;

namespace {

const string kText = "Meet at noon." + string(70000, '.');
// OpenSSL 3 keeps RC2, RC4 and single DES in its legacy provider, and naming one provider stops
// the default one from loading by itself, so both are named.
const char kLegacy[] = " -provider legacy -provider default";
// Child indexes from the outermost SEQUENCE down: 1, 0 leads through the [0] wrapper to the
// EnvelopedData. There 1, 0, 3 is the first recipient's encrypted key, and 2 holds the content's
// algorithm at 1 and its cipher text at 2.
const std::vector<int> kEncryptedKey = {1, 0, 1, 0, 3}, kAlgorithm = {1, 0, 2, 1}, kCipherText = {1, 0, 2, 2};

const TestCert& recipient() { return TestCa::shared().rsaLeaf(); }

// `extra` goes into the announced size but not into the source, so 1 promises a byte that doesn't
// come. An empty result means that enveloping failed.
string envelope(const string& content, const Pkcs7::Enveloping& how, const Certs& certs, long long extra = 0) {
    Source source(content);
    DataBuffer out;
    Log log;
    const bool ok =
        Pkcs7::createPkcs7Enveloped(source, static_cast<long long>(content.size()) + extra, true, how, certs, out, log);
    EXPECT_EQ(ok, !out.empty());
    return str(out);
}

struct Opener {
    bool load(const string& message) {
        bool isGost;
        return cms.loadPkcs7Der(Bytes(message), nullptr, Pkcs7::kEnvelopedData, isGost, nullptr, log);
    }
    bool open(const string& message, const Certs& certs) {
        bool onToken;
        return load(message) && cms.unEnvelopeEncrypted(certs.repository(), content, certDer, onToken, log);
    }

    Pkcs7 cms;
    Bytes content, certDer;
    Log log;
};

string rsaBlock(const Certs& certs, const string& key) {
    LogNull log;
    DataBuffer publicKey, block;
    certs.at(0).getPublicKeyAsDER(publicKey, log);
    Rsa2::simpleRsaEncrypt(publicKey, 1, 1, true, Bytes(key), block, log);
    return der(0x04, str(block));
}

}  // namespace

TEST(EnvelopedDataPeer, OpenSslOpensOurs) {
    const Certs certs({&recipient()});
    // Sixteen bytes fill two DES blocks exactly and the empty text fills no AES block, so in both
    // cases the padding is a block of its own.
    const struct {
        Pkcs7::Enveloping how;
        string content;
        bool inPieces;
    } cases[] = {
        {{_zvCrypt::kAes, 256}, kText, true},
        {{_zvCrypt::kAes, 128, false, _zvHash::idSha256, _zvHash::idSha1}, "", false},
        {{_zvCrypt::kDes, 56}, "sixteen bytes ..", false},
        {{_zvCrypt::kDes, 40}, "text", false},
        {{_zvCrypt::kRc2, 100}, "text", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The setting is global, so it is on just while our message is built; otherwise later
        // messages would be written in pieces too.
        ZvSettings::m_usePkcsConstructedEncoding = c.inPieces;
        const string message = envelope(c.content, c.how, certs);
        ZvSettings::m_usePkcsConstructedEncoding = false;
        EXPECT_EQ(openssl("cms -decrypt -binary -inform DER -recip " + recipient().certFile + " -inkey " +
                              recipient().keyFile + kLegacy,
                          message),
                  c.content);
        Opener opener;
        EXPECT_TRUE(opener.open(partAt(message, {1, 0}), certs)) << opener.log.text();  // also without its wrapping
        EXPECT_EQ(str(opener.content), c.content);
    }
    // OpenSSL doesn't take RC4 with the NULL that the standard gives it.
    Opener rc4;
    EXPECT_TRUE(rc4.open(envelope("text", {_zvCrypt::kArc4, 56}, certs), certs));
    EXPECT_TRUE(str(rc4.content) == "text");
    EXPECT_EQ(envelope(kText, {}, Certs()), "");
    EXPECT_EQ(envelope(kText, {}, Certs({&recipient(), &TestCa::shared().ecLeaf()})), "");
    EXPECT_EQ(envelope(kText, {_zvCrypt::kTwofish}, certs), "");
    EXPECT_EQ(envelope(kText, {}, certs, 1), "");  // the source ends early
}

TEST(EnvelopedDataPeer, WeOpenOpenSsls) {
    const Certs certs({&recipient()});
    CertMgr* vault = CertMgr::createRcNew_refcount1();
    Log log;
    ASSERT_TRUE(vault->importCertificate(&certs.at(0), log));
    DataBuffer key;
    certs.at(0).getPrivateKeyAsDER_noCryptoAPI(key, log);
    const string us = " -recip " + recipient().certFile;
    // The first message also has a recipient whose EC key `certs` doesn't hold, so opening has to
    // find the entry that it has a key for.
    for (const string& options : {
             "-aes192 -stream -recip " + TestCa::shared().ecLeaf().certFile + us,
             "-des3 -keyid" + us,
             "-aes256" + us + " -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha384 -keyopt rsa_oaep_label:0102",
             "-rc2-40" + us + kLegacy,
             "-rc4" + us + kLegacy,
         }) {
        SCOPED_TRACE(options);
        const string message = openssl("cms -encrypt -binary -outform DER " + options, kText);
        Opener opener;
        ASSERT_TRUE(opener.open(message, certs)) << opener.log.text();
        EXPECT_EQ(str(opener.content), kText);
        EXPECT_EQ(str(opener.certDer), recipient().der());
        // Both calls work on the message that open() has loaded, so decrypting must not use it up,
        // and each must replace the old content instead of adding to it.
        EXPECT_TRUE(opener.cms.unEnvelope1(*vault, opener.content, opener.certDer, log));
        EXPECT_EQ(str(opener.content), kText);
        EXPECT_TRUE(opener.cms.unEnvelope2("99", "Nobody", key, opener.content, log));
        EXPECT_EQ(str(opener.content), kText);
        EXPECT_FALSE(opener.open(message, Certs()));
    }
    vault->decRefCount();
}

TEST(EnvelopedDataPeer, GcmContentLosesItsTag) {
    const Certs certs({&recipient()});
    const string key(32, 'k'), nonce(12, 'n');
    DataBuffer cipherText, tag;
    LogNull log;
    ASSERT_TRUE(_zvCrypt::aesGcmEncrypt(Bytes(key), Bytes(nonce), Bytes(), Bytes(kText), cipherText, tag, log));
    // envelope() doesn't hand out its content key, so a known one is planted, then the algorithm
    // and cipher text that go with it. The OID is AES-256 in GCM mode; parameters with a nonce
    // alone leave the tag at its default of 12 bytes.
    string message = edited(envelope("", {}, certs), kEncryptedKey, rsaBlock(certs, key));
    message = edited(message, kAlgorithm, der(0x30, oid("2.16.840.1.101.3.4.1.46") + der(0x30, der(0x04, nonce))));
    for (const string& behind : {str(tag).substr(0, 12), string()}) {
        Opener opener;
        EXPECT_TRUE(opener.open(edited(message, kCipherText, der(0x80, str(cipherText) + behind)), certs));
        EXPECT_EQ(str(opener.content), kText);
    }
}

TEST(EnvelopedDataPeer, BadBlocksKeysAndContentsFailAlike) {
    const Certs certs({&recipient()});
    // The last byte of the block before the padding flips the padding's.
    const string good = envelope(string(32, 'x'), {}, certs);
    // The 32 bytes of text fill two 16-byte blocks, so the last cipher block is padding alone,
    // sixteen times 0x10. Byte 17 from the end is the last of the block before; CBC carries its
    // flipped bit over and makes 0x50 of the final 0x10, more than a block.
    auto flip = [](size_t fromEnd) {
        return [fromEnd](string element) { return element[element.size() - fromEnd] ^= 0x40, element; };
    };
    // The first log is the measure for the others: bad padding, a damaged RSA block and a key of
    // the wrong length must read alike, or the text would tell a sender which step failed.
    string firstLog;
    for (const string& message : {edited(good, kCipherText, flip(17)), edited(good, kEncryptedKey, flip(1)),
                                  edited(good, kEncryptedKey, rsaBlock(certs, "short"))}) {
        Opener opener;
        EXPECT_FALSE(opener.open(message, certs));
        EXPECT_TRUE(opener.content.empty());
        EXPECT_TRUE(opener.log.has("Symmetric decryption failed."));
        if (firstLog.empty()) firstLog = opener.log.text();
        EXPECT_EQ(opener.log.text(), firstLog);
    }
}

TEST(SlowEnvelopedDataPeer, SurvivesMutation) {
    const Certs certs({&recipient()});
    Mutations(2000).of(
        {envelope("text", {_zvCrypt::kRc2, 64, false}, certs),
         openssl("cms -encrypt -binary -outform DER -stream -aes128 -keyid " + recipient().certFile, "text")},
        [&certs](const string& message) {
            Opener opener;
            // EnvelopedData has no integrity check, so a changed message may open with other text.
            // What is asked is that a failed opening leaves no content behind.
            EXPECT_TRUE(opener.open(message, certs) || opener.content.empty());
        });
}
