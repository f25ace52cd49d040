// Signing with a key that isn't in memory.

#include "pki/keys/ClsRsa.h"

bool ClsRsa::signOnToken(const DataBuffer&, int, TokenPadding, DataBuffer&, LogBase& log) {
    LogContextExitor context(log, "rsa_pkcs11_sign");
    log.LogError("Signing on a token is not available yet.");
    return false;
}
