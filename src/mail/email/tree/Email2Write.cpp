// A tree as MIME, and as XML.
#include <algorithm>
#include <cstring>

#include "core/base/ClsRef.h"
#include "core/codings/ContentCoding.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "html/_zvHtmlHelp.h"
#include "mail/email/tree/EmailTree.h"
#include "mime/header/BoundaryGen.h"
#include "xml/ClsXml.h"

using namespace mimetext;

// The limit leaves out the line end. Looks for the last line end among the next 999 bytes and goes
// on behind it, so short lines are passed in bulk. After 998 letters the CR is at index 998 and is
// found; after 999 it isn't.
static bool hasLongLine(Text text) {
    constexpr size_t kLongestLine = 998;
    while (text.size() > kLongestLine) {
        const size_t end = text.substr(0, kLongestLine + 1).find_last_of("\r\n");
        if (end == npos) return true;
        text.remove_prefix(end + 1);
    }
    return false;
}

// Whether the delimiters of the inner multipart would be taken for those of the outer one.
static bool isTakenFor(Text outer, Text inner) {
    // White space at the end doesn't tell boundaries apart. With the outer boundary ab, an inner
    // ab-- reads as its closing delimiter, while abc differs.
    outer = trimmedRight(outer);
    if (!beginsWith(inner, outer)) return false;
    const Text rest = trimmed(inner.substr(outer.size()));
    return rest.empty() || rest == "--";
}

// Everything goes through one string: the caller's, or a small one that is emptied into the sink.
class Email2::Writer {
  public:
    Writer(StringBuffer& text, _zvOutput* sink, _zvIoParams& io, const char* skipPrefix, LogBase& log)
        : m_text(text), m_sink(sink), m_io(io), m_skipPrefix(skipPrefix), m_log(log) {}

    bool writeAll(Email2& root, bool contentFieldsOnly) { return writeNode(root, contentFieldsOnly) && flush(); }

  private:
    // 57 bytes make 76 characters of base64, so a block of 58368 bytes gives 1024 full lines, and
    // no padding falls between blocks.
    static constexpr size_t kBlockSize = 57 * 1024;  // whole lines of base64

    static bool hasDelimiter(const Email2& node, Text delimiter);
    bool writeNode(Email2& node, bool contentFieldsOnly);
    bool writeParts(Email2& node);
    // Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] bool writeLeaf(Email2& node, bool contentFieldsOnly);
    static void chooseEncoding(Email2& node, Text body);
    bool convertText(const Email2& node, DataBuffer& converted);
    bool writeHeader(const Email2& node, int codePage, bool contentFieldsOnly);
    bool writeBase64(Text bytes);
    bool writeQuotedPrintable(Text bytes);
    bool writeWithCrLf(Text text);
    bool write(Text bytes);
    bool flush();

    StringBuffer& m_text;
    _zvOutput* const m_sink;
    _zvIoParams& m_io;
    const char* const m_skipPrefix;
    LogBase& m_log;
};

// Empties the string into the sink. Without a sink the text stays where it is, and the call merely
// tells whether the string is complete.
bool Email2::Writer::flush() {
    if (m_text.isIncomplete()) return false;
    if (!m_sink) return true;
    const bool ok = m_sink->writeBytes(m_text.getString(), m_text.getSize(), m_io, m_log);
    m_text.weakClear();
    return ok;
}

bool Email2::Writer::write(Text bytes) {
    // A large piece goes to the sink without being gathered first, but after the pending text, or
    // the order would be lost. Smaller ones collect until there is a block.
    if (m_sink && bytes.size() >= kBlockSize)
        return flush() && m_sink->writeBytes(bytes.data(), sizeOf(bytes), m_io, m_log);
    return appendExactly(m_text, bytes) && (m_text.getSize() < kBlockSize || flush());
}

// ---- Bodies ----

bool Email2::Writer::writeBase64(Text bytes) {
    const ContentCoding coding;
    // Without a sink everything is encoded at once. For an empty body the step is then 0, but the
    // loop doesn't start.
    const size_t step = m_sink ? kBlockSize : bytes.size();
    for (size_t at = 0; at < bytes.size(); at += step) {
        const Text block = bytes.substr(at, step);
        if (!coding.encodeBase64(block.data(), sizeOf(block), m_text) || !flush()) return false;
    }
    return true;
}

bool Email2::Writer::writeQuotedPrintable(Text bytes) {
    const ContentCoding coding;
    if (!m_sink) return coding.encodeQuotedPrintable(bytes.data(), sizeOf(bytes), m_text);
    // The encoder writes to the sink itself, so the header that is still pending has to go first.
    return flush() && coding.encodeQpToOutput(bytes.data(), sizeOf(bytes), *m_sink, m_io, m_log);
}

bool Email2::Writer::writeWithCrLf(Text text) {
    size_t done = 0;
    // cr and lf are the next of each kind, done is where unwritten text begins. A proper CRLF
    // stays in the run, a lone CR or LF is replaced. With a, LF, b, CRLF, c the LF at 1 writes a
    // and CRLF, the pair at 3 is passed, and the rest from b on goes out in one piece.
    for (size_t cr = text.find('\r'), lf = text.find('\n'); std::min(cr, lf) != npos;) {
        const size_t end = std::min(cr, lf);
        const bool isProper = end == cr && lf == cr + 1;
        if (!isProper && !(write(text.substr(done, end - done)) && write("\r\n"))) return false;
        if (!isProper) done = end + 1;
        if (end == cr) cr = text.find('\r', end + 1);
        if (end == lf || isProper) lf = text.find('\n', lf + 1);
    }
    return write(text.substr(done));
}

// False when the message's charset can't hold the text. `converted` stays empty where nothing changes.
bool Email2::Writer::convertText(const Email2& node, DataBuffer& converted) {
    const int codePage = node.get_charset_codepage();
    const Text body = textOf(node.m_body);
    if (codePage == kUtf8 || body.empty()) return true;
    const bool isPlain = is7bit(body);
    if (!isPlain && !isUtf8(body)) return true;  // it was put there in the form that it is to have
    // Without a charset, or with US-ASCII, the message can hold 7-bit text alone. The false makes
    // writeLeaf change over to UTF-8.
    if (codePage == 0 || codePage == kUsAscii) return isPlain;
    const bool isHtml =
        node.typeBeginsWith("text/html") && !node.hasHeaderField("x-original-encoding") && !contains(body, '\0');
    // ASCII text has the same bytes in a charset that extends ASCII, so nothing is converted. HTML
    // for a charset that isn't wide goes on below, since a declaration inside it may have to
    // change.
    if (!isHtml || isWideCodePage(codePage))
        return (isPlain && extendsAscii(codePage)) || convertToLabelled(codePage, body, converted);

    StringBuffer html = stringOf(body), declared;
    _zvHtmlHelp::getCharset(html, declared);
    // HTML that declares no charset is left without one; a declaration is rewritten where it
    // stands for another code page than the one in use.
    if (declared.getSize() && codePageOf(textOf(declared)) != codePage)
        declareHtmlCharset(html, node.get_charset_name(), m_log);
    return !html.isIncomplete() && convertToLabelled(codePage, textOf(html), converted);
}

// ---- Nodes ----

// In a body at or below the node, wherever: quoted-printable may begin a line there. Or as that of a multipart below:
// mailers use a boundary again for the next multipart, and the repairs of loading may put one into the other.
bool Email2::Writer::hasDelimiter(const Email2& node, Text delimiter) {
    for (int i = 0; i < node.getNumParts(); i++) {
        const Email2& part = *node.getPart(i);
        if (part.getNumParts() && isTakenFor(delimiter.substr(2), textOf(part.m_contentType.m_boundary))) return true;
        if (hasDelimiter(part, delimiter)) return true;
    }
    // Base64 has no hyphen, so such a body can't hold a delimiter once it is encoded.
    return !equalsNoCase(node.getContentEncoding(), "base64") &&
           contains(textOf(node.getNonMultipartBody3()), delimiter);
}

bool Email2::Writer::writeHeader(const Email2& node, int codePage, bool contentFieldsOnly) {
    StringBuffer fields;
    node.header().getMimeHeader(fields, m_skipPrefix, codePage == 0 || codePage == kUtf7 ? kUtf8 : codePage,
                                contentFieldsOnly, m_log);
    // Trimmed first, so that exactly one empty line follows the fields. Without fields, a single
    // CRLF is that empty line.
    fields.trimTrailingCRLFs();
    return fields.append(fields.getSize() ? "\r\n\r\n" : "\r\n") && !fields.isIncomplete() && write(textOf(fields));
}

// Keeps the transfer encoding unless the body doesn't suit it.
void Email2::Writer::chooseEncoding(Email2& node, Text body) {
    const Text encoding = textOf(node.m_encoding);
    const auto isInLines = [body] { return !contains(body, '\0') && !hasLongLine(body); };
    if (node.isMessage()) {  // readers look for its parts without decoding it
        if (isOneOf(encoding, {"base64", "quoted-printable"}) && isInLines())
            node.setContentEncodingNonRecursive(is7bit(body) ? "7bit" : "8bit");
        return;
    }
    const bool isText = node.typeBeginsWith("text/") || (!*node.getContentType() && !node.hasDisposition("attachment"));
    const bool mayBeEightBit = equalsNoCase(encoding, "8bit");
    // Text with a 7bit, 8bit or absent encoding becomes quoted-printable if it has a NUL, a line
    // over the limit or, unless marked 8bit, a byte above 127. Other encodings and types stay as
    // they are.
    if (isText && (mayBeEightBit || isOneOf(encoding, {"7bit", ""})) &&
        !((mayBeEightBit || is7bit(body)) && isInLines()))
        node.setContentEncodingNonRecursive("quoted-printable");
}

// Settles type, charset and encoding, then writes header and body. The header has to come after
// these choices, because it announces them, and they stay in the node afterwards.
bool Email2::Writer::writeLeaf(Email2& node, bool contentFieldsOnly) {
    Text body = textOf(node.m_body);
    // Without a type there would be no place to declare the charset of 8-bit text.
    if (!*node.getContentType() && !node.m_isFile && !is7bit(body) && !contains(body, '\0'))
        node.m_contentType.m_mediaType.setString("text/plain");
    node.refreshContentTypeHeader();

    int codePage = node.get_charset_codepage();
    // A multipart whose boundary wasn't found was read as text.
    const bool isBodyText = (node.typeBeginsWith("text/") || node.isMultipart()) && !node.m_isFile;
    // The body may become a view into this buffer, which therefore has to live until the body is
    // written.
    DataBuffer converted;
    if (node.m_source) {
        StringBuffer charset, type;
        if (!node.m_source->readText(converted, charset)) return false;
        if (charset.getSize()) node.m_contentType.buildWithCharset(charset, type);
        if (charset.getSize()) node.replaceField("Content-Type", type.getString());
        body = textOf(converted);
    } else if (isBodyText && !convertText(node, converted)) {
        // The body needs no conversion: convertText gives up only on text that is ASCII or valid
        // UTF-8. The code page changes along, since the header and the handling of line ends
        // depend on it.
        _zvCharset utf8;
        utf8.setByCodePage(codePage = kUtf8);
        node.setTypeField(utf8, false);
    } else if (!converted.empty()) {
        body = textOf(converted);
    }
    chooseEncoding(node, body);

    if (!writeHeader(node, codePage, contentFieldsOnly)) return false;
    if (node.m_encoding.equalsIgnoreCase("base64")) return writeBase64(body);
    if (node.m_encoding.equalsIgnoreCase("quoted-printable")) return writeQuotedPrintable(body);
    // In a wide code page a CR or LF takes several bytes, and a single byte of that value may
    // belong to another character, so such a body is written untouched.
    const bool hasLines = node.isMessage() || (isBodyText && !isWideCodePage(codePage));
    return hasLines ? writeWithCrLf(body) : write(body);
}

bool Email2::Writer::writeParts(Email2& node) {
    const Text boundary = textOf(node.m_contentType.m_boundary);
    for (int i = 0; i < node.getNumParts(); i++) {
        Email2& part = *node.getPart(i);
        // Signed bytes go out as they came, since one changed byte would break the signature.
        // Other parts are assembled anew.
        const bool isSigned = i == 0 && node.hasType("multipart/signed") && part.isAsItCame();
        if (!write("--") || !write(boundary) || !write("\r\n") ||
            !(isSigned ? write(textOf(part.m_source->bytes())) : writeNode(part, false)) || !write("\r\n"))
            return false;
    }
    return write("--") && write(boundary) && write("--\r\n");
}

// Leaves go to writeLeaf. A node with parts settles its type, boundary and encoding before the
// header is written, since writeParts uses the same boundary. This changes the tree itself, so
// writing is not a mere read.
bool Email2::Writer::writeNode(Email2& node, bool contentFieldsOnly) {
    if (node.getNumParts() == 0) return writeLeaf(node, contentFieldsOnly);
    // The application may have set the field to anything; the parts must be found all the same.
    if (!node.isMultipart()) node.m_contentType.m_mediaType.setString("multipart/mixed");
    // A boundary that was loaded is no secret: a text that is set or merged in could add parts with it.
    StringBuffer &boundary = node.m_contentType.m_boundary, delimiter("--");
    if (boundary.getSize() == 0 || (delimiter.append(boundary) && hasDelimiter(node, textOf(delimiter)))) {
        boundary.clear();
        BoundaryGen::generateBoundary(boundary);
    }
    // Where no start parameter names the root part, the first part is the root, and the type
    // parameter repeats its media type.
    if (node.isMultipartRelated() && node.m_contentType.m_params.hasParam("start") < 0)
        node.m_contentType.m_type.set(node.getPart(0)->m_contentType.m_mediaType);
    // The parts are written in encodings of their own; base64 or quoted-printable on the multipart
    // would make readers decode the delimiters too.
    if (node.isMultipartAlternative() || isOneOf(node.getContentEncoding(), {"base64", "quoted-printable"}))
        node.setContentEncodingNonRecursive("");
    node.refreshContentTypeHeader();
    return writeHeader(node, node.get_charset_codepage(), contentFieldsOnly) && writeParts(node);
}

bool Email2::assembleMimeBody2(StringBuffer& out, const Assembly& how, LogBase& log) {
    constexpr uint64_t kLeastToReserve = 1 << 20;
    const uint64_t size = hasHeaderField(kHeaderOnlyField) ? 0 : estimateSize();
    // Above 1 MiB the space is announced at once, with 1/64 to spare: 64 MiB asks for 65. The
    // upper limit keeps the sum within an unsigned int.
    if (size > kLeastToReserve && size < INT32_MAX) out.expectNumBytes(static_cast<unsigned int>(size + size / 64));
    _zvIoParams io;
    return Writer(out, nullptr, io, how.skipPrefix, log).writeAll(*this, how.contentFieldsOnly);
}

bool Email2::assembleMimeBody2(_zvOutput& out, const Assembly& how, _zvIoParams& io, LogBase& log) {
    StringBuffer pending;
    return Writer(pending, &out, io, how.skipPrefix, log).writeAll(*this, how.contentFieldsOnly);
}

// ---- As it came ----

bool Email2::getMimeAsReceived(bool withNotes, StringBuffer& out) const {
    const EntitySource* const received = m_common.m_received.get();
    for (int i = 0; i < getNumParts(); i++) {
        // A changed part no longer matches the bytes received. The caller gets false, and nothing
        // has been appended to out yet.
        if (getPart(i)->hasChanged()) return false;
    }
    if (!received) return false;
    LogNull log;
    MimeHeader original;
    // Its own, where they are what they were; else those that it has now, but for what describes the content.
    StringBuffer line;
    for (int i = 0; i < header().getNumFields(); i++) {
        const MimeField& field = *header().getMimeField(i);
        const bool isNote = isOurNote(textOf(field.getNameSb()));
        // Notes are written if they are asked for. Other fields are skipped when the header is
        // unchanged, as it follows below in its original form, or when they describe the content,
        // which is left to the received header.
        if (isNote ? !withNotes : !m_isChanged || MimeHeader::describesContent(field)) continue;
        field.emitMfEncoded(line, kUtf8, header().m_control, log);
        out.append2(line.getString(), "\r\n");
    }
    // The received body follows, so the fields that describe it must be the received ones as well.
    if (m_isChanged) {
        original.loadWholeText(received->header().data(), sizeOf(received->header()), 0, nullptr, log);
        original.getMimeHeader(out, nullptr, kUtf8, true, log);
        out.append("\r\n\r\n");
    } else {
        appendExactly(out, received->header());
    }
    return appendExactly(out, received->body()) && !out.isIncomplete();
}

// ---- XML: bodies are in their transfer encoding, but text stays UTF-8 ----

bool Email2::getEmailXmlR(ClsXml& element, LogBase& log) {
    const Text bytes = textOf(m_body);
    // Bytes that aren't Unicode text can't stand in XML and go in as base64. This is decided
    // before the header is turned into XML, so that it names the encoding.
    if (!isOneOf(getContentEncoding(), {"base64", "quoted-printable"}) && !isUnicodeText(bytes))
        setContentEncodingNonRecursive("base64");
    refreshContentTypeHeader();
    // A Bcc field that was loaded is in the list, too.
    if (!header().mimeHeaderToXml(element, get_charset_codepage(), hasHeaderField("Bcc") ? nullptr : &recipients(kBcc),
                                  log))
        return false;
    const ClsRef<ClsXml> body(element.newChild("body", ""));
    if (!body) return false;
    for (int i = 0; i < getNumParts(); i++) {
        const ClsRef<ClsXml> subpart(body->newChild("subpart", ""));
        const ClsRef<ClsXml> inner(subpart ? subpart->newChild("mime_message", "") : nullptr);
        if (!inner || !getPart(i)->getEmailXmlR(*inner, log)) return false;
    }
    if (bytes.empty()) return true;

    StringBuffer text;
    if (m_encoding.equalsIgnoreCase("base64")) {
        ContentCoding().encodeBase64(bytes.data(), sizeOf(bytes), text);
    } else if (m_encoding.equalsIgnoreCase("quoted-printable")) {
        ContentCoding().encodeQuotedPrintable(bytes.data(), sizeOf(bytes), text);
    } else {
        // If the append fails, the check of isIncomplete below turns the result into false.
        body->put_Cdata(append(text, bytes));
    }
    return !text.isIncomplete() && body->put_ContentUtf8(text.getString());
}

bool Email2::getEmailXml(bool withDeclaration, StringBuffer& out, LogBase& log) {
    const ClsRef<ClsXml> root(ClsXml::createNewCls());
    if (!root) return false;
    root->put_TagUtf8("mime_message");
    safeguardBodies();
    root->put_EmitXmlDecl(withDeclaration);
    StringBuffer xml;
    // The document is built apart and appended last, so a failure before that leaves out as it
    // was.
    return getEmailXmlR(*root, log) && root->getXml(false, xml) && out.append(xml);
}
