/*
 * Holds one side of a Diffie-Hellman exchange. Setting a group stores p and g and derives q,
 * create_E draws the private x and computes E, and find_K raises the peer's value to that same x,
 * so the calls must come in this order. Both powers go through power(), which reads p and x from
 * the object. m_checkPeer, which useOakleyGroup and replacePG_ssl turn on, decides whether find_K
 * tests the peer's value.
 */
#include "publickey/dh/ZelvaneDh.h"

#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/PiWords.h"

// useOakleyGroup, genPG and replacePG_ssl start with this, so a refused group leaves no old p, x
// or K behind.
void ZelvaneDh::clear() {
    for (ZelvaneBignum* number : {&m_p, &m_g, &m_q, &m_x, &m_e, &m_k}) number->m_number.clear();
    m_checkPeer = false;
}

void ZelvaneDh::replacePG(const ZelvaneBignum& p, const ZelvaneBignum& g) {
    m_p = p;
    m_g = g;
    // For an odd p, dropping the lowest bit gives (p − 1)/2: 23 becomes 11.
    ZelvaneMp::mp_shift_right(m_p.m_number, 1, m_q.m_number);
}

// ---- The known groups ----

struct ModpGroup {
    int number, bits;
    unsigned int offset;  // with which the formula gives a prime
};
static const ModpGroup kGroups[] = {
    {1, 768, 149686},    {2, 1024, 129093},  {5, 1536, 741804},  {14, 2048, 124476},
    {15, 3072, 1690314}, {16, 4096, 240904}, {17, 6144, 929484}, {18, 8192, 4743158},
};

// 2^n − 2^(n−64) − 1 + 2^64·(⌊2^(n−130)·π⌋ + offset)
static bool makePrime(const ModpGroup& group, mp_int& p) {
    // kPiWords supplies the binary places of π, of which n − 130 are needed. For 1024 bits these
    // are 894: 28 words hold 896, and the shift to the right drops the last 2.
    const int n = group.bits, fraction = n - 130, words = (fraction + 31) / 32;
    DataBuffer digits;
    for (int i = 0; i < words; ++i) digits.appendUint32_be(kPiWords[i]);
    mp_int power;
    auto makePower = [&power](unsigned int factor, int exponent) {
        return ZelvaneMp::mp_set_int(power, factor) && ZelvaneMp::mp_shift_left(power, exponent, power);
    };
    // The 3 before the point is added as 3·2^fraction. 2^n has to come in before 2^(n−64) goes
    // out, since the part with π is smaller than 2^(n−64) and the difference would be negative.
    return ZelvaneMp::mpint_from_bytes(p, digits.getData2(), 4 * words) &&
           ZelvaneMp::mp_shift_right(p, 32 * words - fraction, p) && makePower(3, fraction) &&
           ZelvaneMp::mp_add(p, power, p) && ZelvaneMp::mp_add_d(p, group.offset, p) &&
           ZelvaneMp::mp_shift_left(p, 64, p) && makePower(1, n) && ZelvaneMp::mp_add(p, power, p) &&
           makePower(1, n - 64) && ZelvaneMp::mp_sub(p, power, p) && ZelvaneMp::mp_sub_d(p, 1, p);
}

bool ZelvaneDh::useOakleyGroup(int group) {
    clear();
    for (const ModpGroup& known : kGroups) {
        if (known.number != group) continue;
        ZelvaneBignum p, g;
        if (!makePrime(known, p.m_number) || !ZelvaneMp::mp_set_int(g.m_number, 2)) return false;
        replacePG(p, g);
        m_checkPeer = true;
        return true;
    }
    return false;
}

void ZelvaneDh::useKnownPrime(int index) {
    constexpr int kCount = sizeof kGroups / sizeof *kGroups;
    // The index is a row of the table, not an RFC number: 3 gives group 5 with 1536 bits, and 0 or
    // 9 gives group 2.
    useOakleyGroup(index >= 1 && index <= kCount ? kGroups[index - 1].number : 2);
    m_checkPeer = false;  // applications may calculate with any number
}

// ---- Other groups ----

// (p − 1)/2 is 5 modulo 12, or 11 modulo 30: then p has no small factor by its form, and g generates half of all
// numbers or more.
bool ZelvaneDh::genPG(int bits, int g, ProgressMonitor* monitor) {
    constexpr int kLeastBits = 8, kMostBits = 32000;
    clear();
    if (bits < kLeastBits || bits > kMostBits) return false;
    LogNull log;
    struct Form {
        unsigned int generator, step, rest;
    };
    const auto [generator, step, rest] = g == 5 ? Form{5, 30, 11} : Form{2, 12, 5};
    mp_int lowest, random, by;
    // The search is for q, which needs bits − 1 bits, so it starts at 2^(bits−2) plus a random
    // number below that.
    if (!ZelvaneMp::mp_set_int(by, step) || !ZelvaneMp::mp_set_int(lowest, 1) ||
        !ZelvaneMp::mp_shift_left(lowest, bits - 2, lowest) || !PrimeNumbers::randomNumber(bits - 2, random, log) ||
        !ZelvaneMp::mp_add(random, lowest, random))
        return false;
    // The few small groups may all lie below the random start.
    for (const mp_int* from : {&random, &lowest}) {
        mp_int start;
        ZelvaneBignum p, newG;
        // The distance up to the next number of the form; adding step first keeps the unsigned
        // difference from wrapping. For 8 bits lowest is 64, which is 4 modulo 12, so up is (5 +
        // 12 − 4) % 12 = 1.
        const unsigned int up = (rest + step - ZelvaneMp::mp_mod_i(*from, step)) % step;
        if (!ZelvaneMp::mp_add_d(*from, up, start)) return false;
        // p holds q until it is doubled below, and 2q + 1 isn't tested again. From 65 in steps of
        // 12 the first fit is 89, which gives p = 179.
        if (!PrimeNumbers::nextPrime(start, by, bits - 1, true, p.m_number, monitor, log)) continue;
        if (!ZelvaneMp::mp_add(p.m_number, p.m_number, p.m_number) || !ZelvaneMp::mp_add_d(p.m_number, 1, p.m_number) ||
            !ZelvaneMp::mp_set_int(newG.m_number, generator))
            return false;
        replacePG(p, newG);
        return true;
    }
    return false;
}

bool ZelvaneDh::replacePG_ssl(const DataBuffer& p, const DataBuffer& g, LogBase& log) {
    constexpr int kMostBits = 16384;
    ZelvaneBignum newP, newG;
    clear();
    // An even p would send power() to mp_exptmod, and a g of 0 or 1 would give the same E for each
    // x.
    if (!newP.bignum_from_bytes(p.getData2(), p.getSize()) || !newG.bignum_from_bytes(g.getData2(), g.getSize()) ||
        newP.m_number.bitLength() > kMostBits || !newP.m_number.isOdd() || newG.m_number.bitLength() < 2) {
        return failWith(log, "Invalid Diffie-Hellman group.");
    }
    replacePG(newP, newG);
    m_checkPeer = true;
    return true;
}

// ---- The exchange ----

// base^x mod p. Applications may set any p, so also an even one, for which there is only the way that takes a different
// time for each x.
bool ZelvaneDh::power(const mp_int& base, mp_int& result) const {
    const mp_int &p = m_p.m_number, &x = m_x.m_number;
    if (!p.isOdd() || p.bitLength() < 2) return ZelvaneMp::mp_exptmod(base, x, p, result);
    // The exponent is padded to whole limbs, so the call depends on their count and not on the
    // exact length: 161 bits become 3 limbs and 192 bits.
    const int limbs = (x.bitLength() + 63) / 64, bits = 64 * limbs;
    Montgomery m(p);
    LimbArray a(m.limbs()), exponent(limbs);
    mp_int reduced;
    if (!m.isReady() || !a || !exponent || !ZelvaneMp::mp_mod(base, p, reduced)) return false;
    ZelvaneMp::mpint_to_limbs(reduced, a, m.limbs());
    ZelvaneMp::mpint_to_limbs(x, exponent, limbs);
    // Base and result share a: it goes into Montgomery form, is raised in place, and must come out
    // again before it is read as a number.
    m.enter(a, a);
    const Montgomery::Power power = {&m, a, a, exponent};
    if (!Montgomery::power(&power, 1, bits)) return false;
    m.leave(a, a);
    return ZelvaneMp::mpint_from_limbs(result, a, m.limbs());
}

bool ZelvaneDh::create_E(unsigned int bits, LogBase& log) {
    constexpr unsigned int kMostBits = 60000;
    constexpr int kMostTries = 1001;  // the smallest groups have no such x: there the last one serves
    m_e.m_number.clear();
    if (bits < 1 || bits > kMostBits) return failWith(log, "The number of bits is out of range.");
    if (m_p.m_number.isZero()) return failWith(log, "There is no P and G yet.");
    mp_int &x = m_x.m_number, high;
    const auto qBits = static_cast<unsigned int>(m_q.m_number.bitLength());
    for (int i = 0; i < kMostTries; ++i) {
        // With bits = 160 and a q of 1023 bits, x is 160 random bits plus 2^160, and the first
        // draw serves. With bits = 2048 the draw has 1023 bits, gets nothing on top and is
        // repeated until 1 < x < q.
        const unsigned int length = qBits < bits ? qBits : bits;
        if (length && !PrimeNumbers::randomNumber(static_cast<int>(length), x, log)) {
            log.LogError("Failed to get random bytes.");
            log.LogDataUint32("numRandom", (length + 7) / 8);
            return false;
        }
        if (qBits >= bits &&
            (!ZelvaneMp::mp_set_int(high, 1) || !ZelvaneMp::mp_shift_left(high, static_cast<int>(bits), high) ||
             !ZelvaneMp::mp_add(x, high, x))) {
            return failWith(log, "Invalid bignum for x.");
        }
        // One that is as long as q, with a bit above, can never be below it.
        if (qBits == bits || (x.bitLength() > 1 && ZelvaneMp::mp_cmp(x, m_q.m_number) < 0)) break;
    }
    return power(m_g.m_number, m_e.m_number);
}

bool ZelvaneDh::find_K(const ZelvaneBignum& f) {
    // Cleared first, so that after a refusal getK gives no key of an earlier exchange.
    m_k.m_number.clear();
    if (m_x.m_number.isZero()) return false;  // without a private exponent K would be 1
    if (m_checkPeer) {
        // 0, 1 and −1 would make K known to everybody.
        mp_int last;
        // For p = 23 the values 2 to 21 pass.
        if (f.m_number.bitLength() < 2 || !ZelvaneMp::mp_sub_d(m_p.m_number, 1, last) ||
            ZelvaneMp::mp_cmp(f.m_number, last) >= 0)
            return false;
    }
    return power(f.m_number, m_k.m_number);
}

bool ZelvaneDh::getForTls(DataBuffer& p, DataBuffer& g, DataBuffer& e) const {
    return m_p.bignum_to_bytes(p) && m_g.bignum_to_bytes(g) && m_e.bignum_to_bytes(e);
}
