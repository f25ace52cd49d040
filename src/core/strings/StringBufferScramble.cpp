#include <cmath>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/CStrings.h"
#include "core/strings/StringBuffer.h"

namespace {

constexpr unsigned int kDigestSize = 16;

// The MD5 digest of a number's 8 bytes, which fill one block together with their padding.
void digestNumber(uint64_t number, unsigned char digest[kDigestSize]) {
    static const unsigned char kRotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    const uint32_t block[16] = {static_cast<uint32_t>(number),
                                static_cast<uint32_t>(number >> 32),
                                0x80,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                64,
                                0};
    const uint32_t start[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    uint32_t a = start[0], b = start[1], c = start[2], d = start[3];
    for (unsigned int i = 0; i < 64; ++i) {
        uint32_t mixed = 0;
        unsigned int word = 0;
        switch (i / 16) {
            case 0:
                mixed = (b & c) | (~b & d), word = i;
                break;
            case 1:
                mixed = (d & b) | (~d & c), word = 5 * i + 1;
                break;
            case 2:
                mixed = b ^ c ^ d, word = 3 * i + 5;
                break;
            default:
                mixed = c ^ (b | ~d), word = 7 * i;
                break;
        }
        auto constant = static_cast<uint32_t>(std::fabs(std::sin(i + 1.0)) * 4294967296.0);
        uint32_t sum = a + mixed + constant + block[word % 16];
        unsigned int by = kRotations[i / 16][i % 4];
        a = d;
        d = c;
        c = b;
        b += sum << by | sum >> (32 - by);
    }
    const uint32_t result[4] = {start[0] + a, start[1] + b, start[2] + c, start[3] + d};
    for (unsigned int i = 0; i < 4; ++i) zvWriteLittleEndian32(true, result[i], digest + 4 * i);
}

// A permutation that depends only on the text's length and on which bytes it has, not on their order: so the scrambled
// text gives the same one. Null when memory is short; the caller deletes it.
uint32_t* permutationFor(const StringBuffer& text) {
    unsigned int n = text.getSize();
    uint32_t* places = zvNewUint32(n);
    if (!places) return nullptr;
    uint64_t sum = 0;
    for (unsigned int i = 0; i < n; ++i) {
        sum += static_cast<unsigned char>(text.getString()[i]);
        places[i] = i;
    }
    unsigned char digest[kDigestSize];
    digestNumber(sum * n, digest);
    uint64_t other = 0;
    for (unsigned int i = 0; i < n; ++i) {
        other = (other + places[i] + digest[i % kDigestSize]) % n;
        std::swap(places[i], places[other]);
    }
    return places;
}

// Replaces the text by what it stands for.
void decodeObfuscated(StringBuffer& text) {
    text.unscramble();
    DataBuffer plain;
    plain.m_secure = text.getSecureBuf();
    ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), plain);
    text.takeFromDb(plain);
}

}  // namespace

void StringBuffer::scramble() {
    if (m_length < 2) return;
    uint32_t* places = permutationFor(*this);
    for (unsigned int i = 0; places && i < m_length; ++i) std::swap(m_text[i], m_text[places[i]]);
    delete[] places;
}

void StringBuffer::unscramble() {
    if (m_length < 2) return;
    uint32_t* places = permutationFor(*this);
    for (unsigned int i = places ? m_length : 0; i-- > 0;) std::swap(m_text[i], m_text[places[i]]);
    delete[] places;
}

void StringBuffer::obfus() {
    StringBuffer encoded;
    encoded.m_secure = m_secure;
    if (!ContentCoding::encodeBase64_noCrLf(m_text, m_length, encoded)) return;
    takeSb(encoded);
    scramble();
}

void StringBuffer::unobfus() { decodeObfuscated(*this); }

bool StringBuffer::appendObfus(const char* s) {
    StringBuffer plain(s);
    decodeObfuscated(plain);
    return append(plain);
}

bool StringBuffer::containsObfuscated(const char* s) const {
    if (!s) return false;
    StringBuffer plain(s);
    decodeObfuscated(plain);
    return containsSubstring(plain.m_text);
}
