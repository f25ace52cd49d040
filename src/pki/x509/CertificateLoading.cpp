#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

static const char kBeginCertificate[] = "-----BEGIN CERTIFICATE-----", kBeginPkcs7[] = "-----BEGIN PKCS7-----";

namespace {

// Bytes that may be text, and needn't end with a zero.
struct Text {
    Text(const void* data, unsigned int n) : at(static_cast<const char*>(data)), size(data ? n : 0) {}
    explicit Text(const DataBuffer& data) : Text(data.getData2(), data.getSize()) {}
    explicit operator bool() const { return size; }

    const unsigned char* bytes() const { return reinterpret_cast<const unsigned char*>(at); }
    Text skip(unsigned int n) const { return n < size ? Text(at + n, size - n) : Text(nullptr, 0); }
    // From the marker on; empty when it isn't there.
    Text from(const char* marker) const {
        const unsigned char* found = size ? DataBuffer::findBytes2(at, size, marker, zvStrLen(marker)) : nullptr;
        return skip(found ? static_cast<unsigned int>(found - bytes()) : size);
    }
    bool beginsWith(const char* marker) const {
        return size >= zvStrLen(marker) && !memcmp(at, marker, zvStrLen(marker));
    }
    bool hasTwice(const char* marker) const { return bool(from(marker).skip(1).from(marker)); }

    const char* at;
    unsigned int size;
};

// A certificate may hold any bytes, a PEM block too, so this is asked before anything is searched. No text has the
// octet that a long or indefinite length begins with in its second place.
bool isDer(const Text& data) {
    const BerSlice root = BerSlice(data.bytes(), data.size).as(BerSlice::kSequence);
    return root && (root.isLast() || data.bytes()[1] >= 0x80);
}

// The block that the text begins with, up to its end line or the end of the text.
bool decodeBlock(const Text& block, const char* beginLine, DataBuffer& out) {
    const Text body = block.skip(zvStrLen(beginLine));
    DataBuffer decoded;
    if (!ContentCoding::decodeBase64ToDb(body.at, body.size - body.from("-----END").size, decoded)) return false;
    out.swapData(decoded);
    return !out.empty();
}

bool isPemBundle(const Text& text, LogBase& log) {
    const bool certificates = text.hasTwice(kBeginCertificate), lists = text.hasTwice(kBeginPkcs7);
    const bool key = text.from("PRIVATE KEY-----") && !text.from("ENCRYPTED PRIVATE KEY-----");
    if (certificates) log.LogInfo("PEM has multiple certificates.");
    if (lists) log.LogInfo("PEM has multiple PKCS7 certificates.");
    if (key) log.LogInfo("PEM has an unencrypted private key.");
    return certificates || lists || key;
}

}  // namespace

Certificate* Certificate::createFromDer2(const unsigned char* data, unsigned int n, SystemCerts* repository,
                                         LogBase& log) {
    LogContextExitor context(log, "certCreateFromDer");
    const ZelvaneX509Holder holder;
    ZelvaneX509* x509 = holder.getX509Ptr();
    return x509 && x509->loadX509DerAlt(data, n, repository, log) ? createFromZelvaneX509_2(x509) : nullptr;
}

Certificate* Certificate::createFromPemCertificate(const char* text, unsigned int n, SystemCerts* repository,
                                                   LogBase& log) {
    LogContextExitor context(log, "createFromPemCertificate");
    Text block = Text(text, n).from(kBeginCertificate);
    if (!block) {
        log.LogError("Did not find -----BEGIN CERTIFICATE-----");
        return nullptr;
    }
    DataBuffer decoded;
    do {  // some programs encode a whole PEM once more
        if (!decodeBlock(block, kBeginCertificate, decoded)) {
            log.LogError("Decode from base64 failed.");
            return nullptr;
        }
        block = Text(decoded).from(kBeginCertificate);
    } while (block && !isDer(Text(decoded)));
    return createFromDer2(decoded.getData2(), decoded.getSize(), repository, log);
}

Certificate* Certificate::createFromPemPkcs7(const char* text, unsigned int n, SystemCerts* repository, LogBase& log) {
    const Text block(text, n);
    DataBuffer der;
    if (!block.beginsWith(kBeginPkcs7) || !decodeBlock(block, kBeginPkcs7, der)) return nullptr;
    return createFromDer2(der.getData2(), der.getSize(), repository, log);
}

Certificate* Certificate::createFromBase64_2(const char* text, unsigned int n, SystemCerts* repository, LogBase& log) {
    if (Text(text, n).from(kBeginCertificate)) return createFromPemCertificate(text, n, repository, log);
    if (Text(text, n).beginsWith(kBeginPkcs7)) return createFromPemPkcs7(text, n, repository, log);
    DataBuffer decoded;
    decoded.m_secure = true;
    if (!ContentCoding::decodeBase64ToDb(text, n, decoded) || decoded.empty()) {
        log.LogError("The text is no certificate.");
        return nullptr;
    }
    return createFromBinary2(decoded.getData2(), decoded.getSize(), repository, log);
}

Certificate* Certificate::createFromBinary2(const unsigned char* data, unsigned int n, SystemCerts* repository,
                                            LogBase& log) {
    LogContextExitor context(log, "createFromBinary");
    const Text text(data, n);
    if (!text || isDer(text)) return createFromDer2(data, n, repository, log);
    const Text certificate = text.from(kBeginCertificate), list = text.from(kBeginPkcs7);
    if ((certificate || list) && isPemBundle(text, log)) return createFromPemBundle(text.at, n, repository, log);
    if (certificate) {
        log.LogInfo("Found -----BEGIN CERTIFICATE-----");
        return createFromPemCertificate(certificate.at, certificate.size, repository, log);
    }
    if (list) {
        log.LogInfo("Found -----BEGIN PKCS7-----");
        return createFromPemPkcs7(list.at, list.size, repository, log);
    }
    if (ContentCoding::isBase64(data, n)) {
        log.LogInfo("Loading cert from base64...");
        return createFromBase64_2(text.at, n, repository, log);
    }
    if (ContentCoding::isBase64_utf16LE(data, n)) {
        log.LogInfo("Loading cert from Utf16LE base64...");
        XString base64;
        base64.appendUtf16N_le(data, n / 2);
        return createFromBase64_2(base64.getUtf8(), base64.getSizeUtf8(), repository, log);
    }
    return createFromDer2(data, n, repository, log);
}

Certificate* Certificate::createFromBinaryDetectFmt(const DataBuffer& data, SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "createFromBinaryDetectFmt");
    return createFromBinary2(data.getData2(), data.getSize(), repository, log);
}

Certificate* Certificate::createFromFile2(const char* path, SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "createFromFile");
    DataBuffer data;
    data.m_secure = true;
    Certificate* cert =
        data.loadFileUtf8(path, &log) ? createFromBinary2(data.getData2(), data.getSize(), repository, log) : nullptr;
    if (!cert) log.LogData("failedPath", path);
    return cert;
}
