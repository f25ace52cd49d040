#include "objects/ClsBinData.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/CertificateHolder.h"

void ClsCert::beginLoad() {
    hold(nullptr);
    clearSysCerts();
}

// A null certificate is a load that has failed.
bool ClsCert::finishLoad(Certificate* cert, LogBase& log) {
    hold(cert);
    if (!cert) return false;
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(cert, log);
    return true;
}

bool ClsCert::finishLoadWithPin(Certificate* cert, LogBase& log) {
    if (!finishLoad(cert, log)) return false;
    checkPropagateSmartCardPin(log);
    return true;
}

// ---- Files and bytes ----

bool ClsCert::LoadFromFile(const XString& path) {
    const Call call(*this, "LoadFromFile", nullptr);
    m_log.LogDataX("path", path);
    beginLoad();
    return call.finish(
        finishLoadWithPin(Certificate::createFromFile2(path.getUtf8(), getSystemCertsPtr(), m_log), m_log));
}

bool ClsCert::loadFromBinary(const DataBuffer& data, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadFromBinary");
    beginLoad();
    return finishLoadWithPin(Certificate::createFromBinaryDetectFmt(data, getSystemCertsPtr(), log), log);
}

bool ClsCert::loadBytes(const char* method, const DataBuffer& data) {
    const Call call(*this, method, nullptr);
    return call.finish(loadFromBinary(data, m_log));
}

bool ClsCert::LoadFromBinary(const DataBuffer& data) { return loadBytes("LoadFromBinary", data); }
bool ClsCert::LoadFromBinary2(const DataBuffer& data) { return loadBytes("LoadFromBinary2", data); }
bool ClsCert::LoadFromBd(ClsBinData& data) { return loadBytes("LoadFromBd", data.m_data); }

// ---- Texts ----

Certificate* ClsCert::parsePem(const XString& pem) {
    return Certificate::createFromPemCertificate(pem.getUtf8(), pem.getSizeUtf8(), getSystemCertsPtr(), m_log);
}

Certificate* ClsCert::parseEncoded(const XString& encoded) {
    StringBuffer text;
    text.setSecureBuf(true);
    text.append(encoded.getUtf8());
    text.replaceAllOccurances("&#13;", "");
    return Certificate::createFromBase64_2(text.getString(), text.getSize(), getSystemCertsPtr(), m_log);
}

bool ClsCert::LoadPem(const XString& pem) {
    const Call call(*this, "LoadPem", nullptr);
    beginLoad();
    return call.finish(finishLoadWithPin(parsePem(pem), m_log));
}

bool ClsCert::LoadFromBase64(const XString& encoded) {
    const Call call(*this, "LoadFromBase64", nullptr);
    beginLoad();
    if (encoded.containsSubstringUtf8("BEGIN CERTIFICATE"))
        return call.finish(finishLoadWithPin(parsePem(encoded), m_log));
    const bool ok = finishLoadWithPin(parseEncoded(encoded), m_log) && getSystemCertsPtr() &&
                    getSystemCertsPtr()->addCertificate(m_cert, m_log);
    if (!ok) hold(nullptr);  // as for a certification request, which no repository takes
    return call.finish(ok);
}

bool ClsCert::SetFromEncoded(const XString& encoded) {
    const Call call(*this, "SetFromEncoded", nullptr);
    return call.finish(finishLoad(parseEncoded(encoded), m_log));
}

// ---- PFX ----

bool ClsCert::loadPfxData(const DataBuffer& data, const XString& password, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadPfxData");
    beginLoad();
    if (!getSystemCertsPtr()) return failWith(log, "No sysCerts.");
    CertificateHolder* primary = nullptr;
    if (!getSystemCertsPtr()->addPfxSource(data, password.getUtf8(), &primary, log)) return false;
    if (!primary) return failWith(log, "No primary certificate found.");
    if (!injectCertH(primary, log) || !verifyPublicMatchesPrivate(log)) return false;
    checkPropagateSmartCardPin(log);
    return true;
}

bool ClsCert::loadPfx(const char* method, const DataBuffer& data, const XString& password) {
    const Call call(*this, method, nullptr);
    return call.finish(loadPfxData(data, password, m_log));
}

bool ClsCert::LoadPfxData(const DataBuffer& data, const XString& password) {
    return loadPfx("LoadPfxData", data, password);
}

bool ClsCert::LoadPfxData2(const DataBuffer& data, const XString& password) {
    return loadPfx("LoadPfxData2", data, password);
}

bool ClsCert::LoadPfxBd(ClsBinData& data, const XString& password) {
    return loadPfx("LoadPfxBd", data.m_data, password);
}

bool ClsCert::LoadPfxFile(const XString& path, const XString& password) {
    const Call call(*this, "LoadPfxFile", nullptr);
    m_log.LogData("class", "Cert");
    m_log.LogDataX("pfxPath", path);
    beginLoad();
    DataBuffer data;
    const bool ok = data.loadFileX(path, m_log) && loadPfxData(data, password, m_log);
    if (!ok) m_log.LogDataX("failedPath", path);
    return call.finish(ok);
}
