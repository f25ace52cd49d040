#include <cstdint>
#include <cstring>
#include <memory>
#include <new>

#include "codec/lzw/LzwFormat.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"

using namespace LzwFormat;

// The data are the same, byte for byte, as the Unix program's. So the limits and the arithmetic here are that
// program's.

namespace {

constexpr unsigned int kBlock = 16384;
constexpr uint64_t kCheckGap = 10000;  // input bytes between looks at the ratio

class Compressor {
  public:
    Compressor(_zvOutput& output, _zvIoParams& params, LogBase& log) : m_output(output), m_params(params), m_log(log) {
        clearTable();
    }

    void putByte(unsigned char byte) { m_block[m_used++] = byte; }
    bool add(const unsigned char* bytes, unsigned int n);
    bool finish();

  private:
    static constexpr unsigned int kSlotBits = 17, kSlots = 1u << kSlotBits;
    static constexpr uint32_t kFreeSlot = 0xFFFFFFFF;

    void clearTable();
    unsigned int slotOf(uint32_t pair) const;
    void putCode(unsigned int code);
    void endGroup();
    void adjust();
    bool ratioFell();
    bool writeBlock();

    _zvOutput& m_output;
    _zvIoParams& m_params;
    LogBase& m_log;

    uint32_t m_pairs[kSlots];  // prefix and byte of each known string
    uint16_t m_codes[kSlots];
    uint32_t m_prefix = 0;
    unsigned int m_nextFree, m_limit, m_width;
    bool m_open;  // new strings are still entered
    uint64_t m_consumed = 0, m_checkpoint = kCheckGap, m_ratio = 0;

    unsigned int m_inGroup = 0;  // codes of the group under way
    uint64_t m_bits = 0;         // not yet in a whole byte
    unsigned int m_bitCount = 0;
    uint64_t m_written = 0;
    unsigned int m_used = 0;
    unsigned char m_block[kBlock + 64];
};

void Compressor::clearTable() {
    memset(m_pairs, 0xFF, sizeof m_pairs);
    m_width = kFirstWidth;
    m_limit = (1u << kFirstWidth) + 1;
    m_nextFree = kFirstFree;
    m_open = true;
}

// Where the pair stands, or would: at its own slot, or at the next one that isn't taken by another.
unsigned int Compressor::slotOf(uint32_t pair) const {
    constexpr uint32_t kSpread = 0x9E3779B1;  // similar pairs come far from each other
    unsigned int slot = (pair * kSpread) >> (32 - kSlotBits);
    while (m_pairs[slot] != pair && m_pairs[slot] != kFreeSlot) slot = (slot + 1) % kSlots;
    return slot;
}

void Compressor::putCode(unsigned int code) {
    m_bits |= static_cast<uint64_t>(code) << m_bitCount;
    m_bitCount += m_width;
    m_inGroup = (m_inGroup + 1) % kGroup;
    for (; m_bitCount >= 8; m_bitCount -= 8, m_bits >>= 8) putByte(static_cast<unsigned char>(m_bits));
}

void Compressor::endGroup() {
    while (m_inGroup != 0) putCode(0);
}

// In 256ths, and more roughly where 32 bits would overflow.
bool Compressor::ratioFell() {
    constexpr uint64_t kMostScaled = 0x7FFFFF, kEndless = 0x7FFFFFFF;
    const uint64_t produced = m_written + m_used;
    uint64_t ratio = kEndless;
    if (m_consumed <= kMostScaled)
        ratio = m_consumed * 256 / produced;
    else if (produced >= 256)
        ratio = m_consumed / (produced / 256);
    const bool fell = ratio < m_ratio;
    m_ratio = fell ? 0 : ratio;
    return fell;
}

// Between two strings: widens the codes, closes a full table, and gives one up that no longer suits the data.
void Compressor::adjust() {
    if (m_open && m_nextFree >= m_limit) {
        if (m_width < kLastWidth) {
            endGroup();
            ++m_width;
            m_limit = m_width < kLastWidth ? (1u << m_width) + 1 : kMaxCodes;
        } else {
            m_open = false;
        }
    }
    if (m_open || m_consumed < m_checkpoint) return;
    m_checkpoint = m_consumed + kCheckGap;
    if (!ratioFell()) return;
    putCode(kClear);
    endGroup();
    clearTable();
}

bool Compressor::writeBlock() {
    const unsigned int n = m_used;
    m_used = 0;
    m_written += n;
    return m_output.writeUBytes(m_block, n, m_params, m_log);
}

bool Compressor::add(const unsigned char* bytes, unsigned int n) {
    unsigned int i = 0;
    if (m_consumed == 0 && n > 0) {
        m_prefix = bytes[i++];
        m_consumed = 1;
    }
    for (; i < n; ++i, ++m_consumed) {
        if (m_prefix < kFirstFree) adjust();
        const uint32_t pair = m_prefix << 8 | bytes[i];
        const unsigned int slot = slotOf(pair);
        if (m_pairs[slot] == pair) {
            m_prefix = m_codes[slot];
            continue;
        }
        putCode(m_prefix);
        m_prefix = bytes[i];
        if (m_open) {
            m_pairs[slot] = pair;
            m_codes[slot] = static_cast<uint16_t>(m_nextFree++);
        }
        if (m_used >= kBlock && !writeBlock()) return false;
    }
    return true;
}

bool Compressor::finish() {
    if (m_consumed > 0) putCode(m_prefix);
    if (m_bitCount > 0) putByte(static_cast<unsigned char>(m_bits));
    return writeBlock();
}

}  // namespace

bool ZelvaneLzw::compressLzwSource64(_zvDataSource& source, _zvOutput& output, bool withMagic, _zvIoParams& params,
                                     LogBase& log) {
    std::unique_ptr<Compressor> compressor(new (std::nothrow) Compressor(output, params, log));
    std::unique_ptr<char[]> input(new (std::nothrow) char[kBlock]);
    if (!compressor || !input) return false;
    if (withMagic) {
        compressor->putByte(kMagic[0]);
        compressor->putByte(kMagic[1]);
    }
    compressor->putByte(kBlockMode | kLastWidth);
    while (!source.endOfStream()) {
        unsigned int got = 0;
        bool eof = false;
        if (!source.readSource(input.get(), kBlock, got, eof, params, 0, log)) return false;
        if (!compressor->add(reinterpret_cast<unsigned char*>(input.get()), got)) return false;
    }
    return compressor->finish();
}
