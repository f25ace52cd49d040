#include "core/strings/ConvertText.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/EncodingConvert.h"

static bool convert(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log,
                    int errorAction) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.setErrorAction(errorAction);
    LogNull discard;
    return converter.EncConvert(fromCodePage, toCodePage, static_cast<const unsigned char*>(text), n, out,
                                log ? *log : discard);
}

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kSkip);
}

bool convertHtmlText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                     LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kReference);
}

bool isAsciiBased(int codePage) {
    DataBuffer utf8;
    return convertText(codePage, 65001, "<a", 2, utf8) && utf8.equals2("<a", 2);
}
