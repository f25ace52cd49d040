/*
 * Compares the import and export of RSA, DSA, EC and Ed25519 keys with openssl, ssh-keygen and
 * published vectors, then turns to forms that must be refused. Where a peer is needed, a test lets
 * it write files into a temporary folder, loads them, writes its own and has them compared there.
 * The table of key kinds drives the two broad round-trip tests, and the later DSA tests share a
 * fixture with one small key and one signature. Many tests load into the same key object
 * repeatedly, so they also check that a load replaces what was there.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

// Replaces the contents rather than adding to them. Zero bytes survive, since the length comes
// from the string and not from a terminator.
void put(DataBuffer& buffer, const std::string& bytes) {
    buffer.clear();
    buffer.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

// A folder in which openssl makes and judges keys.
class Peer {
  public:
    // The parentheses make 2>&1 hold for the whole chain, so the output of whichever command
    // failed appears in the message. Commands joined by && stop at the first failure, whose exit
    // status then fails the test, though the test runs on.
    void run(const std::string& commands) {
        std::string output;
        EXPECT_EQ(runCommand("cd " + m_dir.dir() + " && (" + commands + ") 2>&1", &output), 0) << output;
    }
    // Returns the one buffer that all reads share: the next read overwrites it. Whoever needs two
    // files at a time has to copy the first.
    DataBuffer& read(const std::string& name) {
        put(m_read, TempDir::read(m_dir.path(name)));
        return m_read;
    }
    void write(const std::string& name, const std::string& content) { m_dir.write(name, content); }

  private:
    TempDir m_dir;
    DataBuffer m_read;
};

// The type is what keyTypeStr must answer, bits what getBitLength must answer, and the command has
// to leave a private key in key.pem, on which the tests build.
struct KeyKind {
    const char *type, *generate;
    unsigned int bits;
};
// Sizes that don't fill whole machine words are among them: 1032 bits are 129 bytes, and 521 bits
// take 66 bytes of which the first holds a single bit. DSA needs two commands, because its group
// is made before its key.
const KeyKind kKinds[] = {
    {"rsa", "openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1032 -out key.pem", 1032},
    {"dsa",
     "openssl genpkey -genparam -algorithm DSA -pkeyopt dsa_paramgen_bits:1024 -pkeyopt dsa_paramgen_q_bits:160 "
     "-out params.pem && openssl genpkey -paramfile params.pem -out key.pem",
     1024},
    {"ecc", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out key.pem", 256},
    {"ecc", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-521 -out key.pem", 521},
    {"ecc", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:secp256k1 -out key.pem", 256},
    {"ecc", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:brainpoolP320r1 -out key.pem", 320},
    {"ed25519", "openssl genpkey -algorithm ED25519 -out key.pem", 256},
};

// What we write is, octet for octet, what openssl writes for the same key.
TEST(PublicKey, FormsOfPeer) {
    LogNull log;
    for (const KeyKind& kind : kKinds) {
        const bool isEcc = !strcmp(kind.type, "ecc"), isRsa = !strcmp(kind.type, "rsa");
        Peer peer;
        // All forms are derived from the same key.pem, so that any of them can be compared with
        // what we write after loading just one.
        peer.run(std::string(kind.generate) +
                 " && openssl pkcs8 -topk8 -nocrypt -in key.pem -outform DER -out pkcs8"
                 " && openssl pkey -in key.pem -pubout -outform DER -out public"
                 " && openssl pkey -in key.pem -traditional -outform DER -out traditional");
        if (isRsa) peer.run("openssl rsa -in key.pem -RSAPublicKey_out -outform DER -out pkcs1");
        // Here the curve is spelled out as numbers instead of being named, and the loader has to
        // recognise it from them.
        if (isEcc) peer.run("openssl ec -in key.pem -pubout -param_enc explicit -outform DER -out explicit");

        _zvPublicKey key, fromPublic;
        DataBuffer out;
        StringBuffer pem, id, publicId;
        ASSERT_TRUE(key.loadAnyDer(peer.read("traditional"), log)) << kind.generate;
        // Loads over the key from the traditional form. What follows therefore judges the PKCS #8
        // load; of the traditional one only its success is asked.
        ASSERT_TRUE(key.loadAnyDer(peer.read("pkcs8"), log)) << kind.generate;
        EXPECT_STREQ(key.keyTypeStr(), kind.type);
        EXPECT_TRUE(key.isPrivateKey());
        EXPECT_EQ(key.getBitLength(), kind.bits);
        ASSERT_TRUE(key.toPrivKeyDer(false, out, log));
        EXPECT_TRUE(out.equals(peer.read("pkcs8"))) << kind.generate;
        ASSERT_TRUE(key.toPrivKeyDer(true, out, log));
        if (isEcc) {
            // Ours has no public key in it; openssl reads it all the same.
            peer.write("ours", stringOf(out));
            // cmp exits with an error when the files differ, and that fails run(). The public key
            // it compares was computed by openssl from our private value.
            peer.run("openssl pkey -inform DER -in ours -pubout -outform DER -out public2 && cmp public public2");
        } else {
            EXPECT_TRUE(out.equals(peer.read("traditional"))) << kind.generate;
        }

        // The flag selects the form for RSA: false gives the general public key structure that
        // openssl pkey writes, true the bare PKCS #1 one. The other kinds are asked with true and
        // must give the general structure.
        ASSERT_TRUE(key.toPubKeyDer(!isRsa, out, log));
        EXPECT_TRUE(out.equals(peer.read("public"))) << kind.generate;
        ASSERT_TRUE(fromPublic.loadAnyDer(out, log));
        EXPECT_FALSE(fromPublic.isPrivateKey());
        // The id must depend on the public part alone, or a key and its public half would be taken
        // for two keys.
        EXPECT_TRUE(key.getZelvaneKeyId64(id, log));
        EXPECT_TRUE(fromPublic.getZelvaneKeyId64(publicId, log));
        EXPECT_STREQ(id.getString(), publicId.getString());
        if (isRsa || isEcc) {
            // Now the flag is turned round. RSA must give the PKCS #1 form, while for EC it makes
            // no difference and the bytes are those of before.
            ASSERT_TRUE(key.toPubKeyDer(isRsa, out, log));
            EXPECT_TRUE(out.equals(peer.read(isRsa ? "pkcs1" : "public"))) << kind.generate;
            ASSERT_TRUE(fromPublic.loadAnyDer(out, log));
            if (isEcc) {
                // Replaces the named form just loaded, so for EC the id below is that of the
                // spelled-out curve. It has to match the id of the named one.
                EXPECT_TRUE(fromPublic.loadAnyDer(peer.read("explicit"), log)) << kind.generate;
            }
            EXPECT_TRUE(fromPublic.getZelvaneKeyId64(publicId, log));
            EXPECT_TRUE(id.equals(publicId));
        }

        for (const bool traditional : {false, true}) {
            // One buffer serves both rounds, and the file must hold a single PEM block.
            pem.clear();
            ASSERT_TRUE(key.toPem(traditional, pem, log));
            peer.write("ours.pem", pem.getString());
            // Comparing public keys instead of the PEM text lets both private forms share one
            // check, also for EC, whose traditional form differs from openssl's.
            peer.run("openssl pkey -in ours.pem -pubout -outform DER -out public2 && cmp public public2");
        }
        pem.clear();
        ASSERT_TRUE(key.toPublicKeyPem(!isRsa, pem, log));
        peer.write("ours.pem", pem.getString());
        peer.run("openssl pkey -pubin -in ours.pem -pubout -outform DER -out public2 && cmp public public2");
    }
}

TEST(PublicKey, JwkAndXmlAndBack) {
    LogNull log;
    for (const KeyKind& kind : kKinds) {
        Peer peer;
        peer.run(std::string(kind.generate) + " && openssl pkcs8 -topk8 -nocrypt -in key.pem -outform DER -out pkcs8");
        _zvPublicKey key, again;
        DataBuffer der, der2;
        StringBuffer jwk, xml;
        ASSERT_TRUE(key.loadAnyDer(peer.read("pkcs8"), log)) << kind.generate;
        ASSERT_TRUE(key.toPrivKeyJwk(jwk, log)) << kind.generate;
        ASSERT_TRUE(again.loadAnyJwk(jwk, log)) << kind.generate;
        // DER is the yardstick for the text forms: if the reloaded key gives openssl's PKCS #8
        // bytes again, no number was lost or changed on the way.
        EXPECT_TRUE(again.toPrivKeyDer(false, der, log)) << kind.generate;
        EXPECT_TRUE(der.equals(peer.read("pkcs8"))) << kind.generate;
        ASSERT_TRUE(key.toXml(xml, log)) << kind.generate;
        ASSERT_TRUE(again.loadAnyXml(xml, log)) << kind.generate;
        EXPECT_TRUE(again.toPrivKeyDer(false, der, log)) << kind.generate;
        EXPECT_TRUE(der.equals(peer.read("pkcs8"))) << kind.generate;
        ASSERT_TRUE(key.toPubKeyXml(xml, log)) << kind.generate;
        ASSERT_TRUE(again.loadAnyXml(xml, log)) << kind.generate;
        // The public XML has no private part to export, so here the two keys are compared by their
        // public DER.
        ASSERT_TRUE(key.toPubKeyDer(true, der, log));
        ASSERT_TRUE(again.toPubKeyDer(true, der2, log));
        EXPECT_TRUE(der.equals(der2)) << kind.generate;
        // DSA goes through this as well, although JWK has no registered type for it. The check
        // asks that our reader takes what our writer gives, not that others do.
        ASSERT_TRUE(key.toPubKeyJwk(false, jwk, log)) << jwk.getString();
        ASSERT_TRUE(again.loadAnyJwk(jwk, log)) << jwk.getString();
        EXPECT_FALSE(again.isPrivateKey());
        StringBuffer id, same;
        EXPECT_TRUE(key.getZelvaneKeyId64(id, log));
        EXPECT_TRUE(again.getZelvaneKeyId64(same, log));
        EXPECT_TRUE(id.equals(same));
    }
}

// RFC 7638, section 3.1, and RFC 8037, appendix A.
TEST(PublicKey, JwkThumbprints) {
    LogNull log;
    struct Case {
        const char *jwk, *thumbprint;
    };
    for (
        const Case& c : {
            // The first element has to spell out Case, since the type of the list is deduced from
            // it; the braces of the second then convert.
            Case{
                R"({"kty":"RSA","n":"0vx7agoebGcQSuuPiLJXZptN9nndrQmbXEps2aiAFbWhM78LhWx4cbbfAAtVT86zwu1RK7aPFFxuhDR1L6tSoc_BJECPebWKRXjBZCiFV4n3oknjhMstn64tZ_2W-5JsGY4Hc5n9yBXArwl93lqt7_RN5w6Cf0h4QyQ5v-65YGjQR0_FDW2QvzqY368QQMicAtaSqzs8KJZgnYb9c7d0zgdAZHzu6qMQvRL5hajrn1n91CbOpbISD08qNLyrdkt-bFTWhAI4vMQFh6WeZu0fM4lFd2NcRwr3XPksINHaQ-G_xBniIqbw0Ls1jF44-csFCur-kEgU8awapJzKnqDKgw","e":"AQAB","alg":"RS256","kid":"2011-04-29"})",
                "NzbLsXh8uDCcd-6MNwXF4W_7noWXFZAfHkxZsRGC9Xs"},
            {R"({"kty":"OKP","crv":"Ed25519","d":"nWGxne_9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A","x":"11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo"})",
             "kPrK_qmxVWaYVA9wwBF6Iuo3vVzz7TxHCTwXBygrS4k"},
        }) {
        _zvPublicKey key;
        StringBuffer canonical, encoded;
        ASSERT_TRUE(key.loadAnyJwk(c.jwk, log));
        // With true the writer gives the form that is hashed: the required public members in a
        // fixed order, without spaces. So alg and kid of the first key and the private d of the
        // second must vanish, or the digest changes.
        ASSERT_TRUE(key.toPubKeyJwk(true, canonical, log));
        DataBuffer digest;
        _zvHash::doHash(canonical.getString(), canonical.getSize(), _zvHash::idSha256, digest);
        // The 32 bytes of the digest become 43 characters, as base64url is written here without
        // padding.
        digest.encodeDB("base64url", encoded);
        EXPECT_STREQ(encoded.getString(), c.thumbprint) << canonical.getString();
    }
}

TEST(PublicKey, RefusedJwks) {
    LogNull log;
    _zvPublicKey key;
    // In turn: no text, an array, no kty, RSA without an exponent, a symmetric key, a curve for
    // key agreement, three bytes where Ed25519 needs 32, and one-byte coordinates where P-256 has
    // 32 bytes each.
    for (const char* jwk :
         {"", "[]", "{\"n\":\"AQAB\"}", "{\"kty\":\"RSA\",\"n\":\"AQAB\"}", "{\"kty\":\"oct\",\"k\":\"AQAB\"}",
          "{\"kty\":\"OKP\",\"crv\":\"X25519\",\"x\":\"11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo\"}",
          "{\"kty\":\"OKP\",\"crv\":\"Ed25519\",\"x\":\"AQAB\"}",
          "{\"kty\":\"EC\",\"crv\":\"P-256\",\"x\":\"AQ\",\"y\":\"AQ\"}"}) {
        EXPECT_FALSE(key.loadAnyJwk(jwk, log)) << jwk;
        EXPECT_TRUE(key.isEmpty());
    }
}

TEST(PublicKey, XmlOfSignatures) {
    LogNull log;
    _zvPublicKey key, same;
    StringBuffer xml, id, sameId;
    ASSERT_TRUE(
        key.loadAnyXml("<ds:ECKeyValue xmlns:ds='x'><ds:NamedCurve URI='urn:oid:1.2.840.10045.3.1.7'/>"
                       "<ds:PublicKey>BGD+1LolWp0xyWHrdMY1bWjASbiSO2H6bOZpYi5g8p+2\n"
                       "eQP+EAi4vJmkGunpVii8ZPLxsgwtfp9Rd6PClNRGIpk=</ds:PublicKey></ds:ECKeyValue>",
                       log));
    // Relies on the ASSERT above, which ends the test unless an EC key was loaded. The source has
    // a namespace prefix and a line break inside its base64, and the id must survive the
    // rewriting.
    EXPECT_TRUE(key.getEccKey_careful()->toEccPublicKeyXmlDSig(xml, log));
    EXPECT_TRUE(same.loadAnyXml(xml, log));
    EXPECT_TRUE(key.getZelvaneKeyId64(id, log));
    EXPECT_TRUE(same.getZelvaneKeyId64(sameId, log));
    EXPECT_TRUE(id.equals(sameId));

    ASSERT_TRUE(key.loadAnyXml(
        "<x:RSAKeyValue><x:Modulus> A\r\nQAB</x:Modulus><x:Exponent>Aw==</x:Exponent></x:RSAKeyValue>", log));
    // What comes out is normalised: the prefix and the white space in the modulus are gone, and
    // the root element is our own. With no private part loaded, toXml writes the public form.
    EXPECT_TRUE(key.toXml(xml, log));
    EXPECT_STREQ(xml.getString(), "<RSAPublicKey><Modulus>AQAB</Modulus><Exponent>Aw==</Exponent></RSAPublicKey>");
    // On the first round key still holds the RSA key from above, so a refused load must also drop
    // what was there before.
    for (const char* bad : {"", "<KeyValue/>", "<RSAKeyValue><Modulus>AQAB</Modulus></RSAKeyValue>",
                            "<Ed25519PublicKey>AQAB</Ed25519PublicKey>", "<ECCKeyValue>AQAB</ECCKeyValue>"}) {
        EXPECT_FALSE(key.loadAnyXml(bad, log)) << bad;
        EXPECT_TRUE(key.isEmpty());
    }
}

// openssl's key blobs have the layout of strong-name files.
TEST(PublicKey, StrongNameFiles) {
    LogNull log;
    const TempDir dir;
    std::string output;
    // The same key is written as DER and as a blob, with and without its private part; the DER is
    // what the blobs are judged by.
    ASSERT_EQ(runCommand("cd " + dir.dir() +
                             " && (openssl genrsa -traditional -out key.pem 1024 && "
                             "openssl rsa -in key.pem -outform DER -traditional -out der && "
                             "openssl rsa -in key.pem -outform MSBLOB -out key.snk && "
                             "openssl rsa -in key.pem -pubout -outform MSBLOB -out public.snk) 2>&1",
                         &output),
              0)
        << output;
    _zvPublicKey key, expected;
    DataBuffer der;
    StringBuffer xml, expectedXml;
    put(der, TempDir::read(dir.path("der")));
    ASSERT_TRUE(expected.loadAnyDer(der, log));
    ASSERT_TRUE(expected.toXml(expectedXml, log));
    // The last path can't exist, because /dev/null is no directory.
    XString path(dir.path("key.snk").c_str()), publicPath(dir.path("public.snk").c_str()), pem("/dev/null/nowhere.PEM");
    ASSERT_TRUE(Rsa2::snkToXml(path, xml, log));
    EXPECT_STREQ(xml.getString(), expectedXml.getString());
    ASSERT_TRUE(Rsa2::snkToXml(publicPath, xml, log));
    ASSERT_TRUE(expected.getRsaKey_careful()->toRsaPublicKeyXml(expectedXml));
    EXPECT_STREQ(xml.getString(), expectedXml.getString());
    EXPECT_FALSE(Rsa2::snkToXml(pem, xml, log));
    // A private blob of 1024 bits has 596 bytes: 20 of headers, 128 of modulus, five numbers of 64
    // and the private exponent of 128. Cut at 300 it still has both primes but ends inside the
    // number after them.
    dir.write("key.snk", TempDir::read(dir.path("key.snk")).substr(0, 300));
    EXPECT_FALSE(Rsa2::snkToXml(path, xml, log));

    DataBuffer message, sent, received;
    put(message, "hello");
    // Both directions take the key as DER, and both get the private one here; the two hash choices
    // must be the same on each side.
    ASSERT_TRUE(Rsa2::simpleRsaEncrypt(der, _zvHash::idSha256, _zvHash::idSha1, false, message, sent, log));
    ASSERT_TRUE(Rsa2::simpleRsaDecrypt(der, true, _zvHash::idSha256, _zvHash::idSha1, nullptr, 0, sent, received, log));
    EXPECT_EQ(stringOf(received), "hello");
}

TEST(PublicKey, RefusedDer) {
    LogNull log;
    _zvPublicKey key;
    Peer peer;
    peer.run(
        "openssl ecparam -name prime256v1 -genkey -noout -out key.pem && "
        "openssl ec -in key.pem -pubout -param_enc explicit -outform DER -out explicit && "
        "openssl ec -in key.pem -pubout -outform DER -out named");
    // Copied to strings, because the second read overwrites the buffer that the first returned.
    const std::string spelledOut = stringOf(peer.read("explicit")), named = stringOf(peer.read("named"));
    const std::string base = fromHex("6b17d1f2e12c4247"), order = fromHex("bce6faada7179e84");
    for (const std::string& part : {base, order, fromHex("5ac635d8"), fromHex("ffffffff00000001")}) {
        std::string changed = spelledOut;
        // Flipping a bit keeps all lengths, so the DER stays well formed and only the value is
        // wrong. A part added to this list must occur in the file: otherwise npos + 1 wraps to 0
        // and the outer tag is changed instead.
        changed[changed.find(part) + 1] ^= 1;
        DataBuffer bytes;
        put(bytes, changed);
        EXPECT_FALSE(key.loadAnyDer(bytes, log)) << toHex(part);
    }
    std::string offCurve = named;
    // The structure ends with the last byte of y. Changing y by 1 under the same x takes the point
    // off the curve.
    offCurve.back() ^= 1;
    for (const std::string& der : {offCurve, std::string(32, 'k'), std::string(), named.substr(0, 60), fromHex("3000"),
                                   fromHex("3006020100020101"), fromHex("300602010102010200")}) {
        DataBuffer bytes;
        put(bytes, der);
        // The last input is the one that must load: a sequence of the integers 1 and 2, then a
        // byte beyond its length of 6. The one before it has the same shape but holds 0 and 1, and
        // is refused.
        EXPECT_EQ(key.loadAnyDer(bytes, log), der == fromHex("300602010102010200")) << toHex(der);
    }
}

TEST(PublicKey, RawForms) {
    LogNull log;
    // RFC 6979, A.2.5
    const std::string k = "c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721",
                      point =
                          "0460fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6"
                          "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299";
    _zvPublicKey key;
    DataBuffer bytes;
    StringBuffer secret, shown;
    put(bytes, fromHex(k));
    ASSERT_TRUE(key.loadEccPrivateRaw("P-256", bytes, log));
    // Only the private number was loaded, so the point shown here must have been computed from it.
    // It is written uncompressed: 04, then x and y of 32 bytes each, 130 digits in all.
    ASSERT_TRUE(key.toRawHex(secret, shown, log));
    EXPECT_EQ(secret.getString(), k);
    EXPECT_EQ(shown.getString(), point);
    put(bytes, fromHex(point));
    ASSERT_TRUE(key.loadEccPublicRaw(bytes, log));
    // secret still has the digits of the call before. For a public key it must come back empty,
    // not unchanged.
    ASSERT_TRUE(key.toRawHex(secret, shown, log));
    EXPECT_EQ(secret.getSize(), 0u);
    EXPECT_EQ(shown.getString(), point);
    EXPECT_FALSE(key.toPrivKeyDer(true, bytes, log));
    // 32 bytes of FF make a number above the order of P-256, which no private key may reach. The
    // refusal must also empty the key, which held the public point until now.
    put(bytes, std::string(32, '\xFF'));
    EXPECT_FALSE(key.loadEccPrivateRaw("P-256", bytes, log));
    EXPECT_TRUE(key.isEmpty());
}

// As ssh-keygen -l -E md5 shows them
TEST(PublicKey, Fingerprints) {
    LogNull log;
    for (const char* type : {"rsa -b 1024", "ecdsa -b 384"}) {
        Peer peer;
        std::string shown;
        peer.run("ssh-keygen -q -t " + std::string(type) +
                 " -m PKCS8 -N '' -f key && ssh-keygen -l -E md5 -f key > shown && "
                 "openssl pkey -in key -outform DER -out der");
        const std::string line = stringOf(peer.read("shown"));
        _zvPublicKey key;
        StringBuffer fingerprint;
        ASSERT_TRUE(key.loadAnyDer(peer.read("der"), log));
        ASSERT_TRUE(key.calc_fingerprint(fingerprint, log));
        // An MD5 digest has 16 bytes: 32 hex digits and 15 colons, 47 characters. Just this tail
        // is compared, since the text before it may differ between the programs; the string must
        // be at least that long.
        const std::string ours = fingerprint.getString(), digits = ours.substr(ours.size() - 47);
        EXPECT_NE(line.find("MD5:" + digits), std::string::npos) << line << ours;
    }
}

TEST(Dsa, PeerAgrees) {
    LogNull log;
    Peer peer;
    dsa_key made;
    _zvPublicKey key;
    DataBuffer der, sig;
    const std::string hash(32, '\xA5');
    // The hash is longer than q; then x is shorter than q.
    for (const unsigned int qBytes : {20u, 32u}) {
        ASSERT_TRUE(_zvDsa::make_dsa_key(1024, qBytes, 20, made, log));
        EXPECT_EQ(made.p.bitLength(), 1024);
        EXPECT_EQ(made.q.bitLength(), static_cast<int>(8 * qBytes));
        EXPECT_LE(made.x.bitLength(), 160);
        EXPECT_TRUE(_zvDsa::verify_key(made, log));
        ASSERT_TRUE(key.initNewKey(_zvPublicKey::kDsa));
        // The bare key is copied into a general one for its DER writer, from which openssl gets
        // the key file.
        ASSERT_TRUE(key.getDsaKey_careful()->copyFromDsaKey(made));
        ASSERT_TRUE(key.toPrivKeyDer(true, der, log));
        sig.clear();
        ASSERT_TRUE(_zvDsa::sign_hash(bytesOf(hash), 32, made, sig, log));
        peer.write("key", stringOf(der));
        peer.write("hash", hash);
        peer.write("ours", stringOf(sig));
        // pkeyutl takes the file as a finished hash and doesn't hash it again, as sign_hash does
        // with its input. It judges our signature first and then makes its own.
        peer.run(
            "openssl pkeyutl -verify -keyform DER -inkey key -in hash -sigfile ours && "
            "openssl pkeyutl -sign -keyform DER -inkey key -in hash -out theirs");
        bool valid = false;
        const DataBuffer& theirs = peer.read("theirs");
        // Two answers come back: the return value says whether the signature could be judged,
        // valid what the judgement was. The reference into the peer's buffer holds as long as
        // nothing else is read.
        EXPECT_TRUE(_zvDsa::verify_hash(theirs.getData2(), theirs.getSize(), bytesOf(hash), 32, made, valid, log));
        EXPECT_TRUE(valid);
    }
}

// Makes a fresh 512-bit key and a signature over a hash as long as q for each test, so a test may
// spoil the key without harming the next. If an ASSERT in SetUp fails, the test body isn't run.
class SmallDsa : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(_zvDsa::make_dsa_key(512, 20, 20, m_key, m_log));
        ASSERT_TRUE(_zvDsa::sign_hash(bytesOf(m_hash), 20, m_key, m_sig, m_log));
    }
    // 1 valid, 0 wrong, -1 no signature
    int verify(const std::string& sig) {
        bool valid = false;
        const bool ok = _zvDsa::verify_hash(bytesOf(sig), static_cast<unsigned int>(sig.size()), bytesOf(m_hash), 20,
                                            m_key, valid, m_log);
        return ok ? valid : -1;
    }

    LogNull m_log;
    const std::string m_hash = std::string(20, 'h');
    dsa_key m_key;
    DataBuffer m_sig;
};

TEST_F(SmallDsa, SignaturesThatMustNotPass) {
    // Drops the tag and length of the sequence. One length byte is enough: two numbers of at most
    // 21 bytes with their own headers make 46.
    const std::string sig = stringOf(m_sig), numbers = sig.substr(2);
    EXPECT_EQ(verify(sig), 1);
    // Well-formed DER with numbers out of range, r = 0 and s = 0, then r = 1 and s = 0. They must
    // count as wrong signatures and not as unreadable ones.
    EXPECT_EQ(verify(fromHex("3006020100020100")), 0);
    EXPECT_EQ(verify(fromHex("3006020101020100")), 0);
    EXPECT_EQ(verify(std::string("\x30\x81") + sig[1] + numbers), -1) << "a longer encoding";
    EXPECT_EQ(verify(sig + "x"), -1);
    EXPECT_EQ(verify(fromHex("3003020101")), -1);
    EXPECT_EQ(verify(""), -1);
    bool valid = false;
    EXPECT_FALSE(_zvDsa::verify_hash(m_sig.getData2(), m_sig.getSize(), bytesOf(m_hash), 0, m_key, valid, m_log));
    EXPECT_FALSE(_zvDsa::dssVerifySig(m_key, bytesOf(m_hash + m_hash), 40, bytesOf(m_hash), 0, valid, m_log));
    // r + q is as good as r to who doesn't look.
    const unsigned int rLength = static_cast<unsigned char>(sig[3]);
    // In the signature, byte 3 is the length of r and its digits begin at byte 4. The cast above
    // keeps a length from turning negative where char is signed.
    mp_int r;
    DataBuffer larger;
    ZelvaneMp::mpint_from_bytes(r, bytesOf(sig) + 4, static_cast<int>(rLength));
    ZelvaneMp::mp_add(r, m_key.q, r);
    ZelvaneMp::unsigned_mpint_to_db(r, larger);
    // s is carried over with its own tag and length, so just r gets a new header. The sequence
    // around both is then rebuilt with the new total.
    const std::string s = sig.substr(4 + rLength), head = std::string("\x02") + static_cast<char>(larger.getSize());
    const std::string body = head + stringOf(larger) + s;
    EXPECT_EQ(verify(std::string("\x30") + static_cast<char>(body.size()) + body), 0);

    // The same modulo p, at a price that its sender chooses.
    mp_int more;
    ZelvaneMp::mp_shift_left(m_key.p, 64, more);
    // y + p·2^64 leaves the same remainder as y, so the equation would still hold. This signature
    // passed above, hence the 0 below is due to the size of y alone. It spoils m_key and has to
    // stay last.
    ZelvaneMp::mp_add(m_key.y, more, m_key.y);
    EXPECT_EQ(verify(sig), 0);
}

TEST_F(SmallDsa, SshForms) {
    DataBuffer sig, blob;
    ASSERT_TRUE(_zvDsa::sign_hash_for_ssh(bytesOf(m_hash), 20, m_key, sig, m_log));
    // The SSH form is r and s at 20 bytes each, without any DER around them.
    ASSERT_EQ(sig.getSize(), 40u);
    blob.appendUint32_be(7);
    blob.appendStr("ssh-dss");
    blob.appendUint32_be(40);
    blob.append(sig);
    // Hides the fixture's verify and merges both answers, as these cases don't tell wrong from
    // unreadable.
    auto verify = [&](const DataBuffer& given) {
        bool valid = false;
        return _zvDsa::dssVerifySig(m_key, given.getData2(), given.getSize(), bytesOf(m_hash), 20, valid, m_log) &&
               valid;
    };
    EXPECT_TRUE(verify(sig));
    EXPECT_TRUE(verify(blob));
    // The inner length still promises 40 bytes where 39 are left.
    blob.shorten(1);
    EXPECT_FALSE(verify(blob));
    // Byte 5 lies within r, which fills bytes 0 to 19.
    sig.getData2()[5] ^= 1;
    EXPECT_FALSE(verify(sig));
}

TEST_F(SmallDsa, KeysFromGivenGroups) {
    Peer peer;
    dsa_key key;
    DataBuffer der;
    peer.run("openssl dsaparam -outform DER -out params 1024");
    EXPECT_TRUE(_zvDsa::make_key_from_params(peer.read("params"), 20, key, m_log));
    EXPECT_TRUE(_zvDsa::verify_key(key, m_log));
    // A null, an empty sequence, p = 23 and q = 5 without a generator, and p = 24, which is no
    // prime.
    for (const char* bad : {"0500", "3000", "3006020117020105", "300902011802010b020102"}) {
        put(der, fromHex(bad));
        EXPECT_FALSE(_zvDsa::make_key_from_params(der, 20, key, m_log)) << bad;
    }
    // 23 = 2·11 + 1, of which 2 generates 11 numbers
    EXPECT_TRUE(_zvDsa::set_key_hex(20, "17", "b", "2", "7", key, m_log));
    // 2^7 = 128 = 5·23 + 13.
    EXPECT_EQ(ZelvaneMp::mp_get_int(key.y), 13u);
    EXPECT_FALSE(_zvDsa::set_key_hex(20, "17", "b", "5", "7", key, m_log)) << "5 generates all 22";
    // q must divide p - 1, and 9 doesn't divide 22.
    EXPECT_FALSE(_zvDsa::set_key_hex(20, "17", "9", "2", "7", key, m_log));
    EXPECT_TRUE(_zvDsa::set_pubkey_hex(20, "17", "b", "2", "d", key, m_log));
    key.copyFromDsaKey(m_key);
    key.g.clear();
    EXPECT_FALSE(_zvDsa::sign_hash(bytesOf(m_hash), 20, key, der, m_log)) << "a group without a generator";
    // The private value would have 32 bytes against 20 of q; in the next line it would have 15,
    // which is too short.
    EXPECT_FALSE(_zvDsa::make_dsa_key(1024, 20, 32, key, m_log));
    EXPECT_FALSE(_zvDsa::make_dsa_key(1024, 20, 15, key, m_log));
    EXPECT_FALSE(_zvDsa::make_dsa_key(8192, 256, 20, key, m_log));
    key.copyFromDsaKey(m_key);
    // A number of more than 12 megabytes. It must be refused for its size, before any
    // exponentiation starts.
    ZelvaneMp::mp_shift_left(key.x, 100000000, key.x);
    EXPECT_FALSE(_zvDsa::computePublic(key, m_log)) << "a private value that takes minutes";

    StringBuffer xml;
    EXPECT_TRUE(_zvDsa::set_key_hex(20, "17", "b", "2", "7", key, m_log));
    EXPECT_TRUE(_zvDsa::keyToXml(key, false, xml));
    // Each number is one byte: 23 is 00010111, whose first six bits give F and the other two,
    // filled up with zeros, w. Passing false to keyToXml includes X.
    EXPECT_STREQ(xml.getString(), "<DSAKeyValue><P>Fw==</P><Q>Cw==</Q><G>Ag==</G><Y>DQ==</Y><X>Bw==</X></DSAKeyValue>");
}

}  // namespace
