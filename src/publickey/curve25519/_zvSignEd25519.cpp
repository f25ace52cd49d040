/*
 * Signs and verifies with Ed25519. A seed is expanded by SHA-512 into a scalar and a nonce prefix;
 * signing hashes twice, first for the nonce and then for the challenge, and combines both modulo
 * the group's order. Verification recomputes the challenge and leaves the curve equation to
 * Ed25519Group::differenceIs.
 */
#include "publickey/curve25519/_zvSignEd25519.h"

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/HashState.h"
#include "publickey/curve25519/Ed25519Group.h"
#include "publickey/curve25519/X25519.h"

namespace {

using Scalar = Ed25519Group::Scalar;

// What a seed stands for: the scalar a, the prefix that makes nonces, and the public key a·B.
struct ExpandedKey {
    unsigned char bytes[64];
    Scalar scalar;
    unsigned char publicKey[32];

    explicit ExpandedKey(const unsigned char* seed) {
        // The first 32 bytes become the scalar, the last 32 stay as the prefix; setFixedBits
        // touches only the former.
        digestOf(kSha512, seed, 32, bytes);
        setFixedBits(bytes);
        const Ed25519Group& group = Ed25519Group::get();
        group.scalarFromBytes(scalar, bytes, 32);
        group.multiplyBase(publicKey, scalar);
    }
    ~ExpandedKey() { wipeMemory(this, sizeof *this); }
    const unsigned char* prefix() const { return bytes + 32; }
};

// The hash of up to three pieces, modulo the group's order.
void hashToScalar(Scalar& r, const unsigned char* a, const unsigned char* b, const unsigned char* msg, unsigned int n) {
    HashState hash(kSha512);
    unsigned char digest[64];
    hash.add(a, 32);
    hash.add(b, 32);
    hash.add(msg, n);
    hash.finish(digest);
    // All 512 bits are reduced, so the remainders of the order of about 2^252 are almost evenly
    // spread.
    Ed25519Group::get().scalarFromBytes(r, digest, 64);
    wipeMemory(digest, sizeof digest);
}

}  // namespace

void _zvSignEd25519::publicKey(const unsigned char* private32, unsigned char* public32) {
    // The key is complete before public32 is written, so both pointers may be the same.
    ExpandedKey key(private32);
    for (int i = 0; i < 32; i++) public32[i] = key.publicKey[i];
}

bool _zvSignEd25519::ed25519_sign_2(unsigned char* sig64, const unsigned char* msg, unsigned int n,
                                    const unsigned char* private32, const unsigned char*) {
    if (!sig64 || !private32) return false;
    const Ed25519Group& group = Ed25519Group::get();
    ExpandedKey key(private32);
    Scalar nonce, s;
    unsigned char commitment[32];
    // The nonce comes from the secret prefix and the message alone, so signing the same message
    // again gives the same signature.
    hashToScalar(nonce, key.prefix(), nullptr, msg, n);
    group.multiplyBase(commitment, nonce);

    // s = nonce + H(R, A, message)·a
    hashToScalar(s, commitment, key.publicKey, msg, n);
    // Only one factor enters the inner form, which is the number times 2^256. The product takes
    // that factor out again, so s is a plain number afterwards and needs no leave.
    group.order.enter(s.limbs, s.limbs);
    group.order.mul(s.limbs, s.limbs, key.scalar.limbs);
    group.order.add(s.limbs, s.limbs, nonce.limbs);
    // sig64 is written only now, after both hashes have read the message, so the buffers may
    // overlap.
    for (int i = 0; i < 32; i++) sig64[i] = commitment[i];
    Ed25519Group::scalarToBytes(sig64 + 32, s);
    // With the nonce, anyone could solve s = nonce + k·a for the secret scalar a.
    wipeMemory(&nonce, sizeof nonce);
    return true;
}

bool _zvSignEd25519::ed25519_verify_signature(const unsigned char* sig64, const unsigned char* msg, unsigned int n,
                                              const unsigned char* public32) {
    if (!sig64 || !public32) return false;
    const Ed25519Group& group = Ed25519Group::get();
    Scalar s, k;
    for (int i = 0; i < 4; i++) s.limbs[i] = loadLe64(sig64 + 32 + 8 * i);
    // s + L would yield the same point as s, as L·B is the neutral one.
    if (!group.order.isReduced(s.limbs)) return false;  // else each signature would have a second form
    // The order is R, A, message, as in signing.
    hashToScalar(k, sig64, public32, msg, n);
    return group.differenceIs(sig64, s, k, public32);
}
