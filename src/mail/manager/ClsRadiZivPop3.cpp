// The POP3 session, the mailbox, and single messages.
#include "mail/manager/ClsRadiZivCall.h"
#include "objects/ClsBinData.h"

// ---- The session ----

void ClsRadiZiv::autoFixPopSettings() {
    if (!m_autoFix) return;
    constexpr int kPlainPort = 110, kTlsPort = 995;
    if (m_pop3.m_port == 25) {
        logAutoFix("AutoFix: Port 25 is the standard SMTP port.  Using standard POP3 port 110.", m_log);
        m_pop3.m_port = kPlainPort;
    } else if (m_pop3.m_port == 143) {
        logAutoFix("AutoFix: Port 143 is the standard IMAP port.  Using standard POP3 port 110.", m_log);
        m_pop3.m_port = kPlainPort;
    } else if (m_pop3.m_port == 993) {
        logAutoFix("AutoFix: Port 993 is for IMAP using implicit SSL/TLS.  Using POP3 port 995.", m_log);
        m_pop3.m_port = kTlsPort;
    }

    if (m_pop3.m_port == kPlainPort && m_pop3.m_implicitTls) {
        logAutoFix("AutoFix: Port 110 is for unencrypted POP3 or explicit SSL/TLS.", m_log);
        m_pop3.m_implicitTls = false;
        m_pop3.m_useStls = true;  // who has asked for TLS gets it
    } else if (m_pop3.m_port == kTlsPort && !m_pop3.m_implicitTls) {
        logAutoFix("AutoFix: Port 995 is the standard implicit SSL/TLS POP3 port.", m_log);
        m_pop3.m_implicitTls = true;
    }

    if (!m_pop3.m_implicitTls || !m_pop3.m_useStls) return;
    m_log.LogInfo("AutoFix: Application is requesting both implicit and explicit SSL/TLS.  Must choose one...");
    m_log.LogInfo("(The Pop3Stls property is for explicit SSL/TLS.  The PopSsl property is for implicit SSL/TLS.)");
    if (m_pop3.m_port == kTlsPort) {
        logAutoFix("AutoFix: Port 995 is for POP3 implicit SSL/TLS.  Turning off Pop3Stls.", m_log);
        m_pop3.m_useStls = false;
    } else {
        logAutoFix("AutoFix: Choosing Pop3Stls for this non-standard POP3 port.", m_log);
        m_pop3.m_implicitTls = false;
    }
}

bool ClsRadiZiv::ensurePopSession(SocketParams& params) {
    autoFixPopSettings();
    const bool ok = m_pop3.ensureTransactionState(*this, params, m_log);
    m_connectFailReason = params.m_connectFailReason;
    return ok || failWith(m_log, "Failed to ensure transaction state.");
}

// For numbers, which mean something else in a new session.
bool ClsRadiZiv::requirePopSession() {
    return m_pop3.inTransactionState() || failWith(m_log, "Must have a POP3 session already established.");
}

void ClsRadiZiv::warnOfMarkedMessages() {
    if (m_pop3.hasMarkedForDelete())
        m_log.LogInfo("Messages marked for deletion in the existing POP3 session will not be deleted.");
}

bool ClsRadiZiv::Pop3BeginSession(ProgressEvent* event) {
    return popCall("Pop3BeginSession", event, false, [](SocketParams&) { return true; });
}

bool ClsRadiZiv::Pop3Connect(ProgressEvent* event) {
    return smtpCall("Pop3Connect", event, [&](SocketParams& params) {
        autoFixPopSettings();
        const bool ok = m_pop3.openPopConnection(*this, params, m_log);
        m_connectFailReason = params.m_connectFailReason;
        return ok;
    });
}

bool ClsRadiZiv::Pop3Authenticate(ProgressEvent* event) {
    return smtpCall("Pop3Authenticate", event, [&](SocketParams& params) {
        StringBuffer response;
        return m_pop3.pop_authenticate(response, params, m_log);
    });
}

bool ClsRadiZiv::VerifyPopConnection(ProgressEvent* event) {
    Call call(*this, "VerifyPopConnection", event);
    warnOfMarkedMessages();
    return call.ends(m_pop3.openPopConnection(*this, call.params, m_log));
}

bool ClsRadiZiv::VerifyPopLogin(ProgressEvent* event) {
    Call call(*this, "VerifyPopLogin", event);
    warnOfMarkedMessages();
    m_pop3.closePopConnection();
    return call.ends(ensurePopSession(call.params));
}

bool ClsRadiZiv::endPopSession(const char* method, bool quits, ProgressEvent* event) {
    Call call(*this, method, event);
    const bool isKept =
        !quits || !m_pop3.m_hasLostMarks ||
        failWith(m_log, "The connection had broken off. What was deleted before that is still on the server.");
    bool ended = true;
    if (!m_pop3.inTransactionState()) {
        m_log.LogInfo("Not in a POP3 session, therefore there is nothing to end. (this is not an error)");
    } else if (quits) {
        ended = m_pop3.popQuit(call.params, m_log) || failWith(m_log, "Failed to send QUIT");
    } else {
        m_log.LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
        m_pop3.closePopConnection();
    }
    m_pop3.m_hasLostMarks = false;
    return call.ends(ended && isKept);
}

bool ClsRadiZiv::Pop3EndSession(ProgressEvent* event) { return endPopSession("Pop3EndSession", true, event); }
bool ClsRadiZiv::Pop3EndSessionNoQuit(ProgressEvent* event) {
    return endPopSession("Pop3EndSessionNoQuit", false, event);
}

bool ClsRadiZiv::Pop3Noop(ProgressEvent* event) {
    return popCall("Pop3Noop", event, false, [&](SocketParams& params) { return m_pop3.noop(params, m_log); });
}

bool ClsRadiZiv::Pop3Reset(ProgressEvent* event) {
    return popCall("Pop3Reset", event, false, [&](SocketParams& params) { return m_pop3.rset(params, m_log); });
}

bool ClsRadiZiv::Pop3SendRawCommand(const XString& command, const XString& charset, XString& out,
                                    ProgressEvent* event) {
    out.clear();
    return popCall("Pop3SendRawCommand", event, false, [&](SocketParams& params) {
        return m_pop3.sendRawCommand(secret(command), trimmedText(charset).getString(), out, params, m_log);
    });
}

// ---- The mailbox ----

int ClsRadiZiv::getMailboxCount(const char* method, ProgressEvent* event) {
    return popCall(method, event, -1, [&](SocketParams& params) {
        if (m_pop3.get_NeedsStats()) m_pop3.popStat(params, m_log);
        return m_pop3.getMailboxCount();
    });
}

int ClsRadiZiv::CheckMail(ProgressEvent* event) { return getMailboxCount("CheckMail", event); }
int ClsRadiZiv::GetMailboxCount(ProgressEvent* event) { return getMailboxCount("GetMailboxCount", event); }

unsigned int ClsRadiZiv::GetMailboxSize(ProgressEvent* event, bool* succeeded) {
    CritSecExitor lock(this);
    const bool ok = getMailboxCount("GetMailboxSize", event) >= 0;
    if (succeeded) *succeeded = ok;
    return ok ? m_pop3.getMailboxSize() : 0;
}

void ClsRadiZiv::planCommands(int count, SocketParams& params) {
    resetProgress(params, int64_t{kUnitsPerCommand} * count, m_log);
    m_pop3.m_progressPerStep = kUnitsPerStep;
}

// Those that this session hasn't got yet. That the server has no UIDLs is no failure.
bool ClsRadiZiv::loadSizesAndUidls(SocketParams& params) {
    if (m_pop3.get_NeedsSizes() && !m_pop3.listAll(params, m_log))
        return failWith(m_log, "Failed to get messsage sizes");
    return !m_pop3.get_NeedsUidls() || m_pop3.getAllUidls(params, m_log) || !m_pop3.isUidlSupported() ||
           failWith(m_log, "Failed to get UIDLs");
}

bool ClsRadiZiv::GetMailboxInfoXml(XString& out, ProgressEvent* event) {
    return popCall("GetMailboxInfoXml", event, false, [&](SocketParams& params) {
        int numCommands = 0;
        if (m_pop3.get_NeedsStats()) numCommands++;
        if (m_pop3.get_NeedsSizes()) numCommands++;
        if (m_pop3.get_NeedsUidls()) numCommands++;
        planCommands(numCommands, params);
        if (m_pop3.get_NeedsStats() && !m_pop3.popStat(params, m_log))
            return failWith(m_log, "Failed to get mailbox stats");
        if (!loadSizesAndUidls(params)) return false;
        StringBuffer& xml = emptiedText(out);
        xml.append_d("<mailbox count=\"%d\" size=\"", m_pop3.getMailboxCount());
        xml.append(m_pop3.getMailboxSize());
        xml.append("\">\r\n");
        for (int i = 1; i <= m_pop3.getLastMsgNum(); i++) {
            if (m_pop3.lookupSize(i) < 0 || !m_pop3.lookupUidl(i)) continue;
            StringBuffer uidl = escapedForHtml(m_pop3.lookupUidl(i));
            uidl.replaceAllOccurances("\"", "&quot;");
            xml.append2("<email uidl=\"", uidl.getString());
            xml.append_d("\" size=\"%d\" />\r\n", m_pop3.lookupSize(i));
        }
        return xml.append("</mailbox>");
    });
}

ClsStringArray* ClsRadiZiv::GetUidls(ProgressEvent* event) {
    return popCall("GetUidls", event, kNoStrings, [&](SocketParams& params) {
        ClsStringArray* uidls = m_pop3.getAllUidls(params, m_log) ? ClsStringArray::createNewCls() : nullptr;
        bool ok = uidls != nullptr;
        if (ok) uidls->put_Unique(true);
        for (int i = 1; ok && i <= m_pop3.getLastMsgNumWithUidl(); i++)
            ok = !m_pop3.lookupUidl(i) || m_pop3.alreadyMarkedForDelete(i) || uidls->appendUtf8(m_pop3.lookupUidl(i));
        return keptIf(ok, uidls);
    });
}

int ClsRadiZiv::findMsgNum(const char* uidl, SocketParams& params) {
    m_log.LogData("uidl", uidl);
    bool refetched;
    const int msgNum = m_pop3.lookupMsgNumWithPossibleRefetchAll(uidl, refetched, params, m_log);
    if (msgNum < 0) m_log.LogError("Failed to get message number by UIDL");
    return msgNum;
}

int ClsRadiZiv::GetSizeByUidl(const XString& uidl, ProgressEvent* event) {
    const int size = popCall("GetSizeByUidl", event, -1, [&](SocketParams& params) {
        const int msgNum = findMsgNum(uidl.getUtf8(), params);
        if (msgNum < 0) m_log.LogError("Failed to lookup message number.");
        return m_pop3.lookupSizeWithPossibleRefetch(msgNum, params, m_log);
    });
    return size < 0 ? 0 : size;
}

// ---- Fetching one ----

// Its size is for progress and for room; a server that doesn't tell it may still have the message.
bool ClsRadiZiv::prepareFetch(int msgNum, SocketParams& params) {
    constexpr int kUnitsOfEmptyMessage = 200;
    m_log.LogDataLong("msgNum", msgNum);
    if (msgNum < 1) return failWith(m_log, "There is no message with that number.");
    if (!requirePopSession()) return false;
    const int size = m_pop3.lookupSizeWithPossibleRefetch(msgNum, params, m_log);
    resetProgress(params, size > 0 ? size : kUnitsOfEmptyMessage, m_log);
    return m_pop3.inTransactionState() || failWith(m_log, "Failed to get message size.");
}

ClsEmail* ClsRadiZiv::fetchSingleByUidlUtf8(const char* uidl, SocketParams& params) {
    int msgNum = findMsgNum(uidl, params);
    // Only a new session sees what has come since this one began; but it would drop the deletions.
    if (msgNum < 0 && !m_pop3.hasMarkedForDelete() && m_pop3.isUidlSupported() && !params.m_aborted) {
        m_pop3.closePopConnection();
        if (ensurePopSession(params)) msgNum = findMsgNum(uidl, params);
    }
    return prepareFetch(msgNum, params) ? m_pop3.fetchSingleFull(msgNum, certsToUnwrapWith(), params, m_log) : nullptr;
}

ClsEmail* ClsRadiZiv::FetchEmail(const XString& uidl, ProgressEvent* event) {
    return popCall("FetchEmail", event, kNoEmail,
                   [&](SocketParams& params) { return fetchSingleByUidlUtf8(uidl.getUtf8(), params); });
}

static bool getUidlOf(const ClsEmail& email, StringBuffer& uidl, LogBase& log) {
    if (!email.get_email2_careful()) return false;
    email.get_UidlUtf8(uidl);
    if (uidl.getSize()) return true;
    StringBuffer id;
    if (email._getHeaderFieldUtf8("Message-ID", id)) log.LogDataSb("noUidlForMsgId", id);
    return failWith(log, "No X-UIDL header found");
}

ClsEmail* ClsRadiZiv::GetFullEmail(ClsEmail& email, ProgressEvent* event) {
    Call call(*this, "GetFullEmail", event);
    StringBuffer uidl;
    const bool canAsk = getUidlOf(email, uidl, m_log) && ensurePopSession(call.params);
    return call.ends(canAsk ? fetchSingleByUidlUtf8(uidl.getString(), call.params) : nullptr);
}

ClsEmail* ClsRadiZiv::FetchByMsgnum(int msgNum, ProgressEvent* event) {
    Call call(*this, "FetchByMsgnum", event);
    return call.ends(prepareFetch(msgNum, call.params)
                         ? m_pop3.fetchSingleFull(msgNum, certsToUnwrapWith(), call.params, m_log)
                         : nullptr);
}

bool ClsRadiZiv::fetchMime(const char* method, const XString& uidl, DataBuffer& out, ProgressEvent* event) {
    out.clear();
    return popCall(method, event, false, [&](SocketParams& params) {
        const int msgNum = findMsgNum(uidl.getUtf8(), params);
        return prepareFetch(msgNum, params) && m_pop3.fetchSingleMime(msgNum, out, params, m_log);
    });
}

bool ClsRadiZiv::FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* event) {
    return fetchMime("FetchMime", uidl, out, event);
}
bool ClsRadiZiv::FetchMimeBd(const XString& uidl, ClsBinData& out, ProgressEvent* event) {
    return fetchMime("FetchMimeBd", uidl, out.m_data, event);
}

bool ClsRadiZiv::FetchMimeByMsgnum(int msgNum, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "FetchMimeByMsgnum", event);
    out.clear();
    return call.ends(prepareFetch(msgNum, call.params) && m_pop3.fetchSingleMime(msgNum, out, call.params, m_log));
}

ClsEmail* ClsRadiZiv::fetchHeader(int numBodyLines, int msgNum, SocketParams& params) {
    m_log.LogDataLong("msgNum", msgNum);
    int numCommands = 1;
    if (m_pop3.lookupSize(msgNum) < 0) numCommands++;
    if (!m_pop3.lookupUidl(msgNum)) numCommands++;
    planCommands(numCommands, params);
    if (m_pop3.lookupSizeWithPossibleRefetch(msgNum, params, m_log) < 0) return nullptr;
    return m_pop3.fetchSingleHeader(numBodyLines, msgNum, params, m_log);
}

ClsEmail* ClsRadiZiv::FetchSingleHeader(int numBodyLines, int msgNum, ProgressEvent* event) {
    return popCall("FetchSingleHeader", event, kNoEmail,
                   [&](SocketParams& params) { return fetchHeader(numBodyLines, msgNum, params); });
}

// Both have the same name in the log, which programs may look for.
ClsEmail* ClsRadiZiv::FetchSingleHeaderByUidl(int numBodyLines, const XString& uidl, ProgressEvent* event) {
    return popCall("FetchSingleHeader", event, kNoEmail, [&](SocketParams& params) {
        return fetchHeader(numBodyLines, findMsgNum(uidl.getUtf8(), params), params);
    });
}

// ---- Deleting ----

bool ClsRadiZiv::deleteByUidl(const char* uidl, bool absentIsDone, SocketParams& params) {
    m_log.LogData("uidl", uidl);
    int numCommands = 1;
    if (m_immediateDelete) numCommands++;
    if (m_pop3.lookupMsgNum(uidl) < 0) numCommands++;
    planCommands(numCommands, params);
    bool refetched;
    const int msgNum = m_pop3.lookupMsgNumWithPossibleRefetchAll(uidl, refetched, params, m_log);
    if (msgNum > 0)
        return m_pop3.markForDelete(msgNum, params, m_log) && (!m_immediateDelete || m_pop3.popQuit(params, m_log));
    if (!absentIsDone || !refetched) return failWith(m_log, "Failed to get message number by UIDL");
    m_log.LogInfo("Nothing to delete, that UIDL is not in the mailbox.");
    return true;
}

bool ClsRadiZiv::DeleteByUidl(const XString& uidl, ProgressEvent* event) {
    return popCall("DeleteByUidl", event, false,
                   [&](SocketParams& params) { return deleteByUidl(uidl.getUtf8(), false, params); });
}

bool ClsRadiZiv::DeleteEmail(ClsEmail& email, ProgressEvent* event) {
    Call call(*this, "DeleteEmail", event);
    StringBuffer uidl;
    return call.ends(getUidlOf(email, uidl, m_log) && ensurePopSession(call.params) &&
                     deleteByUidl(uidl.getString(), true, call.params));
}

bool ClsRadiZiv::DeleteByMsgnum(int msgNum, ProgressEvent* event) {
    Call call(*this, "DeleteByMsgnum", event);
    planCommands(1, call.params);
    return call.ends(requirePopSession() && m_pop3.markForDelete(msgNum, call.params, m_log));
}

bool ClsRadiZiv::deleteMultiple(const ClsStringArray& uidls, SocketParams& params) {
    int numCommands = uidls.get_Count();
    if (m_pop3.get_NeedsUidls()) numCommands++;
    if (m_immediateDelete) numCommands++;
    planCommands(numCommands, params);
    if (!m_pop3.isUidlSupported() || (m_pop3.get_NeedsUidls() && !m_pop3.getAllUidls(params, m_log)))
        return failWith(m_log, "Failed to get UIDLs");
    for (int i = 0; const char* uidl = uidls.getStringUtf8(i); i++) {
        const int msgNum = m_pop3.lookupMsgNum(uidl);
        if (msgNum < 0) {
            m_log.LogData("uidlNotOnServer", uidl);
        } else if (!m_pop3.alreadyMarkedForDelete(msgNum) && !m_pop3.markForDelete(msgNum, params, m_log)) {
            return false;
        }
    }
    return !m_immediateDelete || m_pop3.popQuit(params, m_log);
}

bool ClsRadiZiv::DeleteMultiple(ClsStringArray& uidls, ProgressEvent* event) {
    return popCall("DeleteMultiple", event, false, [&](SocketParams& params) { return deleteMultiple(uidls, params); });
}

bool ClsRadiZiv::DeleteBundle(ClsEmailBundle& bundle, ProgressEvent* event) {
    return popCall("DeleteBundle", event, false, [&](SocketParams& params) {
        const ClsRef<ClsStringArray> uidls(bundle.GetUidls());
        if (uidls && uidls->get_Count() < bundle.get_MessageCount()) m_log.LogError("No X-UIDL header found");
        return uidls && deleteMultiple(*uidls, params);
    });
}
