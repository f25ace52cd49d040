/*
 * Gathers root certificates from single certificates, Java key stores and PEM or DER files, and
 * makes them the trusted roots of the process. All ways of adding end in addTrustedRoot, which
 * keeps the undecoded DER with its subject name in m_roots and a digest in m_digests; the two must
 * change together. Certificates are decoded again whenever one is asked for. Activate and
 * Deactivate pass the list to TrustedRoots, sysActivate to SysTrustedRoots. The capitalized
 * methods open a MethodCall and leave the loading to lower-case ones that take a log.
 */
#include "net/trust/ClsTrustedRoots.h"

#include <new>

#include "core/base/_clsOwner.h"
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/base/ObjectOwner.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cert/ClsCert.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/store/TrustedRoots.h"
#include "pki/store/UnparsedCert.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"
#include "zelvane/ZvSettings.h"

ClsTrustedRoots::ClsTrustedRoots() {
    m_clsType = 33;
    // A root belongs to the list once it is appended; addTrustedRoot deletes one only when that
    // didn't succeed.
    m_roots.m_ownsObjects = true;
}

ClsTrustedRoots* ClsTrustedRoots::createNewCls() { return new (std::nothrow) ClsTrustedRoots; }

// These four properties are static members of ZvSettings, so setting one through any object
// changes it for all of them.
bool ClsTrustedRoots::get_TrustSystemCaRoots() const { return ZvSettings::m_trustSystemCaRoots; }
void ClsTrustedRoots::put_TrustSystemCaRoots(bool on) { ZvSettings::m_trustSystemCaRoots = on; }
bool ClsTrustedRoots::get_RejectSelfSignedCerts() const { return ZvSettings::m_rejectSelfSignedCerts; }
void ClsTrustedRoots::put_RejectSelfSignedCerts(bool on) { ZvSettings::m_rejectSelfSignedCerts = on; }

// ---- Adding ----

static void getDigest(const DataBuffer& der, StringBuffer& out) {
    // Covers the whole encoding, so two certificates with the same subject and key but different
    // dates count as different roots. Hex makes it a string, as the set wants its keys.
    DataBuffer digest;
    _zvHash::doHash(der.getData2(), der.getSize(), _zvHash::idSha256, digest);
    DataBuffer::toHexString2(digest.getData2(), digest.getSize(), false, out);
}

bool ClsTrustedRoots::addTrustedRoot(const XString& subjectDN, DataBuffer& der, ProgressMonitor* monitor,
                                     LogBase& log) {
    CritSecExitor lock(this);
    StringBuffer digest;
    getDigest(der, digest);
    // A duplicate counts as success, so a bundle that repeats a root still loads. `der` is left
    // alone then, and no progress is reported.
    if (m_digests.hashContains(digest.getString())) return true;
    LogContextExitor context(log, "addTrustedRoot");
    log.LogDataX("SubjectDN", subjectDN);
    UnparsedCert* root = UnparsedCert::createNewObject();
    // The order matters: appending comes last, so on any failure the list doesn't have the object
    // yet and it can be deleted here.
    if (!root || !root->m_subjectDN.copyFromX(subjectDN) || !m_roots.appendPtr(root)) {
        ZelvaneObject::deleteObject(root);
        return false;
    }
    // `der` gives up its bytes here, which is why the digest was made beforehand.
    root->m_der.takeData(der);
    if (!m_digests.hashAddKey(digest.getString())) return false;
    if (monitor) monitor->progressInfo("SubjectDN", subjectDN.getUtf8());
    return true;
}

bool ClsTrustedRoots::addCert(ClsCert& cert, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "addCert");
    const ClsRef<Certificate> shared(cert.shareCertificate());
    if (!shared) return failWith(log, "No certificate.");
    XString subject;
    DataBuffer der;
    if (!shared->getSubjectDN_noTags(subject, log) || !shared->getDEREncodedCert(der)) return false;
    log.LogDataX("subjectDN", subject);
    // A certificate without a subject is refused, as containsRoot looks roots up by that name.
    return !subject.isEmpty() && addTrustedRoot(subject, der, monitor, log);
}

bool ClsTrustedRoots::addJavaKeyStore(ClsJavaKeyStore& keyStore, ProgressMonitor* monitor, LogBase& log) {
    const int count = keyStore.get_NumTrustedCerts();
    log.LogDataLong("numJksTrustedCerts", count);
    for (int i = 0; i < count; ++i) {
        // Made anew in each round, so each certificate is released before the next one is fetched.
        _clsOwner owner;
        ClsCert* cert = keyStore.getTrustedCert(i, log);
        owner.m_object = cert;
        // Stops at the first failure, but the roots added until then stay.
        if (!cert || !addCert(*cert, monitor, log)) return false;
    }
    return count > 0 || failWith(log, "The key store has no trusted certificates.");
}

bool ClsTrustedRoots::loadCaCertsPem(const XString& path, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "loadCaCertsPem");
    StringBuffer bundle;
    if (!bundle.loadFromFile(path, &log)) return false;
    UnparsedCert next;
    for (const char* text = bundle.getString();;) {
        // readNextPem moves `text` on, so it still equals the start only before anything was read.
        // That tells a file without any PEM from the normal end of a bundle.
        const bool isFirst = text == bundle.getString();
        const UnparsedCert::Outcome outcome = next.readNextPem(text, log);
        if (outcome == UnparsedCert::kNoMore && isFirst) {
            LogNull quiet;
            // A file without PEM may be a single certificate in DER. That this attempt fails is
            // nothing unusual, so its errors go to the null log.
            if (next.readDer(bundle, quiet)) return addTrustedRoot(next.m_subjectDN, next.m_der, monitor, log);
            log.LogData("warning",
                        "The file has no certificate in PEM format, so there are no more roots than before.");
        }
        // For a bundle of two the outcomes are kRead, kRead, kNoMore, and the answer is true.
        // Anything else, such as a certificate that can't be read, gives false, though the roots
        // before it stay.
        if (outcome != UnparsedCert::kRead) return outcome == UnparsedCert::kNoMore;
        if (!addTrustedRoot(next.m_subjectDN, next.m_der, monitor, log)) return false;
    }
}

bool ClsTrustedRoots::AddCert(ClsCert& cert) {
    MethodCall call(*this, "AddCert");
    return call.ends(addCert(cert, nullptr, m_log));
}

bool ClsTrustedRoots::AddJavaKeyStore(ClsJavaKeyStore& keyStore, ProgressEvent* progress) {
    MethodCall call(*this, "AddJavaKeyStore");
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    return call.ends(addJavaKeyStore(keyStore, monitor.getPm(), m_log));
}

bool ClsTrustedRoots::LoadCaCertsPem(const XString& path, ProgressEvent* progress) {
    MethodCall call(*this, "LoadCaCertsPem");
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    return call.ends(loadCaCertsPem(path, monitor.getPm(), m_log));
}

// ---- Reading ----

int ClsTrustedRoots::get_NumCerts() const {
    CritSecExitor lock(this);
    return m_roots.getSize();
}

CertificateHolder* ClsTrustedRoots::getCertificate(int index, LogBase& log) const {
    // Held while decoding too, since `root` points into the list. The caller owns the holder that
    // is returned.
    CritSecExitor lock(this);
    const auto* root = static_cast<const UnparsedCert*>(m_roots.elementAt(index));
    if (!root) return nullptr;
    return CertificateHolder::createFromCert(
        Certificate::createFromDer2(root->m_der.getData2(), root->m_der.getSize(), nullptr, log), log);
}

bool ClsTrustedRoots::containsRoot(const Certificate& cert, LogBase& log) const {
    XString subject;
    if (!cert.getSubjectDN_noTags(subject, log)) return false;
    CritSecExitor lock(this);
    for (int i = 0; i < m_roots.getSize(); ++i) {
        // Comparing names first spares decoding every root. A match isn't the end, as several
        // roots may share a name.
        if (!static_cast<const UnparsedCert*>(m_roots.elementAt(i))->m_subjectDN.equalsX(subject)) continue;
        ObjectOwner owner;
        CertificateHolder* root = getCertificate(i, log);
        owner.m_object = root;
        // The key decides and not the bytes, so a root that was issued again with the same key is
        // found as well.
        if (root && root->getCertPtr(log)->x509().hasSameKey(cert.x509())) return true;
    }
    return false;
}

ClsCert* ClsTrustedRoots::GetCert(int index) {
    MethodCall call(*this, "GetCert");
    ClsCert* cert = ClsCert::createFromHolder(getCertificate(index, m_log), m_log);
    if (!cert) m_log.LogError("No certificate at the given index.");
    return call.ends(cert);
}

// ---- For the whole process ----

bool ClsTrustedRoots::Activate() {
    MethodCall call(*this, "Activate");
    m_log.LogDataLong("numTrustedRoots", m_roots.getSize());
    // With roots in the list the flag isn't touched and stays as an earlier Activate or Deactivate
    // left it.
    if (!m_roots.getSize()) TrustedRoots::m_strongValidation = true;  // first, or every root would pass for a moment
    return call.ends(TrustedRoots::setTrustedRoots(m_roots, m_log));
}

bool ClsTrustedRoots::Deactivate() {
    MethodCall call(*this, "Deactivate");
    // This object loses its roots too; they have to be added again before another Activate.
    m_roots.removeAllObjects();
    // If the digests stayed, adding one of these roots again would pass for a duplicate: true
    // would be returned and nothing added.
    m_digests.hashClear();
    const bool ok = TrustedRoots::setTrustedRoots(m_roots, m_log);
    // Comes after the empty list is set, and whether or not that succeeded. `ok` only carries the
    // result to the caller.
    TrustedRoots::m_strongValidation = false;
    return call.ends(ok);
}

bool ClsTrustedRoots::sysActivate(LogBase& log) const {
    // Runs without a MethodCall, so it takes the lock itself and writes to the caller's log.
    // Unlike Activate, it leaves m_strongValidation alone even when the list is empty.
    CritSecExitor lock(this);
    log.LogDataLong("numTrustedRoots", m_roots.getSize());
    return SysTrustedRoots::setTrustedRoots(m_roots, log);
}
