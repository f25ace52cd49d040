/*
 * Makes X25519 and Ed25519 key pairs and agrees on shared secrets, after checking for null
 * pointers. The work is done by Ed25519Group, _zvSignEd25519 and x25519; Ed25519 keys are first
 * converted to their X25519 counterparts and then take the ordinary path.
 */
#include "publickey/curve25519/_zvCurve25519b.h"

#include <cstring>

#include "crypto/hash/HashState.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/curve25519/Ed25519Group.h"
#include "publickey/curve25519/Field25519.h"
#include "publickey/curve25519/X25519.h"

bool _zvCurve25519b::genKeyAgreePair(const unsigned char* random32, unsigned char* public32, unsigned char* private32) {
    if (!random32 || !public32 || !private32) return false;
    // memmove lets private32 be the same buffer as random32. It is filled first, since the public
    // key is computed from it.
    memmove(private32, random32, 32);
    setFixedBits(private32);
    Ed25519Group::get().x25519Public(public32, private32);
    return true;
}

bool _zvCurve25519b::genKeyAgreePair2(const unsigned char* seed32, unsigned char* public32, unsigned char* copy32) {
    if (!seed32 || !public32 || !copy32) return false;
    memmove(copy32, seed32, 32);
    // Computed from the copy, so public32 may even overwrite the seed.
    _zvSignEd25519::publicKey(copy32, public32);
    return true;
}

bool _zvCurve25519b::genSharedSecret(const unsigned char* private32, const unsigned char* peer32, unsigned char* out32,
                                     LogBase&) {
    return private32 && peer32 && out32 && x25519(out32, private32, peer32);
}

bool _zvCurve25519b::genSharedSecretOfEd25519(const unsigned char* seed32, const unsigned char* peer32,
                                              unsigned char* out32, LogBase& log) {
    if (!seed32 || !peer32 || !out32) return false;
    Digest scalar;  // of which the first half counts
    // x25519 sets the fixed bits, which gives the same scalar that signing derives from this seed.
    digestOf(kSha512, seed32, 32, scalar);

    // u = (1 + y) / (1 - y)
    const Field25519& field = Field25519::get();
    const Number25519 one = {1, 0, 0, 0};
    Number25519 y, above, below;
    unsigned char u[32];
    // This drops the sign of x. u depends on y alone, so a point and its opposite lead to the same
    // secret.
    Field25519::fromBytes(y, peer32);
    add25519(above, one, y);
    sub25519(below, one, y);
    // For y = 1 the denominator is 0 and so is its inverse; u becomes 0 and the agreement returns
    // false.
    field.invert(below, below);
    field.mul(above, above, below);
    Field25519::toBytes(u, above);
    return genSharedSecret(scalar, u, out32, log);
}
