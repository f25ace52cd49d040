/*
 * Checks CMS signing and verification against openssl, and against GnuTLS for Ed25519, then with
 * forged, co-signed, damaged and time-stamped messages. Signer and Verifier wrap Pkcs7 with
 * options and a log of their own, and a message passes between them and the tools as a DER string.
 * Helpers swap its content, attributes or tokens by fixed element positions, and the tests read
 * the outcome from the result and often from the JSON in the log. A Verifier has to load a message
 * before it verifies, and starts with no certificates known to it.
 */
#include <tuple>

#include "asn1/Der.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/CmsTest.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/timestamp/TimeStampProtocol.h"
#include "publickey/rsa/Rsa2.h"
#include "support/Mutations.h"

using namespace cms;

namespace {

// 2,500 bytes, enough for several pieces when the content is written as a constructed OCTET
// STRING.
const string kText = "Pay 10 to Alice.\n" + string(2483, 'x');
const string kForged = "Pay 99 to Mallory.";
// In a message with certificates and without CRLs.
const std::vector<int> kContent = {1, 0, 2}, kCerts = {1, 0, 3}, kSigners = {1, 0, 4}, kSigner = {1, 0, 4, 0},
                       kAttributes = {1, 0, 4, 0, 3};

TestCa& ca() { return TestCa::shared(); }

string hashOf(const string& data, int hashId = _zvHash::idSha256) {
    DataBuffer digest;
    _zvHash::doHash(data.data(), static_cast<unsigned int>(data.size()), hashId, digest);
    return str(digest);
}

string attribute(const char* type, const string& value) { return der(0x30, oid(type) + der(0x31, value)); }

struct Signer {
    explicit Signer(std::initializer_list<const TestCert*> certs) : certs(certs) { how.hashAlg = _zvHash::idSha256; }

    // A digest that isn't empty stands in for the content, which then isn't read; it has to be as
    // long as how.hashAlg demands. An empty result means that signing failed.
    string sign(const string& content, const string& digest = "") {
        Source source(content);
        DataBuffer out;
        const bool ok =
            Pkcs7::createPkcs7Signature(source, Bytes(digest), how, options, certs, certs.repository(), out, log);
        EXPECT_EQ(ok, !out.empty());
        return str(out);
    }
    // Signs with the first certificate alone. The return value isn't looked at, because the tests
    // tell a refusal by the empty output.
    string coSign(const string& message) {
        DataBuffer out;
        Pkcs7::coSign(Bytes(message), how, options, certs.at(0), certs.repository(), out, log);
        return str(out);
    }

    Certs certs;
    Pkcs7::Signing how;
    _clsCades options;
    Log log;
};

struct Verifier {
    bool load(const string& message) {
        bool isGost;
        return cms.loadPkcs7Der(Bytes(message), nullptr, Pkcs7::kSignedData, isGost, &known.repository(), log);
    }
    // Loads anew on each call, so one Verifier can take several messages in turn. The options are
    // its own, not those that the message was signed with.
    bool opaque(const string& message) {
        return load(message) && cms.verifyOpaqueSignature(content, options, known.repository(), log);
    }
    bool detached(const string& message, const string& data) {
        Source source(data);
        return load(message) && cms.verifyDetachedSignature(source, options, known.repository(), log);
    }

    Pkcs7 cms;
    Certs known;
    _clsCades options;
    Bytes content;
    Log log;
};

string opensslSigns(const TestCert& cert, const string& options, const string& content = kText) {
    return openssl(
        "cms -sign -binary -outform DER -signer " + cert.certFile + " -inkey " + cert.keyFile + " " + options, content);
}

// The content, when OpenSSL finds the signatures right and their chains in the message.
string opensslVerifies(const string& message, const string& options = "") {
    return openssl("cms -verify -binary -inform DER -CAfile " + ca().root().certFile + " " + options, message);
}

// The first signer, whose key is RSA, with other attributes and a right signature over them.
string withSignedAttributes(const string& message, const TestCert& cert, const string& attributes, size_t dropped = 0) {
    LogNull log;
    _zvPublicKey key;
    Certs({&cert}).at(0).getPrivateKey(key);
    // The signature covers the attributes as a SET, tag 0x31, though the message stores them under
    // [0], tag 0xA0. `dropped` cuts bytes off the front of the hash, and the DigestInfo then
    // carries the shortened one.
    const string hash = hashOf(der(0x31, attributes)).substr(dropped);
    DataBuffer info, signature;
    Der::encodeDigestInfo(_zvHash::idSha256, true, bytesOf(hash), static_cast<unsigned int>(hash.size()), info);
    Rsa2::signSslSig(info.getData2(), info.getSize(), *key.getRsaKey_careful(), signature, log);
    // In a signer with attributes, these are at 3 and the signature is at 5. Without them the
    // signature would be at 4, so the message passed in must already have some.
    return edited(edited(message, kAttributes, der(0xA0, attributes)), {1, 0, 4, 0, 5}, der(0x04, str(signature)));
}

string withContent(const string& message, const char* type, const string& content) {
    // Type and content change and the signers stay as they were, so the signature still belongs to
    // the old content.
    return edited(message, kContent, der(0x30, oid(type) + der(0xA0, der(0x04, content))));
}

string withToken(const string& message, const string& token) {
    return edited(message, kSigner, [&](const string& signer) {
        // Unsigned attributes go at the end, under [1]. The signature doesn't cover them, so it
        // still holds with the token added.
        return der(0x30, contentOf(slice(signer)) + der(0xA1, attribute(CmsOid::kTimestampToken, token)));
    });
}

string signatureOf(const string& message) {
    // Goes by the tag instead of an index, so it finds the signature with and without signed
    // attributes. A key identifier can't be taken for it, since that is tagged [0].
    return contentOf(slice(message).part(1).first().part(4).first().find(BerSlice::kOctetString));
}

}  // namespace

// ---- Both ways ----

TEST(SignedDataPeer, OpenSslVerifiesOurs) {
    const struct {
        const TestCert& cert;
        int hash;
        bool pss;
        const char *attributes, *cmsOptions, *opensslOptions;
    } cases[] = {
        {ca().rsaLeaf(), _zvHash::idSha1, false, nullptr, "", ""},
        {ca().rsaLeaf(), _zvHash::idSha384, true, R"({"cmsAlgorithmProtection":1})", "", ""},
        {ca().rsaLeaf(), _zvHash::idSha256, false, "{}", R"({"OmitAlgorithmIdNull":true,"ConstructedOctets":true})",
         ""},
        {ca().rsaLeaf(), _zvHash::idSha256, false, R"({"signingTime":true})", "", ""},
        {ca().rsaLeaf(), _zvHash::idSha256, false, R"({"signingCertificate":1})", "", "-cades"},
        {ca().ecLeaf(), _zvHash::idSha512, false,
         R"({"signingTime":1,"signingCertificateV2":1,"sMIMECapabilities":1,"microsoftRecipientInfo":1,"encrypKeyPref":1})",
         "", "-cades"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.attributes ? c.attributes : "");
        Signer signer({&c.cert});
        signer.how.hashAlg = c.hash;
        signer.how.signingAlg = c.pss;
        // Null leaves the default attributes in place (content type, signing time and message
        // digest), whereas "{}" asks for none, and the signature is then over the content itself.
        if (c.attributes) signer.options.put_SigningAttributes(XString(c.attributes));
        signer.options.put_CmsOptions(XString(c.cmsOptions));
        const string message = signer.sign(kText);
        EXPECT_EQ(opensslVerifies(message, c.opensslOptions), kText) << signer.log.text();
        Verifier verifier;
        EXPECT_TRUE(verifier.opaque(message)) << verifier.log.text();

        // Verifiers that sort before they hash need them sorted.
        string before;
        for (const BerSlice& element : slice(message).part(1).first().part(4).first().find(0xA0)) {
            // DER orders a SET OF by its encoded bytes. Asking for less, not for less or equal,
            // rules out an attribute that is there twice as well.
            EXPECT_LT(before, str(element));
            before = str(element);
        }
    }
}

TEST(SignedDataPeer, WeVerifyOpenSsls) {
    const struct {
        const TestCert& cert;
        const char* options;
    } cases[] = {
        {ca().rsaLeaf(), "-md md5"},
        {ca().rsaLeaf(), "-keyid -stream -md sha512"},
        {ca().rsaLeaf(), "-noattr -md sha1"},
        {ca().rsaLeaf(), "-keyid -keyopt rsa_padding_mode:pss"},
        {ca().rsaLeaf(), "-noattr -keyopt rsa_padding_mode:pss"},
        {ca().rsaLeaf(), "-keyopt rsa_padding_mode:pss -keyopt rsa_mgf1_md:sha1"},
        {ca().rsaLeaf(), "-keyopt rsa_padding_mode:pss -keyopt rsa_mgf1_md:sha512"},
        {ca().ecLeaf(), "-cades -md sha384"},
        {ca().ecLeaf(), "-noattr"},
        {ca().ecLeaf(), "-md sha224"},
        {ca().rsaLeaf(), "-md sha3-256"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const string message = opensslSigns(c.cert, string("-nodetach ") + c.options);
        Verifier verifier;
        // Zero bytes behind the message are passed over, while one byte too few, as tried below,
        // already fails at loading.
        ASSERT_TRUE(verifier.opaque(message + string(9, '\0'))) << verifier.log.text();
        EXPECT_EQ(str(verifier.content), kText);
        ASSERT_EQ(verifier.cms.numSignerCerts(), 1);
        EXPECT_EQ(str(verifier.cms.getSignerCert_DoNotDelete(0)->der()), c.cert.der());
        // The message has its content inside, yet the data handed in is what counts here, so a
        // single space more must fail.
        EXPECT_TRUE(verifier.detached(message, kText));
        EXPECT_FALSE(verifier.detached(message, kText + " "));
        EXPECT_FALSE(verifier.load(message.substr(0, message.size() - 1)));
    }
}

TEST(SlowSignedDataPeer, DsaGoesBothWays) {
    const TempDir dir;
    // The paths name files that the command below writes, so nothing may read this certificate
    // before the command has run.
    TestCert dsa{dir.path("cert.pem"), dir.path("k.pem"), "", "", nullptr};
    ASSERT_EQ(runCommand("cd " + dir.dir() +
                         " && openssl dsaparam -out p.pem 1024 2>&1 && openssl req -x509 -newkey dsa:p.pem -nodes "
                         "-subj /O=NoCommonName -keyout k.pem -out cert.pem 2>&1"),
              0);
    Signer signer({&dsa});
    // The certificate is self-signed and not under the test CA, so openssl has to skip the chain;
    // the signature is still checked.
    EXPECT_EQ(opensslVerifies(signer.sign(kText), "-noverify"), kText);
    Verifier verifier;
    EXPECT_TRUE(verifier.detached(opensslSigns(dsa, ""), kText)) << verifier.log.text();
    // The issuer has an organisation but no common name, and the log then reports the
    // organisation.
    EXPECT_EQ(verifier.log.json("pkcs7.verify.signerInfo[0].cert.issuerDN"), "NoCommonName");
}

// The openssl of Debian 12 can't do it.
TEST(SignedDataPeer, Ed25519GoesBothWaysWithGnuTls) {
    CertOrder order;
    order.key = "ED25519";
    const TestCert& cert = ca().issue(order);
    const TempDir dir;
    Signer signer({&cert});
    // Signer starts with SHA-256. For Ed25519 that is refused, not silently replaced, so the
    // caller has to choose SHA-512.
    EXPECT_EQ(signer.sign(kText), "");
    EXPECT_TRUE(signer.log.has("must be SHA-512")) << signer.log.text();
    signer.how.hashAlg = _zvHash::idSha512;
    const string ours = signer.sign(kText);
    string output;
    EXPECT_EQ(runCommand("certtool --p7-verify --inder --infile " + dir.write("ours", ours) +
                             " --load-ca-certificate " + ca().root().certFile + " 2>&1",
                         &output),
              0);
    EXPECT_NE(output.find("Signature status: ok"), string::npos) << output;

    ASSERT_EQ(runCommand("certtool --p7-sign --p7-time --p7-include-cert --hash sha512 --outder --load-privkey " +
                             cert.keyFile + " --load-certificate " + cert.certFile + " --infile " +
                             dir.write("text", kText) + " --outfile " + dir.path("theirs") + " 2>&1",
                         &output),
              0)
        << output;
    for (const string& message : {ours, TempDir::read(dir.path("theirs"))}) {
        Verifier verifier;
        EXPECT_TRUE(verifier.opaque(message)) << verifier.log.text();
        string forged = message;
        // Flips one bit in the tenth byte of the signature. The search runs from the end, where
        // the signers stand, so that an earlier match isn't hit by chance.
        forged[message.rfind(signatureOf(message)) + 9] ^= 1;
        EXPECT_FALSE(Verifier().opaque(forged));
        EXPECT_FALSE(verifier.detached(message, kForged));
    }
}

TEST(SignedDataPeer, DetachedAndFromADigest) {
    const TempDir dir;
    const string content = "-content " + dir.write("text", kText);
    Signer signer({&ca().rsaLeaf(), &ca().ecLeaf()});
    // "not read" would give another digest, so the message can only hold for kText if the given
    // digest was signed. It has no content, which is why openssl needs -content.
    const string fromDigest = signer.sign("not read", hashOf(kText));
    EXPECT_EQ(opensslVerifies(fromDigest, content), kText);
    // Both signers, though they have the same name, and what they share once: the root first.
    EXPECT_EQ(slice(partAt(fromDigest, kCerts)).numParts(), 4);
    EXPECT_EQ(partAt(fromDigest, {1, 0, 3, 0}), ca().root().der());
    // A SHA-1 digest has 20 bytes and the signer is set to SHA-256, which needs 32, so the wrong
    // length is refused.
    EXPECT_EQ(signer.sign("", hashOf(kText, _zvHash::idSha1)), "");

    signer.how.detached = true;
    signer.how.includeRoot = false;
    const string message = signer.sign(kText);
    EXPECT_EQ(opensslVerifies(message, content), kText);
    EXPECT_EQ(slice(partAt(message, kCerts)).numParts(), 3);
    EXPECT_FALSE(Verifier().opaque(message));
    signer.how.hashAlg = _zvHash::idRipemd160;
    EXPECT_EQ(signer.sign(kText), "");
    EXPECT_EQ(Signer({}).sign(kText), "");
}

TEST(SignedDataPeer, CoSigning) {
    Signer second({&ca().ecLeaf()});
    // -nocerts leaves out the RSA certificate, so openssl gets it by -certfile and the Verifier
    // through `known`.
    const string first = opensslSigns(ca().rsaLeaf(), "-nodetach -stream -nocerts -md sha384");
    const string both = second.coSign(first);
    EXPECT_EQ(opensslVerifies(both, "-certfile " + ca().rsaLeaf().certFile), kText) << second.log.text();
    Verifier verifier;
    verifier.known.repository().addCertDer(Bytes(ca().rsaLeaf().der()), verifier.log);
    EXPECT_TRUE(verifier.opaque(both));
    EXPECT_EQ(verifier.cms.numSignerCerts(), 2);
    EXPECT_EQ(verifier.log.json("pkcs7.verify.signerInfo[1].cert.digestAlgName"), "SHA384");

    // Co-signing is refused when the content doesn't fit the digest of the signer already there.
    // It is also refused when the message has neither content nor attributes, because then it
    // holds no digest to sign.
    EXPECT_EQ(second.coSign(withContent(first, CmsOid::kData, kForged)), "");
    EXPECT_EQ(second.coSign(opensslSigns(ca().rsaLeaf(), "-noattr")), "");
}

// ---- What the options write, and what a verification tells ----

TEST(SignedDataPeer, AttributesAreWrittenAndReported) {
    Signer signer({&ca().rsaLeaf()});
    signer.options.put_SigningAttributes(XString(R"({"ltvOcsp":true,"contentHint":{"text":" Invoice ","oid":"1.2.3"},
        "policyId":{"id":"1.2.4","hash":"AQID","hashAlg":"sha384","uri":"http://icpbrasil.test/p"}})"));
    signer.options.m_ltvRevocationAllowed = true;
    // The middle entry announces five bytes and has none, so it is left out instead of spoiling
    // the attribute for the two that are whole.
    for (const char* crl : {"30030201 01", "3005", "30030201 02"})
        signer.options.m_crls.appendObject(new Bytes(fromHex(crl)));
    const string message = signer.sign(kText);
    // The content is written in pieces, and the third of them, at index 2, has 500 of the 2,500
    // bytes.
    EXPECT_EQ(slice(partAt(message, {1, 0, 2, 1, 0})).part(2).contentSize(), 500u);

    Verifier verifier;
    ASSERT_TRUE(verifier.opaque(message)) << signer.log.text();
    // An attribute is filed under its OID, which goes in quotes because its dots would otherwise
    // split the path.
    const string signed0 = "signerInfo[0].authAttr.";
    const std::pair<string, string> expected[] = {
        {"useConstructedOctets", "true"},
        {"digestAlgorithms[0]", "sha256"},
        {"certs[2].serial", ca().rsaLeaf().serial},
        {"signerInfo[0].signingAlgName", "RSA-SHA256-PKCSV-1_5"},
        {signed0 + "\"1.2.840.113549.1.9.3\".oid", CmsOid::kData},
        {signed0 + "\"1.2.840.113549.1.9.16.2.4\".text", "Invoice"},
        {signed0 + "\"1.2.840.113549.1.9.16.2.15\".hashAlg", "SHA384"},
        {signed0 + "\"1.2.840.113549.1.9.16.2.15\".uri", "http://icpbrasil.test/p"},
        {signed0 + "\"1.2.840.113583.1.1.8\".der", "MA6gDDAKMAMCAQEwAwIBAg=="},  // both CRLs in one SEQUENCE
    };
    for (const auto& [path, value] : expected) EXPECT_EQ(verifier.log.json("pkcs7.verify." + path), value) << path;

    // A policy whose identifier isn't an OID stops the signing; the attribute isn't just dropped.
    signer.options.put_SigningAttributes(XString(R"({"policyId":{"id":"no OID","hash":"AQID","hashAlg":"sha1"}})"));
    EXPECT_EQ(signer.sign(kText), "");
    // The closing half of a JSON object, which each start below opens. A comment or a name without
    // a value must not keep the parser from the token setting: asking for a time stamp without a
    // URL has to fail, not give a signature without a stamp.
    const char kEnabled[] = R"("timestampToken":{"enabled":true}})";
    for (const string start :
         {"{", "// no URL\n{ /* yet */", R"({ "contentType": 1, "signingTime", "messageDigest": 1, )"}) {
        Signer stamped({&ca().rsaLeaf()});
        stamped.options.put_SigningAttributes(XString((start + kEnabled).c_str()));
        EXPECT_EQ(stamped.sign(kText), "");
        EXPECT_TRUE(stamped.log.has("timestampToken.tsaUrl is missing.")) << stamped.log.text();
    }
}

TEST(SignedDataPeer, SettingsThatArentKnownAreOff) {
    // No case has a tsaUrl, so signing would fail if the time stamp were really on. Names count to
    // the letter: timeStampToken is unknown and warned of. "yes" under the right name isn't true,
    // so it is off without a warning.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {R"({timestampToken:{enabled:true}})", "", true},
        {R"({"contentType":1,"timestampToken":{"enabled":"yes"}})", "", false},
        {R"({"contentType":1,"timeStampToken":{"enabled":true}})", "", true},
        {R"({"contentType":1,"icpbrasil":1})", R"({"ConstructedOctets":1})", false},
        {"{}", R"({"ValidateTimestampTokens":1,"x":1})", false},
    };
    const string good = Signer({&ca().rsaLeaf()}).sign(kText);
    for (const auto& [attributes, options, warns] : cases) {
        SCOPED_TRACE(string(attributes) + options);
        Signer signer({&ca().rsaLeaf()});
        signer.options.put_SigningAttributes(XString(attributes));
        signer.options.put_CmsOptions(XString(options));
        EXPECT_NE(signer.sign(kText), "") << signer.log.text();
        EXPECT_EQ(signer.log.has("SigningAttributes has settings that aren't known"), warns) << signer.log.text();
        Verifier verifier;
        verifier.options.put_CmsOptions(XString(options));
        EXPECT_TRUE(verifier.opaque(good)) << verifier.log.text();
    }
}

TEST(SignedDataPeer, PolicyPropertiesAndTheListOfAttributes) {
    Signer signer({&ca().rsaLeaf()});
    // Signs afresh on each call, so a change to the signer's options shows in the next list.
    // "failed" stands for an index without a signer.
    auto listed = [&signer](int index) {
        ClsBinData message;
        ClsStringBuilder json;
        message.m_data.append(Bytes(signer.sign("text")));
        return _clsCades::getSignedAttributes(index, message, json, signer.log) ? string(json.m_str.getUtf8())
                                                                                : "failed";
    };
    auto entry = [](const char* oid, const char* name) {
        return string("    {\r\n      \"oid\": \"") + oid + "\",\r\n      \"name\": \"" + name + "\"\r\n    }";
    };
    // The order is that of the sorted SET: the second byte of an attribute is its length, so the
    // short content type (24) comes before the signing time (28) and the SHA-256 digest (47).
    EXPECT_EQ(listed(0), "{\r\n  \"signedAttributes\": [\r\n" + entry(CmsOid::kContentType, "Content Type") + ",\r\n" +
                             entry(CmsOid::kSigningTime, "Signing Time") + ",\r\n" +
                             entry(CmsOid::kMessageDigest, "Message Digest") + "\r\n  ]\r\n}");
    EXPECT_EQ(listed(1), "failed");
    signer.options.put_SigningAttributes(XString("{}"));
    EXPECT_EQ(listed(0), "{\r\n  \"signedAttributes\": [\r\n  ]\r\n}");

    signer.options.put_CadesEnabled(true);
    signer.options.put_CadesSigPolicyId(XString("1.2.3"));
    signer.options.put_CadesSigPolicyUri(XString("http://icpbrasil.test"));
    Verifier verifier;
    ASSERT_TRUE(verifier.opaque(signer.sign("text")));
    const string attributes = "pkcs7.verify.signerInfo[0].authAttr.\"1.2.840.113549.1.9.16.2.";
    // The policy was given without a hash algorithm, and SHA1 is what gets written then.
    EXPECT_EQ(verifier.log.json(attributes + "15\".hashAlg"), "SHA1");
    EXPECT_EQ(verifier.log.json(attributes + "47\".name"), "signingCertificateV2");
    // An empty string is what json() gives for a path that isn't there: the older
    // signingCertificate must not be written beside V2.
    EXPECT_EQ(verifier.log.json(attributes + "12\".name"), "");
    EXPECT_EQ(verifier.log.json("pkcs7.verify.omitAlgorithmIdNull"), "true");
}

TEST(SignedDataPeer, TheRecordHasEachSignersTime) {
    Signer first({&ca().rsaLeaf()}), second({&ca().ecLeaf()});
    // Names the content type and no signing time, so the second signer has a certificate on record
    // but no time.
    second.options.put_SigningAttributes(XString(R"({"contentType":1})"));
    Verifier verifier;
    ASSERT_TRUE(verifier.opaque(second.coSign(first.sign(kText))));
    _clsLastSignerCerts record;
    record.setLastSigningCertInfo(verifier.cms, verifier.log);
    ZelvaneSysTime time;
    ASSERT_EQ(record.get_NumSignerCerts(), 2);
    EXPECT_EQ(str(record.getSignerCertificate(1, verifier.log)->x509().der()), ca().ecLeaf().der());
    EXPECT_TRUE(record.getSignatureSigningTime(0, time, verifier.log));
    // A signer without a time isn't an error, so the log must stay free of the range message until
    // index 2, past the last signer, is asked for. The order of these checks matters, since they
    // share one log.
    EXPECT_FALSE(record.hasSignatureSigningTime(1, verifier.log));
    EXPECT_FALSE(verifier.log.has("Index out of range."));
    EXPECT_FALSE(record.getSignatureSigningTime(2, time, verifier.log));
    EXPECT_TRUE(verifier.log.has("Index out of range."));
}

// ---- Forgeries ----

TEST(SignedDataPeer, ForgeriesAreRefused) {
    const TestCert& victim = ca().rsaLeaf();
    const string good = opensslSigns(victim, "-nodetach"), forged = withContent(good, CmsOid::kData, kForged);
    const string type = attribute(CmsOid::kContentType, oid(CmsOid::kData));
    auto digest = [](const string& of) { return attribute(CmsOid::kMessageDigest, der(0x04, hashOf(of))); };
    // Shows first that the helper makes a signature that holds, with the message digest as sole
    // attribute. The refusals below that use it are then due to the attributes and not to a faulty
    // signature.
    ASSERT_TRUE(Verifier().opaque(withSignedAttributes(forged, victim, digest(kForged))));

    const string token = ca().timeStampTokenFor(kText), otherToken = ca().timeStampTokenFor(kForged);
    const string otherTstInfo = contentOf(slice(otherToken).part(1).first().part(2).part(1).first());
    // A token holds for the data whose digest is in its TSTInfo, though the content that it signs
    // is the TSTInfo. The two TSTInfo cases below try to make use of that with a digest of
    // kForged.
    ASSERT_TRUE(Verifier().detached(token, kText));

    // Each message is tried with kForged as the data. For "undeclared hash" the signature over
    // kForged is right, and just the emptied list of hash algorithms stands against it.
    const std::pair<const char*, string> forgeries[] = {
        {"other content", forged},
        {"signer by key identifier", withContent(opensslSigns(victim, "-nodetach -keyid"), CmsOid::kData, kForged)},
        {"retagged attributes", edited(forged, kAttributes,
                                       [&](const string& real) {
                                           // Two elements take the place of one: the attributes
                                           // that were really signed move to [2], and [0] gets a
                                           // set with the forged digest. Reading the digest from
                                           // one and checking the signature over the other would
                                           // let it pass.
                                           return der(0xA2, contentOf(slice(real))) + der(0xA0, type + digest(kForged));
                                       })},
        {"second attributes", edited(forged, kSigner,
                                     [&](const string& real) {
                                         // The signed attributes stay where they are and a second
                                         // [0] follows at the end of the signer, so a reader that
                                         // takes the last one would find the forged digest.
                                         return der(0x30, contentOf(slice(real)) + der(0xA0, type + digest(kForged)));
                                     })},
        {"no digest", withSignedAttributes(forged, victim, type)},
        {"two digests", withSignedAttributes(forged, victim, type + digest(kForged) + digest(kText))},
        {"planted TSTInfo", withContent(good, CmsOid::kTstInfo, otherTstInfo)},
        {"exchanged TSTInfo", withContent(token, CmsOid::kTstInfo, otherTstInfo)},
        {"undeclared hash", edited(opensslSigns(ca().ecLeaf(), "-noattr", kForged), {1, 0, 1}, der(0x31, ""))},
        {"no signer", edited(forged, kSigners, der(0x31, ""))},
    };
    for (const auto& [name, message] : forgeries) EXPECT_FALSE(Verifier().detached(message, kForged)) << name;

    // Without attributes, the signature would be over the content: here the attributes themselves.
    string attributes;
    // Returning an empty string removes the element. On the way the attributes are kept as the SET
    // that was signed, so the signature fits `attributes` as bytes and still has to be refused as
    // a signature over content.
    const string bare = edited(good, kAttributes, [&](const string& real) {
        attributes = der(0x31, contentOf(slice(real)));
        return string();
    });
    EXPECT_FALSE(Verifier().detached(bare, attributes));
}

TEST(SignedDataPeer, TheCertificateIsTheOneThatTheSignatureNames) {
    // With -cades the signature holds a hash of the signer's certificate. openssl writes it in the
    // older attribute for SHA-1 and in V2 for the other two.
    for (const char* hash : {"sha1", "sha256", "sha384"}) {
        SCOPED_TRACE(hash);
        string message = opensslSigns(ca().rsaLeaf(), string("-nodetach -cades -md ") + hash);
        EXPECT_TRUE(Verifier().opaque(message));
        const string cert = ca().rsaLeaf().der();
        const size_t at = message.find(cert);
        ASSERT_NE(at, string::npos);
        // The last byte belongs to the certificate's own signature. The message's signature would
        // still fit the key, so only the hash of the certificate can show the change.
        message[at + cert.size() - 1] ^= 1;  // the same names and key
        Verifier verifier;
        EXPECT_FALSE(verifier.opaque(message));
        EXPECT_TRUE(verifier.log.has("isn't the one that the signature names"));
    }
}

TEST(SignedDataPeer, AllSignersMustHold) {
    const string both = Signer({&ca().rsaLeaf(), &ca().ecLeaf()}).sign(kText);
    const std::vector<int> kSecond = {1, 0, 4, 1};
    const auto with = [&](std::vector<int> place, int part, const string& value) {
        place.push_back(part);
        return edited(both, place, value);
    };
    const string first = signatureOf(both);
    const string unknownHash = der(0x30, oid("1.2.3.4"));
    // An empty cause marks the message that must hold. "first longer" puts three zero bytes before
    // the signature: as a number it is the same, but it is 259 bytes long instead of 256 and is
    // refused.
    const struct {
        const char *what, *cause;
        string message;
    } cases[] = {
        {"both", "", both},
        {"first changed", "fit its signer", with(kSigner, 5, der(0x04, first.substr(0, 255) + char(first[255] ^ 1)))},
        {"first longer", "fit its signer", with(kSigner, 5, der(0x04, string(3, '\0') + first))},
        {"second is junk", "fit its signer", with(kSecond, 5, der(0x04, string(70, 'j')))},
        {"second of an unknown hash", "hash algorithm", with(kSecond, 2, unknownHash)},
        {"other content", "the content that was signed", withContent(both, CmsOid::kData, kForged)},
        {"no certificate", "certificate is missing", edited(both, kCerts, der(0xA0, ca().root().der()))},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Verifier verifier;
        EXPECT_EQ(verifier.opaque(c.message), !*c.cause);
        EXPECT_TRUE(verifier.log.has(c.cause)) << verifier.log.text();
        // openssl has to come to the same verdict, so a case can't rest on our own reading of the
        // format.
        EXPECT_EQ(opensslVerifies(c.message, "-noverify") == kText, !*c.cause);
    }
    Verifier second;
    // The RSA signer's certificate is gone. That signer is passed over, the other one holds, and
    // the count of 1 tells the caller so. In the last case above neither certificate is there, and
    // verification fails.
    EXPECT_TRUE(second.opaque(edited(both, kCerts, der(0xA0, ca().ecLeaf().der()))));
    ASSERT_EQ(second.cms.numSignerCerts(), 1);
    EXPECT_EQ(str(second.cms.getSignerCert_DoNotDelete(0)->der()), ca().ecLeaf().der());
    // What a message brings is found, but no root to trust.
    Verifier verifier;
    ASSERT_TRUE(verifier.opaque(both));
    EXPECT_EQ(verifier.cms.numSignerCerts(), 2);
    EXPECT_FALSE(verifier.known.repository().isOwnRoot(Certs({&ca().root()}).at(0).x509(), verifier.log));
}

TEST(SignedDataPeer, MoreSignersThanAnyoneNeedsAreNotCheckedOneByOne) {
    const string one = opensslSigns(ca().ecLeaf(), "-nodetach");
    // The same signer is repeated, so each copy would hold by itself. 20 copies pass and 2,500 are
    // refused for their number, which keeps a small message from causing thousands of signature
    // checks.
    for (const auto& [numSigners, isHonest] : {std::pair{20, true}, {2500, false}}) {
        const string message = edited(one, kSigners, [n = numSigners](const string& signers) {
            string all;
            for (int i = 0; i < n; i++) all += contentOf(slice(signers));
            return der(0x31, all);
        });
        EXPECT_EQ(Verifier().opaque(message), isHonest);
    }
}

TEST(SignedDataPeer, ADigestMayLackItsLeadingZero) {
    const string message = opensslSigns(ca().rsaLeaf(), "-nodetach");
    for (const bool beginsWithZero : {true, false}) {
        string attributes;
        // Counts up in a spare attribute until the hash begins with a zero byte or not, as wanted;
        // a zero takes about 256 tries. Dropping that byte leaves the same number and is accepted,
        // while dropping another one loses part of the digest and must fail.
        for (int i = 0; attributes.empty() || (hashOf(der(0x31, attributes))[0] == 0) != beginsWithZero; ++i)
            attributes = attribute(CmsOid::kMessageDigest, der(0x04, hashOf(kText))) +
                         attribute("1.2.3", der(0x04, std::to_string(i)));
        EXPECT_EQ(Verifier().opaque(withSignedAttributes(message, ca().rsaLeaf(), attributes, 1)), beginsWithZero);
    }
}

TEST(SlowSignedDataPeer, WhatVerifiesAfterMutationHasTheContent) {
    const string plain = opensslSigns(ca().rsaLeaf(), "-nodetach", "text");
    Mutations damaged(4000, "\x80");
    damaged.m_mostlyInPlace = true;  // nearly all others are refused at once
    damaged.of({withToken(plain, ca().timeStampTokenFor(signatureOf(plain))),
                opensslSigns(ca().ecLeaf(), "-nodetach -stream -keyid", "text"),
                opensslSigns(ca().rsaLeaf(), "-nodetach -noattr -keyopt rsa_padding_mode:pss", "text")},
               [](const string& message) {
                   Verifier verifier;
                   // Damage outside what is signed may go unnoticed, so a message may still
                   // verify. It must then give the original content.
                   EXPECT_TRUE(!verifier.opaque(message) || str(verifier.content) == "text") << toHex(message);
               });
}

// ---- Time stamps ----

TEST(TimeStampPeer, TokensOfASignerAreChecked) {
    const string message = opensslSigns(ca().rsaLeaf(), "-nodetach"),
                 bare = opensslSigns(ca().rsaLeaf(), "-nodetach -noattr");
    // A signer's token stamps the signature value, not the content. The same token therefore fails
    // on `bare`, whose signature is another one.
    const string right = ca().timeStampTokenFor(signatureOf(message));
    const struct {
        string message;
        bool holds;
        const char* digestMatches;
    } cases[] = {
        {withToken(message, right), true, "true"},
        {withToken(message, withToken(right, der(0x30, ""))), true, "true"},  // tokens in tokens aren't examined
        {withToken(bare, right), false, "false"},
        {withToken(message, ca().timeStampTokenFor("other")), false, "false"},
        {withToken(message, message), false, ""},
        {withToken(message, der(0x04, "junk")), false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Without ValidateTimestampTokens a token has no say in the result, so even junk passes
        // here. The strict Verifier then refuses what doesn't hold.
        EXPECT_TRUE(Verifier().opaque(c.message));
        Verifier strict;
        strict.options.put_CmsOptions(XString(R"({"ValidateTimestampTokens":true})"));
        EXPECT_EQ(strict.opaque(c.message), c.holds) << strict.log.text();
        const string token = "pkcs7.verify.signerInfo[0].unauthAttr.\"1.2.840.113549.1.9.16.2.14\".";
        EXPECT_EQ(strict.log.json(token + "tstInfo.messageImprint.digestMatches"), c.digestMatches);
        EXPECT_EQ(strict.log.json(token + "timestampSignatureVerified") == "true", c.holds);
        if (!c.holds) continue;
        // The token is a SignedData with a signer of its own. Its record stands under the token's
        // path and must not overwrite the outer signer's content type.
        EXPECT_EQ(strict.log.json(token + "verify.signerInfo[0].contentType"), CmsOid::kTstInfo);
        EXPECT_EQ(strict.log.json("pkcs7.verify.signerInfo[0].contentType"), CmsOid::kData);
        _clsLastSignerCerts record;
        record.setLastSigningCertInfo(strict.cms, strict.log);
        ASSERT_EQ(record.get_NumTimestampTokenCerts(), 1);
        EXPECT_EQ(str(record.getTimestampCertificate(0, strict.log)->x509().der()), ca().timeStamper().der());
    }
}

TEST(TimeStampPeer, AReplyMustAnswerTheRequestAndComeFromTheAuthority) {
    Log log;
    auto request = [&log](const char* hash, const char* value, bool nonce) {
        DataBuffer out;
        EXPECT_TRUE(TimeStampProtocol::createTimestampRequest(hash, value, " ", nonce, true, out, log));
        return str(out);
    };
    // The two digests differ in the first letter alone, so they have the same length and just a
    // comparison of their values tells them apart.
    const char *ours = "n4bQgYhMfWWaL+qgxVrQFaO/TxsrC4Is0V1sFbDwCgg=",
               *other = "N4bQgYhMfWWaL+qgxVrQFaO/TxsrC4Is0V1sFbDwCgg=";
    const string asked = request("sha256", ours, true), reply = ca().timeStampReply(asked);
    const Certs authorities({&ca().timeStamper(), &ca().root(), &ca().rsaLeaf()});
    const struct {
        string reply, request;
        // `authority` is an index into `authorities`, and -1 asks for no particular one; the time
        // stamper and the root both pass, the leaf doesn't. As a result, 0 is success, -2 a reply
        // that doesn't fit the request, the authority or its signature, and -1 one without a
        // usable token. The refused request has a digest of three bytes, and its 2 is the status
        // that the authority sent.
        int authority, result;
    } cases[] = {
        {reply, asked, -1, 0},
        {reply, request("sha256", ours, false), 0, 0},
        {reply, "", 1, 0},
        {reply, "", 2, -2},
        {reply, request("sha256", ours, true), -1, -2},
        {reply, request("sha256", other, false), -1, -2},
        {edited(reply, {1, 1, 0, 4, 0, 5}, der(0x04, "junk")), "", -1, -2},
        {edited(reply, {1}, ""), "", -1, -1},
        {partAt(reply, {1}), asked, -1, 1},
        {ca().timeStampReply(request("sha256", "AAAA", false)), "", -1, 2},
        {"<html>", "", -1, -1},
    };
    for (const auto& c : cases) {
        // Needs a name because its address is passed on. An empty request becomes null, and the
        // reply is then checked without one.
        const Bytes sent(c.request);
        DataBuffer token;
        EXPECT_EQ(TimeStampProtocol::verifyTimestampReply(
                      Bytes(c.reply), c.authority < 0 ? nullptr : &authorities.at(c.authority), Certs().repository(),
                      token, log, sent.empty() ? nullptr : &sent),
                  c.result)
            << &c - cases;
        // A reply is a status followed by the token, so on success the output has to be element 1,
        // byte for byte.
        EXPECT_TRUE(c.result != 0 || str(token) == partAt(reply, {1}));
    }
    // The log is shared by all the cases, so the refusal is still in it after the last one.
    EXPECT_EQ(log.json("timestampReply.pkiStatus.meaning"), "rejection");
    EXPECT_TRUE(log.has("The time-stamp authority has refused: ")) << log.text();
}
