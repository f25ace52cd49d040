/*
 * Turns the raw header of one form part into UTF-8 strings. parse() drives the rest: it unfolds
 * the lines, keeps three header fields, then takes the field name and the file name out of the
 * content disposition. The other methods are static and share no state.
 */
#include "objects/cgi/FormPart.h"

#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/text/_zvUtf.h"
#include "core/text/AnsiText.h"
#include "core/text/CodePages.h"

void FormPart::removeDirectory(StringBuffer& path) {
    // Each round searches anew, since a cut moves the text: a/b\c.txt becomes b\c.txt, then c.txt.
    // A path that ends in a separator becomes empty.
    for (const char separator : {'/', '\\'}) {
        if (const char* last = path.findLastChar(separator)) {
            path.removeChunk(0, static_cast<unsigned int>(last - path.getString()) + 1);
        }
    }
}

int FormPart::codePageOf(const void* bytes, unsigned int n) {
    constexpr int kWestern = 1252;
    const int codePage = ansiCodePageOf(bytes, n);
    // UTF-8 is the one answer that the bytes themselves can disprove.
    const bool isReadable = codePage != kUtf8 || _zvUtf::isWellFormedUtf8(static_cast<const unsigned char*>(bytes), n);
    return isReadable ? codePage : kWestern;
}

void FormPart::makeUtf8(StringBuffer& text, LogBase& log) {
    if (!text.isValidUtf8()) text.convertEncoding(codePageOf(text.getString(), text.getSize()), kUtf8, log);
}

bool FormPart::getParameter(const StringBuffer& value, const char* name, StringBuffer& out) {
    ExtPtrArraySb pieces;
    pieces.m_ownsObjects = true;
    value.split(pieces, ';', true, true);
    StringBuffer pieceName;
    for (int i = 0; i < pieces.getSize(); ++i) {
        // Every piece overwrites out, matching or not, hence the clear() when none fits. The first
        // match wins.
        pieces.sbAt(i)->splitAttrValue(pieceName, out, true);
        if (!pieceName.equalsIgnoreCase(name)) continue;
        out.replaceAllOccurances("\\\"", "\"");  // other backslashes are as some browsers send them: parts of a path
        return true;
    }
    out.clear();
    return false;
}

void FormPart::parse(const DataBuffer& header, LogBase& log) {
    StringBuffer text;
    text.append(header);
    // Has to precede the search for backslashes: in code page 932 the second byte of a letter can
    // be 0x5C.
    makeUtf8(text, log);
    // A line that begins with a blank continues the one before.
    for (const char* fold : {"\r\n ", "\r\n\t"}) text.replaceAllOccurances(fold, " ");

    ExtPtrArraySb lines;
    lines.m_ownsObjects = true;
    text.splitIntoLines(lines);
    StringBuffer disposition;
    const struct {
        const char* name;
        StringBuffer& value;
    } fields[] = {{"content-type", m_contentType},
                  {"content-disposition", disposition},
                  {"content-transfer-encoding", m_transferEncoding}};
    for (int i = 0; i < lines.getSize(); ++i) {
        StringBuffer name, value;
        if (!lines.sbAt(i)->separate(':', name, value)) continue;
        name.trim2();
        value.trim2();
        for (const auto& field : fields) {
            // The first value that isn't empty stays. That holds for one from an earlier parse()
            // too, so each header needs a fresh object.
            if (field.value.getSize() != 0 || !name.equalsIgnoreCase(field.name)) continue;
            if (value.containsSubstring("=?")) value.qbDecode(log);
            field.value.setString(value);
        }
    }
    getParameter(disposition, "name", m_fieldName);
    getParameter(disposition, "filename", m_fileName);
    // The same name with its charset, or the only one.
    StringBuffer extended, decoded, charset;
    if (getParameter(disposition, "filename*", extended) &&
        ContentCoding::decodeStarEncoded(extended, nullptr, decoded, charset, log))
        m_fileName.takeSb(decoded);
    // Comes last because decoding can bring separators to light: a%2Fb.txt is a/b.txt by now.
    removeDirectory(m_fileName);
}
