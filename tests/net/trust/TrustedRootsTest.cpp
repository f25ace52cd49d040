#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "net/trust/ClsTrustedRoots.h"
#include "net/trust/SslCerts.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/TrustedRoots.h"
#include "support/Certs.h"
#include "support/Command.h"

namespace {

TestCa& authority() {
    static TestCa ca("Trust", "P-256");
    return ca;
}

TEST(TrustedRootsPeer, ActivatingDecidesWhichRootsPass) {
    TestCa& ca = authority();
    TempDir dir;
    LogNull log;
    const auto root = parseCert(ca.root().pem());
    ClsTrustedRoots roots;
    auto load = [&](const std::string& pem) {
        return roots.LoadCaCertsPem(XString(dir.write("f", pem).c_str()), nullptr);
    };
    EXPECT_TRUE(root->verifyCertSignature(nullptr, log));
    EXPECT_TRUE(roots.Activate());
    EXPECT_FALSE(root->verifyCertSignature(nullptr, log));
    EXPECT_TRUE(load(ca.ecLeaf().pem() + "text\n" + ca.ecLeaf().pem() + ca.root().pem().substr(0, 99)));
    EXPECT_TRUE(roots.Activate());
    EXPECT_FALSE(root->verifyCertSignature(nullptr, log));
    EXPECT_FALSE(load(ca.root().pem() + "-----BEGIN CERTIFICATE-----QUJD-----END CERTIFICATE-----"));
    EXPECT_TRUE(roots.Activate());
    EXPECT_TRUE(root->verifyCertSignature(nullptr, log));
    EXPECT_EQ(roots.get_NumCerts(), 2);
    EXPECT_EQ(derOf(Ref<ClsCert>(roots.GetCert(1))->getCertificateDoNotDelete()), ca.root().der());
    EXPECT_TRUE(roots.Deactivate());
    EXPECT_FALSE(roots.GetCert(0));
    std::string list;
    runCommand("openssl crl2pkcs7 -nocrl -outform DER -certfile " + ca.root().certFile, &list);
    EXPECT_TRUE(load(list));
    EXPECT_EQ(roots.get_NumCerts(), 0);
    EXPECT_TRUE(load(ca.root().der()));
    EXPECT_EQ(roots.get_NumCerts(), 1);
    EXPECT_TRUE(roots.Deactivate());
    EXPECT_TRUE(root->verifyCertSignature(nullptr, log));
}

// The system's set is filled once in a process, so no test before this one may ask for an issuer that it hasn't got.
TEST(TrustedRootsPeer, TheSystemsBundleSurvivesADamagedEntryAndCanBeDistrusted) {
    TestCa& ca = authority();
    TempDir dir;
    LogNull log;
    SysTrustedRoots::loadOnce(dir.path("missing").c_str());
    SysTrustedRoots::loadOnce(
        dir.write("bundle", "-----BEGIN CERTIFICATE-----QUJD-----END CERTIFICATE-----" + ca.root().pem()).c_str());
    ClsTrustedRoots roots;
    for (const bool trusted : {false, true}) {
        roots.put_TrustSystemCaRoots(trusted);
        SystemCertsHolder holder;
        SystemCerts& certs = *holder.getSystemCertsPtr();
        EXPECT_EQ(certs.sysCertsFindIssuer(*parseCert(ca.intermediate().pem()), log) != nullptr, trusted);
        EXPECT_EQ(certs.isOwnRoot(parseCert(ca.root().pem())->x509(), log), trusted);
    }
}

TEST(SslCertsPeer, TheChainHasTheIssuersThatCameWithTheCertificate) {
    TestCa ca("Client", "P-256");
    ClsXmlCertVault vault;
    ClsCert cert;
    for (const TestCert* issuer : {&ca.intermediate(), &ca.root()}) vault.AddCertString(XString(issuer->pem().c_str()));
    ASSERT_TRUE(cert.LoadPem(XString(ca.ecLeaf().pem().c_str())));
    ASSERT_TRUE(cert.UseCertVault(vault));
    for (const auto& [options, count] : {std::pair{"", 3}, {"TlsNoClientRootCert", 2}}) {
        LogNull log;
        log.setUncommonOptions(options);
        SystemCertsHolder connection;
        const Ref<SharedCertChain> chain(SslCerts::buildSslClientCertChain(cert, *connection.getSystemCertsPtr(), log));
        ASSERT_TRUE(chain);
        EXPECT_EQ(chain->get_NumCerts(), count);
        EXPECT_FALSE(connection.getSystemCertsPtr()->repository().hasOwn(parseCert(ca.root().pem())->x509(), log));
    }
}

TEST(SslCertsPeer, FromFiles) {
    TestCa& ca = authority();
    TempDir dir;
    const XString pfx(dir.write("pfx", ca.ecLeaf().pfx("x")).c_str()), password("x");
    const std::string certs = ca.root().pem() + TempDir::read(ca.ecLeaf().chainFile);
    const XString pem(dir.write("pem", certs + ca.ecLeaf().keyPem()).c_str()), keyless(dir.write("c", certs).c_str());
    LogNull log;
    for (const bool isPfx : {true, false}) {
        SystemCertsHolder holder;
        SystemCerts& repository = *holder.getSystemCertsPtr();
        const auto build = isPfx ? SslCerts::buildSslClientCertChainPfx : SslCerts::buildSslClientCertChainPem;
        EXPECT_FALSE(build(isPfx ? pfx : keyless, XString("wrong"), repository, log));
        const Ref<SharedCertChain> chain(build(isPfx ? pfx : pem, password, repository, log));
        ASSERT_TRUE(chain);
        DataBuffer key;
        EXPECT_TRUE(chain->get_NumCerts() == 3);
        EXPECT_TRUE(chain->getPrivateKey(0, key, log));
        EXPECT_EQ(derOf(chain->getCert_doNotDelete(0, log)), ca.ecLeaf().der());
    }
}

TEST(TrustedRoots, FromAJavaKeyStore) {
    LogNull log;
    ClsJavaKeyStore keyStore;
    ClsTrustedRoots roots;
    EXPECT_FALSE(roots.AddJavaKeyStore(keyStore, nullptr));
    ASSERT_TRUE(keyStore.addTrustedCertificate(UnsignedCert().parse().get(), XString("a"), log));
    EXPECT_TRUE(roots.AddJavaKeyStore(keyStore, nullptr));
    EXPECT_TRUE(roots.AddJavaKeyStore(keyStore, nullptr));
    EXPECT_EQ(roots.get_NumCerts(), 1);
}

}  // namespace
