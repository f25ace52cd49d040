/*
 * Converts UTF-8 text to a code page and back, and appends the converted bytes only when the round
 * trip restores the text byte for byte; the overload by name finds the code page, then hands over
 * to the one by number.
 */
#include "core/text/ExactConversion.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

bool appendExactlyIn(const char* charset, const StringBuffer& utf8, StringBuffer& out) {
    constexpr int kFirstRealCodePage = 100;  // those below stand for encodings such as base64
    _zvCharset named;
    return named.setByName(charset) && named.getCodePage() >= kFirstRealCodePage &&
           appendExactlyIn(named.getCodePage(), utf8, out);
}

bool appendExactlyIn(int codePage, const StringBuffer& utf8, StringBuffer& out) {
    LogNull quiet;
    EncodingConvert converter;
    converter.m_copyPdf = false;
    DataBuffer bytes, back;
    bytes.m_secure = back.m_secure = utf8.getSecureBuf();
    converter.EncConvert(kUtf8, codePage, reinterpret_cast<const unsigned char*>(utf8.getString()), utf8.getSize(),
                         bytes, quiet);
    converter.EncConvert(codePage, kUtf8, bytes.getData2(), bytes.getSize(), back, quiet);
    // A character lost or replaced on the way makes the two texts differ, so the results of the
    // conversions themselves aren't needed.
    return back.equals2(utf8.getString(), utf8.getSize()) && !bytes.containsChar(0) && out.append(bytes);
}
