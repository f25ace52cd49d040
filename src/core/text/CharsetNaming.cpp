#include "core/text/CharsetNaming.h"

#include <algorithm>
#include <cstring>

#include "core/codings/BinaryEncoding.h"
#include "core/strings/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/tables/CharsetNames.h"
#include "zelvane/ZvSettings.h"

// ---- Names to code pages ----

static void removeFirst(char* text, const char* part) {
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
    removeFirst(name, "no-bom-");
    removeFirst(name, "bom-");
    char* end = std::remove_if(name, name + strlen(name), [](char c) { return c == '"' || c == '\''; });
    *end = 0;
}

static bool beginsWith(const char* text, const char* start) { return !strncmp(text, start, strlen(start)); }

static int find(const char* name) {
    const CharsetAlias* end = charsetAliases + numCharsetAliases;
    const CharsetAlias* alias = std::lower_bound(
        charsetAliases, end, name, [](const CharsetAlias& a, const char* text) { return strcmp(a.name, text) < 0; });
    if (alias != end && !strcmp(alias->name, name)) return alias->codePage;
    if (strlen(name) < 3 || !strcmp(name, "ansi")) return ZvSettings::getAnsiCodePage();
    if (beginsWith(name, "hexlower") || beginsWith(name, "hex-lower")) return 25;
    if (beginsWith(name, "hex")) return 3;
    if (beginsWith(name, "quoted")) return 2;
    return 0;
}

int CharsetNaming::GetCodePage(StringBuffer& name) {
    char* text = name.pCharAt(0);
    normalise(text);
    name.rollback(zvStrLen(text));
    return find(text);
}

int CharsetNaming::GetCodePage_p(const char* name) {
    char text[100];
    const unsigned int n = zvStrLen(name);
    if (n >= sizeof text) {
        StringBuffer copy(name);
        return GetCodePage(copy);
    }
    memcpy(text, name ? name : "", n + 1);
    normalise(text);
    return find(text);
}

// ---- Code pages to names ----

bool CharsetNaming::GetCharsetName(int codePage, StringBuffer& out) {
    out.weakClear();
    const CharsetName* end = charsetNames + numCharsetNames;
    const CharsetName* found = std::lower_bound(
        charsetNames, end, codePage, [](const CharsetName& name, int number) { return name.codePage < number; });
    if (found != end && found->codePage == codePage) return out.append(found->name);
    return codePage >= 1 && codePage <= 99 && out.append(binaryEncodingName(codePage));
}

bool CharsetNaming::GetAnsiCharset(StringBuffer& out) { return GetCharsetName(ZvSettings::getAnsiCodePage(), out); }
