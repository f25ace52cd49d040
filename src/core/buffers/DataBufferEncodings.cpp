// Bytes as text and back, by the name of an encoding.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/log/LogNull.h"
#include "core/strings/ConvertText.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"

// Base64 in lines of 76 characters, with the carriage return of each inner line break as an entity of XML.
static bool encodeWithEntities(const void* p, unsigned int n, const char* entity, StringBuffer& out) {
    // The text is built apart from out, so that the replacement can't touch what out already
    // holds.
    StringBuffer text;
    if (!ContentCoding().encodeBase64_crEntity(p, n, text)) return false;
    text.replaceAllOccurances("&#xD;", entity);
    return out.append(text);
}

static bool encodeUu(const void* p, unsigned int n, StringBuffer& out) {
    DataBuffer data;
    data.borrowData(p, n);
    Uu::uu_encode(data, "", "", out);
    return true;
}

// Names are tried from the cheapest test to the widest: an exact spelling, then the special names
// without regard to case and outer blanks, then the general lookup. The special names return the
// result of their encoder directly; only a name that nothing accepts gets to the end, where out is
// cleared.
bool DataBuffer::encodeDB2(const char* encodingName, const void* p, unsigned int n, StringBuffer& out) {
    if (encodingName && binaryToText(binaryEncodingBySpelling(encodingName), p, n, out)) return true;
    StringBuffer name(encodingName);
    name.trim2();
    if (name.equalsIgnoreCase("base64_crEntity")) return encodeWithEntities(p, n, "&#xD;", out);
    if (name.equalsIgnoreCase("base64_cr13Entity")) return encodeWithEntities(p, n, "&#13;", out);
    if (name.equalsIgnoreCase("uu")) return encodeUu(p, n, out);

    ContentCoding coding;
    // Both B and Q are given utf-8 as the charset, so the bytes should be UTF-8 text already.
    if (name.equalsIgnoreCase("B")) return ContentCoding::bEncodeData2(p, n, "utf-8", out);
    if (name.equalsIgnoreCase("Q")) {
        coding.m_encodeCommas = true;
        return coding.qEncodeData2(p, n, "utf-8", out);
    }
    if (name.beginsWithIgnoreCase("qp-")) {
        // The number follows the three characters of "qp-": "qp-72" sets 72. Without a number atoi
        // gives 0 and the default length stays, while a negative one such as "qp--5" is set as 0.
        const int lineLength = atoi(name.getString() + 3);
        if (lineLength) coding.setLineLength(static_cast<unsigned int>(std::max(lineLength, 0)));
        return coding.encodeQuotedPrintable(p, n, out);
    }
    if (name.getSize() && binaryToText(binaryEncodingFromName(encodingName), p, n, out)) return true;
    out.clear();
    return false;
}

bool DataBuffer::encodeDB(const char* encodingName, StringBuffer& out) const {
    return encodeDB2(encodingName, m_data, m_size, out);
}

// Always false. A name that is known has met what can't be encoded so, or no memory.
static bool failWithEncoding(const char* name, const char* otherwise, LogBase& log) {
    StringBuffer given(name);
    given.trim2();
    if (given.getSize() == 0) return failWith(log, "The name of the encoding is empty.");
    return binaryEncodingFromName(name) ? failWith(log, otherwise) : failWithUnknownEncoding(log);
}

bool DataBuffer::encodeDB(const char* encodingName, StringBuffer& out, LogBase& log) const {
    return encodeDB(encodingName, out) ||
           failWithEncoding(encodingName, "The bytes can't be written in this encoding.", log);
}

bool DataBuffer::getEncodedRange(const char* encodingName, unsigned int start, unsigned int n,
                                 StringBuffer& out) const {
    // The first test keeps m_size - start from wrapping. The range is cut at the end of the data:
    // of 10 bytes, start 8 and n 5 encode 2.
    return start < m_size && encodeDB2(encodingName, m_data + start, std::min(n, m_size - start), out);
}

// Encodes the next n bytes and moves pos past them, for reading field by field. Unlike
// getEncodedRange it doesn't shorten the range: if n bytes aren't left, it fails and pos stays.
bool DataBuffer::parseDataEnc(unsigned int& pos, unsigned int n, const char* encodingName, StringBuffer& out) const {
    if (!alive()) return false;
    if (n == 0) return true;
    // Written as a subtraction because pos + n could wrap around.
    if (pos >= m_size || n > m_size - pos) return false;
    encodeDB2(encodingName, m_data + pos, n, out);
    pos += n;
    return true;
}

// Null text succeeds even without a name, but an empty text with a null name fails. Binary
// encodings are looked up before charsets, so a name known to both means the encoding.
bool DataBuffer::appendEncoded(const char* text, const char* encodingName) {
    if (!text) return true;
    if (!encodingName) return false;
    if (!*text) return true;
    int id = binaryEncodingFromName(encodingName);
    if (id == kEncodingNone) {
        StringBuffer charset(encodingName);
        charset.toLowerCase();
        charset.trim2();
        id = CharsetNaming::GetCodePage(charset);
        // Only a name with something in it is refused as unknown; a blank one goes on with its id.
        if (id == 0 && charset.getSize()) return false;
    }
    return appendEncodedById(text, id);
}

bool DataBuffer::appendEncoded(const char* text, const char* encodingName, LogBase& log) {
    return appendEncoded(text, encodingName) ||
           failWithEncoding(encodingName, "The text isn't in the encoding that is named.", log);
}

bool DataBuffer::appendEncodedById(const char* text, int id) {
    if (!text || !*text) return true;
    LogNull log;
    switch (id) {
        case kEncodingNone:
        case kUtf8:
            // The text is UTF-8 already, so it is appended without conversion.
            return appendStr(text);
        // Not offered here: as code pages, which they aren't, they fail.
        case kEncodingUu:
        case kEncodingUrlRfc1738:
        case kEncodingUrlRfc2396:
        case kEncodingUrlRfc3986:
        case kEncodingUrlOAuth:
        case kEncodingQ:
        case kEncodingB:
            return false;
        default:
            break;
    }
    // One number serves for two kinds of ids: up to kEncodingUnicodeEscape they are binary
    // encodings to decode, above it code pages to convert to.
    if (id <= kEncodingUnicodeEscape) return textToBinary(id, text, *this, log);
    const size_t n = strlen(text);
    // Lengths are 32 bits wide in convertText, so longer text is refused rather than cut by the
    // cast.
    return n <= UINT32_MAX && convertText(kUtf8, id, text, static_cast<unsigned int>(n), *this);
}
