// Flags, on the server and in fetched e-mails.

#include <algorithm>

#include "core/strings/chars/AsciiText.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ClsMessageSet.h"
#include "mail/imap/object/ImapFields.h"

static std::string prepFlagName(const XString& flag) {
    StringBuffer name(flag.getUtf8());
    for (const char c : {'\\', '/', '"'}) name.removeCharOccurances(c);
    name.trim2();
    return name.getString();
}

bool ClsImap::fetchFlags_u(Call& call, ImapMessageRef message, ImapFlags& flags) {
    if (!call.isValid(message) ||
        !call.accepted(m_imap.fetch(std::to_string(message.id), message.isUid, "(FLAGS)", call.io), "imapResponse"))
        return false;
    for (const ImapMsgSummary& summary : parseMultipleSummaries(call.response, call.log)) {
        if (!summary.hasFlags || !summary.isAbout(message)) continue;
        flags = summary.flags;
        return true;
    }
    return failWith(call.log, "No email exists with the given UID or sequence number.");
}

bool ClsImap::FetchFlags(int id, bool isUid, XString& out, ProgressEvent* event) {
    Call call(*this, "FetchFlags", event);
    ImapFlags flags;
    const bool ok = fetchFlags_u(call, call.logged(id, isUid), flags);
    return call.finish(out.setFromUtf8(flags.getAllFlags().c_str()) && ok);
}

bool ClsImap::store(Call& call, const std::string& set, bool isUid, bool add, std::string_view flags) {
    call.log.LogData("Flag", std::string(flags).c_str());
    call.log.LogDataBool("Value", add);
    if (!isPlainWordList(flags)) return failWith(call.log, "Invalid flag name.");
    return call.run(withUid(isUid, "STORE ") + set + (add ? " +" : " -") + "FLAGS.SILENT (" + std::string(flags) + ")",
                    "imapResponse") &&
           call.hadNoWarning() && call.isWritable();
}

// The search key for a message with such a flag, or without.
static std::string searchKey(const std::string& flag, bool isSet) {
    if (flag[0] == '\\') return (isSet ? "" : "UN") + flag.substr(1);
    return (isSet ? "KEYWORD " : "UNKEYWORD ") + flag;
}

// A server says OK, too, to what it doesn't do, as in a shared mailbox where the user lacks the right. So it is asked
// about the flags that it doesn't promise to keep.
bool ClsImap::changeFlags(Call& call, const std::string& set, bool isUid, bool add, std::string_view flags) {
    if (!store(call, set, isUid, add, flags)) return false;
    if (m_permanentFlags.getSize() == 0) return true;
    ImapFlags changed, kept;
    changed.setFlags(flags);
    kept.setFlags(m_permanentFlags.getString() + 1);
    for (const std::string& flag : changed.m_names) {
        if (kept.isFlagSet(flag) || (flag[0] != '\\' && kept.isFlagSet("\\*"))) continue;
        if (isAnyMessage(call, withUid(isUid, "") + set + " " + searchKey(flag, !add)))
            return failWith(call.log,
                            "The server has said OK, but not changed the flag. Perhaps it knows no such flag, or "
                            "you lack the right to change it.");
    }
    return true;
}

bool ClsImap::SetFlag(int id, bool isUid, const XString& flag, int value, ProgressEvent* event) {
    Call call(*this, "SetFlag", event);
    return call.finish(call.isValid(call.logged(id, isUid)) && call.ensureSelectedState() &&
                       changeFlags(call, rangeText(id, 1), isUid, value != 0, withBackslash(prepFlagName(flag))));
}

bool ClsImap::SetFlags(ClsMessageSet& messages, const XString& flag, int value, ProgressEvent* event) {
    Call call(*this, "SetFlags", event);
    if (messages.get_Count() == 0) {
        call.log.LogInfo("The message set is empty.");
        return call.finish(true);
    }
    const auto change = [&](const std::string& set) {
        return changeFlags(call, set, messages.get_HasUids(), value != 0, withBackslash(trimmedView(flag.getUtf8())));
    };
    const std::vector<std::string> sets = compactTextsOf(messages);
    return call.finish(std::all_of(sets.begin(), sets.end(), change));
}

bool ClsImap::StoreFlags(int id, bool isUid, const XString& flags, int value, ProgressEvent* event) {
    Call call(*this, "StoreFlags", event);
    return call.finish(call.isValid(call.logged(id, isUid)) && call.ensureSelectedState() &&
                       changeFlags(call, rangeText(id, 1), isUid, value != 0, flags.getUtf8()));
}

// ---- Of e-mails ----

bool ClsImap::isOfSelectedMailbox(const ClsEmail& email, LogBase& log) const {
    const std::string mailbox = ImapFields::read(email, "mailbox");
    return mailbox.empty() || m_mailboxId.getSize() == 0 || m_mailboxId.equals(mailbox.c_str()) ||
           failWith(log, "The e-mail is from another mailbox than the selected one.");
}

bool ClsImap::SetMailFlag(ClsEmail& email, const XString& flag, int value, ProgressEvent* event) {
    Call call(*this, "SetMailFlag", event);
    CritSecExitor lock(&email);
    ImapMessageRef message{};
    if (!ImapFields::readId(email, message, call.log))
        return call.finish(failWith(call.log, "Failed to get UID for email"));
    const std::string name = withBackslash(prepFlagName(flag));
    if (!call.isValid(message) || !call.ensureSelectedState() || !isOfSelectedMailbox(email, call.log) ||
        !changeFlags(call, std::to_string(message.id), message.isUid, value != 0, name))
        return call.finish(false);

    ImapFields fields;
    if (name[0] == '\\') {
        std::string field = name.substr(1);
        asciiToLower(field.data(), field.size());
        fields.add(field, value ? "YES" : "NO");
    }
    ImapFlags flags;
    flags.setFlags(ImapFields::read(email, "flags"));
    if (value) {
        flags.setFlag(name);
    } else {
        flags.clearFlag(name);
    }
    fields.add("flags", flags.getAllFlags());
    fields.writeTo(email, call.log);
    return call.finish(true);
}

int ClsImap::GetMailFlag(ClsEmail& email, const XString& flag) {
    Call call(*this, "GetMailFlag");
    const std::string name = prepFlagName(flag);
    const std::string own = withBackslash(name) != name ? ImapFields::read(email, name) : "";
    if (!own.empty()) return sameWord(own, "YES");
    ImapFlags flags;
    flags.setFlags(ImapFields::read(email, "flags"));
    return flags.isFlagSet(name) || flags.isFlagSet("\\" + name);
}

bool ClsImap::RefetchMailFlags(ClsEmail& email, ProgressEvent* event) {
    Call call(*this, "RefetchMailFlags", event);
    CritSecExitor lock(&email);
    ImapMessageRef message{};
    ImapFlags flags;
    if (!ImapFields::readId(email, message, call.log) || !isOfSelectedMailbox(email, call.log) ||
        !fetchFlags_u(call, message, flags))
        return call.finish(false);
    ImapFields fields;
    fields.addFlags(flags);
    fields.writeTo(email, call.log);
    return call.finish(true);
}
