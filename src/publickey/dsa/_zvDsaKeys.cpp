/*
 * Makes, loads, checks and exports DSA keys. A new key is built in the order q, p, g, x, y, since
 * p rests on q, g on both, and y on all the others. Given parameters join at makePrivateValue,
 * which draws x and has computePublic derive y. Keys given in full go on to verify_key instead.
 * The key is filled in step by step, so the methods that make or load a private one clear it when
 * a later step fails.
 */
#include <initializer_list>

#include "asn1/Asn1.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"

// ---- New private values ----

static bool checkSizes(unsigned int groupBytes, unsigned int qBytes, LogBase& log) {
    // x may be shorter than q but not longer: 20 bytes under a q of 32 pass, the reverse doesn't.
    // The size logged as modulusSize is that of q.
    constexpr unsigned int kLeast = 16, kEnd = 512;
    if (groupBytes >= kLeast && groupBytes < kEnd && qBytes >= groupBytes) return true;
    log.LogError("Invalid group size / modulus size");
    log.LogDataUint32("groupSize", groupBytes);
    log.LogDataUint32("modulusSize", qBytes);
    return false;
}

// x is random, above 1 and below q, of so many bytes if q is as long: callers choose that length.
static bool makePrivateValue(unsigned int groupBytes, dsa_key& key, LogBase& log) {
    constexpr int kMostTries = 1000;
    key.groupSize = groupBytes;
    // 20 bytes with a q of 256 bits give 160 bits, and 32 bytes give all 256. A q of zero makes
    // bits 0, so nothing is drawn and the error below follows.
    const auto qBits = static_cast<unsigned int>(key.q.bitLength()),
               bits = groupBytes < qBits / 8 ? 8 * groupBytes : qBits;
    for (int i = 0; bits && i < kMostTries; ++i) {
        if (!PrimeNumbers::randomNumber(static_cast<int>(bits), key.x, log)) return false;
        if (key.x.bitLength() < 2 || ZelvaneMp::mp_cmp(key.x, key.q) >= 0) continue;
        key.isPrivate = true;
        return _zvDsa::computePublic(key, log);
    }
    return failWith(log, "No private key fits to q, which is no prime of a DSA key.");
}

// ---- New groups ----

// p = 1 + a multiple of 2·q, of exactly so many bits.
static bool findP(int bits, const mp_int& q, mp_int& p, LogBase& log) {
    constexpr int kMostTries = 1000;
    mp_int step, high;
    if (!ZelvaneMp::mp_add(q, q, step) || !ZelvaneMp::mp_set_int(high, 1) ||
        !ZelvaneMp::mp_shift_left(high, bits - 1, high))
        return false;
    for (int i = 0; i < kMostTries; ++i) {
        mp_int start, rest;
        // The start gets its top bit, is rounded down to a multiple of 2q and raised by 1. With q
        // = 11 and 8 bits, 150 becomes 132 + 1 = 133, and steps of 22 lead to the prime 199.
        if (!PrimeNumbers::randomNumber(bits - 1, start, log) || !ZelvaneMp::mp_add(start, high, start) ||
            !ZelvaneMp::mp_mod(start, step, rest) || !ZelvaneMp::mp_sub(start, rest, start) ||
            !ZelvaneMp::mp_add_d(start, 1, start))
            return false;
        // Rounding can lose the top bit, but by less than one step: 130 becomes 111, which has 7
        // bits, and one step more makes 133.
        if (start.bitLength() < bits && !ZelvaneMp::mp_add(start, step, start)) return false;
        if (PrimeNumbers::nextPrime(start, step, bits, false, p, nullptr, log)) return true;
    }
    return false;
}

// The first h^((p − 1)/q) that isn't 1, for h = 2, 3 …
static bool findG(const mp_int& p, const mp_int& q, mp_int& g) {
    mp_int exponent, h;
    // g^q is h^(p − 1), which is 1 modulo a prime p, so a g other than 1 has exactly the prime
    // order q. For p = 23 and q = 11 the exponent is 2, and h = 2 gives g = 4.
    if (!ZelvaneMp::mp_sub_d(p, 1, exponent) || !ZelvaneMp::mp_div(exponent, q, &exponent, nullptr)) return false;
    for (unsigned int i = 2; i < 1000; ++i) {
        if (!ZelvaneMp::mp_set_int(h, i) || !ZelvaneMp::mp_exptmod(h, exponent, p, g)) return false;
        if (g.bitLength() > 1) return true;
    }
    return false;
}

bool _zvDsa::make_dsa_key(unsigned int modulusBits, unsigned int qBytes, unsigned int groupBytes, dsa_key& key,
                          LogBase& log) {
    key.clearDsaKey();
    if (!checkSizes(groupBytes, qBytes, log)) return false;
    // isTooLarge comes first and in 64 bits, because checkSizes sets no upper limit for qBytes;
    // once it has passed, 8 * qBytes can't overflow. A q of 32 bytes needs a p of at least 288
    // bits.
    if (isTooLarge(modulusBits, uint64_t{8} * qBytes) || modulusBits < 8 * qBytes + 32) {
        log.LogError("Invalid DSA key size.");
        log.LogDataUint32("modulusBits", modulusBits);
        return false;
    }
    if (!PrimeNumbers::randomPrime(static_cast<int>(8 * qBytes), 0, key.q, log)) {
        return failWith(log, "Failed to generate prime (Q)");
    }
    if (findP(static_cast<int>(modulusBits), key.q, key.p, log) && findG(key.p, key.q, key.g) &&
        makePrivateValue(groupBytes, key, log))
        return true;
    key.clearDsaKey();
    return failWith(log, "Failed to generate DSA key.");
}

// ---- Given groups ----

bool _zvDsa::make_key_from_params(const DataBuffer& der, unsigned int groupBytes, dsa_key& key, LogBase& log) {
    key.clearDsaKey();
    unsigned int consumed;
    Asn1* sequence = Asn1::DecodeToAsn(der.getData2(), der.getSize(), consumed, log);
    // The messages differ only in their dots, which tell apart no sequence, an empty one, a wrong
    // count and a part that can't be read as a number.
    const char* error = nullptr;
    if (!sequence || !sequence->isSequence())
        error = "Invalid ASN.1 for DSA key params";
    else if (sequence->numAsnParts() == 0)
        error = "Invalid ASN.1 for DSA key params.";
    else if (sequence->numAsnParts() != 3)
        error = "Invalid ASN.1 for DSA key params..";
    const bool ok = !error && sequence->getAsnPart(0)->GetMpInt(key.p) && sequence->getAsnPart(1)->GetMpInt(key.q) &&
                    sequence->getAsnPart(2)->GetMpInt(key.g);
    if (sequence) sequence->decRefCount();
    if (!ok) log.LogError(error ? error : "Invalid ASN.1 for DSA key params...");
    if (ok && makePrivateValue(groupBytes, key, log)) return true;
    key.clearDsaKey();
    return false;
}

static bool readHex(const char* text, mp_int& number, LogBase& log) {
    // mpint_from_radix reports success as 0, unlike the functions here that return bool.
    return ZelvaneMp::mpint_from_radix(number, text, 16) == 0 || failWith(log, "The numbers of a DSA key are in hex.");
}
static bool readHex(dsa_key& key, const char* p, const char* q, const char* g, LogBase& log) {
    key.clearDsaKey();
    return readHex(p, key.p, log) && readHex(q, key.q, log) && readHex(g, key.g, log);
}

bool _zvDsa::make_key_from_pqg(unsigned int groupBytes, const char* p, const char* q, const char* g, dsa_key& key,
                               LogBase& log) {
    if (readHex(key, p, q, g, log) && makePrivateValue(groupBytes, key, log)) return true;
    key.clearDsaKey();
    return false;
}

bool _zvDsa::set_key_hex(unsigned int groupBytes, const char* p, const char* q, const char* g, const char* x,
                         dsa_key& key, LogBase& log) {
    key.groupSize = groupBytes;
    // isPrivate has to be set before verify_key, which passes a key without it untested, and after
    // readHex, which clears the key.
    key.isPrivate = readHex(key, p, q, g, log) && readHex(x, key.x, log);
    if (key.isPrivate && computePublic(key, log) && verify_key(key, log)) return true;
    key.clearDsaKey();
    return false;
}

bool _zvDsa::set_pubkey_hex(unsigned int groupBytes, const char* p, const char* q, const char* g, const char* y,
                            dsa_key& key, LogBase& log) {
    key.groupSize = groupBytes;
    // verify_key passes a public key at once, so p and q first meet a test in isUsable, when a
    // signature is verified.
    return readHex(key, p, q, g, log) && readHex(y, key.y, log) && verify_key(key, log);
}

// ---- Checking ----

bool _zvDsa::verify_key(const dsa_key& key, LogBase& log) {
    constexpr int kRounds = 8;
    if (!key.isPrivate) return true;
    // The size is tested before the primes, since testing very large numbers takes long.
    if (isTooLarge(key.p.bitLength(), key.q.bitLength())) return failWith(log, "The DSA key is too large.");
    if (!PrimeNumbers::isPrime(key.q, kRounds, log)) return failWith(log, "q is not prime");
    if (!PrimeNumbers::isPrime(key.p, kRounds, log)) return failWith(log, "p is not prime");
    // 1: g is out of range; 2: q doesn't divide p − 1; 3: g doesn't generate a group of the order q.
    mp_int less, rest, one;
    int failed = 0;
    // g may be 2 to p − 2, as p − 1 has only the order 2. Since q is prime, g^q = 1 then proves
    // the order q: with p = 23 and q = 11, 4 passes, while 5^11 is 22 and fails with 3.
    if (!ZelvaneMp::mp_sub_d(key.p, 1, less) || key.g.bitLength() < 2 || ZelvaneMp::mp_cmp(key.g, less) >= 0)
        failed = 1;
    else if (!ZelvaneMp::mp_mod(less, key.q, rest) || !rest.isZero())
        failed = 2;
    else if (!ZelvaneMp::mp_exptmod(key.g, key.q, key.p, one) || one.bitLength() != 1)
        failed = 3;
    if (failed) {
        log.LogDataLong("TestFailed", failed);
        return false;
    }
    log.LogInfo("Key is valid.");
    return true;
}

// ---- XML ----

bool _zvDsa::keyToXml(const dsa_key& key, bool publicOnly, StringBuffer& out) {
    out.clear();
    if (!out.append("<DSAKeyValue>")) return false;
    const struct {
        const char* name;
        const mp_int& number;
    } parts[] = {{"P", key.p}, {"Q", key.q}, {"G", key.g}, {"Y", key.y}, {"X", key.x}};
    for (const auto& part : parts) {
        // X is known by its address, so the table must refer to the key's numbers and not copy
        // them.
        if (&part.number == &key.x && (publicOnly || !key.isPrivate)) continue;
        // Each number needs a new buffer, as mpint_to_db appends; it is marked secure because x
        // passes through it too.
        DataBuffer bytes;
        bytes.m_secure = true;
        if (!ZelvaneMp::mpint_to_db(part.number, bytes) || !out.append3("<", part.name, ">") ||
            !ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), out) ||
            !out.append3("</", part.name, ">"))
            return false;
    }
    return out.append("</DSAKeyValue>");
}
