/*
 * Reads certificates from PEM or DER into a pair of subject name and DER. Both ways parse the data
 * with a temporary ZelvaneX509, which serves to check it and to supply the name.
 */
#include "pki/store/UnparsedCert.h"

#include <cstring>
#include <new>

#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

UnparsedCert* UnparsedCert::createNewObject() { return new (std::nothrow) UnparsedCert; }

UnparsedCert::Outcome UnparsedCert::readNextPem(const char*& text, LogBase& log) {
    static const char kBegin[] = "-----BEGIN CERTIFICATE-----", kEnd[] = "-----END CERTIFICATE-----";
    const char* begin = strstr(text, kBegin);
    if (!begin) return kNoMore;
    const char *body = begin + sizeof kBegin - 1, *end = strstr(body, kEnd);
    if (!end) {
        log.LogError("Found beginning of certificate without a matching end marker.");
        return kNoMore;
    }
    // Moved on before anything is decoded, so that after kDamaged the next call starts behind this
    // certificate and a loop can't hang on it.
    text = end + sizeof kEnd - 1;

    const ZelvaneX509Holder holder;
    ZelvaneX509* x509 = holder.getX509Ptr();
    if (!x509 || !ContentCoding::decodeBase64ToDb(body, static_cast<unsigned int>(end - body), m_der) ||
        !x509->loadX509Der(m_der, log)) {
        log.LogError("Failed to load certificate DER");
        return kDamaged;
    }
    if (x509->getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, m_subjectDN, log)) return kRead;
    log.LogError("Failed to get certificate DN");
    return kDamaged;
}

bool UnparsedCert::readDer(const StringBuffer& file, LogBase& log) {
    const ZelvaneX509Holder holder;
    ZelvaneX509* x509 = holder.getX509Ptr();
    m_der.clear();
    // The parsed certificate must make up the whole file. If 800 bytes of a 1700-byte file are the
    // first certificate, the two differ and the answer is false.
    return x509 && m_der.append(file) && x509->loadX509Der(m_der, log) && x509->der().equals(m_der) &&
           x509->getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, m_subjectDN, log);
}
