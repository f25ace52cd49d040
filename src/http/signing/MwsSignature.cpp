#include "http/signing/MwsSignature.h"

#include "core/containers/_zvParamSet.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/signing/SigningText.h"

bool MwsSignature::compute(const char* verb, const char* domain, const char* path, const XString& secretKey,
                           const _zvParamSet& params, LogBase& log) {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    _zvDateParser::SysTimeToRfc3339(now, false, false, timestamp, true);
    log.LogDataSb("timestamp", timestamp);
    _zvParamSet sorted;
    if (!sorted.copyFrom(params) || !sorted.addParam("Timestamp", timestamp.getString(), true)) return false;
    sorted.sortParams(true);

    StringBuffer text;
    for (const char* line : {verb, domain, path}) text.append2(line, "\n");
    log.LogDataUrl("stringToSign", text.getString());  // without the parameters, which may be secrets
    for (int i = 0; i < sorted.getNumParams(); ++i) {
        StringBuffer name, value;
        sorted.getParamByIndex(i, name, value);
        name.mwsNormalizeQueryParams();
        value.mwsNormalizeQueryParams();
        text.append2(i > 0 ? "&" : "", name.getString());
        text.append2("=", value.getString());
    }
    signature.clear();
    appendHmacBase64(text.getString(), text.getSize(), secretKey.getUtf8Sb(), _zvHash::idSha256, signature);
    log.LogDataSize("signature", signature.getSize());
    return !text.isIncomplete();
}
