/*
 * Keeps certificates in a growing list of entries and finds them through one hash map, whose links
 * lead from a serial number, key identifier, subject, address or digest to an entry. A certificate
 * to add is first looked up by the digest of its DER: a copy of one already held updates that
 * entry, anything else gets a new one, and the entry is then indexed. Where several claim the same
 * text, origin and private key decide which one the link leads to. The helpers add, update, index,
 * claim and lookUp count on their caller holding the lock.
 */
#include "pki/store/CertRepository.h"

#include <new>
#include <utility>

#include "asn1/DistinguishedName.h"
#include "core/base/CritSecExitor.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/KeyedHash.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

// A certificate with the texts that it is indexed by. Those never change, so they are read without the lock.
struct CertRepository::Entry : NonRefCountedObj {
    Entry() { addresses.m_ownsObjects = true; }
    ~Entry() override {
        if (cert) cert->decRefCount();
    }
    bool describe(const Certificate& described, LogBase& log);
    bool mayDisplace(const Entry& held, bool onATie) const;

    Certificate* cert = nullptr;  // one reference
    Origin origin = kReceived;
    StringBuffer digest, serialKey, keyId, subjectDN;
    ExtPtrArraySb addresses;  // in lower case
};

// A step between map and entry, so that a text passes to another entry by changing this pointer
// alone. The entry belongs to m_entries, not to the link.
struct CertRepository::Link : NonRefCountedObj {
    Entry* entry = nullptr;
};

CertRepository::CertRepository() : m_links(1) { m_entries.m_ownsObjects = m_replaced.m_ownsObjects = true; }

// ---- The texts ----

static void getDigest(const Certificate& cert, StringBuffer& out) {
    const DataBuffer& der = cert.x509().der();
    const uint64_t digest = zvKeyedHash(der.getData2(), der.getSize());
    DataBuffer::toHexString2(&digest, sizeof digest, false, out);
}

// The issuer is its common name if there is one, otherwise the values of its whole name.
// crpFindCert tries its names in the same order, so the two must change together. If neither can
// be had, add refuses the certificate.
bool CertRepository::constructSerialIssuerHashKey(const Certificate& cert, StringBuffer& key, LogBase& log) {
    const ZelvaneX509& x509 = cert.x509();
    key.clear();
    if (!x509.serialNumber().appendContentHex(key) || !key.getSize())
        return failWith(log, "Certificate has no serial number.");
    XString issuer;
    if ((!x509.get_IssuerCN(issuer, log) || issuer.isEmpty()) &&
        !x509.getDN(ZelvaneX509::kIssuer, ZelvaneX509::kValuesOnly, issuer, log))
        return failWith(log, "No Issuer DN.");
    return key.append2(":", issuer.getUtf8());
}

// Only the subject and the serial key are required; a certificate without key identifier or
// addresses is just missing from those indexes. Addresses are lowered because crpFindByEmailAddr
// lowers what it is asked for.
bool CertRepository::Entry::describe(const Certificate& described, LogBase& log) {
    const ZelvaneX509& x509 = described.x509();
    if (!x509.subjectName()) return failWith(log, "Failed to get subject DN");
    DistinguishedName::nameToText(x509.subjectName(), false, 0, subjectDN, log);
    x509.getSubjectKeyIdentifier(keyId, log);
    x509.getEmailAddresses(addresses, log);
    for (int i = 0; i < addresses.getSize(); ++i) {
        XString address(addresses.strAt(i));
        address.toLowerCase();
        addresses.sbAt(i)->setString(address.getUtf8());
    }
    return constructSerialIssuerHashKey(described, serialKey, log);
}

// ---- The indexes ----

static StringBuffer linkKey(char index, const char* text) {
    // All indexes share one map, and the leading character keeps them apart: the serial key
    // 0A1B:Example CA becomes s0A1B:Example CA, while a subject starts with n.
    StringBuffer key;
    key.appendChar(index);
    key.append(text);
    return key;
}

CertRepository::Entry* CertRepository::lookUp(Index index, const char* text) const {
    const auto* link = static_cast<const Link*>(m_links.hashLookupSb(linkKey(index, text)));
    return link ? link->entry : nullptr;
}

// A lesser origin loses, and so does an entry without a private key against one that has it,
// whatever its origin: a kOwn certificate without key leaves the place to a kReceived one with
// key. Otherwise a higher origin wins, and onATie settles equal ones.
bool CertRepository::Entry::mayDisplace(const Entry& held, bool onATie) const {
    LogNull quiet;
    const bool hasKey = cert->hasKnownPrivateKey(quiet), heldHasKey = held.cert->hasKnownPrivateKey(quiet);
    if (origin < held.origin || (heldHasKey && !hasKey)) return false;
    return onATie || origin > held.origin;
}

// True means that the text leads to some entry, maybe not this one. Losing a claim is no failure;
// being unable to store a link is.
bool CertRepository::claim(Index index, const char* text, Entry& entry, bool lastWins) {
    const StringBuffer key = linkKey(index, text);
    if (auto* link = static_cast<Link*>(m_links.hashLookupSb(key))) {
        if (entry.mayDisplace(*link->entry, lastWins)) link->entry = &entry;
        return true;
    }
    auto* link = new (std::nothrow) Link;
    if (link) link->entry = &entry;
    if (link && m_links.hashInsertSb(key, link)) return true;
    ZelvaneObject::deleteObject(link);
    return false;
}

bool CertRepository::index(Entry& entry, LogBase& log) {
    const char* serialKey = entry.serialKey.getString();
    const Entry* rival = lookUp(kBySerial, serialKey);
    const bool otherKey = rival && !rival->cert->x509().hasSameKey(entry.cert->x509());
    if (otherKey) {
        log.LogError("Warning: Certificates found having the same issuer:serialNum but with a different public keys!");
        log.LogData("hashKey", serialKey);
    }
    if (!claim(kBySerial, serialKey, entry, otherKey)) return failWith(log, "hashInsert-1 failed.");
    if (entry.keyId.getSize() && !claim(kByKeyId, entry.keyId.getString(), entry, true))
        return failWith(log, "hashInsert-2 failed.");

    // Who has lost the serial number gives up the names that both have, and so does a root that was copied earlier.
    const Entry* replaced = lookUp(kBySerial, serialKey) == &entry ? rival : nullptr;
    // If entry has just taken the serial number from rival, it also takes the subject and
    // addresses that still lead to rival, while names that lead to a third entry stay there on a
    // tie. If rival kept the number, replaced is null and an equal origin changes nothing, except
    // between copied roots.
    auto claimName = [&](Index index, const char* text) {
        return claim(index, text, entry, entry.origin == kCopiedRoot || lookUp(index, text) == replaced);
    };
    if (!claimName(kBySubject, entry.subjectDN.getString())) return failWith(log, "hashInsert-3 failed.");
    for (int i = 0; i < entry.addresses.getSize(); ++i) {
        if (!claimName(kByEmail, entry.addresses.strAt(i))) return failWith(log, "hashInsert-5 failed.");
    }
    return true;
}

// ---- Adding ----

// The same certificate once more, maybe as another object and with its private key.
bool CertRepository::update(Entry& entry, Certificate& cert, Origin origin, LogBase& log) {
    if (origin > entry.origin) entry.origin = origin;
    if (&cert == entry.cert || entry.cert->hasPrivateKeyDer(log)) return true;
    if (_zvPublicKey key; cert.getPrivateKey(key)) {
        log.LogInfo("Adding the private key to the cached cert.");
        return entry.cert->setPrivateKeyFromObj(key, log);
    }
    // The link to a token ends with its session, which knows the object: so that object takes the place.
    if (!cert.hasKnownPrivateKey(log) || entry.cert->hasKnownPrivateKey(log)) return true;
    // A finder may have lent the old object, so m_replaced gets a holder for it before the entry
    // gives up its reference. The indexed texts still fit, as add has found the octets equal.
    if (!CertificateHolder::appendNewCertHolder(entry.cert, m_replaced, log)) return false;
    cert.incRefCount();
    std::exchange(entry.cert, &cert)->decRefCount();
    return true;
}

bool CertRepository::add(Certificate& cert, const StringBuffer& digest, Origin origin, LogBase& log) {
    // An updated entry is indexed again, because a higher origin or a private key may now win
    // texts that it lost before. Different octets under the same digest are refused.
    if (Entry* held = lookUp(kByContent, digest.getString()))
        return held->cert->x509().der().equals(cert.x509().der()) && update(*held, cert, origin, log) &&
               index(*held, log);
    auto* entry = new (std::nothrow) Entry;
    if (!entry || !entry->describe(cert, log) || !entry->digest.append(digest) || !m_entries.appendPtr(entry)) {
        ZelvaneObject::deleteObject(entry);
        return false;
    }
    // Counted only once m_entries has the entry. Until then its cert is null, so deleting a failed
    // entry releases nothing.
    cert.incRefCount();
    entry->cert = &cert;
    entry->origin = origin;
    if (log.m_verboseLogging) log.LogDataSb("certHashEntryB", entry->serialKey);
    if (log.m_verboseLogging && entry->keyId.getSize()) log.LogDataSb("skiHashKey", entry->keyId);
    return claim(kByContent, digest.getString(), *entry, false) && index(*entry, log);
}

bool CertRepository::addCertificate(Certificate* cert, Origin origin, LogBase& log) {
    LogContextExitor context(log, "addCertificate_3");
    if (!cert) return failWith(log, "no pcert!");
    StringBuffer digest;
    getDigest(*cert, digest);
    CritSecExitor lock(this);
    return add(*cert, digest, origin, log);
}

// Never under both locks: two repositories may merge into each other at the same time.
bool CertRepository::mergeCertRepository(const CertRepository& other, LogBase& log) {
    // Entries are never removed, so the first n keep their places, and theirs and its digest can
    // be read after the lock is gone. What other gains meanwhile is left out.
    for (int i = 0, n = other.getNumCerts(); i < n; ++i) {
        const Entry* theirs;
        Certificate* cert;
        Origin origin;
        {
            CritSecExitor lock(&other);
            theirs = other.entryAt(i);
            // update can change the object and the origin, so both are copied under the lock. A
            // replaced object lives on in m_replaced.
            cert = theirs->cert;
            origin = theirs->origin;
        }
        CritSecExitor lock(this);
        const Entry* ours = lookUp(kByContent, theirs->digest.getString());
        if (ours && ours->cert == cert && ours->origin >= origin) continue;
        if (!add(*cert, theirs->digest, origin, log)) return false;
    }
    return true;
}

// ---- Finding ----

CertRepository::Entry* CertRepository::entryAt(int index) const {
    return static_cast<Entry*>(m_entries.elementAt(index));
}

int CertRepository::getNumCerts() const {
    CritSecExitor lock(this);
    return m_entries.getSize();
}

Certificate* CertRepository::getNthRepositoryCert(int index) const {
    CritSecExitor lock(this);
    const Entry* entry = entryAt(index);
    return entry ? entry->cert : nullptr;
}

// Null and empty texts find nothing. origin is written only on a hit, so a caller that reads it
// must set it beforehand.
Certificate* CertRepository::find(Index index, const char* text, Origin* origin) const {
    CritSecExitor lock(this);
    const Entry* entry = text && *text ? lookUp(index, text) : nullptr;
    if (entry && origin) *origin = entry->origin;
    return entry ? entry->cert : nullptr;
}

Certificate* CertRepository::crpFindCopy(const Certificate& cert) const {
    StringBuffer digest;
    getDigest(cert, digest);
    return find(kByContent, digest.getString(), nullptr);
}

Certificate* CertRepository::crpFindBySubjectDN(const char* subjectDN, Origin* origin) const {
    return find(kBySubject, subjectDN, origin);
}

Certificate* CertRepository::crpFindBySubjectKeyId(const char* base64, Origin* origin) const {
    return find(kByKeyId, base64, origin);
}

Certificate* CertRepository::crpFindByEmailAddr(const XString& address) const {
    XString lowerCase;
    lowerCase.copyFromX(address);
    lowerCase.toLowerCase();
    return find(kByEmail, lowerCase.getUtf8(), nullptr);
}

// DER puts a 00 octet before a serial number whose high bit is set. A key that starts with 00 is
// therefore tried without it too.
Certificate* CertRepository::crpFindBySerialIssuerHashKey(const char* key) const {
    Certificate* cert = find(kBySerial, key, nullptr);
    return !cert && key && !strncmp(key, "00", 2) ? find(kBySerial, key + 2, nullptr) : cert;
}

Certificate* CertRepository::crpFindCert(const char* serialHex, const char* issuerCN, const char* issuerDN,
                                         LogBase& log) const {
    LogContextExitor context(log, "findCertB");
    StringBuffer serial(serialHex), dn(issuerDN), cn;
    serial.toUpperCase();
    // One buffer serves both forms. For 8F1B it holds 008F1B:Example CA; the search starts two
    // characters in, at 8F1B, and takes the whole text only if that fails.
    auto findWith = [&](const char* issuer) {
        StringBuffer key("00");
        key.append3(serial.getString(), ":", issuer);
        Certificate* cert = crpFindBySerialIssuerHashKey(key.getString() + 2);
        return cert ? cert : find(kBySerial, key.getString(), nullptr);
    };
    if (Certificate* cert = issuerCN ? findWith(issuerCN) : nullptr) return cert;
    // The full name is tried whole, since an issuer without common name is indexed that way, and
    // then by its CN part alone.
    dn.trim2();
    if (!dn.getSize()) return nullptr;
    if (Certificate* cert = findWith(dn.getString())) return cert;
    if (!DistinguishedName::getDnPart(dn.getString(), "CN", cn)) return nullptr;
    log.LogDataSb("sbCN", cn);
    return findWith(cn.getString());
}

Certificate* CertRepository::crpFindIssuer0(const Certificate& cert, Origin* origin, LogBase& log) const {
    LogContextExitor context(log, "certReposFindIssuer");
    XString name;
    if (cert.x509().isRoot(log) || !cert.getIssuerDN_noTags(name, log) || name.isEmpty()) return nullptr;
    if (log.m_verboseLogging) log.LogDataX("issuerN", name);
    CritSecExitor lock(this);
    const Entry* issuer = lookUp(kBySubject, name.getUtf8());
    if (!issuer && log.m_verboseLogging) log.LogInfo("Did not find issuer certificate.");
    if (!issuer) return nullptr;
    issuer = &preferSigner(cert, *issuer);
    if (origin) *origin = issuer->origin;
    return issuer->cert;
}

// An authority that has renewed its key is there more than once.
const CertRepository::Entry& CertRepository::preferSigner(const Certificate& cert, const Entry& issuer) const {
    constexpr int kMostTries = 10;
    LogNull quiet;
    int numTries = 0;
    // With a single certificate of the name, no signature is looked at. Otherwise, if issuer has
    // the old key and cert was signed with the new one, the first other entry of that name makes
    // issuer fail its check, and is then tried itself and returned if it signed. If none of up to
    // ten did, issuer stands.
    for (int i = 0; i < m_entries.getSize() && numTries < kMostTries; ++i) {
        const Entry& other = *entryAt(i);
        // Entries of a lesser origin are passed over, so a received certificate cannot replace an
        // own one here, even if its signature fits.
        if (&other == &issuer || other.origin < issuer.origin || !other.subjectDN.equals(issuer.subjectDN)) continue;
        // Only where there is a choice are signatures looked at.
        if (numTries == 0 && cert.x509().isSignedBy(issuer.cert->x509(), quiet)) break;
        ++numTries;
        if (cert.x509().isSignedBy(other.cert->x509(), quiet)) return other;
    }
    return issuer;
}

Certificate* CertRepository::crpFindNthBySubjectDN(const char* subjectDN, int n) const {
    CritSecExitor lock(this);
    for (int i = 0; i < m_entries.getSize(); ++i) {
        // n counts down only on a match, as the names are compared first. For n = 1 the first
        // match lowers it to 0 and the second is returned.
        if (entryAt(i)->subjectDN.equals(subjectDN) && n-- == 0) return entryAt(i)->cert;
    }
    return nullptr;
}

// Not by the index, which has one certificate for a name.
bool CertRepository::hasOwn(const ZelvaneX509& x509, LogBase& log) const {
    XString subject;
    if (!x509.getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, subject, log)) return false;
    CritSecExitor lock(this);
    for (int i = 0; i < m_entries.getSize(); ++i) {
        const Entry& entry = *entryAt(i);
        // Subject and key are compared, not octets, so a certificate issued anew for the same key
        // counts as well.
        if (entry.origin == kOwn && entry.subjectDN.equals(subject.getUtf8Sb()) && entry.cert->x509().hasSameKey(x509))
            return true;
    }
    return false;
}

void CertRepository::logCertRepository(LogBase& log) const {
    LogContextExitor context(log, "certRepository");
    CritSecExitor lock(this);
    if (!m_entries.getSize()) log.LogInfo("empty");
    for (int i = 0; i < m_entries.getSize(); ++i) log.LogDataSb("cert", entryAt(i)->serialKey);
}
