/*
 * Checks how X.509 certificates are read: names, serial numbers, validity, issuer matching,
 * public-key pins and the encodings a loader accepts. Field tests set members of an UnsignedCert,
 * parse the result and compare the getters' output with text written out by hand. The loading
 * tests wrap one DER in many forms and expect the same octets back, or damage it and expect no
 * certificate. The last test sends mutated certificates through many readers, where coming through
 * at all is the main result; its repository and vault live across all rounds, so earlier
 * certificates stay around for later ones.
 */
#include <gtest/gtest.h>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "pki/store/CertMgr.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/x509/CertificateHolder.h"
#include "support/Certs.h"
#include "support/Hex.h"
#include "support/Mutations.h"

namespace {

using namespace std::string_literals;
const auto rdn = UnsignedCert::rdn;

std::string base64(const std::string& bytes) {
    StringBuffer text;
    text.appendBase64(bytesOf(bytes), static_cast<unsigned>(bytes.size()));
    return text.getString();
}

// The body is encoded as it stands, so it may be DER or text that is already PEM. The label can be
// changed because a certificate list is framed with the same function.
std::string pem(const std::string& der, const std::string& label = "CERTIFICATE") {
    return "-----BEGIN " + label + "-----\n" + base64(der) + "\n-----END " + label + "-----\n";
}

TEST(CertificateNames, AllForms) {
    UnsignedCert order;
    // The empty SET (0x31) in the middle must leave no trace in any form, not even a stray comma.
    // The last value is a BMPString, two octets per character with the high one first, so 00 68 00
    // E4 must come out as "hä" in UTF-8.
    order.subjectDer = rdn("2.5.4.6", tlv(0x13, "US")) + rdn("2.5.4.10", tlv(0x0C, "A&B, \"Inc\"")) + tlv(0x31, "") +
                       rdn("1.2.840.113549.1.9.1", tlv(0x16, "a@b")) + rdn("1.2.3", tlv(0x13, "x")) +
                       rdn("2.5.4.3", tlv(0x1E, "\0h\0\xE4"s));
    const auto cert = order.parse();
    // Mode 0 writes short tags, with an OID. prefix where there is none. Mode 1 writes the bare
    // number and the value's whole DER in hex for E and 1.2.3: #1603614062 is tag 16, length 03,
    // then 61 40 62 for "a@b". The organization is quoted because of its comma, and its inner
    // quotes stay unescaped.
    const struct {
        bool reverse;
        int mode;
        const char *options, *expected;
    } cases[] = {
        {false, 0, "", "C=US, O=\"A&B, \"Inc\"\", E=a@b, OID.1.2.3=x, CN=hä"},
        {true, 0, "DN_Lowercase,DN_NoSpaceAfterComma", "cn=hä,OID.1.2.3=x,e=a@b,o=\"A&B, \"Inc\"\",c=US"},
        {false, 1, "", "C=US, O=\"A&B, \"Inc\"\", 1.2.840.113549.1.9.1=#1603614062, 1.2.3=#130178, CN=hä"},
    };
    LogNull log;
    XString text;
    for (const auto& c : cases) {
        // Options stay set on the log until replaced, so each case sets its own, even when that is
        // the empty string.
        log.setUncommonOptions(c.options);
        EXPECT_TRUE(cert->getDN_ordered(Certificate::kSubjectName, c.reverse, c.mode, text, log));
        EXPECT_STREQ(text.getUtf8(), c.expected);
    }
    log.setUncommonOptions("DN_NoSpaceAfterComma");
    EXPECT_TRUE(cert->getSubjectDN_noTags(text, log));
    EXPECT_STREQ(text.getUtf8(), "US, \"A&B, \"Inc\"\", a@b, x, hä");
    // The JSON members run from the last name part to the first, and here the inner quotes are
    // escaped, unlike in the DN text.
    StringBuffer json;
    cert->x509().getDnJson(ZelvaneX509::kSubject, json, log);
    EXPECT_STREQ(json.getString(), R"("CN":"hä","OID.1.2.3":"x","E":"a@b","O":"A&B, \"Inc\"","C":"US")");
    EXPECT_TRUE(cert->getSubjectPart("1.2.3", text, log));
    EXPECT_STREQ(text.getUtf8(), "x");
    // Tags are matched with their case, so "cn" is unknown although a CN exists. The text still
    // holds "x" from the call before, which shows that a failed lookup empties it.
    for (const char* unknown : {"cn", "OU"}) {
        EXPECT_FALSE(cert->getSubjectPart(unknown, text, log)) << unknown;
        EXPECT_STREQ(text.getUtf8(), "");
    }
}

TEST(CertificateNames, AlternativeNamesCanHideNothing) {
    UnsignedCert order;
    // One name of each troublesome kind: a DNS name with a NUL inside, an e-mail address that
    // tries to close its JSON string, an IPv4 and an IPv6 address of 4 and 16 octets, and an
    // otherName whose text looks like markup.
    order.extensions = UnsignedCert::extension(
        "2.5.29.17",
        tlv(0x30, tlv(0x82, "bank.example\0.evil.example"s) + tlv(0x81, "a@b\",\"expired\":\"no") +
                      tlv(0x87, "\xC0\0\x02\x01"s) + tlv(0x87, fromHex("20010db8" + std::string(23, '0') + "1")) +
                      tlv(0x81, "c@d") + tlv(0xA0, fromHex("06022a03") + tlv(0xA0, tlv(0x0C, "<upn>")))));
    const auto cert = order.parse();
    LogNull log;
    ExtPtrArraySb names;
    names.m_ownsObjects = true;
    XString text;
    EXPECT_TRUE(cert->x509().getDnsNames(names));
    // The NUL must become U+FFFD (EF BF BD). Were it to end the string, the certificate would
    // appear to name bank.example alone. IP addresses are listed along with the DNS names, e-mail
    // addresses are not.
    names.toDelimitedString(" ", text);
    EXPECT_STREQ(text.getUtf8(), "bank.example\xEF\xBF\xBD.evil.example 192.0.2.1 2001:db8:0:0:0:0:0:1");

    EXPECT_TRUE(cert->getSubjectAlternativeNameXml(text, log));
    EXPECT_TRUE(text.containsSubstringUtf8("<rfc822Name>c@d</rfc822Name>")) << text.getUtf8();
    EXPECT_TRUE(text.containsSubstringUtf8("<name type=\"oid\" oid=\"1.2.3\">&lt;upn&gt;</name>")) << text.getUtf8();

    // appendDescriptiveJson writes bare members, so the braces are added here. Parsing the result
    // is the real check: an unescaped quote would break the address apart and make "expired" a
    // member of its own.
    StringBuffer members("{"), value;
    cert->appendDescriptiveJson(members, log);
    members.appendChar('}');
    ClsJsonObject json;
    ASSERT_TRUE(json.Load(XString(members.getString())));
    EXPECT_TRUE(json.sbOfPathUtf8("san", value, log));
    EXPECT_STREQ(value.getString(), "a@b\",\"expired\":\"no,c@d");
}

TEST(CertificateFields, NumbersAndValidity) {
    LogNull log;
    XString hex, decimal;
    // Serials are shown octet for octet in hex but read as unsigned in decimal: FF gives 255,
    // where a strict INTEGER would be -1, and the leading zero of 00 80 is kept in the hex only.
    for (const auto& [serial, expected] : {std::pair{"\0"s, "00 0"}, {"\0\x80"s, "0080 128"}, {"\xFF"s, "FF 255"}}) {
        UnsignedCert order;
        order.serial = serial;
        const auto cert = order.parse();
        EXPECT_TRUE(cert->getSerialNumber(hex, log));
        EXPECT_TRUE(cert->getSerialDecimal(decimal));
        EXPECT_EQ(hex.getUtf8() + " "s + decimal.getUtf8(), expected);
        EXPECT_EQ(cert->getVersion(), 0);
    }
    // A two-digit year of 50 or more belongs to the 1900s, so the first date is 1950. Read as 2050
    // it would make the first pair below not yet valid and fail the test.
    const std::string past = tlv(0x17, "500101000000Z"), future = tlv(0x18, "29991231235959Z");
    // Only a period that has begun and not ended counts as unexpired. One that lies wholly ahead,
    // lacks its end or has an unreadable start is reported as expired too.
    for (const auto& [validity, expired] : {std::pair{past + future, false},
                                            {past + past, true},
                                            {future + future, true},
                                            {past, true},
                                            {tlv(0x17, "never") + future, true}}) {
        UnsignedCert order;
        order.validity = validity;
        EXPECT_EQ(order.parse()->isCertExpired(log), expired) << validity;
    }
}

TEST(CertificateFields, AnAuthorityIdentifierWithoutKeyIsNone) {
    UnsignedCert order;
    // The identifier names an issuer (0xA1) and a serial (0x82) but has no key identifier (0x80).
    // There is then no key to compare, and the subject name "CA" alone makes the difference
    // between issuer and other below.
    order.extensions = UnsignedCert::extension("2.5.29.35", tlv(0x30, tlv(0xA1, tlv(0x82, "x")) + tlv(0x82, "\x01")));
    LogNull log;
    DataBuffer id;
    EXPECT_FALSE(order.parse()->getAuthorityKeyIdentifier(id, nullptr));
    UnsignedCert issuer, other;
    issuer.subject = "CA";
    EXPECT_TRUE(order.parse()->x509().isIssuedBy(issuer.parse()->x509(), log));
    EXPECT_FALSE(order.parse()->x509().isIssuedBy(other.parse()->x509(), log));
}

TEST(CertificateFields, Pins) {
    const auto cert = UnsignedCert().parse();
    LogNull log;
    XString hex, encoded;
    cert->getSpkiFingerprint("sha256", "hex_lower", hex, log);
    cert->getSpkiFingerprint("sha256", "base64", encoded, log);
    // A pin set reads as hash, encoding, then one or more pins. One matching pin is enough, and
    // spaces around entries don't count.
    auto matches = [&](const std::string& pins) { return cert->x509().matchesPinSet(XString(pins.c_str()), log); };
    EXPECT_TRUE(matches("sha256, base64, other, "s + encoded.getUtf8() + " "));
    EXPECT_TRUE(matches("SHA-256,HEX,"s + hex.getUtf8()));
    // Base64 depends on case, so the lowercased pin must no longer match. The other refusals are a
    // SHA-256 value offered as SHA-1, a set without pins, and an unknown encoding followed by
    // blank entries, which must not match an empty result.
    encoded.toLowerCase();
    for (const std::string& pins :
         {"sha256,base64,"s + encoded.getUtf8(), "sha1,hex,"s + hex.getUtf8(), "sha256,hex"s, "sha256,bse64,x, ,"s})
        EXPECT_FALSE(matches(pins)) << pins;
}

TEST(CertificateLoading, EveryFormGivesTheSameOctets) {
    UnsignedCert order, second, inner;
    second.subject = second.serial = "Second";
    inner.subject = "Inner";
    order.serial = "\xFF\xFF";  // as no encoder would write it again
    // The extension carries another certificate as PEM text. A loader that looked for a BEGIN line
    // before trying DER would return the inner one.
    order.extensions = UnsignedCert::extension("1.2.3", "\n" + pem(inner.der()));
    const std::string der = order.der();
    // A PKCS #7 signedData with no signers and two certificates. The first one is the result, and
    // both go to the repository, hence the 2 in the table.
    const std::string list = tlv(
        0x30, fromHex("06092a864886f70d010702") +
                  tlv(0xA0, tlv(0x30, fromHex("020101 3100 3000") + tlv(0xA0, der + second.der()) + tlv(0x31, ""))));
    // UTF-16 text, low octet first, behind its byte order mark.
    std::string wide = "\xFF\xFE";
    for (char c : base64(der)) wide += {c, '\0'};
    const std::pair<std::string, int> forms[] = {
        {der, 0},
        {der + '\0', 0},
        {"text\n" + pem(der), 0},
        {pem(der).substr(0, pem(der).find("-----END")), 0},
        {base64(der), 0},
        {wide, 0},
        {pem(pem(der)), 0},
        {base64(pem(der)), 0},
        {list, 2},
        {base64(list), 2},
        {"\n" + pem(list, "PKCS7"), 2},
    };
    for (const auto& [form, numOffered] : forms) {
        SystemCertsHolder holder;
        EXPECT_EQ(derOf(parseCert(form, holder.getSystemCertsPtr()).get()), der) << form;
        EXPECT_EQ(holder.getSystemCertsPtr()->repository().getNumCerts(), numOffered);
    }
    // The last two are well-formed DER but no certificate: a SEQUENCE of two integers, and the
    // signedData identifier with no content after it.
    for (const std::string& bad : {""s, " \n"s, der.substr(0, 60), pem(""), fromHex("3006 020100 020101"),
                                   fromHex("300b 06092a864886f70d010702")})
        EXPECT_FALSE(parseCert(bad)) << bad;
}

TEST(CertificateLoading, HoldersParseLaterAndOnce) {
    LogNull log;
    // A carriage return written as an XML character reference, as in Base64 taken out of an XML
    // document, must be skipped within the text.
    const std::string der = UnsignedCert().der(), text = base64(der).insert(8, "&#13;\n");
    const std::unique_ptr<CertificateHolder> holder(
        CertificateHolder::createFromBase64(text.data(), static_cast<unsigned>(text.size()), nullptr));
    // This copy is made before anything is parsed and must be able to parse by itself. A copy made
    // afterwards shares the finished certificate, which the pointer comparison shows.
    const std::unique_ptr<CertificateHolder> early(holder->cloneCertHolder());
    EXPECT_EQ(derOf(holder->getCertPtr(log)), der);
    EXPECT_EQ(derOf(early->getCertPtr(log)), der);
    EXPECT_EQ(std::unique_ptr<CertificateHolder>(holder->cloneCertHolder())->getCertPtr(log), holder->getCertPtr(log));

    const std::unique_ptr<CertificateHolder> bad(CertificateHolder::createFromDer(bytesOf(der), 9));
    EXPECT_FALSE(bad->getCertPtr(log));
    // A failed parse is remembered. The second call gets a log that keeps its text, and the
    // absence of "Failed" shows that the nine octets were not tried again.
    _zvLogger again;
    EXPECT_FALSE(bad->getCertPtr(again));
    EXPECT_EQ(logText(again).find("Failed"), std::string::npos);
}

// Whatever still loads goes through everything that reads it; only the signature of a changed one must fail.
TEST(SlowCertificateLoading, MutatedOnes) {
    std::vector<std::string> seeds = systemRoots();
    UnsignedCert withNames;
    withNames.email = withNames.authorityKeyId = "a@b";
    // Twenty copies raise this certificate's share among the seeds, since the system roots would
    // otherwise crowd out the one with an e-mail name and a key identifier.
    seeds.insert(seeds.end(), 20, withNames.der());
    SystemCertsHolder repository;
    const Ref<CertMgr> vault(CertMgr::createRcNew_refcount1());
    Mutations damaged(4000);
    damaged.m_mostlyInPlace = true;
    damaged.m_most = 3;
    while (damaged.next()) {
        const std::string& seed = damaged.anyOf(seeds);
        const std::string der = damaged.copyOf(seed);
        _zvLogger log;
        log.EnterContext("test", false);
        const auto cert =
            share(Certificate::createFromBinary2(bytesOf(der), static_cast<unsigned>(der.size()), nullptr, log));
        if (!cert) continue;
        XString text;
        StringBuffer out;
        ExtPtrArray chain;
        chain.m_ownsObjects = true;
        bool reachedRoot;
        cert->appendDescriptiveJson(out, log);
        cert->getDN_ordered(Certificate::kSubjectName, true, 1, text, log);
        cert->getSubjectAlternativeNameXml(text, log);
        cert->getExtendedKeyUsage(text);
        cert->getSerialDecimal(text);
        cert->getOcspUrl(out, log);
        cert->getCrlDistPoint(out, log);
        cert->toXml(text);
        repository.getSystemCertsPtr()->addReceivedCert(cert.get(), log);
        repository.getSystemCertsPtr()->buildCertChain(*cert, true, true, chain, reachedRoot, log);
        vault->importCertificate(cert.get(), log);
        const BerSlice original(bytesOf(seed), static_cast<unsigned>(seed.size()));
        // The comparison uses the octets the certificate kept, not the mutated input: a change
        // behind its end, such as an added octet, can be dropped on loading and leaves the
        // signature as it was.
        if (!original.equals(BerSlice(cert->x509().der()))) {
            EXPECT_FALSE(cert->verifyCertSignature(nullptr, log)) << toHex(der);
        }
    }
}

}  // namespace
