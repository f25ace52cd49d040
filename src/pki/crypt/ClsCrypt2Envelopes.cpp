// The certificates that the object knows, and envelopes.
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7.h"
#include "pki/crypt/ClsCrypt2Ends.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/system/SystemMessages.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

// ---- The repository ----

SystemCerts* ClsCrypt2::repositoryOrLog() {
    // Logging doesn't stop the caller: the pointer that comes back may be null, so it has to be
    // tested before use, as encrypting and signing code does with its own conditions.
    if (!getSystemCertsPtr()) m_log.LogError("No sys certs.");
    return getSystemCertsPtr();
}

// Adds the certificate to a list, and what came with it to the repository.
bool ClsCrypt2::adoptCert(ClsCert& cert, ExtPtrArray& holders) {
    // The lock stays until the holder has been made, because own is a borrowed pointer that
    // belongs to cert.
    CritSecExitor lock(&cert);
    Certificate* own = cert.getCertificateDoNotDelete();
    if (!own) return failWith(m_log, "No certificate");
    // The result is not looked at: a merge that fails doesn't keep the certificate out of the
    // list. In SetVerifyCert the merge is the whole work and decides the result.
    mergeSysCerts(cert, m_log);
    return CertificateHolder::appendNewCertHolder(own, holders, m_log);
}

// Null goes through untouched, so the result of a factory can be passed straight in, as
// GetDecryptCert does.
ClsCert* ClsCrypt2::sharingRepository(ClsCert* cert) {
    if (cert) cert->setSystemCerts(getSystemCertsPtr());
    return cert;
}

bool ClsCrypt2::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
    MethodCall call(*this, "AddPfxSourceData");
    return call.ends(addPfx(pfx, password, m_log));
}

bool ClsCrypt2::AddPfxSourceFile(const XString& path, const XString& password) {
    MethodCall call(*this, "AddPfxSourceFile");
    m_log.LogDataX("path", path);
    SecretBytes pfx;
    return call.endsFile(path, pfx.loadFileX(path, m_log) && addPfx(pfx, password, m_log));
}

bool ClsCrypt2::UseCertVault(ClsXmlCertVault& vault) {
    CertMgr* contents = vault.getCertMgr();
    MethodCall call(*this, "UseCertVault");
    return call.ends(addVault(contents, m_log));
}

bool ClsCrypt2::SetVerifyCert(ClsCert& cert) {
    MethodCall call(*this, "SetVerifyCert");
    CritSecExitor lock(&cert);
    return call.ends(mergeSysCerts(cert, m_log));
}

// ---- Encrypting ----

bool ClsCrypt2::SetEncryptCert(ClsCert& cert) {
    MethodCall call(*this, "SetEncryptCert");
    // The list is emptied before the new certificate is looked at. If that one can't be adopted,
    // no recipient is left, and encryptPki refuses to work instead of encrypting for the former
    // one.
    m_encryptCerts.removeAllObjects();
    return call.ends(adoptCert(cert, m_encryptCerts));
}

// Adds to the recipients that are there already; encryptPki passes the whole list to the writer.
bool ClsCrypt2::AddEncryptCert(ClsCert& cert) {
    MethodCall call(*this, "AddEncryptCert");
    return call.ends(adoptCert(cert, m_encryptCerts));
}

void ClsCrypt2::ClearEncryptCerts() {
    MethodCall call(*this, "ClearEncryptCerts");
    m_encryptCerts.removeAllObjects();
}

bool ClsCrypt2::encryptPki(_zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params) {
    LogContextExitor context(m_log, "encryptPki");
    m_lastAlgorithm = "pki";
    if (m_log.m_verboseLogging) m_log.LogData("algorithm", "pki");
    if (m_encryptCerts.getSize() == 0) return failWith(m_log, "No encryption certificates were specified.");
    // The values are matched to the members by position, so a new member in the middle of
    // Pkcs7::Enveloping would shift them. The padding flag goes in negated.
    const Pkcs7::Enveloping how{m_pkcs7CryptAlg, get_KeyLength(), !m_oaepPadding, m_oaepHash, m_oaepMgfHash};
    return Pkcs7::writePkcs7Enveloped(source, size, how, m_encryptCerts, out, params, m_log);
}

// Wraps the two buffers as a source and a sink for the streaming overload. When the space can't be
// reserved, nothing is encrypted.
bool ClsCrypt2::encryptPki(const DataBuffer& in, DataBuffer& out) {
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    OutputDataBuffer sink(&out);
    _zvIoParams params(nullptr);
    return DerFrame::reserve(in.getSize(), out) && encryptPki(source, in.getSize(), sink, params);
}

// ---- Decrypting ----

bool ClsCrypt2::SetDecryptCert(ClsCert& cert) {
    MethodCall call(*this, "SetDecryptCert");
    m_decryptCert.removeAllObjects();
    // getDecryptKey prefers m_decryptKey to the key of the certificate. A key left from
    // SetDecryptCert2 would be tried with a certificate that it doesn't belong to.
    m_decryptKey.secureClear();
    return call.ends(adoptCert(cert, m_decryptCert));
}

bool ClsCrypt2::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodCall call(*this, "SetDecryptCert2");
    m_decryptCert.removeAllObjects();
    m_decryptKey.secureClear();
    SecretBytes der;
    // The key is stored under m_secureKey, and getDecryptKey reads it back with the same. If the
    // key can't be had, the certificate stays set without one, and getDecryptKey then asks the
    // certificate for its own.
    return call.ends(adoptCert(cert, m_decryptCert) && key.getPrivateKeyDer(der, m_log) &&
                     m_decryptKey.setSecData(m_secureKey, der));
}

// Gives the certificate that opened the last message, which need not be the one from
// SetDecryptCert. decryptPki empties m_lastDecryptCert when it starts, so after a failed
// decryption there may be none.
ClsCert* ClsCrypt2::GetDecryptCert() {
    MethodCall call(*this, "GetDecryptCert");
    Certificate* cert = CertificateHolder::getNthCert(m_lastDecryptCert, 0, m_log);
    if (!cert) m_log.LogError("No certificate has decrypted anything yet.");
    return call.ends(cert ? sharingRepository(ClsCert::createFromCert(cert, m_log)) : nullptr);
}

// It stays empty for a key that the system keeps.
bool ClsCrypt2::getDecryptKey(Certificate& cert, DataBuffer& key) {
    m_log.LogInfo("Using specific decrypt certificate.");
    // The explicit key wins, and the certificate isn't asked for its own even if reading the
    // explicit one fails.
    if (!m_decryptKey.isEmpty()) {
        m_log.LogInfo("Using pre-specified private key.");
        return m_decryptKey.getSecData(m_secureKey, key, m_log);
    }
    m_log.LogInfo("Getting pre-installed private key.");
    bool isOnToken = false;
    if (cert.getPrivateKeyAsDER(key, isOnToken, m_log)) return true;
    if (!isOnToken) return failWith(m_log, "Certificate does not have a private key installed.");
    // True with an empty key tells decryptPki to leave the work to SystemMessages. With a PKCS11
    // session that way isn't taken, and the call fails here.
    if (!cert.hasPkcs11Session()) return true;
    m_log.LogError("A key on a token can't open envelopes.");
    return failWith(m_log, "Failed to unenvelope PKCS7 message");
}

// The recipient is looked up in the message by serial number and the CN of the issuer, so both are
// read from the certificate first.
bool ClsCrypt2::openWithCert(Pkcs7& message, Certificate& cert, const DataBuffer& key, DataBuffer& out) {
    XString serial, issuer;
    cert.getSerialNumber(serial, m_log);
    cert.getIssuerPart("CN", issuer, m_log);
    m_log.LogDataX("certSerialNumber", serial);
    m_log.LogDataX("certIssuerCN", issuer);
    if (!message.unEnvelope2(serial.getUtf8Sb(), issuer.getUtf8Sb(), key, out, m_log)) return false;
    // Remembered for GetDecryptCert after success alone. The result is ignored, since the content
    // has been decrypted by then.
    CertificateHolder::appendNewCertHolder(&cert, m_lastDecryptCert, m_log);
    return true;
}

bool ClsCrypt2::openWithRepository(Pkcs7& message, const DataBuffer& in, SystemCerts& repository, DataBuffer& out) {
    m_log.LogInfo("Will search for matching PFX and pre-installed certificates for PKCS7 unenvelope.");
    message.log_pkcs7_type(m_log);
    DataBuffer der;
    bool isOnToken = false;
    // A failure is final unless the matching key is on a token. Then SystemMessages tries the same
    // message, with no particular certificate given.
    if (!message.unEnvelopeEncrypted(repository, out, der, isOnToken, m_log))
        return isOnToken && SystemMessages::decrypt(message, in, repository, nullptr, out, m_lastDecryptCert, m_log);
    CertificateHolder* used = CertificateHolder::createFromDer(der.getData2(), der.getSize());
    // The list owns the holder once appendPtr has succeeded; until then it has to be deleted here.
    // The content is in out already, so a certificate that can't be remembered is logged and the
    // call still succeeds.
    if (!used || !used->getCertPtr(m_log) || !m_lastDecryptCert.appendPtr(used)) {
        delete used;
        m_log.LogError("Failed to create last decrypt cert from DER.");
    }
    return true;
}

bool ClsCrypt2::decryptPki(const DataBuffer& in, DataBuffer& out) {
    Pkcs7 message;
    return decryptPki(message, in, out);
}

// What is decrypted goes out in pieces.
bool ClsCrypt2::decryptPki(const DataBuffer& in, _zvOutput& out, _zvIoParams& params) {
    Pkcs7 message;
    message.sendContentTo(out, params);
    DataBuffer rest;
    // What decryptPki leaves in its buffer instead of sending it, such as the content of a
    // signature, is written last. Pieces may have reached out before a failure shows.
    return decryptPki(message, in, rest) && out.writeDb(rest, params, m_log);
}

bool ClsCrypt2::decryptPki(Pkcs7& message, const DataBuffer& in, DataBuffer& out) {
    LogContextExitor context(m_log, "decryptPkcs7");
    m_lastAlgorithm = "pki";
    if (m_log.m_verboseLogging) m_log.LogData("algorithm", "pki");
    // Emptied first, so that GetDecryptCert can't name the certificate of an earlier message after
    // this one fails.
    m_lastDecryptCert.removeAllObjects();
    SystemCerts* repository = repositoryOrLog();
    Certificate* cert = m_decryptCert.getSize() ? CertificateHolder::getNthCert(m_decryptCert, 0, m_log) : nullptr;
    SecretBytes key;
    if (!repository || (cert && !getDecryptKey(*cert, key))) return false;

    bool isGost = false;
    // A message that borrows from in would have its bytes overwritten while out is filled, if both
    // are the same buffer. In that case it doesn't borrow.
    if (&in != &out) message.borrowEnvelopes();
    if (!message.loadPkcs7Der(in, nullptr, Pkcs7::kEnvelopedData, isGost, repository, m_log))
        return failWith(m_log, "Not PKCS7 DER");
    // Callers rely on getting the content of a signature here. It is not verified.
    if (message.getType() == Pkcs7::kSignedData) return message.takeOriginalData(out);
    bool opened;
    // Without a set certificate the repository is searched. A set certificate with an empty key
    // means that the system keeps the key; otherwise the key at hand opens the message.
    if (!cert)
        opened = openWithRepository(message, in, *repository, out);
    else if (key.empty())
        opened = SystemMessages::decrypt(message, in, *repository, cert, out, m_lastDecryptCert, m_log);
    else
        opened = openWithCert(message, *cert, key, out);
    return opened || failWith(m_log, "Failed to unenvelope PKCS7 message");
}
