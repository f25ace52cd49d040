// Removing the layers of S/MIME. Every way through a signed layer that hasn't seen its signature verify says so.
#include <memory>

#include "core/log/LogBase.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/strings/XString.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/entity/UnwrapInfo.h"
#include "mime/header/MimeText.h"
#include "pki/cms/Pkcs7.h"
#include "pki/system/SystemMessages.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

using namespace mimetext;

// A level is the distance of an entity from the one on which the call began.
class MimeMessage2::Unwrapper {
  public:
    Unwrapper(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, LogBase& log)
        : m_info(info), m_cades(cades), m_certs(certs), m_log(log) {}

    // Only Opened makes unwrapInner2 look at the same entity again. The other three end its loop,
    // so a layer that stays closed isn't tried over and over.
    enum class Outcome {
        Opened,     // the entity is now what the layer held
        Left,       // it wasn't to be opened
        Failed,     // one of the two flags says so
        NotSigned,  // it claimed to be, and is an envelope
    };

    // False only when this entity itself goes past a limit. A bad signature, a failed decryption
    // or a child that gave up leaves the result true and shows only in the flags of m_info.
    bool unwrapInner2(MimeMessage2& entity, int level);
    void unwrapMultipartSigned(MimeMessage2& entity, int level);
    Outcome unwrapClaimedSignature(MimeMessage2& entity, int level);
    Outcome unwrapMime(MimeMessage2& entity, bool& wasSigned, int level);

  private:
    bool giveUp();
    Outcome notVerified(const char* why);
    bool load(const MimeMessage2& entity, Pkcs7::Type expected, Pkcs7& cms);
    template <typename Verify>
    bool verifyBySystem(Verify verify);
    bool verifyDetached(const MimeMessage2& signature, const MimeMessage2& content);
    Outcome unwrapSignedData(MimeMessage2& entity, int level);
    bool verifyOpaque(Pkcs7& cms, DataBuffer& content);
    bool decrypt(Pkcs7& cms, const DataBuffer& der, DataBuffer& content);
    void takeResults(const Pkcs7& cms);
    bool replaceWithUnwrapped(MimeMessage2& entity, DataBuffer& content, bool mayBeDocument, int level);
    bool wrapDocument(const MimeMessage2& outer, DataBuffer& content, MimeMessage2& inner);
    void replace(MimeMessage2& entity, MimeMessage2& inner);

    UnwrapInfo& m_info;
    _clsCades& m_cades;
    SystemCerts& m_certs;
    LogBase& m_log;
    // Set by each load(), even one that fails, so it has to be read before the next layer is
    // loaded.
    bool m_systemVerifies = false;  // what was loaded last
};

// What lies in the layers left closed is unknown, so neither flag may stay true.
bool MimeMessage2::Unwrapper::giveUp() {
    m_log.LogError("Too many S/MIME layers or nested parts.");
    m_info.m_allSigsValid = m_info.m_allDecrypted = false;
    return false;
}

MimeMessage2::Unwrapper::Outcome MimeMessage2::Unwrapper::notVerified(const char* why) {
    m_log.LogError(why);
    m_info.m_allSigsValid = false;
    return Outcome::Failed;
}

// ---- CMS ----

bool MimeMessage2::Unwrapper::load(const MimeMessage2& entity, Pkcs7::Type expected, Pkcs7& cms) {
    // The expected type doesn't settle what is found: unwrapSignedData and unwrapMime look at
    // getType() afterwards. The system is asked even after a failed load, since it may verify what
    // cms couldn't read. A false result is therefore final only if m_systemVerifies is false too.
    bool isGost = false;
    const bool loaded = cms.loadPkcs7Der(entity.m_body, nullptr, expected, isGost, &m_certs, m_log);
    m_systemVerifies = SystemMessages::takesVerifying(isGost, m_log);
    return loaded;
}

// verify(signers) appends to the list. Those signers claim no time.
template <typename Verify>
bool MimeMessage2::Unwrapper::verifyBySystem(Verify verify) {
    const bool verified = verify(m_info.m_signerCerts);
    // Entry i of m_signingTimes belongs to entry i of m_signerCerts. With one signer and one time
    // already there and two signers added by the system, i runs over 1 and 2, and both lists end
    // at three. This is done for a failed verification too, as signers may have been added by
    // then.
    for (int i = m_info.m_signingTimes.getSize(); i < m_info.m_signerCerts.getSize(); i++)
        m_info.m_signingTimes.appendString("");
    return verified;
}

// Called whether or not the signature verified, so a certificate in the list doesn't prove a good
// signature; m_allSigsValid has to be asked for that.
void MimeMessage2::Unwrapper::takeResults(const Pkcs7& cms) {
    // The figure goes into each Pkcs7 through setKeyWork() before it verifies and comes back here,
    // so it carries on from one signature to the next.
    m_info.m_keyWork = cms.getKeyWork();
    for (int i = 0; i < cms.numSignerCerts(); i++) {
        CertificateHolder* holder = CertificateHolder::createFromZelvaneX509(cms.getSignerCert_DoNotDelete(i), m_log);
        // The list owns the holder only once the append has worked. A signer that can't be added
        // gets no time either, or the two lists would fall out of step.
        if (!holder || !m_info.m_signerCerts.appendPtr(holder)) {
            delete holder;
            continue;
        }
        StringBuffer time;
        cms.getSignerTime(i, time);
        m_info.m_signingTimes.appendString(time.getString());
    }
}

// False when no LF lacks its CR.
static bool endLinesAsMail(const DataBuffer& text, DataBuffer& out) {
    if (!out.append(text)) return false;
    // CR LF is first cut to LF, so that the second step doesn't double a CR. For "a\r\nb\nc" the
    // counts are 1 and 2, so a lone LF was there. For "a\r\nb\r\n" they are 2 and 2: the text is
    // as before, and verifying it again would be pointless.
    const int numWithCr = out.replaceAllOccurances("\r\n", 2, "\n", 1);
    return out.replaceAllOccurances("\n", 1, "\r\n", 2) > numWithCr;
}

// Works on the bytes in content.m_source, not on the decoded body, because a signature covers the
// part as it was sent. The caller must have made sure that they are there.
bool MimeMessage2::Unwrapper::verifyDetached(const MimeMessage2& signature, const MimeMessage2& content) {
    Pkcs7 cms;
    if (!load(signature, Pkcs7::kSignedData, cms) && !m_systemVerifies) {
        return failWith(m_log, "Failed to create PKCS7 from DER.");
    }
    const DataBuffer& signedBytes = content.m_source->bytes();
    _zvMemoryDataSource source;
    source.initializeMemSource(textOf(signedBytes).data(), signedBytes.getSize());
    if (m_systemVerifies) {
        return verifyBySystem([&](ExtPtrArray& signers) {
            return SystemMessages::verifyDetached(signature.m_body, source, signers, m_log);
        });
    }
    cms.setKeyWork(m_info.m_keyWork);
    bool verified = cms.verifyDetachedSignature(source, m_cades, m_certs, m_log);
    DataBuffer asMail;
    // In a part declared binary an LF is data and not the end of a line, so only other encodings
    // get the second try. The entity keeps its own line ends; just the copy is changed.
    if (!verified && !content.m_encoding.equalsIgnoreCase("binary") && endLinesAsMail(signedBytes, asMail)) {
        // Some sign text as mail has it, and send it as their file has it.
        m_log.LogInfo("Verifying once more, with CR LF at the end of each line...");
        source.initializeMemSource(textOf(asMail).data(), asMail.getSize());
        verified = cms.verifyDetachedSignature(source, m_cades, m_certs, m_log);
    }
    // Once, after the last try, so that a second verification doesn't list the signers twice.
    takeResults(cms);
    return verified;
}

bool MimeMessage2::Unwrapper::verifyOpaque(Pkcs7& cms, DataBuffer& content) {
    cms.setKeyWork(m_info.m_keyWork);
    const bool verified = cms.verifyOwnContent(m_cades, m_certs, m_log);
    takeResults(cms);
    // The order matters: the content is taken even when the signature is bad, since
    // unwrapSignedData still shows it. With the operands swapped, content would stay empty.
    return cms.takeOriginalData(content) && verified;
}

bool MimeMessage2::Unwrapper::decrypt(Pkcs7& cms, const DataBuffer& der, DataBuffer& content) {
    DataBuffer recipient;
    bool keyOnToken = false;
    // The system is tried only when the failure came with keyOnToken set; any other failure is
    // final.
    if (!cms.unEnvelopeEncrypted(m_certs, content, recipient, keyOnToken, m_log))
        return keyOnToken &&
               SystemMessages::decrypt(cms, der, m_certs, nullptr, content, m_info.m_recipientCerts, m_log);
    CertificateHolder* holder = CertificateHolder::createFromDer(recipient.getData2(), recipient.getSize());
    const Certificate* cert = holder ? holder->getCertPtr(m_log) : nullptr;
    // The content is decrypted by now. The recipient's certificate is just a record, so failing to
    // keep it doesn't make the decryption fail.
    if (!cert || !m_info.m_recipientCerts.appendPtr(holder)) {
        delete holder;
        return true;
    }
    XString issuer, subject;
    cert->getIssuerDN(issuer, m_log);
    cert->getSubjectDN(subject, m_log);
    m_log.LogDataX("cert_issuer", issuer);
    m_log.LogDataX("cert_subject", subject);
    return true;
}

// ---- The content takes the layer's place ----

void MimeMessage2::Unwrapper::replace(MimeMessage2& entity, MimeMessage2& inner) {
    // The old parts go first, then the inner ones move in. The three content fields describe the
    // old layer and must be gone before the inner header is added, while other fields of the outer
    // header, such as Subject, aren't removed here. Afterwards inner is an emptied shell that its
    // owner may drop.
    entity.removeSubparts();
    entity.takePartsFrom(inner.m_parts);
    entity.takeMimeBody(inner.m_body);
    for (const char* name : {"content-disposition", "content-type", "content-transfer-encoding"}) {
        entity.m_header.removeMimeField(name, true);
    }
    entity.m_header.addFrom(inner.m_header, m_log);
    // The type isn't parsed again: a body that is kept as bytes would get its charset back.
    entity.copyTypedFieldsFrom(inner);
    // Content-ID wasn't removed above, but the inner header may have brought one, so its cached
    // value is read anew too.
    for (const char* name : {"content-disposition", "content-id", "content-transfer-encoding"}) {
        entity.refreshCache(name, m_log);
    }
}

static const char* nameOfLayer(const MimeMessage2& layer) {
    const StringBuffer& name = layer.m_contentType.m_name;
    return name.getSize() ? name.getString() : layer.getMimeFilename();
}

// "report.pdf.p7m" holds a file, not MIME. False when the name doesn't say so.
bool MimeMessage2::Unwrapper::wrapDocument(const MimeMessage2& outer, DataBuffer& content, MimeMessage2& inner) {
    // "smime.p7m" becomes "smime", which has no ending to tell a type from, so the content is left
    // to the MIME parser. Up to the return of false neither content nor inner is changed, and the
    // caller can still parse them.
    StringBuffer name(nameOfLayer(outer)), type;
    m_log.LogDataSb("name", name);
    if (name.endsWith(".p7m")) name.replaceAllOccurances(".p7m", "");
    getTypeFromFilename(name.getString(), type);
    if (type.getSize() == 0 || type.containsSubstringNoCase("mime")) return false;
    m_log.LogInfo("Unwrapped non-MIME document.");
    m_log.LogDataSb("contentType", type);
    inner.addHeaderFieldUtf8("Content-Type", type.getString(), m_log);
    inner.setContentEncoding("base64", m_log);
    inner.setContentDisposition("attachment", name.getString(), m_log);
    inner.m_body.takeData(content);
    return true;
}

bool MimeMessage2::Unwrapper::replaceWithUnwrapped(MimeMessage2& entity, DataBuffer& content, bool mayBeDocument,
                                                   int level) {
    // The new entity is built completely before replace() touches the old one, so content that
    // can't be parsed leaves the entity as it was.
    const std::unique_ptr<MimeMessage2> inner(createNewObject());
    if (!inner) return false;
    if (!(mayBeDocument && wrapDocument(entity, content, *inner)) && !inner->loadNested(content, level, m_log))
        return false;
    replace(entity, *inner);
    return true;
}

// ---- The three kinds of layer ----

void MimeMessage2::Unwrapper::unwrapMultipartSigned(MimeMessage2& entity, int level) {
    // Counted before any check, so a malformed signed layer counts as signed as well.
    m_info.m_numSigned++;
    m_info.m_anyLayer = true;
    if (entity.getNumParts() != 2) {
        notVerified("unwrap multipart/signed: number of parts is not equal to 2");
        return m_log.LogDataLong("num_parts", entity.getNumParts());
    }
    // The usual order is content, then signature: contentIndex is 0 and the signature is part 1.
    // If the signature comes first, contentIndex is 1; such content is still unwrapped below, but
    // the layer is reported as not verified.
    const int contentIndex = entity.getPart(0)->isSignaturePart() ? 1 : 0;
    const MimeMessage2& signature = *entity.getPart(1 - contentIndex);
    if (!signature.isSignaturePart()) {
        notVerified("unwrap multipart/signed: unexpected content type");
        m_log.LogData("content_type", signature.getContentType());
        return;
    }

    // Only a first part that was loaded or signed, and not changed since, has these bytes. A signature over none would
    // fit any content.
    const MimeMessage2& first = *entity.getPart(0);
    // verifyDetached() dereferences m_source, so the two tests before it have to stay in front.
    if (contentIndex != 0 || !first.isAsItCame() || !verifyDetached(signature, first)) {
        notVerified("Failed to verify detached digital signature");
    }
    // Also when the signature is bad: people read such a message, and the flag says what it is worth.
    const std::unique_ptr<MimeMessage2> content(entity.extractPart(contentIndex));
    content->m_source.reset();
    // The content is unwrapped to the bottom while it is still an entity of its own, hence level +
    // 1, and only then takes the place of the layer. If it gives up, the flags say so.
    unwrapInner2(*content, level + 1);
    replace(entity, *content);
    if (level == 0) m_info.m_rootSigned = true;
}

MimeMessage2::Unwrapper::Outcome MimeMessage2::Unwrapper::unwrapSignedData(MimeMessage2& entity, int level) {
    m_info.m_anyLayer = true;
    Pkcs7 cms;
    const bool loaded = load(entity, Pkcs7::kSignedData, cms);
    // Returns before m_numSigned is raised, so an envelope under a false label isn't counted as a
    // signature. unwrapClaimedSignature then hands the entity to unwrapMime, which loads it again.
    if (loaded && cms.getType() == Pkcs7::kEnvelopedData) {
        m_log.LogInfo("This is not actually signed-data.  Auto-recovering to try unenveloping...");
        return Outcome::NotSigned;
    }
    m_info.m_numSigned++;
    if (!loaded && !m_systemVerifies) return notVerified("Failed to create PKCS7 from DER..");
    if (loaded && cms.getType() != Pkcs7::kSignedData) return notVerified("Do not have PKCS7_SIGNED_DATA.");

    DataBuffer content;
    auto bySystem = [&](ExtPtrArray& signers) {
        return SystemMessages::verifyOpaque(entity.m_body, content, signers, m_log);
    };
    const bool verified = m_systemVerifies ? verifyBySystem(bySystem) : verifyOpaque(cms, content);
    const bool mayBeDocument = endsWith(nameOfLayer(entity), ".p7m");
    // Content under a bad signature takes the layer's place too, if there is any. The entity can
    // thus have changed although the outcome is Failed, and unwrapInner2 then goes no deeper into
    // it.
    const bool replaced = (verified || !content.empty()) && replaceWithUnwrapped(entity, content, mayBeDocument, level);
    if (replaced && level == 0) m_info.m_rootSigned = true;
    return verified && replaced ? Outcome::Opened : notVerified("Failed to verify signature (Unwrap Signed Data)");
}

MimeMessage2::Unwrapper::Outcome MimeMessage2::Unwrapper::unwrapClaimedSignature(MimeMessage2& entity, int level) {
    const Outcome outcome = unwrapSignedData(entity, level);
    bool wasSigned;
    return outcome == Outcome::NotSigned ? unwrapMime(entity, wasSigned, level) : outcome;
}

MimeMessage2::Unwrapper::Outcome MimeMessage2::Unwrapper::unwrapMime(MimeMessage2& entity, bool& wasSigned, int level) {
    wasSigned = false;
    m_info.m_anyLayer = true;
    if (equalsNoCase(textOf(entity.m_contentType.m_smimeType), "compressed-data")) {
        m_log.LogData("warning", "What S/MIME has compressed stays packed: that isn't supported.");
        return Outcome::Left;
    }
    Pkcs7 cms;
    const bool loaded = load(entity, Pkcs7::kEnvelopedData, cms);
    // What was loaded decides, not what the header claims: signed data labelled as an envelope is
    // verified here and counted as signed.
    const bool isSigned = loaded && cms.getType() == Pkcs7::kSignedData;
    if (!loaded || (!isSigned && cms.getType() != Pkcs7::kEnvelopedData)) {
        if (loaded) {
            m_log.LogError("The PKCS7 is neither signed nor enveloped.");
        } else if (equalsNoCase(textOf(entity.m_contentType.m_smimeType), "authEnveloped-data")) {
            m_log.LogError("Authenticated encryption, such as AES-GCM, isn't supported in S/MIME.");
        } else {
            m_log.LogError("Not PKCS7 DER");
        }
        m_info.m_allDecrypted = false;
        return Outcome::Failed;
    }
    // Asked only after loading, because the real kind isn't known earlier. A skipped layer leaves
    // wasSigned false and raises no count.
    if (isSigned ? m_info.m_skipSigned : m_info.m_skipEnveloped) return Outcome::Left;

    wasSigned = isSigned;
    (isSigned ? m_info.m_numSigned : m_info.m_numEncrypted)++;
    DataBuffer content;
    const bool opened = isSigned ? verifyOpaque(cms, content) : decrypt(cms, entity.m_body, content);
    cms.clear();
    if (opened) m_log.LogDataUint32("unenvelopedDataSize", content.getSize());
    if (!opened || !replaceWithUnwrapped(entity, content, true, level)) {
        m_log.LogError("Failed to unenvelope message");
        (isSigned ? m_info.m_allSigsValid : m_info.m_allDecrypted) = false;
        return Outcome::Failed;
    }
    if (isSigned && level == 0) m_info.m_rootSigned = true;
    // A signature directly inside is opened in the same call, so a caller of unwrapMime alone gets
    // both layers off. Only Failed matters here, and wasSigned goes on describing the outer layer.
    if (entity.isSignedData() && !m_info.m_skipSigned && unwrapSignedData(entity, level) == Outcome::Failed) {
        return Outcome::Failed;
    }
    return Outcome::Opened;
}

// ---- The walk ----

bool MimeMessage2::Unwrapper::unwrapInner2(MimeMessage2& entity, int level) {
    // Limits the layers peeled off one entity, where kMostLevels limits the depth of parts. Thirty
    // passes are allowed and the next gives up; a pass can open two layers, an envelope and the
    // signature in it.
    constexpr int kMostLayers = 30;
    // An entity with neither parts nor a layer is fine even at the deepest level, as nothing in it
    // leads further down.
    if (level >= kMostLevels && (entity.isMultipart() || entity.isPkcs7Mime())) return giveUp();
    bool wasEnveloped = false;
    for (int pass = 0; entity.isPkcs7Mime(); pass++) {
        if (pass == kMostLayers) return giveUp();
        // Once an envelope has been opened, a further claim from this mailer is doubted and the
        // entity is tried as signed data first. If it is an envelope after all,
        // unwrapClaimedSignature still passes it to unwrapMime.
        const bool claimsEnvelope = entity.isEnvelopedData() && !(wasEnveloped && entity.isFromGroupWise());
        m_log.LogInfo(claimsEnvelope ? "Unwrapping enveloped (encrypted or signed)..." : "Unwrapping signed data...");
        wasEnveloped = wasEnveloped || claimsEnvelope;
        bool wasSigned;
        const Outcome outcome =
            claimsEnvelope ? unwrapMime(entity, wasSigned, level) : unwrapClaimedSignature(entity, level);
        if (outcome != Outcome::Opened) return true;
    }
    if (entity.isMultipartSigned()) {
        m_log.LogInfo("Unwrapping multipart/signed...");
        unwrapMultipartSigned(entity, level);
    } else if (!m_info.m_stopAtMixed || !entity.isMultipartMixed()) {
        // The results are ignored on purpose of the walk: a part that is nested too deeply doesn't
        // keep its siblings from being unwrapped.
        for (int i = 0; i < entity.getNumParts(); i++) unwrapInner2(*entity.getPart(i), level + 1);
    }
    return true;
}

// ---- The entity's members ----

bool MimeMessage2::unwrapSecurity3(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, LogBase& log) {
    // Only this entry clears earlier results; the two below add to what info already holds.
    info.resetResults();
    return Unwrapper(info, cades, certs, log).unwrapInner2(*this, 0);
}

// The content of a multipart/signed is still walked to the bottom by unwrapInner2, whereas for
// signed data the parts inside aren't visited. An entity of neither kind is left alone.
void MimeMessage2::unwrapSignedNoRecursion(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, LogBase& log) {
    log.LogData("contentType", getContentType());
    Unwrapper unwrapper(info, cades, certs, log);
    if (isMultipartSigned()) {
        log.LogInfo("multipart signed...");
        unwrapper.unwrapMultipartSigned(*this, 0);
    } else if (isSignedData()) {
        log.LogInfo("signed data...");
        unwrapper.unwrapClaimedSignature(*this, 0);
    }
}

bool MimeMessage2::unwrapMime(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, bool& wasSigned, LogBase& log) {
    // True also for a layer that was left closed, because it was to be skipped or is compressed,
    // so true doesn't mean that the entity has changed.
    return Unwrapper(info, cades, certs, log).unwrapMime(*this, wasSigned, 0) != Unwrapper::Outcome::Failed;
}
