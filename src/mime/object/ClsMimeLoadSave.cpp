// Whole entities, in and out.
#include <memory>

#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/ConvertText.h"
#include "mime/header/MimeText.h"
#include "mime/object/ClsMimeCall.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

using namespace mimetext;

// ---- Loading MIME ----

// Form data arrive like that: their header was the HTTP request's.
static bool isHeadless(Text text, Text& boundary) {
    text = trimmedLeft(text);
    // Only a text that starts with "--" and has a line end after it counts as headless. For
    // "--abc\r\n" the line ends at 5, and the boundary is the 3 characters from 2 on: "abc".
    const size_t end = beginsWith(text, "--") ? text.find_first_of("\r\n") : npos;
    if (end != npos) boundary = text.substr(2, end - 2);
    return end != npos;
}

static bool parse(MimeMessage2& root, Text text, bool isText, LogBase& log) {
    // Declared outside the if because text points into it from there on, until loadMimeComplete2
    // has returned.
    DataBuffer withHeader;
    if (Text boundary; isHeadless(text, boundary)) {
        log.LogInfo(isText ? "MIME has no header.  Auto-detecting boundary string (1)"
                           : "MIME has no header.  Auto-detecting boundary string (2)");
        StringBuffer quoted;
        appendQuoted(quoted, boundary);
        log.LogDataSb("boundary", quoted);
        withHeader.appendStr("Content-Type: multipart/mixed;\r\n\tboundary=");
        withHeader.append(quoted);
        // The first line break ends the field, the second is the blank line that closes the
        // header. Without it the first boundary line would be read as part of the header.
        withHeader.appendStr("\r\n\r\n");
        append(withHeader, trimmedLeft(text));
        if (withHeader.isIncomplete()) return false;
        text = textOf(withHeader);
    }
    // The last flag is set only for text with bytes above 0x7F. Input that came in as bytes never
    // sets it.
    return root.loadMimeComplete2(text.data(), sizeOf(text), isText, log, isText && !is7bit(text));
}

bool ClsMime::loadText(const StringBuffer& text, LogBase& log) {
    // parse writes into *m_part, so initNew has to succeed first.
    return initNew() && parse(*m_part, textOf(text), true, log);
}

// Common end of the loaders for bytes and files. It may change the caller's buffer: LoadMimeBytes
// and LoadMimeBd pass theirs straight in, and DropUtf16NullBytes removes the zeros in place.
bool ClsMime::loadMimeBinary(DataBuffer& bytes, LogBase& log) {
    CritSecExitor lock(this);
    if (m_log.hasOption("DropUtf16NullBytes")) bytes.removeByteValue(0);
    // Taken after the removal, which changes the buffer. With the zeros gone the test for UTF-16
    // below can't succeed, so the option and the conversion exclude each other.
    Text text = textOf(bytes);
    DataBuffer utf8;
    // Looks for the little-endian byte order mark and a first character below 256, whose high byte
    // is zero: "F" arrives as FF FE 46 00. MIME starts with such a character, so other data that
    // begin with FF FE mostly fail here.
    if (text.size() > 4 && beginsWith(text, "\xFF\xFE") && text[3] == 0) {
        log.LogInfo("Converting from unicode...");
        // Starts 2 bytes in, past the mark, so that it doesn't become the first character of the
        // header.
        convertText(kUtf16, kUtf8, text.data() + 2, sizeOf(text) - 2, utf8, &log);
        if (utf8.isIncomplete()) return false;
        text = textOf(utf8);
    }
    return initNew() && parse(*m_part, text, false, log);
}

bool ClsMime::LoadMime(const XString& text) {
    MethodCall call(*this, "LoadMime");
    return call.ends(loadText(text.getUtf8Sb(), m_log));
}

bool ClsMime::LoadMimeSb(const ClsStringBuilder& text) {
    MethodCall call(*this, "LoadMimeSb");
    return call.ends(loadText(text.m_str.getUtf8Sb(), m_log));
}

bool ClsMime::LoadMimeBytes(DataBuffer& bytes) {
    MethodCall call(*this, "LoadMimeBytes");
    return call.ends(loadMimeBinary(bytes, m_log));
}

bool ClsMime::LoadMimeBd(ClsBinData& bytes) {
    MethodCall call(*this, "LoadMimeBd");
    return call.ends(loadMimeBinary(bytes.m_data, m_log));
}

bool ClsMime::LoadMimeFile(const XString& path) {
    MethodCall call(*this, "LoadMimeFile");
    m_log.LogDataX("path", path);
    DataBuffer bytes;
    // Returns before loadMimeBinary gets to initNew, so an unreadable file leaves the message
    // loaded earlier in place.
    if (!bytes.loadFileX(path, m_log)) return call.ends(false);
    m_log.LogDataUint32("numMimeBytes", bytes.getSize());
    return call.ends(loadMimeBinary(bytes, m_log));
}

// ---- Writing MIME ----

static bool moveToEnd(StringBuffer& utf8, XString& out) {
    // An empty target takes the buffer over, any other gets the text added behind its own. Callers
    // mustn't use utf8 afterwards, since it may have been given away.
    return out.isEmpty() ? out.takeFromUtf8Sb(utf8) : out.appendSbUtf8(utf8);
}

// Appends and never clears. GetMime, GetEntireBody and _toString empty out first; GetMimeSb
// doesn't, so there the message lands behind the text the builder already holds.
bool ClsMime::appendMimeText(bool bodyOnly, XString& out, LogBase& log) {
    Entity entity(*this, log);
    StringBuffer text;
    return entity && entity->getMimeTextUtf8(text, bodyOnly, log) && moveToEnd(text, out);
}

bool ClsMime::_toString(XString& out) const {
    CritSecExitor lock(this);
    // Uses a log of its own, so that asking for the string doesn't write into m_log.
    LogNull log(m_log);
    out.clear();
    return const_cast<ClsMime*>(this)->appendMimeText(false, out, log);  // finding the entity may move the handle
}

bool ClsMime::GetMime(XString& out) {
    MethodCall call(*this, "GetMime");
    out.clear();
    return call.ends(appendMimeText(false, out, m_log));
}

bool ClsMime::GetMimeSb(ClsStringBuilder& out) {
    MethodCall call(*this, "GetMimeSb");
    return call.ends(appendMimeText(false, out.m_str, m_log));
}

bool ClsMime::GetEntireBody(XString& out) {
    MethodCall call(*this, "GetEntireBody");
    out.clear();
    return call.ends(appendMimeText(true, out, m_log));
}

bool ClsMime::GetEntireHead(XString& out) {
    out.clear();
    return withEntity("GetEntireHead", [&](Entity& entity) {
        StringBuffer header;
        return entity->getQBEncodedHeader(header, m_log) && moveToEnd(header, out);
    });
}

bool ClsMime::getMimeBytes(DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    Entity entity(*this, log);
    return entity && entity->getMimeTextDb(out, false, log);
}

bool ClsMime::GetMimeBytes(DataBuffer& out) {
    MethodCall call(*this, "GetMimeBytes");
    out.clear();
    return call.ends(getMimeBytes(out, m_log));
}

// Hands over the caller's buffer as it stands, without the clear that GetMimeBytes does first.
bool ClsMime::GetMimeBd(ClsBinData& out) {
    MethodCall call(*this, "GetMimeBd");
    return call.ends(getMimeBytes(out.m_data, m_log));
}

bool ClsMime::SaveMime(const XString& path) {
    MethodCall call(*this, "SaveMime");
    m_log.LogDataX("path", path);
    DataBuffer bytes;
    // The whole message is built in memory first, so one that can't be written out never touches
    // the file.
    return call.ends(getMimeBytes(bytes, m_log) && FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log));
}

bool ClsMime::GetStructure(const XString& format, XString& out) {
    // Any format with "xml" somewhere in it, in either case, gives XML; every other value gives
    // the text outline, and none is refused.
    const bool asXml = format.containsSubstringNoCaseUtf8("xml");
    out.clear();
    return withEntity("GetStructure", [&](Entity& entity) {
        StringBuffer outline;
        entity->getMimeStructure(asXml ? MimeMessage2::kStructureAsXml : MimeMessage2::kStructureAsText, 0, outline);
        return moveToEnd(outline, out);
    });
}

// ---- XML ----

bool ClsMime::loadXml(const StringBuffer& xml) {
    // The XML replaces the entity this object stands for, without the initNew of the other
    // loaders. That entity is needed beforehand, because its getUseMmMessage setting decides how
    // the XML is read.
    Entity entity(*this);
    const std::unique_ptr<MimeMessage2> loaded(
        entity ? MimeMessage2::createMimeFromXml(xml, "mime_message", entity->getUseMmMessage(), m_log) : nullptr);
    if (!loaded) return failWith(m_log, "Failed to create MIME from XML", "The XML holds no e-mail or MIME entity.");
    // The XML was read into a separate message, so bad XML never gets this far and the present
    // entity keeps its content. takeMimeMessage moves the content across, and the emptied shell is
    // freed on return.
    entity.reshaped().takeMimeMessage(*loaded);
    return true;
}

bool ClsMime::LoadXml(const XString& xml) {
    MethodCall call(*this, "LoadXml");
    return call.ends(loadXml(xml.getUtf8Sb()));
}

bool ClsMime::LoadXmlFile(const XString& path) {
    MethodCall call(*this, "LoadXmlFile");
    m_log.LogDataX("path", path);
    StringBuffer xml;
    return call.ends(xml.loadFromFile(path, &m_log) && loadXml(xml));
}

bool ClsMime::GetXml(XString& out) {
    out.clear();
    return withEntity("GetXml", [&](Entity& entity) {
        StringBuffer xml;
        return entity->getMimeXml(xml, m_log) && moveToEnd(xml, out);
    });
}

bool ClsMime::SaveXml(const XString& path) {
    return withEntity("SaveXml", [&](Entity& entity) {
        m_log.LogDataX("path", path);
        StringBuffer xml;
        return entity->getMimeXml(xml, m_log) && FileSys::writeFileX(path, xml.getString(), xml.getSize(), &m_log);
    });
}
