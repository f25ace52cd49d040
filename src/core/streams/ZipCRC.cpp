/*
 * Computes CRC-32 over memory and over whole files. Each piece of data goes through update, which
 * gives the bulk of a long one to carry-less multiplication where the processor has it, and the
 * rest to a table loop. Both take and return the same uncomplemented running value, so data may be
 * split anywhere. For a file, the data source computes the checksum while it is copied to an
 * OutputNull.
 */
#include "core/streams/ZipCRC.h"

#include <array>
#include <cstdint>
#include <cstring>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/OutputNull.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace {

constexpr int kSlices = 8;
using SliceTables = std::array<std::array<uint32_t, 256>, kSlices>;

constexpr SliceTables makeTables() {
    SliceTables t{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit) value = (value >> 1) ^ (value & 1 ? 0xEDB88320u : 0);
        t[0][i] = value;
    }
    // t[slice][i] is the effect of byte i followed by `slice` zero bytes. That lets the eight
    // bytes of a block be looked up independently and joined with XOR.
    for (int slice = 1; slice < kSlices; ++slice)
        for (uint32_t i = 0; i < 256; ++i) t[slice][i] = (t[slice - 1][i] >> 8) ^ t[0][t[slice - 1][i] & 0xFF];
    return t;
}

constexpr SliceTables kTables = makeTables();

uint32_t updatePortable(uint32_t crc, const unsigned char* p, size_t n) {
    for (; n >= 8; p += 8, n -= 8) {
        // The running value overlaps only the first four bytes. p[0] has seven more bytes behind
        // it in the block and so uses table 7, while p[7] uses table 0. The cast keeps a high p[3]
        // from being shifted into the sign bit of an int.
        crc ^= p[0] | p[1] << 8 | p[2] << 16 | static_cast<uint32_t>(p[3]) << 24;
        crc = kTables[7][crc & 0xFF] ^ kTables[6][crc >> 8 & 0xFF] ^ kTables[5][crc >> 16 & 0xFF] ^
              kTables[4][crc >> 24] ^ kTables[3][p[4]] ^ kTables[2][p[5]] ^ kTables[1][p[6]] ^ kTables[0][p[7]];
    }
    while (n--) crc = (crc >> 8) ^ kTables[0][(crc ^ *p++) & 0xFF];
    return crc;
}

#if defined(__x86_64__)

// Folds 64 bytes a round with carry-less multiplication; the constants are x^n modulo the polynomial, bit-reflected,
// for the distances that each fold moves. Takes at least 64 bytes, a multiple of 16.
__attribute__((target("pclmul,sse4.1"))) uint32_t updateFolding(uint32_t crc, const unsigned char* p, size_t n) {
    const __m128i by512 = _mm_set_epi64x(0x1c6e41596, 0x154442bd4);
    const __m128i by128 = _mm_set_epi64x(0x0ccaa009e, 0x1751997d0);
    auto load = [](const unsigned char* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
    auto fold = [](__m128i x, __m128i by) __attribute__((target("pclmul,sse4.1"))) {
        return _mm_xor_si128(_mm_clmulepi64_si128(x, by, 0x00), _mm_clmulepi64_si128(x, by, 0x11));
    };

    // As in the table loop, the running value enters by XOR into the first four bytes.
    __m128i a = _mm_xor_si128(load(p), _mm_cvtsi32_si128(static_cast<int>(crc)));
    __m128i b = load(p + 16), c = load(p + 32), d = load(p + 48);
    // Four lanes advance side by side, each by 64 bytes a round. With n = 160, 64 bytes are loaded
    // above, one round takes 64, and the last 32 go through the 16-byte loop below in two steps.
    for (p += 64, n -= 64; n >= 64; p += 64, n -= 64) {
        a = _mm_xor_si128(fold(a, by512), load(p));
        b = _mm_xor_si128(fold(b, by512), load(p + 16));
        c = _mm_xor_si128(fold(c, by512), load(p + 32));
        d = _mm_xor_si128(fold(d, by512), load(p + 48));
    }
    // The lanes lie 16 bytes apart, so each is folded by 128 bits onto the next, in the order of
    // the data.
    a = _mm_xor_si128(fold(a, by128), b);
    a = _mm_xor_si128(fold(a, by128), c);
    a = _mm_xor_si128(fold(a, by128), d);
    for (; n >= 16; p += 16, n -= 16) a = _mm_xor_si128(fold(a, by128), load(p));

    // 128 bits to 64, to 32, then Barrett reduction.
    const __m128i low32 = _mm_setr_epi32(-1, 0, -1, 0);
    a = _mm_xor_si128(_mm_srli_si128(a, 8), _mm_clmulepi64_si128(a, by128, 0x10));
    a = _mm_xor_si128(_mm_srli_si128(a, 4),
                      _mm_clmulepi64_si128(_mm_and_si128(a, low32), _mm_set_epi64x(0, 0x163cd6124), 0x00));
    const __m128i barrett = _mm_set_epi64x(0x1f7011641, 0x1db710641);
    __m128i q = _mm_clmulepi64_si128(_mm_and_si128(a, low32), barrett, 0x10);
    q = _mm_clmulepi64_si128(_mm_and_si128(q, low32), barrett, 0x00);
    return static_cast<uint32_t>(_mm_extract_epi32(_mm_xor_si128(a, q), 1));
}

#endif

}  // namespace

const unsigned int* const ZipCRC::s_table = kTables[0].data();

unsigned int ZipCRC::update(unsigned int running, const void* data, size_t n) {
    auto* p = static_cast<const unsigned char*>(data);
#if defined(__x86_64__)
    if (n >= 64 && CpuFeatures::get().pclmul) {
        // Rounds down to the multiple of 16 that updateFolding requires: of 100 bytes, 96 are
        // folded and 4 are left for the table loop.
        size_t folded = n & ~static_cast<size_t>(15);
        running = updateFolding(running, p, folded);
        p += folded;
        n -= folded;
    }
#endif
    return updatePortable(running, p, n);
}

void ZipCRC::moreData(const void* data, unsigned int n) {
    if (data) m_running = update(m_running, data, n);
}

// Zero bytes give ~0xFFFFFFFF = 0, the same answer as null data.
unsigned int ZipCRC::getCRC(const void* data, unsigned int n) { return data ? ~update(0xFFFFFFFFu, data, n) : 0; }

bool ZipCRC::fileCRC(const XString& path, ProgressMonitor* monitor, unsigned int& crc, LogBase& log) {
    LogContextExitor context(log, "fileCRC");
    crc = 0;
    _zvFileDataSource file;
    OutputNull nowhere;
    long long copied = 0;
    // Must be set before the copy. It also keeps copyStep from handing the file to the sink
    // directly, where the bytes would not pass through the checksum.
    file.m_computeCrc = true;
    file.m_consumeProgress = monitor != nullptr;
    if (!file.openDataSourceFile(path, log) || !file.copyToOutputPM(nowhere, copied, monitor, log)) return false;
    crc = file.getFinalCrc();
    return true;
}

unsigned int ZipCRC::fileCRC(const XString& path, ProgressMonitor* monitor, LogBase& log) {
    unsigned int crc;
    return fileCRC(path, monitor, crc, log) ? crc : 0;
}

unsigned int ZipCRC::fileCRC(const XString& path) {
    LogNull log;
    return fileCRC(path, nullptr, log);
}
