#include "support/Certs.h"

#include "asn1/OidText.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "support/Hex.h"
#include "support/TempDir.h"

Ref<Certificate> share(Certificate* cert) {
    if (cert) cert->incRefCount();
    return Ref<Certificate>(cert);
}

Ref<Certificate> parseCert(const std::string& bytes, SystemCerts* repository) {
    LogNull log;
    return share(Certificate::createFromBinary2(bytesOf(bytes), static_cast<unsigned>(bytes.size()), repository, log));
}

std::string derOf(const Certificate* cert) { return cert ? stringOf(cert->x509().der()) : "none"; }

std::string commonName(const Certificate* cert) {
    XString name("none");
    LogNull log;
    if (cert) cert->getSubjectPart("CN", name, log);
    return name.getUtf8();
}

std::vector<std::string> systemRoots() {
    const std::string pem = TempDir::read(kSystemBundle), begin = "-----BEGIN CERTIFICATE-----";
    std::vector<std::string> all;
    for (size_t at = pem.find(begin); at != std::string::npos; at = pem.find(begin, at)) {
        at += begin.size();
        DataBuffer der;
        ContentCoding::decodeBase64ToDb(pem.data() + at, static_cast<unsigned>(pem.find("-----END", at) - at), der);
        all.push_back(stringOf(der));
    }
    return all;
}

std::string tlv(int identifier, const std::string& content) {
    constexpr size_t kLongForm = 0x80;  // then the first byte says how many follow
    std::string length;
    if (content.size() < kLongForm) {
        length = static_cast<char>(content.size());
    } else {
        for (size_t n = content.size(); n; n >>= 8) length.insert(0, 1, static_cast<char>(n));
        length.insert(0, 1, static_cast<char>(kLongForm | length.size()));
    }
    return static_cast<char>(identifier) + length + content;
}

static std::string oid(const char* dotted) {
    DataBuffer octets;
    oidTextToOctets(dotted, octets);
    return tlv(6, stringOf(octets));
}

std::string UnsignedCert::rdn(const char* type, const std::string& value) {
    return tlv(0x31, tlv(0x30, oid(type) + value));
}

std::string UnsignedCert::extension(const char* type, const std::string& value) {
    return tlv(0x30, oid(type) + tlv(4, value));
}

std::string UnsignedCert::der() const {
    auto name = [](const std::string& cn) { return rdn("2.5.4.3", tlv(0x0C, cn)); };
    const std::string algorithm = tlv(0x30, oid("1.2.3")), bits = tlv(3, '\0' + key);
    std::string all = extensions;
    if (!keyId.empty()) all += extension("2.5.29.14", tlv(4, keyId));
    if (!authorityKeyId.empty()) all += extension("2.5.29.35", tlv(0x30, tlv(0x80, authorityKeyId)));
    if (!email.empty()) all += extension("2.5.29.17", tlv(0x30, tlv(0x81, email)));
    const std::string signedPart = (all.empty() ? "" : tlv(0xA0, tlv(2, "\x02"))) + tlv(2, serial) + algorithm +
                                   tlv(0x30, name(issuer)) + tlv(0x30, validity) +
                                   tlv(0x30, subjectDer.empty() ? name(subject) : subjectDer) +
                                   tlv(0x30, algorithm + bits) + (all.empty() ? "" : tlv(0xA3, tlv(0x30, all)));
    return tlv(0x30, tlv(0x30, signedPart) + algorithm + bits);
}
