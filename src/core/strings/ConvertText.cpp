#include "core/strings/ConvertText.h"

#include <cstdint>

#include "core/buffers/DataBuffer.h"

// Until the conversion engine is there: the Unicode forms, and Latin-1 for every other code page.
namespace {

uint32_t readUnit(const unsigned char* p, int codePage) {
    switch (codePage) {
        case 1200:
            return p[0] | p[1] << 8;
        case 1201:
            return p[1] | p[0] << 8;
        case 12000:
            return p[0] | p[1] << 8 | p[2] << 16 | static_cast<uint32_t>(p[3]) << 24;
        case 12001:
            return p[3] | p[2] << 8 | p[1] << 16 | static_cast<uint32_t>(p[0]) << 24;
        default:
            return p[0];
    }
}

unsigned int unitSize(int codePage) {
    if (codePage == 1200 || codePage == 1201) return 2;
    return codePage == 12000 || codePage == 12001 ? 4 : 1;
}

uint32_t readCharacter(const unsigned char* p, const unsigned char* end, int codePage, unsigned int& used) {
    uint32_t c = readUnit(p, codePage);
    unsigned int unit = used = unitSize(codePage);
    if (unit == 2 && c >= 0xD800 && c < 0xDC00 && end - p >= 4) {
        uint32_t low = readUnit(p + 2, codePage);
        if (low >= 0xDC00 && low < 0xE000) {
            used = 4;
            return 0x10000 + ((c - 0xD800) << 10) + (low - 0xDC00);
        }
    }
    if (codePage != 65001 || c < 0xC0) return c;
    unsigned int more = c >= 0xF0 ? 3 : c >= 0xE0 ? 2 : 1;
    c &= 0x3F >> more;
    for (; more && p + used < end; more--) c = c << 6 | (p[used++] & 0x3F);
    return c;
}

bool writeUnit(uint32_t c, int codePage, DataBuffer& out) {
    unsigned int unit = unitSize(codePage);
    for (unsigned int i = 0; i < unit; i++) {
        unsigned int shift = codePage % 100 == 1 && unit > 1 ? unit - 1 - i : i;
        out.appendChar(static_cast<unsigned char>(c >> 8 * shift));
    }
    return true;
}

bool writeCharacter(uint32_t c, int codePage, bool fourBytes, DataBuffer& out) {
    bool utf8 = codePage == 65001;
    if (c > 0xFFFF && (unitSize(codePage) == 2 || (utf8 && !fourBytes))) {
        writeCharacter(0xD800 + ((c - 0x10000) >> 10), codePage, fourBytes, out);
        return writeCharacter(0xDC00 + ((c - 0x10000) & 0x3FF), codePage, fourBytes, out);
    }
    if (!utf8) return (unitSize(codePage) > 1 || c < 0x100) && writeUnit(c, codePage, out);
    if (c < 0x80) return out.appendChar(static_cast<unsigned char>(c));
    unsigned int more = c > 0xFFFF ? 3 : c > 0x7FF ? 2 : 1;
    out.appendChar(static_cast<unsigned char>(0xF0 << (3 - more) | c >> 6 * more));
    while (more--) out.appendChar(0x80 | (c >> 6 * more & 0x3F));
    return true;
}

bool convert(int from, int to, const void* text, unsigned int n, DataBuffer& out, bool fourBytes) {
    const auto* p = static_cast<const unsigned char*>(text);
    const auto* end = p + n;
    bool ok = true;
    for (unsigned int used = 0; p && end - p >= static_cast<int>(unitSize(from)); p += used) {
        uint32_t c = readCharacter(p, end, from, used);
        ok = writeCharacter(c, to, fourBytes, out) && ok;
    }
    return ok;
}

}  // namespace

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase*) {
    return convert(fromCodePage, toCodePage, text, n, out, true);
}

bool convertToModifiedUtf8(int fromCodePage, const void* text, unsigned int n, DataBuffer& out) {
    return convert(fromCodePage, 65001, text, n, out, false);
}
