// Appending messages.

#include "core/log/LogNull.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ImapFields.h"
#include "mail/imap/parse/ImapResponses.h"
#include "mime/entity/MessageText.h"
#include "mime/entity/MimeMessage2.h"
#include "objects/ClsStringBuilder.h"

void ClsImap::get_LastAppendedMime(XString& out) const {
    CritSecExitor lock(this);
    DataBuffer mime(m_imap.m_lastAppendedMime);
    out.clear();
    if (messageToText(mime)) out.takeFromUtf8Db(mime);
}

struct ClsImap::AppendFlags {
    bool seen = false, flagged = false, answered = false, draft = false;

    std::string asArgument() const {
        std::string names;
        for (const char* name : {seen ? " \\Seen" : "", flagged ? " \\Flagged" : "", answered ? " \\Answered" : "",
                                 draft ? " \\Draft" : ""})
            names += name;
        return names.empty() ? names : " (" + names.substr(1) + ")";
    }
};

static StringBuffer dateFieldOf(const StringBuffer& mime) {
    const std::string_view text = trimmedView({mime.getString(), mime.getSize()});
    const std::string_view toCrLf = text.substr(0, text.find("\n\r\n"));
    StringBuffer header((std::string(toCrLf.substr(0, toCrLf.find("\n\n"))) + "\n\r\n").c_str()), date;
    LogNull quiet;
    if (MimeMessage2 entity; entity.loadMimeComplete(header, quiet, false))
        entity.getHeaderFieldUtf8("Date", date, quiet);
    return date;
}

bool ClsImap::appendText(Call& call, const XString& mailbox, const XString& text, const AppendFlags& flags,
                         const char* date) {
    DataBuffer mime;
    return textToMessage(text.getUtf8(), text.getSizeUtf8(), mime) &&
           appendBytes(call, mailbox, viewOf(mime), flags, date);
}

bool ClsImap::appendBytes(Call& call, const XString& mailbox, std::string_view mime, const AppendFlags& flags,
                          const char* date) {
    call.log.LogDataX("mailbox", mailbox);
    std::string arguments = encodeMailboxName(mailbox.getUtf8()) + flags.asArgument();
    if (const std::string internalDate = processDate(date, call.log); !internalDate.empty()) {
        call.log.LogData("date", internalDate.c_str());
        arguments += " \"" + internalDate + "\"";
    }
    call.expect(static_cast<int64_t>(mime.size()));
    if (!call.accepted(m_imap.appendMime(arguments, mime, call.io), "imapAppendResponse")) return false;

    if (const std::string_view code = findResponseCode(call.response, "APPENDUID"); !code.empty()) {
        ImapCursor numbers(code);
        uint32_t validity = 0, uid = 0;
        if (numbers.takeId(validity)) m_uidValidity = validity;
        numbers.takeId(uid);
        m_appendUid = uid;
    }
    return true;
}

bool ClsImap::AppendMail(const XString& mailbox, ClsEmail& email, ProgressEvent* event) {
    Call call(*this, "AppendMail", event);
    CritSecExitor lock(&email);
    const auto has = [&email](const char* flag) { return ImapFields::read(email, flag) == "YES"; };
    StringBuffer mime;
    if (email.get_email2_careful()) email.get_email2_careful()->warnOfMissingAttachments(call.log);
    return call.finish(call.ensureAuthenticatedState() && email.getSendersCopy(mime, "zvx-", call.log) &&
                       appendBytes(call, mailbox, {mime.getString(), mime.getSize()},
                                   {m_appendSeen, has("flagged"), has("answered"), has("draft")},
                                   ImapFields::read(email, "internaldate").c_str()));
}

bool ClsImap::AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* event) {
    Call call(*this, "AppendMime", event);
    return call.finish(call.ensureAuthenticatedState() && appendText(call, mailbox, mime, {m_appendSeen}, ""));
}

bool ClsImap::AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                                  bool draft, ProgressEvent* event) {
    Call call(*this, "AppendMimeWithFlags", event);
    return call.finish(
        call.ensureAuthenticatedState() &&
        appendText(call, mailbox, mime, {seen, flagged, answered, draft}, dateFieldOf(mime.getUtf8Sb()).getString()));
}

bool ClsImap::AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder& mime, bool seen, bool flagged,
                                    bool answered, bool draft, ProgressEvent* event) {
    return AppendMimeWithFlags(mailbox, mime.m_str, seen, flagged, answered, draft, event);
}

bool ClsImap::AppendMimeWithDate(const XString& mailbox, const XString& mime, const ZelvaneSysTime& time,
                                 ProgressEvent* event) {
    Call call(*this, "AppendMimeWithDate", event);
    ZelvaneSysTime local;
    local.copyFrom(time);
    local.m_local = true;
    StringBuffer date;
    _zvDateParser::generateDateRFC822(local, date);
    const bool isGiven = time.m_year != 0;
    if (ZelvaneSysTime read; isGiven && !read.setFromRfc822String(date.getString(), call.log))
        return call.finish(false);
    return call.finish(appendText(call, mailbox, mime, {m_appendSeen}, date.getString()));
}

bool ClsImap::AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& time,
                                    ProgressEvent* event) {
    constexpr unsigned int kMostOfAMailbox = 1024, kMostOfADate = 256;
    Call call(*this, "AppendMimeWithDateStr", event);
    if (mailbox.getSizeUtf8() > kMostOfAMailbox || time.getSizeUtf8() > kMostOfADate ||
        mailbox.containsSubstringUtf8("Subject:") || time.containsSubstringUtf8("Subject:"))
        return call.finish(failWith(call.log, "The MIME string was passed in the wrong argument."));
    ZelvaneSysTime date;
    const bool isDate = !time.isEmpty() && date.setFromRfc822String(time.getUtf8(), call.log);
    return call.finish(appendText(call, mailbox, mime, {m_appendSeen}, isDate ? time.getUtf8() : ""));
}
