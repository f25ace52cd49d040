/*
 * Turns charset names into code page numbers and numbers back into names. A name is normalised in
 * place first, then sought in the alias table, then tried against a few fixed words and finally by
 * looser spellings; except in numberOf, readable then turns a number whose text can't be converted
 * into 0. The way back is a search by number, which falls back on the names of the binary
 * encodings. Both tables have to be sorted, the aliases by strcmp and the names by code page,
 * because binary searches run over them.
 */
#include "core/text/CharsetNaming.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>

#include "core/codings/BinaryEncoding.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/text/tables/CharsetNames.h"
#include "zelvane/ZvSettings.h"

static constexpr int kLastEncodingId = 99;  // below code pages stand the binary encodings

// ---- Names to code pages ----

static void removeFirst(char* text, const char* part) {
    // Only the first occurrence goes. The ranges overlap, hence memmove, and the extra byte
    // carries the terminating zero along.
    char* found = strstr(text, part);
    if (found) memmove(found, found + strlen(part), strlen(found + strlen(part)) + 1);
}

// Only ever shortens the text.
static void normalise(char* name) {
    auto isOuterSpace = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
    const char* first = name;
    while (isOuterSpace(*first)) ++first;
    size_t n = strlen(first);
    while (n && isOuterSpace(first[n - 1])) --n;
    memmove(name, first, n);
    name[n] = 0;

    zv_toLowerCase(name);
    std::replace(name, name + n, '_', '-');
    // The longer prefix has to go first: taking "bom-" out of "no-bom-utf-8" would leave
    // "no-utf-8". Both expect small letters and hyphens, which the two lines above provide.
    removeFirst(name, "no-bom-");
    removeFirst(name, "bom-");
    // The length is measured anew, since n no longer holds once a prefix has been cut out.
    char* end = std::remove_if(name, name + strlen(name), [](char c) { return c == '"' || c == '\''; });
    *end = 0;
}

static bool beginsWith(const char* text, const char* start) { return !strncmp(text, start, strlen(start)); }

static int findAlias(const char* name) {
    const CharsetAlias* end = charsetAliases + numCharsetAliases;
    // lower_bound answers the first alias that isn't less than the name, so a name that isn't
    // listed lands on a neighbour or on the end. Both cases are told apart below and give 0.
    const CharsetAlias* alias = std::lower_bound(
        charsetAliases, end, name, [](const CharsetAlias& a, const char* text) { return strcmp(a.name, text) < 0; });
    return alias != end && !strcmp(alias->name, name) ? alias->codePage : 0;
}

static const CharsetName* findName(int codePage) {
    const CharsetName* end = charsetNames + numCharsetNames;
    const CharsetName* found = std::lower_bound(
        charsetNames, end, codePage, [](const CharsetName& name, int number) { return name.codePage < number; });
    return found != end && found->codePage == codePage ? found : nullptr;
}

// By letters and digits alone.
static bool isSpelledAs(const char* name, const char* other) {
    const auto skipOthers = [](const char*& p) {
        while (*p && !isalnum(static_cast<unsigned char>(*p))) ++p;
    };
    for (;; ++name, ++other) {
        skipOthers(name);
        skipOthers(other);
        // Ends at the first difference, or when both texts end together. "iso8859-2" equals
        // "iso-8859-2", since the hyphens are skipped on either side.
        if (*name != *other || !*name) return *name == *other;
    }
}

// Nobody registered "iso8859-2", "utf32", "cp932", "ms-932", "x-windows-932", "1252" or "utf-8-sig", but programs write
// them.
static int findUnregistered(const char* name) {
    if (beginsWith(name, "x-")) name += 2;
    for (const char* unicode : {"utf8n", "utf8bom", "utf8sig", "utf8mb4"}) {
        if (isSpelledAs(name, unicode)) return kUtf8;
    }
    for (int i = 0; i < numCharsetAliases; ++i) {
        const CharsetAlias& alias = charsetAliases[i];
        // The test of the number keeps content encodings from being found by a loose spelling.
        if (alias.codePage > kLastEncodingId && isSpelledAs(name, alias.name)) return alias.codePage;
    }
    // The first family that fits decides, so "windows" has to stand before "win", and the empty
    // one, which fits any name, at the end. "ms-932" leaves "932" behind the hyphen, which counts
    // only if the table of names has that code page. At most five digits are taken, so atoi can't
    // overflow.
    for (const char* family : {"windows", "win", "cp", "ms", ""}) {
        if (!beginsWith(name, family)) continue;
        const char* const digits = name + strlen(family) + (name[strlen(family)] == '-');
        const size_t n = strspn(digits, "0123456789");
        const int codePage = n > 0 && n <= 5 && !digits[n] ? atoi(digits) : 0;
        return codePage > kLastEncodingId && findName(codePage) ? codePage : 0;
    }
    return 0;
}

static int find(const char* name) {
    // The aliases go first, since the next line takes any name of less than three characters, even
    // an empty one, for the ANSI code page.
    if (const int codePage = findAlias(name)) return codePage;
    if (strlen(name) < 3 || !strcmp(name, "ansi")) return ZvSettings::getAnsiCodePage();
    // These have to be asked before "hex", with which they begin, too.
    if (beginsWith(name, "hexlower") || beginsWith(name, "hex-lower")) return 25;
    if (beginsWith(name, "hex")) return 3;
    if (beginsWith(name, "quoted")) return 2;
    return findUnregistered(name);
}

// A text in a charset without a table would become an empty one.
static int readable(int number) {
    return number <= kLastEncodingId || EncodingConvert::isConvertible(number) ? number : 0;
}

int CharsetNaming::GetCodePage(StringBuffer& name) {
    char* text = name.pCharAt(0);
    normalise(text);
    // normalise has written into the buffer's own memory, so the buffer must be told the new
    // length.
    name.rollback(zvStrLen(text));
    return readable(find(text));
}

int CharsetNaming::GetCodePage_p(const char* name) { return readable(numberOf(name)); }

int CharsetNaming::codePageOfRegistered(const char* name) {
    char text[sizeof CharsetAlias::name];
    const size_t n = strlen(name);
    // A name that doesn't fit into an alias's field together with its zero can't be in the table.
    if (n >= sizeof text) return 0;
    memcpy(text, name, n + 1);
    zv_toLowerCase(text);
    return readable(findAlias(text));
}

// Works on a copy, so the caller's text stays as it is, unlike in GetCodePage. Names of 100 bytes
// or more are copied to a StringBuffer instead of the stack.
int CharsetNaming::numberOf(const char* name) {
    char text[100];
    const unsigned int n = zvStrLen(name);
    if (n >= sizeof text) {
        StringBuffer copy(name);
        normalise(copy.pCharAt(0));
        return find(copy.getString());
    }
    memcpy(text, name ? name : "", n + 1);
    normalise(text);
    return find(text);
}

// ---- Code pages to names ----

const char* CharsetNaming::nameOf(int codePage) {
    if (const CharsetName* found = findName(codePage)) return found->name;
    // Numbers outside 1 to 99 give an empty text rather than null, so that GetCharsetName may look
    // at the first character.
    return codePage >= 1 && codePage <= kLastEncodingId ? binaryEncodingName(codePage) : "";
}

bool CharsetNaming::GetCharsetName(int codePage, StringBuffer& out) {
    out.weakClear();
    return *nameOf(codePage) && out.append(nameOf(codePage));
}

bool CharsetNaming::GetAnsiCharset(StringBuffer& out) { return GetCharsetName(ZvSettings::getAnsiCodePage(), out); }
