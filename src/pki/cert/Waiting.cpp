// Members that need the objects for PEM, PFX and keys.

#include "core/log/FailWith.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/CertMgr.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"

static bool wait(LogBase& log) {
    return failWith(log, "PEM bundles, PFX files and key objects are not available yet.");
}

Certificate* Certificate::createFromPemBundle(const char*, unsigned int, SystemCerts*, LogBase& log) {
    return wait(log), nullptr;
}
bool SystemCerts::addPfxSource(const DataBuffer&, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
bool SystemCerts::addPkcs12(Pkcs12&, CertificateHolder**, LogBase& log) { return wait(log); }
bool CertMgr::importPfxFile2(const char*, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
bool CertMgr::importPfxData(const DataBuffer&, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
bool CertMgr::importPkcs12(Pkcs12&, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
bool CertMgr::importPemFile2(const XString&, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
bool CertMgr::importPemText(const char*, const char*, CertificateHolder**, LogBase& log) { return wait(log); }
ClsPrivateKey* ClsCert::exportPrivateKey(LogBase& log) const { return wait(log), nullptr; }
ClsPublicKey* ClsCert::exportPublicKey(LogBase& log) const { return wait(log), nullptr; }
bool ClsCert::setPrivateKey(ClsPrivateKey&, LogBase& log) { return wait(log); }
bool ClsCert::exportToPfx(DataBuffer&, const XString&, bool, LogBase& log) { return wait(log); }
bool Certificate::setPrivateKeyPem(XString&, LogBase& log) { return wait(log); }
