/*
 * Translates TLS protocol settings between numeric codes and readable names, with one table for
 * each direction. Names are first reduced to a compact lower-case form, so different spellings
 * meet in one entry.
 */
#include "core/strings/TlsProtocolNames.h"

#include "core/strings/StringBuffer.h"

static constexpr struct {
    int code;
    const char* name;
} kNames[] = {
    {30, "SSL 3.0"},
    {31, "TLS 1.0"},
    {32, "TLS 1.1"},
    {33, "TLS 1.2"},
    {34, "TLS 1.3"},
    {100, "TLS 1.0 or lower"},
    {111, "TLS 1.1 or lower"},
    {112, "TLS 1.2 or lower"},
    {330, "SSL 3.0 or higher"},
    {331, "TLS 1.0 or higher"},
    {332, "TLS 1.1 or higher"},
    {333, "TLS 1.2 or higher"},
    {334, "TLS 1.3 or higher"},
};

void protocolIntToStr(int code, StringBuffer& out) {
    // Stays for 0 and for any code that isn't in the table.
    const char* found = "DEFAULT";
    for (const auto& entry : kNames) {
        if (entry.code == code) found = entry.name;
    }
    out.setString(found);
}

// Nothing lies below the lowest version, so there "or lower" falls together with the version itself.
static constexpr struct {
    const char* version;
    int alone, orLower, orHigher;
} kVersions[] = {
    {"ssl30", 30, 30, 330},  {"tls10", 31, 100, 331}, {"tls11", 32, 111, 332},
    {"tls12", 33, 112, 333}, {"tls13", 34, 34, 334},
};

int protocolStrToInt(const char* name, bool* isKnown) {
    if (isKnown) *isKnown = true;
    StringBuffer text(name);
    text.trim2();
    text.toLowerCase();
    text.removeCharOccurances(' ');
    text.removeCharOccurances('.');
    // "TLSv1.2" is "tlsv12" by now; removing the "v" makes it "tls12".
    if (text.beginsWith("tlsv")) text.removeChunk(3, 1);
    bool orHigher = text.endsWith("orhigher");
    bool orLower = !orHigher && text.endsWith("orlower");
    // "TLS 1.2 or higher" has become "tls12orhigher". Without the ending, "tls12" is found and the
    // answer is 333.
    if (orHigher) text.replaceAllOccurances("orhigher", "");
    if (orLower) text.replaceAllOccurances("orlower", "");
    for (const auto& entry : kVersions) {
        if (text.equals(entry.version)) return orHigher ? entry.orHigher : orLower ? entry.orLower : entry.alone;
    }
    // 0 is answered for unknown names too, so only this flag tells them from an empty name or
    // "default".
    if (isKnown) *isKnown = text.getSize() == 0 || text.equals("default");
    return 0;
}
