#pragma once

#include "mail/bounce/SearchedText.h"
#include "mime/header/MimeHeader.h"

class Email2;

// Tells what kind of automatic mail a message is, and which address it is about. It tries one heuristic after another,
// and the first that decides wins: callers rely on their order. One object serves one examination.
class BounceCheck {
  public:
    // 4, 8 and 13 have names too, but nothing leads to them.
    enum Type {
        kNone = 0,
        kHard = 1,
        kSoft = 2,
        kWithoutAddress = 3,
        kSenderBlocked = 5,
        kAutoReply = 6,
        kTransient = 7,
        kUnsubscribe = 9,
        kVirus = 10,
        kSuspected = 11,
        kChallenge = 12,
        kReadReceipt = 14,
        kAbuse = 15,
    };

    BounceCheck(Email2& email, LogBase& log) : m_email(email), m_log(log) {}
    virtual ~BounceCheck() = default;

    // Replaces both texts: the address, and the text that was examined.
    Type checkEmail(StringBuffer& bounceAddress, StringBuffer& bounceData);

  private:
    // ---- The message ----
    void loadTransients();
    StringBuffer getBounceData();
    bool isMultipartReport();
    StringBuffer field(const char* name) const;
    bool hasField(const char* name) const { return field(name).getSize() > 0; }
    StringBuffer reportValue(const char* name) const;
    const SearchedText& plainText();

    // ---- Verdicts; `rule` names the deciding step in the log ----
    Type decide(Type type, const char* rule);
    Type decideAboutSender(Type type, const char* rule);
    void useSenderIfNone();
    bool has(const SearchedText& text, const char* const* table);
    bool isFullOrSoft(const SearchedText& text);

    // ---- The checks, in their order; kNone lets the next one try ----
    Type checkEmailInner();
    Type checkAVGMAIL();
    Type checkSpecialCases1();  // automatic answers and challenges, by the sender's name and typical sentences
    Type checkMultipartReport();
    StringBuffer loadReport(StringBuffer status);
    int gravityOf(const MimeHeader& recipient);
    Type checkFeedbackReport();
    void getReportAddress();
    Type checkSpecialSubjects();
    Type checkSubjectList();
    Type checkFromAddrList();
    Type checkSpecialCases2();  // header fields of single products
    Type checkSpecialCases3();  // Auto-Submitted, Precedence and the like
    void cleanBounceAddress();
    void findMissingAddress();

    // ---- The body: BounceCheckBody.cpp ----
    Type checkEmailBody();
    Type checkNotice();
    Type checkMarkers(const SearchedText& text);
    Type judgeBesideAddress(const SearchedText& text);
    Type checkWithoutMarker();
    Type checkAttachedMessage();
    bool containsAutoReplyIndicator(const SearchedText& text);
    Type applyRules();

    Email2& m_email;
    LogBase& m_log;
    SearchedText m_subject;
    SearchedText m_bounceData;
    SearchedText m_plainText;
    bool m_hasPlainText = false;
    StringBuffer m_fromAddr;
    StringBuffer m_fromName;
    bool m_isMultipartReport = false;
    MimeHeader m_report;
    bool m_hasSeveralRecipients = false;
    StringBuffer m_bounceAddr;
    // The body is scanned once, however many checks ask.
    bool m_hasScanned = false;
    Type m_scannedType = kNone;
};
