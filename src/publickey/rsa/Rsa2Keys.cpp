#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

// 1/a modulo m; 0 when there is none. By Euclid's algorithm: each remainder is its factor times a, modulo m.
static uint64_t inverseOf(uint64_t a, uint64_t m) {
    struct Step {
        int64_t remainder, factor;
    };
    Step last{static_cast<int64_t>(m), 0}, next{static_cast<int64_t>(a % m), 1};
    while (next.remainder) {
        const int64_t q = last.remainder / next.remainder;
        const Step rest{last.remainder - q * next.remainder, last.factor - q * next.factor};
        last = next;
        next = rest;
    }
    if (last.remainder != 1) return 0;
    return static_cast<uint64_t>(last.factor < 0 ? last.factor + static_cast<int64_t>(m) : last.factor);
}

// d = 1/e modulo `order`: the multiple k of it is sought for which k·order + 1 divides by e. So the secret numbers meet
// no arithmetic but products.
static bool privateExponent(unsigned int e, const mp_int& order, mp_int& d) {
    const uint64_t inverse = inverseOf(ZelvaneMp::mp_mod_i(order, e), e);
    mp_int k;
    return inverse && ZelvaneMp::mp_set_int(k, static_cast<unsigned int>(e - inverse)) &&
           ZelvaneMp::mp_mul(k, order, d) && ZelvaneMp::mp_add_d(d, 1, d) && ZelvaneMp::mp_div_d(d, e, d);
}

// The least common multiple of both primes less 1. False when they have too much in common.
static bool orderOf(const mp_int& p, const mp_int& q, mp_int& order) {
    mp_int a, b, common;
    return ZelvaneMp::mp_sub_d(p, 1, a) && ZelvaneMp::mp_sub_d(q, 1, b) && ZelvaneMp::mp_gcd(a, b, common) &&
           common.bitLength() <= 32 && ZelvaneMp::mp_mul(a, b, order) &&
           ZelvaneMp::mp_div_d(order, ZelvaneMp::mp_get_int(common), order);
}

bool Rsa2::make_key(unsigned int modulusBytes, unsigned int exponent, rsa_key& key, LogBase& log) {
    constexpr unsigned int kLeastBytes = 16, kMostBytes = 2048;
    constexpr int kMostTries = 20;
    key.clearRsaKey();
    if (modulusBytes < kLeastBytes || modulusBytes > kMostBytes || exponent < 3 || exponent % 2 == 0) {
        return failWith(log, "RSA key size out of range");
    }
    const int bits = static_cast<int>(8 * modulusBytes), half = (bits + 1) / 2;
    for (int i = 0; i < kMostTries; ++i) {
        mp_int order;
        if (!PrimeNumbers::randomPrime(half, exponent, key.p, log) ||
            !PrimeNumbers::randomPrime(bits - half, exponent, key.q, log))
            break;
        const int compared = ZelvaneMp::mp_cmp(key.p, key.q);
        if (compared == 0 || !orderOf(key.p, key.q, order)) continue;
        if (compared < 0) key.p.swap(key.q);
        key.isPrivate = true;
        if (ZelvaneMp::mp_set_int(key.e, exponent) && ZelvaneMp::mp_mul(key.p, key.q, key.n) &&
            privateExponent(exponent, order, key.d) && key.completePrivateKey(log))
            return true;
        break;
    }
    key.clearRsaKey();
    return failWith(log, "Failed to generate an RSA key.");
}

// Whether a·b is 1 modulo m.
static bool isInverse(const mp_int& a, const mp_int& b, const mp_int& m) {
    mp_int product;
    return ZelvaneMp::mp_mul(a, b, product) && ZelvaneMp::mp_mod_secret(product, m, product) &&
           product.bitLength() == 1;
}

bool Rsa2::verify_key(const rsa_key& key, LogBase& log) {
    constexpr int kRounds = 20;
    if (!key.isPrivate) return true;
    if (!PrimeNumbers::isPrime(key.p, kRounds, log) || !PrimeNumbers::isPrime(key.q, kRounds, log)) {
        return failWith(log, "RSA key verification failed (1)");
    }
    // Makers choose d by different orders, and all of those are right; so d is tested, not compared.
    mp_int product, p1, q1;
    if (ZelvaneMp::mp_mul(key.p, key.q, product) && ZelvaneMp::mp_cmp(product, key.n) == 0 &&
        ZelvaneMp::mp_sub_d(key.p, 1, p1) && ZelvaneMp::mp_sub_d(key.q, 1, q1) && isInverse(key.e, key.d, p1) &&
        isInverse(key.e, key.d, q1) && isInverse(key.e, key.dP, p1) && isInverse(key.e, key.dQ, q1) &&
        isInverse(key.qInv, key.q, key.p))
        return true;
    return failWith(log, "RSA key verification failed (2)");
}

// ---- Strong-name files: a header, "RSA2" or "RSA1", the length in bits, the exponent, the modulus and, in a private
// key, P, Q, DP, DQ, InverseQ and D; all little-endian ----

bool Rsa2::snkToXml(const XString& path, StringBuffer& out, LogBase& log) {
    constexpr unsigned int kMagicAt = 8, kModulusAt = 20, kMostBits = 16384;
    out.clear();
    if (path.endsWithUtf8(".pem", true)) return failWith(log, "This is a PEM file, not a .snk file.");
    DataBuffer file;
    file.m_secure = true;
    if (!file.loadFileX(path, log)) return failWith(log, "Failed to get data from file");
    unsigned int pos = kMagicAt, bits = 0, exponent = 0;
    const unsigned char* magic = file.getDataAt2(pos);
    const bool isPrivate = file.getSize() >= kModulusAt && !memcmp(magic, "RSA2", 4);
    if (file.getSize() < kModulusAt || (!isPrivate && memcmp(magic, "RSA1", 4) != 0)) {
        return failWith(log, "This is no strong-name key file (.snk).");
    }
    pos += 4;
    file.parseUint32(pos, true, bits);
    file.parseUint32(pos, true, exponent);
    if (bits > kMostBits || bits % 16) return failWith(log, "Invalid key length in .snk file.");
    rsa_key key;
    auto read = [&](mp_int& number, unsigned int n) {
        DataBuffer bytes;
        bytes.m_secure = true;
        if (n > file.getSize() - pos || !file.parseData(pos, n, bytes)) return false;
        bytes.reverseBytes();
        return ZelvaneMp::mpint_from_bytes(number, bytes.getData2(), static_cast<int>(n));
    };
    const unsigned int length = bits / 8, half = length / 2;
    key.isPrivate = isPrivate;
    bool ok = ZelvaneMp::mp_set_int(key.e, exponent) && read(key.n, length);
    if (isPrivate)
        ok = ok && read(key.p, half) && read(key.q, half) && read(key.dP, half) && read(key.dQ, half) &&
             read(key.qInv, half) && read(key.d, length);
    if (!ok) log.LogError("The .snk file is too short.");
    return ok && (isPrivate ? key.toRsaPrivateKeyXml(out, log) : key.toRsaPublicKeyXml(out));
}
