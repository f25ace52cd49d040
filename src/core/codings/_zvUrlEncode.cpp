#include "core/codings/_zvUrlEncode.h"

#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

namespace {

// The bytes that stay as they are: letters, digits and some more.
struct KeptBytes {
    bool keeps[256] = {};

    constexpr explicit KeptBytes(const char* others) {
        for (int c = 0; c < 26; c++) keeps['A' + c] = keeps['a' + c] = true;
        for (int c = 0; c < 10; c++) keeps['0' + c] = true;
        for (; *others; others++) keeps[static_cast<int>(*others)] = true;
    }
};

}  // namespace

static inline bool isEscape(const char* p, const char* end) {
    return *p == '%' && end - p > 2 && hexDigitValue(p[1]) >= 0 && hexDigitValue(p[2]) >= 0;
}

static void encode(const void* data, unsigned int n, const KeptBytes& kept, int options, StringBuffer& out) {
    if (!data) return;
    const char* p = static_cast<const char*>(data);
    char block[600];
    unsigned int used = 0;
    for (const char* const end = p + n; p < end; p++) {
        const auto byte = static_cast<unsigned char>(*p);
        if (kept.keeps[byte] || ((options & _zvUrlEncode::kKeepEscapes) && isEscape(p, end))) {
            block[used++] = *p;
        } else if (byte == ' ' && (options & _zvUrlEncode::kSpaceAsPlus)) {
            block[used++] = '+';
        } else {
            block[used++] = '%';
            writeHexByte(block + used, byte);
            used += 2;
        }
        if (used > sizeof block - 3) {
            out.appendN(block, used);
            used = 0;
        }
    }
    out.appendN(block, used);
}

bool _zvUrlEncode::urlEncodeAllBut(const char* kept, int options, StringBuffer& s) {
    StringBuffer encoded;
    encoded.setSecureBuf(s.getSecureBuf());
    encode(s.getString(), s.getSize(), KeptBytes(kept), options, encoded);
    if (encoded.isIncomplete()) return false;
    s.takeSb(encoded);
    return true;
}

void _zvUrlEncode::urlEncodeRfc3986(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept(",-._~");
    encode(data, n, kept, 0, out);
}

void _zvUrlEncode::urlEncodeOAuth1(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("-._~");
    encode(data, n, kept, 0, out);
}

void _zvUrlEncode::urlEncodeRfc2396(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("!'()*-._~");
    encode(data, n, kept, 0, out);
}

void _zvUrlEncode::urlEncodeRfc1738(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("!$'()*,-._");  // not the plus sign, which is read as a blank
    encode(data, n, kept, 0, out);
}

void _zvUrlEncode::urlEncode3(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("&=");
    encode(data, n, kept, kSpaceAsPlus, out);
}

void _zvUrlEncode::urlEncode(const DataBuffer& bytes, StringBuffer& out) {
    urlEncodeRfc3986(bytes.getData2(), bytes.getSize(), out);
}

void _zvUrlEncode::urlEncodeSb(StringBuffer& s) {
    StringBuffer encoded;
    encoded.setSecureBuf(s.getSecureBuf());
    urlEncodeRfc3986(s.getString(), s.getSize(), encoded);
    s.takeSb(encoded);
}

void _zvUrlEncode::urlEncodeWritten(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("!$%&'()*+,-./:;=?@[]_~");
    encode(data, n, kept, 0, out);
}

void _zvUrlEncode::urlEncodeWritten(const char* text, StringBuffer& out) {
    if (text) urlEncodeWritten(text, static_cast<unsigned int>(strlen(text)), out);
}

void _zvUrlEncode::urlEncodeName(const void* data, unsigned int n, StringBuffer& out) {
    static constexpr KeptBytes kept("!$%'()*+,-./:;?@[]_~");
    encode(data, n, kept, kSpaceAsPlus, out);
}

// The output may be the text itself. Answers its length.
static unsigned int decode(const char* text, size_t n, bool plusIsSpace, unsigned char* out) {
    const unsigned char* const start = out;
    for (const char *p = text, *const end = text + n; p < end; ++p) {
        if (isEscape(p, end)) {
            *out++ = static_cast<unsigned char>(hexDigitValue(p[1]) << 4 | hexDigitValue(p[2]));
            p += 2;
        } else {
            *out++ = plusIsSpace && *p == '+' ? ' ' : *p;
        }
    }
    return static_cast<unsigned int>(out - start);
}

void _zvUrlEncode::urlDecode(const char* text, DataBuffer& out) {
    if (!text || !*text) return;
    const size_t length = strlen(text);
    unsigned char* end = length < UINT32_MAX ? out.getAppendPtr(static_cast<unsigned int>(length)) : nullptr;
    if (end) out.addToSize(decode(text, length, true, end));
}

void _zvUrlEncode::urlDecodeSb(StringBuffer& s) {
    char* text = s.pCharAt(0);
    s.rollback(decode(text, strlen(text), true, reinterpret_cast<unsigned char*>(text)));
}

void _zvUrlEncode::percentDecode(const char* text, unsigned int n, StringBuffer& out) {
    const unsigned int before = out.getSize();
    if (!out.appendN(text, n)) return;
    char* const added = out.pCharAt(before);
    out.rollback(before + decode(added, n, false, reinterpret_cast<unsigned char*>(added)));
}
