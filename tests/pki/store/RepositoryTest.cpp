/*
 * Tests how SystemCerts finds certificates, joins them to chains and tells roots from what was
 * merely received. The tests fill the fixture's repository through add, for certificates of its
 * own, or receive, for those from outside, and then look them up by name, serial number, key id or
 * address. Activated roots belong to the whole process, so the fixture withdraws them at the end.
 * What order makes differs in key and serial number when the subjects differ, and the look-alikes
 * change just one of these.
 */
#include <gtest/gtest.h>

#include <thread>

#include "core/log/LogNull.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/store/TrustedRoots.h"
#include "pki/store/UnparsedCert.h"
#include "pki/x509/CertificateHolder.h"
#include "support/Certs.h"

namespace {

using namespace std::string_literals;

UnsignedCert order(const std::string& subject, const std::string& issuer) {
    UnsignedCert cert;
    cert.subject = cert.key = cert.serial = subject;
    cert.issuer = issuer;
    return cert;
}

Ref<Certificate> withKey(const UnsignedCert& order) {
    const unsigned char bytes[32] = {1};
    _zvPublicKey key;
    LogNull log;
    Ref<Certificate> cert = order.parse();
    EXPECT_TRUE(key.loadEd25519(bytes, bytes));
    EXPECT_TRUE(cert->setPrivateKeyFromObj(key, log));
    return cert;
}

struct Repository : testing::Test {
    ~Repository() override { activate({}); }
    void add(const UnsignedCert& cert) { EXPECT_TRUE(certs.addCertificate(cert.parse().get(), log)); }
    void receive(const UnsignedCert& cert) { EXPECT_TRUE(certs.addReceivedCert(cert.parse().get(), log)); }
    void activate(const std::vector<UnsignedCert>& roots) {
        ExtPtrArray list;
        list.m_ownsObjects = true;
        for (const UnsignedCert& root : roots) {
            UnparsedCert* entry = UnparsedCert::createNewObject();
            entry->m_subjectDN.setFromUtf8(root.subject.c_str());
            root.parse()->getDEREncodedCert(entry->m_der);
            list.appendPtr(entry);
        }
        TrustedRoots::setTrustedRoots(list, log);
    }
    // Gives the common names from the start upwards and then whether a root was reached, such as
    // Leaf CA Root root, or only fails. reachedRoot is read after a success alone.
    std::string chainOf(const UnsignedCert& start, bool includeRoot = true) {
        ExtPtrArray chain;
        chain.m_ownsObjects = true;
        bool reachedRoot;
        if (!certs.buildCertChain(*start.parse(), includeRoot, true, chain, reachedRoot, log)) return "fails";
        std::string names;
        for (int i = 0; i < chain.getSize(); ++i)
            names += commonName(CertificateHolder::getNthCert(chain, i, log)) + " ";
        return names + (reachedRoot ? "root" : "open");
    }

    LogNull log;
    SystemCertsHolder holder;
    SystemCerts& certs = *holder.getSystemCertsPtr();
};

TEST_F(Repository, FindsByEveryKey) {
    UnsignedCert cert;
    // The s keeps the zero in front. Both ab and 00AB find this number, so neither that zero nor
    // the case of the digits counts.
    cert.serial = "\0\xAB"s;
    cert.keyId = "ABC";
    cert.extensions = UnsignedCert::extension("2.5.29.17", tlv(0x30, tlv(0x81, "One@x") + tlv(0x81, "two@x")));
    add(cert);
    add(order("\x01", "CA"));
    for (const Certificate* found :
         {certs.findCertificate("ab", "CA", nullptr, log), certs.findCertificate("00AB", "other", "O=x, CN=CA", log),
          certs.findBySubjectKeyId("QUJD", log), certs.findByEmailAddr("oNE@x", log),
          certs.findByEmailAddr("two@x", log), certs.findBySubjectDN2(XString("Leaf"), log)})
        EXPECT_EQ(commonName(found), "Leaf");
    EXPECT_TRUE(certs.findCertificate("0001", "CA", nullptr, log));
    EXPECT_FALSE(certs.findCertificate("AB", "other", nullptr, log));
    EXPECT_FALSE(certs.findBySubjectKeyId("", log));
}

TEST_F(Repository, APrivateKeyArrivesLaterAndIsNeverHidden) {
    UnsignedCert mine, twin;
    // Serial number, issuer and key id are the same in both, so only their keys and subjects make
    // them two.
    mine.keyId = twin.keyId = "ABC";
    mine.email = "me@x";
    twin.key = twin.subject = "other";
    add(mine);
    certs.addCertificate(withKey(mine).get(), log);
    // Added again without its key, it must not lose the one it has. The three additions of mine
    // are one entry, and twin is the other.
    add(mine);
    add(twin);
    EXPECT_EQ(certs.repository().getNumCerts(), 2);
    DataBuffer key;
    bool onToken;
    EXPECT_TRUE(certs.findPrivateKey("01", "CA", nullptr, key, nullptr, onToken, log));
    EXPECT_TRUE(certs.findPrivateKeyBySubjectKeyId("QUJD", key, nullptr, onToken, log));

    // With a key of its own it takes the serial number, but not the other's address.
    certs.addCertificate(withKey(twin).get(), log);
    EXPECT_EQ(commonName(certs.findCertificate("01", "CA", nullptr, log)), "other");
    EXPECT_EQ(commonName(certs.findByEmailAddr("me@x", log)), "Leaf");
}

TEST_F(Repository, WhatWasReceivedIsNoRootAndDisplacesNothing) {
    UnsignedCert root = order("Root", "Root");
    root.email = root.keyId = "ABC";
    UnsignedCert forged = root;
    forged.key = "forged";
    receive(forged);
    receive(root);
    SystemCertsHolder merged;
    merged.mergeSysCerts(holder, log);
    EXPECT_FALSE(certs.isOwnRoot(root.parse()->x509(), log));
    EXPECT_FALSE(merged.getSystemCertsPtr()->isOwnRoot(root.parse()->x509(), log));

    // As an own certificate the root now goes before the look-alike that shares its name, number,
    // key id and address. Receiving both again changes nothing, and a merge carries the difference
    // along.
    add(root);
    receive(root);
    receive(forged);
    merged.mergeSysCerts(holder, log);
    for (SystemCerts* each : {&certs, merged.getSystemCertsPtr()}) {
        EXPECT_TRUE(each->isOwnRoot(root.parse()->x509(), log));
        EXPECT_FALSE(each->isOwnRoot(forged.parse()->x509(), log));
        // 526F6F74 is the text Root in hexadecimal, as order uses the subject as serial number.
        for (const Certificate* found :
             {each->findCertificate("526F6F74", "Root", nullptr, log), each->findBySubjectKeyId("QUJD", log),
              each->findByEmailAddr("abc", log), each->findBySubjectDN2(XString("Root"), log)})
            EXPECT_EQ(derOf(found), root.der());
    }
}

TEST_F(Repository, AnActivatedRootGoesBeforeALookAlikeAndIsWithdrawnAgain) {
    const UnsignedCert root = order("Root", "Root");
    UnsignedCert forged = root;
    forged.key = "forged";
    receive(forged);
    activate({root});
    EXPECT_EQ(derOf(certs.sysCertsFindIssuer(*order("Leaf", "Root").parse(), log)), root.der());
    EXPECT_TRUE(certs.isOwnRoot(root.parse()->x509(), log));
    EXPECT_FALSE(certs.isOwnRoot(forged.parse()->x509(), log));
    // The activation was not stored in the repository, so withdrawing it leaves no root.
    activate({});
    EXPECT_FALSE(certs.isOwnRoot(root.parse()->x509(), log));
}

TEST_F(Repository, Chains) {
    // The renewed CA has the name and key of the other but an issuer that isn't there. A leaf that
    // asks for its key id gets it, and the chain stays open.
    UnsignedCert renewed = order("CA", "Elsewhere"), byKeyId = order("Leaf", "CA");
    renewed.keyId = byKeyId.authorityKeyId = "new";
    for (const UnsignedCert& cert :
         {order("Root", "Root"), order("CA", "Root"), renewed, order("A", "B"), order("B", "A")})
        add(cert);
    EXPECT_EQ(chainOf(order("Leaf", "CA")), "Leaf CA Root root");
    EXPECT_EQ(chainOf(order("Leaf", "CA"), false), "Leaf CA root");
    EXPECT_EQ(chainOf(byKeyId), "Leaf CA open");
    EXPECT_EQ(chainOf(order("Leaf", "A")), "fails");

    auto link = [](int i) { return order(std::to_string(i), i ? std::to_string(i - 1) : "0"); };
    for (int i = 0; i < 32; ++i) add(link(i));
    EXPECT_NE(chainOf(link(31)), "fails");
    // From 31 down to 0 there are 32 certificates, which is allowed; one more is refused.
    EXPECT_EQ(chainOf(link(32)), "fails");
}

TEST_F(Repository, MergingBothWaysNeitherBlocksNorGrows) {
    SystemCertsHolder other;
    for (int i = 0; i < 50; ++i)
        (i % 2 ? certs : *other.getSystemCertsPtr()).addCertificate(order(std::to_string(i), "CA").parse().get(), log);
    // Run in both directions at once, this would stand still if a merge held the lock of one side
    // while waiting for the other. Each side starts with 25 certificates and may end with no more
    // than the 50 different ones.
    auto merge = [](SystemCertsHolder* to, SystemCertsHolder* from) {
        LogNull quiet;
        for (int i = 0; i < 100; ++i) to->mergeSysCerts(*from, quiet);
    };
    std::thread thread(merge, &other, &holder);
    merge(&holder, &other);
    thread.join();
    EXPECT_EQ(certs.repository().getNumCerts(), 50);
    EXPECT_EQ(other.getSystemCertsPtr()->repository().getNumCerts(), 50);
}

}  // namespace
