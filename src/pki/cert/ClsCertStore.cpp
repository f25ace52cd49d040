#include "pki/cert/ClsCertStore.h"

#include <initializer_list>
#include <memory>
#include <new>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/CertMgr.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

ClsCertStore* ClsCertStore::createNewCls() { return new (std::nothrow) ClsCertStore; }

template <class Work>
auto ClsCertStore::run(const char* method, Work work) {
    MethodCall call(*this, method);
    const auto result = work();
    logSuccessFailure(bool(result));
    return result;
}

// `search` gets the trimmed value, and is called only when there is something to search.
template <class Search>
ClsCert* ClsCertStore::find(const char* method, const char* logName, const XString& value, Search search) {
    return run(method, [&] {
        XString trimmed;
        trimmed.copyFromX(value);
        trimmed.trim2();
        m_log.LogDataX(logName, trimmed);
        ClsCert* cert = m_windowsStore || m_vault.getCertMgrPtr() ? search(trimmed) : nullptr;
        if (!cert) m_log.LogError("No certificate of the store matches.");
        return cert;
    });
}

void ClsCertStore::get_SmartCardPin(XString& out) const {
    CritSecExitor lock(this);
    out.setSecureX(true);
    out.copyFromX(m_smartCardPin);
}

void ClsCertStore::put_SmartCardPin(const XString& pin) {
    CritSecExitor lock(this);
    m_smartCardPin.copyFromX(pin);
}

// ---- Loading ----

bool ClsCertStore::loadPfxData(const DataBuffer& data, const XString& password, LogBase& log) {
    CritSecExitor lock(this);
    CertMgr* vault = m_vault.getCreateCertMgr();
    return vault && vault->importPfxData(data, password.getUtf8(), nullptr, log);
}

bool ClsCertStore::loadPfxFile(const XString& path, const XString& password, LogBase& log) {
    log.LogDataX("pfxPath", path);
    CertMgr* vault = m_vault.getCreateCertMgr();
    return vault && vault->importPfxFile2(path.getUtf8(), password.getUtf8(), nullptr, log);
}

bool ClsCertStore::loadPem(const XString& pem, LogBase& log) {
    CritSecExitor lock(this);
    CertMgr* vault = m_vault.getCreateCertMgr();
    return vault && vault->importPemText(pem.getUtf8(), "", nullptr, log);
}

bool ClsCertStore::loadPemFile(const XString& path, LogBase& log) {
    log.LogDataX("pemPath", path);
    XBurnAfterUsing pem;
    if (pem.loadFileUtf8(path.getUtf8(), "utf-8", &log) && loadPem(pem, log)) return true;
    log.LogDataX("failedPath", path);
    return false;
}

bool ClsCertStore::LoadPfxData(const DataBuffer& data, const XString& password) {
    return run("LoadPfxData", [&] { return loadPfxData(data, password, m_log); });
}

bool ClsCertStore::LoadPfxData2(const DataBuffer& data, const XString& password) {
    return run("LoadPfxData2", [&] { return loadPfxData(data, password, m_log); });
}

bool ClsCertStore::LoadPfxFile(const XString& path, const XString& password) {
    return run("LoadPfxFile", [&] { return loadPfxFile(path, password, m_log); });
}

bool ClsCertStore::LoadPemFile(const XString& path) {
    return run("LoadPemFile", [&] { return loadPemFile(path, m_log); });
}

bool ClsCertStore::LoadPemStr(const XString& pemOrPath) {
    MethodCall call(*this, "LoadPemStr");
    CertMgr* vault = m_vault.getCreateCertMgr();
    return vault && vault->importPemFile2(pemOrPath, "", nullptr, m_log);
}

// ---- Listing ----

int ClsCertStore::get_NumCertificates() const {
    CritSecExitor lock(this);
    if (m_windowsStore) return countInWindowsStore();
    return m_vault.getCertMgrPtr() ? m_vault.getCertMgrPtr()->getNumEntries() : 0;
}

ClsCert* ClsCertStore::getCertificate(int index, LogBase& log) {
    CritSecExitor lock(this);
    log.LogDataLong("index", index);
    if (m_windowsStore) return getFromWindowsStore(index, log);
    CertMgr* vault = m_vault.getCertMgrPtr();
    return vault ? ClsCert::createFromHolder(vault->getEntryCert(index, log), log) : nullptr;
}

ClsCert* ClsCertStore::GetCertificate(int index) {
    return run("GetCertificate", [&] {
        ClsCert* cert = getCertificate(index, m_log);
        if (!cert) m_log.LogError("No certificate at the given index.");
        return cert;
    });
}

void ClsCertStore::logCertificates(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "CertificateStore");
    LogNull quiet(log);
    for (int i = 0; m_vault.getCertMgrPtr() && i < m_vault.getCertMgrPtr()->getNumEntries(); ++i) {
        const std::unique_ptr<CertificateHolder> holder(m_vault.getCertMgrPtr()->getEntryCert(i, quiet));
        if (!holder) continue;
        const Certificate& cert = *holder->getCertPtr(quiet);
        LogContextExitor certContext(log, "certificate");
        XString text;
        cert.getSubjectPart("CN", text, quiet);
        log.LogDataX("CN", text);
        cert.getSubjectDN(text, quiet);
        log.LogDataX("DN", text);
        log.LogDataBool("hasPrivateKey", cert.hasKnownPrivateKey(quiet));
    }
}

// ---- Finding ----

ClsCert* ClsCertStore::findCertBySubjectPart(const char* part, const XString& value, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findCertBySubjectPart");
    log.LogData("part", part);
    log.LogDataX("value", value);
    if (ClsCert* cert = findInWindowsStore(kBySubjectPart, value, log, part)) return cert;
    CertMgr* vault = m_vault.getCertMgrPtr();
    return vault ? ClsCert::createFromHolder(vault->findBySubjectPart_iter(part, value, log), log) : nullptr;
}

ClsCert* ClsCertStore::findCertByRfc822Name(const XString& emailAddress, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findCertByRfc822Name");
    log.LogDataX("rfc822Name", emailAddress);
    if (ClsCert* cert = findInWindowsStore(kByRfc822Name, emailAddress, log)) return cert;
    CertMgr* vault = m_vault.getCertMgrPtr();
    return vault ? ClsCert::createFromHolder(vault->findCertByEmailAddress(emailAddress, log), log) : nullptr;
}

ClsCert* ClsCertStore::findByEmail(const XString& emailAddress, LogBase& log) {
    if (ClsCert* cert = findCertBySubjectPart("E", emailAddress, log)) return cert;
    log.LogInfo("Searching by RFC822 name...");
    return findCertByRfc822Name(emailAddress, log);
}

ClsCert* ClsCertStore::FindCertBySha1Thumbprint(const XString& thumbprint) {
    return find("FindCertBySha1Thumbprint", "thumbprint", thumbprint, [this](XString& value) {
        ClsCert* cert = findInWindowsStore(kByThumbprint, value, m_log);
        CertMgr* vault = m_vault.getCertMgrPtr();
        return cert || !vault ? cert : ClsCert::createFromHolder(vault->findByThumbprint_iter(value, m_log), m_log);
    });
}

ClsCert* ClsCertStore::FindCertBySerial(const XString& serialNumber) {
    return find("FindCertBySerial", "serialNumber", serialNumber, [this](XString& value) {
        ClsCert* cert = findInWindowsStore(kBySerial, value, m_log);
        CertMgr* vault = m_vault.getCertMgrPtr();
        return cert || !vault ? cert : ClsCert::createFromHolder(vault->findBySerial_iter(value, m_log), m_log);
    });
}

ClsCert* ClsCertStore::FindCertBySubjectCN(const XString& cn) {
    return find("FindCertBySubjectCN", "subjectCN", cn,
                [this](XString& value) { return findCertBySubjectPart("CN", value, m_log); });
}

ClsCert* ClsCertStore::FindCertBySubjectO(const XString& organization) {
    return find("FindCertBySubjectCN", "subjectO", organization,
                [this](XString& value) { return findCertBySubjectPart("O", value, m_log); });
}

ClsCert* ClsCertStore::FindCertBySubjectE(const XString& emailAddress) {
    return find("FindCertBySubjectE", "subjectE", emailAddress,
                [this](XString& value) { return findByEmail(value, m_log); });
}

ClsCert* ClsCertStore::FindCertForEmail(const XString& emailAddress) {
    return find("FindCertBySubjectE", "emailAddr", emailAddress, [this](XString& value) {
        value.toLowerCase();
        ClsCert* cert = findInWindowsStore(kForSecureEmail, value, m_log);
        return cert ? cert : findByEmail(value, m_log);
    });
}

ClsCert* ClsCertStore::FindCertByRfc822Name(const XString& emailAddress) {
    return find("FindCertByRfc822Name", "emailAddr", emailAddress,
                [this](XString& value) { return findCertByRfc822Name(value, m_log); });
}

ClsCert* ClsCertStore::FindCertBySubject(const XString& subject) {
    return find("FindCertBySubject", "subject", subject, [this](XString& value) {
        if (m_windowsStore) return findInWindowsStore(kBySubject, value, m_log);
        LogNull quiet;
        ClsCert* cert = findCertBySubjectPart("CN", value, quiet);
        if (!cert) cert = findByEmail(value, quiet);
        for (const char* part : {"O", "OU", "L", "ST", "C"}) {
            if (!cert) cert = findCertBySubjectPart(part, value, quiet);
        }
        return cert;
    });
}

ClsCert* ClsCertStore::FindCertByKeyContainer(const XString& name) {
    return find("FindCertByKeyContainer", "keyContainerName", name,
                [this](XString& value) { return findInWindowsStore(kByKeyContainer, value, m_log); });
}
