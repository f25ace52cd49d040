#include "pdf/signing/PdfSigningOptions.h"

#include <cstring>

#include "core/log/FailWith.h"
#include "pki/cms/_clsCades.h"

// A number may have "pt" behind it, but no other unit.
static bool isNumberOrOneOf(const StringBuffer& text, const char* words) {
    if (const size_t digits = strspn(text.getString(), "+-.0123456789")) {
        StringBuffer unit(text.getString() + digits);
        unit.trim2();
        return !unit.getSize() || unit.equalsIgnoreCase("pt");
    }
    StringBuffer word(" ");
    word.append2(text.getString(), " ");
    word.toLowerCase();
    return strstr(words, word.getString());
}

bool PdfSigningOptions::areNamesKnown(LogBase& log) const {
    return jsonSettings::areNamesKnown(
        m_json,
        {{"",
          " page reason location contactInfo hashAlgorithm signingAlgorithm legalAttestation stringCharset "
          "sigTextLabel "
          "unsignedSignatureField info SubFilter subfilter subFilter docMDP appearance invisibleSignature "
          "lockAfterSigning lockSigAfterSigning embedCertChain includeRootCert annotReadOnly annotLockedContents "
          "noUpdateMetaData noPropBuild ",
          _clsCades::kAttributeNames},
         {"info", nullptr},
         {"docMDP", " add accessPermissions "},
         {"appearance",
          " x y width height text image imagePlacement imageOpacity fontScale margin_x margin_y "
          "fillUnsignedSignatureField "}},
        log);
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
        return jsonSettings::refuse(path, value, "neither a number nor one of the words that it takes", log);
    }
    for (const char* path : {"page", "docMDP.accessPermissions"}) {
        const StringBuffer value = text(path);
        if (value.doubleValue() != integer(path)) return jsonSettings::refuse(path, value, "no whole number", log);
    }
    constexpr char kLines[] = "appearance.text";
    for (const char* path : {"reason", "location", "contactInfo", kLines}) {
        StringBuffer value;
        const bool isText = m_json.sbOfPathUtf8(path, value, m_quiet) &&
                            (m_json.sizeOfArray(path, m_quiet) < 0 || !strcmp(path, kLines));
        if (!isText && m_json.hasMember(path, m_quiet)) return jsonSettings::refuse(path, value, "no text", log);
    }
    return areNamesKnown(log) &&
           jsonSettings::areReadable(
               m_json,
               {"timestampToken.enabled", "ltvOcsp", "docMDP.add", "invisibleSignature", "lockAfterSigning",
                "lockSigAfterSigning", "appearance.fillUnsignedSignatureField", "embedCertChain", "includeRootCert",
                "annotReadOnly", "annotLockedContents", "noUpdateMetaData", "noPropBuild"},
               log);
}
