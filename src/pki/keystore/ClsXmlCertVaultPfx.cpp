#include "core/log/FailWith.h"
#include "pki/keystore/ClsXmlCertVault.h"

// To be: vault.importPkcs12 of the object's Pkcs12 with its password, under the object's lock.
bool ClsXmlCertVault::importPfxObject(ClsPfx&, CertMgr&, LogBase& log) {
    return failWith(log, "The PFX object is not available yet.");
}
