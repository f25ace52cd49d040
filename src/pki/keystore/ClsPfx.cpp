/*
 * Loads, builds, searches and writes PKCS #12 stores, whose keys and certificates all sit in one
 * shared m_contents. Loads from PFX data parse straight into it, while PEM input and single
 * additions go through addUnshroudedKey, which pairs a key with the first certificate of its
 * chain, merges the chain and then adds the key. Certificates that come in by these ways are also
 * passed on to the system certificates, if there are any. The public methods open a MethodCall for
 * the log and the result and leave the work to inner methods that other classes can use, many of
 * which lock the object themselves.
 */
#include "pki/keystore/ClsPfx.h"

#include <memory>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

ClsPfx* ClsPfx::createNewCls() { return new (std::nothrow) ClsPfx; }

int ClsPfx::get_NumCerts() const {
    CritSecExitor lock(this);
    return m_contents.get_NumCerts();
}

int ClsPfx::get_NumPrivateKeys() const {
    CritSecExitor lock(this);
    return m_contents.get_NumPrivateKeys();
}

// The setting is a reference to a string of this object, so it is read only once the lock is held.
void ClsPfx::getSetting(const StringBuffer& setting, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(setting);
}

void ClsPfx::putSetting(StringBuffer& setting, const XString& value) {
    CritSecExitor lock(this);
    setting.setString(value.getUtf8());
}

// Passes on the certificates from index first to the end. Callers that add take the count before
// merging: with 3 certificates held and 2 added, first is 3 and only indexes 3 and 4 are passed
// on. A certificate that can't be added doesn't fail the caller.
void ClsPfx::updateSystemCerts(int first, LogBase& log) {
    for (int i = first; getSystemCertsPtr() && i < m_contents.get_NumCerts(); ++i)
        getSystemCertsPtr()->addCertificate(m_contents.getPkcs12Cert(i, log), log);
}

// ---- Loading ----

bool ClsPfx::loadPfx(const DataBuffer& pfx, const XString& password, LogBase& log) {
    CritSecExitor lock(this);
    // Certificates are passed on only after the whole PFX has been accepted, and from index 0, as
    // after a load all of them count as new.
    if (!m_contents.pkcs12FromDb(pfx, secret(password).getUtf8(), log)) return false;
    updateSystemCerts(0, log);
    return true;
}

bool ClsPfx::LoadPfxBytes(const DataBuffer& pfx, const XString& password) {
    MethodCall call(*this, "LoadPfxBytes");
    return call.ends(loadPfx(secret(pfx), password, m_log));
}

bool ClsPfx::LoadPfxFile(const XString& path, const XString& password) {
    MethodCall call(*this, "LoadPfxFile");
    m_log.LogDataX("pfxPath", path);
    SecretBytes pfx;
    return call.endsFile(path, pfx.loadFileX(path, m_log) && loadPfx(pfx, password, m_log));
}

bool ClsPfx::LoadPfxEncoded(const XString& encoded, const XString& encoding, const XString& password) {
    MethodCall call(*this, "LoadPfxEncoded");
    SecretBytes pfx;
    return call.ends(pfx.appendEncoded(encoded.getUtf8(), encoding.getUtf8(), m_log) && loadPfx(pfx, password, m_log));
}

bool ClsPfx::LoadPem(const XString& text, const XString& password) {
    MethodCall call(*this, "LoadPem");
    // Cleared before the text is parsed, so that a PEM that can't be read leaves nothing of the
    // earlier contents. loadClsPem clears again for callers that come to it directly.
    m_contents.clearPkcs12();
    const ClsRef<ClsPem> pem(ClsPem::createNewCls());
    return call.ends(pem && pem->loadPem(secret(text).getUtf8(), secret(password), nullptr, m_log) &&
                     loadClsPem(*pem, m_log));
}

bool ClsPfx::loadClsPem(ClsPem& pem, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadClsPem");
    m_contents.clearPkcs12();
    // Only certificates in the chain of some key are taken over below, so a PEM without a key
    // would give an empty store.
    if (pem.get_NumPrivateKeys() == 0)
        return failWith(log, "At least one private key must be present in the PEM to convert to PKCS12/PFX");
    for (int i = 0; i < pem.get_NumPrivateKeys(); ++i) {
        _zvPublicKey key;
        if (!pem.loadPrivateKey(i, key)) return false;
        const ClsRef<ClsCertChain> chain(pem.getPrivateKeyChain(i, log));
        // Keeps the attributes that the key brings from the PEM, such as its local key ID, where a
        // key added singly starts with none.
        if (!chain || !addWithChain(key, Attributes::kKept, *chain, log)) return false;
    }
    return true;
}

ClsPfx* ClsPem::ToPfx() {
    MethodCall call(*this, "ToPfx");
    ClsPfx* pfx = ClsPfx::createNewCls();
    // The new object is handed out only when the conversion has succeeded.
    return call.ends(keptIf(pfx && pfx->loadClsPem(*this, m_log), pfx));
}

// ---- Writing ----

bool ClsPfx::pfxToDb(const XString& password, DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pfxToDb");
    return m_contents.pkcs12ToDb(secret(password), out, log);
}

bool ClsPfx::ToBinary(const XString& password, DataBuffer& out) {
    MethodCall call(*this, "ToBinary");
    return call.ends(pfxToDb(password, out, m_log));
}

bool ClsPfx::ToFile(const XString& password, const XString& path) {
    MethodCall call(*this, "ToFile");
    m_log.LogDataX("outPath", path);
    DataBuffer pfx;
    // Written with writePrivateFile, since a PFX normally carries private keys. No file is touched
    // when building the data fails.
    return call.ends(pfxToDb(password, pfx, m_log) &&
                     FileSys::writePrivateFile(path, pfx.getData2(), pfx.getSize(), &m_log));
}

bool ClsPfx::ToEncodedString(const XString& password, const XString& encoding, XString& out) {
    MethodCall call(*this, "ToEncodedString");
    m_log.LogDataX("encoding", encoding);
    StringBuffer& text = emptiedText(out);
    DataBuffer pfx;
    return call.ends(pfxToDb(password, pfx, m_log) && pfx.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPfx::toPem(const ClsPem::Output& output, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    // With noKeys the count is 0, so the key loop is skipped and the text is treated as ordinary,
    // not secret, output.
    const int numKeys = output.noKeys ? 0 : m_contents.get_NumPrivateKeys();
    StringBuffer& text = numKeys ? emptiedSecret(out) : emptiedText(out);
    if (!output.noKeys) log.LogDataLong("numKeys", numKeys);
    for (int i = 0; i < numKeys; ++i) {
        if (!ClsPem::writePrivateKey(m_contents.getUnshroudedKey_doNotDelete(i)->key, false, output, text, log))
            return false;
    }
    if (output.noCerts) return true;
    log.LogDataLong("numCerts", m_contents.get_NumCerts());
    if (output.noCaCerts) log.LogInfo("Only exporting the client cert...");
    // With noCaCerts only the certificate at index 0 is written: of three, indexes 1 and 2 are
    // left out. The order in m_contents therefore decides which one counts as the client's.
    for (int i = 0; i < m_contents.get_NumCerts() && (i == 0 || !output.noCaCerts); ++i) {
        if (!ClsPem::writeCertificate(*m_contents.getPkcs12Cert(i, log), output.extendedAttrs, text, log)) return false;
    }
    return true;
}

bool ClsPfx::ToPem(XString& out) {
    MethodCall call(*this, "ToPem");
    return call.ends(toPem({}, out, m_log));
}

bool ClsPfx::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XString& password, XString& out) {
    MethodCall call(*this, "ToPemEx");
    return call.ends(toPem(
        ClsPem::Output::asked(extendedAttrs, noKeys, noCerts, noCaCerts, encryptAlg, password, m_log), out, m_log));
}

// ---- Getting items ----

ClsCert* ClsPfx::wrap(Certificate* cert, LogBase& log) const {
    // A null certificate gives a null object, so callers can pass on the result of a lookup
    // unchecked. The new object gets the same system certificates as this one.
    ClsCert* object = cert ? ClsCert::createFromCert(cert, log) : nullptr;
    if (object) object->setSystemCerts(getSystemCertsPtr());
    return object;
}

ClsCert* ClsPfx::getCert(int index, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getCert");
    log.LogDataLong("index", index);
    return wrap(m_contents.getPkcs12Cert(index, log), log);
}

ClsCert* ClsPfx::GetCert(int index) {
    MethodCall call(*this, "GetCert");
    ClsCert* cert = getCert(index, m_log);
    if (!cert) m_log.LogError("No certificate at the given index.");
    return call.ends(cert);
}

ClsCert* ClsPfx::FindCertByLocalKeyId(const XString& localKeyId, const XString& encoding) {
    MethodCall call(*this, "FindCertByLocalKeyId");
    DataBuffer id;
    if (!id.appendEncoded(localKeyId.getUtf8(), encoding.getUtf8(), m_log)) {
        m_log.LogError("Specified encoding (2nd arg) not valid for the value passed in the 1st arg");
        id.clear();
    }
    Certificate* found = m_contents.findCertByLocalKeyId(id, m_log);
    // A number doesn't tell how many zero bytes the id begins with.
    constexpr int kMostZeros = 4;
    const bool isNumber = encoding.beginsWithUtf8("dec", false) && !id.empty();
    // Each round puts one more zero byte before the id and searches again, until a certificate is
    // found or four have been added. For the bytes 01 02 it tries 00 01 02, then 00 00 01 02, and
    // so on. Other encodings spell out leading zeros, so they get the first search only.
    for (int i = 0; isNumber && !found && i < kMostZeros && id.prepend("", 1); ++i)
        found = m_contents.findCertByLocalKeyId(id, m_log);
    if (!found) m_log.LogError("No certificate has this local key ID.");
    return call.ends(wrap(found, m_log));
}

ClsPrivateKey* ClsPfx::getPrivateKey(int index, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pfxGetPrivateKey");
    log.LogDataLong("index", index);
    // The entry still belongs to m_contents, so it is used only while the lock is held, and the
    // caller gets an object made from its key.
    const UnshroudedKey2* entry = m_contents.getUnshroudedKey_doNotDelete(index);
    return entry ? ClsPrivateKey::createFromKey(entry->key, log) : nullptr;
}

ClsPrivateKey* ClsPfx::GetPrivateKey(int index) {
    MethodCall call(*this, "GetPrivateKey");
    ClsPrivateKey* key = getPrivateKey(index, m_log);
    if (!key) m_log.LogError("No private key at the given index.");
    return call.ends(key);
}

bool ClsPfx::GetSafeBagAttr(bool forPrivateKey, int index, const XString& name, XString& out) {
    MethodCall call(*this, "GetSafeBagAttr");
    return m_contents.getSafeBagAttribute(forPrivateKey, index, name, out, m_log);
}

bool ClsPfx::SetSafeBagAttr(bool forPrivateKey, int index, const XString& name, const XString& value,
                            const XString& encoding) {
    MethodCall call(*this, "SetSafeBagAttr");
    return m_contents.setSafeBagAttribute(forPrivateKey, index, name, value, encoding, m_log);
}

// ---- Adding items ----

// The key's certificate has its key here, as after a load. That is a copy, since the caller's is shared with others.
static bool pairWithFirst(const _zvPublicKey& key, ExtPtrArray& chain, LogBase& log) {
    const Certificate* given = CertificateHolder::getNthCert(chain, 0, log);
    if (!given) return false;
    const auto own = ClsRef<Certificate>::sharing(Certificate::createFromZelvaneX509_2(given->getX509Ptr()));
    // A certificate that doesn't belong to the key is no error here: it simply gets no key. Only a
    // matching one must take it.
    if (!own || (own->x509().isKeyOf(key, log) && !own->setPrivateKeyFromObj(key, log))) return false;
    {
        // The given certificate is shared, so its attributes are copied under its own lock.
        CritSecExitor lock(given);
        if (!own->m_bagAttrs.copySafeBagAttrsFrom(given->m_bagAttrs)) return false;
    }
    // The copy replaces the shared certificate in the holder, so that the later merge takes the
    // copy. The array must therefore belong to the caller of this function, not to a chain object
    // that others use.
    static_cast<CertificateHolder*>(chain.elementAt(0))->setCert(own.get());
    return true;
}

// Expects a private key and a chain that begins with the certificate meant for it. The key is
// copied, so the caller keeps its own; the holders in chain are changed by the pairing.
bool ClsPfx::addUnshroudedKey(const _zvPublicKey& key, Attributes attributes, ExtPtrArray& chain, LogBase& log) {
    LogContextExitor context(log, "addUnshroudedKey");
    if (chain.getSize() == 0) return failWith(log, "Certificate chain is empty.");
    if (!key.isPrivateKey()) return failWith(log, "No private key.");
    std::unique_ptr<UnshroudedKey2> entry(UnshroudedKey2::createNewObject());
    if (!entry || !entry->key.copyFromPubKey(key)) return false;
    if (attributes == Attributes::kNew) entry->key.clearAttributes();
    const int firstNew = m_contents.get_NumCerts();
    // The local key ID must be there before the merge, which receives the entry together with the
    // chain. One that came with a kept key is left as it is, and only an empty one is generated.
    if ((entry->key.getBagAttrs().localKeyId.empty() && !entry->generateLocalKeyId(log)) ||
        !pairWithFirst(entry->key, chain, log) || !m_contents.mergeAdditionalCerts(entry.get(), chain, log))
        return false;
    // Ownership passes to m_contents with release, so the entry must not be used after this line.
    if (!m_contents.addUnshroudedKey(entry.release(), log)) return false;
    updateSystemCerts(firstNew, log);
    return true;
}

bool ClsPfx::addWithChain(const _zvPublicKey& key, Attributes attributes, const ClsCertChain& chain, LogBase& log) {
    ExtPtrArray holders;
    // The array owns the holders copied into it, which lets pairWithFirst change them without
    // touching the chain object of the caller.
    holders.m_ownsObjects = true;
    return chain.copyToChain(holders) && addUnshroudedKey(key, attributes, holders, log);
}

// True as well when nothing stands there, since it was here already.
bool ClsPfx::nameEntry(bool isKey, int index, const char* name, LogBase& log) {
    // The index is the count from before the addition. If 2 certificates were held and the new one
    // was among them, the count is still 2, index 2 is empty and nothing is named; if it was
    // added, the count is 3 and index 2 gets the name. An empty name changes nothing.
    const int count = isKey ? m_contents.get_NumPrivateKeys() : m_contents.get_NumCerts();
    return !*name || index >= count ||
           m_contents.setSafeBagAttribute(isKey, index, XString("friendlyName"), XString(name), XString(), log);
}

bool ClsPfx::addPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log, const char* name) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addPfxPrivateKey");
    _zvPublicKey copy;
    // Both counts must be taken before the addition, as they are the indexes at which the new key
    // and its certificate will stand. The lock keeps them valid until both are named.
    const int newKey = m_contents.get_NumPrivateKeys(), newCert = m_contents.get_NumCerts();
    return key.toPrivateKey(copy) && addWithChain(copy, Attributes::kNew, chain, log) &&
           nameEntry(true, newKey, name, log) && nameEntry(false, newCert, name, log);
}

bool ClsPfx::AddPrivateKey(ClsPrivateKey& key, ClsCertChain& chain) {
    MethodCall call(*this, "AddPrivateKey");
    _zvPublicKey copy;
    const Certificate* const first = chain.getCert_doNotDelete(0, m_log);
    // Only a proven mismatch is refused here. An empty chain or a key that can't be copied goes on
    // to addPrivateKey, which fails for it. Inner callers of addPrivateKey don't get this check.
    if (first && key.toPrivateKey(copy) && !first->x509().isKeyOf(copy, m_log))
        return call.ends(failWith(m_log, "The chain doesn't begin with the certificate of this key."));
    return call.ends(addPrivateKey(key, chain, m_log));
}

bool ClsPfx::addCert(ClsCert& cert, bool includeChain, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addCert");
    ExtPtrArray chain;
    chain.m_ownsObjects = true;
    _zvPublicKey key;
    {
        // The certificate is locked only while its key and chain are copied out, and the lock is
        // gone before the contents are changed.
        CritSecExitor certLock(&cert);
        Certificate* own = cert.getCertificateDoNotDelete();
        if (!own) return failWith(log, "No certificate");
        if (!own->fetchPrivateKey(log) || !own->getPrivateKey(key))
            return failWith(log, "The certificate has no private key that can be exported.");
        // Without includeChain the chain consists of this certificate alone, which still meets the
        // rule that a chain must not be empty.
        if (includeChain ? !cert.constructCertChain(chain, log)
                         : !CertificateHolder::appendNewCertHolder(own, chain, log))
            return false;
    }
    return addUnshroudedKey(key, Attributes::kNew, chain, log);
}

bool ClsPfx::AddCert(ClsCert& cert, bool includeChain) {
    MethodCall call(*this, "AddCert");
    return call.ends(addCert(cert, includeChain, m_log));
}

bool ClsPfx::addTrustedCert(Certificate& cert, const StringBuffer& name, LogBase& log) {
    CritSecExitor lock(this);
    ExtPtrArray list;
    list.m_ownsObjects = true;
    const int firstNew = m_contents.get_NumCerts();
    if (!CertificateHolder::appendNewCertHolder(&cert, list, log) ||
        !m_contents.mergeAdditionalCerts(nullptr, list, log))
        return false;
    updateSystemCerts(firstNew, log);
    Certificate* own = nullptr;  // another object, when it was here already
    // The search compares DER bytes and starts at 0, not at firstNew, because a certificate that
    // was held before may stand at any index. The attributes have to go on the stored object,
    // which need not be the one passed in.
    for (int i = 0; i < m_contents.get_NumCerts() && !own; ++i) {
        Certificate* const each = m_contents.getPkcs12Cert(i, log);
        if (each && each->x509().der().equals(cert.x509().der())) own = each;
    }
    if (!own) return false;
    CritSecExitor certLock(own);
    SafeBagAttributes& attributes = own->m_bagAttrs;
    if (attributes.localKeyId.getSize()) return true;  // Java would have it in place of the key
    // A friendly name that is already there is kept, and the given one only fills an empty place.
    // The trust mark is set in both cases.
    return (attributes.friendlyName.getSize() || attributes.friendlyName.append(name)) && attributes.trustInJava(log);
}

bool ClsPfx::UseCertVault(ClsXmlCertVault& vault) {
    CertMgr* contents = vault.getCertMgr();
    MethodCall call(*this, "UseCertVault");
    return call.ends(addVault(contents, m_log));
}
