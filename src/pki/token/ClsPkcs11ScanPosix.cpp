#include "pki/token/ClsPkcs11.h"

bool ClsPkcs11::locateModule(StringBuffer&) { return true; }

bool ClsPkcs11::scan(ClsJsonObject&, LogBase& log) {
    log.LogInfo("SharedLibPath is empty...");
    return false;
}
