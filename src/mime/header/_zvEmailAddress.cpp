#include "mime/header/_zvEmailAddress.h"

#include <cstring>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "core/text/_zvPunyCode.h"
#include "core/text/CharsetNaming.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

_zvEmailAddress* _zvEmailAddress::createNewObject() { return new (std::nothrow) _zvEmailAddress; }

void _zvEmailAddress::clearEmailAddress() {
    m_friendlyName.clear();
    m_address.clear();
}

void _zvEmailAddress::copyEmailAddress(const _zvEmailAddress& other) {
    m_friendlyName.set(other.m_friendlyName);
    m_address.set(other.m_address);
}

static bool replaceIn(CompactText& text, const char* pattern, const char* replacement) {
    StringBuffer changed(text.getString());
    return changed.replaceAllOccurances(pattern, replacement) > 0 && text.set(changed);
}

bool _zvEmailAddress::replaceString(const char* pattern, const char* replacement) {
    const bool inAddress = replaceIn(m_address, pattern, replacement);
    return replaceIn(m_friendlyName, pattern, replacement) || inAddress;
}

void _zvEmailAddress::decodeFriendlyName(LogBase& log) {
    if (hasQBIndicators(textOf(m_friendlyName))) {
        StringBuffer decoded(m_friendlyName.getString());
        ContentCoding::QB_DecodeToUtf8(decoded, log);
        m_friendlyName.set(decoded);
    }
}

void _zvEmailAddress::toExtPtrArraySb(const ExtPtrArray& list, ExtPtrArraySb& out) {
    for (int i = 0; i < list.getSize(); i++) {
        const auto* entry = static_cast<const _zvEmailAddress*>(list.elementAt(i));
        if (entry) out.appendString(entry->m_address.getString());
    }
}

bool _zvEmailToDomain(const char* text, StringBuffer& out, LogBase& log) {
    out.clear();
    if (!contains(textOf(text), '@')) return append(out, trimmed(textOf(text)));
    _zvEmailAddress mailbox;
    if (!mailbox.loadSingleEmailAddr(text, 0, log)) return false;
    const Text address = textOf(mailbox.m_address);
    const size_t at = findUnquoted(address, '@');
    if (at != npos) return append(out, address.substr(at + 1));
    log.LogError("Email address not formatted properly");
    log.LogData("emailAddress", text);
    return false;
}

// ---- Writing ----

static constexpr char kSeparators[] = "()<>@,;:\\\"[]";

bool _zvEmailAddress::hasSpecials(const char* name) { return strpbrk(name, kSeparators) || strpbrk(name, " ."); }

static void appendEncodedName(Text name, int codePage, bool useQ, StringBuffer& out) {
    DataBuffer bytes;
    StringBuffer charset;
    if (codePage == 0 || isWideCodePage(codePage) || !CharsetNaming::GetCharsetName(codePage, charset) ||
        !convertToLabelled(codePage, name, bytes)) {
        codePage = kUtf8;
        charset.setString("utf-8");
        bytes.copyData(name.data(), sizeOf(name));
    }
    ContentCoding coding;
    coding.m_encodeSpecials = true;
    coding.m_firstColumn = static_cast<unsigned int>(strlen("Reply-To: "));
    coding.encodeWords(bytes.getData2(), bytes.getSize(), !useQ, codePage, charset.getString(), out);
}

static size_t lastLineLength(const StringBuffer& text) { return text.getSize() - (textOf(text).rfind('\n') + 1); }

static void appendQuotedName(Text name, StringBuffer& out) {
    out.appendChar('"');
    for (char c : name) {
        if (c == '"' || c == '\\') out.appendChar('\\');
        if (!isLineEnd(c)) out.appendChar(c);
    }
    out.appendChar('"');
}

void _zvEmailAddress::appendAsciiForm(const char* text, unsigned int n, StringBuffer& out) {
    const Text address(text, n);
    const size_t at = address.rfind('@'), domain = at == npos ? n : at + 1;
    append(out, address.substr(0, domain));
    _zvPunyCode::appendDomain(text + domain, sizeOf(address.substr(domain)), out);
}

// 8-bit names stay bare unless that changes what the list means. So does an encoded word, but not the start of one.
static bool needsQuotes(const StringBuffer& name) {
    if (name.containsSubstring("CN=") || name.containsSubstring("PN=")) return true;  // would be an address by itself
    if (name.containsAnyOf(kSeparators) || (name.containsSubstring("=?") && !name.endsWith("?="))) return true;
    return name.is7bit(0) && name.containsAnyOf(" .");
}

bool _zvEmailAddress::emitSelfAsMimeField(int codePage, bool quoteSpecials, bool encodeNames, bool useQ,
                                          StringBuffer& out) const {
    const StringBuffer name(m_friendlyName.getString());
    const Text address = textOf(m_address);
    constexpr size_t kLongestEncodedLine = 76;
    const bool encodes = encodeNames && (!name.is7bit(0) || name.containsAnyOf("\t\r\n"));
    if (encodes) {
        appendEncodedName(textOf(name), codePage, useQ, out);
    } else if (quoteSpecials && !address.empty() && needsQuotes(name)) {
        appendQuotedName(textOf(name), out);
    } else {
        appendOneLine(out, textOf(name));
    }
    const bool hasBoth = name.getSize() && !address.empty();
    const bool breaks = encodes && lastLineLength(out) + address.size() + strlen(" <>,") > kLongestEncodedLine;
    if (hasBoth) out.append(breaks ? "\r\n <" : " <");
    appendOneLine(out, address);
    if (hasBoth) out.appendChar('>');
    return !out.isIncomplete();
}

void _zvEmailAddress::emitAsMimeField(const ExtPtrArray& list, int codePage, bool quoteSpecials, bool encodeNames,
                                      bool useQ, StringBuffer& out, LogBase& log) {
    constexpr size_t kLongestLine = 68;
    LogContextExitor context(log, "emitAsMimeField", log.m_verboseLogging);
    StringBuffer item;
    size_t lineLength = 0;
    for (int i = 0; i < list.getSize(); i++) {
        const auto* entry = static_cast<const _zvEmailAddress*>(list.elementAt(i));
        item.weakClear();
        if (entry) entry->emitSelfAsMimeField(codePage, quoteSpecials, encodeNames, useQ, item);
        if (item.getSize() == 0) continue;
        const bool breaks = lineLength + item.getSize() > kLongestLine;
        if (lineLength) out.append(breaks ? ",\r\n " : ", ");
        out.append(item);
        const size_t added = lastLineLength(item);
        lineLength = (breaks || added < item.getSize() ? 0 : lineLength) + added + 2;
    }
}
