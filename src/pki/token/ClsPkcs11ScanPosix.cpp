#include "pki/token/ClsPkcs11.h"

bool ClsPkcs11::locateModule(StringBuffer&) { return true; }

bool ClsPkcs11::scan(ClsJsonObject&, LogBase& log) {
    return failWith(log, "SharedLibPath is empty: it names the driver of the token.");
}
