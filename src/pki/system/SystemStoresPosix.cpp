#include "pki/store/TrustedRoots.h"
#include "pki/system/SystemStores.h"

namespace SystemStores {

Certificate* addBySerial(const SystemCerts&, const char*, const char*, const char*, LogBase&) { return nullptr; }
Certificate* addByKeyId(const SystemCerts&, const char*, LogBase&) { return nullptr; }
Certificate* addBySubject(const SystemCerts&, const char*, LogBase&) { return nullptr; }
Certificate* addByEmail(const SystemCerts&, const char*, LogBase&) { return nullptr; }
Certificate* addBySubjectOid(const SystemCerts&, const XString&, const XString&, LogBase&) { return nullptr; }
Certificate* addIssuerOf(const SystemCerts&, const Certificate&, LogBase&) { return nullptr; }
void release(WindowsCertStores*) {}

void loadRoots() { SysTrustedRoots::loadOnce("/etc/ssl/certs/ca-certificates.crt"); }
bool hasRoot(const ZelvaneX509&, LogBase&) { return false; }
bool leadsToRoot(const Certificate&, LogBase&) { return false; }

}  // namespace SystemStores
