// Lines of text, files and the serialised form.
#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/strings/ConvertText.h"
#include "core/strings/FileText.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/AnsiText.h"
#include "core/text/CodePages.h"
#include "objects/ClsStringArray.h"

// ---- Text in ----

bool ClsStringArray::loadFromSbUtf8(const StringBuffer& text, LogBase& log) {
    // Held for the whole loop, so that the lines of one text stay together in the list.
    // appendUtf8N takes the same lock again, so it has to be re-entrant.
    CritSecExitor lock(this);
    StringBuffer lines(text);
    if (lines.isIncomplete()) return false;
    // Every carriage return goes, not just those before a line feed: "a\rb" becomes the one string
    // "ab".
    lines.removeCharOccurances('\r');
    // One final line feed ends the last line and doesn't begin another: "a\nb\n" gives two
    // strings. Only one is cut, so "a\n\n" gives "a" and an empty string.
    if (lines.lastChar() == '\n') lines.shorten(1);
    if (lines.getSize() == 0) return true;

    const char* line = lines.getString();
    const char* end = line + lines.getSize();
    // With line == end there is still one string to add, the empty one behind a last line feed.
    // For "a\n" as left by the cut above, the first pass adds "a", the second finds nothing in
    // zero bytes and adds "", and then line is past the end.
    while (line <= end) {
        const auto* lineEnd = static_cast<const char*>(memchr(line, '\n', static_cast<size_t>(end - line)));
        if (!lineEnd) lineEnd = end;
        // Lines added before a failure stay in the list.
        if (!appendUtf8N(line, static_cast<unsigned int>(lineEnd - line))) return failWith(log, "Failed to add string");
        line = lineEnd + 1;
    }
    return true;
}

// Characters that can't be converted are left out, and so are zero bytes.
bool ClsStringArray::loadBytes(const void* text, unsigned int n, int codePage, LogBase& log) {
    // The result of convertText isn't looked at, as characters left out are no failure; the checks
    // on the buffers decide. Zero bytes can go only after the conversion, since in UTF-16 they are
    // halves of ordinary characters.
    DataBuffer utf8;
    StringBuffer lines;
    convertText(codePage, kUtf8, text, n, utf8, &log);
    utf8.removeByteValue(0);
    return !utf8.isIncomplete() && lines.takeFromDb(utf8) && loadFromSbUtf8(lines, log);
}

bool ClsStringArray::loadFromSbAnsi(const StringBuffer& text, LogBase& log) {
    return loadBytes(text.getString(), text.getSize(), ansiCodePageOf(text.getString(), text.getSize()), log);
}

bool ClsStringArray::loadFromFileUtf8(const char* path, LogBase& log) {
    DataBuffer file;
    if (!file.loadFileUtf8(path, &log)) return false;
    // A mark decides the code page, and its own bytes are skipped, or they would become part of
    // the first string.
    if (const _zvUtf::Mark* const mark = _zvUtf::markAt(file.getData2(), file.getSize()))
        return loadBytes(file.getData2() + mark->size, file.getSize() - mark->size, mark->codePage, log);
    return loadBytes(file.getData2(), file.getSize(), ansiCodePageOfFile(file), log);
}

bool ClsStringArray::LoadFromText(const XString& text) {
    MethodCall call(*this, "LoadFromText");
    return loadFromSbUtf8(text.getUtf8Sb(), m_log);
}

bool ClsStringArray::LoadFromFile(const XString& path) {
    MethodCall call(*this, "LoadFromFile");
    return call.ends(loadFromFileUtf8(path.getUtf8(), m_log));
}

bool ClsStringArray::LoadFromFile2(const XString& path, const XString& charset) {
    MethodCall call(*this, "LoadFromFile2");
    XString text;
    // The whole file is read and converted before the list is touched, so a file that can't be
    // read adds nothing.
    return call.ends(text.readFile(path.getUtf8(), charset.getUtf8(), &m_log) &&
                     loadFromSbUtf8(text.getUtf8Sb(), m_log));
}

// ---- Text out ----

bool ClsStringArray::saveToText(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer text;
    const ExtPtrArraySb& all = m_list.all();
    for (int i = 0; i < all.getSize(); ++i) {
        // Not const, although the method is: the trimming below changes the list's own string.
        StringBuffer* s = all.sbAt(i);
        if (!s) continue;
        // The strings themselves lose their line ends; applications have come to rely on it.
        if (s->trimTrailingCRLFs()) m_list.forgetSeen();
        if (!text.append(*s) || !text.append(m_crlf ? "\r\n" : "\n")) return false;
    }
    // Takes off the last line end, but also empty strings at both ends and the white space before
    // the first text: "", "a", "" is saved as "a". Loading such a text needn't give the same list
    // again.
    text.trim2();
    return out.takeFromUtf8Sb(text);
}

bool ClsStringArray::SaveToText(XString& out) {
    MethodCall call(*this, "SaveToText");
    return saveToText(out);
}

bool ClsStringArray::_toString(XString& out) const { return saveToText(out); }

bool ClsStringArray::SaveToFile2(const XString& path, const XString& charsetName) {
    MethodCall call(*this, "SaveToFile2");
    XString text;
    DataBuffer bytes;
    _zvCharset charset;
    charset.setByName(charsetName.getUtf8());
    // Each step runs only when the one before succeeded, so the file isn't touched until all bytes
    // are ready.
    const bool ok =
        saveToText(text) &&
        textForFile(text, charsetName.getUtf8(), charset.m_bomMode == _zvCharset::kBomWanted, bytes, &m_log) &&
        bytes.saveToFileUtf8(path.getUtf8(), &m_log);
    return call.ends(ok);
}

// ---- Strings to files, as they are ----

bool ClsStringArray::saveStrings(const XString& path, LogBase& log) const {
    // Strings gather until there are at least this many bytes. A chunk can be larger, since
    // strings are never split.
    constexpr unsigned int kChunk = 65536;
    StringBuffer dir, lines;
    StandIn target(StandIn::kSameFile);
    ZelvaneHandle file;
    if (!DirAutoCreate::ensureFileUtf8(path.getUtf8(), dir, log)) return false;
    if (!target.beginOpen(path.getUtf8(), file, &log)) return false;

    bool ok = true;
    const ExtPtrArraySb& all = m_list.all();
    for (int i = 0; ok && i < all.getSize(); ++i) {
        if (const StringBuffer* s = all.sbAt(i)) ok = lines.append(*s) && lines.append(m_crlf ? "\r\n" : "\n");
        // The last string forces a write, however little there is. Three strings of 40000 bytes
        // with CRLF make two writes: 80004 bytes after the second, 40002 after the third.
        if (lines.getSize() < kChunk && i + 1 < all.getSize()) continue;
        ok = ok && file.writeFile64(lines.getString(), lines.getSize(), nullptr, &log);
        lines.weakClear();
    }
    ok = ok && file.flushHandle(&log);
    // The handle is closed even after a failure, and before finish, which runs only when every
    // write, the flush and the closing went well.
    ok = file.closeHandle() && ok && target.finish(&log);
    if (!ok) log.LogError("Failed to write string entry.");
    return ok;
}

bool ClsStringArray::SaveToFile(const XString& path) {
    MethodCall call(*this, "SaveToFile");
    return call.ends(saveStrings(path, m_log));
}

bool ClsStringArray::SaveNthToFile(int index, const XString& path) {
    MethodCall call(*this, "SaveNthToFile");
    const StringBuffer* s = m_list.at(index);
    // notFoundAt has to answer false, as s is used behind it. The bytes are written without a line
    // end.
    return (s || notFoundAt(m_log, "string", index)) && s->saveToFileUtf8(path.getUtf8(), &m_log);
}

// ---- The serialised form ----

bool ClsStringArray::Serialize(XString& out) {
    MethodCall call(*this, "Serialize");
    StringBuffer text;
    const ContentCoding coding;
    const ExtPtrArraySb& all = m_list.all();
    for (int i = 0; i < all.getSize(); ++i) {
        const StringBuffer* s = all.sbAt(i);
        // The comma comes before the test for empty strings, so that these keep their place: "a",
        // "", "b" gives "YQ==,,Yg==".
        if (i && !text.appendChar(',')) return false;
        if (!s || s->getSize() == 0) continue;
        if (!coding.encodeBase64(s->getString(), s->getSize(), text)) return false;
        // A line end behind the base64 would otherwise stand before the next comma.
        text.trimTrailingCRLFs();
    }
    return out.takeFromUtf8Sb(text);
}

bool ClsStringArray::AppendSerialized(const XString& text) {
    MethodCall call(*this, "AppendSerialized");
    const char* p = text.getUtf8();
    // Serialize gives an empty text for an empty list, so nothing is added here.
    if (!*p) return true;
    for (;; ++p) {
        const size_t n = strcspn(p, ",");
        DataBuffer decoded;
        // appendUtf8 reads up to a zero, which the decoded bytes lack. A piece of length 0 leaves
        // just that zero and so adds an empty string.
        if (!ContentCoding::decodeBase64ToDb(p, static_cast<unsigned int>(n), decoded) || !decoded.appendChar(0) ||
            !appendUtf8(reinterpret_cast<const char*>(decoded.getData2())))
            return false;
        p += n;
        // Tested before the loop steps over the comma, so "YQ==," still yields its empty second
        // string. Pieces added before a failure stay.
        if (!*p) return true;
    }
}
