// The Galois/counter mode, for any cipher with blocks of 16 bytes.
#include <algorithm>

#include "core/log/LogBase.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/aes/Ghash.h"
#include "crypto/cipher/XorBytes.h"
#include "crypto/ConstantTime.h"

// Encrypts or decrypts a message piece by piece with a counter key stream, hashes its cipher text
// and ends it with an authentication tag. A set-up derives hash key, first counter and tag mask
// from key and IV and hashes the additional data. gcm_process may then be called repeatedly with
// pieces of uneven length, until a finalize call closes the hash and makes or checks the tag. The
// running state lies in the context's m_gcm, and m_authStarted marks the span between set-up and
// finalize.
static constexpr unsigned int kBlock = 16;
// More would use the key stream twice.
static constexpr uint64_t kMaxTextBytes = (uint64_t{1} << 36) - 32;

// Only the last four bytes count, modulo 2^32; a carry out of them is dropped.
static void countUp(unsigned char* counter) { storeBe32(counter + 12, loadBe32(counter + 12) + 1); }

// Hashes the data, filled up with zero bytes to whole blocks.
static void hashPadded(_zvGcmContext& gcm, const unsigned char* data, unsigned int n) {
    ghash(gcm.m_tables, gcm.m_hash, data, n / kBlock);
    if (n % kBlock == 0) return;
    // With n = 20, one block is hashed above, and bytes 16 to 19 go in here, followed by 12 zeros.
    unsigned char last[kBlock] = {};
    memcpy(last, data + n / kBlock * kBlock, n % kBlock);
    ghash(gcm.m_tables, gcm.m_hash, last, 1);
}

static void hashLengths(_zvGcmContext& gcm, uint64_t firstBytes, uint64_t secondBytes) {
    unsigned char lengths[kBlock];
    // GHASH takes both lengths in bits: 20 bytes of additional data and 5 of text give 160 and 40.
    storeBe64(lengths, firstBytes * 8);
    storeBe64(lengths + 8, secondBytes * 8);
    ghash(gcm.m_tables, gcm.m_hash, lengths, 1);
}

bool _zvCrypt::gcm_encrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    settings.m_authTag.clear();
    return gcm_decrypt_setup(context, settings, log);
}

bool _zvCrypt::gcm_decrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    if (m_blockSize != kBlock) return failWith(log, "Incompatible encryption algorithm");
    unsigned int ivLength = 0;
    const unsigned char* iv = settings.gcmIv(ivLength);
    if (!iv) return false;

    _zvGcmContext& gcm = context.m_gcm;
    // The hash key is the encrypted zero block. Its tables are rebuilt only when it differs from
    // the one they hold, so messages under the same key skip that work.
    unsigned char h[kBlock] = {};
    encryptOneBlock(h, h);
    if (!equalInConstantTime(h, gcm.m_tables.m_h, kBlock)) gcm.m_tables.setKey(h);
    wipeMemory(h, sizeof h);

    memset(gcm.m_hash, 0, kBlock);
    memset(gcm.m_counter, 0, kBlock);
    // An IV of 12 bytes is used directly, followed by the 32-bit number 1. Other lengths are
    // hashed, together with their bit length, into the first counter block.
    if (ivLength == 12) {
        memcpy(gcm.m_counter, iv, 12);
        gcm.m_counter[15] = 1;
    } else {
        hashPadded(gcm, iv, ivLength);
        hashLengths(gcm, 0, ivLength);
        // The swap also puts the zeroed counter into m_hash, so the hash of the message starts
        // from zero as it must.
        std::swap(gcm.m_counter, gcm.m_hash);
    }
    // The first counter block is spent on the tag mask; the text starts with the next one, so the
    // two don't share key stream.
    encryptOneBlock(gcm.m_counter, gcm.m_tagMask);
    countUp(gcm.m_counter);

    gcm.m_numPartial = 0;
    gcm.m_textBytes = 0;
    gcm.m_aadBytes = settings.m_aad.getSize();
    hashPadded(gcm, settings.m_aad.getData2(), settings.m_aad.getSize());
    context.m_authStarted = true;
    return true;
}

// Part of the block that the last call began.
static void continueBlock(bool encrypt, _zvGcmContext& gcm, const unsigned char* data, unsigned char* out,
                          unsigned int n) {
    unsigned char* cipherText = gcm.m_partial + gcm.m_numPartial;
    // The hash covers the cipher text, so decryption saves it before the xor, which overwrites
    // data when out is the same memory.
    if (!encrypt) memcpy(cipherText, data, n);
    xorBytes(data, gcm.m_keyStream + gcm.m_numPartial, out, n);
    if (encrypt) memcpy(cipherText, out, n);
    gcm.m_numPartial += n;
    if (gcm.m_numPartial < kBlock) return;
    ghash(gcm.m_tables, gcm.m_hash, gcm.m_partial, 1);
    gcm.m_numPartial = 0;
}

bool _zvCrypt::gcm_process(bool encrypt, _zvCryptContext& context, const unsigned char* data, unsigned int n,
                           DataBuffer& out, LogBase& log) {
    if (m_blockSize != kBlock) return failWith(log, "Incompatible encryption algorithm");
    if (n == 0) return true;
    _zvGcmContext& gcm = context.m_gcm;
    if (!context.m_authStarted || gcm.m_textBytes + n > kMaxTextBytes) {
        log.LogError(context.m_authStarted ? "Too much data for one GCM message." : "No set-up of the GCM mode.");
        return false;
    }
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    out.addToSize(n);
    gcm.m_textBytes += n;
    if (gcm.m_numPartial) {
        // With 5 bytes pending and n = 30, 11 complete the old block, 16 go through gcmBlocks and
        // 3 begin a new partial block.
        const unsigned int first = std::min(n, kBlock - gcm.m_numPartial);
        continueBlock(encrypt, gcm, data, to, first);
        data += first;
        to += first;
        n -= first;
    }
    const unsigned int rest = n % kBlock, whole = n - rest;
    if (whole) gcmBlocks(encrypt, gcm, data, to, whole / kBlock);
    if (rest) {
        encryptOneBlock(gcm.m_counter, gcm.m_keyStream);
        countUp(gcm.m_counter);
        continueBlock(encrypt, gcm, data + whole, to + whole, rest);
    }
    return true;
}

void _zvCrypt::gcmBlocks(bool encrypt, _zvGcmContext& gcm, const unsigned char* in, unsigned char* out,
                         unsigned int numBlocks) {
    constexpr unsigned int kBatch = 32;
    unsigned char counters[kBlock * kBatch], keyStream[kBlock * kBatch];
    while (numBlocks) {
        const unsigned int batch = std::min(numBlocks, kBatch), size = kBlock * batch;
        for (unsigned int i = 0; i < size; i += kBlock) {
            memcpy(counters + i, gcm.m_counter, kBlock);
            countUp(gcm.m_counter);
        }
        encryptBlocks(counters, keyStream, batch);
        if (!encrypt) ghash(gcm.m_tables, gcm.m_hash, in, batch);
        xorBytes(in, keyStream, out, size);
        if (encrypt) ghash(gcm.m_tables, gcm.m_hash, out, batch);
        in += size;
        out += size;
        numBlocks -= batch;
    }
    // Key stream and cipher text together give the plain text, so the key stream must not stay on
    // the stack.
    wipeMemory(keyStream, sizeof keyStream);
}

static void computeTag(_zvCryptContext& context, unsigned char* tag) {
    _zvGcmContext& gcm = context.m_gcm;
    if (gcm.m_numPartial) hashPadded(gcm, gcm.m_partial, gcm.m_numPartial);
    hashLengths(gcm, gcm.m_aadBytes, gcm.m_textBytes);
    xorBytes(gcm.m_hash, gcm.m_tagMask, tag, kBlock);
    // Ends the message: gcm_process refuses more text until the next set-up.
    context.m_authStarted = false;
}

bool _zvCrypt::gcm_encrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings) {
    unsigned char tag[kBlock];
    computeTag(context, tag);
    settings.m_authTag.clear();
    return settings.m_authTag.append(tag, sizeof tag);
}

bool _zvCrypt::gcm_decrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    unsigned char tag[kBlock];
    computeTag(context, tag);
    const DataBuffer& expected = settings.m_authTag;
    const unsigned int n = expected.getSize();
    // A tag may be cut to as few as 12 bytes, and then only its first n bytes are compared. The
    // plain text was already handed out by gcm_process, so it must not be used when this returns
    // false.
    if (settings.m_ignoreGcmTag || (n >= 12 && n <= kBlock && equalInConstantTime(tag, expected.getData2(), n))) {
        return true;
    }
    return refuseTag(expected, "GCM decrypt authentication tag not equal to the expected value.", log);
}

bool _zvCrypt::refuseTag(const DataBuffer& expected, const char* sentence, LogBase& log) {
    log.LogDataHexDb("expectedTag", expected);
    return failWith(log, sentence,
                    "The key or password, the IV or the authentication tag is wrong, or the data was changed.");
}
