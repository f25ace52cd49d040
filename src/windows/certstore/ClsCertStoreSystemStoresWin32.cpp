// The store object with a store of Windows.

#include <utility>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertStore.h"
#include "pki/store/CertMgr.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "windows/certstore/CardProviders.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/KeyStorage.h"

using Store = CertificateStore;

static const char kNoStore[] = "No certificate store has been opened.";

// ---- Opening. After a failure the store that was open stays so. ----

bool ClsCertStore::adoptWindowsStore(CertificateStore* store) {
    CritSecExitor lock(this);
    if (store) delete std::exchange(m_windowsStore, store);
    return store;
}

void ClsCertStore::dotNetDispose() {
    CritSecExitor lock(this);
    delete std::exchange(m_windowsStore, nullptr);
}

bool ClsCertStore::CreateMemoryStore() {
    MethodCall call(*this, "CreateMemoryStore");
    return adoptWindowsStore(Store::createMemoryStore(m_log).release());
}

bool ClsCertStore::CreateFileStore(const XString& path) {
    MethodCall call(*this, "CreateFileStore");
    m_log.LogDataX("filename", path);
    return adoptWindowsStore(Store::openFileStore(path.getUtf8(), Store::kCreate, m_log).release());
}

bool ClsCertStore::OpenFileStore(const XString& path, bool readOnly) {
    MethodCall call(*this, "OpenFileStore");
    m_log.LogDataX("filename", path);
    return adoptWindowsStore(Store::openFileStore(path.getUtf8(), Store::modeOf(readOnly), m_log).release());
}

bool ClsCertStore::CreateRegistryStore(const XString& hive, const XString& keyPath) {
    MethodCall call(*this, "CreateRegistryStore");
    return adoptWindowsStore(Store::openRegistryStore(hive, keyPath, Store::kCreate, m_log).release());
}

bool ClsCertStore::OpenRegistryStore(const XString& hive, const XString& keyPath, bool readOnly) {
    MethodCall call(*this, "OpenRegistryStore");
    return adoptWindowsStore(Store::openRegistryStore(hive, keyPath, Store::modeOf(readOnly), m_log).release());
}

bool ClsCertStore::OpenOutlookStore(bool readOnly) {
    MethodCall call(*this, "OpenOutlookStore");
    return adoptWindowsStore(Store::openOutlookStore(Store::modeOf(readOnly), m_log).release());
}

bool ClsCertStore::OpenZelvaneStore(bool readOnly) {
    MethodCall call(*this, "OpenZelvaneStore");
    return adoptWindowsStore(Store::openZelvaneStore(Store::modeOf(readOnly), m_log).release());
}

bool ClsCertStore::OpenCurrentUserStore(bool readOnly) {
    MethodCall call(*this, "OpenCurrentUserStore");
    m_log.LogDataBool("readOnly", readOnly);
    return adoptWindowsStore(
        Store::openSystemStore(Store::kCurrentUser, "MY", Store::modeOf(readOnly), m_log).release());
}

bool ClsCertStore::OpenLocalSystemStore(bool readOnly) {
    MethodCall call(*this, "OpenLocalSystemStore");
    return adoptWindowsStore(
               Store::openSystemStore(Store::kLocalMachine, "MY", Store::modeOf(readOnly), m_log).release()) ||
           failWith(m_log, "Failed to open local machine certificate store");
}

bool ClsCertStore::OpenWindowsStore(const XString& location, const XString& name, bool readOnly) {
    MethodCall call(*this, "OpenWindowsStore");
    m_log.LogDataX("storeLocation", location);
    m_log.LogDataX("storeName", name);
    m_log.LogDataBool("readOnly", readOnly);
    // Any other text stands for the machine, which programs have several names for.
    const bool isUsers = StringBuffer(trimmed(location.getUtf8()).c_str()).equalsIgnoreCase("currentuser");
    XString upper(name.getUtf8());
    upper.toUpperCase();
    return call.ends(adoptWindowsStore(Store::openSystemStore(isUsers ? Store::kCurrentUser : Store::kLocalMachine,
                                                              upper.getUtf8(), Store::modeOf(readOnly), m_log)
                                           .release()));
}

bool ClsCertStore::OpenSmartcard(const XString& preferred) {
    static CardRoutes routes("certstore");
    MethodCall call(*this, "OpenSmartcard");
    m_log.LogDataX("preferredCsp", preferred);
    auto keep = [&](Store::Owner store) {
        if (store) store->logCertificates(m_log);
        return adoptWindowsStore(store.release());
    };
    auto byCng = [&](const std::string& provider) {
        LogContextExitor context(m_log, "loadCertStoreFromSmartcard_cng");
        return keep(KeyStorage::smartCardStore(provider.c_str(), m_log));
    };
    auto byCapi = [&](const CryptoSP& provider) {
        LogContextExitor context(m_log, "loadCertStoreFromSmartcard_capi");
        m_smartCardPin.trim2();
        if (!m_smartCardPin.isEmpty()) CryptoSP::setPin(provider.handle(), m_smartCardPin, 64, m_log);
        return keep(provider.smartCardStore(m_log));
    };
    return call.ends(routes.tryBoth(preferred.getUtf8(), byCng, byCapi, m_log));
}

// ---- Changing ----

bool ClsCertStore::AddCertificate(ClsCert& object) {
    const ClsRef<Certificate> cert(object.shareCertificate());
    MethodCall call(*this, "AddCertificate");
    if (!cert) return failWith(m_log, "No internal certificate.");
    bool added = m_windowsStore || failWith(m_log, kNoStore);
    if (added) {
        CritSecExitor lock(cert.get());
        MsCertificate* half = MsCertificate::of(*cert, m_log);
        added = half && m_windowsStore->add(*half, CERT_STORE_ADD_REPLACE_EXISTING, m_log);
    }
    if (CertMgr* vault = m_vault.getCreateCertMgr()) vault->importCertificate(cert.get(), m_log);
    return call.ends(added);
}

bool ClsCertStore::RemoveCertificate(ClsCert& object) {
    const ClsRef<Certificate> cert(object.shareCertificate());
    MethodCall call(*this, "RemoveCertificate");
    if (!m_windowsStore) return failWith(m_log, kNoStore);
    if (!cert) return call.ends(failWith(m_log, "Internal error."));
    XString subject;
    cert->getSubjectDN(subject, m_log);
    m_log.LogDataX("certificateDN", subject);
    if (!m_windowsStore->remove(BerSlice(cert->x509().der()), m_log)) return call.ends(false);
    if (CertMgr* vault = m_vault.getCertMgrPtr()) vault->removeCertificate(*cert, m_log);
    return call.ends(true);
}

// ---- Listing and finding ----

static ClsCert* newCertObject(Store::Found found, bool avoidKey, LogBase& log) {
    const auto cert = ClsRef<Certificate>::sharing(MsCertificate::toCertificate(
        std::move(found), avoidKey ? MsCertificate::kAvoidKey : MsCertificate::kCopyKey, log));
    ClsCert* object = ClsCert::createFromCert(cert.get(), log);
    if (object) object->put_AvoidWindowsPkAccess(avoidKey);
    return object;
}

int ClsCertStore::countInWindowsStore() const { return m_windowsStore->numCertificates(); }

ClsCert* ClsCertStore::getFromWindowsStore(int index, LogBase& log) {
    log.LogDataLong("source", 1);
    return newCertObject(m_windowsStore->getNthCertificate(index), m_avoidWindowsPkAccess, log);
}

static Store::Found findByThumbprint(const Store& store, const char* thumbprint) {
    constexpr unsigned int kDigits = 40;
    XString hex(thumbprint);
    hex.removeCharOccurances(' ');
    hex.canonicalizeHexString();
    DataBuffer hash;
    const bool isOne = hex.getSizeUtf8() == kDigits && hex.isHexidecimal() && hash.appendEncoded(hex.getUtf8(), "hex");
    return isOne ? store.findByHash(hash) : nullptr;
}

ClsCert* ClsCertStore::findInWindowsStore(WindowsSearch search, const XString& wanted, LogBase& log, const char* part) {
    if (!m_windowsStore) return nullptr;
    const Store& store = *m_windowsStore;
    const char* value = wanted.getUtf8();
    auto find = [&]() -> Store::Found {
        switch (search) {
            case kBySubject:
                return store.findBySubject(value);
            case kBySubjectPart:
                return store.findBySubjectPart(part, value);
            case kByRfc822Name:
                return store.findByRfc822Name(value);
            case kForSecureEmail:
                return store.findForSecureEmail(value);
            case kBySerial:
                return store.findBySerial(value);
            case kByThumbprint:
                return findByThumbprint(store, value);
            case kByKeyContainer:
                return store.findByKeyContainer(value);
        }
        return nullptr;
    };
    return newCertObject(find(), m_avoidWindowsPkAccess, log);
}

int ClsCertStore::get_NumEmailCerts() {
    CritSecExitor lock(this);
    return m_windowsStore ? int(m_windowsStore->getEmailCertificates().size()) : 0;
}

ClsCert* ClsCertStore::GetEmailCert(int index) {
    MethodCall call(*this, "GetEmailCert");
    if (!m_windowsStore) {
        m_log.LogError(kNoStore);
        return nullptr;
    }
    std::vector<Store::Found> all = m_windowsStore->getEmailCertificates();
    return call.ends(size_t(index) < all.size() ? newCertObject(std::move(all[index]), m_avoidWindowsPkAccess, m_log)
                                                : nullptr);
}
