#pragma once

#include <gtest/gtest.h>

#include <string>

#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "support/Certs.h"
#include "support/Texts.h"
#include "xmlsig/create/ClsXmlDSigGen.h"
#include "xmlsig/verify/ClsXmlDSig.h"

using X = Text;

// From the first `begin` through the next `end`.
inline std::string piece(const std::string& text, const std::string& begin, const std::string& end) {
    const size_t from = text.find(begin), to = text.find(end, from);
    return to == std::string::npos ? "" : text.substr(from, to + end.size() - from);
}

// P-256 keys that differ by a letter.
inline Ref<ClsPrivateKey> keyOf(char owner) {
    Ref<ClsPrivateKey> key(ClsPrivateKey::createNewCls());
    DataBuffer value;
    value.appendCharN(static_cast<unsigned char>(owner), 32);
    EXPECT_TRUE(key->LoadPkcs1(value));
    return key;
}

struct Signer : ClsXmlDSigGen {
    explicit Signer(const std::string& location = "r", const std::string& behaviors = "") {
        put_SigLocation(X(location));
        put_Behaviors(X(behaviors));
        put_SigId(X("sig"));
        SetPrivateKey(*keyOf('a'));
    }
    Signer& cover(const std::string& id, const std::string& canon = "EXCL_C14N", const std::string& digest = "sha256") {
        EXPECT_TRUE(AddSameDocRef(X(id), X(digest), X(canon), X(), X()));
        return *this;
    }
    // Empty after a failure.
    std::string trySign(const std::string& xml) {
        XString out;
        CreateXmlDSig(X(xml), out);
        return out.getUtf8();
    }
    std::string sign(const std::string& xml) {
        const std::string out = trySign(xml);
        EXPECT_NE(out, "") << lastErrorText(*this);
        return out;
    }
};

struct Verifier : ClsXmlDSig {
    explicit Verifier(const std::string& xml) { EXPECT_TRUE(LoadSignature(X(xml))); }
    testing::AssertionResult accepts(int signature = 0) {
        put_Selector(signature);
        return (VerifySignature(true) ? testing::AssertionSuccess() : testing::AssertionFailure())
               << lastErrorText(*this);
    }
};

inline const std::string kXadesTemplate =
    R"(<xades:QualifyingProperties xmlns:xades="http://uri.etsi.org/01903/v1.3.2#" Target="#sig"><xades:SignedProperties Id="props">)"
    R"(<xades:SignedSignatureProperties><xades:SigningTime>TO BE GENERATED</xades:SigningTime><xades:SigningCertificate><xades:Cert>)"
    R"(<xades:CertDigest><ds:DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256"/><ds:DigestValue/></xades:CertDigest>)"
    R"(<xades:IssuerSerial><ds:X509IssuerName/><ds:X509SerialNumber/></xades:IssuerSerial></xades:Cert></xades:SigningCertificate>)"
    R"(</xades:SignedSignatureProperties></xades:SignedProperties></xades:QualifyingProperties>)";
