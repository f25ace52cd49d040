// The modes of block ciphers.
#include <algorithm>

#include "core/log/LogBase.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/XorBytes.h"

// Runs a block cipher in CBC, ECB, CFB, OFB and two counter modes on top of its single-block
// operations. The CBC, ECB, CFB and OFB methods demand whole blocks, write behind what out already
// holds and then raise its size. What must pass from one call to the next, a chain block or a
// counter with left-over key stream, lives in the context or with the caller, so consecutive calls
// continue one message and must come in its order.
static constexpr unsigned int kMaxBlockSize = 16;

// Adds 1 to a big-endian number.
static void increment(unsigned char* counter, unsigned int size) {
    // Bytes are raised from the last one towards the first while they wrap to 0: 00 FF becomes 01
    // 00, and all FF becomes all 0.
    while (size && ++counter[--size] == 0) {
    }
}

static bool isWholeBlocks(unsigned int n, unsigned int blockSize, const char* message, LogBase& log) {
    if (blockSize > 1 && n % blockSize == 0) return true;
    return failWith(log, message);
}

// ---- CBC ----

bool _zvCrypt::cbc_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    if (m_blockSize < 2) return streamEncrypt(&context, data, n, out, log);
    if (!isWholeBlocks(n, m_blockSize, "CBC input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    // The chain is the cipher block before: the IV at first, later the last block written, so the
    // next call goes on from there.
    unsigned char* chain = context.m_chainBlock;
    for (unsigned int i = 0; i < n; i += m_blockSize) {
        xorBytes(chain, data + i, chain, m_blockSize);
        encryptOneBlock(chain, chain);
        memcpy(to + i, chain, m_blockSize);
    }
    out.addToSize(n);
    return true;
}

bool _zvCrypt::cbc_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    if (m_blockSize < 2) return streamDecrypt(&context, data, n, out, log);
    if (!isWholeBlocks(n, m_blockSize, "CBC decrypt input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    cbcDecryptBlocks(context.m_chainBlock, data, to, n / m_blockSize);
    out.addToSize(n);
    return true;
}

void _zvCrypt::cbcDecryptBlocks(unsigned char* chain, const unsigned char* in, unsigned char* out,
                                unsigned int numBlocks) {
    // Without this, last would wrap below zero.
    if (numBlocks == 0) return;
    const unsigned int n = numBlocks * m_blockSize, last = n - m_blockSize;
    // All blocks are decrypted first, and then each is xored with the cipher block before it. This
    // reads in again after out is written, so the two must not overlap. With three blocks of 16
    // bytes, last is 32: block 0 takes the old chain, blocks 1 and 2 take cipher blocks 0 and 1.
    decryptBlocks(in, out, numBlocks);
    xorBytes(out, chain, out, m_blockSize);
    xorBytes(out + m_blockSize, in, out + m_blockSize, last);
    memcpy(chain, in + last, m_blockSize);
}

// ---- ECB ----

bool _zvCrypt::ecb_encrypt(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log) {
    if (!isWholeBlocks(n, m_blockSize, "ECB input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    encryptBlocks(data, to, n / m_blockSize);
    out.addToSize(n);
    return true;
}

bool _zvCrypt::ecb_decrypt(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log) {
    if (!isWholeBlocks(n, m_blockSize, "ECB decrypt input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    decryptBlocks(data, to, n / m_blockSize);
    out.addToSize(n);
    return true;
}

void _zvCrypt::encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    for (; numBlocks; numBlocks--, in += m_blockSize, out += m_blockSize) encryptOneBlock(in, out);
}

void _zvCrypt::decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    for (; numBlocks; numBlocks--, in += m_blockSize, out += m_blockSize) decryptOneBlock(in, out);
}

// ---- CFB and OFB, with feedback of whole blocks ----

bool _zvCrypt::cfb_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    if (!isWholeBlocks(n, m_blockSize, "CFB input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    unsigned char* chain = context.m_chainBlock;
    for (unsigned int i = 0; i < n; i += m_blockSize) {
        encryptOneBlock(chain, chain);
        // After the xor the chain is itself the cipher block, which is the input of the next
        // round.
        xorBytes(chain, data + i, chain, m_blockSize);
        memcpy(to + i, chain, m_blockSize);
    }
    out.addToSize(n);
    return true;
}

bool _zvCrypt::cfb_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    if (!isWholeBlocks(n, m_blockSize, "CFB input not a multiple of the cipher block size.", log)) return false;
    // An empty input has no last block, and last would wrap.
    if (n == 0) return true;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    // The key stream comes from the chain and all cipher blocks but the last.
    const unsigned int last = n - m_blockSize;
    // The output first receives the key stream: the encrypted chain, then the encrypted cipher
    // blocks. The data are read afterwards for the xor and for the new chain, so they must not
    // overlap the output.
    encryptOneBlock(context.m_chainBlock, to);
    encryptBlocks(data, to + m_blockSize, last / m_blockSize);
    xorBytes(to, data, to, n);
    memcpy(context.m_chainBlock, data + last, m_blockSize);
    out.addToSize(n);
    return true;
}

bool _zvCrypt::ofb_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    if (!isWholeBlocks(n, m_blockSize, "OFB input not a multiple of the cipher block size.", log)) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    unsigned char* chain = context.m_chainBlock;
    for (unsigned int i = 0; i < n; i += m_blockSize) {
        // The chain is encrypted again and again but never mixed with text, so the same steps also
        // decrypt.
        encryptOneBlock(chain, chain);
        xorBytes(chain, data + i, to + i, m_blockSize);
    }
    out.addToSize(n);
    return true;
}

bool _zvCrypt::ofb_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                           LogBase& log) {
    return ofb_encrypt(context, data, n, out, log);
}

// ---- Counter modes ----

bool _zvCrypt::sshCtrEncryptOrDecrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n,
                                      DataBuffer& out, LogBase& log) {
    if (m_blockSize < 2) return streamEncrypt(&context, data, n, out, log);
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    out.addToSize(n);

    CtrModeContext& ctr = context.m_ctr;
    // Uses up the key stream that the last call left. With blocks of 16 bytes and 5 left, those
    // start at offset 11.
    const unsigned int fromLast = std::min(n, ctr.m_left);
    xorBytes(data, ctr.m_keyStream + m_blockSize - ctr.m_left, to, fromLast);
    ctr.m_left -= fromLast;
    data += fromLast;
    to += fromLast;
    n -= fromLast;

    const unsigned int rest = n % m_blockSize, whole = n - rest;
    if (whole) ctrBlocks(ctr.m_counter, data, to, whole / m_blockSize);
    if (rest) {
        encryptOneBlock(ctr.m_counter, ctr.m_keyStream);
        increment(ctr.m_counter, m_blockSize);
        xorBytes(data + whole, ctr.m_keyStream, to + whole, rest);
        // After 20 bytes of a new stream, 4 bytes of the second block are used and 12 are left. A
        // next call with 30 bytes takes those 12, one whole block and 2 bytes of another.
        ctr.m_left = m_blockSize - rest;
    }
    return true;
}

void _zvCrypt::ctrBlocks(unsigned char* counter, const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    // This holds one block, so m_blockSize must not exceed 16.
    unsigned char keyStream[kMaxBlockSize];
    for (; numBlocks; numBlocks--, in += m_blockSize, out += m_blockSize) {
        encryptOneBlock(counter, keyStream);
        // The counter moves on at once, so between calls it names the next unused block.
        increment(counter, m_blockSize);
        xorBytes(in, keyStream, out, m_blockSize);
    }
    wipeMemory(keyStream, sizeof keyStream);
}

// Here the caller keeps the state: the counter, the current key stream block and the position in
// it. A position of 16 says that no key stream is left, so a new stream has to start with it.
void _zvCrypt::inPlaceZipCtrEncryptOrDecrypt(unsigned char* data, unsigned int n, unsigned char* counter,
                                             unsigned int counterLength, unsigned char* keyStream,
                                             unsigned int& position) {
    constexpr unsigned int kBlock = 16, kBatch = 32;
    if (!data || !counter || !keyStream || m_blockSize != kBlock) return;
    // This counter is little-endian. counterLength limits how far a carry goes, but 16 bytes are
    // copied in any case. The counter is raised before use, so the first block gets the starting
    // value plus 1.
    auto countUp = [=] {
        for (unsigned int i = 0; i < std::min(counterLength, kBlock) && ++counter[i] == 0; i++) {
        }
    };
    while (n && position < kBlock) {
        *data++ ^= keyStream[position++];
        n--;
    }
    unsigned char counters[kBlock * kBatch], streams[kBlock * kBatch];
    while (n) {
        // A last partial block counts as one: 40 bytes give 3 blocks, size 40 and position 8,
        // which leaves 8 bytes of the third block for the next call. Whole blocks give position
        // 16.
        const unsigned int numBlocks = std::min(n / kBlock + (n % kBlock != 0), kBatch);
        for (unsigned int i = 0; i < numBlocks; i++) {
            countUp();
            memcpy(counters + kBlock * i, counter, kBlock);
        }
        encryptBlocks(counters, streams, numBlocks);
        const unsigned int size = std::min(n, kBlock * numBlocks);
        xorBytes(data, streams, data, size);
        data += size;
        n -= size;
        memcpy(keyStream, streams + kBlock * (numBlocks - 1), kBlock);
        position = size - kBlock * (numBlocks - 1);
    }
    wipeMemory(streams, sizeof streams);
}
