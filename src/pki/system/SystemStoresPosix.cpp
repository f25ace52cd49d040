#include <stdlib.h>
#include <unistd.h>

#include <initializer_list>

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

void loadRoots() {
    if (SysTrustedRoots::isFilled()) return;
    for (const char* path : {static_cast<const char*>(secure_getenv("SSL_CERT_FILE")),
                             "/etc/ssl/certs/ca-certificates.crt",                 // Debian
                             "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",  // Fedora
                             "/etc/ssl/ca-bundle.pem",                             // SUSE
                             "/etc/ssl/cert.pem"}) {                               // Alpine
        if (path && access(path, F_OK) == 0) return SysTrustedRoots::loadOnce(path);
    }
}
bool hasRoot(const ZelvaneX509&, LogBase&) { return false; }
bool leadsToRoot(const Certificate&, LogBase&) { return false; }

}  // namespace SystemStores
