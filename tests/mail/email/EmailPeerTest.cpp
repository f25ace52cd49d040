#include <unistd.h>

#include "core/log/LogNull.h"
#include "mail/MailTest.h"
#include "pki/cms/_clsCades.h"
#include "pki/store/SystemCerts.h"
#include "support/Command.h"

namespace {

using E = ClsEmail;

std::string run(const TempDir& dir, const std::string& command) {
    std::string output;
    EXPECT_EQ(runCommand("cd " + dir.dir() + " && " + command, &output), 0) << command << "\n" << output;
    return output;
}

TEST(EmailPeer, PythonAndWeReadEachOther) {
    const TempDir dir;
    dir.write("peer.py", R"(
import email, email.policy, sys
from email.headerregistry import Address
charset, word = sys.argv[1:]
ours = email.message_from_binary_file(open('ours.eml', 'rb'), policy=email.policy.default)
file, = ours.iter_attachments()
image, = (p for p in ours.walk() if p['Content-ID'])
assert not any(p.defects for p in ours.walk())
assert ours['Subject'] == (word + ' ') * 20 + '.', ours['Subject']
assert ours['To'].addresses[1].display_name == word + ', jr', ours['To']
assert ours.get_body(['plain']).get_content() == word and word in ours.get_body(['html']).get_content()
assert (file.get_filename(), file.get_content(), image.get_content()) == (word + '.bin', b'\0\xff', b'GIF')
theirs = email.message.EmailMessage()
theirs['Subject'], theirs['From'] = ours['Subject'], Address(word + ', jr', 'a', 'x.test')
theirs.set_content(word, charset=charset)
theirs.add_alternative('<b>' + word, subtype='html', charset=charset)
theirs.get_payload()[1].add_related(b'GIF', 'image', 'gif', cid='<i>')
theirs.add_attachment(b'\0\xff', 'application', 'octet-stream', filename=word + '.bin')
open('theirs.eml', 'wb').write(bytes(theirs))
)");
    for (const auto& [charset, word] :
         {std::pair{"iso-8859-1"s, "Grüße"s}, {"koi8-r", "Привет"}, {"iso-2022-jp", "日本語です"}}) {
        const std::string subject = replaced(std::string(20, '.'), ".", word + " ") + ".";
        const Ref<E> ours = newEmail(), theirs = newEmail();
        ours->put_Charset(Text(charset));
        ours->put_Subject(Text(subject));
        ours->AddTo(Text(""), Text("a@x.test"));
        ours->AddTo(Text(word + ", jr"), Text("b@x.test"));
        ours->put_Body(Text(word));
        ours->AddHtmlAlternativeBody(Text("<b>" + word));
        got(ours, &E::AddRelatedData, Text("i.gif"), Bytes("GIF"));
        ours->AddDataAttachment(Text(word + ".bin"), Bytes("\0\xFF"s));
        ASSERT_TRUE(ours->SaveEml(Text(dir.path("ours.eml"))));
        run(dir, "/usr/bin/python3 -X utf8 peer.py " + charset + " " + word);

        ASSERT_TRUE(theirs->LoadEml(Text(dir.path("theirs.eml"))));
        EXPECT_EQ(got(theirs, &E::get_Subject), subject);
        EXPECT_EQ(got(theirs, &E::get_FromName), word + ", jr");
        EXPECT_EQ(got(theirs, &E::GetPlainTextBody) + got(theirs, &E::GetHtmlBody), word + "\r\n<b>" + word + "\r\n");
        EXPECT_EQ(got(theirs, &E::GetRelatedContentID, 0) + got(theirs, &E::GetRelatedData, 0), "iGIF");
        EXPECT_EQ(got(theirs, &E::GetAttachmentFilename, 0) + got(theirs, &E::GetAttachmentData, 0),
                  word + ".bin\0\xFF"s);
    }
}

TEST(EmailPosix, ALinkInTheFolderLeadsNowhere) {
    const TempDir dir, outside;
    ASSERT_EQ(symlink(outside.dir().c_str(), dir.path("link").c_str()), 0);
    ASSERT_EQ(symlink(outside.write("file", "old").c_str(), dir.path("file").c_str()), 0);
    const Ref<E> email = newEmail();
    email->SetHtmlBody(Text("html"));
    email->AddRelatedData2(Bytes("new"), Text("link/file"));
    email->AddDataAttachment(Text("file"), Bytes("new"));
    EXPECT_FALSE(email->SaveRelatedItem(0, Text(dir.dir())));
    EXPECT_TRUE(email->SaveAllAttachments(Text(dir.dir())));
    EXPECT_EQ(TempDir::read(outside.path("file")), "old");
}

// ---- S/MIME ----

class SlowSmimePeer : public testing::Test {
  protected:
    // From standard input to standard output.
    std::string openssl(const std::string& operation, const std::string& input) {
        m_dir.write("in", input);
        const std::string cert = m_user.certFile, key = " -inkey " + m_user.keyFile;
        const std::string options = has(operation, "-sign")
                                        ? " -signer " + cert + key + " -certfile " + m_user.issuer->certFile
                                    : has(operation, "-decrypt") ? " -recip " + cert + key
                                    : has(operation, "-verify")  ? " -CAfile " + TestCa::shared().root().certFile
                                                                 : " " + cert;
        run(m_dir, "openssl cms -in in -out out " + operation + options);
        return TempDir::read(m_dir.path("out"));
    }

    Ref<E> received(const std::string& mime) {
        Ref<E> email = newEmail();
        email->SetDecryptCert(*m_cert);
        EXPECT_TRUE(load(email, mime));
        return email;
    }

    TempDir m_dir;
    const TestCert& m_user = TestCa::shared().rsaLeaf();
    const Ref<ClsCert> m_cert = certObject(m_user);
    const std::string m_content = lines("Content-Type: text/plain||the truth|");
    LogNull m_log;
};

TEST_F(SlowSmimePeer, OpensslVerifiesAndDecryptsOurs) {
    const Ref<E> email = newEmail();
    email->put_From(Text("user@example.test"));
    email->AddTo(Text(""), Text("User@example.test"));
    email->put_Body(Text("Grüße \nFrom me\n.\n"));
    email->AddHtmlAlternativeBody(Text("<b>Grüße</b>"));
    email->AddDataAttachment(Text("a.bin"), Bytes("\0\n"s));
    email->AttachMessage(Bytes("Subject: bare\n\nline ends\n"));
    email->put_SigningHashAlg(Text("sha256"));
    email->SetDecryptCert(*m_cert);  // both certificates are found by address
    Email2& tree = *email->get_email2_careful();
    SystemCerts& certs = *email->getSystemCertsPtr();
    _clsCades cades;
    for (bool detached : {true, false}) {
        const Email2::Signing how{true, false};
        const Ref<E> signedEmail(E::createNewClsEm(detached ? tree.createMultipartSigned(how, cades, certs, m_log)
                                                            : tree.createSignedData(how, cades, certs, m_log)));
        ASSERT_TRUE(signedEmail);
        const Ref<E> both(
            E::createNewClsEm(signedEmail->get_email2_careful()->createPkcs7Mime({}, "smime.p7m", certs, m_log)));
        ASSERT_TRUE(both);
        for (const std::string& mime : {mimeOf(Ref<E>(signedEmail->Clone())), openssl("-decrypt", mimeOf(both))})
            EXPECT_EQ(got(loaded(openssl("-verify", mime)), &E::GetAttachmentData, 0), "\0\n"s);
        const Ref<E> again = received(mimeOf(both));
        EXPECT_TRUE(again->get_SignaturesValid() && again->get_Decrypted());
        EXPECT_EQ(shapeOf(again), "mixed[alternative[plain,html],octet-stream,rfc822]");
        EXPECT_EQ(got(again, &E::get_From), "user@example.test");
    }
}

TEST_F(SlowSmimePeer, OnlyASignatureOverTheWholeIsValid) {
    const std::string detached = openssl("-sign -crlfeol", m_content);
    const std::string beside = lines("Content-Type: multipart/alternative; boundary=evil||--evil|") + detached +
                               lines("|--evil|Content-Type: text/html||a lie|--evil--|");
    const struct {
        const char* what;
        std::string mime;
        bool valid, decrypted;
    } cases[] = {
        {"detached", detached, true, false},
        {"opaque", openssl("-sign -nodetach", m_content), true, false},
        {"signed, then encrypted", openssl("-encrypt", detached), true, true},
        {"changed", replaced(detached, "truth", "trash"), false, false},
        {"only encrypted", openssl("-encrypt", m_content), false, true},
        {"beside a lie", beside, false, false},
        {"beside a lie, in an envelope", openssl("-encrypt", beside), false, true},
    };
    for (const auto& c : cases) {
        const Ref<E> email = received(c.mime);
        EXPECT_EQ(email->get_SignaturesValid(), c.valid) << c.what;
        EXPECT_EQ(email->get_Decrypted(), c.decrypted) << c.what;
        EXPECT_EQ(got(email, &E::GetPlainTextBody).substr(0, 6), "the tr") << c.what;
    }
    EXPECT_TRUE(has(got(received(detached), &E::get_SignedBy), "localhost"));

    const Ref<E> outer = newEmail();
    outer->put_SendEncrypted(true);
    outer->AttachMessage(Bytes(detached));
    EXPECT_TRUE(Ref<E>(outer->GetAttachedMessage(0))->get_SignaturesValid());
    EXPECT_TRUE(outer->get_SendEncrypted() && !outer->get_ReceivedSigned());
}

TEST_F(SlowSmimePeer, ACertificateThatCameByMailNeedsATrustedRoot) {
    const Ref<E> email = loaded(openssl("-sign -crlfeol", m_content));
    email->AddTo(Text(""), Text("user@example.test"));
    SystemCerts& certs = *email->getSystemCertsPtr();
    const auto encrypts = [&] {
        return std::unique_ptr<Email2>(email->get_email2_careful()->createPkcs7Mime({}, "p", certs, m_log)) != nullptr;
    };
    EXPECT_FALSE(encrypts());
    certs.addCertDer(Bytes(TestCa::shared().root().der()), m_log);
    EXPECT_TRUE(encrypts());
}

}  // namespace
