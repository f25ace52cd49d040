// Against Dovecot.

#include <set>

#include "core/log/LogNull.h"
#include "core/progress/ProgressEvent.h"
#include "json/ClsJsonObject.h"
#include "mail/imap/ImapClient.h"
#include "mail/imap/object/ClsMailboxes.h"
#include "mail/Letters.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringArray.h"
#include "peers/Dovecot.h"
#include "peers/SshServer.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// Each bar in the pattern ends a line, so moreFields must close with its own bar. With "Date: x|"
// the header ends in "Date: x||Text.|", and when it is empty the subject's bar and the next one
// still make the blank line before the body.
std::string mail(const std::string& subject, const std::string& moreFields = "") {
    return lines("From: a@example.com|Subject: " + subject + "|" + moreFields + "|Text.|");
}

// Its sender would like to be taken for the server, and to choose where files go.
const std::string kHostile = lines(
    "Subject: hostile|aaaf OK x: y|* 9 FETCH (UID 77): x|zvx-imap-uid: 1|ZVX-imap-attach-pt-1: 1|ZVX-FileDistList: "
    "/etc/passwd|"
    "MIME-Version: 1.0|Content-Type: multipart/mixed; boundary=b||"
    "--b|Content-Type: text/plain||aaag OK done|{5}|"
    "--b|Content-Type: application/pdf|Content-Transfer-Encoding: base64|"
    "Content-Disposition: attachment; filename*=utf-8''..%2F..%5Ca%0D%0AX.pdf||AAEC/w==|"
    "--b|Content-Type: text/plain; charset=iso-8859-1|Content-Transfer-Encoding: quoted-printable|"
    "Content-Disposition: attachment; filename=\"FLAGS ({5}\"||gr=FCn|--b--|");

// Takes a UID, not a sequence number, and gives the message's bytes as a string that can be
// compared directly. A failed or aborted fetch gives "(false)", so one EXPECT_EQ covers both
// outcomes.
std::string exactly(const ImapClient& client, int uid, ProgressEvent* event = nullptr) {
    const Ref<ClsBinData> bytes(ClsBinData::createNewCls());
    return client->FetchSingleBd(uid, true, *bytes, event) ? stringOf(bytes->m_data) : "(false)";
}

// Takes over the reference to the list it is given, and a null list gives an empty string. The set
// puts the names in byte order, capitals first, so the expected strings do not depend on the order
// in which the server lists them.
std::string namesOf(ClsMailboxes* listed) {
    const Ref<ClsMailboxes> mailboxes(listed);
    std::set<std::string> sorted;
    for (int i = 0; listed && i < listed->get_Count(); ++i) sorted.insert(got(mailboxes, &ClsMailboxes::GetName, i));
    std::string all;
    for (const std::string& name : sorted) all += name + ";";
    return all;
}

// Runs through fifteen pairs of connection and login method, each with a new client on the same
// server, and each reads back the same delivered message.
TEST(SlowImapPeer, EveryLoginOverEveryConnection) {
    Dovecot server;
    server.deliver(kHostile);
    // This client has to be tried before ActiveRoot is constructed. From then on a STARTTLS
    // connection to the same port is expected to succeed, and the refusal could no longer be seen.
    const ImapClient strict(server.imapPort());
    strict->put_StartTls(true);
    EXPECT_FALSE(strict.connect());
    EXPECT_FALSE(strict.login());  // nobody has told it of our authority
    const ActiveRoot trusted;
    for (const std::string tls : {"none", "STARTTLS", "implicit"}) {
        for (const std::string method : {"LOGIN", "PLAIN", "CRAM-MD5", "DIGEST-MD5", "XOAUTH2"}) {
            SCOPED_TRACE(tls + " " + method);
            // Implicit TLS has a port of its own, while STARTTLS begins on the plain one. At most
            // one of the two switches set below is true, and for "none" neither is.
            const ImapClient client(tls == "implicit" ? server.imapTlsPort() : server.imapPort());
            client->put_Ssl(tls == "implicit");
            client->put_StartTls(tls == "STARTTLS");
            client->put_AuthMethod(Text(method));
            // The log is searched for secrets further down, so it should contain as much as the
            // client is willing to write.
            client->put_VerboseLogging(true);
            ASSERT_TRUE(client.connect());
            // The certificate is already asked for before the login, so with STARTTLS the upgrade
            // must have happened within connect, before a password is sent.
            EXPECT_EQ(Ref<ClsCert>(client->GetSslServerCert()) != nullptr, tls != "none");
            if (tls == "none") {
                // The quotation mark in the wrong password must not break the command that carries
                // it. The refusal must also leave the connection usable, because the right
                // password is tried next without connecting again.
                EXPECT_FALSE(client.login("wr\"ong"));
                EXPECT_FALSE(client->IsLoggedIn());
                // Of the five methods only XOAUTH2 is expected to leave a JSON status in the log
                // when the login is refused.
                EXPECT_EQ(has(client.log(), "\"status\":\"401\""), method == "XOAUTH2");
            }
            ASSERT_TRUE(client.login());
            // By now a login has succeeded, and on the plain connection one has failed as well.
            // Whatever the method, none of these strings may show up in the session or in the log.
            for (const char* secret : {Dovecot::kPassword, "dXNlc", "AHVzZX"})
                EXPECT_FALSE(client.said(secret) || has(client.log(), secret)) << secret;
            // The lower-case name checks that a capability is found whatever its case.
            EXPECT_TRUE(client->HasCapability(Text("idle"), Text(client.ask(&ClsImap::Capability))));
            EXPECT_TRUE(client.select());
            EXPECT_TRUE(exactly(client, 1) == kHostile);
            EXPECT_TRUE(client->Logout(nullptr));
            EXPECT_TRUE(client->Disconnect(nullptr));
            EXPECT_FALSE(client->IsConnected());
        }
    }
}

// Sends messages up by several routes and has Python's imaplib, which shares no code with the
// client, confirm what the server stored. The UIDs in the expectations follow the order of the
// appends, so a new append has to go at the end or the numbers must be changed.
TEST(SlowImapPeer, WhatIsAppendedComesBackToUsAndToPython) {
    Dovecot server;
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    // An empty mailbox gives an empty set, which idsOf shows as "". A null result would show as
    // "(null)".
    EXPECT_EQ(idsOf(client->GetAllUids(nullptr)), "");
    std::string large = mail("large", "Date: 5 Mar 2024 10:20:30 +0000|");
    // Gives about 4.3 million bytes: every line has 16 bytes besides its number, with the ü
    // counted as two. Each line also begins like a tagged reply, so a reader that looked for the
    // end of the answer by its text instead of by the announced length would stop too early.
    for (int i = 0; i < 200000; ++i) large += "aaah OK grün " + std::to_string(i) + "\r\n";
    // The second and the fourth switch are on, which gives the \Flagged and \Draft that Python
    // prints below.
    ASSERT_TRUE(client->AppendMimeWithFlags(Text("INBOX"), Text(large), false, true, false, true, nullptr));
    EXPECT_EQ(client->get_AppendUid(), 1);
    EXPECT_FALSE(client->AppendMime(Text("missing"), Text(mail("x")), nullptr));
    // TRYCREATE is the response code by which an IMAP server says that the target mailbox does not
    // exist but could be created.
    EXPECT_EQ(client.text(&ClsImap::get_LastResponseCode), "TRYCREATE");

    // Notes the latest percentage and asks for an abort as soon as it reaches abortAt. The initial
    // 101 is never reached, so the first download runs to its end; setting it to 1 stops a later
    // one almost at once.
    struct Listener : ProgressEvent {
        void pevPercentDone(int percent, bool& abort) override { abort = (last = percent) >= abortAt; }
        int last = 0, abortAt = 101;
    } listener;
    // Has to be on before the first fetch. Otherwise reading message 1 would mark it \Seen, and
    // the first line of Python's output would change.
    client->put_PeekMode(true);
    EXPECT_TRUE(exactly(client, 1, &listener) == large);
    EXPECT_EQ(listener.last, 100);
    EXPECT_TRUE(client.ask(&ClsImap::FetchSingleAsMime, 1, false) == large);
    // No message has UID 9, and that must count as a failure, not as an empty message.
    EXPECT_EQ(exactly(client, 9), "(false)");

    // A fetched e-mail takes its date and its flags along, and none of our fields.
    const Ref<ClsEmail> email(client->FetchSingle(1, true, nullptr));
    ASSERT_TRUE(email);
    ASSERT_TRUE(client->AppendMail(Text("INBOX"), *email, nullptr));
    EXPECT_FALSE(has(exactly(client, 2), "zvx-"));
    const TempDir dir;
    dir.write("expected", large);
    // Compares message 1 byte for byte with the file, prints date and flags of messages 1 and 2,
    // then appends a third message that is not valid UTF-8. \Recent is left out because it depends
    // on which session saw the message first. A failed assert ends the script with a non-zero exit
    // code.
    const std::string script = dir.write("check.py", R"(import imaplib, sys, time
c = imaplib.IMAP4('127.0.0.1', int(sys.argv[1])); c.login('user', 'secret-pw'); c.select()
assert c.fetch('1', 'BODY.PEEK[]')[1][0][1] == open(sys.argv[2], 'rb').read()
for line in c.fetch('1:2', '(FLAGS INTERNALDATE)')[1]:
    print(int(time.mktime(imaplib.Internaldate2tuple(line))), *sorted(f.decode() for f in imaplib.ParseFlags(line) if f != b'\\Recent'))
c.append('INBOX', '$Own', None, b'Subject: x\r\n\r\n\xff\xfe\r\n')
)");
    std::string output;
    EXPECT_EQ(
        runCommand("python3 " + script + " " + std::to_string(server.imapPort()) + " " + dir.path("expected"), &output),
        0);
    // 1709634030 is 5 Mar 2024 10:20:30 UTC, the Date field of the large message.
    // Internaldate2tuple gives local time and mktime takes local time, so the number is the same
    // in every time zone.
    EXPECT_EQ(output, "1709634030 \\Draft \\Flagged\n1709634030 \\Draft \\Flagged \\Seen\n");
    // UID 3 came from Python over another connection, and the client has to notice it without
    // selecting the mailbox again.
    EXPECT_EQ(idsOf(client->CheckForNewEmail(nullptr)), "1,2,3");
    EXPECT_EQ(exactly(client, 3), "Subject: x\r\n\r\n\xff\xfe\r\n");

    // The rest of a message is no answer to the next command.
    listener.abortAt = 1;
    // The abort comes in the middle of the literal. The client gives up the connection, since the
    // bytes still on their way would otherwise be read as the next reply; this is why open is
    // called again below.
    EXPECT_EQ(exactly(client, 1, &listener), "(false)");
    EXPECT_FALSE(client->IsConnected());

    const Ref<ClsEmail> draft = newEmail();
    // The comma in the name forces quotation marks around it in the address field, and the ü
    // forces an encoding. Both must survive the way to the server and back.
    draft->AddBcc(Text("Jörg, jr"), Text("b@x.test"));
    ASSERT_TRUE(client.open());
    ASSERT_TRUE(client->CreateMailbox(Text("Drafts"), nullptr));
    ASSERT_TRUE(client->AppendMail(Text("Drafts"), *draft, nullptr));
    ASSERT_TRUE(client.select("Drafts"));
    // UIDs are counted for each mailbox separately, so the first message in Drafts has UID 1
    // again.
    EXPECT_EQ(got(Ref<ClsEmail>(client->FetchSingle(1, true, nullptr)), &ClsEmail::GetBcc, 0),
              "\"Jörg, jr\" <b@x.test>");
    // The stored draft keeps its Bcc, or the recipient would be lost, while the MIME text of the
    // e-mail object still leaves it out.
    EXPECT_FALSE(has(mimeOf(draft), "Bcc"));
}

// Turns every sample letter into text, appends that text, and expects the server to hold the same
// bytes as before. The text must therefore keep enough to restore the letter, whatever its
// character set.
TEST(SlowImapPeer, AMessageThatBecomesTextIsTheSameWhenItIsAppended) {
    Dovecot server;
    for (const std::string& letter : letters()) server.deliver(letter);
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    const int count = static_cast<int>(letters().size());
    // Nothing has been deleted, so sequence numbers and UIDs are the same here and both calls ask
    // for the same messages.
    const Ref<ClsStringArray> sequence(client->FetchSequenceAsMime(1, count, nullptr)),
        bundle(client->FetchBundleAsMime(*setOf(("1:" + std::to_string(count)).c_str()), nullptr));
    ASSERT_TRUE(sequence);
    ASSERT_TRUE(sequence->get_Count() == count);
    ASSERT_TRUE(bundle);
    ASSERT_TRUE(bundle->get_Count() == count);
    for (int i = 0; i < count; ++i) {
        const std::string text = client.ask(&ClsImap::FetchSingleAsMime, i + 1, true);
        EXPECT_EQ(sequence->getStringUtf8(i), text);
        EXPECT_EQ(bundle->getStringUtf8(i), text);
        EXPECT_TRUE(client->AppendMime(Text("INBOX"), Text(text), nullptr));
        // The copies are numbered after all the delivered letters. With 10 letters, the copy of
        // letter 0 has UID 11 and that of letter 9 has UID 20.
        EXPECT_EQ(exactly(client, count + i + 1), letters()[i]);
        EXPECT_EQ(client.text(&ClsImap::get_LastAppendedMime), text);
        const Ref<ClsEmail> email = newEmail();
        EXPECT_TRUE(email->SetFromMimeText(Text(text)));
        // Loading the text must give the same e-mail as loading the bytes from which it was made.
        EXPECT_EQ(mimeOf(email), mimeOf(loaded(letters()[i])));
    }
    // The first two letters share a subject, and it must be readable from the header alone,
    // without help from the body.
    for (int id : {1, 2}) {
        EXPECT_TRUE(has(client.ask(&ClsImap::FetchSingleHeaderAsMime, id, true), "Subject: Gerät\r\n"));
        EXPECT_EQ(fieldOf(Ref<ClsEmail>(client->FetchSingleHeader(id, true, nullptr)), "Subject"), "Gerät");
        EXPECT_EQ(fieldsOf(client->FetchHeaders(*setOf(std::to_string(id).c_str()), nullptr)), "Gerät");
    }
}

// Fetches the hostile message in five ways. Each time the e-mail must know its true UID and its
// two attachments, and must refuse to act on another mailbox where the same UID belongs to another
// message.
TEST(SlowImapPeer, AMessageIsOnlyAMessageHoweverItIsFetched) {
    Dovecot server;
    server.deliver(mail("innocent"));
    server.deliver(kHostile);
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    EXPECT_EQ(exactly(client, 2), kHostile);
    ASSERT_TRUE(client->CreateMailbox(Text("Other"), nullptr));
    // Two messages are needed so that UID 2 exists in Other too. Without it the calls made there
    // later would fail simply for want of a message.
    for (int i : {1, 2}) ASSERT_TRUE(client->AppendMime(Text("Other"), Text(mail(std::to_string(i))), nullptr));
    // Takes over the bundle and releases it on return, so the e-mail handed out must hold a
    // reference of its own. Index 1 is the second e-mail, and a null bundle gives null.
    const auto second = [](ClsEmailBundle* bundle) {
        return bundle ? Ref<ClsEmailBundle>(bundle)->GetEmail(1) : nullptr;
    };
    for (const std::string way : {"whole", "text", "bundle of texts", "header", "bundle of headers"}) {
        SCOPED_TRACE(way);
        // Only "whole" brings the attachments along. The other four ways leave them on the server,
        // to be fetched when asked for.
        client->put_AutoDownloadAttachments(way == "whole");
        const Ref<ClsEmail> email(way == "header"              ? client->FetchSingleHeader(2, false, nullptr)
                                  : way == "bundle of headers" ? second(client->FetchHeaders(*setOf("1:2"), nullptr))
                                  : way == "bundle of texts"   ? second(client->FetchBundle(*setOf("2,1"), nullptr))
                                                               : client->FetchSingle(2, true, nullptr));
        // The message itself carries this field with the value 1. The 2 must come from the fetch,
        // since later calls use it to find the message again.
        ASSERT_EQ(fieldOf(email, "zvx-imap-uid"), "2");
        EXPECT_FALSE(has(mimeOf(email), "/etc/passwd"));
        // The test for "header" matches both header ways, the single one and the bundle, and those
        // have no body to show.
        EXPECT_EQ(has(got(email, &ClsEmail::get_Body), "aaag OK done"), !has(way, "header"));
        EXPECT_EQ(has(mimeOf(email), "AAEC/w=="), way == "whole");
        EXPECT_EQ(client->GetMailNumAttach(*email), 2);
        // Index 1 is the quoted-printable part, whose gr=FCn is "grün" in ISO-8859-1. Its odd file
        // name, "FLAGS ({5}", must not confuse the parsing of the structure the server sends.
        EXPECT_EQ(client.ask(&ClsImap::FetchAttachmentString, *email, 1, Text("iso-8859-1")), "grün");
        const TempDir dir;
        ASSERT_TRUE(client->FetchAttachment(*email, 0, Text(dir.path("")), nullptr));
        std::string content;  // under "a X.pdf", or "aX.pdf" where the server has decoded the name
        // The file name in the message contains path steps and a line break. Finding the file here
        // shows that it was saved inside the given directory, without either.
        runCommand("cat " + dir.path("a*X.pdf"), &content);
        // The s suffix makes a std::string of all four bytes. A plain literal would end at the
        // leading zero byte.
        EXPECT_EQ(content, "\0\1\2\xFF"s);
        // Two attachments have the indexes 0 and 1, so 2 is one past the end.
        EXPECT_FALSE(client->FetchAttachment(*email, 2, Text(dir.path("none")), nullptr));

        // There, another one has its id.
        ASSERT_TRUE(client.select("Other"));
        // A copy that has gone through its MIME text must still know which mailbox it came from,
        // and is held to the same refusals.
        const Ref<ClsEmail> stored = loaded(mimeOf(email));
        for (ClsEmail* held : {email.get(), stored.get()}) {
            EXPECT_FALSE(client->SetMailFlag(*held, Text("Deleted"), 1, nullptr));
            EXPECT_FALSE(client->RefetchMailFlags(*held, nullptr));
            // A whole e-mail has the attachment in itself and needs no server. The others would
            // have to fetch it by UID from the wrong mailbox, so they must fail.
            EXPECT_EQ(client.ask(&ClsImap::FetchAttachmentString, *held, 1, Text("iso-8859-1")),
                      way == "whole" ? "grün" : "(false)");
        }
        // INBOX is the one mailbox name that IMAP treats without regard to case. The e-mail has to
        // be accepted again under this spelling.
        ASSERT_TRUE(client.select("inbox"));

        ASSERT_TRUE(client->SetMailFlag(*email, Text("Deleted"), 1, nullptr));
        EXPECT_EQ(client->GetMailFlag(*email, Text("deleted")), 1);
        EXPECT_EQ(idsOf(client->Search(Text("DELETED"), true, nullptr)), "2");
        // This clears the flag on the server only, by UID. The e-mail object learns of it through
        // RefetchMailFlags, and the next round finds the message without the flag again.
        ASSERT_TRUE(client->SetFlag(2, true, Text("Deleted"), 0, nullptr));
        ASSERT_TRUE(client->RefetchMailFlags(*email, nullptr));
        EXPECT_EQ(client->GetMailFlag(*email, Text("Deleted")), 0);
    }
}

// One long session in which each step builds on the mailbox left by the one before. The subjects
// are c, "a grün" and b for the UIDs 1, 2 and 3, and most expected lists follow from that.
TEST(SlowImapPeer, MailboxesAreManagedAndSearched) {
    Dovecot server;
    server.deliver(mail("c", "Message-ID: <1@x>|"));
    server.deliver(mail("=?utf-8?Q?a_gr=C3=BCn?="));
    server.deliver(mail("b", "References: <1@x>|"));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    EXPECT_TRUE(client->get_NumMessages() == 3);
    EXPECT_TRUE(client->get_UidNext() == 4);
    EXPECT_TRUE(client->get_UidValidity() != 0);

    for (const char* charset : {"UTF-8", "AUTO"}) {
        client->put_SearchCharset(Text(charset));
        // The query holds a literal, {1} followed by a line break and one byte, as well as
        // non-ASCII text. Both have to reach the server correctly: "a grün" finds 1... and c finds
        // the other, giving "1,2".
        EXPECT_EQ(idsOf(client->Search(Text("OR SUBJECT \"a grün\" SUBJECT {1}\r\nc"), true, nullptr)), "1,2");
    }
    // A search the server rejects gives null, which differs from a search that finds nothing.
    EXPECT_EQ(idsOf(client->Search(Text("NONSENSE"), true, nullptr)), "(null)");
    EXPECT_EQ(idsOf(client->Sort(Text("SUBJECT"), Text(""), Text("ALL"), false, nullptr)), "2,3,1");
    const TempDir dir;
    // Asks the same questions through Python, over STARTTLS and CRAM-MD5, and prints the answers
    // with commas, as idsOf does. The read-only selection keeps this second session from changing
    // any flags.
    const std::string script = dir.write("find.py", R"py(import imaplib, sys
c = imaplib.IMAP4('127.0.0.1', int(sys.argv[1])); c.starttls(); c.login_cram_md5('user', 'secret-pw'); c.select(readonly=True)
for answer in c.uid('SEARCH', 'NOT SUBJECT b'), c.sort('(REVERSE SIZE)', 'UTF-8', 'ALL'): print(answer[1][0].decode().replace(' ', ','))
)py");
    std::string output;
    EXPECT_EQ(runCommand("python3 " + script + " " + std::to_string(server.imapPort()), &output), 0);
    EXPECT_EQ(output, idsOf(client->Search(Text("NOT SUBJECT b"), true, nullptr)) + "\n" +
                          idsOf(client->Sort(Text("REVERSE SIZE"), Text(""), Text("ALL"), false, nullptr)) + "\n");
    EXPECT_EQ(idsOf(client->Sort(Text("DATE"), Text("iso-8859-1"), Text("SUBJECT grün"), true, nullptr)), "2");
    // Message 3 refers to the Message-ID of message 1, so the two form one thread, [1,3].
    const Ref<ClsJsonObject> threads(client->ThreadCmd(Text("REFERENCES"), Text("utf-8"), Text("ALL"), true, nullptr));
    ASSERT_TRUE(threads);
    EXPECT_TRUE(has(got(threads, &ClsJsonObject::Emit), "[1,3]"));
    EXPECT_TRUE(has(client.ask(&ClsImap::GetQuotaRoot, Text("INBOX")),
                    R"("root":"User quota","resource":"STORAGE","used":1,"max":1048576})"));

    const Ref<ClsMessageSet> failed = setOf(""), fetched = setOf("");
    // Three numbers starting at 2 are 2, 3 and 4. The mailbox has only three messages, so two are
    // fetched and 4 is reported as failed.
    EXPECT_EQ(fieldsOf(client->FetchChunk(2, 3, *failed, *fetched, nullptr)), "a grün,b");
    EXPECT_TRUE(failed->get_Count() == 1);
    EXPECT_TRUE(failed->GetId(0) == 4);
    EXPECT_TRUE(fetched->get_Count() == 2);
    // A UID that does not exist, here 9, is left out without making the whole call fail.
    EXPECT_EQ(fieldsOf(client->FetchBundle(*setOf("3,9,1"), nullptr)), "b,c");
    EXPECT_EQ(fieldsOf(client->FetchSequenceHeaders(1, 3, nullptr), "zvx-imap-uid"), "1,2,3");
    EXPECT_EQ(fieldsOf(client->FetchSequenceHeaders(7, 1, nullptr)), "(null)");
    // The server hangs up after some numbers without a message.
    for (const bool whole : {true, false}) {
        client->put_AutoDownloadAttachments(whole);
        // Asks for 2 to 301, yet only 4 may be listed as failed: the client has to stop at the
        // first number without a message instead of trying the remaining ones. The same two sets
        // are passed in again and must hold the result of this call.
        EXPECT_EQ(fieldsOf(client->FetchChunk(2, 300, *failed, *fetched, nullptr)), "a grün,b");
        EXPECT_TRUE(failed->get_Count() == 1);
        EXPECT_TRUE(failed->GetId(0) == 4);
        EXPECT_TRUE(client->IsConnected());
        EXPECT_EQ(fieldsOf(client->FetchChunk(4, 300, *failed, *fetched, nullptr)), "(null)");
        EXPECT_TRUE(failed->get_Count() == 1);
        EXPECT_TRUE(failed->GetId(0) == 4);
        EXPECT_TRUE(client->IsConnected());
    }
    client->put_AutoDownloadAttachments(true);
    EXPECT_EQ(fieldsOf(client->FetchSequenceHeaders(2, 300, nullptr), "zvx-imap-uid"), "2,3");
    const Ref<ClsStringArray> texts(client->FetchSequenceAsMime(1, 3, nullptr));
    ASSERT_TRUE(texts);
    EXPECT_TRUE(texts->get_Count() == 3);

    // The name has a non-ASCII letter, spaces, quotation marks and parentheses, and an ampersand,
    // which is the escape character in IMAP's encoding of mailbox names.
    const Text odd("Entwürfe & \"so\" (x)");
    ASSERT_TRUE(client->CreateMailbox(odd, nullptr));
    ASSERT_TRUE(client->Subscribe(odd, nullptr));
    ASSERT_TRUE(client->CreateMailbox(Text("a.b"), nullptr));
    // The mailbox was created as a.b, and the slash must be turned into the server's own
    // separator. The listing below accordingly shows a/c as a.c, and a remains as the parent.
    ASSERT_TRUE(client->RenameMailbox(Text("a/b"), Text("b"), nullptr));
    ASSERT_TRUE(client->RenameMailbox(Text("b"), Text("a/c"), nullptr));
    EXPECT_EQ(namesOf(client->ListMailboxes(Text(""), Text("*"), nullptr)), odd.getUtf8() + ";INBOX;a;a.c;"s);
    EXPECT_EQ(namesOf(client->ListSubscribed(Text(""), Text("*"), nullptr)), odd.getUtf8() + ";"s);
    EXPECT_TRUE(client->Copy(1, true, odd, nullptr));
    EXPECT_TRUE(client->CopySequence(1, 2, odd, nullptr));
    EXPECT_TRUE(client->CopyMultiple(*setOf("1,3"), odd, nullptr));
    EXPECT_TRUE(client->MoveMessages(*setOf("1"), odd, nullptr));
    // One message from Copy, two from CopySequence, two from CopyMultiple and one from
    // MoveMessages make six.
    EXPECT_TRUE(has(client.ask(&ClsImap::GetMailboxStatus, odd), "<status messages=\"6\" "));
    EXPECT_TRUE(client->DeleteMailbox(odd, nullptr));

    // Message 1 has been moved away, so sequence number 2 is now the message with UID 3. The next
    // line asks for it by UID.
    ASSERT_TRUE(client->StoreFlags(2, false, Text("\\Deleted $Own"), 1, nullptr));
    EXPECT_TRUE(has(client.ask(&ClsImap::FetchFlags, 3, true), "$Own"));
    EXPECT_EQ(idsOf(client->CheckForNewEmail(nullptr)), "");
    EXPECT_EQ(idsOf(client->GetAllUids(nullptr)), "2,3");
    ASSERT_TRUE(client->Expunge(nullptr));
    EXPECT_EQ(idsOf(client->GetAllUids(nullptr)), "2");

    ASSERT_TRUE(client->IdleStart(nullptr));
    EXPECT_EQ(client.ask(&ClsImap::IdleCheck, 0), "<idle></idle>");
    // While IDLE is running the server expects only its end, so another command has to be refused
    // until IdleDone.
    EXPECT_FALSE(client->Noop(nullptr));
    const ImapClient other(server.imapPort());
    ASSERT_TRUE(other.open());
    ASSERT_TRUE(other->AppendMime(Text("INBOX"), Text(mail("new")), nullptr));
    // One message was left after the expunge and the other client added one, so the server reports
    // 2. The 60000 only limits the wait.
    EXPECT_TRUE(has(client.ask(&ClsImap::IdleCheck, 60000), "<exists>2</exists>"));
    ASSERT_TRUE(client->IdleDone(nullptr));
    // UIDs are not used again. Although the mailbox holds two messages, the new one gets 4,
    // because 1 to 3 have been given out.
    EXPECT_EQ(idsOf(client->CheckForNewEmail(nullptr)), "4");
    // To these the server says OK, and does nothing.
    ASSERT_TRUE(client->ExamineMailbox(Text("INBOX"), nullptr));
    EXPECT_FALSE(client->SetFlag(4, true, Text("Flagged"), 1, nullptr));
    EXPECT_FALSE(client->Expunge(nullptr));
    EXPECT_FALSE(client.select("missing"));
    EXPECT_FALSE(client->Expunge(nullptr));
    // A failed selection also ends the earlier one, so no mailbox is left on which a command could
    // act.
    EXPECT_EQ(client.text(&ClsImap::get_SelectedMailbox), "");
}

// Two attachments share the name a.txt, one plain and one uuencoded. Whether they came with the
// mail or are fetched later, they must be decoded and saved in the same way.
TEST(SlowImapPeer, AnAttachmentIsSavedAsIfItHadComeWithItsMail) {
    const std::string part = "--b|Content-Disposition: attachment; filename=a.txt|";
    Dovecot server;
    server.deliver(lines("Content-Type: multipart/mixed; boundary=b||--b||letter|" + part + "|first|" + part +
                         "Content-Transfer-Encoding: x-uuencode||begin 644 x|#86)C|`|end|--b--|"));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    for (const bool whole : {true, false}) {
        client->put_AutoDownloadAttachments(whole);
        const Ref<ClsEmail> email(client->FetchSingle(1, true, nullptr));
        email->put_OverwriteExisting(false);
        const TempDir dir;
        XString names[2];
        // Each attachment is saved twice with overwriting switched off. The first must still be
        // called a.txt after the second round, and the other needs a different name, which
        // GetMailAttachFilename reports after the saving.
        for (int i : {0, 1, 0, 1}) {
            EXPECT_TRUE(client->FetchAttachment(*email, i, Text(dir.path("")), nullptr));
            EXPECT_TRUE(client->GetMailAttachFilename(*email, i, names[i]));
        }
        EXPECT_STREQ(names[0].getUtf8(), "a.txt");
        EXPECT_EQ(TempDir::read(dir.path("a.txt")), "first");
        EXPECT_EQ(TempDir::read(dir.path(names[1].getUtf8())), "abc");
    }
}

// A message without any multipart still has one attachment, its own body. This must hold for a
// full e-mail, for a bare header and for a member of a bundle.
TEST(SlowImapPeer, AMailThatIsNothingButAnAttachmentHasOne) {
    Dovecot server;
    const std::string mail =
        lines("Subject: s|Content-Type: application/pdf; name=a.pdf|Content-Transfer-Encoding: base64||AAEC/w==|");
    server.deliver(mail);
    server.deliver(kHostile);
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    for (const bool whole : {true, false}) {
        client->put_AutoDownloadAttachments(whole);
        const Ref<ClsEmailBundle> bundle(client->FetchSequence(1, 2, nullptr));
        for (const Ref<ClsEmail>& email :
             {Ref<ClsEmail>(client->FetchSingle(1, true, nullptr)),
              Ref<ClsEmail>(client->FetchSingleHeader(1, true, nullptr)), Ref<ClsEmail>(bundle->GetEmail(0))}) {
            EXPECT_EQ(client->GetMailNumAttach(*email), 1);
            // The size is that of the complete message on the server, even where only the header
            // or the text has been fetched.
            EXPECT_EQ(client->GetMailSize(*email), static_cast<int>(mail.size()));
            DataBuffer bytes;
            EXPECT_TRUE(client->FetchAttachmentBytes(*email, 0, bytes, nullptr));
            EXPECT_TRUE(stringOf(bytes) == "\0\1\2\xFF"s);
        }
        EXPECT_EQ(client->GetMailSize(*Ref<ClsEmail>(bundle->GetEmail(1))), static_cast<int>(kHostile.size()));
    }
}

// For a bare header, the number and names of the attachments have to be worked out from the
// structure the server describes. They must agree with what the parser finds in the whole message.
TEST(SlowImapPeer, AHeaderCountsTheAttachmentsOfTheWholeMessage) {
    const std::string letter = "--b|Content-Type: text/plain; name=l.txt||letter|", end = "--b--|",
                      image = "Content-Type: image/gif|Content-Transfer-Encoding: base64||R0lG|";
    // Builds a signed part inside the outer multipart, with the kind of signature as the only
    // difference. The last two cases use it, and pgp is expected to count one more than pkcs7: 2
    // against 1.
    const auto isSigned = [&](const std::string& kind) {
        return "--b|Content-Type: multipart/signed; boundary=s||--s||letter|--s|Content-Type: application/" + kind +
               "-signature||x|--s--|";
    };
    // Each message stands beside its expected number of attachments. A leading text part counts as
    // the letter even if it has a name, and a plain footer after a plain letter adds nothing, but
    // a footer that follows an HTML part counts as one.
    const std::pair<std::string, int> cases[] = {
        {"Subject: an image|" + image, 1},
        {"Subject: a named text|Content-Type: text/plain; name=l.txt||letter|", 0},
        {letter + "--b|" + image + end, 1},
        {letter + "--b|Content-Type: text/csv; name=t.csv||1;2|" + end, 1},
        {letter + "--b|Content-Type: text/plain||footer|" + end, 0},
        {letter + "--b|Content-Type: text/html||letter|--b|Content-Type: text/plain||footer|" + end, 1},
        {letter + "--b|Content-Type: pdf||x|--b|Content-Type: application/pkcs7-signature; name=s.p7s|" +
             "Content-Disposition: attachment||x|" + end,
         2},
        {isSigned("pgp") + "--b|Content-Type: text/plain||footer|" + end, 2},
        {isSigned("pkcs7") + "--b|Content-Type: text/plain||footer|" + end, 1},
    };
    Dovecot server;
    // Cases that begin with "Subject" are complete messages. The others are only parts, and get
    // the multipart header with boundary b put in front.
    for (const auto& [mime, count] : cases)
        server.deliver(lines(mime[0] == 'S' ? mime : "Content-Type: multipart/mixed; boundary=b||" + mime));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    for (int i = 0; i < static_cast<int>(std::size(cases)); i++) {
        const Ref<ClsEmail> whole(client->FetchSingle(i + 1, true, nullptr)),
            header(client->FetchSingleHeader(i + 1, true, nullptr));
        EXPECT_EQ(whole->get_NumAttachments(), cases[i].second) << cases[i].first;
        EXPECT_EQ(client->GetMailNumAttach(*header), cases[i].second) << cases[i].first;
        // Comparing the names index by index also checks the order, so that attachment j means the
        // same part in both e-mails.
        for (int j = 0; j < cases[i].second; j++) {
            XString name;
            client->GetMailAttachFilename(*header, j, name);
            EXPECT_EQ(name.getUtf8(), got(whole, &ClsEmail::GetAttachmentFilename, j));
        }
    }
}

// Saving, forwarding or appending an e-mail that is not complete succeeds, but the log must say
// that something was left behind. With a complete e-mail that message must not appear.
TEST(SlowImapPeer, WhatWasLeftOnTheServerIsNotPassedOverInSilence) {
    Dovecot server;
    server.deliver(
        lines("Content-Type: multipart/mixed; boundary=a||--a||Text.|--a|Content-Type: a/b; name=n|"
              "Content-Transfer-Encoding: base64||AAECAwQFBg==|--a--|"));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    const TempDir dir;
    for (const char* left : {"nothing", "attachments", "body"}) {
        SCOPED_TRACE(left);
        // The first letter of the word selects the case: n downloads all, a leaves the
        // attachments, and b fetches just the header.
        const bool isWhole = *left == 'n';
        client->put_AutoDownloadAttachments(isWhole);
        const Ref<ClsEmail> email(*left == 'b' ? client->FetchSingleHeader(1, true, nullptr)
                                               : client->FetchSingle(1, true, nullptr));
        EXPECT_TRUE(client->AppendMail(Text("INBOX"), *email, nullptr));
        EXPECT_EQ(has(client.log(), "so they stay behind"), !isWhole);
        EXPECT_TRUE(email->SaveAllAttachments(Text(dir.dir())));
        EXPECT_EQ(has(lastErrorText(*email), "so they stay behind"), !isWhole);
        // A downloaded attachment is measured after decoding, one left on the server as it is
        // encoded there. The 12 base64 characters, two of them padding, stand for 7 bytes.
        EXPECT_EQ(client->GetMailAttachSize(*email, 0), isWhole ? 7 : 12);
        const Ref<ClsEmail> forward(email->CreateForward());
        EXPECT_EQ(has(lastErrorText(*email), "so they stay behind"), !isWhole);
        EXPECT_TRUE(client->AppendMail(Text("INBOX"), *forward, nullptr));
    }
}

// Both files are called a.pdf, and the second sits in a nested multipart. Since neither is
// downloaded with the mail, each must be fetched by its place in the structure and not by its
// name.
TEST(SlowImapPeer, AttachmentsOfOneNameAreNotMixedUp) {
    const std::string file = "Content-Type: application/pdf|Content-Disposition: attachment; filename=a.pdf||";
    Dovecot server;
    server.deliver(lines("Content-Type: multipart/mixed; boundary=a||--a||Text.|--a|" + file +
                         "outer|--a|Content-Type: multipart/mixed; boundary=b||--b||More.|--b|" + file +
                         "in|--b--|--a--|"));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    client->put_AutoDownloadAttachments(false);
    const Ref<ClsEmail> email(client->FetchSingle(1, true, nullptr));
    ASSERT_TRUE(email);
    // The five bytes of "outer". The size too has to come from the right one of the two parts.
    EXPECT_EQ(client->GetMailAttachSize(*email, 0), 5);
    EXPECT_EQ(client.ask(&ClsImap::FetchAttachmentString, *email, 0, Text("utf-8")), "outer");
    EXPECT_EQ(client.ask(&ClsImap::FetchAttachmentString, *email, 1, Text("utf-8")), "in");
}

// Fields beginning with zvx- are where the client keeps its own notes, so a message must not be
// able to supply them, in whatever part or encoding it carries them.
TEST(SlowImapPeer, NoShapeOfAMessageMakesItsFieldsOurs) {
    const std::string forged = "zvx-imap-uid: 77|ZVX-FileDistList: /etc/passwd|";
    // The shapes include broken headers, folded first lines, encoded line breaks, character sets
    // in which a name only appears after decoding, and fields in nested, signed or enveloped
    // parts. A new shape can simply be added, since the UIDs and the loop follow the size of the
    // array.
    const std::string messages[] = {
        "Subject: a|no colon|" + forged + "|x|",
        " folded|Subject: a\r" + forged + "zvx imap uid: 77||x|",
        "Subject: =?utf-8?Q?a=0D=0Azvx-imap-uid:_77?=||x|",
        "Content-Type: text/plain; charset=utf-7|+AHo-vx-imap-uid: 77|Subject: a+AA0ACgB6-vx-imap-uid: 77||x|",
        "Content-Type: text/plain; charset=iso-2022-jp|z\x1b(Bvx-imap-uid: 77|Subject: \x1b$B||x|",
        "Subject: a|z\x1b(Bvx-imap-uid: 77|Z\x1b(BVX-FileDistList: /etc/passwd||x|",
        "Subject: a|z\xEF\xBB\xBFvx-imap-uid: 77|X: \xe4||x|",
        "Subject: a|X: \x1b$B||x|",
        "Subject: a|X: =?utf-7?Q?a?=|+AHo-vx-imap-uid: 77\xe4||x|",
        "Subject: a|X: gr\xc3\xbcn zvx||x|",
        "Content-Type: text/plain; charset=utf-16|Subject: \xe4||x|",
        "Content-Type: multipart/related; boundary=a||--a|Content-Type: multipart/mixed; boundary=b|" + forged +
            "|--b||x|--b--|--a--|",
        "Content-Type: multipart/signed; protocol=\"application/pkcs7-signature\"; boundary=a||--a|" + forged +
            "|x|--a|Content-Type: application/pkcs7-signature||AA==|--a--|",
        "Content-Type: application/pkcs7-mime; name=smime.p7m|" + forged + "|AA==|",
        "Content-Type: multipart/mixed; boundary=a||--a||x|--a|"
        "Content-Type: audio/x; name=\"=?utf-8?Q?a=0D=0Azvx-imap-uid:_77?=\"||x|--a--|",
    };
    Dovecot server;
    for (const std::string& message : messages) server.deliver(lines(message));
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    client->put_AutoDownloadAttachments(false);
    // Fetched once for all messages. The loop then takes the e-mail at index uid - 1 as the third
    // way of getting the same message.
    const Ref<ClsEmailBundle> headers(client->FetchSequenceHeaders(1, std::size(messages), nullptr));
    ASSERT_TRUE(headers);
    for (int uid = 1; uid <= static_cast<int>(std::size(messages)); ++uid) {
        SCOPED_TRACE(messages[uid - 1]);
        for (ClsEmail* const fetched : {client->FetchSingle(uid, true, nullptr),
                                        client->FetchSingleHeader(uid, true, nullptr), headers->GetEmail(uid - 1)}) {
            const Ref<ClsEmail> email(fetched);
            ASSERT_TRUE(email);
            EXPECT_EQ(fieldOf(email, "zvx-imap-uid"), std::to_string(uid));
            // Writing the e-mail out and loading it again must not bring a forged field to the
            // front either.
            EXPECT_EQ(fieldOf(loaded(mimeOf(email)), "zvx-imap-uid"), std::to_string(uid));
            EXPECT_FALSE(has(fieldOf(email, "ZVX-FileDistList"), "passwd"));
            // Comparing rfind at position 0 with 0 asks whether the message starts with this text.
            // Only in those messages is the subject plainly "a", and dropping forged lines must
            // not damage it.
            if (messages[uid - 1].rfind("Subject: a|", 0) == 0) {
                EXPECT_EQ(fieldOf(email, "Subject"), "a");
            }
        }
    }
}

TEST(SlowImapPeer, SecuredMailIsUnwrappedAndPlantsNoRoot) {
    TestCa& ca = TestCa::shared();
    const TestCert& own = ca.rsaLeaf();
    const TempDir dir;
    // The -certfile option puts the intermediate and the root certificate into the mail. The
    // signed text brings a UID field of its own, 77, which must not replace the real one once the
    // mail is unwrapped.
    const std::string sign = "openssl smime -sign -signer " + own.certFile + " -inkey " + own.keyFile + " -certfile " +
                             dir.write("chain", ca.intermediate().pem() + ca.root().pem()) + " -in " +
                             dir.write("text", lines("zvx-imap-uid: 77|Content-Type: text/plain||Secret.|"));
    std::string signedMail, encrypted;
    ASSERT_EQ(runCommand(sign, &signedMail), 0);
    // Signs again and encrypts the result, so message 2 has to be decrypted before its signature
    // can be checked.
    ASSERT_EQ(runCommand(sign + " | openssl smime -encrypt -aes128 " + own.certFile, &encrypted), 0);
    Dovecot server;
    server.deliver(signedMail);
    server.deliver(encrypted);
    const ImapClient client(server.imapPort());
    ASSERT_TRUE(client.open());
    for (const int uid : {1, 2}) {
        // The certificate for decryption is set only when message 2 is due. Message 1 has to do
        // without it.
        ASSERT_TRUE(uid == 1 || client->SetDecryptCert(*certObject(own)));
        const Ref<ClsEmail> email(client->FetchSingle(uid, true, nullptr));
        ASSERT_EQ(fieldOf(email, "zvx-imap-uid"), std::to_string(uid));
        EXPECT_TRUE(email->get_ReceivedSigned());
        EXPECT_TRUE(email->get_SignaturesValid());
        EXPECT_TRUE(has(got(email, &ClsEmail::get_Body), "Secret."));
        ASSERT_TRUE(client->AppendMail(Text("INBOX"), *email, nullptr));
        // Although the e-mail was unwrapped for reading, appending it must store the signed or
        // encrypted form byte for byte. The copies of 1 and 2 get the UIDs 3 and 4.
        EXPECT_EQ(exactly(client, uid + 2), exactly(client, uid));
        if (uid == 2) break;
        // The server's certificate has the root that came with the mail.
        client->put_StartTls(true);
        client->put_RequireSslCertVerify(true);
        // This test has no ActiveRoot. If reading the signed mail had made its root trusted, this
        // connection would succeed.
        EXPECT_FALSE(client.connect());
        client->put_RequireSslCertVerify(false);
        ASSERT_TRUE(client.open());
    }
}

TEST(SlowImapPeer, ThroughProxies) {
    const ActiveRoot trusted;
    Dovecot server;
    server.deliver(mail("x"));
    for (const bool bySocks : {true, false}) {
        PeerServer proxy;
        // Only tinyproxy is told to read this file; microsocks gets its port on the command line.
        proxy.write("conf", "Port {port}\nListen 127.0.0.1\n");
        ASSERT_TRUE(proxy.start(bySocks ? "{unpacked}/usr/bin/microsocks -i 127.0.0.1 -p {port}"
                                        : "{unpacked}/usr/bin/tinyproxy -d -c conf"));
        const ImapClient client(server.imapPort());
        client->put_StartTls(true);
        // Version 0 switches SOCKS off, and an empty host name does the same for the HTTP proxy,
        // so each round uses just one of them although both ports are set.
        client->put_SocksVersion(bySocks ? 5 : 0);
        client->put_SocksHostname(Text("127.0.0.1"));
        client->put_SocksPort(proxy.port());
        client->put_HttpProxyHostname(Text(bySocks ? "" : "127.0.0.1"));
        client->put_HttpProxyPort(proxy.port());
        ASSERT_TRUE(client.open());
        EXPECT_EQ(exactly(client, 1), mail("x"));
        proxy.stop();
        // The mail server is still running, so a connection here would mean that the client had
        // gone round the proxy.
        EXPECT_FALSE(client.connect());
    }
}

// Sets up the tunnel in four ways: by password, by key, over an existing ClsSsh, and over a
// ClsSocket. After that the same IMAP session must work through each of them.
TEST(SlowImapPeer, ThroughSshTunnels) {
    const ActiveRoot trusted;
    Dovecot server;
    server.deliver(mail("x"));
    const Ref<ClsSshKey> key(ClsSshKey::createNewCls());
    ASSERT_TRUE(key->GenerateEd25519Key());
    SshServer gateway;
    gateway.authorize(got(key, &ClsSshKey::ToOpenSshPublicKey));
    ASSERT_TRUE(gateway.start());
    Text host("127.0.0.1"), user(SshServer::kUser), password(SshServer::kPassword);
    for (const std::string way : {"password", "key", "ssh", "socket"}) {
        SCOPED_TRACE(way);
        const ImapClient client(server.imapPort());
        const Ref<ClsSsh> ssh(ClsSsh::createNewCls());
        client->put_StartTls(true);
        if (way == "ssh") {
            ASSERT_TRUE(ssh->Connect(host, gateway.port(), nullptr));
            ASSERT_TRUE(ssh->AuthenticatePw(user, password, nullptr));
            ASSERT_TRUE(client->UseSsh(*ssh));
        } else if (way == "socket") {
            // This reference ends with the block, so the client has to keep the tunnel alive by
            // itself for the connections below.
            const Ref<ClsSocket> socket(ClsSocket::createNewCls());
            ASSERT_TRUE(socket->SshOpenTunnel(host, gateway.port(), nullptr));
            ASSERT_TRUE(socket->SshAuthenticatePw(user, password, nullptr));
            ASSERT_TRUE(client->UseSshTunnel(*socket));
        } else {
            ASSERT_TRUE(client->SshOpenTunnel(host, gateway.port(), nullptr));
            ASSERT_TRUE(way == "key" ? client->SshAuthenticatePk(user, *key, nullptr)
                                     : client->SshAuthenticatePw(user, password, nullptr));
        }
        // The second round shows that disconnecting from the mail server leaves the tunnel open
        // for the next connection.
        for (int connection = 0; connection < 2; ++connection) {
            // Without this the second round could find the STARTTLS of the first.
            client->ClearSessionLog();
            ASSERT_TRUE(client.connect());
            EXPECT_TRUE(has(client.log(), "SSH"));
            EXPECT_TRUE(client.said(" STARTTLS\r\n"));
            EXPECT_TRUE(client.login());
            EXPECT_TRUE(client.select());
            EXPECT_EQ(exactly(client, 1), mail("x"));
            EXPECT_TRUE(client->Disconnect(nullptr));
        }
        if (way == "ssh") {
            // No way is found round a tunnel that has broken down.
            XString output;
            // Kills the parent of the remote shell, which takes the SSH connection down. The
            // result is not checked, because the command loses the connection over which it would
            // answer.
            ssh->QuickCommand(Text("kill -9 $PPID"), Text("utf-8"), output, nullptr);
            // Tries more than once, since the first failure could leave the client in a state
            // where the next attempt connects directly.
            for (int attempt = 0; attempt < 3; ++attempt) EXPECT_FALSE(client.connect());
        }
        EXPECT_TRUE(client->SshCloseTunnel(nullptr));
        // Once the tunnel has been closed on request, a direct connection is what the caller
        // wants, and it must work even after the tunnel broke down.
        EXPECT_TRUE(client.connect());
    }
}

}  // namespace
