/*
 * Checks XML signatures against other programs: xmlsec1, openssl and xmllint, run as shell
 * commands. In the main test the generator signs a document, xmlsec1 verifies it, then xmlsec1
 * signs the same document with its values emptied and Verifier checks the result. The other tests
 * put certificates, XAdES properties and time stamps into a signature and compare them with what
 * openssl computes. The steps pass data through files in the fixture's directory, where each run
 * of xmlsec1 overwrites in.xml and out.xml, so a file has to be read before the next run.
 */
#include <regex>

#include "json/ClsJsonObject.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "Signing.h"
#include "support/Command.h"

namespace {

// Each sample holds the word good, which is later turned into evil, and an element whose Id is x.
// This one adds an escaped ampersand, a letter of two UTF-8 bytes, and a prefix xs that no element
// uses, so that exclusive canonicalization drops it unless it is listed.
const std::string kSaml =
    R"(<samlp:Response xmlns:samlp="urn:oasis:names:tc:SAML:2.0:protocol" xmlns:xs="urn:xs">)"
    "\n"
    R"( <saml:Assertion xmlns:saml="urn:oasis:names:tc:SAML:2.0:assertion" ID="x"><saml:Issuer>good &amp; )"
    "\xC3\xA9</saml:Issuer></saml:Assertion>\n</samlp:Response>";
// The Id is in a namespace here, and the text is a CDATA section, whose < has to become &lt; in
// the canonical form.
const std::string kSoap =
    R"(<s:Envelope xmlns:s="urn:soap"><s:Header/><s:Body xmlns:wsu="urn:wsu" wsu:Id="x"><!--c--><![CDATA[good<]]></s:Body></s:Envelope>)";
// Full of what canonicalization must level out: CRLF line ends, a line break and a tab inside an
// attribute value, single quotes, an empty element, and an end tag with a line break before its >.
const std::string kInvoice =
    "<?xml version=\"1.0\"?>\r\n<Invoice xmlns=\"urn:invoice\" xmlns:p=\"urn:a\" id=\"a\" p:place=\"urn:invoice\r\n\t"
    "a.xsd\" xml:lang=\"tr\">\r\n<!--c--><Extensions/><sig:UBLDocumentSignatures xmlns:sig=\"urn:sig\"/><Total "
    "currency='EUR' Id=\"x\">good</Total\n></Invoice>";

std::string base64(const std::string& bytes) {
    StringBuffer text;
    DataBuffer::encodeDB2("base64", bytes.data(), static_cast<unsigned int>(bytes.size()), text);
    return text.getString();
}

// A DSA signature whose two numbers are as long as a SHA-256 hash, as newer versions of xmlsec1 write them.
std::string withLongNumbers(const std::string& xml) {
    // The decoded value is the two numbers one behind the other, each half of the bytes. Each half
    // gets zeros in front up to 32 bytes: halves of 20 bytes get 12 zeros each and make 64 bytes
    // in all, halves of 32 get none. A half may not be longer than 32, because the subtraction is
    // unsigned.
    std::smatch value;
    EXPECT_TRUE(std::regex_search(xml, value, std::regex("SignatureValue>([^<]+)</")));
    DataBuffer numbers;
    EXPECT_TRUE(numbers.appendEncoded(value.str(1).c_str(), "base64"));
    // Built with an explicit length, because the numbers may contain zero bytes.
    const std::string bytes(reinterpret_cast<const char*>(numbers.getData2()), numbers.getSize());
    const size_t half = bytes.size() / 2;
    const std::string zeros(32 - half, '\0');
    return replaced(xml, value.str(1), base64(zeros + bytes.substr(0, half) + zeros + bytes.substr(half)));
}

// Goes by way of a PFX so that the private key comes along with the certificate. The password must
// be the same in both calls. Callers write *certWithKey(...), and that temporary Ref lives only
// until the end of their statement.
Ref<ClsCert> certWithKey(const TestCert& cert) {
    Ref<ClsCert> object(ClsCert::createNewCls());
    DataBuffer pfx;
    const std::string bytes = cert.pfx("pw");
    pfx.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
    EXPECT_TRUE(object->LoadPfxData(pfx, X("pw")));
    return object;
}

// Gives each test its own directory and the common certificate authority, and wraps the calls to
// xmlsec1 so that a failure shows the program's output together with the document.
class SlowXmlSigPeer : public testing::Test {
  protected:
    testing::AssertionResult xmlsec(const std::string& options, const std::string& xml) {
        // Newer versions look for keys more strictly, and take none from the signature unasked.
        static const bool isStrict = runCommand("xmlsec1 --help-verify | grep -q -e --lax-key-search") == 0;
        const std::string asBefore =
            isStrict ? " --lax-key-search --enabled-key-data rsa,dsa,ec,hmac,x509,key-name,key-value" : "";
        std::string output;
        // Without a DTD xmlsec1 can't know which attributes are IDs, so a reference like #x would
        // find nothing unless --id-attr names the attribute and its element. A new sample whose Id
        // sits on another element needs its own entry here. Error output is joined to the normal
        // output so that the assertion can show both.
        const int status = runCommand("xmlsec1 " + options + asBefore +
                                          " --id-attr:ID Assertion --id-attr:Id Body --id-attr:Id SignedProperties "
                                          "--id-attr:Id Total "
                                          "--output " +
                                          dir.path("out.xml") + " " + dir.write("in.xml", xml) + " 2>&1",
                                      &output);
        return (status == 0 ? testing::AssertionSuccess() : testing::AssertionFailure()) << output << xml;
    }

    // Gives an empty string when there are no certificates or the first can't be read. The result
    // is copied into a std::string before the local XString is destroyed.
    std::string firstCertOf(Verifier& verifier) {
        ClsStringArray certs;
        XString first;
        return verifier.GetCerts(certs) && certs.GetString(0, first) ? first.getUtf8() : "";
    }

    TempDir dir;
    // One object for all tests, so what a test does to it stays. The revocation test therefore
    // issues a certificate of its own instead of revoking the shared leaf.
    TestCa& ca = TestCa::shared();
};

// Runs every key with every document: six keys and seven documents make 42 rounds, or 35 where
// RIPEMD-160 is left out.
TEST_F(SlowXmlSigPeer, SignaturesGoBothWays) {
    ASSERT_EQ(runCommand("cd " + dir.dir() + " && openssl dsaparam -genkey -noout -out dsa.pem 2048 2>&1"), 0);
    // xmlsec1 reads the HMAC key from a file. Its bytes must equal the text that SetHmacKey gets
    // below, or neither side could verify the other.
    const std::string hmacOption = "--hmackey " + dir.write("secret", "a secret key");
    std::string lines;  // enough to be digested in pieces
    // The lines have 15 to 18 characters each and come to 106,890 bytes.
    for (int i = 0; i < 6000; ++i) lines += "<Line>" + std::to_string(i) + "</Line>\n";
    const std::string longInvoice = replaced(kInvoice, "<Total ", lines + "<Total ");
    const struct {
        // An empty keyFile stands for HMAC with the common secret. Only the DSA row uses sha256,
        // and a condition further down relies on that.
        std::string keyFile, hash;
    } keys[] = {{ca.rsaLeaf().keyFile, "sha1"},  {ca.rsaLeaf().keyFile, "sha512"},

                {ca.ecLeaf().keyFile, "sha384"}, {dir.path("dsa.pem"), "sha256"},  {"", "sha512"}, {"", "ripemd160"}};
    const struct {
        // An empty id covers the whole document. The location is the path of element names to
        // where the signature goes.
        std::string xml, location, id, canon, behaviors;
    } docs[] = {{kSaml, "samlp:Response|saml:Assertion", "x", "EXCL_C14N", "IndentedSignature"},
                {kSoap, "s:Envelope|s:Header", "x", "EXCL_C14N", "Base64CrEntity"},
                {kInvoice, "Invoice|Extensions", "", "C14N_WithComments", ""},
                {kInvoice, "Invoice", "x", "C14N_11_WithComments", ""},
                {kInvoice, "Invoice|sig:UBLDocumentSignatures", "", "C14N", "UBLDocumentSignatures"},
                {longInvoice, "Invoice|Extensions", "", "EXCL_C14N", "TransformSubtractSignature"},
                {kInvoice, "Invoice", "", "EXCL_C14N", "NotAncestorSelfSignature"}};
    int round = 0;
    for (const auto& key : keys) {
        // Some builds of OpenSSL don't offer this hash, so it is tried on empty input first.
        if (key.hash == "ripemd160" && runCommand("openssl dgst -ripemd160 /dev/null") != 0) {
            puts("Skipped: OpenSSL on this machine lacks RIPEMD-160");
            continue;
        }
        for (const auto& doc : docs) {
            ClsXmlDSigGen generator;
            ClsPrivateKey privateKey;
            ASSERT_TRUE(key.keyFile.empty()
                            ? generator.SetHmacKey(X("a secret key"), X("ascii"))
                            : privateKey.LoadPemFile(X(key.keyFile)) && generator.SetPrivateKey(privateKey));
            const bool isEc = key.keyFile == ca.ecLeaf().keyFile;  // the peer doesn't know ECKeyValue
            generator.put_KeyInfoType(X(isEc ? "None" : "KeyValue"));
            generator.put_SigLocation(X(doc.location));
            generator.put_Behaviors(X(doc.behaviors));
            generator.put_SignedInfoDigestMethod(X(key.hash));
            generator.put_SignedInfoCanonAlg(X(doc.canon));
            // Rounds with an odd number use no prefix. As there are seven documents, an odd count,
            // the parity changes from one key to the next: the first document is round 1 with the
            // first key and round 8 with the second. So each document is signed both with and
            // without the usual prefix.
            if (++round % 2) generator.put_SigNamespacePrefix(X());
            // The prefix list for the SAML sample has two spaces between its names, and its second
            // name is a prefix that the document doesn't declare. Neither may disturb the
            // signature.
            generator.AddSameDocRef(X(doc.id), X(key.hash), X(doc.canon), X(doc.xml == kSaml ? "xs  other" : ""), X());
            XString out;
            ASSERT_TRUE(generator.CreateXmlDSig(X(doc.xml), out)) << lastErrorText(generator);
            const std::string keyOption = key.keyFile.empty() ? hmacOption : "--privkey-pem " + key.keyFile;
            // The key is handed over only for HMAC and EC, where the signature carries none that
            // xmlsec1 could use. For RSA and DSA it must find the key in KeyValue.
            EXPECT_TRUE(xmlsec("--verify " + (key.keyFile.empty() || isEc ? keyOption : ""), out.getUtf8()));

            // True for the DSA key alone.
            if (key.hash == "sha256") {
                EXPECT_TRUE(Verifier(withLongNumbers(out.getUtf8())).accepts());
            }

            // The same as a template, without its values.
            std::string blank =
                std::regex_replace(out.getUtf8(), std::regex("(DigestValue|SignatureValue)>[^<]+</"), "$1></");
            // Drops the old RSA or DSA key value, the dot standing for the R or the D.
            blank = std::regex_replace(blank, std::regex("<(ds:)?.SAKeyValue>.*SAKeyValue>"), "");
            ASSERT_TRUE(xmlsec("--sign " + keyOption, blank));
            // Written by the xmlsec1 run just above.
            const std::string theirs = TempDir::read(dir.path("out.xml"));
            Verifier verifier(theirs);
            if (key.keyFile.empty()) verifier.SetHmacKey(X("a secret key"), X("ascii"));
            if (isEc) verifier.SetPublicKey(*Ref<ClsPublicKey>(privateKey.GetPublicKey()));
            EXPECT_TRUE(verifier.accepts()) << theirs;
            // The verifier keeps the keys it was given, so the refusal comes from the changed text
            // and not from a lost key.
            verifier.LoadSignature(X(replaced(theirs, "good", "evil")));
            EXPECT_FALSE(verifier.accepts());
        }
    }
}

// The signer's certificate must be found by what KeyInfo says about it and be first in the list of
// GetCerts, wherever it stands in the signature.
TEST_F(SlowXmlSigPeer, TheSignersCertificateIsFoundAndComesFirst) {
    const std::string leaf = base64(ca.rsaLeaf().der()), other = base64(ca.ecLeaf().der());
    ClsXmlCertVault vault;
    vault.AddCertFile(X(ca.rsaLeaf().certFile));
    Signer signer;
    signer.put_KeyInfoType(X("X509Data"));
    signer.put_SigningAlg(X("RSASSA-PSS"));
    ASSERT_TRUE(signer.cover("").SetX509Cert(*certWithKey(ca.rsaLeaf()), true));
    // These three types only describe the certificate and don't contain it. So verifying fails
    // until the vault, which holds just the leaf, supplies it.
    for (const char* type : {"IssuerSerial", "SubjectName", "SKI"}) {
        signer.put_X509Type(X(type));
        const std::string plain = signer.sign("<r/>"), data = piece(plain, "<ds:X509Data>", "</ds:X509Data>");
        // The second form wraps the same data in a SecurityTokenReference. KeyInfo isn't covered
        // by the signature, so it can be rewritten without signing again.
        for (const std::string& doc :
             {plain, replaced(plain, data, "<SecurityTokenReference>" + data + "</SecurityTokenReference>")}) {
            Verifier verifier(doc);
            EXPECT_FALSE(verifier.accepts());
            verifier.UseCertVault(vault);
            EXPECT_TRUE(verifier.accepts()) << doc;
            EXPECT_EQ(firstCertOf(verifier), leaf);
        }
    }

    // Cert is no known type, and signing fails instead of falling back to another. The next line
    // must set a proper type before the signer is used again.
    signer.put_X509Type(X("Cert"));
    EXPECT_EQ(signer.trySign("<r/>"), "");
    signer.put_X509Type(X("CertChain"));
    const std::string doc = signer.sign("<r/>"), keyInfo = piece(doc, "<ds:KeyInfo>", "</ds:KeyInfo>");
    EXPECT_TRUE(has(keyInfo, base64(ca.intermediate().der())));
    std::string thumbprint;
    // The SHA-1 digest of the DER form is computed by openssl, so that the expected value doesn't
    // depend on the library under test.
    runCommand("openssl x509 -outform der -in " + ca.rsaLeaf().certFile + " | openssl sha1 -binary | base64",
               &thumbprint);
    const auto token = [](const std::string& id, const std::string& content) {
        return "<BinarySecurityToken u:Id='" + id + "' ValueType='#X509v3'>" + content + "</BinarySecurityToken>";
    };
    const auto byToken = [&](const std::string& reference, const std::string& tokens) {
        return "<ds:KeyInfo><SecurityTokenReference>" + reference + "</SecurityTokenReference>" + tokens +
               "</ds:KeyInfo>";
    };
    // In each form another certificate comes before the leaf: the EC certificate beside it, or the
    // intermediate one inside a path, which is a DER SEQUENCE with tag 0x30. Taking simply the
    // first certificate would pick the wrong key.
    for (const std::string& form :
         {replaced(keyInfo, "<ds:X509Data>", "<ds:X509Data><ds:X509Certificate>" + other + "</ds:X509Certificate>"),
          byToken("<Reference URI='#t' ValueType='#X509v3'/>", token("s", other) + token("t", leaf)),
          byToken("<Reference URI='#t' ValueType='#X509PKIPathv1'/>",
                  token("t", base64(tlv(0x30, ca.intermediate().der() + ca.rsaLeaf().der())))),
          byToken("<KeyIdentifier ValueType='#ThumbprintSHA1'>" + thumbprint + "</KeyIdentifier>",
                  token("s", other) + token("t", leaf))}) {
        Verifier verifier(replaced(doc, keyInfo, form));
        EXPECT_TRUE(verifier.accepts());
        EXPECT_EQ(firstCertOf(verifier), leaf);
    }

    // The signature is made with another key, and the good X509Data is added behind the key
    // information it already has.
    const std::string forged = Signer().cover("").sign("<r/>");
    EXPECT_FALSE(Verifier(replaced(forged, "</ds:KeyInfo>", piece(doc, "<ds:X509Data>", "</ds:KeyInfo>"))).accepts())
        << "a foreign key beside a good certificate";
    // This key isn't the one of the certificate set above, so nothing may be signed with the pair.
    signer.SetPrivateKey(*keyOf('a'));
    EXPECT_EQ(signer.trySign("<r/>"), "");
}

const std::string kUnsigned =
    "<xades:UnsignedProperties><xades:UnsignedSignatureProperties>HERE</xades:UnsignedSignatureProperties></"
    "xades:UnsignedProperties></xades:QualifyingProperties>";

// Puts the unsigned properties at the end of QualifyingProperties. kUnsigned ends with that
// element's end tag because it takes the place of the end tag in the template.
std::string xadesWith(const std::string& unsignedProperties) {
    return replaced(kXadesTemplate, "</xades:QualifyingProperties>", replaced(kUnsigned, "HERE", unsignedProperties));
}

TEST_F(SlowXmlSigPeer, XadesPropertiesNameTheCertificates) {
    Signer signer("r", "IssuerSerialHex");
    signer.put_KeyInfoType(X("X509Data"));
    signer.SetX509Cert(*certWithKey(ca.rsaLeaf()), true);
    signer.AddObject(X(),
                     X(xadesWith("<xades:CompleteCertificateRefs><xades:CertRefs><xades:Cert><xades:CertDigest><ds:"
                                 "DigestMethod Algorithm='#sha256'/>"
                                 "</xades:CertDigest></xades:Cert></xades:CertRefs></xades:CompleteCertificateRefs>"
                                 "<xades:CompleteRevocationRefs><xades:OCSPRefs/></xades:CompleteRevocationRefs>")),
                     X(), X());
    signer.AddObjectRef(X("props"), X("sha256"), X("EXCL_C14N"), X(), X("http://uri.etsi.org/01903#SignedProperties"));
    const std::string doc = signer.cover("").sign("<r/>");
    // With --insecure xmlsec1 checks the signature without judging the certificates.
    EXPECT_TRUE(xmlsec("--verify --insecure", doc));
    // The leaf, the intermediate and the root must each be named by digest and by decimal or other
    // serial text as TestCert gives it. The option -w0 keeps base64 from breaking lines, which
    // would spoil the comparison.
    for (const TestCert* cert : {&ca.rsaLeaf(), &ca.intermediate(), &ca.root()}) {
        std::string digest;
        runCommand("openssl x509 -outform der -in " + cert->certFile + " | openssl sha256 -binary | base64 -w0",
                   &digest);
        EXPECT_TRUE(has(doc, "<ds:DigestValue>" + digest + "<")) << doc;
        EXPECT_TRUE(has(doc, cert->serial + "</ds:X509SerialNumber>")) << cert->serial << doc;
    }
    // The empty placeholder must not be left in the output when there is nothing to fill it with.
    EXPECT_FALSE(has(doc, "OCSPRefs"));
}

TEST_F(SlowXmlSigPeer, ATimeStampMustBeOfThisSignatureValue) {
    const std::string doc = Signer().cover("").sign("<r/>");
    // A signature time stamp is made over the canonical form of the SignatureValue element. Taken
    // by itself, that element has to declare the prefix ds, which in the document is inherited
    // from ds:Signature.
    const std::string canonical = replaced(piece(doc, "<ds:SignatureValue", "</ds:SignatureValue>"), ">",
                                           " xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\">");
    // Adds the token behind the signing, in an Object that no reference covers, with a comment
    // before it that only looks like a time stamp. Without the option the token isn't judged, so
    // the first check must pass even for a broken or empty one. Only the second result depends on
    // the token.
    const auto accepts = [&](const std::string& token) {
        Verifier verifier(
            replaced(doc, "</ds:Signature>",
                     "<!--EncapsulatedTimeStamp><--><ds:Object><SignatureTimeStamp><EncapsulatedTimeStamp>" +
                         base64(token) + "</EncapsulatedTimeStamp></SignatureTimeStamp></ds:Object></ds:Signature>"));
        EXPECT_TRUE(verifier.HasEncapsulatedTimeStamp() && verifier.accepts());
        verifier.put_UncommonOptions(X("VerifyEncapsulatedTimeStamp"));
        return verifier.accepts();
    };
    std::string token = ca.timeStampTokenFor(canonical);
    EXPECT_TRUE(accepts(token));
    // Flips one bit of the last byte, which leaves the length of the token as it was.
    token.back() ^= 1;
    EXPECT_FALSE(accepts(token));
    EXPECT_FALSE(accepts(ca.timeStampTokenFor("something else")));
    EXPECT_FALSE(accepts(""));
}

TEST_F(SlowXmlSigPeer, TimeStampsAreFetchedAndPutInTheirPlace) {
    ClsJsonObject options;
    options.UpdateString(X("timestampToken.tsaUrl"), X(ca.url("/tsa")));
    options.UpdateBool(X("timestampToken.requestTsaCert"), true);
    const std::string placeholder =
        xadesWith("<xades:SignatureTimeStamp><xades:EncapsulatedTimeStamp/></xades:SignatureTimeStamp>");
    // The placeholder is filled while signing. The other three, XAdES properties without a place
    // for the stamp, an object that isn't XAdES, and no object at all, get their stamp afterwards
    // from AddEncapsulatedTimeStamp.
    for (const std::string& object : {placeholder, kXadesTemplate, std::string("<o Id='props'/>"), std::string()}) {
        Signer signer;
        signer.SetX509Cert(*certWithKey(ca.rsaLeaf()), true);
        signer.SetTsa(options);
        if (object.empty()) signer.put_SigNamespacePrefix(X());
        if (!object.empty()) signer.AddObject(X("o"), X(object), X(), X());
        if (!object.empty())
            signer.AddObjectRef(X(has(object, "xades") ? "props" : "o"), X("sha256"), X("EXCL_C14N"), X(), X());
        // The first signature is thrown away. If the signer kept its value or its time stamp, the
        // second one would carry a stamp that doesn't fit.
        signer.cover("").sign("<r>first</r>");
        ClsStringBuilder stamped;
        stamped.m_str.setFromUtf8(signer.sign("<r/>").c_str());
        Verifier verifier(stamped.m_str.getUtf8());
        if (object != placeholder) {
            // The stamp is written into the string builder, so the changed text must be loaded
            // again before it is verified.
            ASSERT_TRUE(verifier.AddEncapsulatedTimeStamp(options, stamped) && verifier.LoadSignatureSb(stamped))
                << lastErrorText(verifier);
        }
        const std::string doc = stamped.m_str.getUtf8();
        verifier.put_UncommonOptions(X("VerifyEncapsulatedTimeStamp"));
        EXPECT_TRUE(verifier.HasEncapsulatedTimeStamp() && verifier.accepts());
        // A signature that has its time stamp doesn't get a second one.
        EXPECT_FALSE(verifier.AddEncapsulatedTimeStamp(options, stamped));
        // Also writes in.xml, which xmllint reads below.
        EXPECT_TRUE(xmlsec("--verify", doc));
        // The first and the last occurrence are the same, so the stamp went into the existing
        // container and no second one was made.
        EXPECT_EQ(doc.find("<xades:UnsignedSignatureProperties"), doc.rfind("<xades:UnsignedSignatureProperties"));

        const std::string value = piece(doc, "SignatureValue Id=\"", "SignatureValue>"),
                          prefix = object.empty() ? "" : "ds:";
        // Rebuilds the canonical SignatureValue that openssl needs as data: the namespace
        // declaration goes in at the first space, before the Id, with or without a prefix as the
        // signature has it.
        dir.write("data", "<" + prefix +
                              replaced(value, " ",
                                       (object.empty() ? " xmlns" : " xmlns:ds") +
                                           std::string("=\"http://www.w3.org/2000/09/xmldsig#\" ")));
        const std::string token = piece(doc, "#DER\">", "<");
        // piece returns its two marks as well, so the 6 characters of the first and the < at the
        // end are cut off, 7 in all.
        dir.write("token", token.substr(6, token.size() - 7));
        std::string output;
        // xmllint must print nothing at all, which is what the negated grep tests, since warnings
        // alone wouldn't change an exit status.
        EXPECT_EQ(runCommand("cd " + dir.dir() +
                                 " && xmllint --noout in.xml 2>&1 | (! grep .) && base64 -d token > der && openssl ts "
                                 "-verify -token_in -in der -data data -CAfile " +
                                 ca.root().certFile + " -untrusted " + ca.intermediate().certFile + " 2>&1",
                             &output),
                  0)
            << output;
    }
}

TEST_F(SlowXmlSigPeer, XadesRevocationDataIsFetched) {
    CertOrder order;
    order.withUrls = true;
    const TestCert& cert = ca.issue(order);
    ca.revoke(cert);
    Signer signer;
    signer.SetX509Cert(*certWithKey(cert), true);
    signer.AddObject(
        X(),
        X(xadesWith("<xades:CompleteRevocationRefs><xades:CRLRefs/><xades:OCSPRefs/></xades:CompleteRevocationRefs>")),
        X(), X());
    const std::string doc = signer.cover("").sign("<r/>");
    // The list was fetched if its issue time is filled in, recognized here by the first two digits
    // of the year.
    EXPECT_TRUE(has(piece(doc, "<xades:CRLRef>", "</xades:CRLRef>"), "<xades:IssueTime>20")) << doc;
    // A revoked certificate is reported in the log, but doesn't keep the document from being
    // signed.
    EXPECT_TRUE(has(lastErrorText(signer), "status is Revoked.")) << lastErrorText(signer);
}

}  // namespace
