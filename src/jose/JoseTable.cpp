/*
 * Makes the owned copies of secrets and keys that the tables hold, and checks indices. Each maker
 * allocates, then fills, and returns null if either step fails; Table::set refuses such an empty
 * pointer and leaves the slot as it was.
 */
#include "jose/JoseTable.h"

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"

namespace jose {

bool checkIndex(int index, LogBase& log) {
    // kMaxIndex itself is allowed, so a table grows to 1001 slots at most. Without a bound, one
    // huge index would make it allocate all the slots below.
    if (index >= 0 && index <= kMaxIndex) return true;
    log.LogDataLong("index", index);
    return failWith(log, "invalid index", "The index is negative or too large.");
}

Secret copyOfSecret(const void* bytes, unsigned int n) {
    Secret copy(new (std::nothrow) SecretBytes);
    if (copy && !copy->append(bytes, n)) copy.reset();
    return copy;
}

Secret decodeSecret(const XString& text, const XString& encoding, LogBase& log) {
    Secret bytes(new (std::nothrow) SecretBytes);
    if (bytes && !_clsEncode::decodeKey(secret(text), encoding, *bytes, log)) {
        log.LogError("The key cannot be decoded with that encoding.");
        bytes.reset();
    }
    return bytes;
}

Key copyOfKey(const ClsPrivateKey& key, LogBase& log) {
    Key copy(_zvPublicKey::createNewObject());
    if (copy && key.toPrivateKey(*copy)) return copy;
    log.LogError("Failed to clone private key");
    return nullptr;
}

Key copyOfKey(const ClsPublicKey& key, LogBase& log) {
    Key copy(_zvPublicKey::createNewObject());
    if (copy && key.copyTo(*copy, log)) return copy;
    log.LogError("Failed to clone public key");
    return nullptr;
}

}  // namespace jose
