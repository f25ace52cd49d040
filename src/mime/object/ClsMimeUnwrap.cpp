// Decrypting and verifying.
#include "mime/object/ClsMimeCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/SystemCerts.h"

// Clears what the last run left and makes sure there is a certificate store. decrypt, Verify and
// UnwrapSecurity call it first, then set a skip flag if they want only one kind of layer, let the
// entity unwrap itself, and read the counts and verdicts from m_unwrapInfo. They use the store's
// pointer without a check of their own, so they must stop when this returns false. Both skip flags
// have to be reset here: one set by decrypt or Verify would otherwise make a later UnwrapSecurity
// pass over signed or encrypted parts.
bool ClsMime::beginUnwrapping() {
    m_unwrapInfo.clearLists();
    m_unwrapInfo.resetResults();
    m_unwrapInfo.m_skipSigned = m_unwrapInfo.m_skipEnveloped = false;
    m_log.clearLastJsonData();
    if (!getSystemCertsPtr()) m_log.LogError("Internal error: no m_psysCerts");
    return getSystemCertsPtr() != nullptr;
}

// ---- Decrypting ----

bool ClsMime::decrypt() {
    Entity entity(*this);
    if (!entity || !beginUnwrapping()) return false;
    m_unwrapInfo.m_skipSigned = true;
    bool wasSigned;
    // Must be asked before unwrapping, which may replace the envelope by its content; afterwards
    // the entity no longer tells what it was.
    const bool claimsEnvelope = entity->isEnvelopedData();
    entity.reshaped().unwrapMime(m_unwrapInfo, *this, *getSystemCertsPtr(), wasSigned, m_log);
    // Success takes every encrypted part: with two found and one unreadable the result is false,
    // though the entity may have changed.
    if (m_unwrapInfo.m_numEncrypted) return m_unwrapInfo.m_allDecrypted;
    // Why an envelope can't be read, the log says already.
    if (m_unwrapInfo.m_allDecrypted || !claimsEnvelope) m_log.LogData("cause", "Not an encrypted message");
    return false;
}

bool ClsMime::decryptWith(ClsCert& cert) {
    {
        // Covers only the use of held, which belongs to the certificate object and mustn't be
        // deleted here. The inner block lets go of the lock before the decrypting starts.
        CritSecExitor lock(&cert);
        Certificate* held = cert.getCertificateDoNotDelete();
        if (!held) m_log.LogError("Certificate is empty.");
        if (!held || !mergeCertsOf(cert) || !getSystemCertsPtr()->addCertificate(held, m_log)) return false;
    }
    return decrypt();
}

bool ClsMime::Decrypt() {
    MethodCall call(*this, "Decrypt");
    return call.ends(decrypt());
}

bool ClsMime::DecryptUsingCert(ClsCert& cert) {
    MethodCall call(*this, "DecryptUsingCert");
    return call.ends(decryptWith(cert));
}

bool ClsMime::Decrypt2(ClsCert& cert, ClsPrivateKey& key) {
    MethodCall call(*this, "Decrypt2");
    // Puts the key into the caller's certificate object, where it stays after the call. It has to
    // be there before decryptWith adds the certificate to the store.
    return call.ends(cert.setPrivateKey(key, m_log) && decryptWith(cert));
}

bool ClsMime::DecryptUsingPfxData(const DataBuffer& pfx, const XString& password) {
    MethodCall call(*this, "DecryptUsingPfxData");
    // The keys from the PFX must be in place before decrypt looks for one. If the PFX can't be
    // opened, nothing is unwrapped.
    return call.ends(addPfx(pfx, password, m_log) && decrypt());
}

bool ClsMime::DecryptUsingPfxFile(const XString& path, const XString& password) {
    MethodCall call(*this, "DecryptUsingPfxFile");
    return call.ends(addPfxFile(path, password) && decrypt());
}

// ---- Verifying ----

bool ClsMime::Verify() {
    return withEntity("Verify", [&](Entity& entity) {
        if (!beginUnwrapping()) return false;
        m_unwrapInfo.m_skipEnveloped = true;
        entity.reshaped().unwrapSignedNoRecursion(m_unwrapInfo, *this, *getSystemCertsPtr(), m_log);
        // No signature at all is a failure with its own message, so true always means that at
        // least one was found and all of them held.
        if (m_unwrapInfo.m_numSigned) return m_unwrapInfo.m_allSigsValid;
        return failWith(m_log, "Not a signed message");
    });
}

// Fields of these names that the sender wrote would pass for ours.
void ClsMime::writeResultFields(MimeMessage2& entity) {
    const auto write = [&](const char* countField, int count, const char* resultField, bool result) {
        // Removed before the count is looked at, so they go even when there is nothing to report.
        // With 2 signed parts, all valid, and none encrypted, the entity ends up with
        // X-NumPartsSigned: 2 and X-SignaturesValid: yes, and with neither of the encryption
        // fields.
        entity.removeHeaderField(countField, true, m_log);
        entity.removeHeaderField(resultField, true, m_log);
        if (count == 0) return;
        StringBuffer number;
        number.append(count);
        entity.addHeaderFieldUtf8(countField, number.getString(), m_log);
        entity.addHeaderFieldUtf8(resultField, result ? "yes" : "no", m_log);
    };
    write("X-NumPartsSigned", m_unwrapInfo.m_numSigned, "X-SignaturesValid", m_unwrapInfo.m_allSigsValid);
    write("X-NumPartsEncrypted", m_unwrapInfo.m_numEncrypted, "X-Decrypted", m_unwrapInfo.m_allDecrypted);
}

void ClsMime::logUnwrapResults() {
    const int numSigned = m_unwrapInfo.m_numSigned, numEncrypted = m_unwrapInfo.m_numEncrypted;
    if (numSigned && numEncrypted) {
        m_log.LogInfo("This message was signed and encrypted");
    } else if (numSigned) {
        m_log.LogInfo("This message was signed, but not encrypted");
    } else if (numEncrypted) {
        m_log.LogInfo("This message was encrypted, but not signed");
    }
    // A bad verdict is logged whatever the count, but the good one only if there was something to
    // judge. Otherwise an unsigned message would be reported as having valid signatures.
    if (!m_unwrapInfo.m_allSigsValid) {
        m_log.LogError("Not all signatures were valid");
    } else if (numSigned) {
        m_log.LogInfo("All signatures are valid");
    }
    if (!m_unwrapInfo.m_allDecrypted) {
        m_log.LogError("Not all data was decrypted");
    } else if (numEncrypted) {
        m_log.LogInfo("All data successfully decrypted");
    }
    if (numSigned) m_log.LogDataLong("num_parts_signed", numSigned);
    if (numEncrypted) m_log.LogDataLong("num_parts_encrypted", numEncrypted);
}

bool ClsMime::UnwrapSecurity() {
    return withEntity("UnwrapSecurity", [&](Entity& entity) {
        if (!beginUnwrapping()) return false;
        entity.reshaped().unwrapSecurity3(m_unwrapInfo, *this, *getSystemCertsPtr(), m_log);
        // Set before the verdict is known, so the results count as held after a failed check as
        // well.
        m_unwrapResultsHeld = true;
        // Has to follow unwrapSecurity3, which fills in the counts and may reshape the entity that
        // the fields are written to.
        if (m_unwrapExtras) writeResultFields(*entity);
        logUnwrapResults();
        // The counts play no part here, unlike in Verify and decrypt: a message with no protected
        // parts isn't refused for that.
        return m_unwrapInfo.m_allSigsValid && m_unwrapInfo.m_allDecrypted;
    });
}
