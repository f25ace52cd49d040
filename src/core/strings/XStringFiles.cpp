/*
 * Moves text between an XString and a file, converting between the string's text and the file's
 * charset. Reading loads the bytes, checks them if the charset name asks for it, settles on a code
 * page and only then decodes. Writing encodes the whole text into a buffer first, so a failed
 * encoding returns false before the file is touched.
 */
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/FileText.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

namespace {

constexpr char kVerify[] = "-verify";

bool areValid(const DataBuffer& bytes, const char* charsetName, LogBase& log) {
    _zvCharset charset;
    charset.setByName(charsetName);
    if (charset.getCodePage() == kUtf8) {
        if (_zvUtf::isValidUtf8(bytes.getData2(), bytes.getSize(), bytes.getSize())) return true;
        return failWith(log, "Is not valid utf-8.");
    }
    // A name that yields no code page passes unchecked, as there is nothing to decode by.
    if (charset.getCodePage() <= 0) return true;
    EncodingConvert converter;
    DataBuffer trial;
    trial.m_secure = bytes.m_secure;
    LogNull discard;
    // The decoded text is thrown away; only success without errors counts. The converter's own
    // messages go to the null log, and the error below stands in for them.
    if (converter.EncConvert(charset.getCodePage(), kUtf32, bytes.getData2(), bytes.getSize(), trial, discard) &&
        !converter.m_hadErrors)
        return true;
    log.LogError("Bytes are not valid for the charset.");
    log.LogData("charset", charsetName);
    return false;
}

bool losesBytes(const DataBuffer& bytes, int codePage) {
    EncodingConvert converter;
    converter.setErrorAction(EncodingConvert::kKeepByte);
    DataBuffer utf8;
    utf8.m_secure = bytes.m_secure;
    LogNull quiet;
    // A conversion that fails outright counts as a loss too, so codePageOf doesn't keep the named
    // charset on the strength of it.
    return !converter.EncConvert(codePage, kUtf8, bytes.getData2(), bytes.getSize(), utf8, quiet) ||
           converter.m_hadLoss;
}

// The charset is the one that is named, so that a file that is saved under the same name keeps its bytes. What is
// UTF-16, UTF-32 or, by its mark, UTF-8 goes before a name under which some of the bytes would be lost.
int codePageOf(const DataBuffer& bytes, const char* charsetName) {
    _zvCharset charset;
    charset.setByName(charsetName);
    const int named = charset.getCodePage() ? charset.getCodePage() : Psdk::getAnsiCodePage();
    if (named == kUtf8) return named;  // under which all others are looked for anyway
    const int shown = bytes.detectObviousCodePage(*charsetName ? named : 0);
    const bool isWide = codeUnitSize(named) > 1;
    if (shown == kUtf8 && !isWide && !losesBytes(bytes, named)) return named;
    // A name with wide units gives way only to a mark at the start of the bytes. Without one, the
    // detected code page is ignored and the named one stands.
    const bool isSure = !isWide || _zvUtf::markAt(bytes.getData2(), bytes.getSize());
    return shown > 0 && isSure ? shown : named;
}

}  // namespace

bool XString::readFile(const char* pathUtf8, const char* charsetName, LogBase* log) {
    LogNull discard;
    LogBase& messages = log ? *log : discard;
    // Clearing comes before loading, so after a false answer the old text can't be counted on.
    weakClear();
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    if (!bytes.loadFileUtf8(pathUtf8, log)) return false;

    StringBuffer name(charsetName);
    if (name.endsWith(kVerify)) {
        // sizeof includes the closing zero, so 7 characters go: "utf-8-verify" becomes "utf-8".
        name.shorten(sizeof kVerify - 1);
        if (!areValid(bytes, name.getString(), messages)) return false;
    }
    return setFromDb_cp(codePageOf(bytes, name.getString()), bytes, log);
}

bool XString::loadFileUtf8(const char* pathUtf8, const char* charsetName, LogBase* log) {
    return readFile(pathUtf8, charsetName, log);
}

bool XString::writeToFile(const XString& path, const XString& charsetName, LogBase* log) const {
    _zvCharset charset;
    // Only a name that is recognized but has code page 0 turns into "ansi"; an unrecognized one
    // goes on to textForFile as it is.
    const bool isDefault = charset.setByName(charsetName.getUtf8()) && !charset.getCodePage();
    DataBuffer bytes;
    return textForFile(*this, isDefault ? "ansi" : charsetName.getUtf8(), false, bytes, log) &&
           bytes.saveToFileUtf8(path.getUtf8(), log);
}

bool XString::fileBytes(const char* charsetName, bool withPreamble, DataBuffer& out) const {
    return textForFile(*this, charsetName, withPreamble, out, nullptr);
}

bool XString::saveToFile(const char* pathUtf8, const char* charsetName) const {
    return saveToFile2(pathUtf8, charsetName, true);
}

bool XString::saveToFile2(const char* pathUtf8, const char* charsetName, bool withPreamble) const {
    DataBuffer bytes;
    return fileBytes(charsetName, withPreamble, bytes) && FileSys::writeFileUtf8(pathUtf8, bytes, nullptr);
}

bool XString::saveIfModified(const char* pathUtf8, const char* charsetName, bool withPreamble) const {
    DataBuffer bytes, held;
    if (!fileBytes(charsetName, withPreamble, bytes)) return false;
    // The encoded bytes are compared, preamble included, so the same text in another charset can
    // still cause a write. A file that exists but can't be loaded is simply written.
    if (FileSys::fileExistsUtf8(pathUtf8, nullptr, nullptr) && held.loadFileUtf8(pathUtf8, nullptr) &&
        held.equals(bytes))
        return true;
    return FileSys::writeFileUtf8(pathUtf8, bytes, nullptr);
}
