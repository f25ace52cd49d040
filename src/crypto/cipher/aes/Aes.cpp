// AES for processors without instructions for it, bit by bit: eight blocks lie side by side in eight vectors, each of
// which holds one bit of every byte. So there are no tables, and the time tells nothing about key or data. Alone a
// block takes as long as eight, which CBC encryption feels.
#include "crypto/cipher/aes/Aes.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/XorBytes.h"

const AesCode& aesCode() {
#if defined(__x86_64__)
    const CpuFeatures& cpu = CpuFeatures::get();
    // The widest code is tried first, because a processor that has it will normally pass the next
    // test as well.
    if (cpu.vaes && cpu.avx512) return aesVaes;
    if (cpu.aes && cpu.pclmul && cpu.sse41) return aesNi;
#elif defined(__aarch64__)
    if (CpuFeatures::get().aes) return aesArm;
#endif
    return aesPortable;
}

namespace {

constexpr size_t kBlocks = 8;

// Two independent halves of four blocks each. In a half, byte r + 4c of block b has its bit at 16r + 4c + b.
typedef uint64_t Slice __attribute__((vector_size(16)));

// ---- Between bytes and slices ----

void swapBits(Slice& x, Slice& y, uint64_t low, int distance) {
    // Exchanges the bits of y under the mask with those of x that lie `distance` higher. With
    // distance 1, x = 2 and y = 0 become x = 0 and y = 1.
    const Slice t = ((x >> distance) ^ y) & low;
    x ^= t << distance;
    y ^= t;
}

// Transposes the 8 by 8 bit matrix that the same byte of all eight vectors forms, after which q[i]
// holds bit i of every byte. It is its own inverse, so store and subWord use it for the way back.
void transpose(Slice* q) {
    for (int i = 0; i < 8; i += 2) swapBits(q[i], q[i + 1], 0x5555555555555555, 1);
    for (int i = 0; i < 2; i++) swapBits(q[i], q[i + 2], 0x3333333333333333, 2);
    for (int i = 4; i < 6; i++) swapBits(q[i], q[i + 2], 0x3333333333333333, 2);
    for (int i = 0; i < 4; i++) swapBits(q[i], q[i + 4], 0x0F0F0F0F0F0F0F0F, 4);
}

// abcd → 0a0b0c0d, in bytes.
uint64_t spreadBytes(uint32_t word) {
    uint64_t x = word;
    x = (x | x << 16) & 0x0000FFFF0000FFFF;
    return (x | x << 8) & 0x00FF00FF00FF00FF;
}

// Undoes spreadBytes and drops the second word interleaved with the first: 0x11AA22BB33CC44DD
// gives 0xAABBCCDD. A shift by 8 beforehand selects the other word.
uint32_t gatherBytes(uint64_t x) {
    x &= 0x00FF00FF00FF00FF;
    x = (x | x >> 8) & 0x0000FFFF0000FFFF;
    return static_cast<uint32_t>(x | x >> 16);
}

// Columns 0 and 2 go into even, 1 and 3 into odd, the later one in the upper byte of every 16
// bits. This gives each row 16 bits of its own, on which shiftRows and mixColumns rely.
void loadBlock(const unsigned char* in, uint64_t& even, uint64_t& odd) {
    even = spreadBytes(loadLe32(in)) | spreadBytes(loadLe32(in + 8)) << 8;
    odd = spreadBytes(loadLe32(in + 4)) | spreadBytes(loadLe32(in + 12)) << 8;
}

void load(const unsigned char* in, Slice* q) {
    for (int i = 0; i < 4; i++) {
        uint64_t even[2], odd[2];
        // Block i goes into the first half and block i + 4 into the second. Row 1, column 2 of
        // block 3 lands in byte 3 of q[3], and the transposition moves its bits to position 27 of
        // the eight slices, which is 16 + 8 + 3.
        loadBlock(in + 16 * i, even[0], odd[0]);
        loadBlock(in + 16 * (i + 4), even[1], odd[1]);
        q[i] = Slice{even[0], even[1]};
        q[i + 4] = Slice{odd[0], odd[1]};
    }
    transpose(q);
}

void store(Slice* q, unsigned char* out) {
    // This works in place, so q no longer holds slices afterwards.
    transpose(q);
    for (int i = 0; i < 4; i++) {
        for (int half = 0; half < 2; half++) {
            unsigned char* block = out + 16 * (i + 4 * half);
            storeLe32(block, gatherBytes(q[i][half]));
            storeLe32(block + 4, gatherBytes(q[i + 4][half]));
            storeLe32(block + 8, gatherBytes(q[i][half] >> 8));
            storeLe32(block + 12, gatherBytes(q[i + 4][half] >> 8));
        }
    }
}

// ---- The steps of a round ----

// The S-box as the circuit of Boyar and Peralta.
void subBytes(Slice* q) {
    // The circuit counts bits from the top: x0 is bit 7 and comes from q[7].
    const Slice x0 = q[7], x1 = q[6], x2 = q[5], x3 = q[4], x4 = q[3], x5 = q[2], x6 = q[1], x7 = q[0];

    const Slice y14 = x3 ^ x5, y13 = x0 ^ x6, y9 = x0 ^ x3, y8 = x0 ^ x5;
    const Slice t0 = x1 ^ x2;
    const Slice y1 = t0 ^ x7, y4 = y1 ^ x3, y12 = y13 ^ y14, y2 = y1 ^ x0, y5 = y1 ^ x6, y3 = y5 ^ y8;
    const Slice t1 = x4 ^ y12;
    const Slice y15 = t1 ^ x5, y20 = t1 ^ x1, y6 = y15 ^ x7, y10 = y15 ^ t0, y11 = y20 ^ y9, y7 = x7 ^ y11;
    const Slice y17 = y10 ^ y11, y19 = y10 ^ y8, y16 = t0 ^ y11, y21 = y13 ^ y16, y18 = x0 ^ y16;

    // From here to the z terms lies the nonlinear part, the inversion in the field of 256
    // elements, where zero stays zero. The steps before and after it are plain XORs.
    const Slice t2 = y12 & y15, t4 = (y3 & y6) ^ t2, t6 = (y4 & x7) ^ t2;
    const Slice t7 = y13 & y16, t9 = (y5 & y1) ^ t7, t11 = (y2 & y7) ^ t7;
    const Slice t12 = y9 & y11, t14 = (y14 & y17) ^ t12, t16 = (y8 & y10) ^ t12;
    const Slice t21 = t4 ^ t14 ^ y20, t22 = t6 ^ t16 ^ y19, t23 = t9 ^ t14 ^ y21, t24 = t11 ^ t16 ^ y18;

    const Slice t25 = t21 ^ t22, t26 = t21 & t23, t27 = t24 ^ t26, t29 = (t25 & t27) ^ t22;
    const Slice t33 = ((t22 ^ t26) & (t23 ^ t24)) ^ t24, t36 = t24 & (t27 ^ t33), t37 = t36 ^ t23 ^ t33;
    const Slice t40 = t25 ^ (t29 & (t27 ^ t36));
    const Slice t41 = t40 ^ t37, t42 = t29 ^ t33, t43 = t29 ^ t40, t44 = t33 ^ t37, t45 = t42 ^ t41;

    const Slice z0 = t44 & y15, z1 = t37 & y6, z2 = t33 & x7, z3 = t43 & y16, z4 = t40 & y1, z5 = t29 & y7;
    const Slice z6 = t42 & y11, z7 = t45 & y17, z8 = t41 & y10, z9 = t44 & y12, z10 = t37 & y3, z11 = t33 & y4;
    const Slice z12 = t43 & y13, z13 = t40 & y5, z14 = t29 & y2, z15 = t42 & y9, z16 = t45 & y14, z17 = t41 & y8;

    const Slice t46 = z15 ^ z16, t48 = z5 ^ z13, t53 = z0 ^ z3, t57 = z2 ^ z12 ^ t53, t58 = z4 ^ t46;
    const Slice t59 = z3 ^ z6 ^ z7, t62 = z7 ^ z8 ^ t58, t63 = z9 ^ z10 ^ t58, t64 = z4 ^ t59;
    const Slice t65 = z14 ^ t57 ^ t62, t66 = z1 ^ t63, s3 = t53 ^ t66;

    // The complements on bits 0, 1, 5 and 6 add the constant 0x63 of the S-box, so a zero byte
    // comes out as 0x63.
    q[7] = t59 ^ t63;
    q[6] = ~(t64 ^ s3);
    q[5] = ~(z16 ^ z17 ^ t64 ^ t65);
    q[4] = s3;
    q[3] = z2 ^ z5 ^ t66;
    q[2] = z10 ^ z11 ^ t65;
    q[1] = ~(z12 ^ t48 ^ t62);
    q[0] = ~(t48 ^ t46 ^ t57);
}

// The inverse of the affine map at the end of the S-box.
void invertAffine(Slice* q) {
    // Complementing the same four bits removes 0x63 first. Then bit i becomes the sum of bits i +
    // 2, i + 5 and i + 7, modulo 8. The copies are needed because the results overwrite the
    // inputs.
    const Slice q0 = ~q[0], q1 = ~q[1], q2 = q[2], q3 = q[3], q4 = q[4], q5 = ~q[5], q6 = ~q[6], q7 = q[7];
    q[7] = q1 ^ q4 ^ q6;
    q[6] = q0 ^ q3 ^ q5;
    q[5] = q7 ^ q2 ^ q4;
    q[4] = q6 ^ q1 ^ q3;
    q[3] = q5 ^ q0 ^ q2;
    q[2] = q4 ^ q7 ^ q1;
    q[1] = q3 ^ q6 ^ q0;
    q[0] = q2 ^ q5 ^ q7;
}

// The S-box inverts and then applies the map; so the map's inverse before and behind it makes the inverse S-box.
void invSubBytes(Slice* q) {
    invertAffine(q);
    subBytes(q);
    invertAffine(q);
}

// Row r moves by r columns of four bits.
void shiftRows(Slice* q) {
    for (int i = 0; i < 8; i++) {
        const Slice x = q[i];
        // Row 0 stays. In row 1 each column takes the next one's bits, a shift right by 4, while
        // column 0 wraps round to column 3 by a shift left by 12. Row 2 swaps its halves, and row
        // 3 moves one column the other way.
        q[i] = (x & 0x000000000000FFFF) | (x & 0x00000000FFF00000) >> 4 | (x & 0x00000000000F0000) << 12 |
               (x & 0x0000FF0000000000) >> 8 | (x & 0x000000FF00000000) << 8 | (x & 0xF000000000000000) >> 12 |
               (x & 0x0FFF000000000000) << 4;
    }
}

void invShiftRows(Slice* q) {
    for (int i = 0; i < 8; i++) {
        const Slice x = q[i];
        // Rows 1 and 3 trade their shifts compared with shiftRows; row 2 is the same, since
        // swapping halves undoes itself.
        q[i] = (x & 0x000000000000FFFF) | (x & 0x000000000FFF0000) << 4 | (x & 0x00000000F0000000) >> 12 |
               (x & 0x0000FF0000000000) >> 8 | (x & 0x000000FF00000000) << 8 | (x & 0x000F000000000000) << 12 |
               (x & 0xFFF0000000000000) >> 4;
    }
}

// Every byte in the place of the one `rows` above it in its column.
Slice rotateRows(Slice x, int rows) { return x >> (16 * rows) | x << (64 - 16 * rows); }

// Every byte times x in its field.
void multiplyByX(Slice* q) {
    const Slice top = q[7];
    // Runs from the top so that no slice is overwritten before it has moved. The bit that drops
    // out returns at bits 0, 1, 3 and 4, which is 0x1B: the byte 0x80 becomes 0x1B.
    for (int i = 7; i > 0; i--) q[i] = q[i - 1];
    q[0] = top;
    q[1] ^= top;
    q[3] ^= top;
    q[4] ^= top;
}

void mixColumns(Slice* q) {
    Slice doubled[8], rest[8];
    for (int i = 0; i < 8; i++) {
        // For a column a, b, c, d the first row must become 2a + 3b + c + d. This is computed as
        // 2(a + b) + (b + c + d), so one doubling per byte is enough.
        const Slice next = rotateRows(q[i], 1);
        doubled[i] = q[i] ^ next;
        rest[i] = next ^ rotateRows(doubled[i], 2);
    }
    multiplyByX(doubled);
    for (int i = 0; i < 8; i++) q[i] = doubled[i] ^ rest[i];
}

// Once every byte has added four times the sum of itself and the byte two rows on, the way forth leads back.
void invMixColumns(Slice* q) {
    Slice sum[8];
    for (int i = 0; i < 8; i++) sum[i] = q[i] ^ rotateRows(q[i], 2);
    // Doubling twice multiplies by four, so a becomes 5a + 4c. mixColumns then yields 2(5a + 4c) +
    // 3(5b + 4d) + (5c + 4a) + (5d + 4b), which is 14a + 11b + 13c + 9d in this field, as the
    // inverse matrix demands.
    multiplyByX(sum);
    multiplyByX(sum);
    for (int i = 0; i < 8; i++) q[i] ^= sum[i];
    mixColumns(q);
}

void addRoundKey(const AesKey& key, int round, Slice* q) {
    for (int i = 0; i < 8; i++) q[i] ^= key.schedule[round][i];
}

// ---- The cipher ----

void encryptSlices(const AesKey& key, Slice* q) {
    addRoundKey(key, 0, q);
    for (int round = 1; round < key.rounds; round++) {
        subBytes(q);
        shiftRows(q);
        mixColumns(q);
        addRoundKey(key, round, q);
    }
    // AES has no mixColumns in its last round.
    subBytes(q);
    shiftRows(q);
    addRoundKey(key, key.rounds, q);
}

void decryptSlices(const AesKey& key, Slice* q) {
    addRoundKey(key, key.rounds, q);
    for (int round = key.rounds - 1; round > 0; round--) {
        invShiftRows(q);
        invSubBytes(q);
        // The key is added before invMixColumns, the exact reverse of encryption, so both
        // directions can share one unmodified schedule.
        addRoundKey(key, round, q);
        invMixColumns(q);
    }
    invShiftRows(q);
    invSubBytes(q);
    addRoundKey(key, 0, q);
}

// Up to eight blocks through one of the two above.
void eightBlocks(void (*cipher)(const AesKey&, Slice*), const AesKey& key, const unsigned char* in, unsigned char* out,
                 size_t numBlocks) {
    Slice q[8];
    if (numBlocks == kBlocks) {
        load(in, q);
        cipher(key, q);
        store(q, out);
        return;
    }
    // A shorter run is padded with zero blocks, so nothing beyond numBlocks is read from in or
    // written to out. It costs as much as a full one. On both paths all input is loaded before any
    // output is stored, so in may equal out.
    unsigned char buffer[16 * kBlocks] = {};
    memcpy(buffer, in, 16 * numBlocks);
    load(buffer, q);
    cipher(key, q);
    store(q, buffer);
    memcpy(out, buffer, 16 * numBlocks);
    wipeMemory(buffer, sizeof buffer);
}

// Sends key bytes through the same circuit, so that key expansion needs no table either. The
// unused bytes are substituted too, but the cast drops them.
uint32_t subWord(uint32_t word) {
    Slice q[8] = {};
    q[0][0] = word;
    transpose(q);
    subBytes(q);
    transpose(q);
    return static_cast<uint32_t>(q[0][0]);
}

void expandKey(AesKey& key, const unsigned char* bytes, unsigned int numBytes) {
    // The key must have 16, 24 or 32 bytes. That gives 10, 12 or 14 rounds and 44, 52 or 60 words,
    // of which the last count just fills the array.
    const unsigned int keyWords = numBytes / 4;
    key.rounds = static_cast<int>(keyWords + 6);
    uint32_t words[60];
    for (unsigned int i = 0; i < keyWords; i++) words[i] = loadLe32(bytes + 4 * i);
    uint32_t roundConstant = 1;
    for (unsigned int i = keyWords; i < 4 * (keyWords + 7); i++) {
        uint32_t t = words[i - 1];
        if (i % keyWords == 0) {
            // The words are little-endian, so rotating right by 8 moves the first byte to the end,
            // and the constant meets the new first byte.
            t = subWord(rotateRight(t, 8)) ^ roundConstant;
            // Doubles in the AES field: 0x40 becomes 0x80, and 0x80 becomes 0x1B.
            roundConstant = roundConstant << 1 ^ (roundConstant >> 7) * 0x11B;
        } else if (keyWords == 8 && i % 8 == 4) {
            // A 32-byte key needs this extra substitution, without rotation or constant, halfway
            // through each group of eight words.
            t = subWord(t);
        }
        words[i] = words[i - keyWords] ^ t;
    }
    for (int round = 0; round <= key.rounds; round++) {
        unsigned char copies[16 * kBlocks];
        // Every block position gets the same round key, so both halves of a slice are equal and
        // keeping one of them suffices.
        for (size_t i = 0; i < 4 * kBlocks; i++) storeLe32(copies + 4 * i, words[4 * round + i % 4]);
        Slice q[8];
        load(copies, q);
        for (int i = 0; i < 8; i++) key.schedule[round][i] = q[i][0];
        wipeMemory(copies, sizeof copies);
    }
    wipeMemory(words, sizeof words);
}

// ---- The modes ----

void encrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    for (size_t i = 0; i < numBlocks; i += kBlocks) {
        // The blocks do not depend on each other, so each pass takes up to eight; 19 blocks go as
        // 8, 8 and 3.
        eightBlocks(encryptSlices, key, in + 16 * i, out + 16 * i, numBlocks - i < kBlocks ? numBlocks - i : kBlocks);
    }
}

void decrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    for (size_t i = 0; i < numBlocks; i += kBlocks) {
        eightBlocks(decryptSlices, key, in + 16 * i, out + 16 * i, numBlocks - i < kBlocks ? numBlocks - i : kBlocks);
    }
}

void cbcEncrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                size_t numBlocks) {
    for (size_t i = 0; i < 16 * numBlocks; i += 16) {
        xorBytes(chain, in + i, chain, 16);
        // Each input depends on the cipher block before it, so blocks cannot be grouped here. The
        // chain ends as the last cipher block, from which the next call continues.
        eightBlocks(encryptSlices, key, chain, chain, 1);
        memcpy(out + i, chain, 16);
    }
}

void cbcDecrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                size_t numBlocks) {
    unsigned char previous[16 * (kBlocks + 1)];  // the chain and the cipher blocks, which `out` may overwrite
    for (size_t i = 0; i < numBlocks; i += kBlocks) {
        const size_t n = numBlocks - i < kBlocks ? numBlocks - i : kBlocks;
        memcpy(previous, chain, 16);
        memcpy(previous + 16, in + 16 * i, 16 * n);
        // The next chain value is the last cipher block of this group, at offset 48 when n is 3.
        // It comes from the copy, and previous still holds the old chain for the XOR below.
        memcpy(chain, previous + 16 * n, 16);
        eightBlocks(decryptSlices, key, previous + 16, out + 16 * i, n);
        // The copy begins one block earlier than the output, so each block meets the cipher block
        // before it and the first meets the chain.
        xorBytes(out + 16 * i, previous, out + 16 * i, 16 * n);
    }
}

void ctr(const AesKey& key, unsigned char* counter, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    uint64_t high = loadBe64(counter), low = loadBe64(counter + 8);
    unsigned char stream[16 * kBlocks];
    for (size_t i = 0; i < numBlocks; i += kBlocks) {
        const size_t n = numBlocks - i < kBlocks ? numBlocks - i : kBlocks;
        for (size_t j = 0; j < n; j++) {
            storeBe64(stream + 16 * j, high);
            storeBe64(stream + 16 * j + 8, low);
            // The 16 bytes count as one big-endian number, so a wrap of the low half carries into
            // the high one.
            if (++low == 0) ++high;
        }
        eightBlocks(encryptSlices, key, stream, stream, n);
        xorBytes(in + 16 * i, stream, out + 16 * i, 16 * n);
    }
    wipeMemory(stream, sizeof stream);
    // Leaves the first unused counter, so a following call goes on without repeating key stream.
    storeBe64(counter, high);
    storeBe64(counter + 8, low);
}

}  // namespace

const AesCode aesPortable = {expandKey, encrypt, decrypt, cbcEncrypt, cbcDecrypt, ctr, nullptr};
