// The certificates on the card.
#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogNull.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsStringTable.h"
#include "pki/cert/ClsCert.h"
#include "pki/x509/Certificate.h"
#include "windows/card/ScMinidriverMethod.h"

namespace {

constexpr KeyUse kUses[] = {KeyUse::kExchange, KeyUse::kSignature};

// ---- What certificates are listed and found by ----

bool serialAndIssuer(const Certificate& cert, XString& out, LogBase& log) {
    XString issuer;
    return cert.getSerialNumber(out, log) && cert.getIssuerPart("CN", issuer, log) && out.appendUtf8(":") &&
           out.appendX(issuer);
}

struct CertPart {
    const char* word;
    bool (*get)(const Certificate&, XString&, LogBase&);
    const char *logName, *lacking;
    bool anyCase = false;
};

const CertPart& partNamed(const StringBuffer& text) {
    static constexpr CertPart kParts[] = {
        {"subjectdn_withtags", [](const Certificate& c, XString& s, LogBase& log) { return c.getSubjectDN(s, log); },
         "appendingSubjectDN", "Cert has no subject DN"},
        {"subjectdn", [](const Certificate& c, XString& s, LogBase& log) { return c.getSubjectDN_noTags(s, log); },
         "appendingSubjectDN", "Cert has no subject DN."},
        {"issuercn", serialAndIssuer, "appendingSerialIssuer", "Cert has no serial number or issuer has no CN."},
        {"serial", [](const Certificate& c, XString& s, LogBase& log) { return c.getSerialNumber(s, log); },
         "appendingSerial", "Cert has no serial number.", true},
        {nullptr, [](const Certificate& c, XString& s, LogBase& log) { return c.getSubjectPart("CN", s, log); },
         "appendingSubjectCN", "Cert has no CN subject part."},
    };
    const CertPart* part = kParts;
    while (part->word && !text.containsSubstring(part->word)) ++part;
    return *part;
}

bool hasPolicy(const Certificate& cert, StringBuffer oid, LogBase& log) {
    oid.trim2();
    StringBuffer policies, element;
    return element.append3("<oid>", oid.getString(), "</oid>") && cert.getExtensionXml("2.5.29.32", policies, log) &&
           policies.containsSubstring(element.getString());
}

bool matches(const Certificate& cert, const StringBuffer& partName, const char* wanted, LogBase& log) {
    XString value;
    if (log.m_verboseLogging && cert.getSubjectDN(value, log)) log.LogDataX("SubjectDN", value);
    const CertPart& part = partNamed(partName);
    if (!part.word && partName.containsSubstring("policyoid")) return hasPolicy(cert, wanted, log);
    if (!part.get(cert, value, log)) return false;
    return part.anyCase ? value.getUtf8Sb().equalsIgnoreCase(wanted) : value.getUtf8Sb().equals(wanted);
}

// As a whole: a new authority of an old one's name counts its certificates from 1 again.
bool isSameCert(const Certificate& onCard, const Certificate& wanted, LogBase& log) {
    DataBuffer ours, theirs;
    if (!onCard.getDEREncodedCert(ours) || !wanted.getDEREncodedCert(theirs) || !ours.equals(theirs)) return false;
    log.LogInfo("Found the matching certificate.");
    return true;
}

void describeCert(const Certificate& cert, const std::string& at, ClsJsonObject& out, LogBase& log) {
    XString value;
    const auto write = [&](const char* name) { out.updateString((at + name).c_str(), value.getUtf8(), log); };
    if (cert.getSerialNumber(value, log)) write("serialNum");
    if (cert.getIssuerPart("CN", value, log)) write("issuerCN");
    if (cert.getSubjectPart("CN", value, log)) write("subjectCN");
}

bool getKeyOf(const Certificate& cert, _zvPublicKey& key, LogBase& log) {
    if (!cert.hasPrivateKey(log)) return failWith(log, "Certificate does not have a private key.");
    SecretBytes der;
    bool isOnToken;
    return (cert.getPrivateKeyAsDER(der, isOnToken, log) && key.loadAnyDer(der, log)) ||
           failWith(log, "Certificate has a private key, but it is not exportable.");
}

// With a reference, as long as it lives.
class CertOf : public RefCountedObjectOwner {
  public:
    explicit CertOf(const ClsCert& object) { m_object = object.shareCertificate(); }
    bool isLoaded(LogBase& log) const { return m_object || failWith(log, "Certificate is not loaded with a cert."); }
    const Certificate& operator*() const { return *static_cast<Certificate*>(m_object); }
};

}  // namespace

// ---- Listing ----

bool ClsScMinidriver::GetCspContainerMap(ClsJsonObject& out) {
    Method method(*this, "GetCspContainerMap");
    out.clear(m_log);
    if (!readCmapFile(m_log)) return method.ends(false);
    LogNull quiet;
    for (int index = 0, listed = 0; index < m_map.size(); ++index) {
        if (!m_map.isValid(index)) continue;
        const std::string at = "containers[" + std::to_string(listed++) + "].";
        out.updateInt((at + "index").c_str(), index, m_log);
        out.updateString((at + "guid").c_str(), m_map.guid(index).getString(), m_log);
        out.updateBool((at + "default").c_str(), m_map.isDefault(index), m_log);
        out.updateInt((at + "sigKeySizeBits").c_str(), m_map.keyBits(index, KeyUse::kSignature), m_log);
        out.updateInt((at + "kexKeySizeBits").c_str(), m_map.keyBits(index, KeyUse::kExchange), m_log);
        for (KeyUse use : kUses)
            if (const Certificate* cert = cachedCert(index, use, quiet))
                describeCert(*cert, at + (use == KeyUse::kExchange ? "kexCert." : "sigCert."), out, m_log);
    }
    return method.ends(true);
}

bool ClsScMinidriver::ListCerts(const XString& certPart, ClsStringTable& out) {
    Method method(*this, "ListCerts");
    out.Clear();
    Dword status;
    if (!readCmapFile(status, m_log)) return method.ends(status == cardmod::kFileNotFound);
    const CertPart& part = partNamed(keyword(certPart.getUtf8()));
    for (int index = 0; index < m_map.size(); ++index) {
        if (!m_map.isValid(index)) continue;
        for (KeyUse use : kUses) {
            const Certificate* cert = cachedCert(index, use, m_log);
            XString value;
            if (!cert || !part.get(*cert, value, m_log)) {
                m_log.LogError(cert ? part.lacking : "Failed to get cert file.");
                continue;
            }
            m_log.LogDataX(part.logName, value);
            if (!out.appendUtf8(value.getUtf8(), m_log)) return method.ends(false);
        }
    }
    return method.ends(true);
}

// ---- Finding ----

// The link goes to a certificate of its own: the cached one would keep this object alive for good.
bool ClsScMinidriver::handOut(int index, KeyUse use, ClsCert& out, LogBase& log) {
    const Certificate* cached = cachedCert(index, use, log);
    Certificate* cert = cached ? Certificate::createFromZelvaneX509_2(cached->getX509Ptr()) : nullptr;
    if (!cert) return false;
    const RefCountedObjectOwner owner(cert);
    cert->setScMinidriver(this, index, use == KeyUse::kExchange);
    return out.injectCert(cert, log);
}

bool ClsScMinidriver::findCert(const char* certPart, const char* partValue, ClsCert& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findCert");
    const StringBuffer part = keyword(certPart);
    log.LogDataSb("sbPart", part);
    log.LogData("sbPartValue", partValue);
    Names files;
    const bool isListed = enumMscpCertFiles(files, log);
    if (!readCmapFile(log)) return false;
    for (int index = 0; index < m_map.size(); ++index) {
        for (KeyUse use : kUses) {
            const StringBuffer name = CardCertFile::name(index, use);
            if (!m_map.isValid(index) || (isListed && !files.count(name.getString()))) continue;
            log.LogDataSb("filename", name);
            const Certificate* cert = cachedCert(index, use, log);
            if (!cert) log.LogError("Failed to get card certificate.");
            if (cert && matches(*cert, part, partValue, log)) return handOut(index, use, out, log);
        }
    }
    return false;
}

bool ClsScMinidriver::FindCert(const XString& certPart, const XString& partValue, ClsCert& out) {
    Method method(*this, "FindCert_scm");
    return method.ends(findCert(certPart.getUtf8(), partValue.getUtf8(), out, m_log));
}

bool ClsScMinidriver::getCertAt(int index, bool signature, bool exchange, ClsCert& out, LogBase& log) {
    if (!m_map.isValid(index)) return failWith(log, "cmapfile flag indicates this is not a valid container.");
    const bool hasSignature = m_map.keyBits(index, KeyUse::kSignature),
               hasExchange = m_map.keyBits(index, KeyUse::kExchange);
    if (!hasSignature && !hasExchange) return failWith(log, "No keys in the specified key container.");
    if (!signature && !hasExchange) return failWith(log, "No key-exchange key in this container.");
    if (!exchange && !hasSignature) return failWith(log, "No signature key in this container.");
    if (signature && handOut(index, KeyUse::kSignature, out, log)) return true;
    if (exchange && handOut(index, KeyUse::kExchange, out, log)) return true;
    if (signature && exchange) return failWith(log, "No certificates at this container index.");
    log.LogError(signature ? "unable to read the ksc certificate file" : "unable to read the kxc certificate file");
    log.LogDataSb("certFilename", CardCertFile::name(index, signature ? KeyUse::kSignature : KeyUse::kExchange));
    return false;
}

bool ClsScMinidriver::getCert(int containerIndex, const char* keySpec, ClsCert& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getCert");
    if (!readCmapFile(log)) return false;
    const StringBuffer wanted = keyword(keySpec);
    const bool signature = !wanted.equals("kex"), exchange = !wanted.equals("sig");
    log.LogDataLong("keyContainerIndex", containerIndex);
    log.LogDataSb("keySpec", wanted);
    log.LogDataLong("numCmapFileRecords", m_map.size());
    if (containerIndex >= m_map.size()) {
        log.LogError("keyContainerIndex out of range");
        log.LogDataLong("numKeyContainers", m_map.size());
        return false;
    }
    if (containerIndex >= 0) return getCertAt(containerIndex, signature, exchange, out, log);
    LogNull quiet;
    for (int index = 0; index < m_map.size(); ++index)
        if (getCertAt(index, signature, exchange, out, quiet)) return true;
    return failWith(log, "No key container with certificate found.");
}

bool ClsScMinidriver::GetCert(int containerIndex, const XString& keySpec, ClsCert& out) {
    Method method(*this, "GetCert");
    return method.ends(getCert(containerIndex, keySpec.getUtf8(), out, m_log));
}

// ---- Changing ----

bool ClsScMinidriver::deleteCert(const Certificate& cert, bool deletePrivateKey, LogBase& log) {
    Names files;
    if (!enumMscpCertFiles(files, log) || !readCmapFile(log)) return false;
    ContainerMap map = m_map;
    bool ok = true, changed = false;
    for (int index = 0; index < map.size(); ++index) {
        int numDeleted = 0, numLeft = 0;
        for (KeyUse use : kUses) {
            const StringBuffer name = CardCertFile::name(index, use);
            if (!map.isValid(index) || !files.count(name.getString())) continue;
            log.LogDataSb("filename", name);
            const Certificate* onCard = cachedCert(index, use, log);
            const bool isIt = onCard && isSameCert(*onCard, cert, log);
            if (isIt && cardDeleteFile("mscp", name.getString(), log)) {
                map.setKey(index, use, 0);
                ++numDeleted;
            } else {
                ok = ok && !isIt;
                ++numLeft;
            }
        }
        if (!numDeleted) continue;
        changed = true;
        if (!numLeft) map.erase(index);
        if (deletePrivateKey && numLeft)
            ok = failWith(log, "The key container stays, since it has another certificate.");
        if (deletePrivateKey && !numLeft && !deleteKeyContainer(index, log)) ok = false;
    }
    return (!changed || writeCmapFile(map, log)) && ok;
}

bool ClsScMinidriver::DeleteCert(ClsCert& cert, bool deletePrivateKey) {
    const CertOf held(cert);
    Method method(*this, "DeleteCert");
    return method.ends(held.isLoaded(m_log) && deleteCert(*held, deletePrivateKey, m_log));
}

bool ClsScMinidriver::importCert(const Certificate& cert, int index, KeyUse use, const XString& pinId, LogBase& log) {
    _zvPublicKey key;
    DataBuffer der, file;
    if (!getKeyOf(cert, key, log)) return false;
    if (!cert.getDEREncodedCert(der)) return failWith(log, "Unable to get cert DER");
    if (!CardCertFile::pack(der, file, log) || !importKey(index, use, key, pinId, log)) return false;

    if (log.hasOption("NoCmapfileCaching")) m_map.m_bytes.clear();
    if (!readCmapFile(log)) return false;
    ContainerMap map = m_map;
    if (!map.growTo(index + 1)) return false;
    if (!map.guid(index).getSize() || log.hasOption("GenNewContainerGuid")) {
        StringBuffer guid("{");
        if (!ZelvaneUuid::appendUuid(guid) || !guid.appendChar('}')) return false;
        map.setGuid(index, guid.getString());
    }
    map.setKey(index, use, key.getBitLength());
    if (log.hasOption("MakeDefaultContainer")) map.makeDefault(index);
    return writeCmapFile(map, log) && (cardWriteFile("mscp", CardCertFile::name(index, use).getString(), file, log) ||
                                       failWith(log, "Failed to write certificate file."));
}

bool ClsScMinidriver::ImportCert(ClsCert& cert, int containerIndex, const XString& keySpec, const XString& pinId) {
    const CertOf held(cert);
    Method method(*this, "ImportCert");
    if (m_cardName.beginsWith("IDPrime MD")) {
        m_log.LogInfo(
            "Note: To import a certificate for this type of card, first PinAuthenticate with the \"user\" PIN");
        m_log.LogInfo("Then also PinAuthenticate with the \"3\" Digital Signature PIN");
        m_log.LogInfo("and pass \"3\" to the PinID (last argument) of this method.");
    }
    m_log.LogDataBool("pin_authenticated", m_pinAuthenticated);
    return method.ends(held.isLoaded(m_log) && importCert(*held, containerIndex, useOf(keySpec), pinId, m_log));
}
