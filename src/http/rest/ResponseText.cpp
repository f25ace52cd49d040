/*
 * Turns the bytes of a response body into text, by the charset of its header or by a look at the
 * bytes themselves.
 */
#include "http/rest/ResponseText.h"

#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/response/HttpResult.h"

bool takeResponseText(DataBuffer& body, const HttpResult& result, XString& text, LogBase& log) {
    text.clear();
    if (body.empty()) return true;
    if (!result.isUnpacked(log)) return false;
    StringBuffer charset;
    result.responseHeader.getCharset(charset);
    const int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : 0;
    // UTF-8 and US-ASCII don't count as named: the bytes are checked instead, so a body wrongly
    // labelled "utf-8" still gets the careful conversion.
    const bool isNamed = codePage != 0 && codePage != kUtf8 && codePage != kUsAscii;
    if (isNamed || !_zvUtf::isWellFormedUtf8(body.getData2(), body.getSize()))
        return HttpConnectionRc::cvRespBodyToUf8_careful(body, result, text, log);
    HttpConnectionRc::replaceZeros(body, log);
    return text.takeFromUtf8Db(body);
}
