#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "asn1/BerSlice.h"
#include "asn1/OidText.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/log/_zvLogger.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "json/ClsJsonObject.h"
#include "peers/TestCa.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Texts.h"

// What the tests of messages, PFX files and key stores share.
namespace cms {

using std::string;

inline string str(const DataBuffer& b) { return stringOf(b); }
inline string str(const BerSlice& e) { return string(e.data(), e.data() + e.size()); }
inline string contentOf(const BerSlice& e) { return string(e.content(), e.content() + e.contentSize()); }
inline BerSlice slice(const string& s) { return BerSlice(bytesOf(s), static_cast<unsigned int>(s.size())); }

inline string der(unsigned char identifier, const string& content) {
    string length;
    for (size_t n = content.size(); n; n >>= 8) length.insert(0, 1, static_cast<char>(n));
    if (content.size() >= 0x80 || content.empty())
        length.insert(0, 1, static_cast<char>(content.empty() ? 0 : 0x80 | length.size()));
    return static_cast<char>(identifier) + length + content;
}

inline string oid(const char* text) {
    DataBuffer octets;
    oidTextToOctets(text, octets);
    return der(0x06, str(octets));
}

// The structure with the element at a path replaced by what `change` makes of it.
inline string edited(const string& whole, std::vector<int> path, const std::function<string(const string&)>& change) {
    if (path.empty()) return change(whole);
    const int wanted = path.front();
    path.erase(path.begin());
    string content;
    int index = 0;
    for (const BerSlice& part : slice(whole))
        content += index++ == wanted ? edited(str(part), path, change) : str(part);
    EXPECT_LT(wanted, index);
    return der(static_cast<unsigned char>(whole[0]), content);
}

inline string edited(const string& whole, const std::vector<int>& path, const string& element) {
    return edited(whole, path, [&](const string&) { return element; });
}

inline string partAt(const string& whole, const std::vector<int>& path) {
    BerSlice at = slice(whole);
    for (const int index : path) at = at.part(index);
    return str(at);
}

struct Source : _zvMemoryDataSource {
    explicit Source(const string& s) { initializeMemSource(s.data(), static_cast<unsigned int>(s.size())); }
};

struct Log : _zvLogger {
    Log() { EnterContext("test", false); }
    string text() const {
        StringBuffer out;
        getText(out);
        return out.getString();
    }
    bool has(const string& part) const { return ::has(text(), part); }
    string json(const string& path) {
        StringBuffer value;
        LogNull silent;
        getLastJsonData2()->sbOfPathUtf8(path.c_str(), value, silent);
        return value.getString();
    }
};

// Runs `openssl` on the input and answers what it writes; "failed: " and its complaint when it fails.
inline string openssl(const string& arguments, const string& input) {
    const TempDir dir;
    string said;
    if (runCommand("openssl " + arguments + " -in " + dir.write("in", input) + " -out " + dir.path("out") + " 2>&1",
                   &said))
        return "failed: " + said;
    return TempDir::read(dir.path("out"));
}

// Certificates with their keys, and a repository that has them and their issuers.
struct Certs : ExtPtrArray {
    Certs(std::initializer_list<const TestCert*> certs = {}) {
        m_ownsObjects = true;
        LogNull log;
        for (const TestCert* cert : certs) {
            const string bytes = cert->der();
            Certificate* own =
                Certificate::createFromDer2(bytesOf(bytes), static_cast<unsigned int>(bytes.size()), nullptr, log);
            XString key(cert->keyPem().c_str());
            EXPECT_TRUE(CertificateHolder::appendNewCertHolder(own, *this, log));
            EXPECT_TRUE(own->setPrivateKeyPem(key, log));
            repository().addCertificate(own, log);
            for (const TestCert* issuer = cert->issuer; issuer; issuer = issuer->issuer)
                repository().addCertDer(Bytes(issuer->der()), log);
        }
    }
    Certificate& at(int index) const {
        LogNull log;
        return *CertificateHolder::getNthCert(*this, index, log);
    }
    SystemCerts& repository() const { return *holder.getSystemCertsPtr(); }

    SystemCertsHolder holder;
};

}  // namespace cms
