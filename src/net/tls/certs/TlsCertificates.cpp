/*
 * Turns the body of a peer's Certificate message into a list of parsed certificates and answers
 * with the alert to send, or kNone. The reader walks the length fields, and each certificate goes
 * to add, which parses it and decides whether it is kept. A failure in the middle leaves the
 * earlier certificates in the list, so the object is of use only after kNone.
 */
#include "net/tls/certs/TlsCertificates.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

static void logCertificate(const ZelvaneX509& cert, LogBase& log) {
    LogContextExitor context(log, "certificate");
    XString subject, serial, issuer;
    StringBuffer keyId;
    if (cert.get_SubjectCN(subject, log)) log.LogDataX("CN", subject);
    if (cert.get_SerialNumber(serial)) log.LogDataX("SerialNumber", serial);
    if (cert.get_IssuerCN(issuer, log)) log.LogDataX("IssuerCN", issuer);
    if (cert.getAuthorityKeyIdentifier(keyId, log)) log.LogDataSb("AuthorityKeyIdentifier", keyId);
    if (cert.getSubjectKeyIdentifier(keyId, log)) log.LogDataSb("SubjectKeyIdentifier", keyId);
}

ZelvaneX509* TlsCertificates::getCertificate(int index) const {
    return ZelvaneX509Holder::getNthX509(m_holders, index);
}

void TlsCertificates::logCerts(LogBase& log) const {
    LogContextExitor context(log, "certificates");
    for (int i = 0; i < getNumCertificates(); ++i) logCertificate(*getCertificate(i), log);
}

TlsAlert TlsCertificates::add(TlsBytes der, LogBase& log) {
    // The holder is ours until appendObject takes it, so the paths that don't store it must delete
    // it. Empty data counts as a certificate that can't be parsed.
    ZelvaneX509Holder* holder = der.empty() ? nullptr : ZelvaneX509Holder::createFromDer(der.data, der.size, log);
    if (!holder) return tlsRefusal(TlsAlert::kBadCertificate, "Failed to parse a certificate of the peer.", log);
    // The first certificate is kept even when expired, since the next one would otherwise move to
    // index 0 and pass for the peer's own. If the second of three is expired, index 1 holds the
    // third.
    if (getNumCertificates() > 0 && holder->getX509Ptr()->isCertExpired(log)) {
        log.LogInfo("This root or intermediate root certificate is expired...");
        log.LogInfo("It may be that a newer (non-expired) certificate is already installed on the local system.");
        log.LogInfo("Zelvane will try to find and use it.");
        delete holder;
        return TlsAlert::kNone;
    }
    if (m_holders.appendObject(holder)) return TlsAlert::kNone;
    delete holder;
    return TlsAlert::kInternalError;
}

TlsAlert TlsCertificates::parse(TlsBytes body, unsigned int version, LogBase& log) {
    LogContextExitor context(log, "processTlsCertificates");
    auto malformed = [&log](const char* error) { return tlsRefusal(TlsAlert::kDecodeError, error, log); };
    const bool isTls13 = version == kTls13;
    // The total takes three bytes, and TLS 1.3 puts at least the length byte of the context before
    // it.
    if (body.size < (isTls13 ? 4u : 3u)) return malformed("Zero-length Certificate message");
    TlsReader reader(body);
    if (isTls13) reader.field(1);  // the context of a request
    const unsigned int total = reader.number(3);
    if (!reader.ok()) return malformed("Invalid Certificate handshake message.");
    // The total must be exactly what is left: in TLS 1.2, a body of 1203 bytes has to say 1200.
    if (total != reader.rest().size) {
        log.LogDataUint32("totalLen", total);
        log.LogDataUint32("msgLen", reader.rest().size);
        return malformed("Total certificate message length is incorrect.");
    }
    while (!reader.atEnd()) {
        if (reader.rest().size < 3) return malformed("Certificate message too short (1)");
        const TlsBytes der = reader.field(3);
        if (!reader.ok()) return malformed("Certificate message too short (2)");
        if (isTls13 && reader.rest().size < 2) return malformed("Certificate message too short (3)");
        if (isTls13) reader.field(2);  // its extensions
        if (!reader.ok()) return malformed("Certificate message too short (4)");
        if (const TlsAlert alert = add(der, log); alert != TlsAlert::kNone) return alert;
    }
    if (log.m_verboseTls) logCerts(log);
    // An empty list is not refused here, so callers must test getCertificate(0) for null.
    if (getNumCertificates() == 0) log.LogInfo("Warning, no certificates were received!");
    return TlsAlert::kNone;
}
