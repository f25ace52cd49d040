#include "http/rest/ResponseText.h"

#include "core/base/ClsBase.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/response/HttpResult.h"

bool takeResponseText(DataBuffer& body, const HttpResult& result, XString& text, LogBase& log) {
    constexpr int kUtf8 = 65001, kUsAscii = 20127;
    text.clear();
    if (body.empty()) return true;
    StringBuffer charset;
    result.responseHeader.getCharset(charset);
    const int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : 0;
    if (codePage != 0 && codePage != kUtf8 && codePage != kUsAscii) {
        const bool ok = ClsBase::dbToXStringLossy_cp(codePage, body, text, log);
        body.clear();
        return ok;
    }
    if (!_zvUtf::isWellFormedUtf8(body.getData2(), body.getSize()))
        return HttpConnectionRc::cvRespBodyToUf8_careful(body, result, text, log);
    body.replaceChar(0, ' ');
    return text.takeFromUtf8Db(body);
}
