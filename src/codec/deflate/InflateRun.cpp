#include "codec/deflate/InflateRun.h"

#include <algorithm>
#include <cstring>

#include "codec/deflate/InflateCodes.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"

// How it is quick. No step asks whether the input or the output ends, since a run stops while both have room for the
// largest symbol. And the look-up of a symbol doesn't wait for more bits: at the head of each round `entry` is what the
// bits at hand begin with, and there are 56 of them or a few less. Three literals (11 bits each at most) fit in, and so
// does a length (up to 20 bits) with nearly every distance (up to 28), each with the look-up of what follows (11). Only
// a long distance has the bits filled up before.

#define INLINED inline __attribute__((always_inline))

namespace {

using Codes = InflateCodes;

template <unsigned int n>
INLINED void copyBlock(unsigned char* to, const unsigned char* from) {
    unsigned char block[n];
    memcpy(block, from, n);
    memcpy(to, block, n);
}

// The bits at hand. Only the low byte of `count` counts: an entry is subtracted from it as a whole.
struct Bits {
    uint64_t bits;
    uint32_t count;
    const unsigned char* in;

    // Makes them 56 or more. What is read beyond the count belongs to the next byte, which is simply read again.
    INLINED void refill() {
        bits |= loadLe64(in) << (count & 63);
        in += 7 - (count >> 3 & 7);
        count |= 56;
    }
    INLINED bool fewerThan(unsigned int n) const { return static_cast<uint8_t>(count) < n; }
    INLINED uint32_t lookUp(const uint32_t* table, unsigned int indexBits) const {
        return table[bits & ((1u << indexBits) - 1)];
    }
    INLINED uint32_t followLink(const uint32_t* table, uint32_t link) {
        drop(link);
        return table[(link >> 16) + (bits & ((1u << (link >> 8 & 15)) - 1))];
    }
    INLINED void drop(uint32_t entry) {
        bits >>= entry & 63;
        count -= entry;
    }
    // The base of a length or distance and its extra bits.
    INLINED uint32_t take(uint32_t entry) {
        const uint64_t symbol = bits & ((uint64_t{1} << (entry & 63)) - 1);
        drop(entry);
        return (entry >> 16) + static_cast<uint32_t>(symbol >> (entry >> 8 & 63));
    }
};

// Writes up to 47 bytes past the end. Few matches take a second round, which the processor can't foresee.
INLINED void copyMatch(unsigned char* to, unsigned char* end, uint32_t distance) {
    const unsigned char* from = to - distance;
    if (distance >= 16) {
        do {
            copyBlock<16>(to, from);
            copyBlock<16>(to + 16, from + 16);
            copyBlock<16>(to + 32, from + 32);
            to += 48;
            from += 48;
        } while (to < end);
    } else if (distance == 1) {
        const uint64_t repeated = *from * 0x0101010101010101u;
        do {
            for (int i = 0; i < 4; ++i) memcpy(to + 8 * i, &repeated, 8);
            to += 32;
        } while (to < end);
    } else {
        // Each block is right up to the distance, where the next one begins.
        const uint32_t step = distance < 8 ? distance : 8;
        do {
            copyBlock<8>(to, from);
            to += step;
            from += step;
        } while (to < end);
    }
}

INLINED bool decodeRun(InflateRun& run, const Codes& codes) {
    const unsigned char* const inEnd = run.inEnd - InflateRun::kMinInput;
    unsigned char* const outEnd = run.outEnd;
    const unsigned char* const outStart = run.outStart;
    unsigned char* out = run.out;
    if (run.in > inEnd || out >= outEnd) return true;

    Bits b{run.bits, run.bitCount, run.in};
    b.refill();
    uint32_t entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
    bool ok = true;

    // Looking up a symbol takes the length of the one before. Where most literals have codes of one length, a branch on
    // that length lets the processor go ahead. The compiler mustn't see that both are the same.
    const uint32_t usual = codes.usualLiteral;
    uint32_t usualBits = usual & 15;
    asm("" : "+r"(usualBits));

    do {
        if (usual) {
            while (static_cast<uint16_t>(entry) == usual && b.in <= inEnd && out < outEnd) {
                for (int i = 0; i < 5 && static_cast<uint16_t>(entry) == usual; ++i) {
                    *out++ = static_cast<unsigned char>(entry >> 16);
                    b.drop(usualBits);
                    entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
                }
                b.refill();
            }
        }
        // Up to three literals before the bits have to be filled up.
        if (entry & Codes::kLiteral) {
            b.drop(entry);
            *out++ = static_cast<unsigned char>(entry >> 16);
            entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
            if (entry & Codes::kLiteral) {
                b.drop(entry);
                *out++ = static_cast<unsigned char>(entry >> 16);
                entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
                if (entry & Codes::kLiteral) {
                    b.drop(entry);
                    *out++ = static_cast<unsigned char>(entry >> 16);
                    entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
                    b.refill();
                    continue;
                }
            }
        }
        if (__builtin_expect(entry & Codes::kSpecial, 0)) {
            if (entry >> 16 < Codes::kFirstLink) break;
            const Bits before = b;
            const uint32_t linked = b.followLink(codes.litLen, entry);
            if (linked & Codes::kSpecial) {
                b = before;
                break;
            }
            entry = linked;
            if (entry & Codes::kLiteral) {
                b.drop(entry);
                *out++ = static_cast<unsigned char>(entry >> 16);
                b.refill();
                entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
                continue;
            }
        }
        const uint32_t length = b.take(entry);

        // The next symbol is looked up before the bits are filled up, so there must be enough for both.
        entry = b.lookUp(codes.dist, Codes::kDistBits);
        constexpr unsigned int kMaxExtraBits = 14;
        if (__builtin_expect(entry & Codes::kSpecial, 0)) {
            if (b.fewerThan(Codes::kMaxCodeLength + kMaxExtraBits + Codes::kLitLenBits)) b.refill();
            if (entry >> 16 >= Codes::kFirstLink) entry = b.followLink(codes.dist, entry);
            if (entry & Codes::kSpecial) {
                ok = false;
                break;
            }
        } else if (__builtin_expect(b.fewerThan(Codes::kDistBits + kMaxExtraBits + Codes::kLitLenBits), 0)) {
            b.refill();
        }
        const uint32_t distance = b.take(entry);
        if (__builtin_expect(distance > static_cast<uint64_t>(out - outStart), 0)) {
            ok = false;
            break;
        }
        entry = b.lookUp(codes.litLen, Codes::kLitLenBits);
        b.refill();
        unsigned char* const match = out;
        out += length;
        copyMatch(match, out, distance);
    } while (b.in <= inEnd && out < outEnd);

    run.in = b.in;
    run.out = out;
    run.bitCount = b.count & 63;
    run.bits = b.bits & ((uint64_t{1} << run.bitCount) - 1);
    return ok;
}

bool decodePortable(InflateRun& run, const Codes& codes) { return decodeRun(run, codes); }

#if defined(__x86_64__)
// Shifts by any register, and masks in one instruction.
__attribute__((target("bmi,bmi2"))) bool decodeBmi2(InflateRun& run, const Codes& codes) {
    return decodeRun(run, codes);
}
#endif

}  // namespace

bool InflateRun::decode(const InflateCodes& codes) {
#if defined(__x86_64__)
    if (CpuFeatures::get().bmi2) return decodeBmi2(*this, codes);
#endif
    return decodePortable(*this, codes);
}

// Zero bytes behind the end let a run go on there. Whether it has used any shows afterwards.
bool InflateRun::decodeEnd(const InflateCodes& codes) {
    const auto n = static_cast<unsigned int>(inEnd - in);
    unsigned char last[2 * kMinInput] = {};
    memcpy(last, in, n);
    InflateRun padded = *this;
    padded.in = last;
    padded.inEnd = last + n + kMinInput;
    if (!padded.decode(codes)) return false;
    const auto taken = static_cast<unsigned int>(padded.in - last);
    const unsigned int notThere = 8 * (taken - std::min(taken, n));
    if (notThere > padded.bitCount) return false;
    in += std::min(taken, n);
    out = padded.out;
    bitCount = padded.bitCount - notThere;
    bits = padded.bits & ((uint64_t{1} << bitCount) - 1);
    return true;
}
