#include <initializer_list>

#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "pki/keys/ClsPem.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/pkcs/SafeBagAttributes.h"

bool ClsPem::writePrivateKey(const _zvPublicKey& key, bool traditional, const Output& output, StringBuffer& out,
                             LogBase& log) {
    if (output.extendedAttrs &&
        (!key.getBagAttrs().exportPemBagAttributes(out, log) || !key.exportPemKeyAttributes(out)))
        return false;
    if (!output.encryptAlg || output.encryptAlg->isEmpty()) return key.toPrivateKeyPem(traditional, out, log);
    int cipherId, keyBits;
    const XString none;
    return ClsPrivateKey::parseEncryptAlg(*output.encryptAlg, cipherId, keyBits, log) &&
           key.toPrivateKeyEncryptedPem(traditional, output.password ? *output.password : none, cipherId, keyBits, out,
                                        log);
}

bool ClsPem::writeKeys(const Output& output, StringBuffer& out, LogBase& log) const {
    const bool isPublicPkcs1 = isPkcs1(m_publicKeyFormat), isPrivatePkcs1 = isPkcs1(m_privateKeyFormat);
    log.LogDataLong("numPublicKeys", m_publicKeys.getSize());
    for (int i = 0; const _zvPublicKey* key = getPublicKey(i); ++i) {
        if (!key->toPublicKeyPem(isPublicPkcs1, out, log)) return false;
    }
    log.LogDataLong("numPrivateKeys", m_privateKeys.getSize());
    for (int i = 0; const _zvPublicKey* key = getPrivateKey(i); ++i) {
        if (!writePrivateKey(*key, isPrivatePkcs1, output, out, log)) return false;
    }
    return true;
}

static bool writeBlocks(const char* countName, const char* label, const ExtPtrArraySb& bodies, StringBuffer& out,
                        LogBase& log) {
    log.LogDataLong(countName, bodies.getSize());
    DataBuffer der;
    for (int i = 0; const StringBuffer* body = bodies.sbAt(i); ++i) {
        if (!ContentCoding::decodeBase64ToDb(body->getString(), body->getSize(), der) ||
            !_zvPublicKey::derToPem(label, der, out))
            return false;
    }
    return true;
}

bool ClsPem::toPem(const Output& output, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "toPem");
    StringBuffer& text = m_privateKeys.getSize() && !output.noKeys ? emptiedSecret(out) : emptiedText(out);
    return (output.noKeys || writeKeys(output, text, log)) &&
           writeBlocks("numCsrs", "CERTIFICATE REQUEST", m_csrs, text, log) &&
           writeBlocks("numCrls", "X509 CRL", m_crls, text, log) && (output.noCerts || writeCerts(output, text, log));
}

void ClsPem::modifyDnForPem(XString& dn) {
    for (const char* keyword :
         {"CN", "SN", "SERIALNUMBER", "C", "L", "ST", "S", "STREET", "O", "OU", "T", "G", "E", "UID", "DC"}) {
        StringBuffer from, to;
        from.append3(", ", keyword, "=");
        to.append3("/", keyword, "=");
        dn.replaceFirstOccuranceUtf8(from.getString(), to.getString(), false);
    }
}

bool ClsPem::_toString(XString& out) const {
    LogNull log;
    return toPem({}, out, log);
}

bool ClsPem::ToPem(XString& out) {
    MethodCall call(*this, "ToPem");
    return call.ends(toPem({}, out, m_log));
}

ClsPem::Output ClsPem::Output::asked(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts,
                                     const XString& encryptAlg, const XString& password, LogBase& log) {
    log.LogDataBool("bExtendedAttrs", extendedAttrs);
    log.LogDataBool("bNoKeys", noKeys);
    log.LogDataBool("bNoCerts", noCerts);
    log.LogDataBool("bNoCaCerts", noCaCerts);
    log.LogDataX("encryptAlg", encryptAlg);
    return {extendedAttrs, noKeys, noCerts, noCaCerts, &encryptAlg, &secret(password)};
}

bool ClsPem::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XString& password, XString& out) {
    MethodCall call(*this, "ToPemEx");
    return call.ends(
        toPem(Output::asked(extendedAttrs, noKeys, noCerts, noCaCerts, encryptAlg, password, m_log), out, m_log));
}
