// Attachments.
#include <algorithm>
#include <cstring>

#include "core/codings/Uu.h"
#include "core/files/_zvFilePath.h"
#include "core/strings/ConvertText.h"
#include "mail/email/object/ClsEmailCall.h"
#include "objects/ClsBinData.h"

using namespace mimetext;

// ---- Adding ----

bool textToFileBytes(const XString& text, const XString& charsetName, DataBuffer& out, int& codePage, LogBase& log) {
    _zvCharset charset;
    charset.setByName(trimmedText(charsetName).getString());
    codePage = charset.getCodePage();
    return ClsBase::prepInputString(charset, text, out, true, true, false, log);
}

bool ClsEmail::addDataAttachment(const char* filename, const char* contentType, int codePage, const DataBuffer& data) {
    m_log.LogData("filename", filename);
    m_log.LogDataUint32("numBytes", data.getSize());
    if (strpbrk(filename, "/\\") && !_zvFilePath::IsAbsolutePath(filename))  // as in "Offer 3/4.pdf"
        m_log.LogData("warning", "Of the file name, only what stands behind the last \"/\" or \"\\\" is sent.");
    Email2* attachment = Email2::createAttachmentFromDataUtf8(common(), filename, contentType, data);
    if (attachment && codePage) attachment->setOwnCodePage(codePage);
    return m_root->addAttachment(attachment);
}

bool ClsEmail::addFileAttachment(const XString& path, const char* contentType, XString& typeOut) {
    m_log.LogDataX("path", path);
    Email2* attachment = Email2::createAttachmentFromFileX(common(), path, contentType, m_log);
    if (!attachment) m_log.LogError("Failed to create attachment from file.");
    if (!m_root->addAttachment(attachment)) return failWith(m_log, "Failed to add file attachment");
    m_log.LogData("contentType", attachment->getContentType());
    return setText(typeOut, attachment->getContentType());
}

bool ClsEmail::AddFileAttachment(const XString& path, XString& out) {
    MethodCall call(*this, "AddFileAttachment");
    out.clear();
    return call.ends(addFileAttachment(path, nullptr, out));
}

bool ClsEmail::AddFileAttachment2(const XString& path, const XString& contentType) {
    MethodCall call(*this, "AddFileAttachment2");
    XString unused;
    const bool isJustText = equalsNoCase(trimmed(contentType.getUtf8()), "text");
    return call.ends(addFileAttachment(path, isJustText ? "text/plain" : contentType.getUtf8(), unused));
}

bool ClsEmail::AddDataAttachment(const XString& filename, const DataBuffer& data) {
    MethodCall call(*this, "AddDataAttachment");
    return call.ends(addDataAttachment(trimmedText(filename).getString(), nullptr, 0, data));
}

bool ClsEmail::AddDataAttachment2(const XString& filename, const DataBuffer& data, const XString& contentType) {
    MethodCall call(*this, "AddDataAttachment2");
    m_log.LogDataX("contentType", contentType);
    return call.ends(addDataAttachment(filename.getUtf8(), contentType.getUtf8(), 0, data));
}

bool ClsEmail::AddAttachmentBd(const XString& filename, ClsBinData& data, const XString& contentType) {
    MethodCall call(*this, "AddAttachmentBd");
    return call.ends(addDataAttachment(trimmedText(filename).getString(), contentType.getUtf8(), 0, data.m_data));
}

bool ClsEmail::AddStringAttachment(const XString& filename, const XString& text) {
    MethodCall call(*this, "AddStringAttachment");
    return call.ends(addDataAttachment(filename.getUtf8(), nullptr, kUtf8, Utf8Bytes(text)));
}

bool ClsEmail::AddStringAttachment2(const XString& filename, const XString& text, const XString& charset) {
    MethodCall call(*this, "AddStringAttachment2");
    DataBuffer bytes;
    int codePage;
    return call.ends(textToFileBytes(text, charset, bytes, codePage, m_log) &&
                     addDataAttachment(trimmedText(filename).getString(), nullptr, codePage, bytes));
}

// ---- What is known of one ----

int ClsEmail::get_NumAttachments() {
    const PropertyRead read(*this);
    return m_root->getNumAttachments(m_log);
}

int ClsEmail::getNumAttachments() const {
    CritSecExitor lock(this);
    LogNull log;
    return m_root->getNumAttachments(log);
}

Email2* ClsEmail::findAttachment(int index, LogBase& log) const {
    if (Email2* attachment = m_root->getAttachment(index)) return attachment;
    log.LogError("Attachment index out of range.");
    log.LogDataLong("attachmentIndex", index);
    log.LogDataLong("numAttachments", getNumAttachments());
    return nullptr;
}

bool ClsEmail::getAttachmentFilename(int index, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    log.LogDataLong("index", index);
    const Email2* attachment = findAttachment(index, log);
    if (!attachment) return false;
    attachment->getFilenameUtf8(emptiedText(out));
    log.LogDataX("filename", out);
    return !out.isEmpty();
}

bool ClsEmail::GetAttachmentFilename(int index, XString& out) {
    MethodCall call(*this, "GetAttachmentFilename");
    return call.ends(getAttachmentFilename(index, out, m_log));
}

bool ClsEmail::GetAttachmentContentType(int index, XString& out) {
    MethodCall call(*this, "GetAttachmentContentType");
    out.clear();
    const Email2* attachment = findAttachment(index, m_log);
    return attachment && setText(out, attachment->getContentType());
}

bool ClsEmail::GetAttachmentContentID(int index, XString& out) {
    MethodCall call(*this, "GetAttachmentContentID");
    StringBuffer& id = emptiedText(out);
    const Email2* attachment = findAttachment(index, m_log);
    if (attachment) attachment->getBareContentId(id);
    return attachment != nullptr;
}

int ClsEmail::getAttachmentSize(int index, LogBase& log) const {
    CritSecExitor lock(this);
    const Email2* attachment = findAttachment(index, log);
    return attachment
               ? static_cast<int>(std::min<unsigned int>(attachment->getNonMultipartBody3().getSize(), INT32_MAX))
               : -1;
}

int ClsEmail::GetAttachmentSize(int index) {
    MethodCall call(*this, "GetAttachmentSize");
    return getAttachmentSize(index, m_log);
}

bool ClsEmail::GetAttachmentHeader(int index, const XString& name, XString& out) {
    MethodCall call(*this, "GetAttachmentHeader");
    StringBuffer& value = emptiedText(out);
    const Email2* attachment = findAttachment(index, m_log);
    return attachment && ((attachment->getHeaderFieldUtf8(name.getUtf8(), value) && value.getSize()) ||
                          notFound(m_log, "header field", name.getUtf8()));
}

bool ClsEmail::getPartAttr(const Email2* part, const XString& name, const XString& attrName, XString& out) {
    StringBuffer& value = emptiedText(out);
    if (part && part->header().getSubFieldUtf8(name.getUtf8(), attrName.getUtf8(), value)) return true;
    m_log.LogDataX("fieldName", name);
    m_log.LogDataX("attrName", attrName);
    return part && notFound(m_log, "such header field with an attribute", attrName.getUtf8());
}

bool ClsEmail::GetAttachmentAttr(int index, const XString& name, const XString& attrName, XString& out) {
    MethodCall call(*this, "GetAttachmentAttr");
    return call.ends(getPartAttr(findAttachment(index, m_log), name, attrName, out));
}

// ---- Its content ----

const DataBuffer* checkUuDecode(const Email2& node, DataBuffer& decoded, LogBase& log) {
    const DataBuffer& body = node.getNonMultipartBody3();
    if (!equalsNoCase(node.getContentEncoding(), "uuencode") || body.getSize() <= 6 ||
        !beginsWith(textOf(body), "begin "))
        return &body;
    if (!Uu().uu_decode(stringOf(body), decoded)) {
        log.LogError("UU decoding of email body failed.");
        return nullptr;
    }
    log.LogInfo("Successfully UU decoded email body.");
    return &decoded;
}

bool ClsEmail::getAttachmentData(int index, DataBuffer& out, StringBuffer& contentType, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    contentType.clear();
    log.LogDataLong("index", index);
    const Email2* attachment = findAttachment(index, log);
    DataBuffer decoded;
    const DataBuffer* bytes = attachment ? checkUuDecode(*attachment, decoded, log) : nullptr;
    if (!bytes) return false;
    log.LogDataUint32("numBytes", bytes->getSize());
    return contentType.append(attachment->getContentType()) && out.append(*bytes);
}

bool ClsEmail::GetAttachmentData(int index, DataBuffer& out) {
    MethodCall call(*this, "GetAttachmentData");
    StringBuffer type;
    return call.ends(getAttachmentData(index, out, type, m_log));
}

bool ClsEmail::GetAttachmentBd(int index, ClsBinData& out) {
    MethodCall call(*this, "GetAttachmentBd");
    StringBuffer type;
    return call.ends(getAttachmentData(index, out.m_data, type, m_log));
}

// What the bytes show goes before what the caller says.
static int sourceCodePage(const DataBuffer& bytes, int requested, LogBase& log) {
    constexpr unsigned int kLeastToTell = 32;
    const Text text = textOf(bytes);
    if (const int obvious = bytes.detectObviousCodePage(requested); obvious > 0) {
        log.LogDataLong("detectedCodePage", obvious);
        return obvious;
    }
    if (requested == kUtf16 || requested == kUtf16BigEndian) {
        if (text.size() <= kLeastToTell || contains(text, '\0')) return requested;
        log.LogInfo("text has no nulls, unlikely to be utf-16LE/BE");
        return kUtf8;
    }
    // Text in a 7-bit charset with escapes passes for UTF-8, too.
    const bool hasEscapes = !extendsAscii(requested) && is7bit(text) && (requested == kUtf7 || contains(text, '\x1B'));
    return isUtf8(text) && !hasEscapes ? kUtf8 : requested;
}

static bool appendAsUtf8(const DataBuffer& bytes, int codePage, StringBuffer& out, LogBase& log) {
    DataBuffer utf8;
    if (codePage != kUtf8) {
        if (!convertText(codePage, kUtf8, bytes.getData2(), bytes.getSize(), utf8, &log))
            log.LogError("charset conversion to utf-8 was not perfect.");
    } else if (isUtf8(textOf(bytes))) {
        utf8.borrowData(bytes.getData2(), bytes.getSize());
    } else {
        log.LogInfo("Not valid utf-8.");
        for (int guess : {1252, 1250, 1251, 1254, 1255, 1253, 932, 1200, 1201}) {
            utf8.clear();
            if (convertWhole(guess, kUtf8, textOf(bytes), utf8)) break;
        }
    }
    const Text text = textOf(utf8);
    return !utf8.isIncomplete() && append(out, beginsWith(text, "\xEF\xBB\xBF") ? text.substr(3) : text);
}

bool ClsEmail::getAttachmentString(int index, const XString& charset, bool crlf, XString& out, LogBase& log) const {
    StringBuffer& text = emptiedText(out);
    log.LogDataX("charset", charset);
    const int requested = codePageOf(charset.getUtf8());
    if (!requested) log.LogInfo("Unrecognized charset, assuming utf-8.");
    DataBuffer bytes;
    StringBuffer type;
    if (!getAttachmentData(index, bytes, type, log) ||
        !appendAsUtf8(bytes, sourceCodePage(bytes, requested ? requested : kUtf8, log), text, log))
        return false;
    if (crlf) text.toCRLF();
    return true;
}

bool ClsEmail::GetAttachmentString(int index, const XString& charset, XString& out) {
    MethodCall call(*this, "GetAttachmentString");
    return call.ends(getAttachmentString(index, charset, false, out, m_log));
}

bool ClsEmail::GetAttachmentStringCrLf(int index, const XString& charset, XString& out) {
    MethodCall call(*this, "GetAttachmentStringCrLf");
    return call.ends(getAttachmentString(index, charset, true, out, m_log));
}

// ---- Changing and removing ----

bool ClsEmail::SetAttachmentFilename(int index, const XString& filename) {
    MethodCall call(*this, "SetAttachmentFilename");
    m_log.LogDataX("filename", filename);
    Email2* attachment = findAttachment(index, m_log);
    if (!attachment) return false;
    attachment->setFilenameUtf8(filename.getUtf8());
    if (*attachment->getName()) attachment->setName(filename.getUtf8());
    return true;
}

bool ClsEmail::SetAttachmentCharset(int index, const XString& charset) {
    MethodCall call(*this, "SetAttachmentCharset");
    Email2* attachment = findAttachment(index, m_log);
    if (attachment) attachment->setOwnCodePage(codePageOf(charset.getUtf8()));
    return attachment != nullptr;
}

bool ClsEmail::SetAttachmentDisposition(int index, const XString& disposition) {
    MethodCall call(*this, "SetAttachmentDisposition");
    m_log.LogDataLong("index", index);
    m_log.LogDataX("disposition", disposition);
    Email2* attachment = findAttachment(index, m_log);
    if (attachment) attachment->setContentDisposition1(disposition.getUtf8());
    return attachment != nullptr;
}

void ClsEmail::AddAttachmentHeader(int index, const XString& name, const XString& value) {
    MethodCall call(*this, "AddAttachmentHeader");
    if (Email2* attachment = m_root->getAttachment(index))
        return attachment->setHeaderField(name.getUtf8(), value.getUtf8());
    m_log.LogError("Failed to find attachment sub-part.");
}

bool ClsEmail::DropSingleAttachment(int index) {
    MethodCall call(*this, "DropSingleAttachment");
    if (m_root->getAttachment(index) && m_root->dropSingleAttachment(index, m_log)) return call.ends(true);
    m_log.LogError("No attachment at the given index.");
    m_log.LogDataLong("index", index);
    m_log.LogDataLong("num_attachments", getNumAttachments());
    return call.ends(false);
}

void ClsEmail::DropAttachments() {
    MethodCall call(*this, "DropAttachments");
    m_root->dropAttachments();
}

void ClsEmail::RemoveAttachmentPaths() {
    CritSecExitor lock(this);
    m_root->removeAttachmentPaths();
}
