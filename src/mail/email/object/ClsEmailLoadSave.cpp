// Whole messages, in and out.
#include <algorithm>

#include "core/files/FileSys.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReplacingOutput.h"
#include "core/strings/ConvertText.h"
#include "mail/email/object/ClsEmailCall.h"
#include "mime/entity/MessageText.h"
#include "mime/entity/MimeMessage2.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

using namespace mimetext;

// ---- Loading MIME ----

void ClsEmail::checkFixAltRelatedNesting(LogBase& log) {
    CritSecExitor lock(this);
    m_root->checkFixAltRelatedNesting(log);
}

void ClsEmail::checkFixRelMixNesting(LogBase& log) {
    CritSecExitor lock(this);
    m_root->checkFixRelMixNesting(log);
}

static Email2* withNestingFixed(Email2* tree, LogBase& log) {
    if (tree) tree->checkFixAltRelatedNesting(log);
    if (tree) tree->checkFixRelMixNesting(log);
    return tree;
}

static void dropByteOrderMark(DataBuffer& bytes) {
    if (bytes.getSize() > 3 && beginsWith(textOf(bytes), "\xEF\xBB\xBF")) bytes.removeHead(3);
}

static void checkRemoveHeaderNulls(DataBuffer& bytes, const LogBase& log) {
    const size_t end = log.hasOption("RemoveHdrNulls") ? find(textOf(bytes), "\r\n\r\n") : npos;
    if (end != npos) std::replace(bytes.getData2(), bytes.getData2() + end, 0, int{' '});
}

bool ClsEmail::setFromMimeText(StringBuffer& text, bool clearInput, SystemCerts& certs, bool detect8bit, LogBase& log) {
    LogContextExitor context(log, "setFromMimeText");
    const Email2::Loading how{&certs, clearInput, detect8bit && !is7bit(textOf(text))};
    return replaceTree([&](_zvEmailCommon& common) {
               return withNestingFixed(Email2::createFromMimeText2(common, text, how, log), log);
           }) ||
           failWith(log, "Failed to create email object from MIME text");
}

bool ClsEmail::loadText(const XString& text) {
    // Without clearInput it is only read.
    return getSystemCertsPtr() &&
           setFromMimeText(const_cast<StringBuffer&>(text.getUtf8Sb()), false, *getSystemCertsPtr(), true, m_log);
}

bool ClsEmail::setFromMimeBytes(DataBuffer& bytes, const char* charset, SystemCerts* unwrapWith, LogBase& log) {
    dropByteOrderMark(bytes);
    checkRemoveHeaderNulls(bytes, log);
    if (*charset) log.LogData("mimeBytesCharset", charset);
    const int codePage = *charset ? codePageOf(charset) : 0;
    DataBuffer converted;
    const bool converts = codePage && codePage != kUtf8;
    if (converts) convertText(codePage, kUtf8, bytes.getData2(), bytes.getSize(), converted, &log);
    return !converted.isIncomplete() && replaceTree([&](_zvEmailCommon& common) {
        Email2* tree =
            Email2::createFromMimeDb(common, converts ? converted : bytes, {unwrapWith, true, codePage != 0}, log);
        if (converts && common.m_received) common.m_received = EntitySource::create(bytes);
        return withNestingFixed(tree, log);
    });
}

ClsEmail* ClsEmail::createFromMime(DataBuffer& bytes, SystemCerts& certs, LogBase& log) {
    LogContextExitor context(log, "createFromMime", log.m_verboseLogging);
    dropByteOrderMark(bytes);
    return createNewClsEm(onFreshCommon([&](_zvEmailCommon& common) {
        return Email2::createFromMimeDb(common, bytes, {&certs, true}, log);
    }));
}

bool ClsEmail::loadEml2(const XString& path, bool unwrap, SystemCerts& certs, LogBase& log) {
    LogContextExitor context(log, "loadEml2");
    log.LogDataX("emlPath", path);
    DataBuffer bytes;
    if (!bytes.loadFileX(path, log)) return false;
    if (bytes.empty()) return failWith(log, "The file is empty.");
    if (bytes.getSize() > 4 && beginsWith(textOf(bytes), "\xFF\xFE") && bytes.byteAt(3) == 0) {
        log.LogInfo("Converting from unicode...");
        DataBuffer utf8;
        convertText(kUtf16, kUtf8, bytes.getDataAt2(2), bytes.getSize() - 2, utf8, &log);
        if (utf8.isIncomplete()) return false;
        bytes.takeData(utf8);
    }
    return setFromMimeBytes(bytes, "", unwrap ? &certs : nullptr, log);
}

bool ClsEmail::SetFromMimeText(const XString& mime) {
    MethodCall call(*this, "SetFromMimeText");
    return call.ends(loadText(mime));
}

bool ClsEmail::SetFromMimeSb(ClsStringBuilder& mime) {
    MethodCall call(*this, "SetFromMimeSb");
    return call.ends(loadText(mime.m_str));
}

bool ClsEmail::SetFromMimeBytes(DataBuffer& mime) { return SetFromMimeBytes2(mime, XString()); }

bool ClsEmail::SetFromMimeBytes2(DataBuffer& mime, const XString& charset) {
    MethodCall call(*this, "SetFromMimeBytes");
    return call.ends(setFromMimeBytes(mime, charset.getUtf8(), getSystemCertsPtr(), m_log));
}

bool ClsEmail::SetFromMimeBd(ClsBinData& mime) {
    MethodCall call(*this, "SetFromMimeBd");
    return call.ends(setFromMimeBytes(mime.m_data, "", getSystemCertsPtr(), m_log));
}

bool ClsEmail::LoadEml(const XString& pathOrMime) {
    constexpr unsigned int kLongestPath = 1000;
    MethodCall call(*this, "LoadEml");
    if (pathOrMime.getSizeUtf8() > kLongestPath || containsNoCase(pathOrMime.getUtf8(), "MIME-Version:"))
        return call.ends(loadText(pathOrMime));
    return call.ends(getSystemCertsPtr() && loadEml2(pathOrMime, true, *getSystemCertsPtr(), m_log));
}

// ---- Loading XML ----

// Text is unwrapped and has its nesting fixed; a file is taken as it was saved.
bool ClsEmail::loadXmlText(const StringBuffer& xml, SystemCerts* unwrapWith, LogBase& log) {
    const std::unique_ptr<MimeMessage2> entity(MimeMessage2::createMimeFromXml(xml, "mime_message", false, log));
    if (!entity) return failWith(log, "The XML holds no e-mail or MIME entity.");
    return replaceTree([&](_zvEmailCommon& common) {
        Email2* tree = Email2::createFromMimeObject2(common, *entity, unwrapWith, log);
        if (tree) tree->clearBccFromHeader();
        return unwrapWith ? withNestingFixed(tree, log) : tree;
    });
}

bool ClsEmail::loadXml(const XString& path, LogBase& log) {
    LogContextExitor context(log, "loadEmailXml");
    log.LogDataX("xmlFilePath", path);
    StringBuffer xml;
    return xml.loadFromFile(path, &log) && loadXmlText(xml, nullptr, log);
}

bool ClsEmail::setFromXmlText(const XString& xml, LogBase& log) {
    CritSecExitor lock(this);
    return loadXmlText(xml.getUtf8Sb(), getSystemCertsPtr(), log);
}

bool ClsEmail::LoadXml(const XString& path) {
    MethodCall call(*this, "LoadXml");
    return call.ends(loadXml(path, m_log));
}

bool ClsEmail::LoadXmlString(const XString& xml) {
    MethodCall call(*this, "LoadXmlString");
    return call.ends(setFromXmlText(xml, m_log));
}

bool ClsEmail::SetFromXmlText(const XString& xml) {
    MethodCall call(*this, "SetFromXmlText");
    return call.ends(setFromXmlText(xml, m_log));
}

// ---- Writing MIME ----

bool ClsEmail::getMimeSb3(StringBuffer& out, const char* skipPrefix, LogBase& log) const {
    CritSecExitor lock(this);
    m_root->safeguardBodies();
    return m_root->assembleMimeBody2(out, {skipPrefix}, log);
}

bool ClsEmail::getSendersCopy(StringBuffer& out, const char* skipPrefix, LogBase& log) const {
    CritSecExitor lock(this);
    StringBuffer recipients;
    if (!m_root->hasHeaderField("Bcc")) m_root->getAllRecipients(Email2::kBcc, recipients);
    if (recipients.getSize()) m_root->addHeaderField2("Bcc", recipients.getString());
    const bool isAsReceived = m_root->getMimeAsReceived(false, out);
    if (isAsReceived && !contains(textOf(out), '\0') && out.countLoneLineEnds()) out.toCRLF();
    const bool ok = isAsReceived ? !out.isIncomplete() : getMimeSb3(out, skipPrefix, log);
    if (recipients.getSize()) m_root->clearBccFromHeader();
    return ok;
}

bool ClsEmail::getMimeText(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    StringBuffer text;
    if (!getMimeSb3(text, nullptr, log)) return false;
    DataBuffer mime;
    mime.takeString(text);
    if (!messageToText(mime)) return false;
    log.LogDataUint32("mimeSize", mime.getSize());
    return out.isEmpty() ? out.takeFromUtf8Db(mime) : out.appendUtf8N(textOf(mime).data(), mime.getSize());
}

bool ClsEmail::_toString(XString& out) const {
    LogNull log;
    out.clear();
    return getMimeText(out, log);
}

bool ClsEmail::GetMime(XString& out) {
    MethodCall call(*this, "GetMime");
    out.clear();
    return getMimeText(out, m_log);
}

bool ClsEmail::GetMimeSb(ClsStringBuilder& out) {
    MethodCall call(*this, "GetMimeSb");
    return getMimeText(out.m_str, m_log);
}

bool ClsEmail::getMimeBinary(DataBuffer& out, LogBase& log) {
    out.clear();
    StringBuffer mime;
    if (!getMimeSb3(mime, Email2::kBounceAddressField, log)) return false;
    out.takeString(mime);
    return true;
}

bool ClsEmail::GetMimeBinary(DataBuffer& out) {
    MethodCall call(*this, "GetMimeBinary");
    return call.ends(getMimeBinary(out, m_log));
}

bool ClsEmail::GetMimeBd(ClsBinData& out) {
    MethodCall call(*this, "GetMimeBd");
    return call.ends(getMimeBinary(out.m_data, m_log));
}

// For the body of another message, whose readers have no business with our notes and the Bcc recipients.
bool ClsEmail::getMimeToEnclose(StringBuffer& out) const {
    CritSecExitor lock(this);
    const OwnedEmail copy(m_root->clone_v3(true));
    if (!copy) return false;
    copy->clearBccFromHeader();
    copy->removePrivateFields();
    copy->safeguardBodies();
    LogNull log;
    return copy->assembleMimeBody2(out, {Email2::kPrivatePrefix}, log);
}

bool ClsEmail::SaveEml(const XString& path) {
    MethodCall call(*this, "SaveEml");
    const StringBuffer filename = trimmedText(path);
    if (filename.getSize() == 0) return failWith(m_log, "The filename parameter is missing");
    m_log.LogDataSb("filename", filename);
    ReplacingOutput file;
    if (!file.create(filename.getString(), m_log)) return failWith(m_log, "Failed to create EML file.");
    _zvIoParams io;
    StringBuffer received;
    const bool written = file.close(m_root->getMimeAsReceived(true, received)
                                        ? file.writeBytes(received.getString(), received.getSize(), io, m_log)
                                        : !received.isIncomplete() && m_root->assembleMimeBody2(file, {}, io, m_log),
                                    m_log);
    m_root->removeHeaderField("X-Unsent");
    return written || failWith(m_log, "Failed to write EML file.");
}

// ---- Writing XML ----

bool ClsEmail::getXmlSb(bool withDeclaration, StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_root->getEmailXml(withDeclaration, out, log);
}

bool ClsEmail::GetXml(XString& out) {
    MethodCall call(*this, "GetXml");
    return getXmlSb(true, emptiedText(out), m_log);
}

bool ClsEmail::SaveXml(const XString& path) {
    MethodCall call(*this, "SaveXml");
    const StringBuffer filename = trimmedText(path);
    if (filename.getSize() == 0) return call.ends(failWith(m_log, "The filename parameter is missing"));
    StringBuffer xml;
    return call.ends(getXmlSb(true, xml, m_log) &&
                     FileSys::writeFileUtf8(filename.getString(), xml.getString(), xml.getSize(), &m_log));
}
