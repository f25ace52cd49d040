/*
 * Raises a number to an RSA exponent and gives the result at the full length of the modulus.
 * exptmod turns the bytes into limbs, takes the public power directly, and takes the private one
 * through both primes when the key has them, or else with d. A private result is raised to the
 * public exponent again and must give the input back before anything is written, so a failure
 * after the clearing leaves `out` empty.
 */
#include "publickey/rsa/RsaExponent.h"

#include "core/log/LogBase.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/ConstantTime.h"
#include "publickey/rsa/rsa_key.h"

static int largerBits(const mp_int& a, const mp_int& b) {
    return a.bitLength() > b.bitLength() ? a.bitLength() : b.bitLength();
}

// r = x^exponent mod n, all plain. Only an exponent of that many bits may show.
static bool power(Montgomery& n, const mp_int& exponent, int atLeastBits, uint64_t* r, const uint64_t* x) {
    constexpr int kShort = 64;
    // For a private exponent the caller passes the length of the modulus: a d of 2040 bits under a
    // modulus of 2048 is worked through as 2048 bits, so its true length stays hidden.
    const int bits = exponent.bitLength() > atLeastBits ? exponent.bitLength() : atLeastBits;
    if (bits <= kShort) return n.publicPower(r, x, exponent);
    const int limbs = (bits + 63) / 64;
    LimbArray e(limbs);
    if (!e) return false;
    ZelvaneMp::mpint_to_limbs(exponent, e, limbs);
    n.enter(r, x);
    const Montgomery::Power one = {&n, r, r, e};
    if (!Montgomery::power(&one, 1, bits)) return false;
    n.leave(r, r);
    return true;
}

// r = x^d mod n by way of the primes (the Chinese remainder theorem). r and x have twice the limbs of a prime.
static bool powerByPrimes(const rsa_key& key, uint64_t* r, const uint64_t* x) {
    const int bits = largerBits(key.p, key.q);
    // Both get the limb count of the longer prime, since the two powers run in one call with a
    // common bit count.
    Montgomery p(key.p, Montgomery::limbsFor(bits)), q(key.q, p.limbs());
    const int n = p.limbs();
    LimbArray dP(n), dQ(n), a(n), b(n), qInv(n);
    if (!p.isReady() || !q.isReady() || !dP || !dQ || !a || !b || !qInv) return false;
    ZelvaneMp::mpint_to_limbs(key.dP, dP, n);
    ZelvaneMp::mpint_to_limbs(key.dQ, dQ, n);
    ZelvaneMp::mpint_to_limbs(key.qInv, qInv, n);

    p.enterWide(a, x);
    q.enterWide(b, x);
    const Montgomery::Power powers[] = {{&p, a, a, dP}, {&q, b, b, dQ}};
    if (!Montgomery::power(powers, 2, bits)) return false;

    // b + q·((a − b)/q mod p)
    q.leave(b, b);
    // With p = 11, q = 7, a = 8 and b = 2, qInv is 8: (8 − 2)·8 mod 11 = 4, and 2 + 7·4 = 30,
    // which is 8 modulo 11 and 2 modulo 7.
    p.enter(r, b);
    p.sub(a, a, r);
    // The difference is still in Montgomery form and qInv is plain, so the product comes out
    // plain, as the next step needs it.
    p.mul(a, a, qInv);
    q.multiplyAdd(r, a, q.modulus(), b);
    return true;
}

bool RsaExponent::exptmod(const rsa_key& key, int keyUse, const unsigned char* data, unsigned int size, DataBuffer& out,
                          LogBase& log) {
    constexpr int kMostBits = 16384, kMostBitsForLongExponent = 3072, kLongExponent = 64;
    // This comes before `data` is read, so the input must not lie in `out`.
    out.secureClear();
    const bool isPrivate = keyUse == kPrivate;
    if (isPrivate && !key.isPrivate) return failWith(log, "Private key required, but not provided");
    auto fail = [&log] { return failWith(log, "exptmod failed."); };
    const int bits = key.n.bitLength();
    const auto length = static_cast<unsigned int>(key.n.byteLength());
    if (bits > kMostBits || (!isPrivate && bits > kMostBitsForLongExponent && key.e.bitLength() > kLongExponent))
        return fail();
    // Extra leading bytes are dropped only while they are zero; any other makes the number too
    // large.
    for (; size > length; --size, ++data)
        if (*data) return fail();

    // Primes of different lengths may need more limbs than the modulus.
    const bool byPrimes = isPrivate && !key.p.isZero() && !key.q.isZero();
    const int twoPrimes = byPrimes ? 2 * Montgomery::limbsFor(largerBits(key.p, key.q)) : 0;
    Montgomery n(key.n);
    const int limbs = n.limbs() > twoPrimes ? n.limbs() : twoPrimes;
    LimbArray x(limbs), r(limbs), check(n.limbs());
    if (!n.isReady() || !x || !r || !check) return fail();
    limbsFromBytes(x, limbs, data, size);
    if (!n.isReduced(x)) return fail();

    if (!isPrivate) {
        if (!power(n, key.e, 0, r, x)) return fail();
    } else {
        const bool isDone = byPrimes ? powerByPrimes(key, r, x) : power(n, key.d, bits, r, x);
        if (!isDone || !power(n, key.e, 0, check, r)) return fail();
        if (!equalInConstantTime(check, x, static_cast<size_t>(n.limbs()) * sizeof *x)) return fail();
    }
    unsigned char* p = out.getAppendPtr(length);
    if (!p) return fail();
    limbsToBytes(p, length, r);
    out.addToSize(length);
    return true;
}
