
#include "http/ClientSupport.h"
#include "mail/bounce/ClsBounce.h"
#include "support/Mutations.h"

namespace {

string mail(const string& from, const string& subject, const string& body, const string& fields = "") {
    return "From: " + from + "\r\nSubject: " + subject + "\r\n" + fields + "\r\n" + body;
}

string multipart(const string& kind, const string& text, const string& secondType, const string& second,
                 const string& subject = "Notice") {
    return mail("MAILER-DAEMON@mx.test", subject,
                "--B\r\n\r\n" + text + "\r\n--B\r\nContent-Type: " + secondType + "\r\n\r\n" + second + "\r\n--B--\r\n",
                "Content-Type: multipart/" + kind + "; boundary=B\r\n");
}

string report(const string& fields, const string& text = "Sorry.") {
    return multipart("report", text, "message/delivery-status",
                     "Reporting-MTA: dns; mx.test\r\n\r\nFinal-Recipient: rfc822; <a@b.test>\r\n" + fields + "\r\n");
}

string notice(const string& body) { return mail("x@mx.test", "SPAM-LOW: Failure notice", body); }

TEST(Bounce, TypesAndAddresses) {
    const struct {
        string mime, verdict;
    } cases[] = {
        {mail("joe@b.test", "Lunch", "Unknown user: a@b.test", "Auto-Submitted: no\r\n"), "0 "},
        {mail("joe@b.test", "Fwd: Out of Office", "Unknown user: a@b.test"), "0 "},
        {mail("postmaster@b.test", "Your invoice", "Unknown user: a@b.test"), "0 "},
        {report("Action: failed"), "1 a@b.test"},
        {report("Action: failed\r\nOriginal-Recipient: RFC822;o@b.test"), "1 o@b.test"},
        {report("Action: failed\r\nDiagnostic-Code: smtp; 552 Over QUOTA"), "2 a@b.test"},
        {report("Action: failed\r\nDiagnostic-Code: smtp; 554 blocked using a list"), "5 a@b.test"},
        {report("Action: failed\r\nStatus: 4.4.1"), "2 a@b.test"},
        {report("Action: relayed"), "7 a@b.test"},
        // The gravest of several recipients counts, with its own address.
        {report("Action: relayed\r\n\r\nFinal-Recipient: rfc822;c@b.test\r\nAction: failed\r\nStatus: 5.1.1"),
         "1 c@b.test"},
        {report("Action: failed\r\nStatus: 5.1.1\r\n\r\nFinal-Recipient: rfc822;c@b.test\r\nAction: delivered"),
         "1 a@b.test"},
        {report("Action: failed\r\nStatus: 4.2.2\r\n\r\nFinal-Recipient: rfc822;c@b.test\r\nAction: failed"),
         "1 c@b.test"},
        {report("Action: failed\r\nDiagnostic-Code: smtp;552 mailbox full\r\n\r\nFinal-Recipient: rfc822;c@b.test\r\n"
                "Action: failed\r\nDiagnostic-Code: smtp;550 unknown",
                "a: mailbox full, c: unknown"),
         "1 c@b.test"},
        {report("Disposition: manual-action/MDN-sent-manually; displayed"), "14 a@b.test"},
        {multipart("report", "x", "message/feedback-report", "Feedback-Type: abuse\r\n"), "15 "},
        {multipart("report", "x", "text/rfc822-headers", "To: A <a@b.test>\r\n"), "1 a@b.test"},
        {multipart("report", "x", "message/delivery-status", "Original-Rcpt-To: a@b.test\r\n"), "1 a@b.test"},
        {multipart("mixed", "x", "message/rfc822", "To: a@b.test\r\n\r\nhi", "A delay"), "7 a@b.test"},
        {mail("x@mx.test", "DELIVERY FAILURE: User a (a@b.test) not listed", ""), "1 a@b.test"},
        {notice("Unknown user: \"A B\" <a[AT]b.test>."), "1 a@b.test"},
        {notice("The following message, addressed to 'a@b.test',\r\nfailed"), "1 a@b.test"},
        {notice("Unknown user: a+AF8-c@b.testa_c@b.test"), "1 a_c@b.test"},
        {notice("RCPT To: postmaster@b.test\r\nFailed Recipient: Some One <a@b.test>"), "1 a@b.test"},
        {notice("To: me@c.test\r\nhere are headers from your email:\r\nto: a@b.test"), "1 a@b.test"},
        {notice("Unknown user: a@b.test\r\nIt will be retried until noon"), "7 a@b.test"},
        {notice("Unknown user: a@b.test contains a virus."), "10 a@b.test"},
        {notice("RCPT To: nobody\r\nMailbox full"), "2 x@mx.test"},
        {notice("Sorry\r\n<a@b.test>; - no such user here."), "1 a@b.test"},
        {notice("To learn more about MSN Groups"), "3 "},
        {notice("Something else"), "11 "},
        // The returned mail went to others too.
        {notice(
             "Sorry it didn't work out.\r\n\r\n<a@b.test>:\r\n550 unknown\r\n\r\n--- Below this line is a copy of the "
             "message.\r\n\r\nFrom: x@c.test\r\nTo: list@c.test\r\n\r\nThe mailbox is full"),
         "1 a@b.test"},
        {mail("joe@b.test", "Automatische Antwort: Hallo", "Bin weg"), "6 joe@b.test"},
        {mail("joe@b.test", "Re: hi", "I am out of the office"), "6 joe@b.test"},
        {mail("joe@b.test", "Re: hi", "a one-time inconvenience", "Precedence: auto_reply\r\n"), "12 joe@b.test"},
        {mail("joe@b.test", "unsubscribe me", ""), "9 joe@b.test"},
    };
    ClsBounce bounce;
    for (const auto& c : cases) {
        EXPECT_TRUE(bounce.ExamineMime(X(c.mime)));
        EXPECT_EQ(std::to_string(bounce.get_BounceType()) + " " + get(bounce, &ClsBounce::get_BounceAddress), c.verdict)
            << c.mime;
    }
    TempDir dir;
    EXPECT_TRUE(bounce.ExamineEml(X(dir.write("a.eml", report("Action: failed")))));
    EXPECT_FALSE(bounce.ExamineEml(X(dir.path("none"))));
    EXPECT_TRUE(bounce.get_BounceType() == 1);
    EXPECT_TRUE(get(bounce, &ClsBounce::get_BounceData).rfind("Reporting-MTA", 0) == 0);
}

TEST(SlowBounce, MutatedInput) {
    const string seeds[] = {report("Action: x"), notice("Unknown user: \"A\" *<a b<mailto:@> <"),
                            multipart("mixed", "- no such user here. @", "message/rfc822", "To: a@b.test\r\n\r\n")};
    ClsBounce bounce;
    Mutations(5000, "\n<>@:-").of({std::begin(seeds), std::end(seeds)}, [&](const string& text) {
        EXPECT_TRUE(bounce.ExamineMime(X(text)));
    });
}

}  // namespace
