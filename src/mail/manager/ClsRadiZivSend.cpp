// From an e-mail to the message that is sent, and the sending of one.
#include "core/platform/Psdk.h"
#include "crypto/CryptDefs.h"
#include "mail/manager/ClsRadiZivCall.h"
#include "mime/entity/HeaderEnd.h"
#include "mime/entity/MessageText.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

using namespace mimetext;

// ---- Preparing ----

Email2* ClsRadiZiv::createSecureEmail(const ClsEmail& settings, Email2& email, LogBase& log) {
    LogContextExitor context(log, "createSecureEmail");
    const ClsEmail::Security security = settings.getSecurity();
    if (!mergeSysCerts(settings, log) || !getSystemCertsPtr()) return nullptr;
    SystemCerts& certs = *getSystemCertsPtr();
    OwnedEmail signedEmail;
    if (email.getSendSigned()) {
        if (email.getSendEncrypted()) {
            log.LogInfo("Creating signed and encrypted email");
        } else {
            log.LogInfo(m_opaqueSigning ? "Creating opaque signed email" : "Creating multipart signed email");
        }
        if (!CryptDefs::isHash(security.signingHashAlg, log)) return nullptr;
        StringBuffer hash;
        CryptDefs::hashAlg_intToStr(security.signingHashAlg, hash);
        log.LogDataSb("digestAlgorithm", hash);
        email.setMicalg(hash.getString());
        email.safeguardBodies();  // a relay that encodes them anew would break the signature
        const Email2::Signing how{m_embedCertChain, m_includeRootCert, security.signingAlg,
                                  (m_opaqueSigning ? m_p7mSigFilename : m_p7sSigFilename).getString()};
        signedEmail.reset(m_opaqueSigning ? email.createSignedData(how, *this, certs, log)
                                          : email.createMultipartSigned(how, *this, certs, log));
        if (!signedEmail || !email.getSendEncrypted()) return signedEmail.release();
    }
    log.LogInfo(signedEmail ? "Email successfully signed." : "Creating encrypted email");
    return (signedEmail ? *signedEmail : email)
        .createPkcs7Mime(security.encrypting, m_p7mEncryptFilename.getString(), certs, log);
}

// Some of them ask for a field that is sent.
static void resolvePrivateFields(Email2& email, LogBase& log) {
    constexpr char kReceiptTo[] = "Disposition-Notification-To";
    StringBuffer wantsReceipt, receiptTo, bcc, list;
    email.getHeaderFieldUtf8(Email2::kReturnReceiptField, wantsReceipt);
    email.getHeaderFieldUtf8(kReceiptTo, receiptTo);
    if (wantsReceipt.equals("YES") && receiptTo.getSize() == 0) {
        email.getFromAddrUtf8(receiptTo);
        receiptTo.prepend("<");
        receiptTo.append(">");
        email.setHeaderField(kReceiptTo, receiptTo.getString());
    }
    if (email.getHeaderFieldUtf8(Email2::kFileDistListField, list)) {
        log.LogError(
            "Error: Found ZVX-FileDistList header that should not be present at this point in the email sending "
            "process.");
        log.LogDataSb("distListFilePath", list);
    }
    email.clearBccFromHeader();  // as it was loaded, for every recipient to read
    if (email.getHeaderFieldUtf8("ZVX-Bcc", bcc) && bcc.getSize()) email.setHeaderField("Bcc", bcc.getString());
    email.removeHeaderField("Return-Path");
    email.removePrivateFields();
}

Email2* ClsRadiZiv::createEmailForSending(ClsEmail& email, LogBase& log) {
    LogContextExitor context(log, "createEmailForSending");
    if (!email.get_email2_careful()) return nullptr;
    CritSecExitor lock(&email);
    email.get_email2_careful()->warnOfMissingAttachments(log);
    log.LogInfo(m_autoGenMessageId ? "Auto-generating Message-ID" : "Not auto-generating Message-ID");
    Email2& tree = *email.get_email2_careful();
    // In the caller's own e-mail: applications look up there which Message-ID was sent.
    if (m_autoGenMessageId) {
        tree.changeUnasked([&] {
            tree.generateMessageID(log);
            tree.renewDate();
        });
    }
    OwnedEmail copy(email.cloneWithReplacements(true, log));
    if (!copy) return nullptr;
    resolvePrivateFields(*copy, log);
    if (!copy->getSendSigned() && !copy->getSendEncrypted()) return copy.release();
    log.LogDataLong("sendSigned", copy->getSendSigned());
    log.LogDataLong("sendEncrypted", copy->getSendEncrypted());
    return createSecureEmail(email, *copy, log);
}

Email2* ClsRadiZiv::renderToMime_pt1(ClsEmail& email) {
    Email2* prepared = createEmailForSending(email, m_log);
    if (!prepared) {
        m_log.LogError("Failed to prepare email");
    } else if (prepared->hasHeaderField("DKIM-Signature") || prepared->hasHeaderField("DomainKey-Signature")) {
        m_log.LogError(
            "Warning: DKIM/DomainKey signatures will become invalid when email is sent by calling SendEmail.");
        m_log.LogError("DKIM signed email MUST be sent using the SendMimeBytes or SendMime methods.");
    }
    return prepared;
}

// ---- Rendering; these append ----

bool ClsRadiZiv::renderToMime(ClsEmail& email, StringBuffer& out) {
    CritSecExitor lock(&email);
    const OwnedEmail prepared(renderToMime_pt1(email));
    return prepared && prepared->assembleMimeBody2(out, {Email2::kPrivatePrefix}, m_log);
}

bool ClsRadiZiv::renderToText(ClsEmail& email, XString& out) {
    DataBuffer mime;
    return renderToBytes(email, mime) && messageToText(mime) &&
           (out.isEmpty() ? out.takeFromUtf8Db(mime) : out.appendUtf8N(textOf(mime).data(), mime.getSize()));
}

bool ClsRadiZiv::renderToBytes(ClsEmail& email, DataBuffer& out) {
    StringBuffer mime;
    if (!renderToMime(email, mime)) return false;
    if (!out.empty()) return append(out, textOf(mime));
    out.takeString(mime);
    return true;
}

bool ClsRadiZiv::RenderToMime(ClsEmail& email, XString& out) {
    MethodCall call(*this, "RenderToMime");
    out.clear();
    return call.ends(renderToText(email, out));
}

bool ClsRadiZiv::RenderToMimeSb(ClsEmail& email, ClsStringBuilder& out) {
    MethodCall call(*this, "RenderToMimeSb");
    return call.ends(renderToText(email, out.m_str));
}

bool ClsRadiZiv::RenderToMimeBytes(ClsEmail& email, DataBuffer& out) {
    MethodCall call(*this, "RenderToMimeBytes");
    out.clear();
    return call.ends(renderToBytes(email, out));
}

bool ClsRadiZiv::RenderToMimeBd(ClsEmail& email, ClsBinData& out) {
    MethodCall call(*this, "RenderToMimeBd");
    return call.ends(renderToBytes(email, out.m_data));
}

// ---- Who has got it ----

void ClsRadiZiv::clearGoodBadAddrs() {
    m_badAddrs.removeAllObjects();
    m_sentToAddrs.removeAllObjects();
}

void ClsRadiZiv::updateGoodBadAddrs(SmtpSend& send) {
    clearGoodBadAddrs();
    m_badAddrs.transferPtrs(send.badAddresses);
    m_sentToAddrs.transferPtrs(send.goodAddresses);
}

static ClsStringArray* newUniqueArray(const ExtPtrArraySb& strings) {
    ClsStringArray* array = ClsStringArray::createNewCls();
    if (array) array->put_Unique(true);
    return keptIf(array && array->appendPtrArray(strings), array);
}

ClsStringArray* ClsRadiZiv::GetBadEmailAddrs() {
    CritSecExitor lock(this);
    return newUniqueArray(m_badAddrs);
}

ClsStringArray* ClsRadiZiv::GetSentToEmailAddrs() {
    CritSecExitor lock(this);
    return newUniqueArray(m_sentToAddrs);
}

void ClsRadiZiv::ClearBadEmailAddresses() {
    CritSecExitor lock(this);
    m_badAddrs.removeAllObjects();
}

// ---- Sending ----

// One transaction, and a second on a new connection when that is advised.
bool ClsRadiZiv::sendMimeInner(SmtpSend& send, SocketParams& params) {
    constexpr int kPauseMs = 500;
    LogContextExitor context(m_log, "sendMimeInner");
    send.allowPipelining = m_smtpPipelining && systemCanPipeline();
    const int numBadBefore = send.badAddresses.getSize();
    for (bool isRetry = false;; isRetry = true) {
        if (isAborted(params, m_log)) return m_smtp.fail("Aborted", "SMTP send aborted by application callback", m_log);
        m_smtp.initSuccess();
        if (!ensureSmtpSession(params)) return false;
        while (send.badAddresses.getSize() > numBadBefore) delete send.badAddresses.pop();
        if (m_smtp.sendSmtpEmail(send, params, m_log)) return true;
        if (isRetry || !send.retryAdvised || params.m_aborted) return false;
        m_log.LogInfo("Reconnecting to the SMTP server and retrying...");
        Psdk::sleepMsPm(kPauseMs, params.m_progressMonitor, m_log);
    }
}

bool ClsRadiZiv::sendOne(SmtpSend& send, bool setsProgressTotal, SocketParams& params) {
    if (setsProgressTotal && params.m_progressMonitor) {
        const int64_t size = send.email ? send.email->getEmailSize() : send.mimeData.getSize();
        resetProgress(
            params,
            size + int64_t{SmtpSend::kUnitsPerRecipient} * send.recipients.getSize() + SmtpSend::kUnitsPerMessage,
            m_log);
        params.m_progressMonitor->m_holdFinalPercent = true;
    }
    const bool ok = sendMimeInner(send, params);
    updateGoodBadAddrs(send);
    return ok;
}

bool ClsRadiZiv::sendEmailInner(ClsEmail& email, bool setsProgressTotal, SocketParams& params) {
    LogContextExitor context(m_log, "sendEmailInner");
    clearGoodBadAddrs();
    if (!email.get_email2_careful()) return m_smtp.fail("InternalFailure");
    CritSecExitor lock(&email);
    SmtpSend send;
    email.getSmtpReversePath(send.reversePath, m_log);
    const OwnedEmail prepared(email.getAllRecipientAddressesA(send.recipients) ? renderToMime_pt1(email) : nullptr);
    if (!prepared) return m_smtp.fail("RenderFailed", "Failed to render to mime (1)", m_log);
    send.email = prepared.get();
    return sendOne(send, setsProgressTotal, params);
}

bool ClsRadiZiv::sendEmail(ClsEmail& email, ProgressEvent* event) {
    return smtpCall("SendEmail", event, [&](SocketParams& params) {
        StringBuffer path;
        const bool hasList = email.get_email2_careful() && email._getHeaderFieldUtf8(Email2::kFileDistListField, path);
        return hasList ? sendToFileDistList(path, email, params) : sendEmailInner(email, true, params);
    });
}

bool ClsRadiZiv::SendEmail(ClsEmail& email, ProgressEvent* event) {
#ifdef _WIN32
    CritSecExitor lock(this);
    if (StringBuffer(m_log.uncommonOptions()).containsSubstringNoCase("SendQ")) return SendQ(email);
#endif
    return sendEmail(email, event);
}

bool ClsRadiZiv::SendBundle(ClsEmailBundle& bundle, ProgressEvent* event) {
    return smtpCall("SendBundle", event, [&](SocketParams& params) {
        clearGoodBadAddrs();
        const int count = bundle.get_MessageCount();
        m_log.LogDataLong("MessageCount", count);
        int64_t total = 200;
        for (int i = 0; params.m_progressMonitor && i < count; i++) {
            if (const ClsRef<ClsEmail> email{bundle.getEmailReference(i, m_log)}) total += email->getSendCost();
        }
        resetProgress(params, total, m_log);
        for (int i = 0; i < count; i++) {
            LogContextExitor context(m_log, "sendEmail");
            m_log.LogDataLong("emailIndexInBundle", i);
            const ClsRef<ClsEmail> email(bundle.getEmailReference(i, m_log));
            if (!email || !sendEmailInner(*email, false, params)) return false;
        }
        return true;
    });
}

bool ClsRadiZiv::QuickSend(const XString& from, const XString& to, const XString& subject, const XString& body,
                           const XString& smtpHost, ProgressEvent* event) {
    return smtpCall("QuickSend", event, [&](SocketParams& params) {
        const ClsRef<ClsEmail> email(ClsEmail::createNewCls());
        if (!email) return false;
        email->put_Subject(subject);
        email->SetTextBody(body, XString("text/plain"));
        email->AddMultipleTo(to);
        email->put_From(from);
        const StringBuffer usualHost(m_smtp.m_smtpHost);
        m_smtp.m_smtpHost = smtpHost.getUtf8Sb();  // which gets the object's login: callers set it for that
        const bool ok = sendEmailInner(*email, true, params);
        m_smtp.m_smtpHost = usualHost;
        return ok;
    });
}

// No byte of it changes but for the doubled dots: DKIM signatures rely on that.
bool ClsRadiZiv::sendMimeBytes(const char* from, const char* recipients, const void* mime, unsigned int size,
                               bool isText, SocketParams& params) {
    clearGoodBadAddrs();
    if (trimmed(recipients).empty()) {
        m_log.LogError(
            "You have not added any TO, CC, or BCC recipients.  Make sure to call email.AddTo, AddCC, or AddBcc at "
            "least once.");
        if (isText) return m_smtp.fail("NoRecipients", "No email recipients", m_log);
        m_log.LogError("No SMTP recipients..");
        m_log.LogError("There is no point in trying to send an email if there are no recipients.");
        m_smtp.fail("NoRecipients", "Aborting before any SMTP communications.", m_log);
        const Text message(static_cast<const char*>(mime), size);
        StringBuffer header, shown;
        copyWithCrLf(message.substr(0, findEndOfFields(message).at), header);
        MimeField::appendMaskedHeader(header.getString(), shown);  // that of a queue file has passwords
        m_log.LogDataSb("MIME_header", shown);
        return false;
    }
    SmtpSend send;
    ExtPtrArray mailboxes;
    mailboxes.m_ownsObjects = true;
    _zvEmailAddress::parseAndLoadList(recipients, mailboxes, 0, m_log);
    _zvEmailAddress::toExtPtrArraySb(mailboxes, send.recipients);
    if (send.recipients.getSize() == 0)
        return m_smtp.fail("NoRecipients", isText ? "No valid email recipients" : "No valid SMTP recipients", m_log);
    _zvEmailAddress sender;
    const bool hasName = contains(from, '<') && !strpbrk(from, "\r\n") && sender.loadSingleEmailAddr(from, 0, m_log);
    send.reversePath.setString(hasName ? sender.m_address.getString() : from);
    send.mimeData.borrowData(mime, size);
    return sendOne(send, true, params);
}

bool ClsRadiZiv::SendMime(const XString& from, const XString& recipients, const XString& mime, ProgressEvent* event) {
    return smtpCall("SendMime", event, [&](SocketParams& params) {
        DataBuffer bytes;
        return textToMessage(mime.getUtf8(), mime.getSizeUtf8(), bytes) &&
               sendMimeBytes(from.getUtf8(), recipients.getUtf8(), bytes.getData2(), bytes.getSize(), true, params);
    });
}

bool ClsRadiZiv::SendMimeBytes(const XString& from, const XString& recipients, const DataBuffer& mime,
                               ProgressEvent* event) {
    return smtpCall("SendMimeBytes", event,
                    [&](SocketParams& params) { return sendMimeOrQueued(from, recipients, mime, params); });
}

bool ClsRadiZiv::SendMimeBd(const XString& from, const XString& recipients, ClsBinData& mime, ProgressEvent* event) {
    return smtpCall("SendMimeBd", event,
                    [&](SocketParams& params) { return sendMimeOrQueued(from, recipients, mime.m_data, params); });
}

bool ClsRadiZiv::VerifyRecips(ClsEmail& email, ClsStringArray& out, ProgressEvent* event) {
    return smtpCall("VerifyRecipients", event, [&](SocketParams& params) {
        out.clearSa();
        clearGoodBadAddrs();
        if (!email.get_email2_careful()) return m_smtp.fail("InternalFailure");
        SmtpSend send;
        send.verifyOnly = true;
        email.getSmtpReversePath(send.reversePath, m_log);
        const bool ok = email.getAllRecipientAddressesA(send.recipients) && sendOne(send, true, params);
        return out.appendPtrArray(m_badAddrs) && ok;
    });
}
