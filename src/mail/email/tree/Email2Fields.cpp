// Header fields, and what describes a node's content.
#include "core/codings/ContentCoding.h"
#include "core/platform/Psdk.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "core/time/_zvDateParser.h"
#include "crypto/random/ZelvaneRand.h"
#include "mail/common/PrivateFields.h"
#include "mail/email/tree/EmailTree.h"
#include "mime/header/BoundaryGen.h"
#include "mime/header/MimeTypes.h"

using namespace mimetext;

// The setters pass a caller's text through here before it goes into a field, because a line break
// inside a value would end the field and let the rest count as further header lines.
static StringBuffer oneLine(const char* value) {
    StringBuffer line;
    appendOneLine(line, textOf(value));
    return line;
}

// Recipient fields are written late: m_dueFields marks those that lag behind their lists, and the
// first reader brings them up to date. Code that reads m_header directly may therefore see stale
// recipients.
const MimeHeader& Email2::header() const {
    if (m_dueFields[0] || m_dueFields[1]) writeRecipientFields();
    return m_header;
}

// An edit of a field that passes this test counts in m_numChanges but doesn't mark the node as
// changed, see editHeader.
bool isOurNote(Text fieldName) {
    return beginsWithNoCase(fieldName, Email2::kPrivatePrefix) || beginsWithNoCase(fieldName, "ZVZ-") ||
           equalsNoCase(fieldName, "X-UIDL");
}

// Writing refreshes the type and the transfer encoding by itself.
MimeHeader& Email2::editHeader(const char* fieldName) {
    // Called for its effect: due recipient fields are written now, so that they can't be written
    // over the caller's edit later on.
    header();
    m_common.m_numChanges++;
    // The node stays unmarked for these. Code that changes the type calls noteChange() itself
    // where that matters.
    if (isOurNote(fieldName) || isOneOf(fieldName, {"Content-Type", "Content-Transfer-Encoding"})) return m_header;
    m_isChanged = true;
    // m_received holds the message as it came and belongs to the whole tree, so a new disposition
    // on one node drops it for the others too.
    if (equalsNoCase(fieldName, "Content-Disposition")) m_common.m_received.reset();
    return m_header;
}

void Email2::replaceField(const char* name, const char* value) {
    LogNull log;
    editHeader(name).replaceMimeFieldUtf8(name, value, log);
}

// Appends to `out`, so a caller who wants the value alone must pass an empty buffer. A missing
// field leaves `out` as it was.
bool Email2::getHeaderFieldUtf8(const char* name, StringBuffer& out) const {
    const MimeField* const field = header().getMimeFieldByName(name);
    if (!field) return false;
    StringBuffer value(field->getValueSb());
    LogNull log;
    // Address lists stay encoded. Decoding =?utf-8?Q?Doe=2C_J?= gives "Doe, J", and its comma
    // would then look like the one between two addresses.
    if (field->getKind() != MimeField::kAddressList && hasQBIndicators(textOf(value)))
        ContentCoding::QB_DecodeToUtf8(value, log);
    return out.append(value);
}

void Email2::getQBEncodedMimeHeader(StringBuffer& out, LogBase& log) const {
    header().getMimeHeader(out, nullptr, get_charset_codepage(), false, log);
}

void Email2::supplyTermValue(const char* term, StringBuffer& out) {
    if (equalsNoCase(textOf(term), "body")) {
        getEffectiveText(out);
    } else {
        getHeaderFieldUtf8(term, out);
    }
}

// ---- Setting and removing ----

// False for a field that means nothing to the node.
bool Email2::setMeaningfulField(const char* name, const char* value, bool atFront) {
    // The trimmed name picks the branch, so " date " is taken for Date. Each branch goes through
    // the setter that keeps the node's member and the header field in step.
    const Text field = trimmed(name);
    if (equalsNoCase(field, "Date")) {
        setDate(value, true);
    } else if (equalsNoCase(field, "From")) {
        setFromFullUtf8(value);
    } else if (equalsNoCase(field, "Reply-To")) {
        setReplyToUtf8(value);
    } else if (equalsNoCase(field, "Content-ID")) {
        setContentId(value);
    } else if (equalsNoCase(field, "Content-Transfer-Encoding")) {
        setContentEncodingNonRecursive(value);
    } else if (equalsNoCase(field, "Content-Type")) {
        LogNull log;
        _zvCharset charset;
        noteChange(true);
        editHeader(name).replaceMimeFieldUtf8_a("Content-Type", value, atFront, false, log);
        // The field keeps the text as given, and the members are then parsed from the same text.
        m_contentType.loadFromMimeHeaderValue(value, charset, log);
        // A file remembers its own code page. The charset of the message takes this one only as
        // long as it has none, so an earlier choice stays.
        if (charset.getCodePage() && m_isFile) m_ownCodePage = charset.getCodePage();
        if (!get_charset_codepage()) m_common.m_charset.copy(charset);
    } else {
        return false;
    }
    return true;
}

void Email2::setHeaderField(const char* name, const char* value, bool atFront) {
    if (!name || !*name) return;
    const StringBuffer line = oneLine(value);
    LogNull log;
    // Without an "@" the value is just a display name: "Sales" goes to setFromName and into the
    // field as it stands, past the address parsing of setFromFullUtf8.
    if (equalsNoCase(name, "From") && !line.containsChar('@')) {
        setFromName(line.getString());
        replaceField("From", line.getString());
    } else if (!setMeaningfulField(name, line.getString(), atFront)) {
        editHeader(name).replaceMimeFieldUtf8_a(stringOf(trimmed(name)).getString(), line.getString(), atFront, true,
                                                log);
    }
}

void Email2::addHeaderField2(const char* name, const char* value, bool atFront) {
    if (!name || !*name) return;
    const StringBuffer line = oneLine(value);
    LogNull log;
    // A node has one member for each meaningful field, so a second Date replaces the first. Other
    // names go on to addMimeField.
    if (!setMeaningfulField(name, line.getString(), false))
        editHeader(name).addMimeField(name, line.getString(), atFront, log);
}

// The members that mirror a field are cleared along with it, otherwise the next refresh from them
// would bring it back. That happens even if the header lacks the field, since the members may be
// set without it.
void Email2::removeHeaderField(const char* name) {
    const Text field = textOf(name);
    // The test keeps editHeader from counting and marking a change when there is nothing to
    // remove.
    if (hasHeaderField(name)) editHeader(name).removeMimeField(name, true);
    if (equalsNoCase(field, "To")) recipients(kTo).removeAllObjects();
    if (equalsNoCase(field, "Cc")) recipients(kCc).removeAllObjects();
    if (equalsNoCase(field, "From")) m_from.clearEmailAddress();
    if (equalsNoCase(field, "Content-ID")) m_contentId.clear();
    if (equalsNoCase(field, "Content-Type")) {
        noteChange(true);
        m_contentType.clear();
    }
    if (equalsNoCase(field, "Content-Transfer-Encoding")) m_encoding.clear();
    if (equalsNoCase(field, "Content-Disposition")) {
        m_disposition.clear();
        m_filename.clear();
    }
}

// The prefix itself passes isOurNote, so the removal doesn't mark the node as changed.
void Email2::removePrivateFields() { ::removePrivateFields(editHeader(kPrivatePrefix)); }

void Email2::setPrivateFields(const char* lines) {
    LogNull log;
    MimeHeader fields;
    fields.loadWholeText(lines, sizeOf(lines), kUtf8, nullptr, log);
    // After the parsing and before the adding, or the new fields would go as well. It also runs
    // editHeader, which is why the loop may append to m_header directly.
    removePrivateFields();
    // Cloned, because `fields` is a local and goes at the end with what it holds.
    for (int i = 0; i < fields.getNumFields(); i++) m_header.appendMimeField(fields.getMimeField(i)->cloneMimeField());
}

// ---- Date and identifiers ----

void Email2::setDate(const char* rfc822, bool writeHeader) {
    LogNull log;
    // A date that is handed in isn't our own, so renewDate leaves it alone. resetDate sets the
    // flag again after this call.
    m_isOwnDate = false;
    m_isDated = _zvDateParser::parseRFC822Date(rfc822, m_date, log);
    // The field gets the text even if it didn't parse; m_isDated is false then. The loader passes
    // false, because its text comes from the header.
    if (writeHeader) replaceField("Date", rfc822);
}

// `out` is filled in either case, but means something only when the result is true.
bool Email2::getDate(ZelvaneSysTime& out) const {
    out.copyFrom(m_date);
    return m_isDated;
}

void Email2::resetDate() {
    StringBuffer now;
    _zvDateParser::generateCurrentDateRFC822(now);
    setDate(now.getString(), true);
    m_isOwnDate = true;
}

void Email2::renewDate() {
    // Only a date that resetDate made, and that is still in the header, moves on to the present
    // time.
    if (m_isOwnDate && hasHeaderField("Date")) resetDate();
}

// Expects an id that was opened with an angle bracket. The host is cut down to ASCII letters and
// digits, and a name of which nothing remains becomes "unknown".
static void closeWithHost(StringBuffer& id) {
    StringBuffer host;
    Psdk::getComputerName(host);
    host.toAlphaNumUsAscii();
    id.append3("@", host.getSize() ? host.getString() : "unknown", ">");
}

bool Email2::generateMessageID(LogBase& log) {
    DataBuffer random;
    // Twenty bytes make forty hex digits before the host. On failure the old Message-ID stays, as
    // nothing has been written yet.
    if (!ZelvaneRand::randomBytes(20, random))
        return failWith(log, "Failed to generate random bytes for email Message-ID");
    StringBuffer id("<");
    random.toHexString(id);
    closeWithHost(id);
    replaceField("Message-ID", id.getString());
    return true;
}

bool Email2::generateContentId(LogBase& log) {
    StringBuffer id("<CID-");
    if (!ZelvaneUuid::appendUuid(id)) return false;
    closeWithHost(id);
    if (log.m_verboseLogging) log.LogDataSb("generatedContentId", id);
    setContentId(id.getString());
    return true;
}

void Email2::setContentId(const char* id) {
    m_contentId.setString(id);
    replaceField("Content-ID", getContentId());
}

// Each bracket is taken off by itself, so an id with only one of them comes out bare too.
void Email2::getBareContentId(StringBuffer& out) const {
    Text id = trimmed(textOf(m_contentId));
    if (beginsWith(id, "<")) id.remove_prefix(1);
    if (endsWith(id, ">")) id.remove_suffix(1);
    assign(out, id);
}

// ---- The type ----

void Email2::setContentTypeUtf8(const char* type, const TypeSettings& parameters) {
    _zvContentType fresh;  // the arguments may lie in the old one
    fresh.clear();
    Text mediaType = textOf(type);
    // An empty type means the present one, and text/plain if there is none. Parameters that aren't
    // passed are dropped, since `fresh` starts out clear.
    if (mediaType.empty()) mediaType = textOf(getContentType());
    if (mediaType.empty()) mediaType = "text/plain";
    setLowerCase(fresh.m_mediaType, mediaType);
    assign(fresh.m_name, trimmed(textOf(parameters.name)));
    fresh.m_protocol.set(parameters.protocol);
    fresh.m_micalg.set(parameters.micalg);
    fresh.m_smimeType.set(parameters.smimeType);
    noteChange(true);
    m_contentType.copyFrom(fresh);
    // After the copy, because the question is whether the new type is a multipart, and that one
    // has no boundary yet.
    if (isMultipart()) BoundaryGen::generateBoundary(m_contentType.m_boundary);
    refreshContentTypeHeader();
}

void Email2::setTypeField(const _zvCharset& charset, bool usAsciiDefault) {
    StringBuffer value;
    if (*getContentType()) m_contentType.buildMimeHeaderValue(value, charset, usAsciiDefault, true);
    replaceField("Content-Type", value.getString());
}

// Rebuilds the field from m_contentType, so it has to follow each change of that member. A file
// names its own code page or none, without the us-ascii default, as its bytes needn't match the
// charset of the message.
void Email2::refreshContentTypeHeader() {
    if (!m_isFile) return setTypeField(m_common.m_charset, true);
    _zvCharset own;
    if (m_ownCodePage) own.setByCodePage(m_ownCodePage);
    setTypeField(own, false);
}

void Email2::setName(const char* name) {
    noteChange(true);
    m_contentType.m_name.setString(name);
    refreshContentTypeHeader();
}

void Email2::setMicalg(const char* hashName) {
    m_contentType.m_micalg.set(stringOf(trimmed(textOf(hashName))));
    refreshContentTypeHeader();
}

void Email2::labelUtf8() {
    const Text body = textOf(m_body);
    // A label that is there wins, whatever the bytes look like. Pure ASCII gets none, and 8-bit
    // text gets one only if it reads as Unicode.
    const bool hasLabel = m_ownCodePage || contains(getContentType(), "charset=");
    if (typeBeginsWith("text/") && !hasLabel && !is7bit(body) && isUnicodeText(body)) setOwnCodePage(kUtf8);
}

void Email2::setOwnCodePage(int codePage) {
    noteChange(true);
    m_ownCodePage = codePage;
    refreshContentTypeHeader();
}

void Email2::getTypeFromExtension(const char* lowerCase, StringBuffer& out) {
    // The table has pairs, the type and then its extension, and ends at an empty type. The first
    // match counts; without one `out` stays as it is.
    for (int i = 0; *zvMimeContentType(i); i += 2) {
        const char* extension = zvMimeContentType(i + 1);
        // The first characters are compared exactly, so "PDF" would miss an entry "pdf": the
        // argument must be in lower case.
        if (*extension != *lowerCase || !equalsNoCase(extension, lowerCase)) continue;
        out.append(zvMimeContentType(i));
        return;
    }
}

// ---- Transfer encoding ----

void Email2::setContentEncodingNonRecursive(const char* encoding) {
    m_encoding.setString(encoding);
    m_encoding.trim2();
    replaceField("Content-Transfer-Encoding", getContentEncoding());
}

// Goes through the whole tree, but only texts and EDIFACT take the encoding. Pictures and
// multiparts keep theirs.
void Email2::setContentEncodingRecursive(const char* encoding) {
    if (typeBeginsWith("text/") || contains(getContentType(), "edifact")) setContentEncodingNonRecursive(encoding);
    for (int i = 0; i < getNumParts(); i++) getPart(i)->setContentEncodingRecursive(encoding);
}

void Email2::setEncodingViaCodePage(int codePage) {
    // 936 lies in the first range and gives base64, 1252 lies in neither and gives
    // quoted-printable, and so does 0. Quoted-printable spends three characters on an 8-bit byte,
    // base64 four on three bytes, which pays where most bytes are 8-bit.
    const bool isEastAsian = (codePage >= 932 && codePage <= 950) || (codePage >= kIso2022Jp && codePage <= 54936);
    const char* const forOtherLetters = isEastAsian ? "base64" : "quoted-printable";
    setContentEncodingNonRecursive(codePage == kUsAscii ? "7bit" : forOtherLetters);
}

// ---- Disposition and file name ----

void Email2::setContentDispositionUtf8(const char* disposition, const char* filename) {
    m_disposition.setString(disposition);
    m_filename = oneLine(filename);
    StringBuffer value(m_disposition);
    if (m_filename.getSize()) {
        if (value.getSize() == 0) value.append("inline");  // the field can't begin with a parameter
        value.append("; filename=");
        // Quoted, so that a name with blanks or semicolons stays one parameter: attachment;
        // filename="a b.txt".
        appendQuoted(value, textOf(m_filename));
    }
    replaceField("Content-Disposition", value.getString());
}

void Email2::getFilenameUtf8(StringBuffer& out) const {
    // The order is file name, name of the type, a Content-Location with a dot in it, and last a
    // made-up name such as attachedFile.dat. setString below overwrites a location that had no
    // dot.
    out.setString(m_filename.getSize() ? m_filename : m_contentType.m_name);
    if (out.getSize() == 0 && !(getHeaderFieldUtf8("Content-Location", out) && out.containsChar('.'))) {
        const char* extension = zvContentTypeToExtension(getContentType());
        out.setString("attachedFile.");
        out.append(extension ? extension : "dat");
    }
    LogNull log;
    if (hasQBIndicators(textOf(out))) ContentCoding::QB_DecodeToUtf8(out, log);
    // These are the escape sequences of ISO-2022-JP, which some names carry raw, without an
    // encoded word around them.
    if (out.containsSubstring("\x1B$B") || out.containsSubstring("\x1B(B"))
        out.convertEncoding(kIso2022JpAnyForm, kUtf8, log);
}

// ---- Encoded words ----

static Text withoutByteOrderMark(const DataBuffer& data, const char* charset) {
    const Text text = textOf(data);
    // The result points into `data`, which must outlive it. The mark is cut off only for utf-8,
    // where it is these three bytes.
    return equalsNoCase(textOf(charset), "utf-8") && beginsWith(text, "\xEF\xBB\xBF") ? text.substr(3) : text;
}

void Email2::bEncodeData(const DataBuffer& data, const char* charset, StringBuffer& out) {
    const Text text = withoutByteOrderMark(data, charset);
    ContentCoding::bEncodeData2(text.data(), sizeOf(text), charset, out);
}

void Email2::qEncodeData(const DataBuffer& data, const char* charset, StringBuffer& out) {
    const Text text = withoutByteOrderMark(data, charset);
    ContentCoding coding;
    // A bare comma separates entries in an address list, so it is written as =2C.
    coding.m_encodeCommas = true;
    coding.qEncodeData2(text.data(), sizeOf(text), charset, out);
}
