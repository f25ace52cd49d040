#include "core/strings/FileText.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"

bool textForFile(const XString& text, const char* charsetName, bool withPreamble, DataBuffer& out, LogBase* log) {
    _zvCharset charset;
    if (!charset.setByName(charsetName)) {
        if (log) log->LogError("Unknown charset.");
        if (log) log->LogData("charset", charsetName);
        return false;
    }
    out.m_secure = out.m_secure || text.getSecureX();
    if (withPreamble ? text.getConvertedWithPreamble(charsetName, out) : text.getConverted(charsetName, out))
        return true;
    if (!log) return false;
    log->LogError(out.isIncomplete() ? "Out of memory" : "The charset lacks some of the text's characters.");
    log->LogData("charset", charsetName);
    return false;
}
