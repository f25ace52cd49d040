#include "publickey/rsa/rsa_key.h"

#include <cstring>
#include <initializer_list>
#include <new>

#include "asn1/Asn1.h"
#include "asn1/BerSlice.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"

rsa_key* rsa_key::createNewObject() { return new (std::nothrow) rsa_key; }

void rsa_key::clearRsaKey() {
    for (mp_int* number : {&n, &e, &d, &p, &q, &dP, &dQ, &qInv}) number->clear();
    isPrivate = false;
    pssAlgorithm.clear();
}

bool rsa_key::copyFromRsaKey(const rsa_key& other) {
    isPrivate = other.isPrivate;
    pssAlgorithm.copy(other.pssAlgorithm);
    return n.copyFrom(other.n) && e.copyFrom(other.e) && d.copyFrom(other.d) && p.copyFrom(other.p) &&
           q.copyFrom(other.q) && dP.copyFrom(other.dP) && dQ.copyFrom(other.dQ) && qInv.copyFrom(other.qInv);
}

// What is left out of the parameters, { [0] hash, … }, is SHA-1.
int rsa_key::pssHash(int any) const {
    const BerSlice parameters = pssAlgorithm.empty() ? BerSlice() : BerSlice(pssAlgorithm).part(1);
    if (!parameters.is(BerSlice::kSequence)) return any;
    StringBuffer oid;
    const BerSlice hash = parameters.find(BerSlice::constructedTag(0)).first();
    return hash.first().getOid(oid) ? _zvHash::oidToHashAlg(oid) : int{_zvHash::idSha1};
}

// ---- DER ----

static bool writeSequence(std::initializer_list<const mp_int*> numbers, bool withVersion, DataBuffer& out,
                          LogBase& log) {
    out.secureClear();
    Asn1* sequence = Asn1::newSequence();
    if (!sequence) return false;
    bool ok = !withVersion || sequence->AppendPart(Asn1::newInteger(0));
    for (const mp_int* number : numbers) {
        Asn1* part = number->isZero() ? Asn1::newInteger(0) : Asn1::newMpInt(*number);
        ok = ok && sequence->AppendPart(part);
    }
    ok = ok && sequence->EncodeToDer(out, false, log);
    sequence->decRefCount();
    return ok;
}

bool rsa_key::toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const {
    return writeSequence({&n, &e}, false, out, log);
}

bool rsa_key::toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    out.m_secure = true;
    if (!isPrivate) {
        out.secureClear();
        return failWith(log, "No private key.");
    }
    return writeSequence({&n, &e, &d, &p, &q, &dP, &dQ, &qInv}, true, out, log);
}

// ---- Completing a private key ----

// Modulo a prime, a number doesn't change when the prime is its exponent, however often. So g^n − g shares a factor
// with a prime's power, and with no product of two large primes.
static bool isPrimePower(Montgomery& m, const mp_int& n, const uint64_t* g) {
    const int limbs = m.limbs();
    LimbArray exponent(limbs), x(limbs);
    mp_int difference, common;
    if (!exponent || !x) return true;
    ZelvaneMp::mpint_to_limbs(n, exponent, limbs);
    const Montgomery::Power power = {&m, x, g, exponent};
    if (!Montgomery::power(&power, 1, n.bitLength())) return true;
    m.sub(x, x, g);
    m.leave(x, x);
    return !ZelvaneMp::mpint_from_limbs(difference, x, limbs) || !ZelvaneMp::mp_gcd(difference, n, common) ||
           common.bitLength() > 1;
}

// e·d − 1 is a multiple of the order of every number modulo n. So g to that power is 1, and on the way there, halving
// the exponent, half of all numbers pass a root of 1 that is neither 1 nor −1: less 1, it shares one prime with n, and
// plus 1 the other.
//
// If n is a prime or the power of one, there are no other roots.
bool rsa_key::recoverPrimes(LogBase& log) {
    constexpr int kMostTries = 100, kDoubtful = 2;
    mp_int order, odd;
    if (!ZelvaneMp::mp_mul(e, d, order) || !ZelvaneMp::mp_sub_d(order, 1, order) || order.isZero() || order.isOdd())
        return false;
    int halvings = 0;
    for (odd = order; !odd.isOdd(); ++halvings)
        if (!ZelvaneMp::mp_shift_right(odd, 1, odd)) return false;

    Montgomery m(n);
    const int limbs = m.limbs(), exponentLimbs = (odd.bitLength() + 63) / 64;
    const size_t size = static_cast<size_t>(limbs) * sizeof(uint64_t);
    LimbArray x(limbs), next(limbs), exponent(exponentLimbs);
    if (!m.isReady() || !x || !next || !exponent) return false;
    ZelvaneMp::mpint_to_limbs(odd, exponent, exponentLimbs);
    for (int i = 0; i < kMostTries; ++i) {
        mp_int g;
        if (!PrimeNumbers::randomNumber(n.bitLength() - 1, g, log)) return false;
        ZelvaneMp::mpint_to_limbs(g, x, limbs);
        if (i == kDoubtful && isPrimePower(m, n, x)) return false;
        const Montgomery::Power power = {&m, x, x, exponent};
        if (!Montgomery::power(&power, 1, odd.bitLength())) return false;
        int j = 0;
        for (m.sqr(next, x); memcmp(next, m.one(), size) && j < halvings; ++j) {
            memcpy(x, next, size);
            m.sqr(next, x);
        }
        if (j == halvings) return false;
        m.leave(x, x);
        mp_int root;
        if (!ZelvaneMp::mpint_from_limbs(root, x, limbs) || !ZelvaneMp::mp_sub_d(root, 1, root) ||
            !ZelvaneMp::mp_gcd(root, n, p) || !ZelvaneMp::mp_add_d(root, 2, root) || !ZelvaneMp::mp_gcd(root, n, q))
            return false;
        if (p.bitLength() > 1 && q.bitLength() > 1) {
            if (ZelvaneMp::mp_cmp(p, q) < 0) p.swap(q);
            return true;
        }
    }
    return false;
}

// 1/a modulo a prime is a^(prime − 2).
static bool inverse(const mp_int& a, const mp_int& prime, mp_int& r) {
    const int bits = a.bitLength() > prime.bitLength() ? a.bitLength() : prime.bitLength();
    Montgomery m(prime, Montgomery::limbsFor(bits));
    const int limbs = m.limbs();
    LimbArray x(limbs), exponent(limbs);
    mp_int less;
    if (!m.isReady() || !x || !exponent || !ZelvaneMp::mp_sub_d(prime, 2, less)) return false;
    ZelvaneMp::mpint_to_limbs(a, x, limbs);
    ZelvaneMp::mpint_to_limbs(less, exponent, limbs);
    m.enter(x, x);
    const Montgomery::Power power = {&m, x, x, exponent};
    if (!Montgomery::power(&power, 1, prime.bitLength())) return false;
    m.leave(x, x);
    return ZelvaneMp::mpint_from_limbs(r, x, limbs);
}

static bool exponentOf(const mp_int& d, const mp_int& prime, mp_int& r) {
    mp_int less;
    return ZelvaneMp::mp_sub_d(prime, 1, less) && ZelvaneMp::mp_mod_secret(d, less, r);
}

bool rsa_key::completePrivateKey(LogBase& log) {
    constexpr int kMostBits = 16384, kMostBitsWithoutPrimes = 8192;  // whoever sends more wants to keep us busy
    const bool lacksPrimes = p.isZero() || q.isZero();
    for (const mp_int* number : {&n, &e, &d, &p, &q}) {
        if (number->bitLength() <= (lacksPrimes ? kMostBitsWithoutPrimes : kMostBits)) continue;
        return failWith(log, "The RSA key is too large.");
    }
    if (lacksPrimes) {
        if (!recoverPrimes(log)) return failWith(log, "The numbers of the RSA private key don't fit together.");
        dP.clear();
        dQ.clear();
        qInv.clear();
    }
    return (!dP.isZero() || exponentOf(d, p, dP)) && (!dQ.isZero() || exponentOf(d, q, dQ)) &&
           (!qInv.isZero() || inverse(q, p, qInv));
}
