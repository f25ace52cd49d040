/*
 * Decides whether numbers are prime and searches for primes. Up to 32 bits, trial division gives
 * the full answer; above that, small primes only sort out candidates before Miller-Rabin rounds on
 * Montgomery powers. A search walks through start + i·step window by window: the sieve marks each
 * i that a small prime rules out, and what is left must pass base 2 and then random bases.
 * randomPrime draws a start, hands it to nextPrime and draws again when the outcome doesn't suit.
 */
#include "crypto/bigint/PrimeNumbers.h"

#include <array>
#include <cstring>
#include <vector>

#include "core/base/Lasting.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/random/ZelvaneRand.h"

// ---- Small primes ----

// The odd primes below 2^16. They decide alone about numbers below 2^32.
struct SmallPrimes : std::array<unsigned short, 6541> {
    // The array has exactly as many places as there are odd primes below kEnd, so the two can only
    // change together.
    SmallPrimes() {
        constexpr unsigned int kEnd = 1 << 16;
        std::vector<bool> composite(kEnd);
        auto next = begin();
        for (unsigned int i = 3; i < kEnd; i += 2) {
            if (composite[i]) continue;
            *next++ = static_cast<unsigned short>(i);
            // Starts at i², since smaller multiples have a smaller factor and are marked already:
            // 3 strikes 9, 15, 21 and so on.
            for (unsigned int j = i; j < kEnd / i + 1 && i * j < kEnd; j += 2) composite[i * j] = true;
        }
    }
};
static const SmallPrimes& smallPrimes() { return lasting<SmallPrimes>(); }
static constexpr int kDecidedBits = 32;

static bool isSmallPrime(unsigned int v) {
    if (v < 4) return v > 1;
    if (v % 2 == 0) return false;
    // A composite number has a factor no larger than its root: 97 is prime once 3, 5 and 7 have
    // failed, since 11² = 121 is past it. The largest r² still fits 32 bits.
    for (const unsigned int r : smallPrimes()) {
        if (r * r > v || r == v) break;
        if (v % r == 0) return false;
    }
    return true;
}

// ---- The Miller-Rabin test ----

// One round for an odd v that the modulus is made of. The base is in the inner form.
static bool passes(Montgomery& m, const mp_int& v, const uint64_t* base) {
    const int n = m.limbs(), bits = v.bitLength();
    LimbArray exponent(n), x(n), minusOne(n);
    if (!exponent || !x || !minusOne) return false;
    m.sub(minusOne, m.modulus(), m.one());

    // v − 1 is an odd number with so many zeros behind it.
    mp_int odd;
    if (!ZelvaneMp::mp_sub_d(v, 1, odd)) return false;
    // v must be above 1, or no set bit ends the count. For v = 13, 12 is 3·2², so zeros becomes 2
    // and odd 3.
    int zeros = 0;
    while (!(odd.dp[zeros / mp_int::kDigitBits] >> zeros % mp_int::kDigitBits & 1)) ++zeros;
    if (!ZelvaneMp::mp_shift_right(odd, zeros, odd)) return false;
    ZelvaneMp::mpint_to_limbs(odd, exponent, n);
    const Montgomery::Power power = {&m, x, base, exponent};
    if (!Montgomery::power(&power, 1, bits)) return false;

    const size_t size = static_cast<size_t>(n) * sizeof *x;
    if (!memcmp(x, m.one(), size)) return true;
    // Looks for −1 in base^odd and its squares. With v = 13 and a plain base of 2, 2³ = 8 is
    // neither 1 nor 12, but its square 64 is 12 modulo 13, so 13 passes.
    for (; zeros > 0; --zeros) {
        if (!memcmp(x, minusOne, size)) return true;
        m.sqr(x, x);
    }
    return false;
}

// To the base of 2, which few composite numbers pass.
static bool passesOnce(const mp_int& v) {
    Montgomery m(v);
    LimbArray two(m.limbs());
    if (!m.isReady() || !two) return false;
    two[0] = 2;
    m.enter(two, two);
    return passes(m, v, two);
}

static bool passesRandomBases(const mp_int& v, int rounds, LogBase& log) {
    Montgomery m(v);
    LimbArray base(m.limbs());
    if (!m.isReady() || !base) return false;
    for (; rounds > 0; --rounds) {
        mp_int random;
        // One bit less than v has keeps the base below the modulus. It counts as being in the
        // inner form already, where each number stands for a different plain one, so it is just as
        // random.
        if (!PrimeNumbers::randomNumber(v.bitLength() - 1, random, log)) return false;
        ZelvaneMp::mpint_to_limbs(random, base, m.limbs());
        if (!passes(m, v, base)) return false;
    }
    return true;
}

bool PrimeNumbers::isPrime(const mp_int& v, int rounds, LogBase& log) {
    if (v.isNegative()) return false;
    if (v.bitLength() <= kDecidedBits) return isSmallPrime(ZelvaneMp::mp_get_int(v));
    if (!v.isOdd()) return false;
    for (const unsigned int r : smallPrimes()) {
        if (r > 1000) break;
        if (ZelvaneMp::mp_mod_i(v, r) == 0) return false;
    }
    return passesRandomBases(v, rounds, log);
}

int PrimeNumbers::roundsForRandom(int bits) {
    static const struct {
        int bits, rounds;
    } kRounds[] = {{1300, 2}, {850, 3}, {650, 4},  {550, 5},  {450, 6},  {400, 7},
                   {350, 8},  {300, 9}, {250, 12}, {200, 15}, {150, 18}, {0, 27}};
    // The last size, 0, ends the loop for all sizes from 0 up. 1024 is below 1300 but not below
    // 850, so it gets 3 rounds.
    const auto* entry = kRounds;
    while (bits < entry->bits) ++entry;
    return entry->rounds;
}

// ---- Searching ----

namespace {

// Marks the numbers start + i·step that small primes divide, a window after the other.
class Sieve {
  public:
    static constexpr unsigned int kWindow = 1 << 14;

    Sieve(const mp_int& start, const mp_int& step, int bits, bool withDouble);
    ~Sieve() { wipeMemory(m_marks.data(), m_marks.size() * sizeof m_marks[0]); }  // they tell where the search began
    // False when a small prime divides all of them.
    bool isOpen() const { return m_open; }
    // Moves on to the next window; the first call opens the first.
    void next();
    bool isMarked(unsigned int i) const { return m_marked[i]; }

  private:
    // `at` is the index of the prime's next strike, counted from the start of the coming window.
    struct Mark {
        unsigned int prime, at;
    };
    std::vector<Mark> m_marks;
    std::vector<bool> m_marked;
    bool m_open = true;
};

// Euclid's algorithm, keeping t·a equal to r modulo the prime; a must not be a multiple of it. For
// a = 2 and prime 7, t0 ends at −3, which becomes 4, and 2·4 = 8 leaves 1.
unsigned int inverseOf(unsigned int a, unsigned int prime) {
    int r0 = static_cast<int>(prime), r1 = static_cast<int>(a), t0 = 0, t1 = 1;
    while (r1) {
        const int q = r0 / r1, r = r0 - q * r1, t = t0 - q * t1;
        r0 = r1, r1 = r, t0 = t1, t1 = t;
    }
    return static_cast<unsigned int>(t0 < 0 ? t0 + static_cast<int>(prime) : t0);
}

Sieve::Sieve(const mp_int& start, const mp_int& step, int bits, bool withDouble) : m_marked(kWindow) {
    // Two conditions to meet make more dividing worthwhile. No prime may be as large as the numbers, since it would
    // strike out itself.
    const unsigned int most = withDouble ? 1 << 16 : 1 << 14, end = bits > 16 ? most : 1u << (bits - 1);
    for (const unsigned int r : smallPrimes()) {
        if (r >= end) break;
        // r divides 2p + 1 just when p leaves the remainder (r − 1) / 2, which is `half`.
        const unsigned int first = ZelvaneMp::mp_mod_i(start, r), by = ZelvaneMp::mp_mod_i(step, r), half = (r - 1) / 2;
        // When r divides the step, all candidates leave the same remainder, so r rules out either
        // all of them or none.
        if (!by) {
            m_open = m_open && first && !(withDouble && first == half);
            continue;
        }
        const uint64_t inverse = inverseOf(by, r);
        // Solves first + i·by ≡ 0 modulo r. With start 101, step 2 and r = 7, first is 3 and the
        // inverse 4, so i = 4·4 mod 7 = 2, and 105 is 7·15. The next line can exceed 32 bits,
        // hence the 64-bit inverse.
        m_marks.push_back({r, static_cast<unsigned int>((r - first) * inverse % r)});
        if (withDouble) m_marks.push_back({r, static_cast<unsigned int>((r + half - first) * inverse % r)});
    }
}

void Sieve::next() {
    m_marked.assign(kWindow, false);
    for (Mark& mark : m_marks) {
        unsigned int i = mark.at;
        for (; i < kWindow; i += mark.prime) m_marked[i] = true;
        // Carries the position over: prime 7 at 2 first passes the window at 16389, so it begins
        // the next one at 5. A prime larger than the window may skip it altogether.
        mark.at = i - kWindow;
    }
}

}  // namespace

// After false, `prime` may hold a candidate that was turned down or is too large.
bool PrimeNumbers::nextPrime(const mp_int& start, const mp_int& step, int bits, bool withDouble, mp_int& prime,
                             ProgressMonitor* monitor, LogBase& log) {
    const int rounds = roundsForRandom(bits);
    Sieve sieve(start, step, bits, withDouble);
    if (!sieve.isOpen()) return false;
    mp_int windowStart = start, windowStep, offset, twice;
    if (!ZelvaneMp::mp_set_int(offset, Sieve::kWindow) || !ZelvaneMp::mp_mul(step, offset, windowStep)) return false;
    do {
        sieve.next();
        for (unsigned int i = 0; i < Sieve::kWindow; ++i) {
            if (sieve.isMarked(i)) continue;
            if (monitor && monitor->get_Aborted(log)) return false;
            if (!ZelvaneMp::mp_set_int(offset, i) || !ZelvaneMp::mp_mul(step, offset, prime) ||
                !ZelvaneMp::mp_add(prime, windowStart, prime) || prime.bitLength() > bits)
                return false;
            if (bits <= kDecidedBits) {
                const unsigned int v = ZelvaneMp::mp_get_int(prime);
                if (isSmallPrime(v) && (!withDouble || isSmallPrime(2 * v + 1))) return true;
                continue;
            }
            // The single power to base 2 comes first, also for the doubled number, so that the
            // random rounds are spent on likely primes.
            if (!passesOnce(prime)) continue;
            if (withDouble && (!ZelvaneMp::mp_add(prime, prime, twice) || !ZelvaneMp::mp_add_d(twice, 1, twice) ||
                               !passesOnce(twice) || !passesRandomBases(twice, rounds, log)))
                continue;
            if (passesRandomBases(prime, rounds, log)) return true;
        }
    } while (ZelvaneMp::mp_add(windowStart, windowStep, windowStart) && windowStart.bitLength() <= bits);
    return false;
}

bool PrimeNumbers::randomNumber(int bits, mp_int& v, LogBase& log) {
    const int bytes = (bits + 7) / 8;
    DataBuffer random;
    random.m_secure = true;
    if (bits < 1 || !ZelvaneRand::randomBytes2(static_cast<unsigned int>(bytes), random, log)) return false;
    // Clears the surplus bits of the highest byte: for 10 bits, 2 bytes are drawn and 0xFF >> 6
    // keeps 2 bits of the first.
    random.getData2()[0] &= static_cast<unsigned char>(0xFF >> (8 * bytes - bits));
    return ZelvaneMp::mpint_from_bytes(v, random.getData2(), bytes);
}

static unsigned int commonFactor(unsigned int a, unsigned int b) {
    while (b) {
        const unsigned int rest = a % b;
        a = b;
        b = rest;
    }
    return a;
}

bool PrimeNumbers::randomPrime(int bits, unsigned int coprime, mp_int& prime, LogBase& log) {
    constexpr int kMostTries = 1000;
    if (bits < 4) return false;
    mp_int two, high;
    // Sets the two top bits, with the random part below them. For 8 bits, that is 192 plus an odd
    // number up to 63.
    if (!ZelvaneMp::mp_set_int(two, 2) || !ZelvaneMp::mp_set_int(high, 3) ||
        !ZelvaneMp::mp_shift_left(high, bits - 2, high))
        return false;
    for (int i = 0; i < kMostTries; ++i) {
        mp_int start;
        if (!randomNumber(bits - 2, start, log)) return false;
        if (!start.isOdd() && !ZelvaneMp::mp_add_d(start, 1, start)) return false;
        if (!ZelvaneMp::mp_add(start, high, start)) return false;
        // Running past the largest number of this size only means that another start is drawn.
        if (!nextPrime(start, two, bits, false, prime, nullptr, log)) continue;
        // prime − 1 is needed only modulo coprime, where a remainder of 0 wraps to coprime − 1.
        // With coprime 3, 13 gives 0 and the common factor 3, so it is refused; 11 gives 1 and is
        // taken.
        const unsigned int rest = coprime ? ZelvaneMp::mp_mod_i(prime, coprime) : 0;
        if (!coprime || commonFactor(coprime, rest ? rest - 1 : coprime - 1) == 1) return true;
    }
    return false;
}
