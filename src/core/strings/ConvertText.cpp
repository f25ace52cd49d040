#include "core/strings/ConvertText.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/EncodingConvert.h"

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    LogNull discard;
    return converter.EncConvert(fromCodePage, toCodePage, static_cast<const unsigned char*>(text), n, out,
                                log ? *log : discard);
}

bool isAsciiBased(int codePage) {
    DataBuffer utf8;
    return convertText(codePage, 65001, "<a", 2, utf8) && utf8.equals2("<a", 2);
}
