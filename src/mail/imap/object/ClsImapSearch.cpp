// Finding messages, and hearing of new ones.

#include "json/ClsJsonObject.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ClsMessageSet.h"
#include "mail/imap/parse/ImapResponses.h"

static ClsRef<ClsMessageSet> setOf(const ExtIntArray& ids, bool areUids, LogBase& log) {
    log.LogDataLong("numMessages", ids.getSize());
    ClsRef<ClsMessageSet> set(ClsMessageSet::createNewCls());
    if (set && !set->replaceSet(ids, areUids)) set.reset();
    return set;
}

static std::string inCapitals(const XString& text) {
    StringBuffer word(text.getUtf8());
    word.trim2();
    word.toUpperCase();
    return word.getString();
}

static std::string charsetArgument(const XString& charset) {
    const std::string name = inCapitals(charset);
    return name.empty() ? "UTF-8" : name;
}

void ClsImap::put_SearchCharset(const XString& text) { putText(XString(inCapitals(text).c_str()), m_searchCharset); }

// With a charset, the criteria are converted to it.
bool ClsImap::searchOrSort(Call& call, const std::string& start, const std::string& charset, const XString& criteria,
                           const char* logName) {
    if (!call.ensureSelectedState()) return false;
    call.log.LogDataX("criteria", criteria);
    call.log.LogDataSb("selectedMailbox", m_selectedMailbox);
    ImapCommandText command{start + " ", {}};
    if (!appendSearchCriteria(criteria.getUtf8(), charset, command))
        return failWith(call.log,
                        "The search criteria contain a line break that belongs to no literal, or an open quote.");
    if (call.accepted(m_imap.command(command, call.io), logName)) return true;
    if (call.params.hasOnlyTimeout()) {
        call.log.LogError("The IMAP server is taking a long time to respond to the SEARCH command.");
        call.log.LogError("It took longer than the value of the Imap.ReadTimeout property.");
        call.log.LogError(
            "It is likely the SEARCH command was over a large mailbox and takes the server quite some time to "
            "respond.");
        call.log.LogError("Try increasing the value of the Imap.ReadTimeout property.");
    }
    return false;
}

// These always name a charset. It changes when it can't hold the criteria.
bool ClsImap::sortOrThread(Call& call, const std::string& start, const XString& charset, const XString& criteria,
                           const char* logName) {
    const std::string named = charsetArgument(charset), needed = suggestSearchCharset(criteria, named.c_str());
    return searchOrSort(call, start + " " + (needed.empty() ? named : needed), needed, criteria, logName);
}

ClsMessageSet* ClsImap::search2(Call& call, const XString& criteria, bool asUids, uint32_t leastId) {
    const std::string charset = suggestSearchCharset(criteria, m_searchCharset.getString());
    ExtIntArray found, ids;
    bool ok = searchOrSort(call, withUid(asUids, "SEARCH") + (charset.empty() ? "" : " CHARSET " + charset), charset,
                           criteria, "imapSearchResponse") &&
              getSearchMessageSet(call.response, found);
    for (int i = 0; ok && i < found.getSize(); ++i)
        if (static_cast<uint32_t>(found.elementAt(i)) >= leastId) ok = ids.append(found.elementAt(i));
    return call.finish(setOf(ids, asUids, call.log), ok);
}

bool ClsImap::isAnyMessage(Call& call, const std::string& criteria) {
    ImapResultSet answer;
    ExtIntArray ids;
    return ask(call, "SEARCH " + criteria, answer) && getSearchMessageSet(answer, ids) && ids.getSize() > 0;
}

ClsMessageSet* ClsImap::Search(const XString& criteria, bool asUids, ProgressEvent* event) {
    Call call(*this, "Search", event);
    return search2(call, criteria, asUids);
}

ClsMessageSet* ClsImap::Sort(const XString& order, const XString& charset, const XString& criteria, bool asUids,
                             ProgressEvent* event) {
    Call call(*this, "Sort", event);
    StringBuffer keys(order.getUtf8());
    keys.removeCharOccurances('(');
    keys.removeCharOccurances(')');
    keys.trim2();
    ExtIntArray ids;
    const bool ok =
        sortOrThread(call, withUid(asUids, "SORT (") + keys.getString() + ")", charset, criteria, "imapSortResponse") &&
        getSearchMessageSet(call.response, ids);
    return call.finish(setOf(ids, asUids, call.log), ok);
}

ClsJsonObject* ClsImap::ThreadCmd(const XString& algorithm, const XString& charset, const XString& criteria,
                                  bool asUids, ProgressEvent* event) {
    Call call(*this, "ThreadCmd", event);
    ClsRef<ClsJsonObject> json(ClsJsonObject::createNewCls());
    std::string text;
    const bool ok =
        json &&
        sortOrThread(call, withUid(asUids, "THREAD ") + algorithm.getUtf8(), charset, criteria, "threadResponse") &&
        (composeThreadsJson(call.response, text) || failWith(call.log, "Malformed THREAD response.")) &&
        json->load(text.data(), static_cast<unsigned int>(text.size()), call.log);
    return call.finish(std::move(json), ok);
}

ClsMessageSet* ClsImap::GetAllUids(ProgressEvent* event) {
    Call call(*this, "GetAllUids", event);
    // Some servers refuse "1:*" in an empty mailbox.
    bool ok = call.ensureSelectedState() && call.heard(m_imap.fetch("1:*", true, "(FLAGS)", call.io)) &&
              (call.response.isOK(call.log) || m_imap.m_numEmailsInMailbox == 0);
    ExtIntArray uids;
    for (const ImapMsgSummary& summary : parseMultipleSummaries(call.response, call.log))
        if (ok && summary.hasUid) ok = uids.append(static_cast<int>(summary.uid));
    if (!ok) call.log.LogError("FetchAll failed.");
    return call.finish(setOf(uids, true, call.log), ok);
}

ClsMessageSet* ClsImap::CheckForNewEmail(ProgressEvent* event) {
    Call call(*this, "CheckForNewEmail", event);
    uint32_t known = m_uidNext;
    const StringBuffer mailbox(m_mailboxId);
    call.log.LogDataUint32("currentUidNext", known);
    // Without CLOSE, which would remove what is marked as deleted.
    if (!call.ensureSelectedState() ||
        !selectOrExamineMailbox(call, XString(m_selectedMailbox.getString()), m_imap.m_mailboxExamined))
        return call.finish(ClsRef<ClsMessageSet>());
    if (m_uidValidity != 0 && !m_mailboxId.equals(mailbox)) known = 1;  // it was made anew, and so were its UIDs
    if (known != 0 && known == m_uidNext) {
        call.log.LogInfo("No new messages.");
        return call.finish(setOf(ExtIntArray(), true, call.log));
    }
    // "50:*" finds the last message even when its UID is 3.
    ClsMessageSet* const found =
        search2(call, XString(known ? ("UID " + std::to_string(known) + ":*").c_str() : "RECENT"), true, known);
    if (!found) m_uidNext = known;  // they are still new
    return found;
}

// ---- IDLE ----

static bool ensureIdling(const _zvImap& imap, LogBase& log) {
    return imap.isIdling() || failWith(log, "Not in the IDLE state. Make sure the call to IdleStart succeeded.");
}

bool ClsImap::IdleStart(ProgressEvent* event) {
    Call call(*this, "IdleStart", event);
    return call.finish(call.ensureSelectedState() && (m_imap.isIdling() || call.heard(m_imap.idleStart(call.io))));
}

bool ClsImap::IdleCheck(int maxWaitMs, XString& out, ProgressEvent* event) {
    Call call(*this, "IdleCheck", event);
    out.clear();
    if (!call.ensureSelectedState() || !ensureIdling(m_imap, call.log)) return call.finish(false);
    std::string xml = "<idle>";
    const bool ok = m_imap.idleCheck(maxWaitMs, xml, call.io);
    return call.finish(out.setFromUtf8(xml.append("</idle>").c_str()) && ok);
}

bool ClsImap::IdleDone(ProgressEvent* event) {
    Call call(*this, "IdleDone", event);
    return call.finish(call.ensureSelectedState() && ensureIdling(m_imap, call.log) &&
                       call.accepted(m_imap.idleDone(call.io), "imapIdleDoneResponse"));
}
