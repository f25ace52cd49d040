/*
 * Looks up a charset by name, lets the text append itself to out in that charset, with or without
 * a preamble, and logs the reason when either step fails.
 */
#include "core/strings/FileText.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"

bool textForFile(const XString& text, const char* charsetName, bool withPreamble, DataBuffer& out, LogBase* log) {
    _zvCharset charset;
    if (!charset.setByName(charsetName)) {
        if (log) log->LogError("Unknown charset.");
        if (log) log->LogData("charset", charsetName);
        return false;
    }
    // The flag is only ever switched on here, as out may already hold secret bytes of its own.
    out.m_secure = out.m_secure || text.getSecureX();
    // As it is read, so that a file keeps its bytes.
    const char* const written = charset.getCodePage() == kEucKr ? "ks_c_5601-1987" : charsetName;
    if (withPreamble ? text.getConvertedWithPreamble(written, out) : text.getConverted(written, out)) return true;
    if (!log) return false;
    // The buffer's own mark tells a lack of memory from a lack of characters.
    log->LogError(out.isIncomplete() ? "Out of memory" : "The charset lacks some of the text's characters.");
    log->LogData("charset", charsetName);
    return false;
}
