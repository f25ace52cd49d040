/*
 * Translates between the numeric codes of the protocol setting and their texts, with one constant
 * table for each direction. A code that the first table lacks becomes "DEFAULT"; a text that the
 * second lacks becomes kUnknownProtocol unless it spells the default.
 */
#include "net/tls/TlsProtocolNames.h"

#include "core/strings/names/Spelling.h"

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

int protocolStrToInt(const char* name) {
    Spelling text(name);
    const bool orHigher = text.take("orhigher"), orLower = text.take("orlower");
    text.take("exact");
    text.take("v");
    for (const auto& entry : kVersions) {
        // For the entry "tls12", "orhigher" gives 333, "orlower" gives 112 and neither gives 33.
        // If both were found, "orhigher" wins.
        if (text.is(entry.version)) return orHigher ? entry.orHigher : orLower ? entry.orLower : entry.alone;
    }
    return text.isEmpty() || text.is("default") || text.is("tls") || text.is("auto") ? 0 : kUnknownProtocol;
}
