/*
 * Checks the caller's JSON settings and sorts mistakes into two kinds. areReadable refuses
 * unreadable settings for groups, permissions, certification, locking and time stamps, and its
 * false result tells the caller so. It leaves the rest to warnOfOthers, which logs one warning at
 * most and stops nothing.
 */
#include "pdf/signing/PdfSigningOptions.h"

#include <cstring>

#include "pki/cms/_clsCades.h"

// A number may have "pt" behind it, but no other unit.
static bool isNumberOrOneOf(const StringBuffer& text, const char* words) {
    // A text that starts like a number is judged by what follows: "12.5 pt" passes and "12mm"
    // doesn't. Other texts are looked up between blanks, so that "aut" doesn't match " auto ". The
    // lists therefore need lower case and a blank at both ends.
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

bool PdfSigningOptions::areReadable(LogBase& log) const {
    constexpr char kPermissions[] = "docMDP.accessPermissions";
    const StringBuffer group = jsonSettings::findUnknown(m_json, {{"docMDP", nullptr}, {"timestampToken", nullptr}}),
                       permissions = text(kPermissions);
    if (group.getSize())
        return jsonSettings::refuse(group.getString(), text(group.getString()), "no object with settings", log);
    // The comparison catches fractions: 2.5 isn't equal to its whole part 2. An absent setting
    // counts as 0 on both sides and passes. The range from 1 to 3 is checked only when the
    // certification is added.
    if ((permissions.getSize() && !isNumberOrOneOf(permissions, "")) ||
        permissions.doubleValue() != integer(kPermissions))
        return jsonSettings::refuse(kPermissions, permissions, "no whole number", log);
    if (!jsonSettings::areReadable(
            m_json, {"timestampToken.enabled", "docMDP.add", "lockAfterSigning", "lockSigAfterSigning"}, log))
        return false;
    warnOfOthers(log);
    return true;
}

void PdfSigningOptions::warnOfOthers(LogBase& log) const {
    static constexpr const char* kNumbers[][2] = {
        {"page", ""},
        {"appearance.x", " left middle right after "},
        {"appearance.y", " top middle bottom under below after "},
        {"appearance.width", " auto "},
        {"appearance.height", " auto "},
    };
    // A new setting has to be listed here, or using it brings a warning. The names within "info"
    // are free, as they become entries of the document's /Info.
    StringBuffer name = jsonSettings::findUnknown(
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
          "fillUnsignedSignatureField "}});
    for (const auto& [path, words] : kNumbers) {
        const StringBuffer value = text(path);
        // Each find replaces the one before, so the warning names only the last.
        if (value.getSize() && !isNumberOrOneOf(value, words)) name.setString(path);
    }
    for (const char* path :
         {"ltvOcsp", "invisibleSignature", "appearance.fillUnsignedSignatureField", "embedCertChain", "includeRootCert",
          "annotReadOnly", "annotLockedContents", "noUpdateMetaData", "noPropBuild"}) {
        if (!jsonSettings::areReadable(m_json, {path}, m_quiet)) name.setString(path);
    }
    if (!name.getSize()) return;
    name.prepend("This setting isn't known, or has a value of another kind: ");
    log.LogDataSb("warning", name);
}
