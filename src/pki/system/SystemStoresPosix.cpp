/*
 * Finds no certificates in system stores, but fills the system's set of roots from the first PEM
 * bundle that exists at a known place. loadRoots does the filling, and appendRootsFault looks at
 * the same path afterwards to tell why nothing came of it.
 */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include <initializer_list>

#include "core/strings/StringBuffer.h"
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

static const char* rootsFile() {
    // The environment comes first. secure_getenv gives null when the variable is unset or the
    // process runs with raised privileges, such as setuid.
    for (const char* path : {static_cast<const char*>(secure_getenv("SSL_CERT_FILE")),
                             "/etc/ssl/certs/ca-certificates.crt",                 // Debian
                             "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",  // Fedora
                             "/etc/ssl/ca-bundle.pem",                             // SUSE
                             "/etc/ssl/cert.pem"}) {                               // Alpine
        // Only existence is asked for: a file that can't be read is still chosen, so that
        // appendRootsFault can name it.
        if (path && access(path, F_OK) == 0) return path;
    }
    return nullptr;
}

void loadRoots() {
    const char* const path = SysTrustedRoots::isFilled() ? nullptr : rootsFile();
    if (path) SysTrustedRoots::loadOnce(path);
}

bool appendRootsFault(StringBuffer& out) {
    const char* path = rootsFile();
    // Reached when no candidate exists: a variable that names a missing file is then reported with
    // the error of fopen.
    if (!path) path = secure_getenv("SSL_CERT_FILE");
    if (!path || !*path) return false;
    out.append2(path, ": ");
    FILE* const file = fopen(path, "re");
    // One byte is read because a directory can be opened, too, and fails only here. An empty file
    // gives EOF without an error, and so counts as one without certificates.
    if (file && (fgetc(file) != EOF || !ferror(file)))
        out.append("no certificates in PEM");
    else
        out.appendLastOsErrorText();
    // Closed only after the error text has been made, since fclose may change errno.
    if (file) fclose(file);
    return true;
}

bool hasRoot(const ZelvaneX509&, LogBase&) { return false; }
bool leadsToRoot(const Certificate&, LogBase&) { return false; }

}  // namespace SystemStores
