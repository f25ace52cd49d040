#include <locale.h>
#include <strings.h>

#include <cstdlib>

#include "core/base/Lasting.h"
#include "core/strings/chars/CStrings.h"

static const char* orEmpty(const char* s) { return s ? s : ""; }

// What the program that uses the library has set as its locale must not matter: in a Turkish one "I" isn't "i", and in
// a German one "1.5" is 1.
struct PlainLocale {
    const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
};
static locale_t plainLocale() { return lasting<PlainLocale>().locale; }

int zvStrICmp(const char* a, const char* b) { return strcasecmp_l(orEmpty(a), orEmpty(b), plainLocale()); }
int zvStrNICmp(const char* a, const char* b, size_t n) {
    return strncasecmp_l(orEmpty(a), orEmpty(b), n, plainLocale());
}
double zv_atof(const char* s) { return s ? strtod_l(s, nullptr, plainLocale()) : 0; }
