/*
 * Checks revocation data: OCSP replies made by the openssl tool for a test CA, and CRLs put
 * together by hand. The OCSP tests get a real reply, then vary its signer, subject, nonce, octets
 * or date, and ask verifyOcspReply whether it may be relied on for a given issuer and serial. The
 * CRL test loads several field combinations into one object, so each load must also clear what the
 * one before left behind.
 */
#include <gtest/gtest.h>

#include "asn1/Der.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "peers/TestCa.h"
#include "pki/x509/_zvCrl.h"
#include "support/Certs.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Texts.h"

namespace {

TEST(SlowOcspPeer, OnlyTheIssuersAnswerToOurQuestionPasses) {
    TestCa ca("Ocsp", "P-256");
    CertOrder order;
    order.withUrls = true;
    const TestCert &good = ca.issue(order), &revoked = ca.issue({});
    ca.revoke(revoked);
    order.extensions = "extendedKeyUsage = OCSPSigning";
    const TestCert& responder = ca.issue(order);
    // The order keeps its OCSPSigning extension, so this responder differs from the last one in
    // its issuer. That alone must rule it out for certificates of the intermediate.
    order.issuer = &ca.root();
    const TestCert& othersResponder = ca.issue(order);
    auto signedBy = [](const TestCert& cert) { return "-rsigner " + cert.certFile + " -rkey " + cert.keyFile; };

    TempDir dir;
    auto ask = [&](const std::string& certs) {
        EXPECT_EQ(
            runCommand("openssl ocsp -issuer " + ca.intermediate().certFile + certs + " -reqout " + dir.path("q")), 0);
        return TempDir::read(dir.path("q"));
    };
    // The nonce is the last thing in the request, so its 16 octets can be cut from the end.
    const std::string request = ask(" -cert " + good.certFile), nonce = request.substr(request.size() - 16);
    const std::string both = ask(" -no_nonce -cert " + good.certFile + " -cert " + revoked.certFile);
    const std::string reply = ca.ocspReply(request);
    std::string flipped = ca.ocspReplyFor(good), retagged = reply;
    // The 5 octets are tag, length and a serial of three octets. A serial of the same size keeps
    // the enclosing lengths right, so the signature is what must give the change away.
    flipped.replace(flipped.find(tlv(2, fromHex(good.serial))), 5, tlv(2, fromHex(revoked.serial)));
    // With a three-octet outer length, offsets 0 to 3 are the SEQUENCE header and 4 to 6 the
    // status 0A 01 00, so offset 7 is the 0xA0 tag around the response.
    retagged.at(7) = '\xA1';

    // Passing means that the reply is authentic, not that the certificate is good, so the revoked
    // one passes. A reply without a nonce passes even if one was sent, but a different nonce
    // fails. The refusal is a bare status 6 with nothing signed in it. A reply that has the asked
    // serial only in second place fails, although it is signed properly.
    const struct {
        const char* what;
        std::string reply;
        const TestCert& about;
        std::string nonce;
        bool passes;
    } cases[] = {
        {"by the issuer", reply, good, nonce, true},
        {"revoked, without a nonce", ca.ocspReplyFor(revoked), revoked, nonce, true},
        {"by its responder", ca.ocspReplyFor(good, signedBy(responder)), good, "", true},
        {"a refusal", fromHex("30030a0106"), good, "", true},
        {"to another request", reply, good, "0123456789abcdef", false},
        {"about another", reply, revoked, nonce, false},
        {"behind a good one", ca.ocspReply(both), revoked, "", false},
        {"by a customer", ca.ocspReplyFor(good, signedBy(good)), good, "", false},
        {"by another's responder", ca.ocspReplyFor(good, signedBy(othersResponder)), good, "", false},
        {"changed", flipped, revoked, "", false},
        {"under another tag", retagged, good, nonce, false},
        {"cut off", reply.substr(0, reply.size() - 1), good, nonce, false},
    };
    const auto issuer = parseCert(ca.intermediate().pem());
    LogNull log;
    for (const auto& c : cases)
        EXPECT_EQ(Der::verifyOcspReply(Bytes(c.reply), issuer->x509(), c.about.serial.c_str(), Bytes(c.nonce), log),
                  c.passes)
            << c.what;

    ClsJsonObject json;
    ExtPtrArrayRc certs;
    // Index 2 is the reply signed by the separate responder, so this line depends on the order of
    // the table. The one certificate that comes with it must be the responder's.
    EXPECT_EQ(Der::parseOcspReply(Bytes(cases[2].reply), json, &certs, log), 0);
    ASSERT_EQ(certs.getSize(), 1);
    EXPECT_TRUE(static_cast<ZelvaneX509*>(certs.elementAt(0))->der().equals(Bytes(responder.der())));

    StringBuffer url;
    EXPECT_TRUE(parseCert(good.pem())->getOcspUrl(url, log));
    EXPECT_EQ(url.getString(), ca.url("/ocsp/" + ca.intermediate().serial));
    EXPECT_TRUE(parseCert(good.pem())->getCrlDistPoint(url, log));
    EXPECT_EQ(url.getString(), ca.url("/crl/" + ca.intermediate().serial));
}

// `openssl ocsp` makes no reply for the past, so the signed part of one is changed and signed again.
TEST(SlowOcspPeer, AnOldAnswerFails) {
    TestCa ca("Ocsp", "P-256");
    const std::string reply = ca.ocspReplyFor(ca.ecLeaf());
    // Goes from the outer SEQUENCE to the 0xA0 element, the SEQUENCE in it and the type
    // identifier. The OCTET STRING next to that holds the basic response: signed data, algorithm,
    // signature.
    const BerSlice type = BerSlice(bytesOf(reply), static_cast<unsigned>(reply.size())).part(1).first().first();
    const BerSlice basic = type.next().encapsulated();
    auto whole = [](const BerSlice& slice) { return std::string(slice.data(), slice.data() + slice.size()); };
    // The year 2999 is the control: it shows that a reply signed again here still passes, so 2001
    // can only fail for its date.
    for (const auto& [year, passes] : {std::pair{"2999", true}, {"2001", false}}) {
        std::string data = whole(basic.first());
        // A0 11 18 0F opens nextUpdate: 17 octets that hold a GeneralizedTime of 15. The four
        // after it are the year, and four new digits leave all lengths as they were.
        data.replace(data.find("\xA0\x11\x18\x0F") + 4, 4, year);
        TempDir dir;
        ASSERT_EQ(runCommand("openssl dgst -sha256 -sign " + ca.intermediate().keyFile + " -out " + dir.path("sig") +
                             " " + dir.write("data", data)),
                  0);
        // The algorithm is copied from the reply, so the digest given to openssl must be the one
        // it names. The zero octet says that the BIT STRING has no unused bits.
        const std::string again = data + whole(basic.part(1)) + tlv(3, '\0' + TempDir::read(dir.path("sig")));
        const Bytes changed(
            tlv(0x30, fromHex("0a0100") + tlv(0xA0, tlv(0x30, whole(type) + tlv(4, tlv(0x30, again))))));
        LogNull log;
        EXPECT_EQ(Der::verifyOcspReply(changed, parseCert(ca.intermediate().pem())->x509(), ca.ecLeaf().serial.c_str(),
                                       DataBuffer(), log),
                  passes);
    }
}

TEST(Crl, OptionalFieldsAndLargeNumbers) {
    const std::string algorithm = fromHex("3004 06022a03"), version = fromHex("020101");
    const std::string issuer =
        tlv(0x30, UnsignedCert::rdn("2.5.4.6", tlv(0x13, "US")) + UnsignedCert::rdn("2.5.4.3", tlv(0x13, "CA")));
    const std::string time = tlv(0x17, "240305070809Z"), revoked = tlv(0x30, tlv(0x30, version + time));
    // The CRL number is 01 00000005 in hex, 2^32 + 5 = 4294967301. The decimal text keeps it
    // whole, while the numeric member holds the low 32 bits, 5.
    const std::string number = tlv(0xA0, tlv(0x30, UnsignedCert::extension("2.5.29.20", fromHex("0205 0100000005"))));
    // In turn: all fields; no nextUpdate and no revoked list, with the time as GeneralizedTime;
    // neither version nor extensions; and an INTEGER where the time belongs, which must fail. The
    // expected text is the decimal number, a space and the numeric member, so a leading space
    // stands for a failed load.
    const std::pair<std::string, const char*> cases[] = {
        {version + algorithm + issuer + time + time + revoked + number, "4294967301 5"},
        {version + algorithm + issuer + tlv(0x18, "20240305070809Z") + number, "4294967301 5"},
        {algorithm + issuer + time, "0 0"},
        {algorithm + issuer + version, " 0"},
    };
    _zvCrl crl;
    LogNull log;
    for (const auto& [fields, numbers] : cases) {
        const bool loads = *numbers != ' ';
        // The signature is an empty BIT STRING: loading reads the fields and doesn't verify.
        EXPECT_EQ(crl.loadCrlDer(Bytes(tlv(0x30, tlv(0x30, fields) + algorithm + fromHex("030100"))), log), loads);
        EXPECT_EQ(crl.m_crlNumberDecimal.getString() + (" " + std::to_string(crl.m_crlNumber)), numbers);
        EXPECT_STREQ(crl.m_issuerName.getString(), loads ? "CN=CA, C=US" : "");
        EXPECT_STREQ(crl.m_thisUpdate.getString(), loads ? "2024-03-05T07:08:09.000Z" : "");
    }
}

}  // namespace
