#include <memory>
#include <utility>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvMd5.h"

namespace {

constexpr unsigned int kDigestSize = 16;

// A permutation that depends only on the text's length and on which bytes it has, not on their order: so the scrambled
// text gives the same one. Null when memory is short.
std::unique_ptr<uint32_t[]> permutationFor(const StringBuffer& text) {
    unsigned int n = text.getSize();
    std::unique_ptr<uint32_t[]> places(zvNewUint32(n));
    if (!places) return nullptr;
    uint64_t sum = 0;
    for (unsigned int i = 0; i < n; ++i) {
        sum += static_cast<unsigned char>(text.getString()[i]);
        places[i] = i;
    }
    unsigned char digest[kDigestSize];
    unsigned char key[8];
    storeLe64(key, sum * n);
    _zvMd5::digestBytes(key, sizeof key, digest);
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
    const std::unique_ptr<uint32_t[]> places = permutationFor(*this);
    if (!places) return;
    for (unsigned int i = 0; i < m_length; ++i) std::swap(m_text[i], m_text[places[i]]);
}

void StringBuffer::unscramble() {
    if (m_length < 2) return;
    const std::unique_ptr<uint32_t[]> places = permutationFor(*this);
    if (!places) return;
    for (unsigned int i = m_length; i-- > 0;) std::swap(m_text[i], m_text[places[i]]);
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
    plain.m_secure = m_secure;
    decodeObfuscated(plain);
    return append(plain);
}

bool StringBuffer::containsObfuscated(const char* s) const {
    if (!s) return false;
    StringBuffer plain(s);
    decodeObfuscated(plain);
    return containsSubstring(plain.m_text);
}
