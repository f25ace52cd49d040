#include "core/log/FailWith.h"
#include "net/trust/ClsTrustedRoots.h"

// To be: addCert of each trusted certificate, up to the first that fails; false when there is none.
bool ClsTrustedRoots::addJavaKeyStore(ClsJavaKeyStore&, ProgressMonitor*, LogBase& log) {
    return failWith(log, "The Java key store object is not available yet.");
}
