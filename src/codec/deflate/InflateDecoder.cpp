/*
 * Decodes raw deflate, deflate64 or zlib data as a state machine that can stop wherever input or
 * output room runs out. The loop in decode() runs the step named by m_step until one returns
 * something other than kGoOn. What a step has done so far stays in members, and bits are taken
 * only once enough are there, so a later decode() carries on at the same place. The steps share
 * the bit buffer and the input and output pointers in run; the codes of a block are read first,
 * then used through m_codes.
 */
#include "codec/deflate/InflateDecoder.h"

#include <algorithm>
#include <cstring>

#include "crypto/ByteOrder.h"

using Codes = InflateCodes;

// Only zlib data have a header; the others begin with a block.
InflateDecoder::InflateDecoder(Format format) : m_format(format), m_step(format == kZlib ? kHeader : kBlock) {}

// ---- Bits ----

void InflateDecoder::refill() {
    // Eight bytes at once: those that fit in whole count, which makes 56 bits or more, and the rest is read again.
    if (run.inEnd - run.in >= 8) {
        // With 13 bits held, (63 - 13) / 8 = 6 bytes count as read, and 13 | 56 = 61 = 13 + 48 is
        // the new count.
        run.bits |= loadLe64(run.in) << run.bitCount;
        run.in += (63 - run.bitCount) / 8;
        run.bitCount |= 56;
        // Clears the part of a byte that was loaded but not counted. copyStored() moves run.in
        // without a refill, and such leftovers would then be mixed into other bytes by the next
        // |=.
        run.bits &= (uint64_t{1} << run.bitCount) - 1;
        return;
    }
    for (; run.bitCount < 56 && run.in < run.inEnd; run.bitCount += 8)
        run.bits |= static_cast<uint64_t>(*run.in++) << run.bitCount;
}

// False takes nothing, so a step can return kNeedsInput and ask again later.
bool InflateDecoder::hasBits(unsigned int n) {
    if (run.bitCount < n) refill();
    return run.bitCount >= n;
}

unsigned int InflateDecoder::takeBits(unsigned int n) {
    const auto value = static_cast<unsigned int>(run.bits & ((uint64_t{1} << n) - 1));
    run.bits >>= n;
    run.bitCount -= n;
    return value;
}

// The next symbol with its extra bits. False, with nothing taken, when the input ends inside it.
bool InflateDecoder::takeSymbol(const uint32_t* table, unsigned int indexBits, uint32_t& entry, unsigned int& value) {
    refill();
    uint64_t bits = run.bits;
    unsigned int linkBits = 0;
    entry = table[bits & ((1u << indexBits) - 1)];
    // Smaller special values are markers. A link can't be mistaken for one, as subtables start
    // behind the index, far above kFirstLink.
    if (entry & Codes::kSpecial && entry >> 16 >= Codes::kFirstLink) {
        linkBits = indexBits;
        bits >>= linkBits;
        entry = table[(entry >> 16) + (bits & ((1u << (entry >> 8 & 15)) - 1))];
    }
    const unsigned int symbolBits = entry & 0xFF;
    // An entry without bits is an unused code, or an index made of too few real bits with zeros
    // above them. Only when 15 bits are there, the longest code, is it certainly the former.
    const bool noCode = symbolBits == 0;
    if (run.bitCount < (noCode ? Codes::kMaxCodeLength : linkBits + symbolBits)) return false;

    // Drops the code and adds the extra bits to the base. For length symbol 266 with a 7-bit code,
    // the base is 13 and the entry takes 8 bits; an extra bit of 1 gives 14. Literals have no
    // extra bits, so nothing is added.
    value = (entry >> 16) + static_cast<unsigned int>((bits & ((uint64_t{1} << symbolBits) - 1)) >> (entry >> 8 & 15));
    takeBits(linkBits + symbolBits);
    return true;
}

// ---- Steps ----

InflateDecoder::Result InflateDecoder::decode() {
    int result = kGoOn;
    // There may be new input since the last call, so decodeEnd() gets another chance.
    m_endIsCutOff = false;
    while (result == kGoOn) {
        switch (m_step) {
            case kHeader:
                result = readHeader();
                break;
            case kBlock:
                result = startBlock();
                break;
            case kStoredLength:
                result = readStoredLength();
                break;
            case kStored:
                result = copyStored();
                break;
            case kCounts:
                result = readCounts();
                break;
            case kPrecodeLengths:
                result = readPrecodeLengths();
                break;
            case kCodeLengths:
                result = readCodeLengths();
                break;
            case kSymbols:
                result = decodeSymbols();
                break;
            case kTrailer:
                result = readTrailer();
                break;
            case kEnd:
                result = kEnded;
                break;
        }
    }
    return static_cast<Result>(result);
}

int InflateDecoder::fail(Damage damage) {
    m_damage = damage;
    return kDamaged;
}

int InflateDecoder::readHeader() {
    if (!hasBits(16)) return kNeedsInput;
    m_zlibHeader = takeBits(8) << 8;
    m_zlibHeader |= takeBits(8);
    // The first byte is the high one: 78 9C gives 0x789C, with method 8, window size 7, and 30876
    // = 31 * 996.
    const bool isDeflate = (m_zlibHeader >> 8 & 15) == 8 && m_zlibHeader >> 12 <= 7;
    const bool hasDictionary = m_zlibHeader & 0x20;
    if (!isDeflate || hasDictionary || m_zlibHeader % 31 != 0) return fail(kBadHeader);
    m_step = kBlock;
    return kGoOn;
}

int InflateDecoder::startBlock() {
    if (!hasBits(3)) return kNeedsInput;
    m_lastBlock = takeBits(1);
    switch (takeBits(2)) {
        case 0:
            skipToByte();
            m_step = kStoredLength;
            return kGoOn;
        case 1:
            // These tables are shared, so m_codes only points to them.
            m_codes = &Codes::fixed(m_format == kDeflate64);
            m_step = kSymbols;
            return kGoOn;
        case 2:
            m_step = kCounts;
            return kGoOn;
        default:
            return fail(kBadBlockType);
    }
}

int InflateDecoder::endBlock() {
    if (!m_lastBlock)
        m_step = kBlock;
    else
        m_step = m_format == kZlib ? kTrailer : kEnd;
    return kGoOn;
}

int InflateDecoder::readTrailer() {
    skipToByte();
    if (!hasBits(32)) return kNeedsInput;
    // The checksum is stored with its highest byte first, but takeBits() puts the first byte
    // lowest.
    m_trailerAdler = __builtin_bswap32(takeBits(32));
    m_step = kEnd;
    return kGoOn;
}

unsigned int InflateDecoder::bytesLeft() const {
    // Whole bytes in the bit buffer are unused input, too. For zlib the four trailer bytes are
    // added back, so that after the end the count starts right behind the deflate data.
    return static_cast<unsigned int>(run.inEnd - run.in) + run.bitCount / 8 + (m_format == kZlib ? 4 : 0);
}

// ---- Stored blocks ----

int InflateDecoder::readStoredLength() {
    if (!hasBits(32)) return kNeedsInput;
    m_storedLeft = takeBits(16);
    // The length is followed by its complement: 5 comes as 0x0005, 0xFFFA.
    if (takeBits(16) != (m_storedLeft ^ 0xFFFF)) return fail(kBadStoredLength);
    m_step = kStored;
    return kGoOn;
}

int InflateDecoder::copyStored() {
    // Bytes that refill() has already fetched come before those at run.in, so the bit buffer must
    // be empty before the memcpy.
    for (; m_storedLeft && run.bitCount; --m_storedLeft) {
        if (run.out >= run.outEnd) return kNeedsRoom;
        *run.out++ = static_cast<unsigned char>(takeBits(8));
    }
    while (m_storedLeft) {
        if (run.in == run.inEnd) return kNeedsInput;
        if (run.out >= run.outEnd) return kNeedsRoom;
        const auto n = static_cast<unsigned int>(std::min<uint64_t>(
            {m_storedLeft, static_cast<uint64_t>(run.inEnd - run.in), static_cast<uint64_t>(run.outEnd - run.out)}));
        memcpy(run.out, run.in, n);
        run.in += n;
        run.out += n;
        m_storedLeft -= n;
    }
    return endBlock();
}

// ---- The codes of a block ----

int InflateDecoder::readCounts() {
    if (!hasBits(14)) return kNeedsInput;
    // The largest counts are 257 + 31 = 288, 1 + 31 = 32 and 4 + 15 = 19, just the limits in
    // InflateCodes.
    m_litLenCodes = 257 + takeBits(5);
    m_distCodes = 1 + takeBits(5);
    m_precodes = 4 + takeBits(4);
    m_lengthsRead = 0;
    // Lengths that the block doesn't send count as 0.
    memset(m_lengths, 0, Codes::kPrecodes);
    m_step = kPrecodeLengths;
    return kGoOn;
}

int InflateDecoder::readPrecodeLengths() {
    static const uint8_t order[Codes::kPrecodes] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    for (; m_lengthsRead < m_precodes; ++m_lengthsRead) {
        if (!hasBits(3)) return kNeedsInput;
        m_lengths[order[m_lengthsRead]] = static_cast<uint8_t>(takeBits(3));
    }
    if (!Codes::buildPrecode(m_lengths, m_precode)) return fail(kBadCodes);
    // m_precode now holds all that is needed, so m_lengths and its counter are used again for the
    // real codes.
    m_lengthsRead = 0;
    m_step = kCodeLengths;
    return kGoOn;
}

int InflateDecoder::readCodeLengths() {
    // Both sets are one sequence; a repeat may run from the first into the second.
    const unsigned int total = m_litLenCodes + m_distCodes;
    while (m_lengthsRead < total) {
        if (run.bitCount < Codes::kMaxCodeLength) refill();
        const uint32_t entry = m_precode[run.bits & ((1u << Codes::kPrecodeBits) - 1)];
        if (run.bitCount < (entry & 0xFF)) return kNeedsInput;
        // As in takeSymbol(), a missing code is believed only when 15 bits are there.
        if (entry & Codes::kSpecial) return run.bitCount < Codes::kMaxCodeLength ? kNeedsInput : fail(kBadCodeLength);
        const unsigned int codeBits = entry >> 8 & 15;
        // Symbol 16 has the base 32 + 3; extra bits of 2 make 37, which is five times the last
        // length.
        const unsigned int value = (entry >> 16) + (takeBits(entry & 0xFF) >> codeBits);
        if (value < Codes::kRepeatLast) {
            m_lengths[m_lengthsRead++] = static_cast<uint8_t>(value);
            continue;
        }
        const bool zeros = value >= Codes::kRepeatZero;
        const unsigned int wanted = value - (zeros ? Codes::kRepeatZero : Codes::kRepeatLast);
        const unsigned int n = std::min(wanted, total - m_lengthsRead);
        const uint8_t length = zeros || m_lengthsRead == 0 ? 0 : m_lengths[m_lengthsRead - 1];
        // Writes a fixed number of bytes, even when n is smaller. Those too many are overwritten
        // by the next lengths or lie behind the total, where m_lengths needs room for them.
        memset(m_lengths + m_lengthsRead, length, kShortRepeat);
        if (n > kShortRepeat) memset(m_lengths + m_lengthsRead, length, n);
        m_lengthsRead += n;
    }
    if (!m_ownCodes.build(m_lengths, m_litLenCodes, m_lengths + m_litLenCodes, m_distCodes, m_format == kDeflate64))
        return fail(kBadCodes);
    m_codes = &m_ownCodes;
    m_step = kSymbols;
    return kGoOn;
}

// ---- Symbols ----

// One symbol for each quick run: the run stops before what it can't do.
int InflateDecoder::decodeSymbols() {
    uint32_t entry;
    unsigned int value;
    // A length still set from an earlier call means that the input ended before its distance; only
    // that is read now.
    while (m_matchLength == 0) {
        if (!run.decode(*m_codes)) return fail(kBadDistance);
        // Once decodeEnd() has returned false, it isn't tried again during this decode().
        if (!m_endIsCutOff && run.inEnd - run.in < InflateRun::kMinInput) m_endIsCutOff = !run.decodeEnd(*m_codes);
        if (run.out >= run.outEnd) return kNeedsRoom;
        if (!takeSymbol(m_codes->litLen, Codes::kLitLenBits, entry, value)) return kNeedsInput;
        // kIgnored fits none of the branches, so the loop goes on to the next symbol.
        if (entry & Codes::kLiteral)
            *run.out++ = static_cast<unsigned char>(value);
        else if (!(entry & Codes::kSpecial))
            m_matchLength = value;
        else if (value == Codes::kEndOfBlock)
            return endBlock();
        else if (value == Codes::kNoCode)
            return fail(kBadSymbol);
    }
    if (!takeSymbol(m_codes->dist, Codes::kDistBits, entry, value)) return kNeedsInput;
    // A match may reach back to run.outStart, but not before it.
    if (entry & Codes::kSpecial || value > static_cast<uint64_t>(run.out - run.outStart)) return fail(kBadDistance);
    // Goes byte by byte because a match may overlap its own output: distance 1 and length 5 repeat
    // the last byte five times. It doesn't stop at run.outEnd, so the buffer needs room behind it
    // for a match, up to 258 bytes, or 65,538 in deflate64.
    for (; m_matchLength; --m_matchLength, ++run.out) *run.out = *(run.out - value);
    return kGoOn;
}
