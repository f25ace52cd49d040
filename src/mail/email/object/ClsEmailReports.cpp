// Messages inside the message, and reports about delivery and reading.
#include "core/base/ClsRef.h"
#include "mail/email/object/ClsEmailCall.h"
#include "mime/entity/MimeMessage2.h"
#include "objects/ClsStringArray.h"
#include "xml/ClsXml.h"

using namespace mimetext;

// ---- Attached messages ----

int ClsEmail::get_NumAttachedMessages() {
    const PropertyRead read(*this);
    return m_root->getNumAttachedMessages();
}

bool ClsEmail::AttachMessage(const DataBuffer& mime) {
    MethodCall call(*this, "AttachMessage");
    return call.ends(m_root->attachMessage(mime));
}

// If the other e-mail were read under our lock, two threads attaching A to B and B to A could each
// hold one lock and wait for the other.
bool ClsEmail::AttachEmail(ClsEmail& email) {
    StringBuffer mime;
    const bool written = email.getMimeToEnclose(mime);  // before our lock: two e-mails may be attached to each other
    MethodCall call(*this, "AttachEmail");
    DataBuffer bytes;
    bytes.takeString(mime);
    // A failure to write the other e-mail is reported only here, because the call object that
    // takes the outcome doesn't exist until our lock is held.
    return call.ends(written && m_root->attachMessage(bytes));
}

ClsEmail* ClsEmail::GetAttachedMessage(int index) {
    MethodCall call(*this, "GetAttachedMessage");
    // The part is looked up first, so that a wrong index can be told from a message that can't be
    // built. Only the wrong index is logged as out of range.
    if (m_root->getAttachedMessagePart(index))
        return createNewClsEm(m_root->getAttachedMessage(index, getSystemCertsPtr(), m_log));
    m_log.LogError("Attached message index out of range.");
    m_log.LogDataLong("index", index);
    m_log.LogDataLong("num_attached_msgs", m_root->getNumAttachedMessages());
    return nullptr;
}

bool ClsEmail::getAttachedMessageAttr(const char* method, int index, const XString& name, const XString& attrName,
                                      XString& out) {
    MethodCall call(*this, method);
    const Email2* part = m_root->getAttachedMessagePart(index);
    // Header and attribute names are compared without regard to case. The file name gets a way of
    // its own: it comes from the name stored with the part and not from getPartAttr.
    const bool isFilename =
        name.equalsIgnoreCaseUtf8("Content-Disposition") && attrName.equalsIgnoreCaseUtf8("filename");
    if (!part) notFoundAt(m_log, "attached e-mail", index);
    // The condition reads as (part && isFilename), so a null part always goes to getPartAttr,
    // which has to accept it.
    const bool found =
        part && isFilename ? setText(out, part->getStoredFilename()) : getPartAttr(part, name, attrName, out);
    // An attribute that is present but empty is logged as not found, so a caller can't take it for
    // a value.
    return call.ends(found && (!out.isEmpty() || notFound(m_log, "attribute", attrName.getUtf8())));
}

bool ClsEmail::GetAttachedMessageAttr(int index, const XString& name, const XString& attrName, XString& out) {
    return getAttachedMessageAttr("GetAttachedMessageAttr", index, name, attrName, out);
}

bool ClsEmail::GetAttachedMessageFilename(int index, XString& out) {
    // These two names are the pair that getAttachedMessageAttr treats specially, so the answer is
    // the stored file name.
    return getAttachedMessageAttr("GetAttachedMessageFilename", index, XString("Content-Disposition"),
                                  XString("filename"), out);
}

void ClsEmail::RemoveAttachedMessage(int index) {
    CritSecExitor lock(this);
    m_root->removeAttachedMessage(index);
}

void ClsEmail::RemoveAttachedMessages() {
    CritSecExitor lock(this);
    m_root->removeAttachedMessages();
}

// The count and GetDigest both use the enclosure that findMultipartEnclosure returns, so an index
// counts within that one only. No enclosure means 0.
int ClsEmail::get_NumDigests() {
    CritSecExitor lock(this);
    const Email2* digest = m_root->findMultipartEnclosure(Email2::kDigest);
    return digest ? digest->getNumDigests() : 0;
}

ClsEmail* ClsEmail::GetDigest(int index) {
    MethodCall call(*this, "GetDigest");
    const Email2* digest = m_root->findMultipartEnclosure(Email2::kDigest);
    // An e-mail without a digest and an index that doesn't fit both end as a null message and
    // share one error. createNewClsEm is then called with null and must accept it.
    Email2* message = digest ? digest->getNthDigest(index, getSystemCertsPtr(), m_log) : nullptr;
    if (!message) m_log.LogError("No digest message at the given index.");
    return createNewClsEm(message);
}

// ---- Reading reports ----

int ClsEmail::get_NumReports() {
    CritSecExitor lock(this);
    return m_root->getNumReports();
}

bool ClsEmail::IsMultipartReport() {
    CritSecExitor lock(this);
    return m_root->isMultipartReport();
}

bool ClsEmail::GetReport(int index, XString& out) {
    MethodCall call(*this, "GetReport");
    // The text is emptied before the lookup, so nothing from an earlier call is left in it.
    return m_root->getReport(index, emptiedText(out)) || failWith(m_log, "No report at the given index.");
}

bool ClsEmail::GetDeliveryStatusInfo(const XString& name, XString& out) {
    MethodCall call(*this, "GetDeliveryStatusInfo");
    return m_root->getDeliveryStatusInfo(name.getUtf8(), emptiedText(out), m_log);
}

// The list is returned whether or not any recipient was found. Null comes only from a list that
// couldn't be created.
ClsStringArray* ClsEmail::GetDsnFinalRecipients() {
    MethodCall call(*this, "GetDsnFinalRecipients");
    ClsStringArray* addresses = ClsStringArray::createNewCls();
    if (addresses) m_root->getDsnFinalRecipients(*addresses, m_log);
    return addresses;
}

// ---- Making them ----

// A line for each child of the root; none when it is no XML.
static StringBuffer fieldsOf(const XString& xml, LogBase& log) {
    StringBuffer fields;
    const ClsRef<ClsXml> root(ClsXml::createNewCls());
    // XML that can't be parsed doesn't stop the report: the caller gets no fields and still adds
    // the part, with an empty body.
    if (!root || !root->loadXml(xml.getUtf8Sb(), true)) {
        log.LogError("The XML with the report's fields can't be parsed.  The report has none.");
        return fields;
    }
    // The tag gives the field's name and the content its value; the root's own tag isn't used. A
    // root with <Action>failed</Action> and <Status>5.0.0</Status> gives "Action:
    // failed\r\nStatus: 5.0.0\r\n".
    for (int i = 0; i < root->get_NumChildren(); i++) {
        const ClsRef<ClsXml> child(root->getChild(i));
        if (!child) break;
        StringBuffer name, value;
        child->get_Tag(name);
        child->get_Content(value);
        fields.append2(name.getString(), ": ");
        // A line break inside a value would end the field early and make the rest look like
        // another one, hence appendOneLine.
        appendOneLine(fields, textOf(value));
        fields.append("\r\n");
    }
    return fields;
}

// The part is added before its body is set, so addPart must keep this very object and not a copy.
// The first step that fails ends the chain.
static bool addReportPart(MimeMessage2& report, const char* type, Text body, LogBase& log) {
    MimeMessage2* part = MimeMessage2::createNewObject();
    if (part) part->setContentType(type, true, log);
    return part && report.addPart(part) && part->setMimeBodyBinary2(body.data(), sizeOf(body));
}

// Builds a multipart/report, in which the order of the parts matters: the explanation for people,
// the fields for programs, then the original message or just its header. Any step that fails gives
// null.
ClsEmail* ClsEmail::createReport(const char* reportType, const XString& explanation, const XString& fieldsXml,
                                 bool headerOnly) {
    MimeMessage2 report;
    report.newMultipartReport(reportType, m_log);
    StringBuffer fieldsType("message/"), mime;
    // The report type serves twice: "delivery-status" names the report and also makes the second
    // part's type, message/delivery-status.
    fieldsType.append(reportType);
    MimeMessage2* text = MimeMessage2::createNewObject();
    if (!text || !report.addPart(text) || !text->setBodyFromPlainText(explanation, m_log) || !getMimeToEnclose(mime))
        return nullptr;
    const Text original = textOf(mime);
    // The header ends before the blank line: "A: 1\r\nB: 2\r\n\r\nHi" gives "A: 1\r\nB: 2". With
    // no blank line the whole message counts as header. Both texts point into mime, which has to
    // stay unchanged.
    const Text header = original.substr(0, find(original, "\r\n\r\n"));
    // The text passed here points into the temporary that fieldsOf returns. That lives until the
    // end of the full expression, so the call must not be split up.
    if (!addReportPart(report, fieldsType.getString(), textOf(fieldsOf(fieldsXml, m_log)), m_log)) return nullptr;
    if (headerOnly ? !addReportPart(report, "text/rfc822-headers", header, m_log)
                   : !addReportPart(report, "message/rfc822", original, m_log)) {
        return nullptr;
    }
    report.addReplaceHeaderFieldUtf8("MIME-Version", "1.0", m_log);
    // The new e-mail is built on the common object that is handed in, not on this e-mail's own, so
    // the settings and certificates kept there aren't shared.
    return createNewClsEm(onFreshCommon(
        [&](_zvEmailCommon& common) { return Email2::createFromMimeObject2(common, report, nullptr, m_log); }));
}

ClsEmail* ClsEmail::CreateDsn(const XString& explanation, const XString& fieldsXml, bool headerOnly) {
    MethodCall call(*this, "CreateDsn");
    return call.ends(createReport("delivery-status", explanation, fieldsXml, headerOnly));
}

ClsEmail* ClsEmail::CreateMdn(const XString& explanation, const XString& fieldsXml, bool headerOnly) {
    MethodCall call(*this, "CreateMdn");
    return call.ends(createReport("disposition-notification", explanation, fieldsXml, headerOnly));
}
