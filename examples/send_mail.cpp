// Sends a file by e-mail, over SMTP with STARTTLS and with PASSWORD from the environment.
// SSL_CERT_FILE in the environment names a PEM file of roots to trust in place of the system's.
//
//     c++ send_mail.cpp -o send_mail $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvEmailU.h>
#include <zelvane/ZvRadiZivProgressU.h>
#include <zelvane/ZvRadiZivU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

class Progress : public ZvRadiZivProgressU {
    void PercentDone(int percent, bool*) override {
        std::fprintf(stderr, percent < 100 ? "%d %%\r" : "%d %%\n", percent);
    }
};

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 7) {
        std::fputs("send_mail HOST PORT USER FROM TO FILE\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvEmailU email;
    email.put_From(arg[4].getUtf16());
    email.put_Subject(zvText(u"Your file"));
    email.put_Body(zvText(u"Here it is."));
    ZvString type;
    if (!email.AddTo(nullptr, arg[5].getUtf16()) || !email.AddFileAttachment(arg[6].getUtf16(), type))
        return fail(email);

    Progress progress;
    ZvRadiZivU mail;
    mail.put_EventCallbackObject(&progress);
    mail.put_SmtpHost(arg[1].getUtf16());
    mail.put_SmtpPort(std::atoi(argv[2]));
    mail.put_StartTLS(true);
    mail.put_SmtpUsername(arg[3].getUtf16());
    mail.put_SmtpPassword(password.getUtf16());
    return mail.SendEmail(email) ? 0 : fail(mail);
}
