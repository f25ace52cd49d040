// What the header, the subject and a delivery report tell.
#include "mail/bounce/BounceCheck.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/log/LogContextExitor.h"
#include "mail/bounce/BounceTables.h"
#include "mail/email/tree/Email2.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

namespace {

// A null part gives an empty text, so callers can pass on a part that may not exist without a test
// of their own.
StringBuffer bodyOf(const Email2* part) {
    StringBuffer text;
    if (part) part->getOwnText(text);
    return text;
}

// Parts often repeat each other, so a text equal to what is already there isn't added a second
// time. Only a match of the whole text counts.
void appendIfOther(const StringBuffer& more, StringBuffer& text) {
    if (more.getSize() == 0 || more.equals(text)) return;
    text.append("\r\n");
    text.append(more);
}

StringBuffer without(const char* characters, const char* text) {
    StringBuffer rest(text);
    for (; *characters; ++characters) rest.removeCharOccurances(*characters);
    rest.trim2();
    return rest;
}

// Empty unless it has an "@".
StringBuffer addressAt(const char* text) {
    StringBuffer word;
    if (text) word.captureNonWS(text + strspn(text, " \t\r\n"));
    return word.containsChar('@') ? word : StringBuffer();
}

// What follows the beginning; null when the text has another.
const char* behind(const char* beginning, const StringBuffer& text) {
    // The result points into the text's own buffer, so it is good only as long as that text lives
    // and stays unchanged.
    return text.beginsWith(beginning) ? text.getString() + strlen(beginning) : nullptr;
}

}  // namespace

// ---- The message ----

StringBuffer BounceCheck::field(const char* name) const {
    StringBuffer value;
    m_email.getHeaderFieldUtf8(name, value);
    return value;
}

// Reads m_report, which loadReport() fills. Before that call there is nothing of this message to
// find.
StringBuffer BounceCheck::reportValue(const char* name) const {
    StringBuffer value;
    m_report.getMimeFieldUtf8(name, value);
    return value;
}

// The text is fetched on the first call only. The flag is set even when the message has no such
// body, so a failed search isn't repeated and m_plainText stays as it was.
const SearchedText& BounceCheck::plainText() {
    StringBuffer text;
    if (!m_hasPlainText && m_email.getPlainTextBodyUtf8(text)) m_plainText.set(text);
    m_hasPlainText = true;
    return m_plainText;
}

// Gathers the text that the checks search. It starts with the first part, or the message itself
// when it has no parts, and adds the second part where that belongs to the notice. The later
// sources are tried only while the text is still empty: first the delivery status, then the plain
// text body.
StringBuffer BounceCheck::getBounceData() {
    StringBuffer text = bodyOf(m_email.getNumParts() > 0 ? m_email.getPart(0) : &m_email);
    const Email2* const second = m_email.getPart(1);
    const bool isMessage = second && strstr(second->getContentType(), "rfc822");
    if (m_email.isMultipartReport()) {
        appendIfOther(bodyOf(second), text);
    } else if (m_email.isMultipartMixed() && second && (isMessage || second->equalsContentType("text/plain"))) {
        const StringBuffer body = bodyOf(second);
        // Words in an attached message that is encoded in base64 can't be matched, so the plain
        // text of the whole message is added in its place.
        const bool isUnreadable = isMessage && body.containsSubstringNoCase("Content-Transfer-Encoding: base64");
        if (isUnreadable) {
            text.append(plainText().text());
        } else {
            appendIfOther(body, text);
        }
        m_log.LogDataUint32(isUnreadable ? "newBounceDataSize5" : "newBounceDataSize1", text.getSize());
    }
    if (text.getSize() == 0) {
        text = bodyOf(m_email.findContentType("message/delivery-status"));
        m_log.LogDataUint32("newBounceDataSize2", text.getSize());
    }
    if (text.getSize() == 0) {
        text = plainText().text();
        m_log.LogDataUint32("newBounceDataSize3", text.getSize());
    }
    return text;
}

// Also true when the report is the first part of a multipart/mixed message. That makes it wider
// than the method of the same name in Email2, and checkAVGMAIL() relies on the difference.
bool BounceCheck::isMultipartReport() {
    const Email2* const first = m_email.getPart(0);
    if (!m_email.isMultipartMixed() || !first || !first->isMultipartReport()) return m_email.isMultipartReport();
    m_log.LogInfo("Found multipart/mixed --> multipart/report");
    return true;
}

// Has to run before any check, since they read the subject, sender, text and report flag from the
// members set here.
void BounceCheck::loadTransients() {
    StringBuffer subject = field("Subject");
    // Marks that spam filters put in front would keep the comparisons with the beginning of a
    // subject from matching. "SPAM-LOW: Returned mail: ..." has to start with "Returned mail:"
    // again, which also needs the trim below.
    for (const char* tag : {"Possible Spam :", "SPAM-LOW:", "SPAM >"}) subject.replaceFirstOccurance(tag, "", false);
    subject.trim2();
    m_subject.set(subject);
    m_email.getFromAddrUtf8(m_fromAddr);
    m_email.getFromNameUtf8(m_fromName);
    m_bounceData.set(getBounceData());
    m_isMultipartReport = isMultipartReport();
    m_log.LogDataSb("subject", subject);
    m_log.LogDataSb("fromAddr", m_fromAddr);
    m_log.LogDataSb("fromName", m_fromName);
}

// ---- Verdicts ----

BounceCheck::Type BounceCheck::decide(Type type, const char* rule) {
    // Logs the rule's number and hands the type back, so that a check can end in one statement.
    // The address stays as it is; whoever calls this has set it before or leaves it to
    // checkEmail().
    StringBuffer line;
    line.append2("Bounce type ", rule);
    m_log.LogInfo(line.getString());
    return type;
}

// For answers that the other side's own mailbox or filter sends, where the sender is the address
// in question. It replaces an address that an earlier check has left.
BounceCheck::Type BounceCheck::decideAboutSender(Type type, const char* rule) {
    m_bounceAddr = m_fromAddr;
    return decide(type, rule);
}

void BounceCheck::useSenderIfNone() {
    if (m_bounceAddr.getSize() == 0) m_bounceAddr = m_fromAddr;
}

// The entry that matched goes to the log, which shows later why a message got its verdict.
bool BounceCheck::has(const SearchedText& text, const char* const* table) {
    const char* const found = text.containsIndicator(table);
    if (found) m_log.LogData("matchedIndicator", found);
    return found != nullptr;
}

bool BounceCheck::isFullOrSoft(const SearchedText& text) {
    return has(text, MailboxFullIndicators) || has(text, SoftBounceIndicators);
}

// ---- The whole examination ----

void BounceCheck::cleanBounceAddress() {
    // An address that is dropped here is empty when checkEmail() looks for a missing one, so it
    // gets a second chance there.
    constexpr unsigned int kLongest = 300;
    if (m_bounceAddr.getSize() > kLongest && m_bounceAddr.containsSubstring("vFileStorage")) m_bounceAddr.clear();
    if (m_bounceAddr.charAt(0) == '<') m_bounceAddr = without("<>", m_bounceAddr.getString());
    m_bounceAddr.replaceAllOccurances("+AEA-", "@");
    m_bounceAddr.replaceAllOccurances("+AF8-", "_");
    if (m_bounceAddr.charAt(0) == '@') m_bounceAddr.removeChunk(0, 1);
}

// The last places to look: the "To" field of the returned headers, then a field of the message
// itself. What is found here doesn't pass through cleanBounceAddress(), which has already run.
void BounceCheck::findMissingAddress() {
    for (int i = 0; m_email.isMultipartReport() && i < m_email.getNumParts(); ++i) {
        if (!strstr(m_email.getPart(i)->getContentType(), "text/rfc822-headers")) continue;
        MimeHeader header;
        StringBuffer to;
        header.loadMimeHeaderText(bodyOf(m_email.getPart(i)).getString(), nullptr, 0, nullptr, m_log);
        header.getMimeFieldUtf8("To", to);
        if (to.containsChar('<')) {
            to.getBetween("<", ">", m_bounceAddr);
        } else {
            m_bounceAddr.append(to);
        }
        // Only the first part with headers counts, even if its "To" is empty.
        break;
    }
    if (m_bounceAddr.getSize() == 0) m_bounceAddr = field("X-Env-Sender");
}

// The order matters: the checks need what loadTransients() sets, the address is cleaned before it
// is tested for being empty, and the sender is used only after the search for a better address.
// Both results are set even when the type is kNone.
BounceCheck::Type BounceCheck::checkEmail(StringBuffer& bounceAddress, StringBuffer& bounceData) {
    loadTransients();
    Type type = checkEmailInner();
    m_log.LogDataLong("bounceType", type);
    cleanBounceAddress();
    if (type != kNone && m_bounceAddr.getSize() == 0) findMissingAddress();
    if (type == kSuspected && hasField("X-Autoreply-From")) {
        m_bounceAddr = field("X-Autoreply-From");
        m_log.LogInfo("Bounce type: 6.482");
        type = kAutoReply;
    }
    // These phrases count only when no check has reached a verdict, so they can't override a
    // bounce that quotes them.
    if (type == kNone &&
        (m_bounceData.contains("I am out of the office") || m_bounceData.contains("I will be out of the office"))) {
        m_log.LogInfo("Bounce type: 6.481");
        m_bounceAddr = m_fromAddr;
        type = kAutoReply;
    }
    // Some rules, such as 6.13 and 6.3, give a verdict without an address and depend on this step.
    if ((type == kSoft || type == kAutoReply) && m_bounceAddr.getSize() == 0) {
        m_log.LogInfo(type == kSoft ? "Using FROM address for soft bounce."
                                    : "Using FROM address for out-of-office/auto-reply.");
        m_bounceAddr = m_fromAddr;
    }
    bounceAddress = m_bounceAddr;
    // Not always the text from getBounceData(): checkMultipartReport() may have replaced it with
    // the report or the plain text.
    bounceData = m_bounceData.text();
    return type;
}

// The checks run in the order of the table and the first verdict ends the search, so moving a row
// can change the result for messages that fit several rules.
BounceCheck::Type BounceCheck::checkEmailInner() {
    static constexpr struct {
        const char* name;
        Type (BounceCheck::*run)();
    } kChecks[] = {
        {"checkAVGMAIL", &BounceCheck::checkAVGMAIL},
        {"checkSpecialCases1", &BounceCheck::checkSpecialCases1},
        {"checkMultipartReport", &BounceCheck::checkMultipartReport},
        {"checkSpecialSubjects", &BounceCheck::checkSpecialSubjects},
        {"checkSubjectList", &BounceCheck::checkSubjectList},
        {"checkFromAddrList", &BounceCheck::checkFromAddrList},
        {"checkSpecialCases2", &BounceCheck::checkSpecialCases2},
        {"checkSpecialCases3", &BounceCheck::checkSpecialCases3},
    };
    LogContextExitor context(m_log, "checkEmailInner");
    for (const auto& check : kChecks) {
        LogContextExitor step(m_log, check.name);
        // The condition takes kNone as false, so it has to keep the value 0.
        if (const Type type = (this->*check.run)()) return type;
    }
    // A report that no check could place still counts as a bounce: soft if its text names a full
    // mailbox or a network problem, otherwise hard.
    if (!m_isMultipartReport) return kNone;
    return has(m_bounceData, MailboxFullIndicators) || has(m_bounceData, NetworkProblems) ? decide(kSoft, "2.6")
                                                                                          : decide(kHard, "1.8");
}

// ---- Reports ----

// Of two recipients the one with the greater number counts.
int BounceCheck::gravityOf(const MimeHeader& recipient) {
    // The order of the names is the ranking, from 0 for the mildest to 3 for the gravest.
    enum { kArrived, kDelayed, kFailedForNow, kFailed };
    StringBuffer action, status, reason;
    recipient.getMimeFieldUtf8("Action", action);
    recipient.getMimeFieldUtf8("Status", status);
    recipient.getMimeFieldUtf8("Diagnostic-Code", reason);
    // A recipient without an "Action" field counts as arrived.
    if (!action.equalsIgnoreCase("failed")) return action.equalsIgnoreCase("delayed") ? kDelayed : kArrived;
    SearchedText diagnostic;
    diagnostic.set(reason);
    // "failed" with status 4.4.7 gives kFailedForNow. With 5.1.1 it gives kFailed, unless the
    // diagnostic speaks of a full mailbox or another passing problem.
    return status.charAt(0) == '4' || isFullOrSoft(diagnostic) ? kFailedForNow : kFailed;
}

// A report tells of the message first, then of each recipient behind a blank line. The gravest recipient's fields are
// the only ones that stay, so that the address and the verdict belong together.
StringBuffer BounceCheck::loadReport(StringBuffer status) {
    const auto parse = [&](const std::string& text, MimeHeader& fields) {
        fields.loadWholeText(text.data(), static_cast<unsigned int>(text.size()), 0, nullptr, m_log);
    };
    // The first section takes the fields about the message. Each recipient opens another one
    // behind it.
    std::vector<std::string> sections(1);
    std::string block;
    const auto endBlock = [&] {
        MimeHeader fields;
        parse(block, fields);
        // Only a block that names a recipient opens a section. Any other block joins the section
        // before it, so a stray blank line doesn't part a recipient from the rest of its fields.
        if (fields.hasField("Final-Recipient") || fields.hasField("Original-Recipient")) sections.emplace_back();
        sections.back() += block;
        block.clear();
    };
    // Leaves "\n" as the only line end to look for; each line gets its "\r\n" back when it joins a
    // block. This must be done before the loop, whose views point into this text.
    status.removeCharOccurances('\r');
    for (Text rest = textOf(status); !rest.empty();) {
        const Text line = rest.substr(0, rest.find('\n'));
        if (trimmed(line).empty()) {
            endBlock();
        } else {
            block.append(line).append("\r\n");
        }
        // The last line may have no line end. With "abc" left, size + 1 would be 4, but only 3
        // bytes can be removed.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    // The last recipient often has no blank line behind it, so its block is still open here.
    endBlock();

    int greatest = -1;
    std::string gravest;
    for (size_t i = 1; i < sections.size(); ++i) {
        MimeHeader recipient;
        parse(sections[i], recipient);
        // Starting from -1, even a recipient that ranks 0 is taken. Among equals the first one
        // stays.
        if (const int gravity = gravityOf(recipient); gravity > greatest) {
            greatest = gravity;
            gravest.swap(sections[i]);
        }
    }
    // The message's own section is counted, too: three sections mean two recipients.
    m_hasSeveralRecipients = sections.size() > 2;
    // The gravest recipient is joined to the message's fields before the parse, so m_report and
    // the returned text hold the same. Without recipients only the message's fields remain.
    parse(sections[0] += gravest, m_report);
    return StringBuffer(sections[0].c_str());
}

BounceCheck::Type BounceCheck::checkAVGMAIL() {
    // The first two conditions hold together only for a report wrapped in multipart/mixed.
    if (!m_isMultipartReport || !m_email.isMultipartMixed() || !field("content-type").containsSubstring("AVGMAIL"))
        return kNone;
    const Type type = checkMultipartReport();
    // Never kNone at this point, so such a message doesn't get to the checks further down the
    // table.
    return type != kNone ? type : decide(kHard, "1.AVG");
}

// Needs m_report. Without a "Feedback-Type" it isn't a feedback report, and checkMultipartReport()
// goes on with the delivery fields.
BounceCheck::Type BounceCheck::checkFeedbackReport() {
    const StringBuffer feedback = reportValue("Feedback-Type");
    if (feedback.getSize() == 0) return kNone;
    if (feedback.equalsIgnoreCase("virus")) return decide(kVirus, "10.3");
    return feedback.equalsIgnoreCase("abuse") || feedback.equalsIgnoreCase("fraud") ? decide(kAbuse, "15.1")
                                                                                    : decide(kTransient, "7.11");
}

// Prefers the address that the sender wrote to over the one where the mail ended up.
void BounceCheck::getReportAddress() {
    m_bounceAddr = reportValue("Original-recipient");
    // The final recipient of an alias is nobody whom the sender knows.
    if (m_bounceAddr.getSize() == 0 && !plainText().contains("(generated from"))
        m_bounceAddr = reportValue("Final-Recipient");
    if (m_bounceAddr.getSize() == 0) m_bounceAddr = reportValue("Original-Rcpt-To");
    if (m_bounceAddr.getSize() > 0) m_log.LogDataSb("OriginalRecipient", m_bounceAddr);
    for (const char* kind : {"rfc822;", "utf-8;", "local;"}) m_bounceAddr.replaceFirstOccurance(kind, "", true);
    m_bounceAddr.trim2();
    if (m_bounceAddr.containsSubstring("vFileStorage")) m_bounceAddr.clear();
}

// The address is set before the delivery verdicts and stays when this returns kNone, so later
// checks and the fallback in checkEmailInner() can still use it.
BounceCheck::Type BounceCheck::checkMultipartReport() {
    if (!m_isMultipartReport) return kNone;
    m_log.LogInfo("This is a multipart/report email.");
    XString content;
    m_email.getDeliveryStatusContent(content, m_log);
    SearchedText report, diagnostic;
    // Loads m_report as well, so it has to come before any reportValue(). The searched text has
    // only the gravest recipient, while content keeps all of them.
    report.set(loadReport(content.getUtf8Sb()));
    if (const Type type = checkFeedbackReport()) {
        m_log.LogDataLong("feedbackReportBounceType2", type);
        return type;
    }
    m_log.LogInfo("Getting multipart/report info (2)");
    m_log.LogInfo("Filling sbBounceData with multipart/report info..");
    getReportAddress();
    diagnostic.set(reportValue("Diagnostic-Code"));
    // Makes the text that led to the verdict the bounce data that checkEmail() returns.
    const auto decideBy = [&](const StringBuffer& text, Type type, const char* rule) {
        m_bounceData.set(text);
        return decide(type, rule);
    };
    if (has(report, SenderBlockedIndicators)) return decide(kSenderBlocked, "5.1a");
    if (isFullOrSoft(diagnostic)) return decideBy(content.getUtf8Sb(), kSoft, "2.4");
    // With several recipients the text may mean another one.
    const bool isTextAboutOthers = m_hasSeveralRecipients && diagnostic.text().getSize() > 0;
    // Without a diagnostic for the gravest recipient, the plain text is the best hint there is and
    // is searched even when there are several.
    if (!isTextAboutOthers && has(plainText(), MailboxFullIndicators))
        return decideBy(plainText().text(), kSoft, "2.41");

    const StringBuffer action = reportValue("Action"), disposition = reportValue("Disposition");
    m_log.LogDataSb("reportAction", action);
    m_log.LogDataSb("reportDisposition", disposition);
    // Stands behind the searches for soft bounces, so a delayed message whose diagnostic names a
    // full mailbox is soft, not transient.
    if (action.equalsIgnoreCase("delayed") || action.equalsIgnoreCase("relayed") ||
        action.equalsIgnoreCase("delivered"))
        return decideBy(content.getUtf8Sb(), kTransient, "7.6a");
    if (action.equalsIgnoreCase("failed")) {
        // Such as a server that was out of reach for days.
        const bool isForNow = reportValue("Status").charAt(0) == '4';
        return decideBy(content.getUtf8Sb(), isForNow ? kSoft : kHard, isForNow ? "2.mri" : "1.mri");
    }
    // A read receipt ends like "manual-action/MDN-sent-manually; displayed".
    return disposition.endsWith("displayed") ? decideBy(content.getUtf8Sb(), kReadReceipt, "14.3b") : kNone;
}

// ---- Subjects and senders ----

BounceCheck::Type BounceCheck::checkSpecialCases1() {
    // Runs before the report check, so an automatic answer is recognized even if it comes in the
    // form of a report.
    if (field("X-Autoreply").equalsIgnoreCase("yes") || m_fromName.containsSubstringNoCase("Autoresponder"))
        return decideAboutSender(kAutoReply, "6.15");
    const SearchedText& data = m_bounceData;
    if (m_fromName.containsSubstring("Bluebottle Verification System") ||
        m_fromName.containsSubstring("Challenge Response") || data.contains("protected by Bluebottle") ||
        data.contains("one-time request to confirm") || data.contains("To authenticate your email, go to") ||
        data.contains("MailInBlack") || m_subject.contains("My spam filter requires") ||
        m_fromAddr.containsSubstring("rfxnoreply") || (data.contains("antispam") && data.contains("captcha.jsp")))
        return decideAboutSender(kChallenge, "12.11");
    if (m_subject.text().equalsIgnoreCase("Out of office") || m_fromName.containsSubstringNoCase("Auto-reply") ||
        data.contains("We will get back to you within"))
        return decide(kAutoReply, "6.13");
    return kNone;
}

BounceCheck::Type BounceCheck::checkSpecialSubjects() {
    const StringBuffer& subject = m_subject.text();
    // The subject alone proves the bounce. Without an address in it, the one that
    // checkMultipartReport() may have found stays.
    const auto isAbout = [&](const StringBuffer& address, const char* rule) {
        if (address.getSize() > 0) m_bounceAddr = address;
        return decide(kHard, rule);
    };
    if (subject.beginsWith("Returned mail: User unknown:") && subject.containsChar('<'))
        return isAbout(without("<>", subject.findFirstChar('<')), "1.1");
    if (const char* const rest = behind("Delivery failure (", subject)) return isAbout(without(")", rest), "1.2");
    if (const char* const rest = behind("Unable to deliver to ", subject)) return isAbout(addressAt(rest), "1.3");
    if (const char* const rest = behind("DELIVERY FAILURE: User ", subject)) {
        const char* const bracket = strchr(rest, '(');
        return isAbout(without("()", addressAt(bracket ? bracket + 1 : nullptr).getString()), "1.4");
    }
    if (subject.equals("Invalid E-Mail Address")) {
        StringBuffer address = field("original-recipient");
        address.replaceAllOccurances("rfc822;", "");
        address.trim2();
        // This subject decides only together with an address; otherwise the later checks get their
        // turn.
        if (address.getSize() > 0) return isAbout(address, "1.5");
    }
    if (m_subject.containsNoCase("confirmation") && hasField("X-WhiteList-Confirmation"))
        return decideAboutSender(kChallenge, "12.1");
    return kNone;
}

BounceCheck::Type BounceCheck::checkSubjectList() {
    const StringBuffer& subject = m_subject.text();
    // A forwarded bounce comes from a person, not from a mail server.
    if (subject.beginsWithIgnoreCase("Fwd:")) return kNone;
    int numMatched = 0;
    // An empty string ends the table, so no entry before the end may be empty.
    for (const char* const* entry = BounceSubjectList; **entry; ++entry) {
        // Entries with "*" are patterns for the whole subject; the others only have to match its
        // beginning.
        if (!(strchr(*entry, '*') ? subject.matches(*entry, false) : subject.beginsWithIgnoreCase(*entry))) continue;
        ++numMatched;
        m_log.LogData("SubjectMatch", *entry);
        // A matching subject is only a reason to examine the body. If that gives no verdict, the
        // next entries are tried.
        if (const Type type = checkEmailBody()) {
            m_log.LogInfo("Bounce type determined after checking email body.");
            m_log.LogDataLong("bType", type);
            return type;
        }
    }
    m_log.LogDataLong("numSubjectsMatched", numMatched);
    return kNone;
}

BounceCheck::Type BounceCheck::checkFromAddrList() {
    m_log.LogInfo("Checking fromAddr...");
    // An invoice from a postmaster address is ordinary mail.
    if (m_fromAddr.containsSubstringNoCase("postmaster") && m_subject.containsNoCase("invoice")) return kNone;
    // Works like the subject list: an empty string ends the table, and a match counts only if the
    // body confirms it.
    for (const char* const* entry = BounceFromAddrList; **entry; ++entry) {
        if (!(strchr(*entry, '*') ? m_fromAddr.matches(*entry, false) : m_fromAddr.beginsWith(*entry))) continue;
        m_log.LogData("FromMatch", *entry);
        if (const Type type = checkEmailBody()) {
            m_log.LogInfo("Bounce type determined after checking email body..");
            m_log.LogDataLong("bType", type);
            return type;
        }
    }
    return kNone;
}

// ---- Other header fields ----

BounceCheck::Type BounceCheck::checkSpecialCases2() {
    m_log.LogInfo("Checking specific headers...");
    if (hasField("X-ChoiceMail-Registration-Request")) {
        // Nobody reads mail at such an address, so it is left empty and checkEmail() looks for
        // another.
        m_bounceAddr = m_fromAddr.containsSubstringNoCase("donotreply") ? StringBuffer() : m_fromAddr;
        return decide(kChallenge, "12.2");
    }
    if (field("Reply-To").containsSubstringNoCase("webmaster-confirm")) {
        checkEmailBody();  // for the address
        return decide(kChallenge, "12.3");
    }
    // Returns even when the body gives no verdict, so the tests below are skipped for these
    // messages.
    if (hasField("X-DSNContext")) return checkEmailBody();
    if (field("delivered-to").equalsIgnoreCase("autoresponder")) return decideAboutSender(kAutoReply, "6.2");
    StringBuffer body;
    m_email.getEffectiveText(body);
    if (body.containsSubstringNoCase("this is an auto response") ||
        body.containsSubstringNoCase("This is an automatic reply"))
        return decide(kAutoReply, "6.3");
    return kNone;
}

BounceCheck::Type BounceCheck::checkSpecialCases3() {
    // Leaves undecided reports to the last step of checkEmailInner(), which treats them as
    // bounces.
    if (m_isMultipartReport) return kNone;
    if (hasField("X-Apple-Unsubscribe")) return decideAboutSender(kUnsubscribe, "9.01");
    // "no" is what a person's mail says.
    if (hasField("Auto-Submitted") && !field("Auto-Submitted").equalsIgnoreCase("no"))
        return decideAboutSender(kAutoReply, "6.4");
    // The same field comes with challenges and with automatic replies; only the text tells them
    // apart.
    if (field("Precedence").equals("auto_reply"))
        return m_bounceData.contains("one-time inconvenience") ? decideAboutSender(kChallenge, "12.9")
                                                               : decideAboutSender(kAutoReply, "6.5");
    if (field("Reply-To").containsSubstringNoCase("challengereply")) return decideAboutSender(kAutoReply, "6.6");
    return m_fromAddr.containsSubstringNoCase("autoresponder") ? decide(kAutoReply, "6.7") : kNone;
}
