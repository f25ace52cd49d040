#include "pdf/signing/PdfSigningOptions.h"

#include <cstring>

#include "core/base/_clsOwner.h"
#include "core/log/FailWith.h"
#include "core/strings/XString.h"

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

// What is misspelt would do nothing, and the call be called a success.
bool PdfSigningOptions::areNamesKnown(LogBase& log) const {
    static constexpr const char* kGroups[][2] = {
        {"",
         " page reason location contactInfo hashAlgorithm signingAlgorithm legalAttestation stringCharset sigTextLabel "
         "unsignedSignatureField info SubFilter subfilter subFilter docMDP appearance timestampToken policyId "
         "contentHint ltvOcsp invisibleSignature lockAfterSigning lockSigAfterSigning embedCertChain includeRootCert "
         "annotReadOnly annotLockedContents noUpdateMetaData noPropBuild contentType signingTime messageDigest "
         "cmsAlgorithmProtection signingCertificate signingCertificateV2 sMIMECapabilities microsoftRecipientInfo "
         "encrypKeyPref "},
        {"docMDP", " add accessPermissions "},
        {"appearance",
         " x y width height text image imagePlacement imageOpacity fontScale margin_x margin_y "
         "fillUnsignedSignatureField "},
        {"timestampToken", " enabled tsaUrl policyOid hashAlg requestTsaCert addNonce tsaUsername tsaPassword "},
    };
    for (const auto& [group, names] : kGroups) {
        _clsOwner inner;
        if (*group) inner.m_object = m_json.objectOf(group, m_quiet);
        if (*group && !inner.m_object) continue;
        ClsJsonObject& members = *group ? static_cast<ClsJsonObject&>(*inner.m_object) : m_json;
        for (int i = 0; i < members.get_Size(); ++i) {
            XString name;
            StringBuffer word(" ");
            if (members.NameAt(i, name) && word.append2(name.getUtf8(), " ") && strstr(names, word.getString()))
                continue;
            word.setString(group);
            if (*group) word.appendChar('.');
            word.append(name.getUtf8Sb());
            return failWithName(log, word.getString(), "setting for a signature");
        }
    }
    return true;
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
    return areNamesKnown(log) &&
           jsonSettings::areReadable(
               m_json,
               {"timestampToken.enabled", "ltvOcsp", "docMDP.add", "invisibleSignature", "lockAfterSigning",
                "lockSigAfterSigning", "appearance.fillUnsignedSignatureField", "embedCertChain", "includeRootCert",
                "annotReadOnly", "annotLockedContents", "noUpdateMetaData", "noPropBuild"},
               log);
}
