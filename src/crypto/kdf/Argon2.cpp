/*
 * Derives a key of chosen length from a password and salt with Argon2, at a set cost in memory and
 * passes. Argon2::derive checks and charges the costs, hashes all inputs into one 64-byte value
 * and lets a Matrix expand it: seed makes the first two blocks of each lane, fillSegment computes
 * the others from earlier blocks, and finish condenses the last column into the key. These steps
 * must run in that order, with the lanes of one slice complete before the next slice.
 */
#include "crypto/kdf/Argon2.h"

#include <cstdlib>
#include <initializer_list>
#include <memory>

#include "core/base/InputLimits.h"
#include "core/base/PasswordRounds.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/HashState.h"

namespace {

constexpr uint32_t kVersion = 0x13, kSlices = 4, kWords = 128, kDigestSize = 64;

// 128 words of 8 bytes make 1024 bytes, so a block is one KiB and memoryKiB is also a count of
// blocks.
struct Block {
    uint64_t w[kWords];
};

void add32(_zvBlake2b& hash, uint32_t value) {
    unsigned char bytes[4];
    storeLe32(bytes, value);
    hash.update(bytes, sizeof bytes);
}

// H': a digest of any length, from the first halves of a chain of digests.
void longHash(const void* data, unsigned int n, unsigned char* out, unsigned int length) {
    _zvBlake2b hash;
    hash.initialize(length < kDigestSize ? length : kDigestSize, nullptr, 0);
    // The wanted length is hashed before the data, so a shorter output isn't the beginning of a
    // longer one.
    add32(hash, length);
    hash.update(data, n);
    // Each link gives 32 bytes but is hashed on whole, until at most 64 remain. For 100 bytes: two
    // links give 64, and the last digest is made 36 long. Up to 64 bytes, the loop doesn't run.
    for (Digest link; length > kDigestSize;) {
        hash.final(link);
        memcpy(out, link, kDigestSize / 2);
        out += kDigestSize / 2;
        length -= kDigestSize / 2;
        hash.initialize(length < kDigestSize ? length : kDigestSize, nullptr, 0);
        hash.update(link, kDigestSize);
    }
    hash.final(out);
}

inline void step(uint64_t& a, uint64_t b, uint64_t& d, int rotation) {
    // BLAKE2b's addition plus twice the product of the low halves, modulo 2^64: a = 3 and b = 5
    // give 3 + 5 + 30 = 38.
    a += b + 2 * (a & 0xFFFFFFFF) * (b & 0xFFFFFFFF);
    d ^= a;
    d = d >> rotation | d << (64 - rotation);
}

inline void mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d) {
    step(a, b, d, 32);
    step(c, d, b, 24);
    step(a, b, d, 16);
    step(c, d, b, 63);
}

// P, over eight pairs of words that lie `stride` words apart.
inline void permute(uint64_t* words, int stride) {
    // Word i is in pair i / 2: v(5) is words[5] with stride 2, and words[33] with stride 16.
    auto v = [words, stride](int i) -> uint64_t& { return words[i / 2 * stride + i % 2]; };
    mix(v(0), v(4), v(8), v(12));
    mix(v(1), v(5), v(9), v(13));
    mix(v(2), v(6), v(10), v(14));
    mix(v(3), v(7), v(11), v(15));
    // The four mixes above took the columns of a 4 by 4 square; these take its diagonals and need
    // their results.
    mix(v(0), v(5), v(10), v(15));
    mix(v(1), v(6), v(11), v(12));
    mix(v(2), v(7), v(8), v(13));
    mix(v(3), v(4), v(9), v(14));
}

// out ^= G(x, y)
void addCompressed(const Block& x, const Block& y, Block& out) {
    Block r;
    // `out` is added to, not replaced, so a caller who wants G alone must pass a block of zeros.
    for (uint32_t i = 0; i < kWords; ++i) out.w[i] ^= r.w[i] = x.w[i] ^ y.w[i];
    // The block is 8 rows of 16 words; a column is two words wide and continues 16 words further
    // on.
    for (int row = 0; row < 8; ++row) permute(r.w + 16 * row, 2);
    for (int column = 0; column < 8; ++column) permute(r.w + 2 * column, 16);
    for (uint32_t i = 0; i < kWords; ++i) out.w[i] ^= r.w[i];
}

// The memory of one derivation: a row of blocks for each lane. It begins as zeros, so that every pass adds to it alike.
class Matrix {
  public:
    explicit Matrix(const Argon2& costs)
        : m_costs(costs),
          m_segmentLength(costs.memoryKiB / (kSlices * costs.lanes)),
          m_laneLength(kSlices * m_segmentLength),
          m_blocks(allocateBlocks(numBlocks())) {}
    ~Matrix() { wipeMemory(m_blocks.get(), numBlocks() * sizeof(Block)); }

    explicit operator bool() const { return m_blocks != nullptr; }
    void seed(const unsigned char* h0);
    void fillSegment(uint32_t pass, uint32_t slice, uint32_t lane);
    void finish(unsigned char* out, unsigned int length);

  private:
    struct Free {
        void operator()(Block* blocks) const { free(blocks); }
    };
    // The blocks that are read lie all over them, each mostly on another page.
    static Block* allocateBlocks(size_t n) {
        const size_t size = (n * sizeof(Block) + kHugePageSize - 1) / kHugePageSize * kHugePageSize;
        void* const blocks = allocateHugePages(size);
        // The zeros are needed: the first pass XORs into these blocks as the later ones do.
        return static_cast<Block*>(blocks ? memset(blocks, 0, n * sizeof(Block)) : nullptr);
    }
    size_t numBlocks() const { return size_t{m_laneLength} * m_costs.lanes; }
    Block& at(uint32_t lane, uint32_t column) { return m_blocks[size_t{lane} * m_laneLength + column]; }
    const Block& reference(uint32_t pass, uint32_t slice, uint32_t lane, uint32_t index, uint64_t random);

    // Members are initialized in this order, and the size of m_blocks is computed from those above
    // it. The costs are only referred to and must outlive the matrix.
    const Argon2& m_costs;
    const uint32_t m_segmentLength, m_laneLength;
    const std::unique_ptr<Block[], Free> m_blocks;
};

// These two blocks have no predecessors to be computed from, so they come from h0 with the column
// and the lane behind it, 72 bytes in all.
void Matrix::seed(const unsigned char* h0) {
    unsigned char input[kDigestSize + 8];
    memcpy(input, h0, kDigestSize);
    for (uint32_t lane = 0; lane < m_costs.lanes; ++lane) {
        for (uint32_t column = 0; column < 2; ++column) {
            Block& block = at(lane, column);
            storeLe32(input + kDigestSize, column);
            storeLe32(input + kDigestSize + 4, lane);
            longHash(input, sizeof input, reinterpret_cast<unsigned char*>(block.w), sizeof block);
            for (uint64_t& word : block.w) word = loadLe64(&word);
        }
    }
    wipeMemory(input, sizeof input);
}

// One of the blocks that are finished, the recent ones more likely.
const Block& Matrix::reference(uint32_t pass, uint32_t slice, uint32_t lane, uint32_t index, uint64_t random) {
    // In the first slice of the first pass, the other lanes have no finished slice to offer.
    const uint32_t otherLane = pass || slice ? static_cast<uint32_t>(random >> 32) % m_costs.lanes : lane;
    const uint32_t finished = pass ? m_laneLength - m_segmentLength : slice * m_segmentLength;
    // Leaves out the previous block, which is the other input already. In the own lane with
    // segments of 8, pass 0, slice 1 and index 3, the choices are 8 + 3 - 1 = 10, columns 0 to 9.
    const uint64_t choices = otherLane == lane ? finished + index - 1 : finished - (index == 0);
    // Squaring makes short distances likelier. With those 10 choices and low = 2^31, the square's
    // upper half is 2^30, back is 2, and the column is 10 - 1 - 2 = 7.
    const uint64_t low = random & 0xFFFFFFFF, back = choices * (low * low >> 32) >> 32;
    // In later passes the oldest finished blocks begin behind the current segment, and the modulo
    // wraps around the lane's end.
    const uint32_t start = pass ? (slice + 1) * m_segmentLength : 0;
    return at(otherLane, static_cast<uint32_t>((start + choices - 1 - back) % m_laneLength));
}

void Matrix::fillSegment(uint32_t pass, uint32_t slice, uint32_t lane) {
    // In these cases the choice of blocks comes from a counter and doesn't depend on the password.
    const bool byCounter =
        m_costs.kind == Argon2::kArgon2i || (m_costs.kind == Argon2::kArgon2id && pass == 0 && slice < kSlices / 2);
    const Block zeros = {};
    Block counter = {{pass, lane, slice, numBlocks(), m_costs.passes, static_cast<uint64_t>(m_costs.kind)}};
    Block addresses = {};
    // Columns 0 and 1 of the first pass are the work of seed.
    const uint32_t first = pass || slice ? 0 : 2;
    for (uint32_t index = first; index < m_segmentLength; ++index) {
        // One address block serves 128 columns. The first column needs its own test, as it may be
        // 2.
        if (byCounter && (index == first || index % kWords == 0)) {
            // Both are cleared each time, since addCompressed would mix in the old addresses.
            Block once = addresses = zeros;
            ++counter.w[6];
            addCompressed(zeros, counter, once);
            addCompressed(zeros, once, addresses);
        }
        const uint32_t column = slice * m_segmentLength + index;
        // Column 0 follows the lane's last block, from the pass before; the first pass never gets
        // here with column 0.
        const Block& previous = at(lane, (column ? column : m_laneLength) - 1);
        const uint64_t random = byCounter ? addresses.w[index % kWords] : previous.w[0];
        addCompressed(previous, reference(pass, slice, lane, index, random), at(lane, column));
    }
}

void Matrix::finish(unsigned char* out, unsigned int length) {
    // The sum is made in place, over the last block of lane 0, so the matrix can be finished only
    // once.
    Block& sum = at(0, m_laneLength - 1);
    for (uint32_t lane = 1; lane < m_costs.lanes; ++lane) {
        for (uint32_t i = 0; i < kWords; ++i) sum.w[i] ^= at(lane, m_laneLength - 1).w[i];
    }
    for (uint64_t& word : sum.w) storeLe64(&word, word);
    longHash(sum.w, sizeof sum, out, length);
}

}  // namespace

// Null when they are acceptable.
static const char* faultOf(const Argon2& costs, unsigned int length) {
    // Grants each lane at least 8 blocks, thus segments of 2 or more, which seed and reference
    // rely on: 64 KiB allow up to 8 lanes. Zero lanes must be refused before Matrix divides by
    // them.
    if (length < 4 || !costs.passes || !costs.lanes || costs.lanes > costs.memoryKiB / (2 * kSlices))
        return "The costs of Argon2 are out of range.";
    if (costs.memoryKiB > InputLimits::kArgonKiB) return "Argon2 is to take more memory than is allowed.";
    if (uint64_t{costs.memoryKiB} * costs.passes > InputLimits::kArgonKiBInAllPasses)
        return "Argon2 is to do more work than is allowed.";
    return nullptr;
}

bool Argon2::derive(const DataBuffer& password, const DataBuffer& salt, unsigned int length, DataBuffer& out,
                    LogBase& log) const {
    out.m_secure = true;
    // Comes before the checks, so that a refused call leaves no earlier key in `out`.
    out.secureClear();
    if (const char* const fault = faultOf(*this, length)) {
        log.LogError(fault);
        log.LogDataUint32("memoryKiB", memoryKiB);
        log.LogDataUint32("passes", passes);
        log.LogDataUint32("lanes", lanes);
        return false;
    }
    constexpr uint64_t kCostOfKiB = 4;
    // Charged before the memory is taken. The 64-bit factor stands first, so the whole product is
    // made in 64 bits.
    if (!PasswordRounds::take(kCostOfKiB * memoryKiB * passes, log)) return false;
    Matrix matrix(*this);
    if (!matrix || !out.resize(length)) return failWith(log, "Not enough memory for Argon2.");
    _zvBlake2b hash;
    hash.initialize(kDigestSize, nullptr, 0);
    // The order of these numbers is part of the algorithm; another order gives other keys.
    for (uint32_t number : {lanes, length, memoryKiB, passes, kVersion, static_cast<uint32_t>(kind)})
        add32(hash, number);
    for (const DataBuffer* input : {&password, &salt, secret, associatedData}) {
        // A length precedes each input, so "ab" with "c" differs from "a" with "bc". A null secret
        // or associatedData counts as empty.
        add32(hash, input ? input->getSize() : 0);
        if (input) hash.update(input->getData2(), input->getSize());
    }
    Digest h0;
    hash.final(h0);
    matrix.seed(h0);
    for (uint32_t pass = 0; pass < passes; ++pass) {
        for (uint32_t slice = 0; slice < kSlices; ++slice) {
            // reference takes the earlier slices of every lane as finished, so the loop over lanes
            // must stay inside the one over slices.
            for (uint32_t lane = 0; lane < lanes; ++lane) matrix.fillSegment(pass, slice, lane);
        }
    }
    matrix.finish(out.getData2(), length);
    wipeStack();
    return true;
}
