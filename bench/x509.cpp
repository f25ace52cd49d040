// Certificates beside libcrypto, on the roots that this machine trusts.

#include <openssl/pem.h>
#include <openssl/x509.h>

#include <string>

#include "Beside.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogNull.h"
#include "pki/keys/ClsPem.h"
#include "pki/store/CertMgr.h"
#include "pki/store/CertMgrHolder.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/store/UnparsedCert.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

LogNull s_log;

std::string bundle() {
    StringBuffer text;
    text.loadFromFile(XString("/etc/ssl/certs/ca-certificates.crt"), nullptr);
    return text.getString();
}

std::vector<std::string> roots() {
    const std::string pem = bundle();
    std::vector<std::string> all;
    UnparsedCert cert;
    // The loop has no step of its own: readNextPem moves text on through pem, which must therefore
    // outlive it. Any result but kRead ends it. The bytes are copied because cert is used again
    // for the next one.
    for (const char* text = pem.c_str(); cert.readNextPem(text, s_log) == UnparsedCert::kRead;)
        all.emplace_back(cert.m_der.getData2(), cert.m_der.getData2() + cert.m_der.getSize());
    return all;
}

// May return null. The callers put the result into a RefCountedObjectOwner.
Certificate* parse(const std::string& der) {
    return Certificate::createFromDer2(reinterpret_cast<const unsigned char*>(der.data()), der.size(), nullptr, s_log);
}

// Calls `take` with so many certificates, which differ in their serial numbers.
template <class Take>
void makeCerts(int count, Take take) {
    // Keeps the roots whose serial number starts at a fixed place: byte 13 is then the tag of a
    // DER integer, byte 14 its length and byte 15 its first content byte. A length of at least 4
    // leaves room for the three bytes written below.
    std::vector<std::string> all = roots();
    all.erase(
        std::remove_if(all.begin(), all.end(), [](const std::string& der) { return der[13] != 2 || der[14] < 4; }),
        all.end());
    for (int i = 0; i < count; ++i) {
        std::string der = all[i % all.size()];
        // A leading 1 keeps the number positive and its encoding minimal. The next two bytes hold
        // i, so 300 becomes 1 and 44, and the numbers differ for up to 65536 certificates. The
        // lengths stay as they were, so the rest of the DER still fits, though the signature no
        // longer does.
        der[15] = 1;
        der[16] = static_cast<char>(i >> 8);
        der[17] = static_cast<char>(i);
        Certificate* cert = parse(der);
        // Lasts until the end of the round, so take can use the certificate during the call.
        const RefCountedObjectOwner owner(cert);
        take(cert);
    }
}

void ParseWithSubject(benchmark::State& state) {
    const std::vector<std::string> all = roots();
    auto ours = [&] {
        XString subject;
        return std::all_of(all.begin(), all.end(), [&](const std::string& der) {
            Certificate* cert = parse(der);
            const RefCountedObjectOwner owner(cert);
            return cert && cert->getSubjectDN(subject, s_log);
        });
    };
    auto theirs = [&] {
        return std::all_of(all.begin(), all.end(), [](const std::string& der) {
            // d2i_X509 moves the pointer it is given past the certificate, hence a variable of its
            // own for each.
            const auto* data = reinterpret_cast<const unsigned char*>(der.data());
            X509* cert = d2i_X509(nullptr, &data, der.size());
            char subject[1000];
            const bool ok = cert && X509_NAME_oneline(X509_get_subject_name(cert), subject, sizeof subject);
            // Does nothing for null, so a failed parse needs no branch.
            X509_free(cert);
            return ok;
        });
    };
    beside(state, ours, theirs);
}
BENCHMARK(ParseWithSubject)->UseManualTime()->Iterations(20);

void LoadPem(benchmark::State& state) {
    StringBuffer text;
    // The text is built once, before the timing, and both sides read the same bytes.
    makeCerts(state.range(0), [&](Certificate* cert) { cert->getPem(text); });
    auto ours = [&] {
        ClsPem pem;
        return pem.loadPem(text.getString(), XString(), nullptr, s_log) && pem.get_NumCerts() == state.range(0);
    };
    auto theirs = [&] {
        // Reads straight from the text without copying it, so text must stay unchanged until the
        // BIO is freed.
        BIO* source = BIO_new_mem_buf(text.getString(), text.getSize());
        int count = 0;
        // The reader returns null at the end of the text or at an error; the count tells the two
        // apart.
        for (; X509* cert = PEM_read_bio_X509(source, nullptr, nullptr, nullptr); ++count) X509_free(cert);
        BIO_free(source);
        return count == state.range(0);
    };
    beside(state, ours, theirs);
}
BENCHMARK(LoadPem)->UseManualTime()->Iterations(2)->Arg(1440)->Arg(14400);

void MergeAgain(benchmark::State& state) {
    SystemCertsHolder from, to;
    makeCerts(1000, [&](Certificate* cert) { from.getSystemCertsPtr()->addCertificate(cert, s_log); });
    // The first merge is not timed. Those in the loop meet certificates that have been merged
    // before.
    to.mergeSysCerts(from, s_log);
    for (auto _ : state) to.mergeSysCerts(from, s_log);
}
BENCHMARK(MergeAgain);

void LoadVaultAndSearchEach(benchmark::State& state) {
    // The vault's XML and the serial numbers are prepared once. Each iteration then loads a new
    // vault and looks up all 10,000 serials, so a search that walked the whole list would show
    // clearly.
    CertMgrHolder source;
    std::vector<std::string> serials;
    makeCerts(10000, [&](Certificate* cert) {
        XString serial;
        cert->getSerialNumber(serial, s_log);
        serials.push_back(serial.getUtf8());
        source.getCreateCertMgr()->importCertificate(cert, s_log);
    });
    XString xml;
    source.getCreateCertMgr()->getXml(xml, s_log);
    for (auto _ : state) {
        CertMgrHolder vault;
        if (!vault.getCreateCertMgr()->loadXml(xml, s_log)) state.SkipWithError("the load failed");
        for (const std::string& serial : serials)
            delete vault.getCreateCertMgr()->findBySerial_iter(XString(serial.c_str()), s_log);
    }
}
BENCHMARK(LoadVaultAndSearchEach)->Iterations(2);

}  // namespace
