/*
 * Converts between HZ and eight-bit GB text, where both directions walk the bytes once and keep a
 * flag for whether they are inside "~{" and "~}".
 */
#include "core/text/HzText.h"

#include "core/buffers/DataBuffer.h"

// Behind "~". A tilde at a line's end joins it to the next.
static bool readTilde(unsigned char next, bool& inGb, DataBuffer& out) {
    if (next == '~' && !inGb) out.appendChar('~');
    if (next == '{' || next == '}') inGb = next == '{';
    return next == '~' || next == '{' || next == '}' || next == '\n';
}

bool hzToGbk(const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data) return true;
    const unsigned char* const end = data + n;
    bool inGb = false, ok = true;
    while (data < end) {
        const unsigned char c = *data++;
        if (c == '\n') inGb = false;  // a line that isn't closed
        if (c == '~') {
            // readTilde stands before ok, so that it still switches the mode after an earlier
            // error.
            ok = data < end && readTilde(*data, inGb, out) && ok;
            if (data < end) ++data;
        } else if (c >= 0x80 && data < end) {
            out.appendChar2(c, *data++);
        } else if (!inGb || c <= ' ') {
            // Spaces and control characters stay single bytes even inside a GB run.
            out.appendChar(c);
        } else if (data<end&& * data> ' ') {
            // Setting the high bits gives the GBK code: 30 21 becomes B0 A1.
            out.appendChar2(c | 0x80, *data++ | 0x80);
        } else {
            ok = false;
        }
    }
    return ok;
}

void gb2312ToHz(const unsigned char* data, unsigned int n, DataBuffer& out) {
    const unsigned char* const end = data + n;
    bool inGb = false;
    while (data < end) {
        const bool isPair = *data >= 0x80 && end - data >= 2;
        // Markers are written only where the kind of character changes, so neighbouring pairs
        // share one run.
        if (isPair != inGb) out.append(isPair ? "~{" : "~}", 2);
        inGb = isPair;
        if (isPair) {
            out.appendChar2(data[0] & 0x7F, data[1] & 0x7F);
        } else {
            if (*data == '~') out.appendChar('~');
            out.appendChar(*data);
        }
        data += isPair ? 2 : 1;
    }
    if (inGb) out.append("~}", 2);
}
