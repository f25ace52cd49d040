// IMAP beside curl and Python's imaplib, against the same Dovecot. Both sides connect and log in each time; what it
// takes to start the other program is left out.
#include "Beside.h"
#include "core/base/ClsRef.h"
#include "mail/email/object/ClsEmailBundle.h"
#include "mail/imap/object/ClsImap.h"
#include "objects/ClsBinData.h"
#include "peers/Dovecot.h"
#include "support/Command.h"

namespace {

// Times fetching and appending a 50 MB message beside curl, and fetching many small messages or
// their headers beside Python. Each benchmark starts its own Dovecot and, where there is something
// to fetch, delivers it first. Our side logs in anew through logIn() in every round, as the peer's
// command does. The time that the peer's program needs merely to start is measured by
// timeToStart() and passed to beside() as its last argument.
const XString kInbox("INBOX");

// The ClsRef takes the new object and hands it to the caller, so nobody releases it by hand.
ClsRef<ClsImap> logIn(const Dovecot& server, bool tls) {
    ClsRef<ClsImap> imap(ClsImap::createNewCls());
    imap->put_Port(tls ? server.imapTlsPort() : server.imapPort());
    imap->put_Ssl(tls);
    imap->put_RequireSslCertVerify(false);
    imap->Connect(XString("127.0.0.1"), nullptr);
    imap->Login(XString(Dovecot::kUser), XString(Dovecot::kPassword), nullptr);
    return imap;
}

// The URL stands in single quotes because a path such as INBOX;UID=1 has a semicolon, which the
// shell would take as the end of the command. The caller may append further options after the
// closing quote.
std::string curlTo(const Dovecot& server, bool tls, const std::string& path) {
    return std::string("curl -sk --noproxy '*' -u ") + Dovecot::kUser + ":" + Dovecot::kPassword +
           (tls ? " 'imaps" : " 'imap") +
           "://127.0.0.1:" + std::to_string(tls ? server.imapTlsPort() : server.imapPort()) + "/" + path + "'";
}

// The median of seven runs is the fourth when sorted, so one slow start, such as the first from
// disk, does not shift it.
double timeToStart(const std::string& command) {
    std::vector<double> times;
    for (int i = 0; i < 7; ++i) {
        const auto start = std::chrono::steady_clock::now();
        runCommand(command + " >/dev/null");
        times.push_back(seconds(std::chrono::steady_clock::now() - start));
    }
    return median(times);
}

std::string largeMessage() {
    std::string message = "Subject: large\r\n\r\n";
    while (message.size() < 50000000) message.append(76, 'x').append("\r\n");
    return message;
}

// The argument: whether there is TLS. We keep the message in memory, and curl throws it away.
void fetch50MB(benchmark::State& state) {
    const bool tls = state.range(0);
    const std::string message = largeMessage();
    Dovecot server;
    server.deliver(message);
    const auto ours = [&] {
        const ClsRef<ClsImap> imap = logIn(server, tls);
        const ClsRef<ClsBinData> bytes(ClsBinData::createNewCls());
        // Comparing the sizes makes a cut or altered message count as a failure.
        return imap->SelectMailbox(kInbox, nullptr) && imap->FetchSingleBd(1, true, *bytes, nullptr) &&
               bytes->m_data.getSize() == message.size();
    };
    ours();  // the server makes its index
    beside(
        state, ours, [&] { return runCommand(curlTo(server, tls, "INBOX;UID=1") + " -o /dev/null") == 0; },
        timeToStart("curl --version"));
}

void append50MB(benchmark::State& state) {
    const bool tls = state.range(0);
    const XString message(largeMessage().c_str());
    const TempDir dir;
    // curl uploads from a file, so the same message is written to disk once, ahead of the timing.
    // The folder has to live until beside() returns.
    const std::string file = dir.write("message", message.getUtf8());
    Dovecot server;
    // Nothing is removed between the rounds, so the mailbox grows by one message with each append
    // of either side.
    beside(
        state, [&] { return logIn(server, tls)->AppendMime(kInbox, message, nullptr); },
        [&] { return runCommand(curlTo(server, tls, "INBOX") + " -T " + file) == 0; }, timeToStart("curl --version"));
}

// The same mailbox, fetched by both in one command of Python's.
void besideImaplib(benchmark::State& state, const Dovecot& server, int count, const std::string& items,
                   ClsEmailBundle* (ClsImap::*fetch)(int, int, ProgressEvent*)) {
    const TempDir dir;
    // For a message with one literal, imaplib returns two entries: the pair with the data, and the
    // closing bracket. 1000 messages thus have to give 2000 entries, or the assert ends the script
    // with an error.
    const std::string script = dir.write("fetch.py", R"py(import imaplib, sys
c = imaplib.IMAP4('127.0.0.1', int(sys.argv[1])); c.login(sys.argv[2], sys.argv[3]); c.select()
assert len(c.fetch('1:' + sys.argv[4], sys.argv[5])[1]) == 2 * int(sys.argv[4])
)py");
    // The item list has spaces and brackets, so it is quoted to reach the script as one argument.
    const std::string python = "/usr/bin/python3 " + script + " " + std::to_string(server.imapPort()) + " " +
                               Dovecot::kUser + " " + Dovecot::kPassword + " " + std::to_string(count) + " '" + items +
                               "'";
    const auto ours = [&] {
        const ClsRef<ClsImap> imap = logIn(server, false);
        // Our fetch must leave the messages unread, like the script's BODY.PEEK, so that every
        // round finds the same mailbox.
        imap->put_PeekMode(true);
        imap->SelectMailbox(kInbox, nullptr);
        // The method comes in as a member pointer, which lets whole messages and headers share
        // this function. Both are asked for 1 to count.
        const ClsRef<ClsEmailBundle> bundle((*imap.*fetch)(1, count, nullptr));
        return bundle && bundle->get_MessageCount() == count;
    };
    ours();  // the server makes its index
    beside(
        state, ours, [&] { return runCommand(python) == 0; }, timeToStart("/usr/bin/python3 -c 'import imaplib'"));
}

void aThousandMails(benchmark::State& state) {
    constexpr int kCount = 1000;
    Dovecot server;
    for (int i = 0; i < kCount; ++i)
        server.deliver("From: a@example.com\r\nTo: b@example.com\r\nSubject: number " + std::to_string(i) +
                       "\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nText.\r\n");
    besideImaplib(state, server, kCount, "(BODY.PEEK[])", &ClsImap::FetchSequence);
}

void tenThousandHeaders(benchmark::State& state) {
    constexpr int kCount = 10000;
    Dovecot server;
    std::string trace;
    // Six trace lines per message give the headers a realistic length.
    for (int i = 0; i < 6; ++i)
        trace += "Received: from a.example.com by b.example.com with ESMTPS;\r\n\tTue, 5 Mar 2024 10:20:30 +0000\r\n";
    // Each message has two parts, one of them a named PDF, so that BODYSTRUCTURE describes an
    // attachment.
    for (int i = 0; i < kCount; ++i)
        server.deliver(trace + "From: a@example.com\r\nTo: b@example.com\r\nSubject: number " + std::to_string(i) +
                       "\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nText.\r\n--b\r\n"
                       "Content-Type: application/pdf; name=a.pdf\r\n\r\nx\r\n--b--\r\n");
    besideImaplib(state, server, kCount, "(UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])",
                  &ClsImap::FetchSequenceHeaders);
}

BENCHMARK(fetch50MB)->Arg(0)->Arg(1)->Iterations(11)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(append50MB)->Arg(0)->Arg(1)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(aThousandMails)->Iterations(31)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(tenThousandHeaders)->Iterations(7)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
