// Against servers that lie, stall or answer in unusual ways.

#include <atomic>

#include "core/platform/Psdk.h"
#include "core/progress/ProgressEvent.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/ntlm/ClsNtlm.h"
#include "mail/imap/ImapClient.h"
#include "mail/imap/ImapScript.h"

namespace {

// The scripts are ways in which STARTTLS comes to nothing: a refusal, a session that is already
// authenticated, an OK with more plain text behind it, an untagged OK alone, a farewell and a
// greeting of another protocol. In the third, "aaac" is the tag that the command after STARTTLS
// would get, so a client that kept the early bytes would take them for the answer to its login.
TEST(ImapScriptedPeer, NoPasswordGoesWithoutTheTlsThatWasAskedFor) {
    const std::vector<std::string> scripts[] = {
        {"* OK hi|", "@ NO not here|"},
        {"* PREAUTH hi|", "@ BAD already in|"},
        {"* OK hi|", "@ OK go|aaac OK logged in|"},
        {"* OK hi|", "* OK so|"},
        {"* BYE full|"},
        {"+OK mail by another protocol|"},
    };
    for (const auto& script : scripts) {
        const ScriptedServer server(imapScript(script));
        const ImapClient client(server.port());
        client->put_StartTls(true);
        EXPECT_FALSE(client.connect()) << script.back();
        // Logging in after the failed connect must not open a way around the missing TLS.
        EXPECT_FALSE(client.login()) << script.back();
        EXPECT_FALSE(client->IsConnected()) << script.back();
        // Looks through the whole traffic, since a password sent before the failure would be lost
        // all the same.
        EXPECT_FALSE(has(server.receivedInAll(), "LOGIN"));
    }
    // Port 143 is the plain IMAP port, so SSL asked for there is turned into STARTTLS. The result
    // of Connect doesn't matter here, just the setting that it changes.
    const ImapClient client(143);
    client->put_Ssl(true);
    client->Connect(Text(""), nullptr);
    EXPECT_TRUE(client->get_StartTls());
}

// A row holds the server's answers, the method to set, a text that must occur in what the client
// sent, and whether the session ends up logged in. An empty "sent" means that not a single byte
// may have gone out. In the fourth row CRAM-MD5 is offered but refused; the client asks for the
// capabilities again and then falls back to LOGIN, which is why the offer stands there twice.
TEST(ImapScriptedPeer, ThePasswordGoesOnlyWhereTheServerWantsIt) {
    const std::string offer = "* CAPABILITY IMAP4rev1 AUTH=PLAIN AUTH=CRAM-MD5";
    const struct {
        std::vector<std::string> script;
        const char *method, *sent;
        bool isLoggedIn;
    } cases[] = {
        {{"* OK [CAPABILITY IMAP4rev1 LOGINDISABLED] hi|"}, "", "", false},
        {{"* OK hi|", "* CAPABILITY LOGINDISABLED IMAP4rev1|@ OK|"}, "PLAIN", "CAPABILITY|", false},
        {{"* OK hi|", offer + "|@ OK|", "+ YQ==|", "@ OK|"}, "", "CAPABILITY|aaac AUTHENTICATE CRAM-MD5|", true},
        {{"* OK hi|", offer + "|@ OK|", "+ YQ==|", "@ NO|", offer + "|@ OK|", "@ OK|"},
         "",
         " LOGIN \"user\" \"secret-pw\"|",
         true},
        {{"* OK hi|", offer + "|@ OK|", "@ OK|"}, "LOGIN", "CAPABILITY|aaac LOGIN \"user\" \"secret-pw\"|", true},
        {{"* OK hi|", offer + "|@ OK|", "@ OK|"}, "AUTO", "CAPABILITY|aaac LOGIN \"user\" \"secret-pw\"|", true},
        {{"* PREAUTH [CAPABILITY IMAP4rev1] hi|", "@ BAD already in|"}, "", "LOGIN", true},
    };
    for (const auto& c : cases) {
        const ScriptedServer server(imapScript(c.script));
        const ImapClient client(server.port());
        // An empty method leaves the client's own default in place.
        if (*c.method) client->put_AuthMethod(Text(c.method));
        ASSERT_TRUE(client.connect());
        const bool isPreauthenticated = has(c.script[0], "PREAUTH");
        EXPECT_EQ(client->IsLoggedIn(), isPreauthenticated);
        // After PREAUTH the server answers the login with BAD, so login fails, yet the session
        // stays authenticated as the next check shows.
        EXPECT_EQ(client.login(), c.isLoggedIn && !isPreauthenticated) << c.script[0];
        EXPECT_EQ(client->IsLoggedIn(), c.isLoggedIn);
        client->Disconnect(nullptr);
        const std::string sent = server.receivedInAll();
        // For the row without expected text this also covers Disconnect, which may not send
        // anything either.
        EXPECT_TRUE(*c.sent ? has(sent, lines(c.sent)) : sent.empty()) << sent;
    }
}

// In code page 1252 the "ß" is one byte, in UTF-8 it is two. The bytes on the wire have to be the
// two, although the code page is switched just before the login.
TEST(ImapScriptedPeer, AnUmlautInThePasswordIsUtf8WhateverTheLocale) {
    const ScriptedServer server(imapScript({"* OK [CAPABILITY IMAP4rev1] hi|", "@ OK|"}));
    const ImapClient client(server.port());
    client->put_AuthMethod(Text("LOGIN"));
    ASSERT_TRUE(client.connect());
    // The code page belongs to no client and would leak into other tests, so the old one is put
    // back. The login between is checked with EXPECT, which doesn't leave the test before that
    // happens.
    const int before = Psdk::getAnsiCodePage();
    Psdk::setAnsiCodePage(1252);
    EXPECT_TRUE(client.login("geheimß"));
    Psdk::setAnsiCodePage(before);
    client->Disconnect(nullptr);
    EXPECT_TRUE(has(server.receivedInAll(), "LOGIN \"user\" \"geheimß\"\r\n"));
}

// A BYE must show up as the reason in the log, whether it is the greeting, the whole answer to the
// login, or comes twice in front of a tagged OK.
TEST(ImapScriptedPeer, AFarewellIsTheCause) {
    const char cause[] = "cause: The server has answered: BYE Internal error";
    const std::string greeting = "* OK [CAPABILITY IMAP4rev1] hi|", farewell = "* BYE Internal error|";
    for (const std::vector<std::string>& script :
         {std::vector<std::string>{farewell}, {greeting, farewell}, {greeting, farewell + farewell + "@ OK|"}}) {
        const ScriptedServer server(imapScript(script));
        const ImapClient client(server.port());
        // With the first script connect fails already; with the other two it's the login.
        EXPECT_FALSE(client.connect() && client.login());
        EXPECT_TRUE(has(client.log(), cause));
    }
    // The first answer goes to the Noop and the second to the IDLE, in which "@" stands for the
    // tag of the IDLE command.
    const ScriptedServer server(afterSelect({farewell + "@ OK|", "+ idling|" + farewell + "@ OK|"}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    // The tagged OK behind the farewell still makes this a success, and the client goes on to
    // idle.
    EXPECT_TRUE(client->Noop(nullptr));
    EXPECT_TRUE(client->IdleStart(nullptr));
    // Here the farewell is the failure, even though a tagged OK follows it.
    EXPECT_EQ(client.ask(&ClsImap::IdleCheck, 60000), "(false)");
    EXPECT_TRUE(has(client.log(), cause));
}

// Servers cut or refuse longer ones. A move lowers the sequence numbers behind it.
TEST(ImapScriptedPeer, NoCommandLineIsTooLong) {
    // Six answers serve three commands that go out in two pieces each. "+ go" lets the literal of
    // the APPEND come, and the last OK ends it.
    const ScriptedServer server(afterSelect({"@ OK|", "@ OK|", "@ OK|", "@ OK|", "@ OK|", "@ OK|", "+ go|", "@ OK|"}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    std::string ids;
    // Odd numbers alone, because neighbours would shrink to a short range such as 1:2999. These
    // are 1500 numbers, and with their commas they take 6944 characters.
    for (int id = 1; id < 3000; id += 2) ids += (id > 1 ? "," : "") + std::to_string(id);
    // Sequence numbers and not UIDs, as the order of the moves matters just for them.
    const auto set = setOf(ids.c_str(), false);
    EXPECT_TRUE(client->SetFlags(*set, Text("x"), 1, nullptr));
    EXPECT_TRUE(client->CopyMultiple(*set, Text("a"), nullptr));
    EXPECT_TRUE(client->MoveMessages(*set, Text("a"), nullptr));
    // "XYZ" is no known zone, and the command checked below goes out without a date. The empty
    // message becomes a literal of two bytes.
    EXPECT_TRUE(client->AppendMimeWithDateStr(Text("a"), Text(""), Text("Mon, 28 Dec 2026 10:00:00 XYZ"), nullptr));
    client->Disconnect(nullptr);
    const std::string sent = server.receivedInAll();
    // Measures from one line feed to the next, so the carriage return counts too.
    for (size_t at = 0, end; (end = sent.find('\n', at)) != std::string::npos; at = end + 1) EXPECT_LT(end - at, 8000u);
    EXPECT_LT(sent.find("STORE 1,"), sent.find(",2999 +FLAGS"));
    EXPECT_LT(sent.find("COPY 1,"), sent.find(",2999 \"a\""));
    // The piece with the highest numbers has to go first: moving message 1 before message 2999
    // would turn 2999 into 2998. The search begins at the first MOVE because the COPY ends in the
    // same text.
    EXPECT_LT(sent.find(",2999 \"a\"", sent.find("MOVE")), sent.find("MOVE 1,"));
    EXPECT_TRUE(has(sent, "APPEND \"a\" (\\Seen) {2}"));
}

// A line break inside an argument would end the command and let the rest pass as a new one. The
// calls down to SetMailFlag have to fail before they send anything; the tags in the final
// comparison show it, since the APPEND has "aaae" and the CREATE before it therefore "aaad", right
// behind the login and the select.
TEST(ImapScriptedPeer, NoArgumentBecomesACommand) {
    // One for each of the four commands that are sent. The untagged line in front must not be
    // taken for the answer.
    const std::string refusal = "* 3 EXISTS|@ NO no|";
    const ScriptedServer server(afterSelect({refusal, refusal, refusal, refusal}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    const Text evil("a\r\nx DELETE victim"), fine("a");
    // 31 February has valid-looking fields but is no date.
    ZelvaneSysTime noSuchDay;
    noSuchDay.m_year = 2020, noSuchDay.m_month = 2, noSuchDay.m_day = 31;
    EXPECT_FALSE(client->SetFlag(1, true, evil, 1, nullptr));
    // No line break is needed to do harm: the parenthesis would close the list of flags.
    EXPECT_FALSE(client->StoreFlags(1, true, Text("a) (b"), 1, nullptr));
    EXPECT_FALSE(client->SetFlags(*setOf("1"), evil, 1, nullptr));
    EXPECT_FALSE(client->SetQuota(evil, fine, 1, nullptr));
    EXPECT_FALSE(client->ListMailboxes(evil, fine, nullptr));
    EXPECT_FALSE(client->Search(evil, true, nullptr));
    EXPECT_FALSE(client->Sort(evil, fine, fine, true, nullptr));
    EXPECT_FALSE(client->ThreadCmd(fine, evil, fine, true, nullptr));
    EXPECT_FALSE(client->AppendMimeWithDate(fine, fine, noSuchDay, nullptr));
    EXPECT_EQ(client.ask(&ClsImap::GetQuota, evil), "(false)");
    // The UID is read from the header of the e-mail, which may have come from anywhere. As a set,
    // 1:* would mean the whole mailbox, and its messages would be marked as deleted.
    const Ref<ClsEmail> fromFile = loaded(lines("zvx-imap-uid: 1:*|zvx-imap-isUid: YES||"));
    EXPECT_FALSE(client->SetMailFlag(*fromFile, Text("Deleted"), 1, nullptr));

    // Only these four are sent, and no literal behind its refusal.
    EXPECT_FALSE(client->CreateMailbox(evil, nullptr));
    // The text has 18 characters and is announced as {20}, as a line break is added to the
    // message. The server answers NO instead of "+", so the literal must stay unsent.
    EXPECT_FALSE(client->AppendMime(fine, evil, nullptr));
    // A literal may hold line breaks, and its size of 18 is right, so the criteria are valid and
    // the command line goes out.
    EXPECT_FALSE(client->Search(Text("TEXT {18}\r\n"s + evil.getUtf8()), true, nullptr));
    // A refusal by the server is still a response, so the call succeeds and hands out the NO.
    EXPECT_TRUE(has(client.ask(&ClsImap::SendRawCommand, Text("login user raw-pw")), "NO no"));
    EXPECT_TRUE(has(client.log(), "Search:"));
    EXPECT_TRUE(has(client.log(), "SendRawCommand:"));
    // A raw command can be a login as well, and its password must be kept out of both logs.
    EXPECT_FALSE(client.said("raw-pw"));
    EXPECT_FALSE(has(client.log(), "raw-pw"));
    EXPECT_FALSE(client.login(evil.getUtf8()));
    client->Disconnect(nullptr);
    const std::string sent = server.receivedInAll();
    // Compares to the very end, so the login with a line break in the password and the Disconnect
    // must not have added a byte.
    EXPECT_EQ(sent.substr(sent.find("CREATE")),
              lines("CREATE \"a&AA0ACg-x DELETE victim\"|aaae APPEND \"a\" (\\Seen) {20}|"
                    "aaaf UID SEARCH TEXT {18}|aaag login user raw-pw|"));
}

// The literal in the first row looks like the tagged end of the response: "@" becomes "aaad", the
// tag of the first command after the select, and that makes exactly the ten announced bytes. The
// size of the last row is 2 to the power of 32 plus 3; cut to 32 bits it would be 3 and fit the
// "abc" behind it. An answer about UID 6 must not be passed off as message 5.
TEST(ImapScriptedPeer, AFetchGivesThatMessageOrNothing) {
    const struct {
        const char *answer, *expected;
        bool staysConnected;
    } cases[] = {
        {"* 4 FETCH (FLAGS ())|* OK {3}|* 1 FETCH (BODY[] {10}|@ OK\r\r\n UID 5)|* 2 EXISTS|@ OK|", "aaad OK\r\r\n",
         true},
        {"* 1 FETCH (UID 5 BODY[] \"a\\\"b\")|@ OK|", "a\"b", true},
        {"* 1 FETCH (UID 5 BODY[]{4}|a: b)|@ OK|", "a: b", true},
        {"* 1 FETCH (UID 5 BODY[] )|@ OK|", "(false)", true},
        {"* 1 FETCH (UID 5 BODY[] NIL)|@ OK|", "(false)", true},
        {"* 1 FETCH (UID 6 BODY[] \"other\")|@ OK|", "(false)", true},
        {"* 1 FETCH (UID 5 BODY[] \"half\")|@ NO broken|", "(false)", true},
        {"* 1 FETCH (UID 5 BODY[] {100}|cut", "(false)", false},
        {"* 1 FETCH (UID 5 BODY[] {4000000000}|", "(false)", false},
        {"* 1 FETCH (UID 5 BODY[] {4294967299}|abc)|@ OK|", "(false)", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        // Where the connection should last, a further OK waits for the Noop.
        const ScriptedServer server(c.staysConnected ? afterSelect({c.answer, "@ OK|"}) : afterSelect({c.answer}));
        const ImapClient client(server.port());
        ASSERT_TRUE(client.open());
        EXPECT_EQ(client.ask(&ClsImap::FetchSingleAsMime, 5, true), c.expected);
        // Once a literal is cut off or its size is refused, the client can't tell where the next
        // response begins, so it has to give up the connection.
        EXPECT_EQ(client->Noop(nullptr), c.staysConnected);
    }
}

// The wanted part is 2, so BODY[2.MIME] and BODY[1.2] are passed over, while BODY[2]<0> counts.
// Quoted strings and literals may hold parentheses and blanks that look like the end of the item.
// An attachment may be empty, even if nothing stands behind its number, but NIL and a missing item
// are failures.
TEST(ImapScriptedPeer, AnAttachmentIsWhatStandsBehindItsNumber) {
    const struct {
        const char *items, *expected;
    } cases[] = {
        {"BODY[2] {4}|)a b UID 5", ")a b"},
        {"UID 5 BODY[2]{3}|a)b", "a)b"},
        {"BODY[2] \") x\" FLAGS ()", ") x"},
        {"BODY[2.MIME] {3}|a:b BODY[1.2] NIL BODY[2]<0> {2}|ok", "ok"},
        {"BODY[2]<0>\"ok\" BODY[HEADER.FIELDS (To)]{2}|a:", "ok"},
        {"UID 5 BODY[2] \"\"", ""},
        {"UID 5 BODY[2] ", ""},
        {"BODY[2]", ""},
        {"BODY[2] NIL", "(false)"},
        {"BODY[HEADER] ", "(false)"},
    };
    // The e-mail itself says where its attachment is found: index 0 belongs to the header field
    // that ends in 1, and its value is the part number on the server.
    const Ref<ClsEmail> email = loaded(lines("zvx-imap-uid: 5|zvx-imap-attach-pt-1: 2||"));
    for (const auto& c : cases) {
        const ScriptedServer server(afterSelect({"* 1 FETCH ("s + c.items + ")|@ OK|"}));
        const ImapClient client(server.port());
        ASSERT_TRUE(client.open());
        EXPECT_EQ(client.ask(&ClsImap::FetchAttachmentString, *email, 0, Text("utf-8")), c.expected) << c.items;
    }
}

// One FETCH asks for the whole range, and what didn't come is then asked for singly. In the second
// row 3 and 1 arrive in the wrong order and 2 is missing, so the last command asks for 2 alone and
// the bundle is put back in order. If the transfer breaks off, the message at which it stopped is
// listed as failed, and the one behind it is in neither set.
TEST(ImapScriptedPeer, ManyMessagesComeAtOnceAndWhatIsMissingByItself) {
    // The default size of 13 is exactly the length of the subject line with a one-digit number. A
    // larger one is filled up with "x"; a smaller one would make the fill length wrap around.
    // Message 2 gets UID 12.
    const auto message = [](int number, int size = 13) {
        const std::string subject = "Subject: s" + std::to_string(number) + "\r\n";
        return "* " + std::to_string(number) + " FETCH (UID 1" + std::to_string(number) + " BODY[] {" +
               std::to_string(size) + "}|" + subject + std::string(size - subject.size(), 'x') + ")|";
    };
    // Answers the question for sizes that comes first in the row with a listener. Of two messages
    // with 20000 bytes each, the first ends at about 50 percent, so the abort at 60 falls into the
    // second.
    const std::string sizes = "* 1 FETCH (RFC822.SIZE 20000)|* 2 FETCH (RFC822.SIZE 20000)|@ OK|";
    struct Listener : ProgressEvent {
        void pevPercentDone(int percent, bool& abort) override { abort = percent >= 60; }
    } listener;
    const struct {
        std::vector<std::string> answers;
        const char *subjects, *fetched, *failed, *lastSet;
        bool aborts;
    } cases[] = {
        {{message(1) + message(2) + message(3) + "@ OK|"}, "s1,s2,s3", "1,2,3", "", "1:3", false},
        {{message(3) + message(1) + "@ NO|", "@ NO|"}, "s1,s3", "1,3", "2", "2", false},
        {{"@ NO|", message(1) + "@ OK|", "@ OK|", message(3) + "@ OK|"}, "s1,s3", "1,3", "2", "3", false},
        {{message(1) + "* 2 FETCH (UID 12 BODY[] {100}|Subj"}, "s1", "1", "2", "1:3", false},
        {{sizes, message(1, 20000) + message(2, 20000) + message(3)}, "s1", "1", "2", "1:3", true},
    };
    for (const auto& c : cases) {
        const ScriptedServer server(afterSelect(c.answers));
        const ImapClient client(server.port());
        ASSERT_TRUE(client.open());
        // Without peeking a STORE would follow the FETCH, and neither the script nor the last
        // command would fit.
        client->put_PeekMode(true);
        const Ref<ClsMessageSet> failed = setOf(""), fetched = setOf("");
        EXPECT_EQ(fieldsOf(client->FetchChunk(1, 3, *failed, *fetched, c.aborts ? &listener : nullptr)), c.subjects);
        EXPECT_EQ(got(fetched, &ClsMessageSet::ToCommaSeparatedStr), c.fetched);
        EXPECT_EQ(got(failed, &ClsMessageSet::ToCommaSeparatedStr), c.failed);
        EXPECT_TRUE(has(client.text(&ClsImap::get_LastCommand), " FETCH "s + c.lastSet + " ("));
    }
    // What never came isn't marked as seen.
    const ScriptedServer server(afterSelect({message(1) + message(2) + "@ OK|", "@ OK|", "@ OK|"}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    // The order is that of the given set, 12 before 11, and not that of the answer. UID 13 is
    // asked for again and doesn't come.
    EXPECT_EQ(fieldsOf(client->FetchBundle(*setOf("12,13,11"), nullptr)), "s2,s1");
    EXPECT_TRUE(has(server.received(), "UID STORE 11:12 +FLAGS.SILENT (\\Seen)\r\n"));
}

// An empty list of flags is an answer too, and differs from not knowing the flags. The field must
// therefore be there without a value, for a single header as well as in a bundle.
TEST(ImapScriptedPeer, AFetchedHeaderTellsThatThereAreNoFlags) {
    const std::string header =
        "* 1 FETCH (UID 5 FLAGS () BODYSTRUCTURE (\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 0 0) BODY[HEADER] {9}|Ab: "
        "c||)|@ OK|";
    const ScriptedServer server(afterSelect({header, header}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    EXPECT_TRUE(has(mimeOf(Ref<ClsEmail>(client->FetchSingleHeader(5, true, nullptr))), "zvx-imap-flags:"));
    const Ref<ClsEmailBundle> bundle(client->FetchHeaders(*setOf("5"), nullptr));
    EXPECT_TRUE(has(mimeOf(Ref<ClsEmail>(bundle->GetEmail(0))), "zvx-imap-flags:"));
}

// The literal of 16 bytes is a line break, the ten characters of the subject and two more line
// breaks. A reader that takes the first empty line for the end of the header would find no fields.
TEST(ImapScriptedPeer, AHeaderMayBeginWithAnEmptyLine) {
    const std::string header =
        "* 1 FETCH (UID 5 FLAGS () BODYSTRUCTURE (\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 0 0) BODY[HEADER] "
        "{16}||Subject: s||)|@ OK|";
    const ScriptedServer server(afterSelect({header, header, header, header}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    EXPECT_EQ(fieldOf(Ref<ClsEmail>(client->FetchSingleHeader(5, true, nullptr)), "Subject"), "s");
    EXPECT_EQ(fieldsOf(client->FetchHeaders(*setOf("5"), nullptr)), "s");
    EXPECT_EQ(fieldsOf(client->FetchSequenceHeaders(1, 1, nullptr)), "s");
    // The header comes back as text without its leading empty line.
    EXPECT_EQ(client.ask(&ClsImap::FetchSingleHeaderAsMime, 5, true), lines("Subject: s||"));
}

// The body structure isn't closed, so the header behind it can't be reached.
TEST(ImapScriptedPeer, NoHeaderIsNoEmptyHeader) {
    const std::string cut = "* 1 FETCH (UID 5 BODYSTRUCTURE ((\"TEXT\" \"PLAIN\" BODY[HEADER] {3}|a:b)|@ OK|";
    const ScriptedServer server(afterSelect({cut, cut}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    EXPECT_FALSE(client->FetchSingleHeader(5, true, nullptr));
    EXPECT_TRUE(has(client.log(), "stoppedBefore"));
    // The bundle exists but holds nothing; a missing one would give "(null)".
    EXPECT_EQ(fieldsOf(client->FetchHeaders(*setOf("5"), nullptr)), "");
}

// When the server says NO, the caller must get a null pointer and not an empty result, which would
// look like a mailbox without mail.
TEST(ImapScriptedPeer, ARefusalIsNoEmptyMailboxAndDeletesNoOther) {
    const std::string no = "@ NO no|";
    const ScriptedServer server(
        afterSelect({no, no, no, no, no, no, no, no, no, "* LIST () \".\" a/b|@ OK|", "@ OK|"}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    EXPECT_FALSE(client->GetAllUids(nullptr));
    EXPECT_FALSE(client->FetchSingleHeader(1, false, nullptr));
    EXPECT_TRUE(has(client.log(), "Failed to fetch email summary")) << client.log();
    EXPECT_FALSE(client->FetchSequenceHeaders(1, 2, nullptr));
    EXPECT_TRUE(has(client.log(), "Failed to fetch sequence range of summaries")) << client.log();
    // Zero as a number and zero as a count are wrong in the call itself, and each has its own
    // message in the log.
    EXPECT_FALSE(client->FetchSequenceHeaders(0, 1, nullptr));
    EXPECT_TRUE(has(client.log(), "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0)."))
        << client.log();
    EXPECT_FALSE(client->FetchSequenceAsMime(1, 0, nullptr));
    EXPECT_TRUE(has(client.log(), "Invalid count\n")) << client.log();
    EXPECT_FALSE(client->FetchHeaders(*setOf("1"), nullptr));
    EXPECT_FALSE(client->FetchBundle(*setOf("1"), nullptr));
    EXPECT_FALSE(client->FetchBundleAsMime(*setOf("1"), nullptr));
    EXPECT_FALSE(client->IdleStart(nullptr));
    // The server names "." as its separator, though the mailbox has a slash in its name. With the
    // slash replaced the name would be a.b, which may be a different mailbox, so that must not
    // appear in the session.
    EXPECT_FALSE(client->DeleteMailbox(Text("a/b"), nullptr));
    EXPECT_TRUE(client.said("LIST"));
    EXPECT_FALSE(client.said("a.b"));
    // Succeeds only if the calls before have used up the refusals and the connection has survived
    // them.
    EXPECT_TRUE(client->Noop(nullptr));
}

// The server promises to keep just \Seen. For other flags, and for an EXPUNGE that reports no
// message, the client has to ask with a SEARCH whether the change took place. The script therefore
// holds two answers for such a call, an OK and the result of the search.
TEST(ImapScriptedPeer, AnOkIsNotTakenForAChangeThatTheServerNeverPromised) {
    const std::string ok = "@ OK|", found = "* SEARCH 5|@ OK|", none = "* SEARCH|@ OK|";
    const ScriptedServer server(imapScript({"* OK [CAPABILITY x] hi|", ok, "* OK [PERMANENTFLAGS (\\Seen)]|@ OK|", ok,
                                            ok, found, ok, none, ok, found, "* 1 EXPUNGE|@ OK|"}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    // The name is matched without regard to case or backslash, so this flag is a promised one and
    // no search follows.
    EXPECT_TRUE(client->SetFlag(5, true, Text("seen"), 1, nullptr));
    // The search for messages without the flag still finds 5, so it wasn't set.
    EXPECT_FALSE(client->SetFlag(5, true, Text("Flagged"), 1, nullptr));
    // Taking a flag away is checked the other way round: nothing may be found that still has it.
    EXPECT_TRUE(client->SetFlag(5, false, Text("Own"), 0, nullptr));
    // The search finds a message that is still marked as deleted. The second call gets an EXPUNGE
    // line and needs no search.
    EXPECT_FALSE(client->Expunge(nullptr));
    EXPECT_TRUE(client->Expunge(nullptr));
    client->Disconnect(nullptr);
    const std::string sent = server.receivedInAll();
    for (const char* question : {" SEARCH UID 5 UNFlagged\r\n", " SEARCH 5 KEYWORD Own\r\n", " SEARCH DELETED\r\n"})
        EXPECT_TRUE(has(sent, question)) << question;
}

// UIDs hold only as long as UIDVALIDITY stays the same. The checks see 7 again, then 8 and then 9;
// after a change the known UIDs mean nothing, and the search has to bring back the whole mailbox.
TEST(ImapScriptedPeer, AllMailIsNewInAMailboxThatWasMadeAnew) {
    const auto selected = [](int uidValidity, int uidNext) {
        return "* OK [UIDVALIDITY " + std::to_string(uidValidity) + "]|* OK [UIDNEXT " + std::to_string(uidNext) +
               "]|@ OK|";
    };
    // The 99 belongs to the mailbox "Sent" and must not replace the 7 that is remembered for
    // INBOX. The empty answer in the script below is for the line of the message itself; the
    // APPEND isn't complete until the line break behind it.
    const std::string appended = "@ OK [APPENDUID 99 1] in another mailbox|", ok = "@ OK|";
    const ScriptedServer server(imapScript({"* OK [CAPABILITY x] hi|", ok, selected(7, 3), "+ go|", "", appended,
                                            selected(7, 3), selected(8, 3), "* SEARCH 1 2|@ OK|", selected(9, 2),
                                            "@ NO|", selected(9, 2), "* SEARCH 1|@ OK|", selected(9, 2)}));
    const ImapClient client(server.port());
    ASSERT_TRUE(client.open());
    EXPECT_TRUE(client->AppendMime(Text("Sent"), Text("x"), nullptr));
    // The third check selects with 9 but its search is refused. It must not count as done, or the
    // fourth would miss message 1.
    for (const char* const found : {"", "1,2", "(null)", "1", ""})
        EXPECT_EQ(idsOf(client->CheckForNewEmail(nullptr)), found);
}

// Untagged lines and challenges may come at any point of a login, and just the line with its tag
// decides. For DIGEST-MD5 even a tagged OK isn't enough if the server hasn't proved that it knows
// the password.
TEST(ImapScriptedPeer, OnlyTheTaggedLineEndsALogin) {
    const Ref<ClsNtlm> ntlm(ClsNtlm::createNewCls());
    ntlm->put_TargetName(Text("server"));
    // ClsNtlm plays the server here and makes a challenge that fits the client's NTLM.
    const std::string type2 = got(ntlm, &ClsNtlm::GenType2, Text(got(ntlm, &ClsNtlm::GenType1)));
    const std::string nonce = "+ bm9uY2U9ImEiLHFvcD0iYXV0aCIsYWxnb3JpdGhtPW1kNS1zZXNz|";
    const struct {
        const char* method;
        std::vector<std::string> script;
        bool succeeds;
    } cases[] = {
        {"NTLM", {"+|", "+ " + type2 + "|", "* CAPABILITY x|@ OK|"}, true},
        {"NTLM", {"+|", "+ bm8=|", "@ BAD cancelled|"}, false},
        {"CRAM-MD5", {"+ YQ==|", "* OK so|@ NO|"}, false},
        {"DIGEST-MD5", {nonce, "@ OK without proof|"}, false},
        {"DIGEST-MD5", {nonce, "+ cnNwYXV0aD0wMA==|", "@ OK|"}, false},
        {"XOAUTH2", {"+ e30=|", "@ NO|"}, false},
    };
    // Copied, because the greeting and one more answer are added to the script.
    for (auto c : cases) {
        c.script.insert(c.script.begin(), "* OK hi|");
        c.script.push_back("* CAPABILITY next|@ OK|");
        const ScriptedServer server(imapScript(c.script));
        const ImapClient client(server.port());
        client->put_AuthMethod(Text(c.method));
        ASSERT_TRUE(client.connect());
        EXPECT_EQ(client.login(), c.succeeds) << c.method;
        EXPECT_FALSE(client.said("TlRMTVNTUAAD"));
        // If the login had stopped too early or read too far, this command would meet a leftover
        // line instead of its own answer.
        EXPECT_TRUE(has(client.ask(&ClsImap::Capability), "next"));
    }
}

TEST(ImapScriptedPeer, ANoticeInPiecesIsNotLost) {
    // Shared by the thread of the server and the test, and declared before the server so that it
    // outlives the script.
    std::atomic<bool> hasLooked{false};
    const ScriptedServer server([&](Conversation& c) {
        // The answer to the IDLE ends in the middle of a line, and the rest is held back until the
        // first check has returned.
        afterSelect({"+ idling|* 3 EXISTS|* 2 FETCH (FLA"})(c);
        while (!hasLooked) c.stall(1);
        c.send("GS (\\Seen))\r\n");
        // Keeps the connection open, so that the second check doesn't fail because of its end.
        c.readToEnd();
    });
    const ImapClient client(server.port());
    // No ASSERT here or below: leaving the test early would leave hasLooked false, and the loop in
    // the script would not end.
    EXPECT_TRUE(client.open());
    EXPECT_TRUE(client->IdleStart(nullptr));
    // Gives the complete notice at once and keeps the half line for the next check.
    EXPECT_EQ(client.ask(&ClsImap::IdleCheck, 0), "<idle><exists>3</exists></idle>");
    hasLooked = true;
    EXPECT_EQ(client.ask(&ClsImap::IdleCheck, 60000), "<idle><flags seqnum=\"2\"><flag>\\Seen</flag></flags></idle>");
}

}  // namespace
