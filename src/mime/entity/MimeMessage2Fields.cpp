// The header of an entity, and what is kept of it in parsed form.
#include "core/codings/ContentCoding.h"
#include "core/strings/XString.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/BoundaryGen.h"
#include "mime/header/ParameterReader.h"

using namespace mimetext;

// The result points into the header and holds only until the field changes. A missing field gives
// "" and not a default Text, whose data() would be null, since callers pass data() on as a C
// string.
static Text valueOf(const MimeHeader& header, const char* name) {
    const MimeField* field = header.getMimeFieldByName(name);
    return field ? textOf(field->getValueSb()) : Text("");
}

// ---- Caches ----

static void cacheFirstItem(Text value, StringBuffer& cache) {
    // Cuts off parameters and blanks, so " base64 ; x=y" is cached as "base64". Without a
    // semicolon the whole value is taken.
    assign(cache, trimmed(value.substr(0, value.find(';'))));
}

// Reads type, parameters and charset back from the header. The label remembered for a body kept as
// bytes is dropped, because the header now speaks for itself. The source goes only if the code
// page changed, as it belongs to the old charset.
void MimeMessage2::cacheContentType(LogBase& log) {
    m_labelCodePage = 0;
    const int before = getCharsetCodePage();
    m_contentType.loadFromMimeHeaderValue(valueOf(m_header, "Content-Type").data(), m_charset, log);
    if (getCharsetCodePage() != before) m_source.reset();
}

void MimeMessage2::cacheDisposition(LogBase& log) {
    ParameterReader reader(valueOf(m_header, "Content-Disposition"));
    reader.readUpTo(';', m_disposition);
    ExtendedValue extended("filename");
    m_filename.weakClear();
    bool hasPlain = false;
    for (StringBuffer name, value; reader.next(name, value);) {
        // A parameter without "=" is read as part of the next name: "foo;filename" has to become
        // "filename", or the file name would be missed.
        if (const size_t last = textOf(name).rfind(';'); last != npos) {  // parameters without a value came before
            name.removeChunk(0, static_cast<unsigned int>(last + 1));
        }
        // Extended forms are collected first. Of several plain filename parameters, the first one
        // counts.
        if (!extended.take(textOf(name), value) && !hasPlain && name.equalsIgnoreCase("filename")) {
            m_filename.takeSb(value);
            hasPlain = true;
        }
    }
    dropControlBytes(m_filename);
    // Applied after the loop, so it doesn't matter whether the extended form stood before or after
    // the plain one.
    extended.replacePlain(m_filename, log);
}

// Has to follow each change to one of these four fields, because getters and parser read the
// caches and not the header. A field that has since been removed is read as "" and empties its
// cache. Other names have no cache and are ignored.
void MimeMessage2::refreshCache(const char* fieldName, LogBase& log) {
    const Text name = trimmed(textOf(fieldName));
    if (equalsNoCase(name, "content-type")) {
        cacheContentType(log);
    } else if (equalsNoCase(name, "content-disposition")) {
        cacheDisposition(log);
    } else if (equalsNoCase(name, "content-id")) {
        cacheFirstItem(valueOf(m_header, "Content-ID"), m_contentId);
    } else if (equalsNoCase(name, "content-transfer-encoding")) {
        cacheFirstItem(valueOf(m_header, "Content-Transfer-Encoding"), m_encoding);
    }
}

void MimeMessage2::refreshCaches(LogBase& log) {
    for (const char* name : {"content-type", "content-disposition", "content-id", "content-transfer-encoding"}) {
        refreshCache(name, log);
    }
}

// ---- Fields ----

static bool appendValue(const MimeField* field, bool decode, StringBuffer& out, LogBase& log) {
    if (!field) return false;
    // Only values that look like encoded words need the copy and the decoding; the rest are
    // appended directly.
    if (!decode || !hasQBIndicators(textOf(field->getValueSb()))) return out.append(field->getValueSb());
    StringBuffer value(field->getValueSb());
    // Decoding works on a copy, so a value that can't be decoded adds nothing to `out`.
    return ContentCoding::QB_DecodeToUtf8(value, log) && out.append(value);
}

// Clears `out` first, unlike getHeaderFieldValue, which appends to what is there. False means that
// the field is missing or couldn't be decoded or appended.
bool MimeMessage2::getHeaderFieldUtf8_2(const char* name, bool decode, StringBuffer& out, LogBase& log) const {
    out.weakClear();
    return appendValue(m_header.getMimeFieldByName(name), decode, out, log);
}

bool MimeMessage2::getHeaderFieldValue(int i, bool decode, StringBuffer& out, LogBase& log) const {
    return appendValue(m_header.getMimeField(i), decode, out, log);
}

void MimeMessage2::addHeaderFieldUtf8(const char* name, const char* value, LogBase& log) {
    m_header.addMimeFieldAllowEmpty(name, value, log);
    refreshCache(name, log);
}

void MimeMessage2::addReplaceHeaderFieldUtf8(const char* name, const char* value, LogBase& log) {
    StringBuffer trimmedName(name);
    trimmedName.trim2();
    m_header.replaceMimeFieldUtf8(trimmedName.getString(), value, log);
    refreshCache(trimmedName.getString(), log);
}

void MimeMessage2::removeHeaderField(const char* name, bool all, LogBase& log) {
    if (!m_header.hasField(name)) return;
    // The name may point into the very field that is removed, and it is still needed for the cache
    // afterwards.
    const StringBuffer ownName(name);
    m_header.removeMimeField(name, all);
    refreshCache(ownName.getString(), log);
}

void MimeMessage2::collapseMultiple(const char* name, LogBase& log) {
    const int before = getNumHeaderFields();
    m_header.collapseMultiple(name, log);
    // The cache is read again only if fields went, since otherwise the header is unchanged.
    if (getNumHeaderFields() != before) refreshCache(name, log);
}

void MimeMessage2::removeHeaderFieldsAfterSig() {
    m_header.removeHeaderFieldsAfterSig();
    m_contentId.weakClear();
}

// Copies the outer fields first and removes them only after the last copy succeeded. On a failure
// this header is still complete, though the target may hold some of the copies.
bool MimeMessage2::moveOuterFieldsTo(MimeHeader& target) {
    for (int i = 0; i < getNumHeaderFields(); i++) {
        const MimeField& field = *m_header.getMimeField(i);
        if (!MimeHeader::describesContent(field) && !target.appendMimeField(field.cloneMimeField())) return false;
    }
    removeHeaderFieldsAfterSig();
    return true;
}

void MimeMessage2::getEmailAddresses(const char* name, ExtPtrArray& list, LogBase& log) const {
    // The list may already hold addresses from earlier calls; only those added here get their
    // names decoded.
    const int first = list.getSize();
    _zvEmailAddress::parseAndLoadList(valueOf(m_header, name).data(), list, 0, log);
    for (int i = first; i < list.getSize(); i++)
        static_cast<_zvEmailAddress*>(list.elementAt(i))->decodeFriendlyName(log);
}

void MimeMessage2::getAndRemoveBccAddresses(ExtPtrArray& list, LogBase& log) {
    collapseMultiple("Bcc", log);  // a second one would stay for all to see
    if (valueOf(m_header, "Bcc").empty()) return;
    getEmailAddresses("Bcc", list, log);
    // The addresses are read out before the field goes. It is removed from the header directly, as
    // Bcc has no cache to renew.
    m_header.removeMimeField("Bcc", true);
}

// ---- Content type ----

void MimeMessage2::refreshContentTypeHeader(LogBase& log) {
    // While the setter for TypeSettings runs, the setters it calls don't write the header; it is
    // written once at the end.
    if (m_settingContentType) return;
    _zvCharset label;
    // A body kept as bytes has no charset in m_charset, but its text type should still name the
    // one it came with. The label supplies it for the header only, so the body isn't converted.
    const bool keepsLabel = m_labelCodePage && !getCharsetCodePage() && isTextType();
    if (keepsLabel) label.setByCodePage(m_labelCodePage);
    StringBuffer value;
    m_contentType.buildMimeHeaderValue(value, keepsLabel ? label : m_charset, false, false);
    m_header.replaceMimeFieldUtf8("Content-Type", value.getString(), log);
}

void MimeMessage2::setContentType(const char* type, bool refresh, LogBase& log) {
    // An unchanged type returns at once and writes no header, even with `refresh` set. Null counts
    // as an empty type.
    if (m_contentType.m_mediaType.equalsIgnoreCase(type ? type : "")) return;
    setLowerCase(m_contentType.m_mediaType, textOf(type));
    // Protocol, micalg and smime-type belong to signed and encrypted types, and would be wrong on
    // the types listed here.
    if (typeBeginsWith("image/") || typeBeginsWith("text/") ||
        isOneOf(getContentType(), {"application/octet-stream", "multipart/mixed", "multipart/alternative",
                                   "multipart/related", "message/rfc822"})) {
        m_contentType.m_protocol.clear();
        m_contentType.m_micalg.clear();
        m_contentType.m_smimeType.clear();
    }
    if (refresh) refreshContentTypeHeader(log);
}

// Settings that are null leave their parameter alone, except the boundary: a null one is passed on
// for types other than multipart, so none is left over from an earlier type. The type has to be
// set first, because that test looks at the new type.
void MimeMessage2::setContentType(const TypeSettings& settings, LogBase& log) {
    m_settingContentType = true;
    if (settings.type) setContentType(settings.type, false, log);
    if (settings.name) setNameUtf8(settings.name, log);
    if (settings.protocol) setProtocol(settings.protocol, log);
    if (settings.micalg) setMicalg(settings.micalg, log);
    if (settings.boundary || !typeBeginsWith("multipart/")) setBoundary(settings.boundary, log);
    if (settings.smimeType) setSMimeType(settings.smimeType, log);
    if (settings.typeParameter) setSubType(settings.typeParameter, log);
    m_settingContentType = false;
    refreshContentTypeHeader(log);
}

static StringBuffer asParameter(const char* value) {
    StringBuffer text(value);
    // The value ends up in a header line, where a line break would begin another field.
    dropControlBytes(text);
    text.trim2();
    return text;
}

void MimeMessage2::setParameter(StringBuffer& parameter, const char* value, LogBase& log) {
    if (equalsNoCase(textOf(parameter), textOf(value))) return;
    parameter = asParameter(value);
    refreshContentTypeHeader(log);
}

void MimeMessage2::setParameter(CompactText& parameter, const char* value, LogBase& log) {
    if (equalsNoCase(textOf(parameter), textOf(value))) return;
    parameter.set(asParameter(value));
    refreshContentTypeHeader(log);
}

void MimeMessage2::setNewBoundary(LogBase& log) {
    BoundaryGen::generateBoundary(m_contentType.m_boundary);
    refreshContentTypeHeader(log);
}

void MimeMessage2::getCharset(StringBuffer& out) const {
    // Other types append nothing, even if a charset is set.
    if (typeBeginsWith("text") || typeBeginsWith("message")) out.append(getCharset());
}

void MimeMessage2::setCharset(const _zvCharset& charset, LogBase& log) {
    // Dropped even when the code page stays the same, since the source carries a charset name of
    // its own.
    m_source.reset();
    if (charset.getCodePage() == getCharsetCodePage()) return;
    m_charset.copy(charset);
    m_labelCodePage = 0;
    refreshContentTypeHeader(log);
}

bool MimeMessage2::setCharset(const char* name, LogBase& log) {
    _zvCharset charset;
    // An empty or null name is allowed and removes the charset. A name that isn't known, or whose
    // code page can't be found again from the charset's name, is refused and changes nothing.
    if (name && *name && (!charset.setByName(name) || (charset.getCodePage() && !codePageOf(charset.getName())))) {
        return false;
    }
    setCharset(charset, log);
    return true;
}

void MimeMessage2::newMultipart(const char* type, const char* reportType, LogBase& log) {
    clear();
    StringBuffer parameter;
    setLowerCase(parameter, textOf(reportType));
    m_contentType.m_reportType.set(parameter);
    // No refresh here, as setNewBoundary writes the header with type, report type and boundary
    // together.
    setContentType(type, false, log);
    setNewBoundary(log);
}

void MimeMessage2::newMessageRfc822(const XString& mime, LogBase& log) { newMessageRfc822Sb(mime.getUtf8Sb(), log); }

void MimeMessage2::newMessageRfc822Sb(const StringBuffer& mime, LogBase& log) {
    clear();
    setContentType("message/rfc822", true, log);
    // No charset is given, so a message that is valid UTF-8 is stored as it is, and other bytes
    // are read as Latin-1.
    setMimeBody8Bit_2(mime.getString(), mime.getSize(), _zvCharset(), true, log);
}

// ---- Disposition ----

void MimeMessage2::setContentDisposition(const char* disposition, const char* filename, LogBase& log) {
    // Both arguments may point into m_disposition and m_filename, as setDisposition and
    // setFilenameUtf8 pass the cached strings. The copies keep them valid while the field is
    // replaced and the caches are filled again from it.
    StringBuffer value(disposition), name(filename);
    dropControlBytes(name);
    if (name.getSize()) {
        value.append("; filename=");
        appendQuoted(value, textOf(name));
    }
    addReplaceHeaderFieldUtf8("Content-Disposition", value.getString(), log);
}

void MimeMessage2::setDisposition(const char* disposition, LogBase& log) {
    m_filename.trim2();
    // Without a disposition the filename is dropped too, as it has nothing to be a parameter of.
    setContentDisposition(disposition, disposition && *disposition ? getMimeFilename() : nullptr, log);
}

// A filename needs a disposition to stand in, so an entity without one becomes an attachment. An
// existing disposition is kept.
void MimeMessage2::setFilenameUtf8(const char* filename, LogBase& log) {
    const bool becomesAttachment = m_disposition.getSize() == 0 && filename && *filename;
    setContentDisposition(becomesAttachment ? "attachment" : getDisposition(), filename, log);
}

// Cuts the path, with either kind of slash, from the disposition's filename and from the type's
// name, independently of each other: "C:\docs\a.txt" becomes "a.txt". Parts are treated the same
// way, down to the innermost.
void MimeMessage2::makeAttachmentFilenamesRelative(LogBase& log) {
    const size_t inFilename = textOf(m_filename).find_last_of("/\\");
    if (inFilename != npos) setFilenameUtf8(getMimeFilename() + inFilename + 1, log);
    const size_t inName = textOf(m_contentType.m_name).find_last_of("/\\");
    if (inName != npos) setNameUtf8(m_contentType.m_name.getString() + inName + 1, log);
    for (int i = 0; i < getNumParts(); i++) getPart(i)->makeAttachmentFilenamesRelative(log);
}
