// Padding of block ciphers.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/random/ZelvaneRand.h"

enum PaddingScheme { kPkcs7 = 0, kFips81 = 1, kRandom = 2, kZeros = 3, kSpaces = 4 };

static unsigned int blockSizeFor(unsigned int requested) { return requested == 8 ? 8 : 16; }

static unsigned int paddingLength(int scheme, unsigned int dataSize, unsigned int blockSize) {
    const unsigned int missing = blockSize - dataSize % blockSize;
    if (scheme == kPkcs7 || scheme == kFips81) return missing;
    return scheme >= kRandom && scheme <= kSpaces ? missing % blockSize : 0;
}

static bool appendRandom(unsigned int n, DataBuffer& out) {
    const unsigned int wanted = out.getSize() + n;
    ZelvaneRand::randomBytes(n, out);
    while (out.getSize() < wanted) {
        if (!out.appendChar(static_cast<unsigned char>(ZelvaneRand::randomUnsignedLong()))) return false;
    }
    return true;
}

int DataBuffer::padForEncryption(int scheme, unsigned int blockSize) {
    if (!alive()) return 0;
    const unsigned int n = paddingLength(scheme, m_size, blockSizeFor(blockSize));
    const unsigned char length = static_cast<unsigned char>(n);
    if (n == 0 || n > UINT32_MAX - m_size || !ensureBuffer(m_size + n)) return 0;
    switch (scheme) {
        case kPkcs7:
            appendCharN(length, n);
            break;
        case kFips81:
            appendRandom(n - 1, *this);
            appendChar(length);
            break;
        case kRandom:
            appendRandom(n, *this);
            break;
        default:
            appendCharN(scheme == kSpaces ? ' ' : 0, n);
    }
    return static_cast<int>(n);
}

void DataBuffer::copyAndPadForEncryption(const DataBuffer& src, int scheme, unsigned int blockSize) {
    if (!alive() || scheme < kPkcs7 || scheme > kRandom) return;
    if (&src != this) {
        const uint64_t size = uint64_t{src.m_size} + paddingLength(scheme, src.m_size, blockSizeFor(blockSize));
        clearWithDeallocate();
        if (size > UINT32_MAX || !ensureBuffer(static_cast<unsigned int>(size))) return;
        append(src);
    }
    padForEncryption(scheme, blockSize);
}

// Whether one of the `count` bytes before the last one differs from it. It looks at `span` of them in any case, so that
// the time doesn't tell where: a peer that learned that could decrypt messages.
static bool differsFromLast(const unsigned char* last, unsigned int count, unsigned int span) {
    unsigned int differences = 0;
    for (unsigned int i = 1; i <= span; i++) {
        const unsigned int counts = 0 - ((i - count - 1) >> 31);  // all bits while i <= count
        differences |= counts & (*(last - i) ^ *last);
    }
    return differences != 0;
}

// Wrong padding is no failure, so that what others have padded in another way, or not at all, can be decrypted.
bool DataBuffer::unpadAfterDecryption(int scheme, unsigned int blockSize) {
    if (!alive()) return false;
    if (m_size == 0 || (scheme != kPkcs7 && scheme != kFips81)) return true;
    const unsigned int length = lastByte(), longest = blockSizeFor(blockSize), span = std::min(m_size, longest) - 1;
    const bool wrong = scheme == kPkcs7 && (differsFromLast(m_data + m_size - 1, length - 1, span) || length > m_size);
    if (length >= 1 && length <= longest && !wrong) shorten(length);
    return true;
}

// Not what TLS connections use: they check padding and MAC as one, in TlsRecordMac.cpp.
bool DataBuffer::verifyTlsPadding(LogBase& log) const {
    if (!alive()) return false;
    if (m_size == 0) return failWith(log, "size is 0");
    constexpr unsigned int kLongest = 256;  // with the length byte
    const unsigned int length = m_data[m_size - 1];
    const bool wrong = differsFromLast(m_data + m_size - 1, length, std::min(m_size, kLongest) - 1);
    if (length >= m_size) return failWith(log, "data buffer not large enough for indicated padding.");
    if (wrong) log.LogError("incorrect padding byte value.");
    return !wrong;
}
