// Lists the unread e-mails of an inbox, over IMAP with TLS and with PASSWORD from the environment.
// SSL_CERT_FILE in the environment names a PEM file of roots to trust in place of the system's.
//
//     c++ read_mail.cpp -o read_mail $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvEmailBundleU.h>
#include <zelvane/ZvEmailU.h>
#include <zelvane/ZvImapU.h>
#include <zelvane/ZvMessageSetU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fputs("read_mail HOST PORT USER\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvImapU imap;
    imap.put_Port(std::atoi(argv[2]));
    imap.put_Ssl(true);
    if (!imap.Connect(arg[1].getUtf16()) || !imap.Login(arg[3].getUtf16(), password.getUtf16()) ||
        !imap.ExamineMailbox(zvText(u"INBOX")))
        return fail(imap);

    // Objects that a method returns are yours to delete.
    const std::unique_ptr<ZvMessageSetU> unread(imap.Search(zvText(u"UNSEEN"), true));
    if (!unread) return fail(imap);
    if (unread->get_Count() > 0) {
        const std::unique_ptr<ZvEmailBundleU> emails(imap.FetchHeaders(*unread));
        if (!emails) return fail(imap);
        for (int i = 0; i < emails->get_MessageCount(); ++i) {
            const std::unique_ptr<ZvEmailU> email(emails->GetEmail(i));
            if (!email) return fail(*emails);
            ZvString from, subject;
            email->get_FromAddress(from);
            email->get_Subject(subject);
            std::printf("%s: %s\n", from.getUtf8(), subject.getUtf8());
        }
    }
    return imap.Logout() ? 0 : fail(imap);
}
