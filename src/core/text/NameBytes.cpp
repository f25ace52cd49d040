/*
 * Converts file names between the bytes of a charset and UTF-8 texts, with private three-byte
 * escapes for bytes that can't be read. The two directions depend on each other: `reads` takes a
 * text only when appendBytes turns it back into the same bytes. appendNameText tries a whole name
 * first and goes character by character when that fails. The path functions do the same for each
 * part between slashes.
 */
#include "core/text/NameBytes.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/text/ExactConversion.h"

namespace {

constexpr unsigned int kEscapeSize = 3;

const unsigned char* bytesOf(const StringBuffer& text) {
    return reinterpret_cast<const unsigned char*>(text.getString());
}

// What is no charset, such as an unknown name, counts as UTF-8.
int codePageOf(const char* name) {
    constexpr int kFirstRealCodePage = 100;
    _zvCharset charset;
    // A known name can still have no code page, as "default" does, so the number is checked as
    // well as the answer.
    return charset.setByName(name) && charset.getCodePage() >= kFirstRealCodePage ? charset.getCodePage() : kUtf8;
}

bool isPlain(const StringBuffer& text, int codePage) {
    // In these two, 7-bit text has the same bytes on both sides and needs no conversion. Elsewhere
    // it may not, as in UTF-7.
    return (codePage == kUtf8 || codePage == kWindows1252) && text.is7bit(0);
}

// ---- U+EF80 to U+EFFF: EE BE 80 to EE BF BF ----

bool isEscape(const unsigned char* p) { return p[0] == 0xEE && (p[1] == 0xBE || p[1] == 0xBF); }

bool appendEscape(unsigned char byte, StringBuffer& text) {
    // Takes bytes from 80 up. The byte E9 becomes EE BF A9, which is U+EFE9, and 80 becomes EE BE
    // 80.
    const char escape[] = {'\xEE', byte < 0xC0 ? '\xBE' : '\xBF', static_cast<char>(0x80 | (byte & 0x3F))};
    return text.appendN(escape, kEscapeSize);
}

char escapedByte(const unsigned char* p) { return static_cast<char>((p[1] == 0xBE ? 0x80 : 0xC0) | (p[2] & 0x3F)); }

// ---- From texts ----

// Nothing is appended when the charset lacks a character.
bool appendBytes(const StringBuffer& text, int codePage, StringBuffer& bytes) {
    const unsigned char* const p = bytesOf(text);
    StringBuffer found, run;
    found.setSecureBuf(text.getSecureBuf());
    run.setSecureBuf(text.getSecureBuf());
    for (unsigned int i = 0, end; i < text.getSize(); i = end) {
        // Each round converts the text up to the next escape and then adds that escape's single
        // byte. Two escapes in a row leave an empty run, which isn't converted. Everything gathers
        // in `found`, so a failure leaves `bytes` as it was.
        for (end = i; end < text.getSize() && !isEscape(p + end); ++end) continue;
        run.clear();
        run.appendN(text.getString() + i, end - i);
        if (end > i && !(codePage == kUtf8 ? found.append(run) : appendExactlyIn(codePage, run, found))) return false;
        if (end == text.getSize()) break;
        if (!found.appendChar(escapedByte(p + end))) return false;
        end += kEscapeSize;
    }
    return bytes.append(found);
}

// ---- From bytes ----

// At the start of a text it would be dropped, and the rest be another file's name.
bool beginsWithMark(const StringBuffer& text) { return text.beginsWith("\xEF\xBB\xBF"); }

bool appendUtf8Text(const StringBuffer& bytes, StringBuffer& text) {
    const unsigned char* const p = bytesOf(bytes);
    for (unsigned int i = 0, length; i < bytes.getSize(); i += length) {
        length = _zvUtf::NumUtf8Bytes(p + i, bytes.getSize() - i);
        const bool isCharacter =
            _zvUtf::isWellFormedUtf8(p + i, length) && !isEscape(p + i) && !(i == 0 && beginsWithMark(bytes));
        // Only one byte is escaped at a time; the continuation bytes behind it are malformed alone
        // and follow in the next rounds. A name that really has EE BE 80 thus gets three escapes.
        // Copied as it is, it would go back as the single byte 80.
        if (!isCharacter) length = 1;
        const bool ok = isCharacter ? text.appendN(bytes.getString() + i, length) : appendEscape(p[i], text);
        if (!ok) return false;
    }
    return true;
}

// Whether the text, which is replaced, leads back to the bytes.
bool reads(const char* bytes, unsigned int n, int codePage, StringBuffer& text) {
    LogNull quiet;
    DataBuffer utf8;
    EncodingConvert converter;
    converter.m_copyPdf = false;
    // The answer of the conversion isn't asked for: the way back decides.
    converter.EncConvert(codePage, kUtf8, reinterpret_cast<const unsigned char*>(bytes), n, utf8, quiet);
    StringBuffer back;
    text.clear();
    return !utf8.empty() && text.append(utf8) && !beginsWithMark(text) && appendBytes(text, codePage, back) &&
           back.getSize() == n && memcmp(back.getString(), bytes, n) == 0;
}

bool appendByCharacter(const StringBuffer& bytes, int codePage, StringBuffer& text) {
    constexpr unsigned int kLongest = 4;
    StringBuffer character;
    for (unsigned int i = 0, length; i < bytes.getSize(); i += length) {
        const char* const p = bytes.getString() + i;
        const unsigned int longest = std::min(kLongest, bytes.getSize() - i);
        // The shortest length that leads back wins, so a lead byte of Shift-JIS is taken together
        // with its second byte.
        for (length = 1; length <= longest && !reads(p, length, codePage, character); ++length) continue;
        const bool isCharacter = length <= longest;
        bool ok;
        if (isCharacter) {
            ok = text.append(character);
        } else {
            length = 1;
            ok = *p & '\x80' ? appendEscape(static_cast<unsigned char>(*p), text) : text.appendChar(*p);
        }
        if (!ok) return false;
    }
    return true;
}

}  // namespace

bool appendNameText(const StringBuffer& bytes, const char* charset, StringBuffer& text) {
    const int codePage = codePageOf(charset);
    if (isPlain(bytes, codePage)) return text.append(bytes);
    // Hardly any text in Windows-1252 passes for UTF-8.
    StringBuffer found;
    // Such a name is UTF-8 only if Windows-1252 lacks one of its characters, as appendNameBytes
    // would have sent it in 1252 otherwise. D0 96 is read as a Cyrillic letter, but C3 A9, an e
    // with acute that 1252 has, as two characters. What the test leaves in `found` is cleared by
    // `reads`.
    if (codePage == kUtf8 || (codePage == kWindows1252 && _zvUtf::isWellFormedUtf8(bytesOf(bytes), bytes.getSize()) &&
                              !appendBytes(bytes, codePage, found)))
        return appendUtf8Text(bytes, text);
    return reads(bytes.getString(), bytes.getSize(), codePage, found) ? text.append(found)
                                                                      : appendByCharacter(bytes, codePage, text);
}

bool appendNameBytes(const StringBuffer& text, const char* charset, StringBuffer& bytes) {
    const int codePage = codePageOf(charset);
    if (isPlain(text, codePage)) return bytes.append(text);
    if (appendBytes(text, codePage, bytes)) return true;
    // The failed try has appended nothing, so the name isn't there twice. Escapes become their
    // bytes here, too.
    appendBytes(text, kUtf8, bytes);
    return false;
}

bool appendPathText(const StringBuffer& bytes, const char* charset, StringBuffer& text) {
    return appendPathByNames(bytes, text, [charset](const StringBuffer& name, StringBuffer& out) {
        return appendNameText(name, charset, out);
    });
}

bool appendPathBytes(const StringBuffer& text, const char* charset, StringBuffer& bytes) {
    // The fallback to UTF-8 is decided for each name, so one foreign name leaves the others in the
    // charset.
    return appendPathByNames(text, bytes, [charset](const StringBuffer& name, StringBuffer& out) {
        return appendNameBytes(name, charset, out);
    });
}
