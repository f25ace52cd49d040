// Header fields, the date and the charset.
#include "core/codings/ContentCoding.h"
#include "core/strings/ConvertText.h"
#include "core/time/_zvDateParser.h"
#include "mail/email/object/ClsEmailCall.h"
#include "objects/ClsDateTime.h"

using namespace mimetext;

bool appendInCharset(Text utf8, const char* charset, DataBuffer& out, LogBase& log) {
    const int codePage = codePageOf(charset);
    if (codePage == 0 || codePage == kUtf8) return append(out, utf8);
    convertText(kUtf8, codePage, utf8.data(), sizeOf(utf8), out, &log);
    return !out.isIncomplete();
}

// ---- As they are kept ----

bool ClsEmail::hasHeaderField(const char* name) const {
    CritSecExitor lock(this);
    return m_root->hasHeaderField(name);
}

bool ClsEmail::_getHeaderFieldUtf8(const char* name, StringBuffer& out) const {
    CritSecExitor lock(this);
    return m_root->getHeaderFieldUtf8(name, out);
}

static bool readField(const Email2& node, const char* name, StringBuffer& out, LogBase& log) {
    const StringBuffer bare = stringOf(trimmed(textOf(name)));
    if (bare.getSize() == 0) return failWith(log, "Field name is missing");
    if (node.getHeaderFieldUtf8(bare.getString(), out)) return true;
    log.LogError("Header field does not exist");
    log.LogDataSb("fieldName", bare);
    return false;
}

bool ClsEmail::getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return readField(*m_root, name, out, log);
}

bool ClsEmail::getField(const char* name, XString& out) const { return _getHeaderFieldUtf8(name, emptiedText(out)); }

void ClsEmail::setField(const char* name, const char* value) {
    CritSecExitor lock(this);
    m_root->setHeaderField(name, value);
}

void ClsEmail::addField(const char* name, const char* value, bool replace, LogBase& log) {
    CritSecExitor lock(this);
    m_root->chooseCharsetIfNecessaryX(XString(value), log);
    if (equalsNoCase(trimmed(name), "Content-Transfer-Encoding")) {
        m_root->setContentEncodingRecursive(value);
    } else if (replace) {
        m_root->setHeaderField(name, value, m_prependHeaders);
    } else {
        m_root->addHeaderField2(name, value, m_prependHeaders);
    }
}

void ClsEmail::addHeaderField(const char* name, const char* value, LogBase& log) { addField(name, value, true, log); }

void ClsEmail::removeHeaderField(const char* name) {
    CritSecExitor lock(this);
    m_root->removeHeaderField(name);
}

// ---- Any field ----

bool ClsEmail::get_PrependHeaders() { return m_prependHeaders; }
void ClsEmail::put_PrependHeaders(bool on) { m_prependHeaders = on; }

void ClsEmail::get_Header(XString& out) {
    const PropertyRead read(*this);
    m_root->getQBEncodedMimeHeader(emptiedText(out), m_log);
}

int ClsEmail::get_NumHeaderFields() {
    CritSecExitor lock(this);
    return m_root->header().getNumFields();
}

bool ClsEmail::GetHeaderFieldName(int index, XString& out) {
    MethodCall call(*this, "GetHeaderFieldName");
    m_root->header().getFieldNameUtf8(index, emptiedText(out));
    return true;
}

// All others were decoded when they were set, and what came of that is text.
static void decodeIfAddresses(const MimeField* field, StringBuffer& value, LogBase& log) {
    if (field && field->getKind() == MimeField::kAddressList && hasQBIndicators(textOf(value)))
        ContentCoding::QB_DecodeToUtf8(value, log);
}

bool ClsEmail::GetHeaderFieldValue(int index, XString& out) {
    MethodCall call(*this, "GetHeaderFieldValue");
    StringBuffer& value = emptiedText(out);
    m_root->header().getFieldValueUtf8(index, value);
    decodeIfAddresses(m_root->header().getMimeField(index), value, m_log);
    return true;
}

bool ClsEmail::GetHeaderField(const XString& name, XString& out) {
    MethodCall call(*this, "GetHeaderField");
    StringBuffer& value = emptiedText(out);
    if (!readField(*m_root, name.getUtf8(), value, m_log)) return false;
    decodeIfAddresses(m_root->header().getMimeFieldByName(trimmedText(name).getString()), value, m_log);
    return true;
}

bool ClsEmail::GetAltHeaderField(int index, const XString& name, XString& out) {
    MethodCall call(*this, "GetAltHeaderField");
    out.clear();
    if (const Email2* part = m_root->getAlternative(index))
        return readField(*part, name.getUtf8(), emptiedText(out), m_log);
    m_log.LogError("Alternative does not exist");
    m_log.LogDataLong("index", index);
    return false;
}

bool ClsEmail::GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out) {
    MethodCall call(*this, "GetMbHeaderField2");
    out.clear();
    StringBuffer value;
    m_root->getHeaderFieldUtf8(name.getUtf8(), value);
    return appendInCharset(textOf(value), charset.isEmpty() ? "utf-8" : charset.getUtf8(), out, m_log);
}

bool ClsEmail::HasHeaderMatching(const XString& name, const XString& pattern, bool ignoreCase) {
    MethodCall call(*this, "HasHeaderMatching");
    return m_root->header().hasHeaderMatchingUtf8(name.getUtf8(), pattern.getUtf8(), ignoreCase);
}

void ClsEmail::AddHeaderField(const XString& name, const XString& value) {
    MethodCall call(*this, "AddHeaderField");
    addField(name.getUtf8(), value.getUtf8(), true, m_log);
}

void ClsEmail::AddHeaderField2(const XString& name, const XString& value) {
    MethodCall call(*this, "AddHeaderField2");
    addField(name.getUtf8(), value.getUtf8(), false, m_log);
}

void ClsEmail::RemoveHeaderField(const XString& name) { removeHeaderField(name.getUtf8()); }

// ---- Fields with a property ----

void ClsEmail::get_Subject(XString& out) {
    const PropertyRead read(*this);
    getField("Subject", out);
}

void ClsEmail::put_Subject(const XString& text) {
    MethodCall call(*this, "put_Subject");
    setField("Subject", text.getUtf8());
    m_root->chooseCharsetIfNecessaryX(text, m_log);
}

void ClsEmail::get_Mailer(XString& out) { getField("X-Mailer", out); }
void ClsEmail::put_Mailer(const XString& text) { setField("X-Mailer", text.getUtf8()); }
void ClsEmail::get_Uidl(XString& out) { getField("X-UIDL", out); }
void ClsEmail::get_FileDistList(XString& out) { getField(Email2::kFileDistListField, out); }

void ClsEmail::put_FileDistList(const XString& text) {
    if (trimmed(text.getUtf8()).empty()) return removeHeaderField(Email2::kFileDistListField);
    setField(Email2::kFileDistListField, text.getUtf8());
}

bool ClsEmail::get_ReturnReceipt() {
    XString value;
    return (getField(Email2::kReturnReceiptField, value) && value.equalsUtf8("YES")) ||
           (getField("Disposition-Notification-To", value) && !value.isEmpty());
}

void ClsEmail::put_ReturnReceipt(bool on) {
    CritSecExitor lock(this);
    if (on) return setField(Email2::kReturnReceiptField, "YES");
    removeHeaderField(Email2::kReturnReceiptField);
    removeHeaderField("Disposition-Notification-To");
}

bool ClsEmail::UidlEquals(ClsEmail& other) {
    StringBuffer ours, theirs;
    get_UidlUtf8(ours);
    other.get_UidlUtf8(theirs);
    return theirs.getSize() && ours.equals(theirs);
}

int ClsEmail::GetImapUid() {
    MethodCall call(*this, "GetImapUid");
    XString number, isUid;
    if (!getField("zvx-imap-uid", number)) {
        m_log.LogError("No zvx-imap-uid header field is present.");
    } else if (!getField("zvx-imap-isUid", isUid)) {
        m_log.LogError("No zvx-imap-isUid header found.");
    } else if (!isUid.equalsIgnoreCaseUtf8("YES")) {
        m_log.LogError("This email was fetched by sequence number and therefore no UID is available.");
    } else if (number.intValue() >= 0) {
        return number.intValue();
    }
    m_log.LogError("No IMAP UID found within email object.");
    return -1;
}

// ---- Encoded words ----

bool ClsEmail::QEncodeBytes(const DataBuffer& data, const XString& charset, XString& out) {
    Email2::qEncodeData(data, charset.getUtf8(), emptiedText(out));
    return true;
}

bool ClsEmail::BEncodeBytes(const DataBuffer& data, const XString& charset, XString& out) {
    Email2::bEncodeData(data, charset.getUtf8(), emptiedText(out));
    return true;
}

bool ClsEmail::QEncodeString(const XString& text, const XString& charset, XString& out) {
    LogNull log;
    DataBuffer bytes;
    return appendInCharset(text.getUtf8(), charset.getUtf8(), bytes, log) && QEncodeBytes(bytes, charset, out);
}

bool ClsEmail::BEncodeString(const XString& text, const XString& charset, XString& out) {
    LogNull log;
    DataBuffer bytes;
    return appendInCharset(text.getUtf8(), charset.getUtf8(), bytes, log) && BEncodeBytes(bytes, charset, out);
}

// ---- The date ----

void ClsEmail::getDate(const char* method, bool local, ZelvaneSysTime& out) {
    CritSecExitor lock(this);
    if (!m_root->getDate(out)) {
        MethodCall call(*this, method);
        m_log.LogError("The e-mail has no date that can be read.  Using the current time.");
    }
    if (local) {
        out.toLocalSysTime();
    } else {
        out.toGmtSysTime();
    }
    _zvDateParser::checkFixSystemTime(out);
}

void ClsEmail::setDate(const char* method, const ZelvaneSysTime& time) {
    MethodCall call(*this, method);
    m_log.LogSystemTime("dateTime", time);
    ZelvaneSysTime copy;
    copy.copyFrom(time);
    StringBuffer text;
    _zvDateParser::generateDateRFC822(copy, text);
    m_root->setDate(text.getString(), true);
}

void ClsEmail::getDateText(const char* method, bool local, XString& out) {
    ZelvaneSysTime time;
    getDate(method, local, time);
    time.getRfc822String(emptiedText(out));
}

void ClsEmail::setDateText(const char* method, const XString& text) {
    LogNull log;
    ZelvaneSysTime time;
    if (time.setFromRfc822String(text.getUtf8(), log)) return setDate(method, time);
    MethodCall call(*this, method);
    m_log.LogError("Not a date in RFC 822 format, or its time zone isn't known.");
    m_log.LogDataX("text", text);
}

void ClsEmail::get_EmailDate(ZelvaneSysTime& out) { getDate("get_EmailDate", false, out); }
void ClsEmail::get_LocalDate(ZelvaneSysTime& out) { getDate("get_LocalDate", true, out); }
void ClsEmail::put_EmailDate(const ZelvaneSysTime& time) { setDate("put_EmailDate", time); }
void ClsEmail::put_LocalDate(const ZelvaneSysTime& time) { setDate("put_LocalDate", time); }
void ClsEmail::get_EmailDateStr(XString& out) { getDateText("get_EmailDate", false, out); }
void ClsEmail::get_LocalDateStr(XString& out) { getDateText("get_LocalDate", true, out); }
void ClsEmail::put_EmailDateStr(const XString& text) { setDateText("put_EmailDate", text); }
void ClsEmail::put_LocalDateStr(const XString& text) { setDateText("put_LocalDate", text); }

ClsDateTime* ClsEmail::GetDt() {
    ClsDateTime* object = ClsDateTime::createNewCls();
    if (object) getDate("GetDt", false, *object->getZelvaneSysTime());
    return object;
}

bool ClsEmail::SetDt(ClsDateTime& dateTime) {
    setDate("SetDt", *dateTime.getZelvaneSysTime());
    return true;
}

int ClsEmail::get_NumDaysOld() {
    constexpr int kUnknown = -9999;
    CritSecExitor lock(this);
    XString field;
    ZelvaneSysTime time;
    if (!getField("Date", field) || field.isEmpty() || !m_root->getDate(time)) return kUnknown;
    return _zvDateParser::getNumDaysOld(time);
}

// ---- The charset ----

void ClsEmail::get_Charset(XString& out) {
    CritSecExitor lock(this);
    setText(out, m_root->get_charset_name());
}

void ClsEmail::put_Charset(const XString& text) {
    MethodCall call(*this, "put_Charset");
    const int before = m_root->get_charset_codepage();
    if (!common().m_charset.setByName(text.getUtf8())) {
        m_log.LogError("Unrecognized charset.  One that fits the text will be used.");
        m_log.LogDataX("charset", text);
    }
    if (m_root->get_charset_codepage() == before) return;
    m_root->forgetSources();
    m_root->updateHtmlMetaCharset(m_log);
}

void ClsEmail::get_PreferredCharset(XString& out) {
    CritSecExitor lock(this);
    out.copyFromX(common().m_preferredCharset);
}

void ClsEmail::put_PreferredCharset(const XString& text) {
    CritSecExitor lock(this);
    common().m_preferredCharset.copyFromX(text);
}
