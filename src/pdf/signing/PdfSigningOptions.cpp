#include "pdf/signing/PdfSigningOptions.h"

#include <cstring>

// A number may have something behind it, such as "50pt".
static bool isNumberOrOneOf(const StringBuffer& text, const char* words) {
    if (strspn(text.getString(), "+-.0123456789")) return true;
    StringBuffer word(" ");
    word.append2(text.getString(), " ");
    word.toLowerCase();
    return strstr(words, word.getString());
}

bool PdfSigningOptions::areReadable(LogBase& log) const {
    static constexpr const char* kNumbers[][2] = {
        {"page", ""},
        {"docMDP.accessPermissions", ""},
        {"appearance.x", " left middle right after "},
        {"appearance.y", " top middle bottom under below after "},
        {"appearance.width", " auto "},
        {"appearance.height", " auto "},
    };
    for (const auto& [path, words] : kNumbers) {
        const StringBuffer value = text(path);
        if (!value.getSize() || isNumberOrOneOf(value, words)) continue;
        log.LogError("This setting is neither a number nor one of the words that it takes.");
        log.LogData("setting", path);
        log.LogDataSb("value", value);
        return false;
    }
    return jsonSettings::areReadable(
        m_json,
        {"timestampToken.enabled", "ltvOcsp", "docMDP.add", "invisibleSignature", "lockAfterSigning",
         "lockSigAfterSigning", "appearance.fillUnsignedSignatureField", "embedCertChain", "includeRootCert",
         "annotReadOnly", "annotLockedContents", "noUpdateMetaData", "noPropBuild"},
        log);
}
