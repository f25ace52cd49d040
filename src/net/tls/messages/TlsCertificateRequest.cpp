/*
 * Reads a server's request for a client certificate, picks the scheme that proves our key, and
 * writes the request of our own server. parse() goes one of two ways: up to TLS 1.2 the body has
 * certificate types, schemes and authority names, in TLS 1.3 a context and extensions. The names
 * go to the caller's table and the log, and the schemes of TLS 1.2 into m_schemes, from which
 * chooseCertVerifyHash() chooses, so parse() has to run first. Both are appended to and not
 * cleared, so an object serves one message.
 */
#include "net/tls/messages/TlsCertificateRequest.h"

#include <algorithm>
#include <iterator>

#include "asn1/DistinguishedName.h"
#include "core/containers/_zvStringTable.h"
#include "core/log/LogContextExitor.h"
#include "net/tls/keys/TlsSignatureScheme.h"
#include "net/tls/messages/TlsExtensions.h"
#include "publickey/_zvPublicKey.h"

using Scheme = TlsSignatureScheme;

static TlsAlert tooShort(int place, LogBase& log) {
    log.LogError("CertificateRequest message too short");
    // Each caller passes a number of its own, which is all that tells the failed checks apart in
    // the log.
    log.LogDataLong("tooShortLoc", place);
    return TlsAlert::kDecodeError;
}

static void recordTypes(TlsBytes types, LogBase& log) {
    static const char* const kNames[] = {nullptr, "RSA Sign", "DSS Sign", "RSA Fixed DH", "DSS Fixed DH"};
    const char* const path = "tls.certificateRequest.allowedCertTypes[i]";
    for (unsigned int i = 0; i < types.size; ++i) {
        const unsigned int type = types.data[i];
        // The index must be set before the update, which puts its value at the [i] of the path.
        log.setLastJsonI(static_cast<int>(i));
        // Type 0 has a null name and so is logged as a number, like the types beyond the table.
        if (const char* name = type == 64 ? "ECDSA Sign" : type < std::size(kNames) ? kNames[type] : nullptr) {
            log.updateLastJsonData(path, name);
        } else {
            log.updateLastJsonInt(path, static_cast<int>(type));
        }
    }
}

template <size_t kNumNames>
static void appendName(unsigned int code, const char* const (&names)[kNumNames], StringBuffer& out) {
    if (code < kNumNames) {
        out.append(names[code]);
    } else {
        out.append(code);
    }
}

static void recordSchemes(TlsBytes schemes, LogBase& log) {
    static const char* const kSignatures[] = {"anonymous", "rsa", "dsa", "ecdsa"};
    static const char* const kHashes[] = {"none", "md5", "sha1", "sha224", "sha256", "sha384", "sha512"};
    for (unsigned int i = 0; i < schemes.size / 2; ++i) {
        // The hash comes first on the wire but last in the text: 4, 1 becomes "rsa,sha256". The
        // PSS code 8, 4 is in neither table and becomes "4,8".
        const unsigned int hash = schemes.data[2 * i], signature = schemes.data[2 * i + 1];
        StringBuffer text;
        appendName(signature, kSignatures, text);
        text.appendChar(',');
        appendName(hash, kHashes, text);
        log.setLastJsonI(static_cast<int>(i));
        log.updateLastJsonData("tls.certificateRequest.serverSupportedSigAlgs[i]", text.getString());
    }
}

static TlsAlert processCaDistinguishedNames(TlsBytes bytes, _zvStringTable& caNames, LogBase& log) {
    if (bytes.size < 2) return tooShort(2, log);
    TlsReader reader(bytes);
    // The total is read before rest() is asked, so it is compared with what follows it. It must
    // match exactly: bytes left over are refused just like missing ones.
    if (const unsigned int total = reader.number(2); total != reader.rest().size) {
        log.LogDataUint32("totalLen", total);
        log.LogDataUint32("msgLen", reader.rest().size);
        return tooShort(3, log);
    }
    while (!reader.atEnd()) {
        // A single byte left over can't hold the length of a name. A length that runs past the end
        // is caught below, as place 5.
        if (reader.rest().size < 2) return tooShort(4, log);
        DataBuffer der;
        reader.field(2).appendTo(der);
        if (!reader.ok()) return tooShort(5, log);
        DistinguishedName name;
        if (!name.loadDnDer(der, log)) return tlsRefusal(TlsAlert::kDecodeError, "Invalid DistinguishedName DER", log);
        StringBuffer text;
        name.toDnString(text, log);
        if (log.m_verboseTls) log.LogDataSb("DistinguishedName", text);
        // Taken before the name is added, so the index in the log is the name's place in the
        // table, even when the table held names already.
        log.setLastJsonI(static_cast<int>(caNames.numStrings()));
        log.updateLastJsonData("tls.certificateRequest.acceptableCertAuthDNs[i]", text.getString());
        // If a later name is malformed, those added so far stay in the table.
        caNames.appendToTable(true, text);
    }
    return TlsAlert::kNone;
}

TlsAlert TlsCertificateRequest::parse(TlsBytes body, unsigned int version, _zvStringTable& caNames, LogBase& log) {
    LogContextExitor context(log, "processCertificateRequest");
    // The least that any version needs: one byte for the length of the first field and two for
    // that of the next.
    if (body.size < 3) return tlsRefusal(TlsAlert::kDecodeError, "Invalid CertificateRequest message", log);
    TlsReader reader(body);
    return version == kTls13 ? parse13(reader, caNames, log) : parse12(reader, version, caNames, log);
}

TlsAlert TlsCertificateRequest::parse12(TlsReader& reader, unsigned int version, _zvStringTable& caNames,
                                        LogBase& log) {
    constexpr unsigned int kMostSchemesKept = 32;
    recordTypes(reader.field(1), log);
    if (!reader.ok()) return tooShort(1, log);
    if (reader.rest().size < 2) return tooShort(22, log);
    if (version == kTls12) {
        const TlsBytes schemes = reader.field(2);
        // The total of the names must still follow, even if it is 0, so a message that ends here
        // was cut short.
        if (reader.atEnd()) return tooShort(23, log);
        recordSchemes(schemes, log);
        // All schemes are logged, but only the first 32, or 64 bytes, can be chosen from.
        m_schemes.append(schemes.data, std::min(schemes.size, 2 * kMostSchemesKept));
    }
    return processCaDistinguishedNames(reader.rest(), caNames, log);
}

TlsAlert TlsCertificateRequest::parse13(TlsReader& reader, _zvStringTable& caNames, LogBase& log) {
    reader.field(1).appendTo(m_context);
    if (!reader.ok()) return tooShort(111, log);
    const TlsBytes block = reader.field(2);
    if (!reader.isComplete()) return tooShort(112, log);
    return forEachTlsExtension(block, "Specific CertificateRequest extension length too long.", log,
                               [&](unsigned int type, TlsBytes data) {
                                   // Only for the application to read: we send no certificate in TLS 1.3.
                                   if (type == kExtCertificateAuthorities)
                                       processCaDistinguishedNames(data, caNames, log);
                                   // A malformed list of names is logged but doesn't fail the
                                   // message, as its alert is not passed on.
                                   return TlsAlert::kNone;
                               });
}

// With RSA, SHA-1 comes first: it is what every card and old server can do. PSS comes last, as many cards can't.
const TlsSignatureScheme* TlsCertificateRequest::chooseCertVerifyHash(const _zvPublicKey& key, LogBase& log) const {
    constexpr unsigned int kBitsForSha512 = 480;
    // A P-521 key tries SHA-512 first, P-256 and P-384 try SHA-256; the rest of the list is the
    // fallback. For an RSA key the value doesn't matter, since fits() refuses every ECDSA scheme.
    const unsigned int ecdsa = key.getBitLength() > kBitsForSha512 ? Scheme::kEcdsaSha512 : Scheme::kEcdsaSha256;
    for (unsigned int code : {+Scheme::kRsaSha1, +Scheme::kRsaSha256, +Scheme::kRsaSha384, +Scheme::kRsaSha512,
                              +Scheme::kPssSha256, +Scheme::kPssSha384, +Scheme::kPssSha512, +Scheme::kPssKeySha256,
                              +Scheme::kPssKeySha384, +Scheme::kPssKeySha512, ecdsa, +Scheme::kEcdsaSha256,
                              +Scheme::kEcdsaSha384, +Scheme::kEcdsaSha512, +Scheme::kEcdsaSha1}) {
        const Scheme* const scheme = tlsListHas(m_schemes, code) ? Scheme::find(code) : nullptr;
        // fits() asks for a PSS-only key where the scheme needs one, but not the reverse, so the
        // two flags are compared here.
        if (scheme && scheme->fits(key, kTls12) && scheme->isForPssKey == key.isForPssOnly()) return scheme;
    }
    log.LogError(m_schemes.empty() ? "There are no sig and hash algs to choose from.." : "No valid hash alg chosen...");
    return nullptr;
}

bool TlsCertificateRequest::weTakeScheme(unsigned int code) {
    // These must stay the two codes that write() sends in TLS 1.2.
    return code == Scheme::kRsaSha256 || code == Scheme::kRsaSha1;
}

void TlsCertificateRequest::write(TlsWriter& writer, unsigned int version, const _zvStringTable& caNames,
                                  LogBase& log) {
    constexpr unsigned int kRsaSign = 1, kDssSign = 2;
    writer.list(1, 1, {kRsaSign, kDssSign});
    if (version == kTls12) writer.list(2, 2, {Scheme::kRsaSha256, Scheme::kRsaSha1});
    // With no names this still writes a total of 0, which the reader of the message needs.
    writer.nested(2, [&] {
        for (unsigned int i = 0; i < caNames.numStrings(); ++i) {
            StringBuffer name;
            DataBuffer der;
            caNames.getStringUtf8(i, name);
            if (log.m_verboseTls) log.LogDataSb("AcceptableCA", name);
            // A name that can't be turned into DER is left out, and the others are still sent.
            if (DistinguishedName::stringToDer(name.getString(), der, log)) writer.field(2, der);
        }
    });
}
