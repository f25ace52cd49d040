#include "text/CodePageKernels.h"

#include "text/HashConvert.h"
#include "text/UtfKernels.h"

static unsigned char* singleByteToUtf16(const HashConvert& table, const unsigned char*& in, const unsigned char* limit,
                                        unsigned char* out) {
    while (in < limit) {
        const unsigned int unit = table.hcLookup(*in);
        if (!unit && *in) break;
        storeUnit(out, unit);
        ++in;
        out += 2;
        if (unit < 0x80 && table.get_IsLowerAscii()) widenAscii(in, limit, out);
    }
    return out;
}

unsigned char* codePageToUtf16(const HashConvert& table, const unsigned char*& in, const unsigned char* limit,
                               const unsigned char* end, unsigned char* out) {
    if (!table.isDoubleByte()) return singleByteToUtf16(table, in, limit, out);
    while (in < limit) {
        const unsigned int lead = *in;
        unsigned int unit = 0;
        int length = 1;
        if (lead >= 0x80 && end - in >= 2) unit = table.hcLookup(lead << 8 | in[1]);
        if (unit) {
            length = 2;
        } else {
            unit = table.hcLookup(lead);
            if (!unit && lead) break;
        }
        storeUnit(out, unit);
        in += length;
        out += 2;
        if (lead < 0x80 && table.get_IsLowerAscii()) widenAscii(in, limit, out);
    }
    return out;
}

unsigned char* utf16ToCodePage(const HashConvert& table, const unsigned char*& in, const unsigned char* limit,
                               unsigned char* out) {
    while (limit - in >= 2) {
        const unsigned int unit = loadUnit(in);
        const unsigned int code = table.hcLookup(unit);
        if (code > 0xFF) {
            *out++ = static_cast<unsigned char>(code >> 8);
        } else if (!code && unit) {
            break;
        }
        *out++ = static_cast<unsigned char>(code);
        in += 2;
        if (unit < 0x80 && table.get_IsLowerAscii()) narrowAscii(in, limit, out);
    }
    return out;
}
