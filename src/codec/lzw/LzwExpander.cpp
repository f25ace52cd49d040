#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>

#include "codec/KnownFormat.h"
#include "codec/lzw/LzwFormat.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"

using namespace LzwFormat;

namespace {

constexpr unsigned int kBlock = 16384;

class Expander {
  public:
    Expander(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log)
        : m_source(source), m_output(output), m_params(params), m_log(log) {}

    bool readHeader(bool withMagic);
    bool run();

  private:
    bool refill();
    bool nextByte(unsigned int& byte);
    bool nextCode(unsigned int& code);
    bool endGroup();
    void setWidth(unsigned int width);
    bool expand(unsigned int code);
    bool write(const unsigned char* bytes, unsigned int n);
    bool flush(const char* failure);

    _zvDataSource& m_source;
    _zvOutput& m_output;
    _zvIoParams& m_params;
    LogBase& m_log;

    unsigned int m_maxWidth = 0, m_firstFree = 0;
    unsigned int m_width = 0, m_largest = 0;  // of the codes at present
    unsigned int m_nextFree = 0;
    int m_previous = -1;            // the code before this one
    unsigned char m_firstByte = 0;  // of the string written last

    uint64_t m_bits = 0;
    unsigned int m_bitCount = 0;
    unsigned int m_inGroup = 0;  // codes of the group under way
    bool m_readFailed = false;
    unsigned int m_at = 0, m_held = 0, m_used = 0;

    // Each string is that of its prefix and one more byte. A prefix is always older than its string.
    uint16_t m_prefix[kMaxCodes];
    unsigned char m_last[kMaxCodes];
    unsigned char m_string[kMaxCodes + 1];  // filled from its end
    unsigned char m_input[kBlock];
    unsigned char m_block[kBlock];
};

bool Expander::refill() {
    m_at = m_held = 0;
    while (m_held == 0 && !m_source.endOfStream()) {
        bool eof = false;
        if (m_source.readSource(reinterpret_cast<char*>(m_input), kBlock, m_held, eof, m_params, 0, m_log)) continue;
        m_log.LogError("Failed to read more from LZW source.");
        m_log.LogDataBool("eof", eof);
        m_log.LogDataLong("readSuccess", 0);
        m_log.LogDataUint32("numBytesReceived", m_held);
        m_readFailed = true;
        m_held = 0;
        return false;
    }
    return m_held > 0;
}

bool Expander::nextByte(unsigned int& byte) {
    if (m_at >= m_held && !refill()) return false;
    byte = m_input[m_at++];
    return true;
}

// False at the end of the data, and after a failed read.
bool Expander::nextCode(unsigned int& code) {
    for (unsigned int byte; m_bitCount < m_width; m_bitCount += 8) {
        if (!nextByte(byte)) return false;
        m_bits |= static_cast<uint64_t>(byte) << m_bitCount;
    }
    code = m_bits & ((1u << m_width) - 1);
    m_bits >>= m_width;
    m_bitCount -= m_width;
    m_inGroup = (m_inGroup + 1) % kGroup;
    return true;
}

bool Expander::endGroup() {
    for (unsigned int unused; m_inGroup != 0;) {
        if (!nextCode(unused)) return false;
    }
    return true;
}

void Expander::setWidth(unsigned int width) {
    m_width = width;
    m_largest = width < m_maxWidth ? (1u << width) - 1 : 1u << m_maxWidth;
}

bool Expander::readHeader(bool withMagic) {
    const auto endsEarly = [this] {
        return failWith(m_log, "Failed to read header.", "The data end within the header.");
    };
    unsigned int magic[2], flags = 0;
    if (withMagic) {
        if (!nextByte(magic[0]) || !nextByte(magic[1])) return endsEarly();
        if (magic[0] != kMagic[0] || magic[1] != kMagic[1]) {
            m_log.LogError("Invalid header.");
            logKnownFormat(m_input, m_held, m_log);
            return false;
        }
    }
    if (!nextByte(flags)) return endsEarly();
    m_maxWidth = flags & kWidthBits;
    if (m_maxWidth > kLastWidth) return failWith(m_log, "maxbits too large.");
    if (m_maxWidth < kFirstWidth) return failWith(m_log, "Invalid header.");
    // Whoever writes 9 goes on to codes of ten bits.
    if (m_maxWidth == kFirstWidth) ++m_maxWidth;
    m_firstFree = flags & kBlockMode ? kFirstFree : kClear;
    m_nextFree = m_firstFree;
    setWidth(kFirstWidth);
    return true;
}

bool Expander::flush(const char* failure) {
    const unsigned int n = m_used;
    m_used = 0;
    return m_output.writeUBytes(m_block, n, m_params, m_log) || failWith(m_log, failure);
}

bool Expander::write(const unsigned char* bytes, unsigned int n) {
    while (n > 0) {
        const unsigned int part = std::min(n, kBlock - m_used);
        memcpy(m_block + m_used, bytes, part);
        m_used += part;
        bytes += part;
        n -= part;
        if (m_used == kBlock && !flush("Failed to write more to LZW output.")) return false;
    }
    return true;
}

// Writes the code's string and enters the one that it completes. A code that is just about to be entered is the string
// before it with its own first byte added.
bool Expander::expand(unsigned int code) {
    const bool known = code < m_nextFree;
    if (m_previous < 0 ? code > 0xFF : code > m_nextFree) return failWith(m_log, "Internal LZW failure.");
    unsigned char* const end = m_string + sizeof m_string;
    unsigned char* begin = end;
    if (!known) *--begin = m_firstByte;
    unsigned int part = known ? code : static_cast<unsigned int>(m_previous);
    for (; part > 0xFF; part = m_prefix[part]) *--begin = m_last[part];
    *--begin = m_firstByte = static_cast<unsigned char>(part);

    if (m_previous >= 0 && m_nextFree < 1u << m_maxWidth) {
        m_prefix[m_nextFree] = static_cast<uint16_t>(m_previous);
        m_last[m_nextFree++] = m_firstByte;
    }
    m_previous = static_cast<int>(code);
    return write(begin, static_cast<unsigned int>(end - begin));
}

bool Expander::run() {
    unsigned int code = 0;
    for (;;) {
        if (m_nextFree > m_largest) {
            if (!endGroup()) break;
            setWidth(m_width + 1);
        }
        if (!nextCode(code)) break;
        if (code == kClear && m_firstFree == kFirstFree && m_previous >= 0) {
            // The next code completes a string that nobody refers to: it gets the number of the clear code.
            m_nextFree = kClear;
            if (!endGroup()) break;
            setWidth(kFirstWidth);
        } else if (!expand(code)) {
            return false;
        }
    }
    if (!flush("Failed to write final amount to LZW output.") || m_readFailed) return false;
    // Without an end mark, only what is left of a code tells. Tapes leave zero bytes behind.
    return m_bits == 0 || failWith(m_log, "The LZW data end early.");
}

}  // namespace

bool ZelvaneLzw::decompressLzwSource64(_zvDataSource& source, _zvOutput& output, bool withMagic, _zvIoParams& params,
                                       LogBase& log) {
    std::unique_ptr<Expander> expander(new (std::nothrow) Expander(source, output, params, log));
    return expander && expander->readHeader(withMagic) && expander->run();
}
