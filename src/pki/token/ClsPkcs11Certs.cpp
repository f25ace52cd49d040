#include <algorithm>
#include <new>

#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/SystemCerts.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/rsa/rsa_key.h"

using namespace cryptoki;

namespace {

constexpr char kNeedsLogin[] = "The PKCS11 session must be logged-in to get private keys.";

// What the token doesn't tell is empty.
struct Pkcs11_PrivateKey : NonRefCountedObj {
    Ulong m_hKey = 0;
    DataBuffer m_subjectDer;
    DataBuffer m_modulus;  // without leading zeros
};

bool listsPolicy(const Certificate& cert, const char* oid, LogBase& log) {
    StringBuffer xml, element(oid);
    element.trim2();
    element.prepend("<oid>");
    element.append("</oid>");
    return cert.getExtensionXml("2.5.29.32", xml, log) && xml.containsSubstring(element.getString());
}

// The part is in lower case.
bool matches(const Certificate& cert, const StringBuffer& part, const char* value, LogBase& log) {
    XString text;
    bool anyCase = false;
    if (part.containsSubstring("subjectdn_withtags")) {
        cert.getSubjectDN(text, log);
    } else if (part.containsSubstring("subjectdn")) {
        cert.getSubjectDN_noTags(text, log);
    } else if (part.containsSubstring("issuercn")) {
        XString issuer;
        cert.getSerialNumber(text, log);
        cert.getIssuerPart("CN", issuer, log);
        text.getUtf8Sb_rw().append2(":", issuer.getUtf8());
    } else if (part.containsSubstring("serial")) {
        cert.getSerialNumber(text, log);
        anyCase = true;
    } else if (part.containsSubstring("policyoid")) {
        return listsPolicy(cert, value, log);
    } else {
        cert.getSubjectPart("CN", text, log);
    }
    log.LogDataX("checking", text);
    return anyCase ? text.getUtf8Sb().equalsIgnoreCase(value) : text.getUtf8Sb().equals(value);
}

void logSubject(const char* name, const Certificate& cert, LogBase& log) {
    XString subject;
    cert.getSubjectDN(subject, log);
    log.LogDataX(name, subject);
}

}  // namespace

// ---- Objects on the token ----

// The search is ended on every path: an open one would block all later ones.
bool ClsPkcs11::findObjects(Ulong objectClass, Ulong typeAttribute, Ulong type, Handles& out, LogBase& log) {
    const Functions& f = m_module;
    if (!has(log, f.findObjectsInit, f.findObjects, f.findObjectsFinal, f.getAttributeValue)) return false;
    Byte yes = 1;
    Attribute wanted[] = {
        {kClass, &objectClass, sizeof objectClass}, {typeAttribute, &type, sizeof type}, {kToken, &yes, sizeof yes}};
    if (!check(f.findObjectsInit.call(m_hSession, wanted, 3), "C_FindObjectsInit failed.", log)) return false;
    const bool found =
        check(f.findObjects.call(m_hSession, out.items, kMaxObjects, &out.count), "C_FindObjects failed.", log);
    out.count = std::min(out.count, kMaxObjects);
    return check(f.findObjectsFinal.call(m_hSession), "C_FindObjectsFinal failed.", log) && found;
}

Ulong ClsPkcs11::readAttribute(Ulong object, Ulong type, DataBuffer& out) {
    constexpr Ulong kMaxLength = 1 << 20;  // "unavailable" is above it, too
    Attribute attribute{type, nullptr, 0};
    Ulong rv = m_module.getAttributeValue.call(m_hSession, object, &attribute, 1);
    const Ulong length = attribute.length;
    if (rv != kOk || length == 0) return rv;
    if (length > kMaxLength) return kAttributeTypeInvalid;
    attribute.value = out.getAppendPtr(static_cast<unsigned int>(length));
    if (!attribute.value) return kHostMemory;
    rv = m_module.getAttributeValue.call(m_hSession, object, &attribute, 1);
    if (rv != kOk) return rv;
    if (attribute.length > length) return kFunctionFailed;
    out.addToSize(static_cast<unsigned int>(attribute.length));
    return kOk;
}

// ---- Private keys ----

void ClsPkcs11::clearPrivateKeyCaches() {
    m_rsaKeys.removeAllObjects();
    m_rsaKeysCached = false;
}

// True also when the key doesn't have the attribute.
bool ClsPkcs11::readKeyAttribute(Ulong key, Ulong type, const char* whenAbsent, DataBuffer& out, LogBase& log) {
    const Ulong rv = readAttribute(key, type, out);
    if (rv != kAttributeTypeInvalid) return check(rv, "C_GetAttributeValue failed.", log);
    log.LogInfo(whenAbsent);
    return true;
}

bool ClsPkcs11::cacheRsaPrivateKeys(LogBase& log) {
    if (m_rsaKeysCached) return true;
    LogContextExitor context(log, "cacheRsaPrivateKeys");
    clearPrivateKeyCaches();
    Handles handles;
    if (!findObjects(kPrivateKey, kKeyType, kRsaKey, handles, log)) return false;
    log.LogDataInt64("numKeys", handles.count);
    for (Ulong i = 0; i < handles.count; i++) {
        LogContextExitor keyContext(log, "getKey");
        DataBuffer subject;
        if (!readKeyAttribute(handles.items[i], kSubject, "No CKA_SUBJECT attribute is available.", subject, log))
            continue;
        log.LogDataUint32("pubkeySubjectDerSize", subject.getSize());
        auto* key = new (std::nothrow) Pkcs11_PrivateKey;
        if (!key || !m_rsaKeys.appendObject(key)) return false;
        key->m_hKey = handles.items[i];
        key->m_subjectDer.takeData(subject);
        DataBuffer& modulus = key->m_modulus;
        readKeyAttribute(key->m_hKey, kModulus, "No CKA_MODULUS attribute is available.", modulus, log);
        while (!modulus.empty() && modulus.firstByte() == 0) modulus.removeHead(1);
        if (!modulus.empty()) log.LogDataUint32("rsa_modulus_len_in_bits", modulus.getSize() * 8);
    }
    m_rsaKeysCached = true;
    return true;
}

// Certificates of one holder share their subject, so that counts only for keys that show no modulus.
Ulong ClsPkcs11::findRsaKey(const DataBuffer& modulus, const DataBuffer& subject, LogBase& log) const {
    const int count = m_rsaKeys.getSize();
    const auto first = [&](const char* message, auto fits) -> Ulong {
        for (int i = 0; i < count; i++) {
            const auto& key = *static_cast<const Pkcs11_PrivateKey*>(m_rsaKeys.elementAt(i));
            if (!fits(key)) continue;
            log.LogInfo(message);
            return key.m_hKey;
        }
        return 0;
    };
    log.LogDataLong("numRsaKeys", count);
    Ulong handle = first("Found it by RSA modulus", [&](const auto& key) { return key.m_modulus.equals(modulus); });
    if (!handle) {
        handle = first("Found it by Subject DER",
                       [&](const auto& key) { return key.m_modulus.empty() && key.m_subjectDer.equals(subject); });
    }
    if (!handle && count == 1 && m_certs.getSize() == 1)
        handle = first("Using only possible private key", [](const auto& key) { return key.m_modulus.empty(); });
    if (!handle) log.LogInfo("No matching RSA private key found.");
    return handle;
}

Ulong ClsPkcs11::findPrivKeyHandle(const Certificate& cert, int& keyType, int& signatureSize, LogBase& log) {
    LogContextExitor context(log, "findPrivKeyHandle");
    log.LogDataLong("totalNumCerts", m_certs.getSize());
    if (!m_userLoggedIn) return failWith(log, kNeedsLogin);
    int bits = 0;
    _zvPublicKey key;
    keyType = cert.getCertKeyType2(bits, key, log);
    const int bytes = (bits + 7) / 8;
    if (keyType == _zvPublicKey::kEcc) {
        signatureSize = 2 * bytes;
        return 0;
    }
    if (!key.isRsa()) {
        log.LogError("Only EC and RSA keys are supported on PKCS11.");
        log.LogDataLong("certKeyType", keyType);
        return 0;
    }
    signatureSize = bytes;
    DataBuffer modulus, subject;
    if (!cacheRsaPrivateKeys(log) || !ZelvaneMp::mpint_to_db(key.getRsaKey_careful()->n, modulus)) return 0;
    if (!cert.getPartDer(Certificate::kSubjectName, subject, log))
        return failWith(log, "Unable to get cert SubjectDN DER.");
    return findRsaKey(modulus, subject, log);
}

// ---- Certificates ----

void ClsPkcs11::clearCertCache(LogBase& log) {
    LogContextExitor context(log, "clearPkcs11CertCache");
    for (ExtPtrArray* holders : {&m_certs, &m_replacedCerts}) {
        for (int i = 0; i < holders->getSize(); i++)
            if (Certificate* cert = CertificateHolder::getNthCert(*holders, i, log)) cert->unlinkFromPkcs11Session();
        holders->removeAllObjects();
    }
    m_certsLoaded = false;
}

bool ClsPkcs11::readCert(Ulong object, LogBase& log) {
    LogContextExitor context(log, "getCert");
    DataBuffer der;
    if (!check(readAttribute(object, kValue, der), "C_GetAttributeValue failed.", log)) return false;
    log.LogDataUint32("certDerSize", der.getSize());
    const auto cert =
        ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log));
    if (!cert) return failWith(log, "Error loading certificate object from DER.");
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(cert.get(), log);
    return CertificateHolder::appendNewCertHolder(cert.get(), m_certs, log);
}

void ClsPkcs11::linkCert(Certificate& cert, LogBase& log) {
    int keyType = 0, signatureSize = 0;
    const Ulong key = findPrivKeyHandle(cert, keyType, signatureSize, log);
    log.LogDataBool("hasPrivateKey", key != 0);
    log.LogDataLong("expectedSignatureSize", signatureSize);
    cert.linkToPkcs11Session(this, keyType, signatureSize, key, log);
}

bool ClsPkcs11::findAllCerts(LogBase& log) {
    LogContextExitor context(log, "findAllCerts");
    if (!CertificateHolder::copyCertHolders(m_certs, m_replacedCerts)) return false;
    m_certs.removeAllObjects();
    m_certsLoaded = false;
    log.m_verboseLogging = true;

    Handles handles;
    if (!loadPkcs11Dll_2(log) || !requireSession(log)) return false;
    if (!findObjects(kCertificate, kCertificateType, kX509, handles, log)) return false;
    log.LogDataInt64("numCerts", handles.count);
    for (Ulong i = 0; i < handles.count; i++)
        if (!readCert(handles.items[i], log)) return false;

    linkCerts(m_certs, log);
    m_certsLoaded = true;
    return true;
}

void ClsPkcs11::linkCerts(const ExtPtrArray& holders, LogBase& log) {
    LogContextExitor context(log, "linkCertsToPkcs11Session");
    for (int i = 0; i < holders.getSize(); i++) linkCert(*CertificateHolder::getNthCert(holders, i, log), log);
}

// A token shows its private keys, and perhaps more certificates, only after a login. Those found before get their keys
// here, since the application may hold them.
void ClsPkcs11::refreshCertsAfterLogin(LogBase& log) {
    clearPrivateKeyCaches();
    for (const ExtPtrArray* holders : {&m_certs, &m_replacedCerts})
        if (holders->getSize()) linkCerts(*holders, log);
    m_certsLoaded = false;
}

// The Portuguese citizen card has its certificate for logging in before the one for signing.
Certificate* ClsPkcs11::findCertWithKey(LogBase& log) const {
    Certificate* candidate = nullptr;
    for (int i = 0; i < m_certs.getSize(); i++) {
        Certificate* cert = CertificateHolder::getNthCert(m_certs, i, log);
        if (!cert->hasKnownPrivateKey(log)) continue;
        XString issuer;
        cert->getIssuerPart("CN", issuer, log);
        if (candidate || !issuer.getUtf8Sb().beginsWith("EC de Autentica")) return cert;
        logSubject("candidateCert", *cert, log);
        candidate = cert;
    }
    if (candidate) log.LogInfo("The candidate certificate was chosen.");
    return candidate;
}

bool ClsPkcs11::findCert(const char* part, const char* value, ClsCert& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findCert");
    if (!m_certsLoaded && !findAllCerts(log)) return false;
    StringBuffer word(part);
    word.trim2();
    word.toLowerCase();
    log.LogDataSb("sbPart", word);
    log.LogData("sbPartValue", value);

    Certificate* chosen = nullptr;
    if (word.getSize() == 0 || word.containsSubstring("privatekey")) {
        chosen = findCertWithKey(log);
        if (chosen) logSubject("chosenCertDN", *chosen, log);
    } else {
        for (int i = 0; i < m_certs.getSize() && !chosen; i++) {
            Certificate* cert = CertificateHolder::getNthCert(m_certs, i, log);
            if (matches(*cert, word, value, log)) chosen = cert;
        }
    }
    if (!chosen) return failWith(log, "Not found.");
    CritSecExitor outLock(&out);
    return out.injectCert(chosen, log) && out.mergeSysCerts(*this, log);
}

// Certificates that were linked here would hold the session, and with it a login, for whoever comes next; and those in
// the repository would stay without their keys.
bool ClsPkcs11::showsOnlyOthers(const char* part, const char* value, LogBase& log) {
    CritSecExitor lock(this);
    LogNull quiet(log);
    StringBuffer word(part);
    word.toLowerCase();
    Handles handles;
    if (!findObjects(kCertificate, kCertificateType, kX509, handles, quiet)) return false;
    bool others = false;
    for (Ulong i = 0; i < handles.count; i++) {
        DataBuffer der;
        readAttribute(handles.items[i], kValue, der);
        const auto cert =
            ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, quiet));
        if (!cert || matches(*cert, word, value, quiet)) return false;  // one that can't be read yet may be it
        // Some cards show only their authorities' before a login.
        others |= !cert->x509().extension(X509Oids::kBasicConstraints).first().isTrue();
    }
    return others;
}

int ClsPkcs11::get_NumCerts() {
    CritSecExitor lock(this);
    return m_certs.getSize();
}

bool ClsPkcs11::FindAllCerts() {
    return runMethod("FindAllCerts", [&] { return findAllCerts(m_log); });
}

bool ClsPkcs11::FindCert(const XString& part, const XString& value, ClsCert& out) {
    return runMethod("FindCert_pkcs11", [&] { return findCert(part.getUtf8(), value.getUtf8(), out, m_log); });
}

bool ClsPkcs11::GetCert(int index, ClsCert& out) {
    return runMethod("GetCert_pkcs11", [&] {
        if (!m_certs.elementAt(index)) return failWith(m_log, "No certificate at the given index.");
        CritSecExitor outLock(&out);
        if (!out.injectCert(CertificateHolder::getNthCert(m_certs, index, m_log), m_log)) return false;
        out.setSystemCerts(getSystemCertsPtr());
        return true;
    });
}
