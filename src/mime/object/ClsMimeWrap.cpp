// Signing and encrypting. What is protected is the entity's bytes as they are written, bare line ends included.
#include <memory>

#include "core/streams/_zvMemoryDataSource.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "mime/object/ClsMimeCall.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/CertificateHolder.h"

namespace {

struct Holders : ExtPtrArray {
    Holders() { m_ownsObjects = true; }
};

// The entity becomes a CMS message, which it takes over, and keeps its outer fields.
void becomeCms(MimeMessage2& entity, const MimeMessage2::TypeSettings& type, DataBuffer& der, LogBase& log) {
    entity.setContentDisposition("attachment", type.name, log);
    entity.setContentEncoding("base64", log);
    entity.setContentType(type, log);
    entity.takeMimeBody(der);
    entity.removeSubparts();
    entity.noteChange();
}

const char* pkcs7MimeType(bool withX) { return withX ? "application/x-pkcs7-mime" : "application/pkcs7-mime"; }

bool generateBoundary(StringBuffer& out) {
    StringBuffer uuid;
    if (!ZelvaneUuid::appendUuid(uuid)) return false;
    const struct {
        const char* before;
        unsigned int start, length;
    } pieces[] = {{"----=_NextPart_", 0, 3}, {"_", 3, 4}, {"_", 9, 4}, {"", 14, 4}, {".", 24, 8}};
    for (const auto& piece : pieces) out.append(piece.before) && out.appendN(uuid.pCharAt(piece.start), piece.length);
    return true;
}

}  // namespace

void ClsMime::forgetUnwrapResults() {
    if (m_unwrapResultsHeld) m_unwrapInfo.clearLists();
    m_unwrapResultsHeld = false;
}

// ---- Encrypting ----

bool ClsMime::encryptFor(const ExtPtrArray& recipients) {
    Holders copies;  // the object's own list goes when its entity turns out to be gone
    if (!CertificateHolder::copyCertHolders(recipients, copies)) return false;
    Entity entity(*this);
    DataBuffer content, envelope;
    if (!entity || !entity->getMimeTextDb(content, false, m_log)) return false;

    Pkcs7::Enveloping how;
    how.cipher = m_pkcs7CryptAlg;
    how.keyBits = m_pkcs7KeyLength;
    how.useV15 = !m_oaepPadding;
    how.oaepHash = m_oaepHash;
    how.oaepMgfHash = m_oaepMgfHash;
    const unsigned int size = content.getSize();
    _zvMemoryDataSource source;
    source.takeDataBuffer(content);
    if (!Pkcs7::createPkcs7Enveloped(source, size, true, how, copies, envelope, m_log)) return false;

    becomeCms(entity.reshaped(), {pkcs7MimeType(m_useXPkcs7), "smime.p7m", "", "", nullptr, "enveloped-data"}, envelope,
              m_log);
    forgetUnwrapResults();
    return m_unwrapInfo.m_recipientCerts.transferPtrs(copies);
}

bool ClsMime::Encrypt(ClsCert& cert) {
    MethodCall call(*this, "Encrypt");
    Holders recipients;
    return call.ends(takeCert(cert, nullptr, recipients) && encryptFor(recipients));
}

bool ClsMime::EncryptN() {
    MethodCall call(*this, "EncryptN");
    if (m_encryptCerts.getSize()) return call.ends(encryptFor(m_encryptCerts));
    m_log.LogError("Must first add certificates by calling AddEncryptCert one or more times.");
    return call.ends(false);
}

// ---- Signing ----

bool ClsMime::createSignature(const DataBuffer& content, bool detached, const ExtPtrArray& signers, DataBuffer& out) {
    Pkcs7::Signing how;
    how.hashAlg = m_signingHashAlg;
    how.signingAlg = m_signingAlg;
    how.detached = detached;
    XString hashName;
    getHashName(how.hashAlg, hashName);
    m_log.LogDataX("digestAlgorithm", hashName);
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(content.getData2()), content.getSize());
    SystemCerts* repository = getSystemCertsPtr();
    if (repository && Pkcs7::createPkcs7Signature(source, DataBuffer(), how, *this, signers, *repository, out, m_log)) {
        return true;
    }
    if (detached) m_log.LogError("createPkcs7Signature failed.");
    return failWith(m_log, detached ? "Failed to create detached signature" : "Failed to create opaque signature.");
}

bool ClsMime::recordSigner(const ExtPtrArray& signers) {
    forgetUnwrapResults();
    return CertificateHolder::copyCertHolders(signers, m_unwrapInfo.m_signerCerts) &&
           m_unwrapInfo.m_signingTimes.appendString("");
}

bool ClsMime::signOpaque(const char* method, ClsCert& cert, ClsPrivateKey* key) {
    MethodCall call(*this, method);
    Holders signers;
    if (!takeCert(cert, key, signers)) return call.ends(false);
    Entity entity(*this);
    DataBuffer content, signature;
    if (!entity || !entity->getMimeTextDb(content, false, m_log) ||
        !createSignature(content, false, signers, signature)) {
        return call.ends(false);
    }
    becomeCms(entity.reshaped(), {pkcs7MimeType(m_useXPkcs7), "smime.p7m", nullptr, nullptr, nullptr, "signed-data"},
              signature, m_log);
    return call.ends(recordSigner(signers));
}

bool ClsMime::ConvertToSigned(ClsCert& cert) { return signOpaque("ConvertToSigned", cert, nullptr); }

bool ClsMime::ConvertToSignedPk(ClsCert& cert, ClsPrivateKey& key) {
    return signOpaque("ConvertToSignedPk", cert, &key);
}

// All is built aside, so that a failure leaves the entity as it was.
bool ClsMime::wrapInDetachedSignature(const ExtPtrArray& signers, bool transferHeaders) {
    Entity entity(*this);
    std::unique_ptr<MimeMessage2> content(entity ? entity->cloneMimeMessage() : nullptr);
    std::unique_ptr<MimeMessage2> whole(MimeMessage2::createNewObject()), signature(MimeMessage2::createNewObject());
    StringBuffer boundary;
    if (!content || !whole || !signature || !generateBoundary(boundary)) return false;

    const char* protocol = m_useXPkcs7 ? "application/x-pkcs7-signature" : "application/pkcs7-signature";
    // Without the hyphen of the standard's "sha-256": partners of AS2 have been set up for this form.
    XString micalg;
    get_SigningHashAlg(micalg);
    whole->setContentType({"multipart/signed", nullptr, protocol, micalg.getUtf8(), boundary.getString()}, m_log);
    if (transferHeaders && !content->moveOuterFieldsTo(whole->m_header)) return false;
    whole->refreshCaches(m_log);

    DataBuffer signedBytes, cms;
    if (!content->getMimeTextDb(signedBytes, false, m_log) || !createSignature(signedBytes, true, signers, cms))
        return false;
    content->setSource(EntitySource::create(signedBytes));
    signature->takeMimeBody(cms);
    signature->setContentEncoding("base64", m_log);
    signature->setContentType({protocol, "smime.p7s"}, m_log);
    signature->setContentDisposition("attachment", "smime.p7s", m_log);
    if (!whole->addPart(content.release()) || !whole->addPart(signature.release()) || !initNew()) return false;

    if (transferHeaders) entity->removeHeaderFieldsAfterSig();
    m_part->takeMimeMessage(*whole);
    return true;
}

bool ClsMime::signDetached(const char* method, ClsCert& cert, ClsPrivateKey* key, bool transferHeaders) {
    MethodCall call(*this, method);
    m_log.LogDataLong("transferHeaders", transferHeaders);
    Holders signers;
    return call.ends(takeCert(cert, key, signers) && wrapInDetachedSignature(signers, transferHeaders) &&
                     recordSigner(signers));
}

bool ClsMime::AddDetachedSignature(ClsCert& cert) { return signDetached("AddDetachedSignature", cert, nullptr, false); }

bool ClsMime::AddDetachedSignature2(ClsCert& cert, bool transferHeaders) {
    return signDetached("AddDetachedSignature2", cert, nullptr, transferHeaders);
}

bool ClsMime::AddDetachedSignaturePk(ClsCert& cert, ClsPrivateKey& key) {
    return signDetached("AddDetachedSignaturePk", cert, &key, false);
}

bool ClsMime::AddDetachedSignaturePk2(ClsCert& cert, ClsPrivateKey& key, bool transferHeaders) {
    return signDetached("AddDetachedSignaturePk2", cert, &key, transferHeaders);
}
