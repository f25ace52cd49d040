// Mailboxes: selecting, managing and listing them, their quotas, and putting messages into them by copy or move.

#include <algorithm>

#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ClsMailboxes.h"
#include "mail/imap/object/ClsMessageSet.h"
#include "mail/imap/parse/ImapResponses.h"

// ---- Paths with the wrong separator ----

// The one or two that a command names.
struct ClsImap::Paths {
    bool has(char c) const {
        return first.getUtf8Sb().containsChar(c) || (second && second->getUtf8Sb().containsChar(c));
    }
    // As arguments, with one character in the place of another.
    std::string encoded(char from = '/', char to = '/') const {
        const auto encode = [=](std::string path) {
            std::replace(path.begin(), path.end(), from, to);
            return encodeMailboxName(path.c_str());
        };
        return encode(first.getUtf8()) + (second ? " " + encode(second->getUtf8()) : "");
    }

    const XString& first;
    const XString* second = nullptr;
    bool destroysFirst = false;
};

// Also when the server doesn't say.
bool ClsImap::isListed(Call& call, const XString& mailbox) {
    ImapResultSet response;
    if (!ask(call, "LIST \"\" " + encodeMailboxName(mailbox.getUtf8()), response)) return true;
    std::vector<ImapMailbox> listed;
    std::string separator;
    processListResult(response, listed, separator);
    return !listed.empty();
}

template <class Attempt>
bool ClsImap::withSeparatorRetries(Call& call, const Paths& paths, Attempt attempt) {
    const auto wasRefused = [&call] { return !call.response.statusLine().empty(); };
    call.log.LogDataX("mailbox", paths.first);
    if (attempt(paths.encoded())) return true;
    for (const char* separator : {"/", "."}) {
        if (!wasRefused() || m_separatorChar.equals(separator) || !paths.has(*separator)) continue;
        call.log.LogInfo(*separator == '/' ? "Retry using / for the separator char..."
                                           : "Retry using . for the separator char...");
        if (attempt(paths.encoded())) return m_separatorChar.setString(separator);
    }
    const bool usesDots = m_separatorChar.equals(".");
    const char from = usesDots ? '/' : '.', to = usesDots ? '.' : '/';
    if (!wasRefused() || (!usesDots && !m_separatorChar.equals("/")) || !paths.has(from)) return false;
    // When the mailbox is there and may not be deleted, the other path is that of another one.
    if (paths.destroysFirst && paths.first.getUtf8Sb().containsChar(from) && isListed(call, paths.first)) return false;
    call.log.LogInfo(usesDots ? "Retry using . instead of / in the mailbox path..."
                              : "Retry using / instead of . in the mailbox path...");
    return attempt(paths.encoded(from, to));
}

void ClsImap::get_SeparatorChar(XString& out) const {
    getText(m_separatorChar, out);
    if (out.isEmpty()) out.setFromUtf8(".");
}

void ClsImap::put_SeparatorChar(const XString& text) {
    putText(XString(std::string(trimmedView(text.getUtf8())).c_str()), m_separatorChar);
}

// ---- Selecting ----

// For a header field, which would decode "=?utf-8?Q?...". Servers take INBOX in any case, also before a separator.
static std::string mailboxId(uint32_t uidValidity, std::string path) {
    constexpr std::string_view kInbox = "\"INBOX";
    if (sameWord(std::string_view(path).substr(0, kInbox.size()), kInbox)) path.replace(0, kInbox.size(), kInbox);
    std::replace(path.begin(), path.end(), '?', ' ');
    return std::to_string(uidValidity) + " " + path;
}

bool ClsImap::selectOrExamineMailbox(Call& call, const XString& mailbox, bool examine) {
    constexpr size_t kMostOfModSeq = 32;
    bool deselected = false;
    std::string lastPath;
    const bool ok = withSeparatorRetries(call, {mailbox}, [&](const std::string& path) {
        lastPath = path;
        const bool selected = call.run((examine ? "EXAMINE " : "SELECT ") + path, "imapSelectResponse");
        deselected = deselected || !call.response.hasStatus("BAD");
        return selected;
    });
    if (deselected) {
        forgetMailbox();
        m_imap.m_numEmailsInMailbox = 0;
    }
    if (!ok) return failWith(call.log, "Failed to select/examine mailbox");

    const auto number = [&call](const char* code) {
        uint32_t value = 0;
        parseId(findResponseCode(call.response, code), value);
        call.log.LogDataUint32(code, value);
        return value;
    };
    m_uidNext = number("UidNext");
    m_uidValidity = number("UidValidity");
    m_mailboxId.setString(mailboxId(m_uidValidity, lastPath).c_str());
    if (const std::string_view modSeq = findResponseCode(call.response, "HIGHESTMODSEQ");
        modSeq.size() <= kMostOfModSeq)
        m_highestModSeq.setString(std::string(modSeq).c_str());
    m_permanentFlags.setString(std::string(findResponseCode(call.response, "PERMANENTFLAGS")).c_str());
    m_imap.m_numEmailsInMailbox = lastExistsCount(call.response);
    m_imap.m_mailboxExamined = examine;
    m_mailboxSelected = true;
    return m_selectedMailbox.setString(mailbox.getUtf8());
}

bool ClsImap::SelectMailbox(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "SelectMailbox", event);
    return call.finish(call.ensureAuthenticatedState() && selectOrExamineMailbox(call, mailbox, false));
}

bool ClsImap::ExamineMailbox(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "ExamineMailbox", event);
    return call.finish(call.ensureAuthenticatedState() && selectOrExamineMailbox(call, mailbox, true));
}

bool ClsImap::closeMailbox(Call& call, const char* logName) {
    if (!call.ensureSelectedState()) return false;
    forgetMailbox();
    return call.run("CLOSE", logName);
}

bool ClsImap::CloseMailbox(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "CloseMailbox", event);
    call.log.LogDataX("mailbox", mailbox);
    return call.finish(closeMailbox(call, "imapCloseResponse"));
}

bool ClsImap::ExpungeAndClose(ProgressEvent* event) {
    Call call(*this, "ExpungeAndClose", event);
    return call.finish(closeMailbox(call, "imapExpungeAndCloseResponse"));
}

static bool hasExpunged(const ImapResultSet& response) {
    for (int i = 0; i < response.size(); ++i)
        if (uint32_t number; ImapCursor(response, i).takeUntagged(number, "EXPUNGE")) return true;
    return false;
}

bool ClsImap::Expunge(ProgressEvent* event) {
    Call call(*this, "Expunge", event);
    const bool ok = call.ensureSelectedState() && call.run("EXPUNGE", "imapExpungeResponse") && call.isWritable() &&
                    (hasExpunged(call.response) || !isAnyMessage(call, "DELETED") ||
                     failWith(call.log,
                              "The server has said OK, but kept messages that are marked as deleted. Perhaps "
                              "you lack the right to remove them."));
    if (!ok && StringBuffer(std::string(call.response.statusLine()).c_str()).containsSubstringNoCase("invalid state"))
        call.log.LogError(
            "The 'invalid state' error can happen if no mailbox is selected, or if the mailbox was selected for "
            "read-only by calling ExamineMailbox.");
    return call.finish(ok);
}

// ---- Managing ----

bool ClsImap::mailboxCommand(Call& call, const char* command, const XString& mailbox, const char* failure,
                             const char* logName) {
    call.log.LogDataX("mailbox", mailbox);
    return call.finish(
        call.ensureAuthenticatedState() &&
        (call.run(command + encodeMailboxName(mailbox.getUtf8()), logName) || failWith(call.log, failure)));
}

bool ClsImap::CreateMailbox(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "CreateMailbox", event);
    return mailboxCommand(call, "CREATE ", mailbox, "Failed to create mailbox", "imapCreateMailboxResponse");
}

bool ClsImap::Subscribe(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "Subscribe", event);
    return mailboxCommand(call, "SUBSCRIBE ", mailbox, "Failed to subscribe to mailbox", "imapSubscribeResponse");
}

bool ClsImap::Unsubscribe(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "Unsubscribe", event);
    return mailboxCommand(call, "UNSUBSCRIBE ", mailbox, "Failed to unsubscribe to mailbox", "imapUnsubscribeResponse");
}

bool ClsImap::DeleteMailbox(const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "DeleteMailbox", event);
    const auto attempt = [&call](const std::string& path) {
        return call.run("DELETE " + path, "imapDeleteResponse") || failWith(call.log, "Failed to delete mailbox...");
    };
    return call.finish(call.ensureAuthenticatedState() &&
                       withSeparatorRetries(call, {mailbox, nullptr, true}, attempt));
}

bool ClsImap::RenameMailbox(const XString& mailbox, const XString& newName, ProgressEvent* event) {
    Call call(*this, "RenameMailbox", event);
    call.log.LogDataX("toMailbox", newName);
    const auto attempt = [&call](const std::string& paths) {
        return call.run("RENAME " + paths, "imapRenameResponse") || failWith(call.log, "Failed to rename mailbox...");
    };
    return call.finish(call.ensureAuthenticatedState() &&
                       withSeparatorRetries(call, {mailbox, &newName, true}, attempt));
}

bool ClsImap::GetMailboxStatus(const XString& mailbox, XString& out, ProgressEvent* event) {
    Call call(*this, "GetMailboxStatus", event);
    call.log.LogDataX("mailboxPath", mailbox);
    const std::string command =
        "STATUS " + encodeMailboxName(mailbox.getUtf8()) + " (MESSAGES RECENT UIDNEXT UIDVALIDITY UNSEEN)";
    std::string xml;
    const bool ok = call.ensureAuthenticatedState() && call.run(command, "imapStatusResponse") &&
                    (composeStatusXml(call.response, xml) || failWith(call.log, "unexpected response."));
    return call.finish(out.setFromUtf8(xml.c_str()) && ok);
}

// ---- Listing ----

ClsMailboxes* ClsImap::listMailboxes(Call& call, const char* command, const XString& reference,
                                     const XString& pattern) {
    call.log.LogDataX("reference", reference);
    call.log.LogDataX("mailbox", pattern);
    const std::string text = command + quotedString(reference.getUtf8()) + " " +
                             encodeMailboxName(pattern.isEmpty() ? "%" : pattern.getUtf8());
    ClsRef<ClsMailboxes> mailboxes(ClsMailboxes::createNewCls());
    const bool ok = mailboxes && call.run(text, "imapListResponse") && mailboxes->load(call.response, m_separatorChar);
    return call.finish(std::move(mailboxes), ok);
}

ClsMailboxes* ClsImap::ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* event) {
    Call call(*this, "ListMailboxes", event);
    return listMailboxes(call, "LIST ", reference, pattern);
}

ClsMailboxes* ClsImap::ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* event) {
    Call call(*this, "ListSubscribed", event);
    return listMailboxes(call, "LSUB ", reference, pattern);
}

// ---- Quotas (RFC 2087) ----

bool ClsImap::getQuota(Call& call, const std::string& command, XString& out) {
    out.clear();
    return call.finish(call.run(command, "rawResponse") && out.setFromUtf8(composeQuotaJson(call.response).c_str()));
}

bool ClsImap::GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* event) {
    Call call(*this, "GetQuotaRoot", event);
    // Some callers quote the name themselves.
    const char* const name = mailbox.getUtf8();
    std::string content;
    const bool isQuoted = ImapCursor(name).readText(content) && quotedString(content) == name;
    return getQuota(call, "GETQUOTAROOT " + (isQuoted ? name : encodeMailboxName(name)), out);
}

bool ClsImap::GetQuota(const XString& root, XString& out, ProgressEvent* event) {
    Call call(*this, "GetQuota", event);
    return getQuota(call, "GETQUOTA " + quotedString(root.getUtf8()), out);
}

bool ClsImap::SetQuota(const XString& root, const XString& resource, int limit, ProgressEvent* event) {
    Call call(*this, "SetQuota", event);
    if (!isPlainWordList(resource.getUtf8())) return call.finish(failWith(call.log, "Invalid resource name."));
    const std::string command =
        "SETQUOTA " + quotedString(root.getUtf8()) + " (" + resource.getUtf8() + " " + std::to_string(limit) + ")";
    return call.finish(call.run(command, "rawResponse") || failWith(call.log, "Response did not indicate success."));
}

// ---- Copies and moves ----

std::vector<std::string> compactTextsOf(const ClsMessageSet& messages) {
    constexpr size_t kMostOfASet = 6500;  // leaves room for the name of a mailbox
    XString text;
    messages.ToCompactString(text);
    std::string_view rest = text.getUtf8();
    std::vector<std::string> pieces;
    while (rest.size() > kMostOfASet) {
        const size_t comma = rest.rfind(',', kMostOfASet);
        pieces.emplace_back(rest.substr(0, comma));
        rest.remove_prefix(comma + 1);
    }
    if (!rest.empty()) pieces.emplace_back(rest);
    return pieces;
}

std::string rangeText(int first, int count) {
    const uint64_t start = static_cast<uint32_t>(first), last = std::min<uint64_t>(start + count - 1, UINT32_MAX);
    return std::to_string(start) + (last > start ? ":" + std::to_string(last) : "");
}

bool ClsImap::Copy(int id, bool isUid, const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "Copy", event);
    const auto attempt = [&](const std::string& path) {
        return call.run(withUid(isUid, "COPY ") + rangeText(id, 1) + " " + path, "imapCopyResponse");
    };
    return call.finish(call.ensureSelectedState() && call.isValid(call.logged(id, isUid)) &&
                       withSeparatorRetries(call, {mailbox}, attempt));
}

bool ClsImap::CopyMultiple(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "CopyMultiple", event);
    if (messages.get_Count() == 0) {
        call.log.LogInfo("Message set is empty.");
        return call.finish(true);
    }
    const auto copy = [&](const std::string& set) {
        return call.run(withUid(messages.get_HasUids(), "COPY ") + set + " " + encodeMailboxName(mailbox.getUtf8()),
                        "imapCopyMultipleResponse");
    };
    const std::vector<std::string> sets = compactTextsOf(messages);
    return call.finish(call.ensureSelectedState() && std::all_of(sets.begin(), sets.end(), copy));
}

bool ClsImap::CopySequence(int first, int count, const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "CopySequence", event);
    if (count <= 0) {
        call.log.LogInfo("Count is <= 0.");
        return call.finish(true);
    }
    const std::string command = "COPY " + rangeText(first, count) + " " + encodeMailboxName(mailbox.getUtf8());
    return call.finish(call.ensureSelectedState() && call.run(command, "imapCopySequenceResponse"));
}

// Each move lowers the sequence numbers of all messages behind it.
static std::vector<std::string> textsFromHighest(const ClsMessageSet& messages) {
    ExtIntArray ids, sorted;
    messages.copyIds(ids);
    std::vector<uint32_t> numbers;
    for (int i = 0; i < ids.getSize(); i++) numbers.push_back(static_cast<uint32_t>(ids.elementAt(i)));
    std::sort(numbers.begin(), numbers.end());
    for (const uint32_t number : numbers) sorted.append(static_cast<int>(number));
    const ClsRef<ClsMessageSet> inOrder(ClsMessageSet::createNewCls());
    if (!inOrder || !inOrder->replaceSet(sorted, false)) return {};
    std::vector<std::string> sets = compactTextsOf(*inOrder);
    std::reverse(sets.begin(), sets.end());
    return sets;
}

bool ClsImap::MoveMessages(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* event) {
    Call call(*this, "MoveMessages", event);
    if (messages.get_Count() == 0) {
        call.log.LogInfo("The message set is empty.");
        return call.finish(true);
    }
    std::vector<std::string> sets = compactTextsOf(messages);
    if (sets.size() > 1 && !messages.get_HasUids()) sets = textsFromHighest(messages);
    const auto move = [&](const std::string& set) {
        return call.run(withUid(messages.get_HasUids(), "MOVE ") + set + " " + encodeMailboxName(mailbox.getUtf8()),
                        "imapResponse") &&
               call.hadNoWarning();
    };
    return call.finish(std::all_of(sets.begin(), sets.end(), move));
}
