/*
 * Copies a key into a new holder, and derives a bag's local key id by hashing the DER of the
 * public key.
 */
#include "pki/pkcs/UnshroudedKey2.h"

#include <new>

#include "crypto/hash/HashState.h"
#include "pki/pkcs/SafeBagAttributes.h"

UnshroudedKey2* UnshroudedKey2::createNewObject() { return new (std::nothrow) UnshroudedKey2; }

UnshroudedKey2* UnshroudedKey2::cloneUnshroudedKey() const {
    UnshroudedKey2* clone = createNewObject();
    if (clone && clone->key.copyFromPubKey(key)) return clone;
    deleteObject(clone);
    return nullptr;
}

bool UnshroudedKey2::generateLocalKeyId(LogBase& log) {
    DataBuffer der;
    Digest digest;
    SafeBagAttributes* attributes = key.editBagAttrs();
    if (!attributes || !key.toPubKeyDer(true, der, log) || !digestOf(kMd5, der, digest)) return false;
    // The old id is dropped only now, so a failure to encode or hash leaves it in place.
    attributes->localKeyId.clear();
    return attributes->localKeyId.append(digest, kMd5.digestSize);
}
