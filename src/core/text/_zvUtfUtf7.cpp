// UTF-7, and the form of it that IMAP gives to mailbox names.
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/kernels/UtfKernels.h"

namespace {

// A run of base64 digits stands between `open` and "-"; `open` followed by "-" is the opening character itself.
struct Utf7Form {
    char open;
    const char* digits;
    bool isImap;
};

constexpr Utf7Form kPlain = {'+', "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/", false};
constexpr Utf7Form kImap = {'&', "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,", true};

bool isDirect(unsigned int unit, const Utf7Form& form) {
    if (form.isImap) return unit >= 0x20 && unit <= 0x7E && unit != '&';
    // Zero has to go first, since strchr would find the terminating zero; larger units go before
    // the cast, which would make 0x141 an 'A'.
    if (unit == 0 || unit > 0x7F) return false;
    const char c = static_cast<char>(unit);
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || strchr("'(),-./:? \t\r\n", c);
}

// Collects output, so that it reaches the buffer in blocks.
class BlockWriter {
  public:
    explicit BlockWriter(DataBuffer& out) : m_out(out) {}
    // The rest reaches the buffer only here, so the writer must be gone before the buffer is read.
    ~BlockWriter() { flush(); }
    void put(unsigned int byte) {
        if (m_length == sizeof m_block) flush();
        m_block[m_length++] = static_cast<unsigned char>(byte);
    }
    void putUnit(unsigned int unit) {
        put(unit & 0xFF);
        put(unit >> 8);
    }

  private:
    void flush() {
        m_out.append(m_block, m_length);
        m_length = 0;
    }

    DataBuffer& m_out;
    unsigned char m_block[256];
    unsigned int m_length = 0;
};

// Units that stand for themselves close an open run; others push 16 bits into it, and digits leave
// six bits at a time. U+00A3 gives digits 0 and 10, then the four bits left over, 0011, are filled
// up to 12: "+AKM-". An odd byte at the end is ignored.
void encode(const unsigned char* in, const unsigned char* end, const Utf7Form& form, DataBuffer& buffer) {
    BlockWriter out(buffer);
    bool inRun = false;
    uint32_t bits = 0;  // the lowest numBits of it wait to be written
    int numBits = 0;
    auto closeRun = [&] {
        if (numBits) out.put(form.digits[bits << (6 - numBits) & 0x3F]);
        out.put('-');
        inRun = false;
        numBits = 0;
    };
    for (; end - in >= 2; in += 2) {
        const unsigned int unit = loadUnit(in);
        const bool isOpen = unit == static_cast<unsigned char>(form.open);
        // In the plain form the opening character stays inside a run that is open, as digits;
        // outside one, and always in a mailbox name, it is written with "-" behind it.
        if (isDirect(unit, form) || (isOpen && (form.isImap || !inRun))) {
            if (inRun) closeRun();
            out.put(unit);
            if (isOpen) out.put('-');
            continue;
        }
        if (!inRun) out.put(static_cast<unsigned char>(form.open));
        inRun = true;
        bits = bits << 16 | unit;
        numBits += 16;
        for (; numBits >= 6; numBits -= 6) out.put(form.digits[bits >> (numBits - 6) & 0x3F]);
    }
    if (inRun) closeRun();
}

bool decode(const unsigned char* in, const unsigned char* end, const Utf7Form& form, DataBuffer& buffer) {
    signed char valueOf[256];
    memset(valueOf, -1, sizeof valueOf);
    for (int i = 0; i < 64; ++i) valueOf[static_cast<unsigned char>(form.digits[i])] = static_cast<signed char>(i);

    BlockWriter out(buffer);
    const unsigned char open = static_cast<unsigned char>(form.open);
    bool ok = true;
    while (in < end) {
        const unsigned char c = *in++;
        if (c != open) {
            if (c >= 0x80) ok = false;
            // A zero byte is dropped without an error; one from 0x80 up still gives a unit, 0xE9
            // becoming 0xFFE9, but the answer is false.
            if (c) out.putUnit(c < 0x80 ? c : 0xFF00 | c);
            continue;
        }
        if (in < end && *in == '-') {
            out.putUnit(open);
            ++in;
            continue;
        }
        bool hasUnit = false;
        uint32_t bits = 0;
        int numBits = 0;
        for (; in < end && valueOf[*in] >= 0; ++in) {
            bits = bits << 6 | static_cast<uint32_t>(valueOf[*in]);
            numBits += 6;
            // Three digits carry 18 bits, so a unit is ready and 2 bits wait for the next. "AKM"
            // is 0, 10, 12, which makes 0x28C; shifted right by 2 it is 0xA3.
            if (numBits < 16) continue;
            numBits -= 16;
            out.putUnit(bits >> numBits & 0xFFFF);
            hasUnit = true;
        }
        // Leftover bits are zero, but for a mailbox name that was cut off.
        const bool maybeCutOff = form.isImap && in == end;
        // A run without a whole unit is an error, as in "+A-" or an opening character at the very
        // end; the mask picks the bits that no unit took.
        if (!hasUnit || (!maybeCutOff && (bits & ((1u << numBits) - 1)))) ok = false;
        if (in < end && (*in == '-' || (form.isImap && *in == open))) ++in;
    }
    return ok;
}

}  // namespace

bool _zvUtf::Utf16XEToUtf7(const DataBuffer& in, DataBuffer& out) {
    const unsigned char* p = in.getData2();
    const unsigned char* end = p + in.getSize();
    // A byte-order mark isn't text and would otherwise become a run; the IMAP encoder skips none.
    if (end - p >= 2 && loadUnit(p) == 0xFEFF) p += 2;
    encode(p, end, kPlain, out);
    return true;
}

bool _zvUtf::Utf7ToUtf16_xe(const DataBuffer& in, DataBuffer& out) {
    return decode(in.getData2(), in.getData2() + in.getSize(), kPlain, out);
}

bool _zvUtf::ImapUtf16XEToUtf7(const DataBuffer& in, DataBuffer& out) {
    encode(in.getData2(), in.getData2() + in.getSize(), kImap, out);
    return true;
}

bool _zvUtf::ImapUtf7ToUtf16_xe(const DataBuffer& in, DataBuffer& out) {
    return decode(in.getData2(), in.getData2() + in.getSize(), kImap, out);
}
