#include "codec/zip/Unshrink.h"

#include <cstdint>

#include "codec/zip/BitInput.h"
#include "core/buffers/DataBuffer.h"

namespace {

constexpr unsigned int kFirstWidth = 9, kLastWidth = 13, kCodes = 1u << kLastWidth;
constexpr unsigned int kEscape = 256;  // the code behind it is a command
constexpr unsigned int kFirstFree = 257;
enum Command { kWiden = 1, kFreeLeaves = 2 };

// Each string is that of its prefix and one more byte. Strings that no other one continues are given up from time to
// time. Then a new one can have a prefix that is free, until that code is taken again and so changes both.
class Expander {
  public:
    Expander() {
        for (unsigned int code = kEscape; code < kCodes; ++code) m_prefix[code] = kFree;
    }
    bool expand(unsigned int code, DataBuffer& out);
    void freeLeaves();

  private:
    static constexpr uint16_t kFree = kEscape;

    void enter(unsigned char last);

    unsigned int m_previous = kEscape;     // none yet
    unsigned char m_firstByte = 0;         // of the previous string
    unsigned int m_nextFree = kFirstFree;  // none below is free
    uint16_t m_prefix[kCodes];
    unsigned char m_last[kCodes];
    unsigned char m_string[kCodes];  // filled from its end
};

bool Expander::expand(unsigned int code, DataBuffer& out) {
    if (m_previous == kEscape && code > 0xFF) return false;
    unsigned int begin = kCodes, part = code;
    while (part > 0xFF) {
        if (--begin == 0) return false;  // goes round in circles
        // A free code is the one that this string completes: the previous string with its own first byte added.
        const bool isFree = m_prefix[part] == kFree;
        m_string[begin] = isFree ? m_firstByte : m_last[part];
        part = isFree ? m_previous : m_prefix[part];
    }
    m_string[--begin] = m_firstByte = static_cast<unsigned char>(part);
    if (m_previous != kEscape) enter(m_firstByte);
    m_previous = code;
    return out.append(m_string + begin, kCodes - begin);
}

// Under the lowest free code behind the one taken last.
void Expander::enter(unsigned char last) {
    while (m_nextFree < kCodes && m_prefix[m_nextFree] != kFree) ++m_nextFree;
    if (m_nextFree == kCodes) return;
    m_prefix[m_nextFree] = static_cast<uint16_t>(m_previous);
    m_last[m_nextFree++] = last;
}

void Expander::freeLeaves() {
    bool isPrefix[kCodes] = {};
    for (unsigned int code = kFirstFree; code < kCodes; ++code) isPrefix[m_prefix[code]] = true;
    for (unsigned int code = kFirstFree; code < kCodes; ++code) {
        if (!isPrefix[code]) m_prefix[code] = kFree;
    }
    m_nextFree = kFirstFree;
}

}  // namespace

bool Unshrink::unshrink(const void* data, unsigned int n, DataBuffer& out, unsigned int enough) {
    const unsigned int beginning = out.getSize();
    BitInput in(static_cast<const unsigned char*>(data), n);
    Expander expander;
    for (unsigned int width = kFirstWidth;;) {
        const unsigned int code = in.take(width), command = code == kEscape ? in.take(width) : 0;
        if (in.hasEnded() || out.getSize() - beginning >= enough) return true;
        if (code != kEscape) {
            if (!expander.expand(code, out)) return false;
        } else if (command == kWiden) {
            if (++width > kLastWidth) return false;
        } else if (command == kFreeLeaves) {
            expander.freeLeaves();
        }
    }
}
