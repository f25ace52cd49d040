#include <cstdio>

#include "asn1/Asn1.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/time/ZelvaneSysTime.h"

static const unsigned char* bytesOf(const char* text) { return reinterpret_cast<const unsigned char*>(text); }

Asn1* Asn1::newAsnString(unsigned int tag, const char* text) {
    return newPrimitive(kUniversal, tag, bytesOf(text), zvStrLen(text));
}

static bool convertFromUtf8(const char* utf8, int codePage, DataBuffer& out) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    LogNull log;
    // Characters that the target lacks are left out.
    converter.EncConvert(kUtf8, codePage, bytesOf(utf8), zvStrLen(utf8), out, log);
    return true;
}

static Asn1* newConverted(unsigned int tag, const char* utf8, int codePage) {
    DataBuffer text;
    convertFromUtf8(utf8, codePage, text);
    return Asn1::newUniversal(tag, true, text.getData2(), text.getSize());
}

Asn1* Asn1::newUniversalString(const char* utf8) {
    constexpr int kUtf32BigEndian = 12001;
    return newConverted(kUniversalString, utf8, kUtf32BigEndian);
}

Asn1* Asn1::newBmpString(const char* utf8) {
    constexpr int kUtf16BigEndian = 1201;
    return newConverted(kBmpString, utf8, kUtf16BigEndian);
}

Asn1* Asn1::newUtcTime() {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    char text[32];
    snprintf(text, sizeof text, "%02d%02d%02d%02d%02d%02dZ", now.m_year % 100, now.m_month, now.m_day, now.m_hour,
             now.m_minute, now.m_second);
    return newAsnString(kUtcTime, text);
}

Asn1* Asn1::newUtcTime2(const char* text) { return zvStrLen(text) > 4 ? newAsnString(kUtcTime, text) : newUtcTime(); }

bool Asn1::utf8_to_ia5(const char* utf8, StringBuffer& out) {
    out.setString(utf8);
    const unsigned int size = out.getSize();
    out.drop8bitChars();
    return out.getSize() == size;
}

bool Asn1::utf8_to_numeric(const char* utf8, StringBuffer& out) {
    out.setString(utf8);
    const unsigned int size = out.getSize();
    out.dropNonNumeric();
    return out.getSize() == size;
}

bool Asn1::utf8_to_t61(const char* utf8, DataBuffer& out) {
    out.clear();
    if (!utf8 || !*utf8) return true;
    EncodingConvert converter;
    converter.m_copyPdf = false;
    LogNull log;
    StringBuffer charset("x-cp20261");
    converter.ChConvert3(kUtf8, charset, bytesOf(utf8), zvStrLen(utf8), out, log);
    return !converter.m_hadErrors;
}
