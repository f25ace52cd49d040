#include "core/strings/ConvertText.h"

#include <algorithm>
#include <iterator>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/EncodingConvert.h"

static bool convert(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log,
                    int errorAction, bool isStrict = false) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.setErrorAction(errorAction);
    LogNull discard;
    return converter.EncConvert(fromCodePage, toCodePage, static_cast<const unsigned char*>(text), n, out,
                                log ? *log : discard) &&
           !(isStrict && converter.m_hadErrors);
}

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kSkip);
}

bool convertAsMeant(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log) {
    constexpr int kUtf8 = 65001;
    static constexpr struct { int named, meant; } kPages[] = {{28591, 1252}, {28599, 1254}, {51949, 949}};
    const auto* const page = std::find_if(std::begin(kPages), std::end(kPages),
                                          [=](const auto& candidate) { return candidate.named == namedCodePage; });
    const auto isBetween = [](unsigned char c) { return c >= 0x80 && c <= 0x9F; };
    const auto* const bytes = static_cast<const unsigned char*>(text);
    const auto read = [&](int codePage) {
        return convert(codePage, kUtf8, text, n, utf8, &log, EncodingConvert::kSkip, true);
    };
    if (page != std::end(kPages) && (page->meant == 949 || std::any_of(bytes, bytes + n, isBetween))) {
        const unsigned int start = utf8.getSize();
        if (read(page->meant)) return true;
        utf8.shorten(utf8.getSize() - start);
    }
    return read(namedCodePage);
}

bool convertHtmlText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                     LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kReference);
}

bool isAsciiBased(int codePage) {
    DataBuffer utf8;
    return convertText(codePage, 65001, "<a", 2, utf8) && utf8.equals2("<a", 2);
}
