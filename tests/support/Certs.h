#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "support/Owned.h"
#include "support/Texts.h"

// What tests of certificates share.

// Takes a reference, as one that a loader has returned needs.
Ref<Certificate> share(Certificate* cert);
// From bytes of any form; null for what is none.
Ref<Certificate> parseCert(const std::string& bytes, SystemCerts* repository = nullptr);
std::string derOf(const Certificate* cert);       // "none" for null
std::string commonName(const Certificate* cert);  // likewise

inline constexpr char kSystemBundle[] = "/etc/ssl/certs/ca-certificates.crt";
std::vector<std::string> systemRoots();  // in DER

// An element with that identifier octet.
std::string tlv(int identifier, const std::string& content);

// A certificate that nobody has signed, for what needs no signature.
struct UnsignedCert {
    std::string subject = "Leaf", issuer = "CA";  // common names
    std::string serial = "\x01";
    std::string key = "key";
    std::string keyId, authorityKeyId, email;
    std::string subjectDer;  // in the place of `subject`
    std::string extensions;  // further ones, in DER
    std::string validity = tlv(0x17, "200101000000Z") + tlv(0x17, "491231235959Z");

    std::string der() const;
    Ref<Certificate> parse() const { return parseCert(der()); }
    static std::string rdn(const char* oid, const std::string& value);
    static std::string extension(const char* oid, const std::string& value);
};
