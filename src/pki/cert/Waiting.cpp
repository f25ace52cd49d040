// Members that need the reader and writer of PFX files.

#include "core/log/FailWith.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/CertMgr.h"
#include "pki/store/SystemCerts.h"

// The functions below all end here: they log the error and return false without touching their
// arguments. An output buffer or a CertificateHolder pointer therefore keeps what the caller had
// in it, and has to be initialized before the call if it is read afterwards.
static bool notYet(LogBase& log) { return failWith(log, "PFX files are not available yet."); }

bool SystemCerts::addPfxSource(const DataBuffer&, const char*, CertificateHolder**, LogBase& log) {
    return notYet(log);
}
bool SystemCerts::addPkcs12(Pkcs12&, CertificateHolder**, LogBase& log) { return notYet(log); }
bool CertMgr::importPfxFile2(const char*, const char*, CertificateHolder**, LogBase& log) { return notYet(log); }
bool CertMgr::importPfxData(const DataBuffer&, const char*, CertificateHolder**, LogBase& log) { return notYet(log); }
bool CertMgr::importPkcs12(Pkcs12&, const char*, CertificateHolder**, LogBase& log) { return notYet(log); }
bool ClsCert::exportToPfx(DataBuffer&, const XString&, bool, LogBase& log) { return notYet(log); }
