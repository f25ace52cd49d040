// What the program that uses the library has set as its locale must not matter.
#include <algorithm>
#include <clocale>
#include <cstdlib>
#include <string>

#include "core/strings/chars/CStrings.h"

// Bytes from 80 up stay positive, so they sort behind ASCII.
static int lowerAscii(char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : static_cast<unsigned char>(c); }

int zvStrICmp(const char* a, const char* b) { return zvStrNICmp(a, b, SIZE_MAX); }

int zvStrNICmp(const char* a, const char* b, size_t n) {
    a = a ? a : "";
    b = b ? b : "";
    for (; n > 0; --n, ++a, ++b) {
        const int difference = lowerAscii(*a) - lowerAscii(*b);
        if (difference != 0 || !*a) return difference;
    }
    return 0;
}

double zv_atof(const char* s) {
    if (!s) return 0;
    const char point = *localeconv()->decimal_point;
    if (point == '.') return strtod(s, nullptr);
    const char ends[] = {point, 0};
    // strtod expects the locale's own point. Cutting at that character first keeps "1,5" from
    // being read as 1.5 where the comma is the point: it gives 1, as in the C locale, while "1.5"
    // is handed on as "1,5".
    std::string number(s, strcspn(s, ends));
    std::replace(number.begin(), number.end(), '.', point);
    return strtod(number.c_str(), nullptr);
}
