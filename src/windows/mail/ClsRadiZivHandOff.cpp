// The mail manager hands e-mails to the queue's service: a file for each, in the directory that it watches.
#include "core/files/FileSys.h"
#include "core/time/ZelvaneSysTime.h"
#include "mail/manager/ClsRadiZivCall.h"
#include "mime/entity/MessageText.h"
#include "mime/entity/MimeMessage2.h"
#include "windows/platform/WindowsVersion.h"
// The system's header comes last.
#include "windows/platform/Registry.h"

struct ClsRadiZiv::Envelope {
    const char *from, *bounceAddress, *recipients;
};

bool ClsRadiZiv::systemCanPipeline() { return !WindowsVersion().isBeforeWindows8(); }

// ---- The file ----

static bool lookupQueueDir(StringBuffer& dir, LogBase& log) {
    readProductValue("Zelvane Software, Inc.", "Sendquay", "QueueDir", dir, log);
    if (dir.getSize() == 0) {
        return failWith(log,
                        "Zelvane Sendquay may not be installed on this computer, or your application may need "
                        "administrative privileges to access the registry.");
    }
    log.LogDataSb("QueueDir", dir);
    return true;
}

// A directory gets a new name behind it; anything else is the file's path already.
static void makeFilePath(StringBuffer& path) {
    path.replaceCharAnsi('/', '\\');
    path.trim2();
    bool isUnknown = false;
    if (path.getSize() == 0) return;
    if (path.lastChar() != '\\') {
        if (!FileSys::IsExistingDirectory(XString(path.getString()), isUnknown, nullptr)) return;
        path.appendChar('\\');
    }
    ZelvaneSysTime now;
    now.getCurrentLocal();
    StringBuffer name;
    Email2::genEmailFilename2(now, name);
    path.append(name);
}

// Each value goes through the header's setter, which takes line breaks out.
bool ClsRadiZiv::renderQueueFields(const Envelope& envelope, StringBuffer& out) {
    const std::unique_ptr<MimeMessage2> header(MimeMessage2::createNewObject());
    if (!header) return false;
    header->addReplaceHeaderFieldUtf8("x-sendMime", "yes", m_log);
    header->addReplaceHeaderFieldUtf8("x-from", envelope.from, m_log);
    header->addReplaceHeaderFieldUtf8("x-bounceAddr", envelope.bounceAddress, m_log);
    header->addReplaceHeaderFieldUtf8("x-recipients", envelope.recipients, m_log);
    addSendquayHeadersM(*header, m_log);
    if (!header->getMimeHeader(out, m_log) || !out.append("\r\n")) return false;

    for (const char* secret : {"x-smtpPassword", "x-socksPassword", "x-httpProxyPassword"})
        header->addReplaceHeaderFieldUtf8(secret, "", m_log);
    StringBuffer shown;
    header->getMimeHeader(shown, m_log);
    m_log.LogDataSb("SendquayHeaders", shown);
    return true;
}

bool ClsRadiZiv::sendMimeBytesQ(const Envelope& envelope, const XString* dir, const DataBuffer& mime) {
    LogContextExitor context(m_log, "sendMimeBytesQ");
    autoFixSmtpSettings(m_log);
    m_log.LogData("smtp_from", envelope.from);
    m_log.LogData("smtp_recipients", envelope.recipients);
    m_log.LogDataSb("SmtpHost", m_smtp.m_smtpHost);
    m_log.LogDataLong("SmtpPort", m_smtp.m_smtpPort);
    m_log.LogDataLong("SmtpSsl", get_SmtpSsl());
    m_log.LogDataLong("StartTLS", get_StartTLS());
    m_log.LogDataLong("StartTLSifPossible", get_StartTLSifPossible());
    m_lastSendQFilename.clear();
    chooseOneKindOfSmtpTls();

    StringBuffer path(dir ? dir->getUtf8() : ""), fields;
    if ((!dir && !lookupQueueDir(path, m_log)) || !renderQueueFields(envelope, fields)) return false;
    makeFilePath(path);
    const XString target(path.getString());
    putText(target, m_lastSendQFilename);
    m_log.LogDataX("SendQFilename", target);
    // The service must never see half a mail.
    if (!FileSys::writeFileWithHeaderX(target, fields.getString(), fields.getSize(),
                                       reinterpret_cast<const char*>(mime.getData2()), mime.getSize(), &m_log))
        return failWith(m_log, "Failed to write EML file.");
    m_log.LogInfo("Successfully wrote .eml to queue directory");
    return true;
}

// ---- E-mail objects ----

static void joinRecipients(const ClsEmail& email, StringBuffer& out) {
    ExtPtrArraySb addresses;
    addresses.m_ownsObjects = true;
    if (!email.getAllRecipientAddressesA(addresses)) return;
    for (int i = 0; i < addresses.getSize(); ++i) out.append2(i ? "," : "", addresses.strAt(i));
    out.trim2();
}

bool ClsRadiZiv::sendQ(ClsEmail& email, const XString* dir) {
    const char* const unprepared =
        dir ? "Failed to prepare email for sending. (1)" : "Failed to prepare email for SendQ";
    if (!email.get_email2_careful()) return failWith(m_log, unprepared);
    CritSecExitor lock(&email);
    const OwnedEmail prepared(createEmailForSending(email, m_log));
    StringBuffer text, from, recipients;
    if (!prepared || !prepared->assembleMimeBody2(text, {Email2::kPrivatePrefix}, m_log))
        return failWith(m_log, unprepared);
    DataBuffer mime;
    mime.takeString(text);

    XString bounceAddress;
    prepared->getFromAddrUtf8(from);
    email.get_BounceAddress(bounceAddress);
    if (bounceAddress.isEmpty()) bounceAddress.setFromSbUtf8(from);
    joinRecipients(email, recipients);
    if (dir) {
        m_log.LogDataSb("fromAddress", from);
        m_log.LogDataX("bounceAddress", bounceAddress);
        m_log.LogDataSb("sbRecipients", recipients);
    }
    if (recipients.getSize() == 0)
        return failWith(m_log, dir ? "The email has no TO, CC, or BCC recipients.."
                                   : "The email has no TO, CC, or BCC recipients.");
    return sendMimeBytesQ({from.getString(), bounceAddress.getUtf8(), recipients.getString()}, dir, mime);
}

// ---- The public methods ----

bool ClsRadiZiv::SendQ(ClsEmail& email) {
    MethodCall call(*this, "SendQ");
    m_log.clearLastJsonData();
    LogContextExitor context(m_log, "sendQ");
    return sendQ(email, nullptr);
}

bool ClsRadiZiv::SendQ2(ClsEmail& email, const XString& dir) {
    MethodCall call(*this, "SendQ2");
    m_log.clearLastJsonData();
    return call.ends(sendQ(email, &dir));
}

bool ClsRadiZiv::queueMime(const char* method, const XString& from, const XString& recipients, const DataBuffer& mime) {
    MethodCall call(*this, method);
    m_log.clearLastJsonData();
    return sendMimeBytesQ({from.getUtf8(), from.getUtf8(), recipients.getUtf8()}, nullptr, mime);
}

bool ClsRadiZiv::SendMimeQ(const XString& from, const XString& recipients, const XString& mime) {
    DataBuffer bytes;
    return textToMessage(mime.getUtf8(), mime.getSizeUtf8(), bytes) && queueMime("SendMimeQ", from, recipients, bytes);
}

bool ClsRadiZiv::SendMimeBytesQ(const XString& from, const XString& recipients, const DataBuffer& mime) {
    return queueMime("SendMimeBytesQ", from, recipients, mime);
}
