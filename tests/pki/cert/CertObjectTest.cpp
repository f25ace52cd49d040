#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "core/log/LogNull.h"
#include "core/time/ZelvaneSysTime.h"
#include "json/ClsJsonObject.h"
#include "net/trust/ClsTrustedRoots.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/cert/ClsCertStore.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "support/Certs.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Texts.h"

namespace {

using namespace std::string_literals;

template <class Getter>
std::string get(ClsCert& cert, Getter getter) {
    XString text;
    (cert.*getter)(text);
    return text.getUtf8();
}

std::string nameOf(ClsCert* cert) { return cert ? get(*Ref<ClsCert>(cert), &ClsCert::get_SubjectCN) : "none"; }

std::string openssl(const std::string& arguments) {
    std::string output;
    EXPECT_EQ(runCommand("openssl " + arguments + " 2>&1", &output), 0) << arguments << "\n" << output;
    return output;
}

TestCa& authority() {
    static TestCa ca("Objects", "P-256");
    return ca;
}

// ---- Fields ----

// As OpenSSL prints it.
std::string dateLine(const ZelvaneSysTime& t) {
    constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    char text[40];
    snprintf(text, sizeof text, "%s %2d %02d:%02d:%02d %d GMT", kMonths[(t.m_month + 11) % 12], t.m_day, t.m_hour,
             t.m_minute, t.m_second, t.m_year);
    return text;
}

std::string withColons(const std::string& encoded, const char* encoding) {
    DataBuffer bytes;
    StringBuffer hex;
    bytes.appendEncoded(encoded.c_str(), encoding);
    DataBuffer::toHexString2(bytes.getData2(), bytes.getSize(), true, hex);
    return hex.getString();
}

// What `openssl x509` prints: lines such as "serial=01", and headings with indented lines below them.
struct Printed {
    std::string text;

    // The rest of the first line that begins so; empty without one.
    std::string after(const std::string& beginning) const {
        const size_t at = ("\n" + text).find("\n" + beginning);
        if (at == std::string::npos) return "";
        const size_t start = at + beginning.size();
        return text.substr(start, text.find('\n', start) - start);
    }
    // The line below a heading, without its indentation.
    std::string below(const std::string& heading) const {
        const size_t at = text.find(heading);
        if (at == std::string::npos) return "";
        const size_t start = text.find_first_not_of(' ', text.find('\n', at) + 1);
        return text.substr(start, text.find('\n', start) - start);
    }
    // The values of a name, as we join them.
    std::string name(const std::string& heading) const {
        std::istringstream lines(text.substr(text.find(heading + "=\n") + heading.size() + 2));
        std::string joined;
        for (std::string line; getline(lines, line) && line[0] == ' ';) {
            std::string value = line.substr(line.find('=') + 1);
            if (has(value, ",")) value = '"' + value + '"';
            joined += (joined.empty() ? "" : ", ") + value;
        }
        return joined;
    }
};

unsigned int usageBits(const std::string& names) {
    constexpr std::pair<const char*, unsigned int> kBits[] = {{"Digital Signature", 128},
                                                              {"Non Repudiation", 64},
                                                              {"Key Encipherment", 32},
                                                              {"Certificate Sign", 4},
                                                              {"CRL Sign", 2}};
    unsigned int bits = 0;
    for (const auto& [name, bit] : kBits) {
        if (has(names, name)) bits |= bit;
    }
    return bits;
}

// We show the zero that keeps a number positive, and OpenSSL doesn't.
std::string withoutSignOctet(const std::string& serial) {
    return serial.size() > 2 && serial.substr(0, 2) == "00" ? serial.substr(2) : serial;
}

TEST(SlowCertPeer, TheSystemsRootsReadAsOpenSslReadsThem) {
    TempDir dir;
    LogNull log;
    const std::vector<std::string> roots = systemRoots();
    ASSERT_GT(roots.size(), 50u);
    for (const std::string& der : roots) {
        ClsCert cert;
        ASSERT_TRUE(cert.LoadFromBinary(Bytes(der)));
        SCOPED_TRACE(get(cert, &ClsCert::get_SubjectDN));
        const Printed theirs{openssl("x509 -inform DER -in " + dir.write("root", der) +
                                     " -subject -issuer -nameopt sep_multiline,utf8 -serial -fingerprint -dates "
                                     "-pubkey -ext subjectKeyIdentifier,keyUsage")};
        XString text;
        cert.getCertificateDoNotDelete()->getSubjectDN_noTags(text, log);
        EXPECT_EQ(text.getUtf8(), theirs.name("subject"));
        cert.getCertificateDoNotDelete()->getIssuerDN_noTags(text, log);
        EXPECT_EQ(text.getUtf8(), theirs.name("issuer"));
        EXPECT_EQ(get(cert, &ClsCert::get_SubjectCN), theirs.after("    CN="));
        EXPECT_EQ(withoutSignOctet(get(cert, &ClsCert::get_SerialNumber)), theirs.after("serial="));
        EXPECT_EQ(withColons(get(cert, &ClsCert::get_Sha1Thumbprint), "hex"), theirs.after("SHA1 Fingerprint="));
        EXPECT_EQ(withColons(get(cert, &ClsCert::get_SubjectKeyId), "base64"),
                  theirs.below("X509v3 Subject Key Identifier"));
        EXPECT_EQ(cert.get_IntendedKeyUsage(), usageBits(theirs.below("X509v3 Key Usage")));
        ZelvaneSysTime time;
        cert.get_ValidFrom(time);
        EXPECT_EQ(dateLine(time), theirs.after("notBefore="));
        cert.get_ValidTo(time);
        EXPECT_EQ(dateLine(time), theirs.after("notAfter="));

        const Ref<ClsPublicKey> key(cert.ExportPublicKey());
        key->get_KeyType(text);
        const bool isEcc = text.equalsUtf8("ecc");  // has its usual form where RSA has the one of PKCS #1
        EXPECT_TRUE(key->GetPem(isEcc, text));
        text.toLF();
        EXPECT_TRUE(has(theirs.text, text.getUtf8())) << text.getUtf8();
        EXPECT_TRUE(cert.ExportCertPem(text));
        text.toLF();
        EXPECT_TRUE(has(theirs.text, text.getUtf8())) << text.getUtf8();
        EXPECT_TRUE(cert.get_IsRoot());
        EXPECT_TRUE(cert.VerifySignature()) << lastErrorText(cert);
    }
}

TEST(CertPeer, FieldsAndHashes) {
    TestCa& ca = authority();
    ClsCert cert;
    XString text("old");
    EXPECT_FALSE(cert.LoadFromFile(Text("/no/such.pem")));
    cert.get_SubjectCN(text);
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(lastErrorText(cert).find("/no/such.pem") != std::string::npos);
    ASSERT_TRUE(cert.LoadFromFile(Text(ca.ecLeaf().certFile)));
    EXPECT_EQ(get(cert, &ClsCert::get_SubjectDN), "O=Test, CN=localhost");
    EXPECT_EQ(get(cert, &ClsCert::get_ValidToStr), "Fri, 31 Dec 2049 00:00:00 GMT");
    EXPECT_EQ(get(cert, &ClsCert::get_ExtendedKeyUsage), "serverAuth,clientAuth,emailProtection");
    EXPECT_EQ(get(cert, &ClsCert::get_Rfc822Name), "user@example.test");
    EXPECT_TRUE(cert.get_ForSecureEmail());
    EXPECT_FALSE(cert.get_ForCodeSigning());
    EXPECT_EQ(cert.get_CertVersion(), 3);
    EXPECT_TRUE(cert.GetExtensionAsXml(XString("2.5.29.15"), text));
    EXPECT_STREQ(text.getUtf8(), "<bits n=\"5\">C8</bits>");
    EXPECT_TRUE(cert.GetExtensionAsText(XString("2.5.29.15"), text));
    EXPECT_FALSE(cert.GetExtensionAsText(XString("1.2"), text));

    // The hashes are those of an OCSP request, once the issuer is known.
    EXPECT_FALSE(cert.HashOf(XString("IssuerPublicKey"), XString("sha1"), XString("hex"), text));
    ClsXmlCertVault vault;
    EXPECT_TRUE(vault.AddCertFile(Text(ca.intermediate().certFile)));
    EXPECT_TRUE(cert.UseCertVault(vault));
    const std::string request =
        openssl("ocsp -req_text -issuer " + ca.intermediate().certFile + " -cert " + ca.ecLeaf().certFile);
    for (const auto& [part, line] : {std::pair{"issuerdn", "Name Hash: "}, {"IssuerPublicKey", "Key Hash: "}}) {
        EXPECT_TRUE(cert.HashOf(XString(part), XString("sha1"), XString("hex"), text));
        EXPECT_NE(request.find(line + std::string(text.getUtf8()) + "\n"), std::string::npos) << request;
    }
    EXPECT_TRUE(cert.GetSpkiFingerprint(XString("sha256"), XString("base64"), text));
    EXPECT_EQ(text.getUtf8() + "\n"s, openssl("pkey -pubout -outform DER -in " + ca.ecLeaf().keyFile +
                                              " | openssl dgst -sha256 -binary | base64"));

    TempDir dir;
    EXPECT_TRUE(cert.PemFileToDerFile(Text(ca.ecLeaf().chainFile), Text(dir.path("der"))));
    EXPECT_TRUE(cert.PemFileToDerFile(Text(ca.ecLeaf().keyFile), Text(dir.path("key"))));
    EXPECT_EQ(std::filesystem::status(dir.path("key")).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(TempDir::read(dir.path("der")), ca.ecLeaf().der());
    EXPECT_FALSE(cert.LoadFromFile(Text(ca.ecLeaf().keyFile)));
    EXPECT_FALSE(cert.getCertificateDoNotDelete());
}

// ---- Chains ----

// Loads the first, with the others as its only issuers.
void loadChain(ClsCert& cert, const std::vector<const TestCert*>& chain) {
    ClsXmlCertVault vault;
    for (const TestCert* each : chain) EXPECT_TRUE(vault.AddCertString(Text(each->pem())));
    EXPECT_TRUE(cert.LoadPem(Text(chain[0]->pem())));
    EXPECT_TRUE(cert.UseCertVault(vault));
}

TEST(SlowCertPeer, VerdictsAgreeWithOpenSsl) {
    TestCa &ca = TestCa::shared(), lookAlike("Test", "P-256");
    auto issue = [&](const TestCert& issuer, const char* key, const char* extensions, const char* options) -> auto& {
        static int count = 0;
        CertOrder order;
        order.subject = "/CN=Number " + std::to_string(++count);
        order.issuer = &issuer;
        order.key = key ? key : "P-256";
        order.isCa = key;
        order.extensions = extensions;
        order.signOptions = options;
        return ca.issue(order);
    };
    const TestCert& root = ca.root();
    const TestCert &p384 = issue(root, "P-384", "", "-md sha1"), &p521 = issue(root, "P-521", "", "-md sha512");
    const TestCert& ed25519 = issue(root, "ED25519", "", "-md sha3-256");
    const TestCert& noCertSign = issue(root, "P-256", "keyUsage = digitalSignature", "-md sha256");
    const TestCert& last = issue(root, "P-256", "basicConstraints = critical,CA:true,pathlen:0", "-md sha256");
    const TestCert& tooDeep = issue(last, "P-256", "", "-md sha256");
    const TestCert& bound = issue(root, "P-256", "nameConstraints = permitted;email:example.test", "-md sha256");
    CertOrder renewal;  // of the key of Number 1
    renewal.subject = "/CN=Number 1";
    renewal.issuer = &p384;
    renewal.isCa = true;
    const std::pair<const TestCert*, bool> leaves[] = {
        {&issue(ca.issue(renewal), nullptr, "", "-md sha256"), true},
        {&ca.ecLeaf(), true},
        {&issue(last, nullptr, "", "-md sha256"), true},
        {&issue(tooDeep, nullptr, "", "-md sha256"), false},
        {&issue(bound, nullptr, "", "-md sha256"), true},
        {&issue(bound, nullptr, "subjectAltName = email:user@other.test", "-md sha256"), false},
        {&issue(p384, nullptr, "", "-md sha384"), true},
        {&issue(p521, nullptr, "", "-md sha512"), true},
        {&issue(p384, nullptr, "", "-md sha224"), true},
        {&issue(root, nullptr, "", "-md sha224"), true},
        {&issue(ed25519, nullptr, "", "-md default"), true},
        {&issue(root, nullptr, "", "-md sha384 -sigopt rsa_padding_mode:pss"), true},
        {&issue(root, nullptr, "", "-md sha1 -sigopt rsa_padding_mode:pss"), true},
        {&issue(root, nullptr, "", "-md sha256 -sigopt rsa_padding_mode:pss -sigopt rsa_mgf1_md:sha1"), true},
        {&issue(ca.ecLeaf(), nullptr, "", "-md sha256"), false},
        {&issue(noCertSign, nullptr, "", "-md sha256"), false},
        {&lookAlike.ecLeaf(), false},
    };
    ClsTrustedRoots roots;
    ASSERT_TRUE(roots.LoadCaCertsPem(Text(root.certFile), nullptr));
    ASSERT_TRUE(roots.Activate());
    for (const auto& [leaf, valid] : leaves) {
        SCOPED_TRACE(leaf->pem());
        std::vector<const TestCert*> certs;
        for (const TestCert* each = leaf; each; each = each->issuer) certs.push_back(each);
        ClsCert cert;
        loadChain(cert, certs);
        const Ref<ClsCertChain> chain(cert.GetCertChain());
        ASSERT_EQ(chain->get_NumCerts(), static_cast<int>(certs.size()));
        EXPECT_EQ(runCommand("openssl verify -CAfile " + root.certFile + " -untrusted " + leaf->chainFile + " " +
                             leaf->certFile + " >/dev/null 2>&1") == 0,
                  valid);
        EXPECT_EQ(cert.VerifySignature(), valid) << lastErrorText(cert);
        EXPECT_EQ(chain->VerifyCertSignatures(), valid);
        EXPECT_EQ(cert.get_TrustedRoot(), valid);
        EXPECT_EQ(chain->IsRootTrusted(roots), certs.back() == &root);
    }
    roots.Deactivate();
}

TEST(SlowCertPeer, DsaSignaturesAndEd25519Keys) {
    TempDir dir;
    openssl("dsaparam -out " + dir.path("dsa") + " 1024");
    for (const std::string& kind : {"dsa:" + dir.path("dsa"), "ed25519"s}) {
        openssl("req -x509 -subj /CN=x -nodes -newkey " + kind + " -keyout " + dir.path("key") + " -out " +
                dir.path("cert"));
        ClsCert cert;
        ASSERT_TRUE(cert.LoadFromFile(Text(dir.path("cert"))));
        EXPECT_TRUE(cert.SetPrivateKeyPem(Text(TempDir::read(dir.path("key")))));
        EXPECT_TRUE(Ref<ClsPublicKey>(cert.ExportPublicKey()));
        EXPECT_TRUE(cert.VerifySignature()) << lastErrorText(cert);
    }
}

// The key ids in both name another key than their own, and no such certificate is at hand.
TEST(CertPeer, AChainEndsAtASelfSignedCertificateOfAnyKeyId) {
    TestCa& ca = authority();
    CertOrder renewal;
    renewal.subject = "/O=Test/CN=Renewed";
    renewal.isCa = renewal.selfSigned = true;
    const TestCert& old = ca.issue(renewal);
    renewal.selfSigned = false;
    renewal.issuer = &old;
    const TestCert& link = ca.issue(renewal);
    const std::string resigned = openssl("x509 -in " + link.certFile + " -signkey " + link.keyFile);
    for (const auto& [pem, reachesRoot] :
         {std::pair{link.pem(), false}, {resigned.substr(resigned.find("---")), true}}) {
        ClsCert cert;
        ASSERT_TRUE(cert.LoadPem(Text(pem)));
        const Ref<ClsCertChain> chain(cert.GetCertChain());
        ASSERT_TRUE(chain) << lastErrorText(cert);
        EXPECT_EQ(chain->get_NumCerts(), 1);
        EXPECT_EQ(chain->get_ReachesRoot(), reachesRoot);
        EXPECT_EQ(cert.VerifySignature(), reachesRoot);
    }
}

TEST(CertPeer, AVerdictIsNeverThatOfAnEarlierCertificate) {
    TestCa& ca = authority();
    ClsCert cert;
    loadChain(cert, {&ca.ecLeaf(), &ca.intermediate(), &ca.root()});
    EXPECT_TRUE(cert.VerifySignature());
    EXPECT_TRUE(cert.VerifySignature());
    CertOrder stranger;
    stranger.selfSigned = true;
    {
        const ActiveRoot other(ca.issue(stranger));
        EXPECT_FALSE(cert.VerifySignature());
    }
    EXPECT_TRUE(cert.VerifySignature());
    EXPECT_FALSE(cert.get_TrustedRoot());
    EXPECT_EQ(derOf(Ref<ClsCert>(cert.FindIssuer())->getCertificateDoNotDelete()), ca.intermediate().der());

    std::string changed = ca.ecLeaf().der();
    changed[changed.find("localhost")] = 'L';
    StringBuffer base64;
    Bytes(changed).encodeDB("base64", base64);
    EXPECT_TRUE(cert.SetFromEncoded(XString(base64.getString())));
    EXPECT_EQ(Ref<ClsCertChain>(cert.GetCertChain())->get_NumCerts(), 3);
    EXPECT_FALSE(cert.VerifySignature());
    EXPECT_TRUE(cert.LoadFromBase64(Text(ca.ecLeaf().pem())));
    EXPECT_FALSE(cert.VerifySignature());
    EXPECT_FALSE(cert.FindIssuer());
}

TEST(CertChain, FromJsonAndAsAPath) {
    UnsignedCert leaf, root;
    root.subject = "CA";
    root.validity = "";
    StringBuffer first, second, path;
    Bytes(leaf.der()).encodeDB("base64", first);
    Bytes(root.der()).encodeDB("base64", second);
    Bytes(tlv(0x30, leaf.der() + root.der())).encodeDB("base64", path);
    ClsJsonObject json;
    ClsCertChain chain;
    EXPECT_TRUE(chain.LoadX5C(json));
    EXPECT_FALSE(chain.VerifyCertSignatures());
    EXPECT_FALSE(chain.get_ReachesRoot());
    json.Load(Text("{\"x5c\":[\""s + first.getString() + "\",\"" + second.getString() + "\",\"QUJD\"]}"));
    EXPECT_FALSE(chain.LoadX5C(json));
    EXPECT_EQ(chain.get_NumCerts(), 2);
    EXPECT_EQ(chain.get_NumExpiredCerts(), 1);
    EXPECT_TRUE(chain.get_ReachesRoot());
    EXPECT_EQ(nameOf(chain.GetCert(1)) + nameOf(chain.GetCert(2)), "CAnone");
    XString text;
    EXPECT_TRUE(chain.X509PKIPathv1(text));
    EXPECT_STREQ(text.getUtf8(), path.getString());
}

// ---- Keys ----

TEST(CertPeer, OnlyItsOwnKeyIsTaken) {
    TestCa& ca = authority();
    ClsCert cert;
    ClsPrivateKey key;
    ASSERT_TRUE(cert.LoadPem(Text(ca.ecLeaf().pem())));
    ASSERT_TRUE(key.LoadPem(Text(ca.root().keyPem())));
    EXPECT_FALSE(cert.SetPrivateKey(key));
    EXPECT_FALSE(cert.SetPrivateKeyPem(Text(ca.root().keyPem())));
    EXPECT_FALSE(cert.HasPrivateKey());
    EXPECT_FALSE(cert.ExportPrivateKey());
    EXPECT_TRUE(key.LoadPem(Text(ca.ecLeaf().keyPem())));
    EXPECT_TRUE(cert.SetPrivateKey(key));
    XString pem;
    TempDir dir;
    EXPECT_TRUE(cert.GetPrivateKeyPem(pem));
    EXPECT_EQ(openssl("pkey -pubout -in " + dir.write("key", pem.getUtf8())),
              openssl("x509 -pubkey -noout -in " + ca.ecLeaf().certFile));
}

TEST(CertPeer, APemBundleGivesTheOneWithItsKey) {
    TestCa& ca = authority();
    const std::string chain = ca.intermediate().pem() + ca.ecLeaf().pem() + ca.root().pem();
    ClsCert cert;
    ASSERT_TRUE(cert.LoadFromBinary(Bytes(chain + ca.ecLeaf().keyPem())));
    EXPECT_EQ(derOf(cert.getCertificateDoNotDelete()), ca.ecLeaf().der());
    EXPECT_TRUE(cert.HasPrivateKey());
    EXPECT_TRUE(cert.VerifySignature());
    ASSERT_TRUE(cert.LoadFromBinary(Bytes(ca.ecLeaf().pem() + ca.intermediate().pem() + ca.root().pem())));
    EXPECT_EQ(derOf(cert.getCertificateDoNotDelete()), ca.ecLeaf().der());
    EXPECT_FALSE(cert.HasPrivateKey());
}

TEST(CertPeer, PfxGoesBothWays) {
    TestCa& ca = authority();
    const XString password("пароль");
    const Bytes pfx(ca.ecLeaf().pfx(password.getUtf8()));
    ClsCert cert;
    ASSERT_TRUE(cert.LoadPfxData(pfx, password)) << lastErrorText(cert);
    TempDir dir;
    for (const bool withChain : {false, true}) {
        ASSERT_TRUE(cert.ExportToPfxFile(Text(dir.path("pfx")), password, withChain));
        const std::string read = "pkcs12 -nodes -passin pass:пароль -in " + dir.path("pfx");
        EXPECT_NE(openssl(read + " -clcerts").find(ca.ecLeaf().pem()), std::string::npos);
        EXPECT_EQ(openssl(read).find(ca.root().pem()) != std::string::npos, withChain);
        EXPECT_EQ(openssl(read + " | openssl pkey -pubout"), openssl("pkey -pubout -in " + ca.ecLeaf().keyFile));
    }
    EXPECT_FALSE(cert.LoadPfxData(pfx, XString("wrong")));
    for (const char* sentence : {"Failed to verify PFX HMAC with password.", "Failed to load and parse PCKS12."})
        EXPECT_NE(lastErrorText(cert).find(sentence), std::string::npos) << sentence;
    EXPECT_FALSE(cert.getCertificateDoNotDelete());

    // Without a key it is loaded, and false.
    EXPECT_FALSE(cert.LoadPfxData(Bytes(ca.ecLeaf().pfx("x", "-nokeys")), XString("x")));
    EXPECT_EQ(get(cert, &ClsCert::get_SubjectCN), "localhost");
    DataBuffer out;
    EXPECT_FALSE(cert.ExportToPfxData(password, false, out));
}

TEST(CertPeer, ARefusedFileSaysWhatWasWanted) {
    const TestCert& leaf = authority().ecLeaf();
    ClsCert cert;
    ClsPrivateKey key;
    ClsPfx pfx;
    ClsPublicKey half;
    EXPECT_FALSE(cert.LoadPem(Text(leaf.keyPem())));
    EXPECT_FALSE(key.LoadPem(Text(leaf.pem())));
    EXPECT_FALSE(half.LoadFromString(Text(leaf.pem())));
    EXPECT_FALSE(pfx.LoadPfxBytes(Bytes(leaf.pem()), XString("x")));
    EXPECT_NE(lastErrorText(cert).find("CERTIFICATE"), std::string::npos);
    EXPECT_NE(lastErrorText(key).find("no private key"), std::string::npos);
    EXPECT_NE(lastErrorText(key).find("Failed to find a valid private key."), std::string::npos);
    EXPECT_NE(lastErrorText(half).find("Failed to find a valid public key."), std::string::npos);
    EXPECT_NE(lastErrorText(half).find("cause: The data has no key"), std::string::npos);
    EXPECT_NE(lastErrorText(pfx).find("Not PKCS12..."), std::string::npos);
}

// ---- Stores and vaults ----

TEST(CertStorePeer, ListsAndFinds) {
    TestCa& ca = authority();
    const TestCert& renewed = ca.issue({});
    ClsCertStore store;
    EXPECT_FALSE(store.FindCertBySubject(XString("Test")));
    EXPECT_FALSE(store.LoadPemFile(Text(ca.ecLeaf().keyFile)));  // no certificate would keep the key
    EXPECT_TRUE(store.LoadPemStr(Text(ca.ecLeaf().certFile)));
    EXPECT_TRUE(store.LoadPfxData(Bytes(ca.ecLeaf().pfx("x")), XString("x")));
    EXPECT_TRUE(store.LoadPemFile(Text(renewed.chainFile)));
    TempDir dir;
    EXPECT_FALSE(store.LoadPemFile(Text(dir.write("upload", ca.issue({}).certFile))));
    EXPECT_FALSE(store.LoadPemStr(Text(dir.path("missing"))));
    EXPECT_EQ(store.get_NumCertificates(), 4);

    auto found = [](ClsCert* cert) { return cert ? derOf(Ref<ClsCert>(cert)->getCertificateDoNotDelete()) : "none"; };
    EXPECT_EQ(found(store.GetCertificate(3)), renewed.der());
    EXPECT_EQ(found(store.FindCertBySerial(Text(" " + renewed.serial))), renewed.der());
    EXPECT_EQ(found(store.FindCertForEmail(XString("User@example.test "))), renewed.der());
    EXPECT_EQ(found(store.FindCertBySubject(XString("Test"))), ca.ecLeaf().der());
    EXPECT_EQ(found(store.FindCertBySubjectCN(XString("Test"))), "none");
    EXPECT_TRUE(Ref<ClsCert>(store.FindCertBySubjectCN(XString("localhost")))->HasPrivateKey());
}

TEST(CertVaultPeer, KeysSurviveTheFileAndStayOutOfTheLog) {
    TestCa& ca = authority();
    ClsPfx pfx;
    ClsXmlCertVault vault, loaded;
    TempDir dir;
    vault.put_VerboseLogging(true);
    ASSERT_TRUE(pfx.LoadPfxBytes(Bytes(ca.ecLeaf().pfx("x")), XString("x")));
    ASSERT_TRUE(vault.AddPfx(pfx));
    EXPECT_TRUE(vault.AddPemFile(Text(ca.root().keyPem() + ca.root().pem()), XString()));
    EXPECT_EQ(lastErrorText(vault).find(ca.root().keyPem().substr(60, 20)), std::string::npos);
    const std::string withoutMarks = ca.root().keyPem().substr(28, 400);
    loaded.AddPemFile(Text(withoutMarks), XString());
    EXPECT_EQ(lastErrorText(loaded).find(withoutMarks.substr(32, 20)), std::string::npos);
    EXPECT_FALSE(vault.AddCertEncoded(XString(), XString("base64")));
    EXPECT_NE(lastErrorText(vault).find("0 bytes after decoding.."), std::string::npos) << lastErrorText(vault);
    ASSERT_TRUE(vault.SaveXml(Text(dir.path("vault"))));
    ASSERT_TRUE(loaded.LoadXmlFile(Text(dir.path("vault"))));
    EXPECT_EQ(std::filesystem::status(dir.path("vault")).permissions(), std::filesystem::perms(0600));
    XString before, after;
    EXPECT_TRUE(vault.GetXml(before));
    EXPECT_TRUE(loaded.GetXml(after));
    EXPECT_STREQ(before.getUtf8(), after.getUtf8());

    ClsCert cert;
    ASSERT_TRUE(cert.LoadPem(Text(ca.ecLeaf().pem())));
    ASSERT_TRUE(cert.UseCertVault(loaded));
    const Ref<ClsCertChain> chain(cert.GetCertChain());
    for (const int i : {0, 1, 2}) EXPECT_EQ(Ref<ClsCert>(chain->GetCert(i))->HasPrivateKey(), i != 1);
}

}  // namespace
