/*
 * Tests CertMgr, a store of certificates and their private keys that is saved and loaded as XML.
 * The first test sends certificates that agree in subject, address or serial number through a
 * document into a second vault and expects the same answers from both. The second decrypts a
 * stored key with openssl to hold its encryption to a fixed format, then shows that a loaded vault
 * gives the key out only once it has the master password.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "peers/TestCa.h"
#include "pki/store/CertMgr.h"
#include "pki/x509/CertificateHolder.h"
#include "support/Certs.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "xml/ClsXml.h"

namespace {

using namespace std::string_literals;

Ref<CertMgr> newVault() { return Ref<CertMgr>(CertMgr::createRcNew_refcount1()); }

// Takes over the holder and gives back a reference to its certificate, which has to be taken
// before owner deletes the holder. A search that found nothing gives null.
Ref<Certificate> take(CertificateHolder* holder) {
    LogNull log;
    const std::unique_ptr<CertificateHolder> owner(holder);
    return holder ? share(holder->getCertPtr(log)) : nullptr;
}

TEST(Vault, KeepsEveryCertificateOnceThroughItsXml) {
    UnsignedCert first, renewed, sameSerial;
    // The spaces at the ends and the markup characters have to survive the XML.
    first.subject = renewed.subject = " A&B <x> ";
    first.email = renewed.email = "Me@x";
    renewed.serial = "\0\x80"s;
    renewed.keyId = "ABC";
    sameSerial.key = "other";
    LogNull log;
    const auto vault = newVault(), loaded = newVault();
    for (const UnsignedCert& cert : {first, renewed, sameSerial, first})
        EXPECT_TRUE(vault->importCertificate(cert.parse().get(), log));
    XString xml;
    vault->getXml(xml, log);
    EXPECT_TRUE(loaded->loadXml(xml, log));
    // A second load of the same document adds nothing, and the broken ones after it leave the
    // contents alone; the counts below show both.
    EXPECT_TRUE(loaded->loadXml(xml, log));
    for (const std::string& broken : {"no vault"s, std::string(xml.getUtf8(), xml.getSizeUtf8() / 2)})
        EXPECT_FALSE(loaded->loadXml(XString(broken.c_str()), log));

    XString thumbprint;
    sameSerial.parse()->getSha1ThumbprintX(thumbprint);
    thumbprint.toLowerCase();
    thumbprint.prependUtf8(" ");
    for (CertMgr* each : {vault.get(), loaded.get()}) {
        EXPECT_EQ(each->getNumEntries(), 3);
        EXPECT_EQ(each->getNumCerts(), 2);
        // Two certificates share this subject and address. By subject the first comes back, by
        // address the later one.
        EXPECT_EQ(derOf(take(each->findBySubjectDN(" A&B <x> ", log)).get()), first.der());
        EXPECT_EQ(derOf(take(each->findCertByEmailAddress(XString("mE@x"), log)).get()), renewed.der());
        EXPECT_EQ(derOf(take(each->findBySerial_iter(XString("0080"), log)).get()), renewed.der());
        EXPECT_EQ(derOf(take(each->findByThumbprint_iter(thumbprint, log)).get()), sameSerial.der());
        EXPECT_EQ(derOf(take(each->findBySubjectPart_iter("CN", XString("Leaf"), log)).get()), sameSerial.der());
        EXPECT_FALSE(take(each->findBySubjectPart_iter("O", XString("Leaf"), log)));
        DataBuffer der;
        StringBuffer element;
        EXPECT_TRUE(each->findCertDer("0001", "CA", der, log));
        EXPECT_TRUE(each->findCertBySubjectKeyId("QUJD", element));
        EXPECT_TRUE(CertMgr::extractCertDerFromXml(element, der, log));
        EXPECT_EQ(toHex(der), toHex(renewed.der()));
    }

    // What a load has left out of the document goes into it again.
    newVault()->getXml(xml, log);
    // An empty vault's document has no certificates, so the import must write this one out in full
    // although the vault had it before.
    EXPECT_TRUE(vault->loadXml(xml, log));
    EXPECT_TRUE(vault->importCertificate(first.parse().get(), log));
    vault->getXml(xml, log);
    EXPECT_TRUE(xml.containsSubstringUtf8("compressedDer"));

    // One of its subject takes the place of a certificate that goes.
    EXPECT_TRUE(loaded->removeCertificate(*first.parse(), log));
    EXPECT_FALSE(loaded->removeCertificate(*first.parse(), log));
    EXPECT_EQ(derOf(take(loaded->findBySubjectDN(" A&B <x> ", log)).get()), renewed.der());
    EXPECT_EQ(loaded->getNumEntries(), 2);
    EXPECT_TRUE(loaded->getXml(xml, log));
    EXPECT_TRUE(vault->loadXml(xml, log));
    EXPECT_EQ(newVault()->loadXml(xml, log) ? loaded->getNumCerts() : 0, 2);
}

TEST(VaultPeer, KeysAreStoredAsEverAndNeedTheMasterPassword) {
    TestCa ca("Vault", "P-256");
    const auto cert = parseCert(ca.root().pem());
    LogNull log;
    const auto vault = newVault(), loaded = newVault();
    vault->setMasterPassword("abc", log);
    EXPECT_TRUE(vault->importCertificate(cert.get(), log));
    XString pem(ca.root().keyPem().c_str()), xml;
    EXPECT_TRUE(cert->setPrivateKeyPem(pem, log));
    EXPECT_TRUE(vault->importCertificate(cert.get(), log));
    vault->getXml(xml, log);

    ClsXml document;
    StringBuffer stored;
    document.loadXml(xml.getUtf8Sb(), true);
    ASSERT_TRUE(document.getChildContentUtf8("certFiles|cert|encryptedPrivKey", stored, false));
    TempDir dir;
    std::string decrypted, expected;
    // The AES-256 key is two MD5 sums in hexadecimal, 32 digits each: that of the password abc and
    // that of YWJj, its Base64 form. Comparing public keys shows that the right private key came
    // out.
    runCommand("openssl enc -d -a -A -aes-256-cbc -iv " + std::string(32, '0') +
                   " -K $(printf abc | md5sum | head -c 32)$(printf YWJj | md5sum | head -c 32) -in " +
                   dir.write("key", stored.getString()) + " | openssl pkey -inform DER -pubout",
               &decrypted);
    runCommand("openssl pkey -pubout -in " + ca.root().keyFile, &expected);
    EXPECT_EQ(decrypted, expected);

    DataBuffer key;
    EXPECT_TRUE(loaded->loadXml(xml, log));
    EXPECT_FALSE(loaded->findPrivateKeyX509(cert->x509(), key, log));
    EXPECT_TRUE(key.empty());
    EXPECT_FALSE(take(loaded->getNthCert(0, log))->hasPrivateKey(log));
    // The loaded vault keeps the encrypted key, so the password may come after the document.
    loaded->setMasterPassword("abc", log);
    EXPECT_TRUE(take(loaded->getNthCert(0, log))->hasPrivateKey(log));
}

}  // namespace
