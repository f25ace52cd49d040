// What the text of a notice tells.
#include <algorithm>
#include <memory>
#include <string>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "mail/bounce/BounceCheck.h"
#include "mail/bounce/BounceTables.h"
#include "mail/email/tree/Email2.h"

namespace {

constexpr char kWhiteSpace[] = " \t\r\n";

// One line of the last-resort table: which text to look in, how to compare, and the verdict. The
// enumerators of Source serve as indexes into the array of texts in applyRules, so both must keep
// the same order.
struct BounceRule {
    enum Source { kSubject, kBounceData, kFromName, kFromAddr } source;
    enum MatchKind { kBegins, kBeginsNoCase, kContainsNoCase } matchKind;
    const char* text;
    BounceCheck::Type bounceType;
};

// The first rule that applies wins, so a row's place is part of its meaning. The subject
// "Autoreply: Delivery Failure" is kHard, because the "Delivery Failure" row stands before the
// "Autoreply" row. The sender rows for "Mailer-Daemon@" and the like come late, so that a phrase
// in the subject or body can decide first.
constexpr BounceRule BounceRuleTable[] = {
    {BounceRule::kSubject, BounceRule::kBegins, "NDN:", BounceCheck::kHard},
    {BounceRule::kSubject, BounceRule::kBeginsNoCase, "Non-Delivery", BounceCheck::kHard},
    {BounceRule::kSubject, BounceRule::kContainsNoCase, "Delivery Failure", BounceCheck::kHard},
    {BounceRule::kBounceData, BounceRule::kContainsNoCase, "account is no longer accessed", BounceCheck::kHard},
    {BounceRule::kBounceData, BounceRule::kContainsNoCase, "undeliverable to the following", BounceCheck::kHard},
    {BounceRule::kBounceData, BounceRule::kContainsNoCase, "message did not reach", BounceCheck::kHard},
    {BounceRule::kBounceData, BounceRule::kContainsNoCase, "no longer works at", BounceCheck::kHard},
    {BounceRule::kBounceData, BounceRule::kContainsNoCase, "out of office", BounceCheck::kAutoReply},
    {BounceRule::kFromName, BounceRule::kContainsNoCase, "Automated", BounceCheck::kAutoReply},
    {BounceRule::kFromAddr, BounceRule::kContainsNoCase, "doNotReply", BounceCheck::kAutoReply},
    {BounceRule::kSubject, BounceRule::kContainsNoCase, "Thank you for contacting", BounceCheck::kAutoReply},
    {BounceRule::kSubject, BounceRule::kContainsNoCase, "Autoreply", BounceCheck::kAutoReply},
    {BounceRule::kSubject, BounceRule::kBeginsNoCase, "Microsoft Forefront Server", BounceCheck::kSenderBlocked},
    {BounceRule::kSubject, BounceRule::kContainsNoCase, "Blocked", BounceCheck::kSenderBlocked},
    {BounceRule::kFromAddr, BounceRule::kContainsNoCase, "Mailer-Daemon@", BounceCheck::kHard},
    {BounceRule::kFromAddr, BounceRule::kContainsNoCase, "Postmaster@", BounceCheck::kHard},
    {BounceRule::kFromAddr, BounceRule::kContainsNoCase, "majordomo@", BounceCheck::kHard},
    {BounceRule::kFromAddr, BounceRule::kContainsNoCase, "antispam", BounceCheck::kHard},
};

// The text behind an entry of BounceDataMarkers; null when the entry doesn't apply.
const char* behindMarker(const char* entry, const SearchedText& data) {
    // Splits the entry into condition and marker. An entry "[[Original]To:" has two brackets, the
    // condition "Original" and the marker "To:". Without a bracket the whole entry is the marker
    // and the condition stays empty.
    const size_t numBrackets = strspn(entry, "[");
    const char* const close = numBrackets > 0 ? strchr(entry, ']') : nullptr;
    const char* const marker = close ? close + 1 : entry + numBrackets;
    const std::string condition(entry + numBrackets, close ? close : entry + numBrackets);
    if ((close && !data.contains(condition.c_str())) || !data.contains(marker)) return nullptr;
    // With two brackets the search for the marker starts behind the condition. The condition was
    // found just before in its own case, so this search can't answer kAbsent and the sum is a
    // valid offset.
    const size_t from = close && numBrackets == 2 ? data.findNoCase(condition.c_str()) + condition.size() : 0;
    // Presence was tested in the marker's own case, but the place is that of the first match in
    // any case. The offset comes from the folded text and fits the original, because folding keeps
    // the length. The pointer returned leads into the text of `data` and lives no longer than
    // that.
    const size_t at = data.findNoCase(marker, from);
    return at == SearchedText::kAbsent ? nullptr : data.text().getString() + at + strlen(marker);
}

// Where the header of a returned mail begins.
size_t endOfNotice(const SearchedText& data) {
    // kAbsent is the greatest size_t, so std::min keeps the earliest field found, and kAbsent
    // remains when there is none. The blank line in front of each field is part of the search: a
    // "From:" in the middle of the notice doesn't end it.
    size_t end = SearchedText::kAbsent;
    for (const char* const field : {"\r\n\r\nReturn-Path:", "\r\n\r\nReceived:", "\r\n\r\nFrom:"})
        end = std::min(end, data.findNoCase(field));
    return end;
}

// Answers what follows it.
const char* appendUntil(const char* stops, const char* p, StringBuffer& out) {
    // Without a stop character, strcspn runs to the terminating null, and the pointer returned is
    // then the end of the text.
    const size_t length = strcspn(p, stops);
    out.appendN(p, static_cast<unsigned int>(length));
    return p + length;
}

// Cuts the likeliest word out of what follows a marker, still with its brackets and punctuation,
// which asAddress removes. White space skipped at the start includes line ends, so the address may
// stand on the next line. A quoted name and one "*" in front are passed over as well.
StringBuffer readCandidate(const char* p) {
    p += strspn(p, kWhiteSpace);
    if (const char* const endOfName = *p == '"' ? strchr(p + 1, '"') : nullptr)
        p = endOfName + 1 + strspn(endOfName + 1, kWhiteSpace);
    if (*p == '*') p += 1 + strspn(p + 1, kWhiteSpace);
    StringBuffer candidate;
    p = appendUntil(kWhiteSpace, p, candidate);
    // A bracket may hold blanks, so a word that opens one without an "@" is read on to the closing
    // ">" or the end of the line.
    if (!candidate.containsChar('@') && candidate.charAt(0) == '<') p = appendUntil(">\r\n\t", p, candidate);
    candidate.replaceAllOccurances("[AT]", "@");
    candidate.replaceAllOccurances("[DOT]", ".");
    p += strcspn(p, "<\r\n");
    if (!candidate.containsChar('@') && *p == '<') {
        candidate.clear();
        appendUntil(kWhiteSpace, p + 1, candidate);
    }
    return candidate;
}

void removePunctuation(const char* characters, StringBuffer& word) {
    if (word.lastChar() == ',') word.shorten(1);
    if (word.charAt(0) == '\'') word.removeChunk(0, 1);
    if (word.lastChar() == '\'') word.shorten(1);
    for (; *characters; ++characters) word.removeCharOccurances(*characters);
}

// Empty when it is none.
StringBuffer asAddress(StringBuffer word) {
    if (const char* const link = word.charAt(0) == '<' ? strstr(word.getString() + 1, "<mailto") : nullptr)
        word.chopAt(static_cast<unsigned int>(link - word.getString()));
    removePunctuation("<>`;\":()[]", word);
    word.chopAtFirstChar('/');
    while (word.lastChar() == '.') word.shorten(1);
    // These are the UTF-7 forms of "@" and "_". They must be decoded before the "@" characters are
    // counted, or the word would be rejected.
    word.replaceAllOccurances("+AEA-", "@");
    word.replaceAllOccurances("+AF8-", "_");
    word.trim2();
    const unsigned int numAts = word.countCharOccurances('@'), half = word.getSize() / 2;
    if (numAts == 2 && word.getSize() % 2 == 0 && memcmp(word.getString(), word.getString() + half, half) == 0)
        word.chopAt(half);
    return numAts > 0 ? word : StringBuffer();
}

// Goes back from the first "@" to the white space before it or to the start of the text, then
// copies up to the next white space. Without an "@" the result is empty. It strips fewer
// characters than asAddress, so a colon or parenthesis stays in the word.
StringBuffer firstWordWithAt(const StringBuffer& text) {
    StringBuffer word;
    const char* start = text.findFirstChar('@');
    while (start && start != text.getString() && !strchr(kWhiteSpace, start[-1])) --start;
    if (start) appendUntil(kWhiteSpace, start, word);
    removePunctuation("<>`;", word);
    return word;
}

}  // namespace

bool BounceCheck::containsAutoReplyIndicator(const SearchedText& text) {
    LogContextExitor context(m_log, "CheckingForAutoReply");
    const auto found = [&](const char* why) {
        m_log.LogInfo(why);
        return true;
    };
    // Uses contains rather than containsIndicator, because this table counts in its own case and
    // containsIndicator ignores case. The tests below look at sender and subject and give the same
    // answer whatever `text` is.
    for (const char* const* entry = AutoReplyIndicators; **entry; ++entry) {
        if (text.contains(*entry)) return found("Found auto-reply indicator in body.");
    }
    if (m_fromAddr.containsSubstringNoCase("listserv@")) return found("Found auto-reply indicator (1)");
    if (m_fromName.containsSubstringNoCase("auto response")) return found("Found auto-reply indicator (2)");
    if (m_subject.containsNoCase("Auto reply")) return found("Found auto-reply indicator (3)");
    if (m_fromAddr.containsSubstringNoCase("postmaster") && m_subject.containsNoCase("Email changed"))
        return found("Found auto-reply indicator (4)");
    // The subject of a forwarded mail speaks of the mail inside it, so the table of subjects isn't
    // applied to one that begins with "Fwd:".
    return !m_subject.text().beginsWithIgnoreCase("Fwd:") && m_subject.containsIndicator(AutoReplySubjectIndicators) &&
           found("Found auto-reply indicator in subject.");
}

// What decides behind a marker even when no address follows it.
BounceCheck::Type BounceCheck::judgeBesideAddress(const SearchedText& text) {
    // The first table that matches gives the verdict, so a virus notice that also says the sender
    // is blocked is kVirus. kNone sends checkMarkers on with its own tables or the next marker.
    if (has(text, VirusIndicators)) return decide(kVirus, "10.1");
    if (has(text, SenderBlockedIndicators)) return decide(kSenderBlocked, "5.3");
    if (isFullOrSoft(text)) return decide(kSoft, "2.3");
    if (has(m_subject, VirusIndicators)) return decide(kVirus, "10.1.1");
    if (!containsAutoReplyIndicator(text)) return kNone;
    return m_subject.contains("Please confirm") ? decide(kChallenge, "12.10") : decide(kAutoReply, "6.8");
}

// Expects m_bounceAddr to be empty, since the loop runs only that long. It tries the markers in
// the order of their table until one yields an address, and without an address or an earlier
// verdict the answer is kNone.
BounceCheck::Type BounceCheck::checkMarkers(const SearchedText& text) {
    bool isJudged = false;
    for (const char* const* entry = BounceDataMarkers; **entry && m_bounceAddr.getSize() == 0; ++entry) {
        const char* const rest = behindMarker(*entry, text);
        if (!rest) continue;
        m_bounceAddr = asAddress(readCandidate(rest));
        // The postmaster sends the notice and isn't the one who failed to get the mail, so the
        // search goes on. Such a hit doesn't use up the one call of judgeBesideAddress.
        if (m_bounceAddr.containsSubstringNoCase("postmaster")) {
            m_log.LogInfo("Postmaster is not the original recipient..");
            m_bounceAddr.clear();
        } else if (!isJudged) {
            // The judgement depends on the text and subject, not on the marker, so once is enough.
            // It is made whether or not this marker gave an address, and its verdict comes before
            // the tables below.
            isJudged = true;
            if (const Type type = judgeBesideAddress(text)) return type;
        }
    }
    if (m_bounceAddr.getSize() == 0) return kNone;
    static constexpr const char* kTemporary[] = {"Temporary local problem", "please try later", "451 Temporary",
                                                 "Status: 4.4.1", ""};
    // An address is known from here on, and the question is how final the failure is. Temporary
    // trouble is looked for first, and what matches no table is a hard bounce.
    if (has(text, NetworkProblems) || has(text, kTemporary)) return decide(kSoft, "2.1");
    if (has(text, TransientIndicators)) return decide(kTransient, "7.2");
    return has(text, SpamFilterIndicators) ? decide(kChallenge, "12.4") : decide(kHard, "1.10");
}

// The words of the notice count before those of the mail that it returns: that one's To needn't have failed.
BounceCheck::Type BounceCheck::checkNotice() {
    const size_t end = endOfNotice(m_bounceData);
    if (end != SearchedText::kAbsent) {
        SearchedText notice;
        StringBuffer text;
        text.appendN(m_bounceData.text().getString(), static_cast<unsigned int>(end));
        notice.set(text);
        const Type type = checkMarkers(notice);
        // A verdict without an address isn't final here: the whole text is examined again, as a
        // marker in the returned mail may still supply one.
        if (m_bounceAddr.getSize() > 0) return type;
    }
    return checkMarkers(m_bounceData);
}

BounceCheck::Type BounceCheck::checkWithoutMarker() {
    constexpr unsigned int kLongestScanned = 3999;
    const SearchedText& data = m_bounceData;
    // The list holds pointers, as a SearchedText is costly to copy. The body is asked before the
    // subject.
    for (const SearchedText* const text : std::initializer_list<const SearchedText*>{&data, &m_subject}) {
        if (!has(*text, VirusIndicators)) continue;
        // containsIndicator answers with the matching table entry, not with a place in the mail,
        // so this asks which phrase decided.
        if (strstr(text->containsIndicator(VirusIndicators), "GFI MailSecurity")) useSenderIfNone();
        return decide(kVirus, "10.2");
    }
    if (has(data, CannotDetermineRecipientStrings)) return decide(kWithoutAddress, "3.2");
    if (containsAutoReplyIndicator(data)) {
        // A postmaster who answers automatically isn't the address that the mail is about.
        if (!m_fromAddr.containsSubstringNoCase("postmaster")) useSenderIfNone();
        if (data.contains("Sender Address Verification")) return decide(kChallenge, "12.7");
        return data.contains("account is inactive") ? decide(kHard, "1.9049") : decide(kAutoReply, "6.9");
    }
    const char* unsubscribe = data.containsIndicator(UnsubscribeBodyIndicators);
    if (!unsubscribe) unsubscribe = m_subject.containsIndicator(UnsubscribeSubjectIndicators);
    if (unsubscribe) {
        m_log.LogData("MatchedUnsubscribeIndicator", unsubscribe);
        return decideAboutSender(kUnsubscribe, "9.1");
    }
    if (has(data, TransientIndicators)) return decide(kTransient, "7.1");
    if (has(data, SoftBounceIndicators)) return decide(kSoft, "2.5");
    if (!has(data, ScanIndicators)) return has(data, SpamFilterIndicators) ? decide(kChallenge, "12.5") : kNone;
    // Just in a text of up to 3999 bytes is the first word with "@" taken for the failed address.
    // A longer one leaves the address empty, and kNone lets checkAttachedMessage try.
    if (data.text().getSize() <= kLongestScanned) m_bounceAddr = firstWordWithAt(data.text());
    return m_bounceAddr.getSize() > 0 ? decide(kHard, "1.11") : kNone;
}

BounceCheck::Type BounceCheck::checkAttachedMessage() {
    LogNull quiet;
    // The message returned belongs to the caller, hence the unique_ptr. The first To address of
    // the first attached mail is taken for the failed one. Finding none is no error, so nothing is
    // logged and applyRules comes next.
    const std::unique_ptr<Email2> returned(m_email.getAttachedMessage(0, nullptr, quiet));
    if (returned) returned->getRecipientAddrUtf8(Email2::kTo, 0, m_bounceAddr);
    if (m_bounceAddr.getSize() == 0) return kNone;
    // Blocked senders count as kSoft here, unlike in judgeBesideAddress, where they give
    // kSenderBlocked. An attached mail with a recipient that matches nothing below ends as kHard.
    if (has(plainText(), MailboxFullIndicators) || has(m_bounceData, MailboxFullIndicators) ||
        has(plainText(), SenderBlockedIndicators) || has(m_bounceData, NetworkProblems) ||
        has(m_bounceData, SenderBlockedIndicators))
        return decide(kSoft, "2.2");
    if (has(m_subject, AbuseIndicators)) return decide(kAbuse, "15.2");
    if (m_subject.containsNoCase("delay")) return decide(kTransient, "7.10");
    return m_bounceData.containsNoCase("452 4.1.1") ? decide(kSoft, "2.14") : decide(kHard, "1.14");
}

static bool applies(const BounceRule& rule, const StringBuffer& text) {
    switch (rule.matchKind) {
        case BounceRule::kBegins:
            return text.beginsWith(rule.text);
        case BounceRule::kBeginsNoCase:
            return text.beginsWithIgnoreCase(rule.text);
        // Stands for kContainsNoCase; a new MatchKind without a case of its own would be treated
        // the same.
        default:
            return text.containsSubstringNoCase(rule.text);
    }
}

BounceCheck::Type BounceCheck::applyRules() {
    const StringBuffer* const sources[] = {&m_subject.text(), &m_bounceData.text(), &m_fromName, &m_fromAddr};
    for (const BounceRule& rule : BounceRuleTable) {
        if (!applies(rule, *sources[rule.source])) continue;
        m_log.LogDataLong("BounceType", rule.bounceType);
        return rule.bounceType;
    }
    // A multipart report that no rule knows stays undecided, while any other mail that gets this
    // far is at least suspected.
    if (m_isMultipartReport) return kNone;
    m_log.LogDataSbN("m_sbBounceData", m_bounceData.text(), 65536);
    return decide(kSuspected, "11.1");
}

// The address of a report stays unless the body names one.
BounceCheck::Type BounceCheck::checkEmailBody() {
    // Later calls get the kept verdict and leave m_bounceAddr as it is.
    if (m_hasScanned) return m_scannedType;
    m_hasScanned = true;
    LogContextExitor context(m_log, "checkEmailBody");
    StringBuffer reported;
    // The address has to be out of the way, because checkMarkers stops looking as soon as there is
    // one. It comes back at the end if no step found another.
    reported.takeSb(m_bounceAddr);
    // From the most telling evidence to the weakest: an address behind a marker, phrases alone,
    // the attached mail, then the short rules. Each step runs only while the verdict is kNone.
    for (const auto step : {&BounceCheck::checkNotice, &BounceCheck::checkWithoutMarker,
                            &BounceCheck::checkAttachedMessage, &BounceCheck::applyRules}) {
        if (m_scannedType == kNone) m_scannedType = (this->*step)();
    }
    if (m_bounceAddr.getSize() == 0) m_bounceAddr = reported;
    return m_scannedType;
}
