#include "windows/certstore/CertificateStore.h"

#include "core/log/LogContextExitor.h"
#include "windows/platform/Registry.h"

using namespace std::string_literals;

// ---- Opening ----

CertificateStore::~CertificateStore() {
    m_cursor.reset();
    if (m_handle) WinCrypt32::CertCloseStore(m_handle, 0);
}

CertificateStore::Owner CertificateStore::open(const char* provider, DWORD flags, const void* parameter, LogBase& log) {
    if (!WinCrypt32::dll.load(log)) return nullptr;
    if (HCERTSTORE handle = WinCrypt32::CertOpenStore(provider, WinCrypt32::kEncoding, 0, flags, parameter))
        return std::make_unique<CertificateStore>(handle);
    log.LogLastErrorOS();
    return nullptr;
}

static DWORD flagsOf(CertificateStore::Mode mode) {
    return mode == CertificateStore::kRead ? CERT_STORE_READONLY_FLAG : 0;
}

CertificateStore::Owner CertificateStore::createMemoryStore(LogBase& log) {
    return open(CERT_STORE_PROV_MEMORY, 0, nullptr, log);
}

CertificateStore::Owner CertificateStore::openSystemStore(Location location, const char* name, Mode mode,
                                                          LogBase& log) {
    LogContextExitor context(log, "openCertStore");
    const DWORD where = location == kCurrentUser ? CERT_SYSTEM_STORE_CURRENT_USER : CERT_SYSTEM_STORE_LOCAL_MACHINE;
    return open(CERT_STORE_PROV_SYSTEM_W, where | flagsOf(mode), Win32::toWide(name).c_str(), log);
}

CertificateStore::Owner CertificateStore::openRegistryStore(Location location, const char* path, Mode mode,
                                                            LogBase& log) {
    const bool isUsers = location == kCurrentUser;
    RegKeyOwner key(
        regOpenKeyPath(isUsers ? HKEY_CURRENT_USER : HKEY_LOCAL_MACHINE, path, mode == kRead, nullptr, false));
    if (!key && mode == kCreate)
        key.reset(isUsers ? regOpenOrCreateKeyCurrentUser(path) : regOpenOrCreateKeyLocalMachine(path));
    return key ? open(CERT_STORE_PROV_REG, flagsOf(mode), HKEY(key), log) : nullptr;
}

CertificateStore::Owner CertificateStore::openRegistryStore(const XString& hive, const XString& path, Mode mode,
                                                            LogBase& log) {
    log.LogDataX("regRoot", hive);
    log.LogDataX("regPath", path);
    const StringBuffer root(trimmed(hive.getUtf8()).c_str());
    const std::string keys = trimmed(path.getUtf8());
    if (keys.empty())
        log.LogError("No registry path specified");
    else if (!root.getSize())
        log.LogError("No registry hive specified");
    else if (root.equalsIgnoreCase("CurrentUser"))
        return openRegistryStore(kCurrentUser, keys.c_str(), mode, log);
    else if (root.equalsIgnoreCase("LocalMachine"))
        return openRegistryStore(kLocalMachine, keys.c_str(), mode, log);
    else
        log.LogError("Registry hive must be 'CurrentUser' or 'LocalMachine'");
    return nullptr;
}

CertificateStore::Owner CertificateStore::openOutlookStore(Mode mode, LogBase& log) {
    return openRegistryStore(kCurrentUser, "Software/Microsoft/SystemCertificates/AddressBook", mode, log);
}

CertificateStore::Owner CertificateStore::openZelvaneStore(Mode mode, LogBase& log) {
    return openRegistryStore(kLocalMachine, "Software/Zelvane/SystemCertificates", mode == kRead ? kRead : kCreate,
                             log);
}

CertificateStore::Owner CertificateStore::openFileStore(const char* path, Mode mode, LogBase& log) {
    if (!*path) {
        log.LogError("No path specified");
        return nullptr;
    }
    auto file =
        std::make_unique<Win32::File>(Win32::systemPath(path), GENERIC_READ | (mode == kRead ? 0 : GENERIC_WRITE),
                                      mode == kCreate ? OPEN_ALWAYS : OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL);
    if (!file->isOpen()) {
        failWithOsError(log, "Failed to open the file.");
        return nullptr;
    }
    // An empty file is no store yet.
    const bool isNew = mode != kRead && GetFileSize(file->handle(), nullptr) == 0;
    Owner store = isNew ? createMemoryStore(log) : open(CERT_STORE_PROV_FILE, flagsOf(mode), file->handle(), log);
    if (store) store->m_file = std::move(file);
    return store && isNew && !store->save(log) ? nullptr : std::move(store);
}

// ---- Listing ----

static CertificateStore::Found copyOf(const CertView& cert) {
    return MsCertificate::adopt(WinCrypt32::CertDuplicateCertificateContext(cert.context()));
}

// While `visit` answers true. Each step frees the context of the one before.
void CertificateStore::forEach(const std::function<bool(const CertView&)>& visit) const {
    if (!m_handle) return;
    PCCERT_CONTEXT at = WinCrypt32::CertEnumCertificatesInStore(m_handle, nullptr);
    while (at && visit(CertView(at))) at = WinCrypt32::CertEnumCertificatesInStore(m_handle, at);
    if (at) WinCrypt32::CertFreeCertificateContext(at);
}

int CertificateStore::numCertificates() const {
    int count = 0;
    forEach([&count](const CertView&) { return ++count; });
    return count;
}

CertificateStore::Found CertificateStore::getNthCertificate(int index) {
    if (index < 0 || !m_handle) return nullptr;
    if (index < m_cursorIndex) m_cursor.reset();
    if (!m_cursor) m_cursorIndex = -1;
    while (m_cursorIndex < index) {
        const PCCERT_CONTEXT last =
            m_cursor ? WinCrypt32::CertDuplicateCertificateContext(m_cursor->view().context()) : nullptr;
        m_cursor = MsCertificate::adopt(WinCrypt32::CertEnumCertificatesInStore(m_handle, last));
        if (!m_cursor) return nullptr;
        ++m_cursorIndex;
    }
    return copyOf(m_cursor->view());
}

std::vector<CertificateStore::Found> CertificateStore::getAllCertificates() const {
    std::vector<Found> all;
    forEach([&all](const CertView& cert) {
        all.push_back(copyOf(cert));
        return true;
    });
    return all;
}

std::vector<CertificateStore::Found> CertificateStore::getEmailCertificates() const {
    std::vector<Found> all;
    forEach([&all](const CertView& cert) {
        const bool hasAddress =
            CertView::hasPart(cert.subject(), "E", nullptr) || cert.rfc822Name().find('@') != std::string::npos;
        if (hasAddress && cert.allowsEmail()) all.push_back(copyOf(cert));
        return true;
    });
    return all;
}

void CertificateStore::logCertificates(LogBase& log) const {
    LogContextExitor context(log, "certificates");
    forEach([&log](const CertView& cert) {
        log.LogData("SubjectDN", cert.subjectText().c_str());
        log.LogData("SerialNum", cert.serialHex().c_str());
        return true;
    });
}

CertificateStore::Found CertificateStore::findBest(const std::function<int(const CertView&)>& rank) const {
    Found best;
    int bestRank = kNoMatch;
    forEach([&](const CertView& cert) {
        if (const int own = rank(cert); own < bestRank) {
            best = copyOf(cert);
            bestRank = own;
        }
        return bestRank > 0;
    });
    return best;
}

// ---- Changing ----

bool CertificateStore::add(MsCertificate& cert, DWORD disposition, LogBase& log) {
    LogContextExitor context(log, "addCertificateToMsStore");
    if (const KeyProvInfo* info = cert.keyProvInfo(log)) info->log(log);
    m_cursor.reset();
    if (WinCrypt32::CertAddCertificateContextToStore(m_handle, cert.view().context(), disposition, nullptr))
        return save(log);
    if (GetLastError() != DWORD(CRYPT_E_EXISTS))
        return failWithOsError(log, "CertAddCertificateContextToStore failed.");
    log.LogInfo("The certificate already exists in the certificate store.");
    return true;
}

// A context is deleted from the store that it came from, so it must be this store's own.
bool CertificateStore::remove(const BerSlice& der, LogBase& log) {
    LogContextExitor context(log, "removeCertificate");
    m_cursor.reset();
    const Found own = findCopy(der);
    if (!own) SetLastError(CRYPT_E_NOT_FOUND);
    if (own &&
        WinCrypt32::CertDeleteCertificateFromStore(WinCrypt32::CertDuplicateCertificateContext(own->view().context())))
        return save(log);
    return failWithOsError(log, "Failed to delete certificate from certificate store.");
}

bool CertificateStore::save(LogBase& log) {
    if (!m_file) {
        // Few stores wait for this. Those that do are otherwise written when the last of their contexts goes.
        WinCrypt32::CertControlStore(m_handle, 0, CERT_STORE_CTRL_COMMIT, nullptr);
        return true;
    }
    LogContextExitor context(log, "saveCertStore");
    const HANDLE file = m_file->handle();
    if (SetFilePointerEx(file, {}, nullptr, FILE_BEGIN) &&
        WinCrypt32::CertSaveStore(m_handle, WinCrypt32::kEncoding, CERT_STORE_SAVE_AS_STORE, CERT_STORE_SAVE_TO_FILE,
                                  file, 0) &&
        SetEndOfFile(file))
        return true;
    StringBuffer reason;
    reason.appendLastOsErrorText();
    return failWith(log, ("(savingCertStore) "s + reason.getString()).c_str());
}
