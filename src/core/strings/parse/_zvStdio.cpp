#include "core/strings/parse/_zvStdio.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

namespace {

constexpr unsigned int kMaxWidth = 1000000;

bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

unsigned int readWidth(const char*& format) {
    unsigned int width = 0;
    for (; isDigit(*format); format++) {
        if (width < kMaxWidth) width = width * 10 + static_cast<unsigned int>(*format - '0');
    }
    return width;
}

}  // namespace

void _zvStdio::_zvSprintf(char* buf, unsigned int cap, const char* format, int count, const void* const* args) {
    if (!buf || !format || !args || cap == 0 || count <= 0) return;
    unsigned int written = 0;
    int used = 0;
    while (*format && written < cap) {
        char c = *format++;
        if (c != '%') {
            buf[written++] = c;
            continue;
        }
        if (!*format || used == count) break;
        const char* conversion = format;
        written += sprintfArg(buf + written, cap - written, format, args[used++]);
        if (format == conversion) buf[written++] = *format++;
    }
    buf[written < cap ? written : cap - 1] = 0;
}

unsigned int _zvStdio::sprintfArg(char* out, unsigned int room, const char*& format, const void* arg) {
    const char* letter = format;
    const bool fill = *letter == '0';
    const unsigned int width = readWidth(letter);
    char number[16];
    const char* text = number;
    switch (arg ? *letter : 0) {
        case 's':
            text = static_cast<const char*>(arg);
            break;
        case 'd':
            zv_int_to_str(*static_cast<const int*>(arg), number);
            break;
        case 'u':
            zv_uint32_to_str(*static_cast<const unsigned int*>(arg), number);
            break;
        case 'x':
            zv_x(*static_cast<const unsigned int*>(arg), number);
            break;
        case 'X':
            zv_X(*static_cast<const unsigned int*>(arg), number);
            break;
        case 'b':
            zv_uint32_to_str(*static_cast<const unsigned char*>(arg), number);
            break;
        case 'w':
            zv_uint32_to_str(*static_cast<const unsigned short*>(arg), number);
            break;
        default:
            return 0;
    }
    format = letter + 1;

    const size_t length = strlen(text);
    const size_t zeros = fill && text == number && width > length ? width - length : 0;
    size_t n = zeros + length;
    if (n >= room) n = room - 1;
    if (width && n > width) n = width;
    for (size_t i = 0; i < n; i++) out[i] = i < zeros ? '0' : text[i - zeros];
    return static_cast<unsigned int>(n);
}

int _zvStdio::_zvSscanf(const char* input, const char* format, int count, void* const* outs) {
    if (!input || !format || !outs || count <= 0) return 0;
    int stored = 0;
    while (*format) {
        char c = *format++;
        if (isSpace(c)) {
            while (isSpace(*input)) input++;
        } else if (c == '%') {
            if (!*format || !outs[stored] || !consumeArg(input, format, outs[stored])) return stored;
            if (++stored == count) return stored;
        } else if (*input++ != c) {
            return stored;
        }
        if (!*input) return stored;
    }
    return stored;
}

bool _zvStdio::consumeArg(const char*& input, const char*& format, void* out) {
    const unsigned int width = readWidth(format);
    unsigned int used = 0;
    switch (*format++) {
        case 's': {
            auto& text = *static_cast<StringBuffer*>(out);
            text.clear();
            while (input[used] && (width ? used < width : !isSpace(input[used]))) used++;
            text.appendN(input, used);
            break;
        }
        case 'd': {
            int v = width ? zvIntValueN(input, width, used) : zvIntValue2(input, used);
            if (used) *static_cast<int*>(out) = v;
            break;
        }
        case 'u': {
            unsigned int v = width ? zvUIntValueN(input, width, used) : zvUIntValue2(input, used);
            if (used) *static_cast<unsigned int*>(out) = v;
            break;
        }
        case 'b': {
            unsigned int v = width ? zvUIntValueN(input, width, used) : zvUIntValue2(input, used);
            if (used) *static_cast<unsigned char*>(out) = static_cast<unsigned char>(v);
            break;
        }
        case 'x':
        case 'X': {
            int v = width ? zv_valHexN2(input, width, used) : zv_valHex2(input, used);
            if (used) *static_cast<int*>(out) = v;
            break;
        }
        case 'o': {
            if (width) return false;
            int v = zv_valOctal2(input, used);
            if (used) *static_cast<int*>(out) = v;
            break;
        }
        default:
            return false;
    }
    input += used;
    return used > 0;
}
