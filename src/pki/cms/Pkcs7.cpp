/*
 * Loads a PKCS #7 message into an object for its content type and passes verification, decryption
 * and queries on to that object. Loading starts by clearing, so at most one of the four content
 * pointers is set, and the type is recorded only after a successful load. The other methods test
 * the pointer they need and fail, or answer with nothing, when the message is of another kind.
 * Messages come in through loadPkcs7Der and timestamp tokens through loadToken, and one of them
 * has to succeed before anything else is of use.
 */
#include "pki/cms/Pkcs7.h"

#include <new>
#include <utility>

#include "core/log/LogContextExitor.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/Pkcs7_Data.h"
#include "pki/cms/Pkcs7_EncryptedData.h"
#include "pki/cms/Pkcs7_EnvelopedData.h"
#include "pki/cms/Pkcs7_SignedData.h"

// In the order of Pkcs7::Type.
static constexpr struct {
    // The index of a row is cast to a Type and a Type indexes the rows, so a row out of place
    // would send a message to the wrong loader.
    const char* oid;
    const char* name;
    const char* failure;
} kTypes[] = {
    {"", "Nothing", ""},
    {CmsOid::kData, "Data", "Failed to load PKCS7_DATA"},
    {CmsOid::kSignedData, "SignedData", "Failed to load PKCS7_SIGNED_DATA"},
    {CmsOid::kEnvelopedData, "EnvelopedData", "Failed to load PKCS7_ENVELOPED_DATA"},
    {CmsOid::kSignedAndEnvelopedData, "SignedAndEnvelopedData", "Failed to load PKCS7_SE_DATA"},
    {CmsOid::kDigestedData, "DigestedData", "Failed to load PKCS7_DIGESTED_DATA"},
    {CmsOid::kEncryptedData, "EncryptedData", "Failed to load PKCS7_ENCRYPTED_DATA"},
};

void Pkcs7::clear() {
    m_type = kNothing;
    // Each pointer is null before its object is deleted, so the object can be cleared again or
    // reloaded.
    delete std::exchange(m_data, nullptr);
    delete std::exchange(m_encryptedData, nullptr);
    delete std::exchange(m_envelopedData, nullptr);
    delete std::exchange(m_signedData, nullptr);
}

// ---- Loading ----

Pkcs7::Type Pkcs7::readContentInfo(const BerSlice& contentInfo, BerSlice& content, LogBase& log) {
    StringBuffer oid;
    const BerSlice first = contentInfo.first();
    if (!contentInfo.is(BerSlice::kSequence)) {
        log.LogError("Expected PKCS7 to begin with a sequence tag..");
        return kNothing;
    }
    if (!first.getOid(oid)) {
        log.LogError("Expected oid tag for 1st child in PKCS7");
        return kNothing;
    }
    // The content is explicitly tagged, so this steps into [0] to reach the element inside.
    content = first.next().as(BerSlice::constructedTag(0)).first();
    // Also recognizes types that loadContent refuses, which gives them a failure message of their
    // own instead of an unexpected identifier.
    for (int type = kData; type <= kEncryptedData; ++type) {
        if (oid.equals(kTypes[type].oid)) return static_cast<Type>(type);
    }
    log.LogDataSb("UnexpectedOid", oid);
    log.LogError("Messages of this kind, such as compressed ones and those encrypted with AES-GCM, aren't supported.");
    return kNothing;
}

bool Pkcs7::loadPkcs7Der(const DataBuffer& der, const char* password, int defaultType, bool& isGost,
                         SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "loadPkcs7Der");
    clear();
    isGost = false;
    const BerSlice root(der);
    if (!root) return failWith(log, "Failed to decode DER.");

    BerSlice content = root;
    uint32_t version;
    // A ContentInfo begins with an object identifier. A sequence that begins with the INTEGER 0,
    // as in 30 … 02 01 00, is taken for a content without that wrapper, and the whole root is then
    // the content.
    const bool isBare = root.as(BerSlice::kSequence).first().getUint32(version) && version == 0;
    // The message doesn't name its type in that case, so the caller's default decides; a default
    // outside the range from SignedData to EncryptedData counts as Data.
    const Type assumed = defaultType >= kSignedData && defaultType <= kEncryptedData ? Type(defaultType) : kData;
    const Type type = isBare ? assumed : readContentInfo(root, content, log);
    if (type == kNothing) return false;
    if (loadContent(type, content, password, isGost, repository, log)) {
        // Recorded only now, so that a failed load leaves kNothing; the clear below then deletes
        // the partly loaded object.
        m_type = type;
        return true;
    }
    clear();
    return failWith(log, kTypes[type].failure);
}

bool Pkcs7::loadContent(Type type, const BerSlice& content, const char* password, bool& isGost, SystemCerts* repository,
                        LogBase& log) {
    // Each case stores its new object in the member before loading it, which leaves the cleanup
    // after a failure to the caller's clear.
    switch (type) {
        case kData:
            m_data = new (std::nothrow) Pkcs7_Data;
            return m_data && m_data->load(content, log);
        case kSignedData:
            m_signedData = new (std::nothrow) Pkcs7_SignedData(Pkcs7_SignedData::kReportPath);
            return m_signedData && m_signedData->load(content, isGost, repository, log);
        case kEnvelopedData:
            // The sink is handed over at construction, so it has to be set before the message is
            // loaded.
            m_envelopedData = new (std::nothrow) Pkcs7_EnvelopedData(m_sink, m_sinkParams);
            return m_envelopedData && m_envelopedData->load(content, m_borrowsEnvelopes, log);
        case kEncryptedData: {
            // Only this type is decrypted while loading, so the password serves no other.
            Pkcs7_EncryptedData::Password opener(password);
            m_encryptedData = new (std::nothrow) Pkcs7_EncryptedData;
            return m_encryptedData && m_encryptedData->load(content, opener, log);
        }
        // SignedAndEnvelopedData and DigestedData end here.
        default:
            return false;
    }
}

bool Pkcs7::loadToken(const BerSlice& token, const char* reportPath, SystemCerts& repository, LogBase& log) {
    clear();
    BerSlice content;
    const Type type = readContentInfo(token, content, log);
    // For kNothing readContentInfo has already logged the reason, so that case passes on to the
    // general failure at the end, with m_signedData still null from the clear.
    if (type != kNothing && type != kSignedData) return failWith(log, "The timestamp token is not a CMS SignedData.");
    // The loader requires this output, but nothing here reads it.
    bool isGost = false;
    if (type == kSignedData) m_signedData = new (std::nothrow) Pkcs7_SignedData(reportPath);
    if (m_signedData && m_signedData->load(content, isGost, &repository, log)) {
        m_type = type;
        return true;
    }
    clear();
    return failWith(log, "Failed to create PKCS7 from DER.");
}

void Pkcs7::log_pkcs7_type(LogBase& log) const { log.LogData("pkcs7_type", kTypes[m_type].name); }

// Serves the two types whose content is available after loading. For the others the output stays
// empty and an error is logged: signed content comes from verifyOpaqueSignature, enveloped content
// from the methods that open envelopes.
void Pkcs7::getData(DataBuffer& out, LogBase& log) const {
    out.clear();
    if (m_data) out.append(m_data->m_content);
    if (m_encryptedData) out.append(m_encryptedData->m_content);
    if (m_envelopedData) log.LogError("Pkcs7_EnvelopedData getData.");
    if (m_signedData) log.LogError("Pkcs7_SignedData getData.");
}

// ---- Verifying ----

bool Pkcs7::isSignedOrLog(const char* failure, LogBase& log) const {
    if (m_signedData) return true;
    failWith(log, failure, "This PKCS #7 message isn't signed, but perhaps encrypted.");
    log.LogDataLong("m_type", m_type);
    return false;
}

uint64_t Pkcs7::getKeyWork() const { return m_signedData ? m_signedData->m_keyWork : 0; }

// Does nothing without a signed message. Loading makes a new Pkcs7_SignedData, so a value set
// earlier is lost and has to be set again after it.
void Pkcs7::setKeyWork(uint64_t work) {
    if (m_signedData) m_signedData->m_keyWork = work;
}

// Verifies the content where it lies, for callers that need no copy of it.
bool Pkcs7::verifyOwnContent(_clsCades& options, SystemCerts& repository, LogBase& log) {
    return isSignedOrLog("Cannot verify opaque signature -- not a PKCS7 SignedData object.", log) &&
           m_signedData->verifyCmsSignedData(options, repository, log);
}

bool Pkcs7::verifyOpaqueSignature(DataBuffer& content, _clsCades& options, SystemCerts& repository, LogBase& log) {
    content.clear();
    // Copied before the verification, so the output is filled even when the signature turns out
    // bad; the caller has to go by the result. For a message that isn't signed the copy is
    // skipped, and verifyOwnContent reports the failure.
    if (m_signedData && !content.append(m_signedData->content())) return failWith(log, "Out of memory.");
    return verifyOwnContent(options, repository, log);
}

bool Pkcs7::unOpaqueSign(_clsCades& options, SystemCerts& repository, DataBuffer& content, LogBase& log) {
    LogContextExitor context(log, "unOpaqueSign");
    return verifyOpaqueSignature(content, options, repository, log);
}

// The signed bytes come from the source here, not from the message, so it is for signatures that
// travel apart from their content.
bool Pkcs7::verifyDetachedSignature(_zvDataSource& data, _clsCades& options, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "verifyDetachedSignature");
    return isSignedOrLog("Cannot verify detached signature -- not a PKCS7 SignedData object.", log) &&
           m_signedData->verifyCmsSignature(data, options, repository, log);
}

bool Pkcs7::takeOriginalData(DataBuffer& out) {
    out.clear();
    if (m_signedData) m_signedData->takeOriginalData(out);
    // True for any signed message; whether there was content to take shows in the output.
    return m_signedData;
}

int Pkcs7::numSignerCerts() const { return m_signedData ? m_signedData->numSignerCerts() : 0; }

ZelvaneX509* Pkcs7::getSignerCert_DoNotDelete(int index) const {
    return m_signedData ? m_signedData->getSignerCert_DoNotDelete(index) : nullptr;
}

bool Pkcs7::getSignerTime(int index, StringBuffer& out) const {
    out.clear();
    return m_signedData && m_signedData->getSignerTime(index, out);
}

const Pkcs7* Pkcs7::getTimestampCms() const { return m_signedData ? m_signedData->timestampCms() : nullptr; }

bool Pkcs7::getSignerSignature(int index, DataBuffer& out) const {
    out.clear();
    // Without a signed message or a signer the result is false, with the output already emptied.
    const SignerInfo* signer = m_signedData ? m_signedData->signerAt(index) : nullptr;
    return signer && out.append(signer->m_signature);
}

// ---- Opening envelopes ----

bool Pkcs7::unEnvelopeEncrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& recipientCertDer,
                                bool& keyOnToken, LogBase& log) {
    LogContextExitor context(log, "unEnvelopeEncrypted");
    // Both outputs are reset before the type is tested, so an early failure leaves no old
    // plaintext or flag behind.
    out.clear();
    keyOnToken = false;
    if (!m_envelopedData) return failWith(log, "Not enveloped (encrypted) data.");
    return m_envelopedData->unEnvelope_encrypted(repository, out, recipientCertDer, keyOnToken, log);
}

bool Pkcs7::unEnvelope1(CertMgr& vault, DataBuffer& out, DataBuffer& recipientCertDer, LogBase& log) {
    out.clear();
    if (!m_envelopedData) return failWith(log, "Cannot unenvelope (1) -- not a PKCS7 EnvelopedData object.");
    return m_envelopedData->unEnvelope1(vault, out, recipientCertDer, log);
}

// The caller supplies the private key here, with the serial number and issuer that go with it,
// where unEnvelope1 is given a CertMgr.
bool Pkcs7::unEnvelope2(const StringBuffer& serialHex, const StringBuffer& issuerCN, const DataBuffer& privateKeyDer,
                        DataBuffer& out, LogBase& log) {
    out.clear();
    if (!m_envelopedData) return failWith(log, "Cannot unenvelope (2) -- not a PKCS7 EnvelopedData object.");
    return m_envelopedData->unEnvelope2(serialHex, issuerCN, privateKeyDer, out, log);
}

bool Pkcs7::decryptNonExportable(SystemCerts& repository, DataBuffer& out, CertificateHolder** cert, LogBase& log) {
    LogContextExitor context(log, "decryptNonExportable");
    out.clear();
    // The certificate is optional. It is nulled before the first return, so the caller can test it
    // after a failure too.
    if (cert) *cert = nullptr;
    if (!m_envelopedData) return failWith(log, "Not enveloped (encrypted) data.");
    return m_envelopedData->decrypt_nonExportable(repository, out, cert, log);
}
