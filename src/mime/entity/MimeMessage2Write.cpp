// A tree as MIME text.
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/ConvertText.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

class MimeMessage2::Writer {
  public:
    enum class Form { Bytes, Unicode };

    Writer(StringBuffer& out, Form form, LogBase& log) : m_out(out), m_form(form), m_log(log) {}

    bool writeAll(const MimeMessage2& entity, bool withHeader, bool withPreamble);
    bool writeHeaderAlone(const MimeMessage2& entity);
    bool writeOwnBody(const MimeMessage2& entity);

  private:
    enum class Encoding { None, Base64, QuotedPrintable };

    // How a body goes out; its header may have to say so.
    struct Body {
        Text bytes;  // in the entity, or in `converted`
        DataBuffer converted;
        Encoding encoding = Encoding::None;
        bool becomesUtf8 = false;    // although the entity names another charset
        bool becomesBase64 = false;  // although the entity names no encoding
        StringBuffer sourceCharset;  // where it goes out as it came
    };

    static uint64_t estimateSize(const MimeMessage2& entity);
    static Encoding encodingOf(const MimeMessage2& entity);
    static bool isBinaryByType(const MimeMessage2& entity);
    void prepare(const MimeMessage2& entity, Body& body);
    void convertToCharset(const MimeMessage2& entity, Body& body);
    void assemble2(const MimeMessage2& entity, bool withHeader, bool withPreamble);
    void writeHeader(const MimeMessage2& entity, const Body& body);
    void writeFields(const MimeHeader& header, int codePage);
    void writeParts(const MimeMessage2& entity);
    void writeEncoded(const Body& body);
    void write(Text bytes) { m_ok = appendExactly(m_out, bytes) && m_ok; }

    StringBuffer& m_out;
    const Form m_form;
    LogBase& m_log;
    bool m_ok = true;
};

MimeMessage2::Writer::Encoding MimeMessage2::Writer::encodingOf(const MimeMessage2& entity) {
    if (entity.m_encoding.equalsIgnoreCase("base64")) return Encoding::Base64;
    return entity.m_encoding.equalsIgnoreCase("quoted-printable") ? Encoding::QuotedPrintable : Encoding::None;
}

uint64_t MimeMessage2::Writer::estimateSize(const MimeMessage2& entity) {
    constexpr uint64_t kDelimitersAndFolds = 256;
    if (entity.isAsItCame()) return entity.m_source->bytes().getSize() + kDelimitersAndFolds;
    const uint64_t body = entity.m_body.getSize();
    uint64_t size = (encodingOf(entity) == Encoding::None ? body : body * 78 / 57) + kDelimitersAndFolds +
                    entity.m_header.getMimeHeaderSize();
    for (int i = 0; i < entity.getNumParts(); i++) size += estimateSize(*entity.getPart(i));
    return size;
}

// ---- Bodies ----

void MimeMessage2::Writer::convertToCharset(const MimeMessage2& entity, Body& body) {
    const int labelled = entity.getCharsetCodePage();
    const int codePage = labelled == kUsAscii ? kLatin1 : labelled;
    // A multipart whose boundary wasn't found was read as text.
    if (codePage == 0 || codePage == kUtf8 || !(entity.isTextType() || entity.isMultipart())) return;
    // Bytes that are no UTF-8 were put there in the form that they are to have.
    if ((extendsAscii(codePage) && is7bit(body.bytes)) || !isUtf8(body.bytes)) return;
    if (m_log.m_verboseLogging) m_log.LogInfo("Converting text from stored utf-8 to target code page.");
    body.becomesUtf8 = !convertToLabelled(codePage, body.bytes, body.converted);
    if (!body.becomesUtf8) body.bytes = textOf(body.converted);
}

// Whether 8-bit bytes in it aren't to be taken for characters, even if they could be.
bool MimeMessage2::Writer::isBinaryByType(const MimeMessage2& entity) {
    return (entity.m_encoding.getSize() == 0 || entity.m_encoding.equalsIgnoreCase("binary")) &&
           !entity.typeBeginsWith("text/") && !entity.typeBeginsWith("multipart/") &&
           !isOneOf(entity.getContentType(), {"message/rfc822", "application/xml", "application/json"});
}

void MimeMessage2::Writer::prepare(const MimeMessage2& entity, Body& body) {
    const Text kept = textOf(entity.m_body);
    body.bytes = kept;
    body.encoding = encodingOf(entity);
    if (m_form == Form::Bytes && entity.m_source) {
        m_ok = entity.m_source->readText(body.converted, body.sourceCharset) && m_ok;
        body.bytes = textOf(body.converted);
        return;
    }
    convertToCharset(entity, body);
    if (m_form == Form::Bytes || body.encoding != Encoding::None) return;

    if (is7bit(body.bytes) && !contains(body.bytes, '\0')) return;
    if (isUnicodeText(kept) && !isBinaryByType(entity)) {
        body.bytes = kept;
    } else {
        body.encoding = Encoding::Base64;
        body.becomesBase64 = true;
    }
}

void MimeMessage2::Writer::writeEncoded(const Body& body) {
    const ContentCoding coding;
    if (body.encoding == Encoding::Base64) {
        m_ok = coding.encodeBase64(body.bytes.data(), sizeOf(body.bytes), m_out) && m_ok;
    } else if (body.encoding == Encoding::QuotedPrintable) {
        m_ok = coding.encodeQuotedPrintable(body.bytes.data(), sizeOf(body.bytes), m_out) && m_ok;
    } else {
        write(body.bytes);
    }
}

// ---- Headers ----

void MimeMessage2::Writer::writeFields(const MimeHeader& header, int codePage) {
    StringBuffer text;
    header.getMimeHeader(text, nullptr, codePage, false, m_log);
    if (m_form == Form::Unicode && !isUtf8(textOf(text))) {  // some fields are never encoded
        text.weakClear();
        header.getMimeHeader(text, nullptr, kUtf8, false, m_log);
    }
    m_ok = m_ok && !text.isIncomplete();
    write(textOf(text));
}

void MimeMessage2::Writer::writeHeader(const MimeMessage2& entity, const Body& body) {
    if (!body.becomesUtf8 && !body.becomesBase64 && body.sourceCharset.getSize() == 0)
        return writeFields(entity.m_header, entity.getCharsetCodePage());
    MimeHeader header;
    _zvCharset charset;
    m_ok = header.cloneMimeHeader(entity.m_header) && m_ok;
    charset.setByCodePage(body.becomesUtf8 ? kUtf8 : entity.getCharsetCodePage());
    StringBuffer type;
    if (body.sourceCharset.getSize())
        entity.m_contentType.buildWithCharset(body.sourceCharset, type);
    else if (body.becomesUtf8)
        entity.m_contentType.buildMimeHeaderValue(type, charset, false, false);
    if (type.getSize()) header.replaceMimeFieldUtf8("Content-Type", type.getString(), m_log);
    if (body.becomesBase64) header.replaceMimeFieldUtf8("Content-Transfer-Encoding", "base64", m_log);
    writeFields(header, charset.getCodePage());
}

// ---- Entities ----

void MimeMessage2::Writer::writeParts(const MimeMessage2& entity) {
    const char* boundary = entity.m_contentType.m_boundary.getString();
    for (int i = 0; i < entity.getNumParts(); i++) {
        m_ok = m_out.append3("--", boundary, "\r\n") && m_ok;
        const MimeMessage2& part = *entity.getPart(i);
        const bool isSigned = i == 0 && entity.hasType("multipart/signed") && part.isAsItCame();
        const Text signedBytes = isSigned ? textOf(part.m_source->bytes()) : Text();
        if (!signedBytes.empty() && (m_form == Form::Bytes || isUnicodeText(signedBytes))) {
            write(signedBytes);
        } else {
            if (!signedBytes.empty()) m_log.LogError("The signed part is no text: only as bytes does it stay valid.");
            assemble2(part, true, false);
        }
        write("\r\n");
    }
    m_ok = m_out.append3("--", boundary, "--\r\n") && m_ok;
}

void MimeMessage2::Writer::assemble2(const MimeMessage2& entity, bool withHeader, bool withPreamble) {
    Body body;
    if (entity.getNumParts() == 0) prepare(entity, body);
    if (withHeader) {
        const unsigned int start = m_out.getSize();
        writeHeader(entity, body);
        write(m_out.getSize() > start ? "\r\n\r\n" : "\r\n");
    }
    if (entity.getNumParts() == 0) return writeEncoded(body);
    if (withPreamble && entity.m_useMmMessage) m_ok = m_out.append2(kPreamble, "\r\n\r\n") && m_ok;
    writeParts(entity);
}

bool MimeMessage2::Writer::writeAll(const MimeMessage2& entity, bool withHeader, bool withPreamble) {
    const uint64_t size = estimateSize(entity);
    if (size < UINT32_MAX) m_out.expectNumBytes(static_cast<unsigned int>(size));
    assemble2(entity, withHeader, withPreamble);
    return m_ok;
}

bool MimeMessage2::Writer::writeHeaderAlone(const MimeMessage2& entity) {
    Body body;
    if (entity.getNumParts() == 0) prepare(entity, body);
    writeHeader(entity, body);
    return m_ok;
}

bool MimeMessage2::Writer::writeOwnBody(const MimeMessage2& entity) {
    Body body;
    prepare(entity, body);
    writeEncoded(body);
    return m_ok;
}

// ---- The entity's members ----

static bool moveToEnd(StringBuffer& text, DataBuffer& out) {
    if (!out.empty() || out.m_secure) return append(out, textOf(text));
    out.takeString(text);
    return true;
}

bool MimeMessage2::getMimeTextSb(StringBuffer& out, bool bodyOnly, LogBase& log) const {
    return Writer(out, Writer::Form::Bytes, log).writeAll(*this, !bodyOnly, !bodyOnly);
}

bool MimeMessage2::getMimeTextUtf8(StringBuffer& out, bool bodyOnly, LogBase& log) const {
    return Writer(out, Writer::Form::Unicode, log).writeAll(*this, !bodyOnly, !bodyOnly);
}

bool MimeMessage2::getMimeTextDb(DataBuffer& out, bool bodyOnly, LogBase& log) const {
    StringBuffer text;
    return getMimeTextSb(text, bodyOnly, log) && moveToEnd(text, out);
}

bool MimeMessage2::getMimeBodyAll(DataBuffer& out, LogBase& log) const {
    StringBuffer text;
    return Writer(text, Writer::Form::Bytes, log).writeAll(*this, false, true) && moveToEnd(text, out);
}

bool MimeMessage2::getQBEncodedHeader(StringBuffer& out, LogBase& log) const {
    return Writer(out, Writer::Form::Bytes, log).writeHeaderAlone(*this);
}

bool MimeMessage2::getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const {
    return Writer(out, Writer::Form::Bytes, log).writeOwnBody(*this);
}

bool MimeMessage2::getMimeBodyEncodedUtf8(StringBuffer& out, LogBase& log) const {
    return Writer(out, Writer::Form::Unicode, log).writeOwnBody(*this);
}

bool MimeMessage2::getMimeBodyEncodedDb(DataBuffer& out, LogBase& log) const {
    StringBuffer text;
    return getMimeBodyEncoded2(text, log) && moveToEnd(text, out);
}

bool MimeMessage2::getMimeBody8Bit(DataBuffer& out, int codePage, LogBase& log) const {
    if (codePage == 0 || codePage == kUtf8) return out.append(m_body);
    convertText(kUtf8, codePage, m_body.getData2(), m_body.getSize(), out, &log);
    return !out.isIncomplete();
}

bool MimeMessage2::getMimeBodyAsUtf8(DataBuffer& out) const {
    const Text body = textOf(m_body);
    const int codePage = !m_labelCodePage && !contains(body, '\0') ? kWindows1252 : m_labelCodePage;
    const bool isText = isTextType() || !*getContentType();
    if (!codePage || !isText || isUnicodeText(body)) return out.append(m_body);
    convertText(codePage, kUtf8, m_body.getData2(), m_body.getSize(), out);
    return !out.isIncomplete();
}

bool MimeMessage2::getMimeBodyQP(StringBuffer& out, int codePage, LogBase& log) const {
    DataBuffer bytes;
    return getMimeBody8Bit(bytes, codePage, log) &&
           ContentCoding().encodeQuotedPrintable(bytes.getData2(), bytes.getSize(), out);
}

bool MimeMessage2::getMimeBodyBase64(StringBuffer& out, int codePage, LogBase& log) const {
    DataBuffer bytes;
    return getMimeBody8Bit(bytes, codePage, log) &&
           ContentCoding().encodeBase64(bytes.getData2(), bytes.getSize(), out);
}

void MimeMessage2::getMimeStructure(StructureFormat format, unsigned int indent, StringBuffer& out) const {
    constexpr unsigned int kStep = 4;
    StringBuffer tag(m_contentType.m_mediaType);
    tag.replaceCharAnsi('/', '-');
    out.appendCharN(' ', indent);
    if (format == kStructureAsXml) {
        out.append3("<", tag.getString(), getNumParts() ? ">\r\n" : " />\r\n");
    } else {
        out.append2(getContentType(), "\r\n");
    }
    for (int i = 0; i < getNumParts(); i++) getPart(i)->getMimeStructure(format, indent + kStep, out);
    if (format != kStructureAsXml || getNumParts() == 0) return;
    out.appendCharN(' ', indent);
    out.append3("</", tag.getString(), ">\r\n");
}
