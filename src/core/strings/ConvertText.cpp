#include "core/strings/ConvertText.h"

#include "core/log/LogNull.h"
#include "text/EncodingConvert.h"

static bool convert(EncodingConvert& converter, int from, int to, const void* text, unsigned int n, DataBuffer& out,
                    LogBase* log) {
    converter.m_copyPdf = false;
    const unsigned char* bytes = static_cast<const unsigned char*>(text);
    if (log) return converter.EncConvert(from, to, bytes, n, out, *log);
    LogNull silent;
    return converter.EncConvert(from, to, bytes, n, out, silent);
}

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    EncodingConvert converter;
    return convert(converter, fromCodePage, toCodePage, text, n, out, log);
}

bool convertToModifiedUtf8(int fromCodePage, const void* text, unsigned int n, DataBuffer& out) {
    EncodingConvert converter;
    converter.m_allow4ByteUtf8 = false;
    return convert(converter, fromCodePage, 65001, text, n, out, nullptr);
}
