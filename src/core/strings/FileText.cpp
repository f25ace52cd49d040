#include "core/strings/FileText.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"

bool textFromFile(const DataBuffer& bytes, int codePageShown, const char* charsetName, XString& out, LogBase* log) {
    return codePageShown ? out.setFromDb_cp(codePageShown, bytes, log) : out.setFromDb(charsetName, bytes, log);
}

// Some keep a PDF file in a string; it stays as it is.
static bool isSound(const StringBuffer& utf8) {
    return _zvUtf::isWellFormedUtf8(reinterpret_cast<const unsigned char*>(utf8.getString()), utf8.getSize()) ||
           utf8.beginsWith("%PDF-1");
}

bool textForFile(const XString& text, const char* charsetName, bool withPreamble, DataBuffer& out, LogBase* log) {
    _zvCharset charset;
    if (!charset.setByName(charsetName)) {
        if (log) log->LogError("Unknown charset.");
        if (log) log->LogData("charset", charsetName);
        return false;
    }
    out.m_secure = out.m_secure || text.getSecureX();
    if (text.getUtf8Ready() && !isSound(text.getUtf8Sb())) {
        XString letters;
        letters.setSecureX(text.getSecureX());
        const int units = static_cast<int>(text.getSizeUtf16() / 2);  // none when memory is short
        return units && letters.setFromUtf16N_xe(text.getUtf16_xe(), units) &&
               textForFile(letters, charsetName, withPreamble, out, log);
    }
    if (withPreamble ? text.getConvertedWithPreamble(charsetName, out) : text.getConverted(charsetName, out))
        return true;
    if (!log) return false;
    log->LogError(out.isIncomplete() ? "Out of memory" : "The charset lacks some of the text's characters.");
    log->LogData("charset", charsetName);
    return false;
}
