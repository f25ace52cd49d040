// Signed and encrypted forms of a message.
#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "mail/email/tree/EmailTree.h"
#include "pki/cms/Pkcs7.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

namespace {

// The part that is signed or encrypted carries the fields that describe the content; the outer
// message gets its header through copyHeader.
constexpr Email2::Assembly kContentOnly{Email2::kPrivatePrefix, true};

// Owns its holders from construction on, so that an early return in the functions below frees
// them.
struct Holders : ExtPtrArray {
    Holders() { m_ownsObjects = true; }
};

}  // namespace

// This one's header over a CMS message, which is taken over.
Email2* Email2::createCmsCarrier(DataBuffer& der, const char* partName, const TypeSettings& type) const {
    OwnedEmail carrier(createNewObject0(m_common));
    if (!carrier || !carrier->copyHeader(*this)) return nullptr;
    // Comes after copyHeader, so that these settings replace what was copied. The body takes the
    // raw DER; base64 is applied when the carrier is written.
    carrier->setContentDispositionUtf8("attachment", partName);
    carrier->setContentEncodingNonRecursive("base64");
    carrier->setContentTypeUtf8("application/pkcs7-mime", type);
    carrier->m_body.takeData(der);
    return carrier.release();
}

// ---- Signing ----

static const char* micalgOf(const Email2& email) { return *email.getMicalg() ? email.getMicalg() : "sha1"; }

// Puts the DER of the signature over the content into out. A certificate set on the common record
// has precedence; otherwise one is searched by the From address and kept there, so that a later
// signing needs no search.
bool Email2::sign(const StringBuffer& content, bool detached, const Signing& how, _clsCades& cades, SystemCerts& certs,
                  DataBuffer& out, LogBase& log) {
    const char* const sender = m_from.m_address.getString();
    log.LogInfo(m_common.getSigningCert() ? "Using pre-specified certificate."
                                          : "Searching for certificate based on email address..");
    if (!m_common.getSigningCert()) m_common.setSigningCert(certs.findByEmailAddr(sender, log));
    if (!m_common.getSigningCert()) {
        log.LogError(detached ? "Failed to find certificate for detached digital signature"
                              : "Failed to find certificate for digital signature");
        log.LogData("email_address", sender);
        return false;
    }
    log.LogData("micalg", micalgOf(*this));
    Holders signers;
    _zvMemoryDataSource source;
    source.initializeMemSource(content.getString(), content.getSize());
    // The digest comes from the same micalgOf that the callers put into the Content-Type, so label
    // and signature agree; with no micalg set, both use sha1.
    const Pkcs7::Signing signing{CryptDefs::hashAlg_strToInt(micalgOf(*this)), detached, how.signingAlg,
                                 how.embedCertChain, how.includeRootCert};
    return (CertificateHolder::appendNewCertHolder(m_common.getSigningCert(), signers, log) &&
            Pkcs7::createPkcs7Signature(source, DataBuffer(), signing, cades, signers, certs, out, log)) ||
           failWith(log, "Failed to create digitally signed email.");
}

// The content goes inside the CMS object, as detached is false, and that object becomes the whole
// body of the carrier. Null when assembling, signing or building the carrier fails.
Email2* Email2::createSignedData(const Signing& how, _clsCades& cades, SystemCerts& certs, LogBase& log) {
    LogContextExitor context(log, "createSignedData");
    StringBuffer content;
    DataBuffer der;
    if (!assembleMimeBody2(content, kContentOnly, log) || !sign(content, false, how, cades, certs, der, log))
        return nullptr;
    return createCmsCarrier(der, how.partName, {"smime.p7m", nullptr, micalgOf(*this), "signed-data"});
}

// The outer message gets two parts: the content as it was signed, then the detached signature.
// Until they are released, the three nodes belong to their owners here, so an early return frees
// them.
Email2* Email2::createMultipartSigned(const Signing& how, _clsCades& cades, SystemCerts& certs, LogBase& log) {
    constexpr char kProtocol[] = "application/pkcs7-signature";
    LogContextExitor context(log, "createMultipartSigned");
    log.LogData("fromEmailAddress", m_from.m_address.getString());
    OwnedEmail whole(createNewObject0(m_common)), content(createNewObject0(m_common)),
        signature(createNewObject0(m_common));
    StringBuffer text;
    if (!whole || !content || !signature || !assembleMimeBody2(text, kContentOnly, log)) return nullptr;
    // An attached message may have bare line ends. A server would mend them, and break the signature.
    if (!mimetext::contains(mimetext::textOf(text), '\0') && text.countLoneLineEnds()) text.toCRLF();
    // Signs after the line ends are settled, since the digest covers the very bytes that go out.
    // The DER lands directly in the body of the signature part.
    if (!sign(text, true, how, cades, certs, signature->m_body, log) || !whole->copyHeader(*this)) return nullptr;

    // These were copied from this message and described its former body; the outer node is a
    // multipart now.
    for (const char* name : {"Content-Transfer-Encoding", "Content-Disposition"}) whole->removeHeaderField(name);
    whole->setContentTypeUtf8("multipart/signed", {nullptr, kProtocol, micalgOf(*this)});
    if (getNumAttachments(log)) whole->setHeaderField("X-MS-Has-Attach", "yes");
    content->m_contentType.copyFrom(m_contentType);
    DataBuffer signedBytes;
    signedBytes.takeString(text);
    // writeParts copies the first part of a multipart/signed from these bytes while it is as it
    // came. Assembled anew, it might differ from what was signed.
    content->m_source = EntitySource::create(signedBytes);
    signature->setContentEncodingNonRecursive("base64");
    signature->setContentTypeUtf8(kProtocol, {"smime.p7s"});
    signature->setContentDispositionUtf8("attachment", how.partName);
    // The order matters: part 0 is the one that is written as signed. If the first append fails,
    // the second release doesn't happen and the signature is freed by its owner.
    return whole->appendSubPart(content.release()) && whole->appendSubPart(signature.release()) ? whole.release()
                                                                                                : nullptr;
}

// ---- Encrypting ----

// Anybody can send a certificate that claims an address, and it is kept: such a one needs a root that we trust.
static bool isTrusted(Certificate& cert, SystemCerts& certs, LogBase& log) {
    if (certs.isOwnRoot(*cert.getX509Ptr(), log)) return true;
    Holders chain;
    bool reachedRoot = false;
    // Reaching a root isn't enough. The last certificate of the chain is taken as the root, index
    // 2 in a chain of three, and it must be one of our own.
    if (!certs.buildCertChain(cert, true, false, chain, reachedRoot, log) || !reachedRoot) return false;
    const Certificate* root = CertificateHolder::getNthCert(chain, chain.getSize() - 1, log);
    return root && certs.isOwnRoot(*root->getX509Ptr(), log);
}

// Goes on after a miss, so that the log names every recipient without a usable certificate; one
// miss is enough for false. Bcc recipients count too, or they couldn't read the message.
bool Email2::findRecipientCerts(SystemCerts& certs, ExtPtrArray& holders, LogBase& log) const {
    // The rows follow the order of the kinds: the index is kind - kTo, so kCc takes row 1 with
    // ccAddr.
    static constexpr const char* kLabels[][2] = {
        {"toAddr", "to_certDN"}, {"ccAddr", "cc_certDN"}, {"bccAddr", "bcc_certDN"}};
    log.LogInfo("Searching for encryption certificates based on recipient email addresses.");
    StringBuffer lacking;
    for (RecipientKind kind : {kTo, kCc, kBcc}) {
        for (int i = 0; i < getNumRecipients(kind); i++) {
            const char* address = recipient(kind, i)->m_address.getString();
            log.LogData(kLabels[kind - kTo][0], address);
            Certificate* cert = certs.findByEmailAddr(address, log);
            if (!cert || !isTrusted(*cert, certs, log) || !CertificateHolder::appendNewCertHolder(cert, holders, log)) {
                log.LogData("NoCertificateFound", address);
                lacking.append2(lacking.getSize() ? ", " : "", address);
                continue;
            }
            XString subject;
            cert->getSubjectDN(subject, log);
            log.LogDataX(kLabels[kind - kTo][1], subject);
        }
    }
    if (lacking.getSize()) {
        lacking.prepend("No trusted certificate is known for these recipients: ");
        log.LogDataSb("cause", lacking);
        return failWith(log, "Failed to find one or more certificates for encryption");
    }
    // Without recipients nothing is lacking, yet nobody could decrypt the result.
    return holders.getSize() || failWith(log, "No recipients for encryption.");
}

// Certificates given by the application replace the search, and with it the check by isTrusted.
// Without them, one recipient lacking a certificate makes the result null.
Email2* Email2::createPkcs7Mime(const Encrypting& how, const char* partName, SystemCerts& certs, LogBase& log) {
    LogContextExitor context(log, "createPkcs7Mime");
    const bool areGiven = m_common.m_encryptCerts.getSize() != 0;
    if (areGiven) log.LogInfo("Using explicit certificates for encryption.");
    Holders found;
    StringBuffer content;
    if (!(areGiven || findRecipientCerts(certs, found, log)) || !assembleMimeBody2(content, kContentOnly, log))
        return nullptr;

    // Read before takeStringBuffer takes the content away.
    const unsigned int size = content.getSize();
    _zvMemoryDataSource source;
    source.takeStringBuffer(content);
    DataBuffer der;
    const Pkcs7::Enveloping enveloping{how.cryptAlgorithm, how.keyLength, !how.oaep, how.oaepHash, how.oaepMgfHash};
    if (Pkcs7::createPkcs7Enveloped(source, size, true, enveloping, areGiven ? m_common.m_encryptCerts : found, der,
                                    log))
        return createCmsCarrier(der, partName, {"smime.p7m", nullptr, nullptr, "enveloped-data"});
    log.LogError("Failed to encrypt message");
    return nullptr;
}
