/*
 * Signs hashes with DSA and verifies such signatures. signHash draws nonces until signWith yields
 * two numbers that aren't zero; sign_hash_for_ssh writes them as r ‖ s, and sign_hash turns that
 * into DER. Both verifying methods read their form into a SignaturePair and leave the decision to
 * isValid. Signing, verifying and computePublic ask isUsable before they raise anything to a
 * power, and share powers() for the work modulo p.
 */
#include "publickey/dsa/_zvDsa.h"

#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/SignatureNonce.h"
#include "publickey/SignaturePair.h"

static int limbsOf(int bits) { return (bits + 63) / 64; }

bool _zvDsa::isTooLarge(uint64_t pBits, uint64_t qBits) {
    // A p of up to 4096 bits may come with a q of up to 4096, a longer p only with one of up to
    // 1024: 8192 with 2048 is too large.
    constexpr uint64_t kMostBits = 10000, kLong = 4096, kMostBitsOfQForLong = 1024;
    if (pBits > kMostBits) return true;
    return pBits > kLong ? qBits > kMostBitsOfQForLong : qBits > kLong;
}

// Whether the key's numbers are such that something can be calculated with them; peers choose them.
static bool isUsable(const dsa_key& key) {
    // Montgomery arithmetic needs odd moduli. y may be zero here, because computePublic asks
    // before it has made y.
    const int pBits = key.p.bitLength(), qBits = key.q.bitLength();
    return key.p.isOdd() && key.q.isOdd() && qBits < pBits && qBits > 1 && !_zvDsa::isTooLarge(pBits, qBits) &&
           !key.g.isNegative() && key.g.bitLength() <= pBits && !key.y.isNegative() && key.y.bitLength() <= pBits;
}

// r = (base1^exponent1)·(base2^exponent2) mod p; the second pair may be null. Exponents are secret but for their
// length.
static bool powers(const mp_int& p, const mp_int& base1, const mp_int& exponent1, const mp_int* base2,
                   const mp_int* exponent2, int exponentBits, mp_int& r) {
    Montgomery m(p);
    // exponentBits must cover both exponents, as it is the count of bits worked through. Shorter
    // ones are filled up with zeros to the same number of limbs, 3 for 160 bits.
    const int n = m.limbs(), e = limbsOf(exponentBits);
    LimbArray a(n), b(n), ea(e), eb(e);
    mp_int reduced;
    if (!m.isReady() || !a || !b || !ea || !eb) return false;
    auto enter = [&](const mp_int& base, uint64_t* limbs) {
        if (!ZelvaneMp::mp_mod(base, p, reduced)) return false;
        ZelvaneMp::mpint_to_limbs(reduced, limbs, n);
        m.enter(limbs, limbs);
        return true;
    };
    if (!enter(base1, a) || (base2 && !enter(*base2, b))) return false;
    ZelvaneMp::mpint_to_limbs(exponent1, ea, e);
    if (exponent2) ZelvaneMp::mpint_to_limbs(*exponent2, eb, e);
    // Each power overwrites its base. With one base the count of 1 keeps the second row out of the
    // calculation.
    const Montgomery::Power both[] = {{&m, a, a, ea}, {&m, b, b, eb}};
    if (!Montgomery::power(both, base2 ? 2 : 1, exponentBits)) return false;
    if (base2) m.mul(a, a, b);
    m.leave(a, a);
    return ZelvaneMp::mpint_from_limbs(r, a, n);
}

bool _zvDsa::computePublic(dsa_key& key, LogBase& log) {
    // An x shorter than q is treated as if it were as long, which hides its length. A longer one,
    // which set_key_hex can bring, sets the count itself and so has to pass isTooLarge too.
    const int bits = key.x.bitLength() > key.q.bitLength() ? key.x.bitLength() : key.q.bitLength();
    if (isUsable(key) && !isTooLarge(key.p.bitLength(), bits) &&
        powers(key.p, key.g, key.x, nullptr, nullptr, bits, key.y))
        return true;
    return failWith(log, "Invalid DSA parameters.");
}

// The leftmost bits of the hash, as many as q has.
static bool numberOfHash(const unsigned char* hash, unsigned int n, const mp_int& q, mp_int& z) {
    // A hash of 32 bytes with a q of 158 bits is cut to 20 bytes, then shifted right by 160 − 158
    // = 2. One of 20 bytes with a q of 256 bits stays whole. The result can still be q or more, so
    // it has to be reduced later.
    const auto length = static_cast<unsigned int>(q.byteLength());
    if (n > length) n = length;
    const int spare = static_cast<int>(8 * n) - q.bitLength();
    return ZelvaneMp::mpint_from_bytes(z, hash, static_cast<int>(n)) &&
           (spare <= 0 || ZelvaneMp::mp_shift_right(z, spare, z));
}

// ---- Signing ----

// A secret number modulo q, in the inner form of q's arithmetic.
static bool enterModQ(Montgomery& q, const mp_int& modulus, const mp_int& number, uint64_t* r) {
    mp_int reduced;
    if (!ZelvaneMp::mp_mod_secret(number, modulus, reduced)) return false;
    ZelvaneMp::mpint_to_limbs(reduced, r, q.limbs());
    q.enter(r, r);
    return true;
}

// r = (g^k mod p) mod q and s = (z + x·r)/k mod q. Zero in either means that another nonce is needed.
static bool signWith(const dsa_key& key, const mp_int& k, const mp_int& z, mp_int& r, mp_int& s) {
    Montgomery q(key.q);
    const int n = q.limbs(), bits = key.q.bitLength();
    LimbArray a(n), b(n), inverse(n), exponent(n);
    mp_int less;
    if (!q.isReady() || !a || !b || !inverse || !exponent || !ZelvaneMp::mp_sub_d(key.q, 2, less) ||
        !powers(key.p, key.g, k, nullptr, nullptr, bits, r) || !ZelvaneMp::mp_mod_secret(r, key.q, r) ||
        !enterModQ(q, key.q, key.x, a) || !enterModQ(q, key.q, r, b))
        return false;
    // Traced with p = 23, q = 11, g = 4, x = 3, k = 2 and z = 5: r is 16 mod 11 = 5, x·r is 4, its
    // negative 7, and 5 − 7 gives 9, which is z + x·r. 1/k is 2^9 = 6, so s is 54 mod 11 = 10.
    q.mul(a, a, b);
    if (!enterModQ(q, key.q, z, b)) return false;
    q.sub(a, exponent, a);  // which is zero still: −x·r
    q.sub(a, b, a);

    // q is prime, so 1/k is k^(q − 2).
    ZelvaneMp::mpint_to_limbs(less, exponent, n);
    const Montgomery::Power power = {&q, inverse, inverse, exponent};
    if (!enterModQ(q, key.q, k, inverse) || !Montgomery::power(&power, 1, bits)) return false;
    q.mul(a, a, inverse);
    q.leave(a, a);
    return ZelvaneMp::mpint_from_limbs(s, a, n);
}

static bool signHash(const unsigned char* hash, unsigned int n, const dsa_key& key, mp_int& r, mp_int& s,
                     LogBase& log) {
    if (!key.isPrivate) return failWith(log, "Must use a private key to create DSA signature.");
    const auto length = static_cast<unsigned int>(key.q.byteLength());
    mp_int x, z, reduced;
    DataBuffer random, xBytes, zBytes, nonce;
    for (DataBuffer* secret : {&random, &xBytes, &nonce}) secret->m_secure = true;
    // SignatureNonce gets x and the hash reduced modulo q and at q's full byte length, leading
    // zeros included.
    if (!isUsable(key) || !hash || !numberOfHash(hash, n, key.q, z) || !ZelvaneMp::mp_mod_secret(key.x, key.q, x) ||
        !ZelvaneMp::mp_mod_secret(z, key.q, reduced) || !ZelvaneMp::mpint_to_db_fixed(x, length, xBytes) ||
        !ZelvaneMp::mpint_to_db_fixed(reduced, length, zBytes) || !ZelvaneRand::randomBytes2(length, random, log) ||
        !nonce.resize(length)) {
        return failWith(log, "Failed to create DSA signature.");
    }
    SignatureNonce nonces(key.q.bitLength(), xBytes.getData2(), zBytes.getData2(), random);
    Montgomery q(key.q);
    LimbArray limbs(q.limbs());
    if (!q.isReady() || !limbs) return false;
    // Half of the draws at worst are above q; so many in a row come of a key with which nothing can be signed.
    constexpr int kMostDraws = 200;
    for (int i = 0; i < kMostDraws; ++i) {
        mp_int k;
        nonces.next(nonce.getData2());
        limbsFromBytes(limbs, q.limbs(), nonce.getData2(), length);
        if (!ZelvaneMp::mpint_from_limbs(k, limbs, q.limbs())) break;
        // A draw of q or more is thrown away, not reduced, since reducing would favour small
        // nonces: with q = 11 and 4 bits, 11 to 15 would fall on 0 to 4 again.
        if (k.isZero() || !q.isReduced(limbs)) continue;
        // A failed calculation ends the loop, while a zero r or s only costs another draw.
        if (!signWith(key, k, z, r, s)) break;
        if (!r.isZero() && !s.isZero()) return true;
    }
    return failWith(log, "Failed to create DSA signature.");
}

bool _zvDsa::sign_hash(const unsigned char* hash, unsigned int n, const dsa_key& key, DataBuffer& sig, LogBase& log) {
    DataBuffer rs;
    SignaturePair pair;
    return sign_hash_for_ssh(hash, n, key, rs, log) && pair.readHalves(rs.getData2(), rs.getSize()) &&
           pair.appendDer(sig);
}

// SSH has 20 bytes for each number; longer keys get what they need.
static unsigned int sshLength(const dsa_key& key) {
    constexpr unsigned int kLeast = 20;
    const auto length = static_cast<unsigned int>(key.q.byteLength());
    // A q of 160 bits gives 20 and one of 256 bits 32; for a shorter q the numbers get leading
    // zeros.
    return length > kLeast ? length : kLeast;
}

bool _zvDsa::sign_hash_for_ssh(const unsigned char* hash, unsigned int n, const dsa_key& key, DataBuffer& sig,
                               LogBase& log) {
    mp_int r, s;
    return signHash(hash, n, key, r, s, log) && ZelvaneMp::mpint_to_db_fixed(r, sshLength(key), sig) &&
           ZelvaneMp::mpint_to_db_fixed(s, sshLength(key), sig);
}

// ---- Verifying ----

// Only numbers from 1 to q − 1 will do.
static bool readNumber(const SignaturePair::Number& bytes, const mp_int& q, mp_int& v) {
    // A zero s has no inverse, and s + q would pass as a second form of the same signature.
    return ZelvaneMp::mpint_from_bytes(v, bytes.data, static_cast<int>(bytes.n)) && !v.isZero() &&
           ZelvaneMp::mp_cmp(v, q) < 0;
}

// (g^(z/s) · y^(r/s) mod p) mod q = r
static bool isValid(const dsa_key& key, const unsigned char* hash, unsigned int n, const SignaturePair& pair) {
    mp_int r, s, z, inverse, u, v, product;
    // With the numbers traced in signWith, r = 5, s = 10 and y = 18: 1/s is 10, u and v are both
    // 6, 4^6 · 18^6 mod 23 is 2 · 8 = 16, and 16 mod 11 is r again. A step that fails counts as an
    // invalid signature. Nothing here is secret, so plain functions serve.
    return isUsable(key) && readNumber(pair.r, key.q, r) && readNumber(pair.s, key.q, s) &&
           numberOfHash(hash, n, key.q, z) && ZelvaneMp::mp_invmod(s, key.q, inverse) &&
           ZelvaneMp::mp_mul(z, inverse, u) && ZelvaneMp::mp_mod(u, key.q, u) && ZelvaneMp::mp_mul(r, inverse, v) &&
           ZelvaneMp::mp_mod(v, key.q, v) && powers(key.p, key.g, u, &key.y, &v, key.q.bitLength(), product) &&
           ZelvaneMp::mp_mod(product, key.q, product) && ZelvaneMp::mp_cmp(product, r) == 0;
}

// Anybody can make a signature for an empty one.
static bool hasHash(const unsigned char* hash, unsigned int n, LogBase& log) {
    if (!hash || n == 0) log.LogError("The hash is empty.");
    return hash && n > 0;
}

bool _zvDsa::verify_hash(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                         const dsa_key& key, bool& valid, LogBase& log) {
    // Set before the first return, so that a caller who looks only at valid doesn't see an old
    // true.
    valid = false;
    if (!hasHash(hash, hashLen, log)) return false;
    SignaturePair pair;
    if (!pair.readDer(sig, n))
        return failWith(log, "Failed to ASN.1 decode DSA signature", "This is no DSA signature, or it is cut off.");
    valid = isValid(key, hash, hashLen, pair);
    return true;
}

bool _zvDsa::dssVerifySig(const dsa_key& key, const unsigned char* sig, unsigned int n, const unsigned char* hash,
                          unsigned int hashLen, bool& valid, LogBase& log) {
    valid = false;
    if (!hasHash(hash, hashLen, log)) return false;
    const unsigned int length = sshLength(key);
    DataBuffer blob, name;
    blob.borrowData(sig, n);
    // The bare form is known by its size, 40 bytes for a q of 160 bits. With the name it is 4 + 7
    // + 4 + 40 = 55, and bytes behind the numbers are refused.
    if (n != 2 * length) {
        unsigned int pos = 0, size = 0;
        if (!blob.parseUint32(pos, false, size) || !blob.parseData(pos, size, name) || !name.equals2("ssh-dss", 7) ||
            !blob.parseUint32(pos, false, size) || size != 2 * length || size != n - pos) {
            log.LogError("Invalid DSA signature.");
            log.LogDataUint32("sigSize", n);
            return false;
        }
        sig += pos;
    }
    SignaturePair pair;
    valid = pair.readHalves(sig, 2 * length) && isValid(key, hash, hashLen, pair);
    return true;
}
