/*
 * Exchanges mail with Python's email package and with the openssl program, so that our reading and
 * writing are not judged by themselves alone. Files in a temporary folder carry the messages: one
 * side writes, the other loads and compares text, names, attachments and signature state. The
 * S/MIME tests share a fixture with one certificate from the test CA, used as signer and as
 * recipient. They also check that a signature counts only if it covers the whole mail, and that
 * signed or encrypted mail is stored byte for byte until its content changes.
 */
#include <unistd.h>

#include "core/log/LogNull.h"
#include "mail/MailTest.h"
#include "pki/cms/_clsCades.h"
#include "pki/store/SystemCerts.h"
#include "support/Command.h"

namespace {

using E = ClsEmail;

// A failing command is recorded with its output, but the test goes on, as an ASSERT cannot be used
// in a function that returns a value.
std::string run(const TempDir& dir, const std::string& command) {
    std::string output;
    EXPECT_EQ(runCommand("cd " + dir.dir() + " && " + command, &output), 0) << command << "\n" << output;
    return output;
}

TEST(EmailPeer, PythonAndWeReadEachOther) {
    const TempDir dir;
    // The script first checks ours.eml, then builds the same mail in theirs.eml for us to read.
    // The unpackings with a trailing comma fail unless there is exactly one attachment and one
    // part with a Content-ID.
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
        // Twenty dots, each replaced by the word and a blank. For the first word that makes 121
        // characters, too many for one encoded word of at most 75, so the subject has to be split.
        const std::string subject = replacedAll(std::string(20, '.'), ".", word + " ") + ".";
        const Ref<E> ours = newEmail(), theirs = newEmail();
        ours->put_Charset(Text(charset));
        ours->put_Subject(Text(subject));
        ours->AddTo(Text(""), Text("a@x.test"));
        // The comma would part the address in two if the name were not quoted or encoded.
        ours->AddTo(Text(word + ", jr"), Text("b@x.test"));
        ours->put_Body(Text(word));
        ours->AddHtmlAlternativeBody(Text("<b>" + word));
        got(ours, &E::AddRelatedData, Text("i.gif"), Bytes("GIF"));
        // The s suffix is needed: without it the literal would end at its NUL and the data be
        // empty.
        ours->AddDataAttachment(Text(word + ".bin"), Bytes("\0\xFF"s));
        ASSERT_TRUE(ours->SaveEml(Text(dir.path("ours.eml"))));
        // With -X utf8 Python reads the word from the command line as UTF-8 whatever the locale
        // is.
        run(dir, "/usr/bin/python3 -X utf8 peer.py " + charset + " " + word);

        ASSERT_TRUE(theirs->LoadEml(Text(dir.path("theirs.eml"))));
        EXPECT_EQ(got(theirs, &E::get_Subject), subject);
        EXPECT_EQ(got(theirs, &E::get_FromName), word + ", jr");
        // Python ends each text with a line break of its own, hence the CRLF after both.
        EXPECT_EQ(got(theirs, &E::GetPlainTextBody) + got(theirs, &E::GetHtmlBody), word + "\r\n<b>" + word + "\r\n");
        // The identifier comes back without its angle brackets, i, followed by the data, GIF.
        EXPECT_EQ(got(theirs, &E::GetRelatedContentID, 0) + got(theirs, &E::GetRelatedData, 0), "iGIF");
        EXPECT_EQ(got(theirs, &E::GetAttachmentFilename, 0) + got(theirs, &E::GetAttachmentData, 0),
                  word + ".bin\0\xFF"s);
    }
}

TEST(EmailPeer, PythonSeesTheSameBeforeAndAfterWeSave) {
    const TempDir dir;
    // Each case is a pair: the mail given to us and the mail it means, with | for CRLF. The write
    // call stores the first, the compare call parses what we saved and the second, and wants both
    // to look the same. Only subjects and the type, file name and content of the leaves are
    // compared, so multiparts may be nested otherwise. One case doubles every CR. Another splits
    // an ISO-2022-JP subject after 6 bytes, a 3-byte escape and one and a half characters, so its
    // encoded words make sense only when joined.
    dir.write("peer.py", R"(
import email, email.policy, glob, sys
from base64 import b64encode, encodebytes
def word(charset, data): return '=?%s?B?%s?=' % (charset, b64encode(data).decode())
def text(charset, string, codec=None):
    data = (string + '\r\nzwei  \r\n').encode(codec or charset)
    return 'Subject: %s|Content-Type: text/plain; charset=%s|Content-Transfer-Encoding: base64||%s' % (
        word(charset, string.encode(codec or charset)), charset, encodebytes(data).decode().replace('\n', '|'))
def multi(kind, *parts, b='B'): return 'Content-Type: multipart/%s; boundary=%s||' % (kind, b) + ''.join(
    '--%s|%s|' % (b, part) for part in parts) + '--%s--|' % b
plain, html, footer = ('Content-Type: text/%s||%s|' % row for row in (
    ('plain', 'letter'), ('html', '<p>letter'), ('plain', '-- |footer')))
pdf = 'Content-Type: application/pdf; name=a.pdf|Content-Transfer-Encoding: base64||JVBERi0xLjQK|'
signature = 'Content-Type: application/pgp-signature|Content-Disposition: attachment; filename=s.asc||sig|'
signed = multi('signed; protocol="application/pgp-signature"', multi('mixed', plain, pdf, b='I'), signature, b='S')
forms = multi('alternative', plain, html, b='A')
japanese = '日本語の題名'.encode('iso-2022-jp')
table = [text(*row) for row in (
    ('iso-8859-1', 'Grüße'), ('windows-1252', '“Grüße” €'), ('koi8-r', 'Привет'), ('utf-8', '日本 😀'), ('gbk', '汉字 镕'),
    ('gb18030', '汉字 😀'), ('big5', '漢字'), ('big5-hkscs', '漢字㗎'), ('ptcp154', 'қ'), ('euc-kr', '한글'), ('cp949', '햏 한글'), ('iso-2022-jp', '日本語'), ('shift_jis', '日本語'),
    ('utf-16', 'Grüße'), ('utf-16be', 'Grüße'), ('utf-32', 'Grüße'), ('hz-gb-2312', '汉字', 'hz'))] + [
    'Subject: patch|Content-Type: text/plain||--- a|+  int x;   |+|-- |' + 'x' * 90 + ' |',
    'Subject: s|Content-Type: text/html; charset=iso-8859-1|Content-Transfer-Encoding: quoted-printable||<p>Gr=FC=DFe',
    'Subject: the empty line is missing|letter, part one|and two|', 'letter alone', multi('mixed', 'Hi', pdf), 'Subject: s||' + 'word ' * 300 + '|',
    'Content-Type: text/plain; format=flowed; delsp=yes||a |b| From x|', 'Content-Type: text||letter|', '|no type|',
    multi('mixed', signed, footer), signed, multi('mixed', html, footer), multi('mixed', forms, footer),
    multi('mixed', plain, pdf, html), multi('mixed', html, pdf, footer), multi('x-unknown', plain, pdf), pdf,
    multi('digest', '|Subject: one||first', 'Content-Type: message/rfc822||Subject: two||second'),
    multi('related', html, 'Content-Type: image/gif; name=i.gif|Content-ID: <i>||GIF'),
    multi('mixed', plain, "Content-Type: application/pdf|Content-Disposition: attachment; filename*=utf-8''%C3%BC%20b||%P",
          'Content-Type: text/plain; charset=koi8-r; name="=?koi8-r?B?1A==?="|Content-Disposition: attachment||=D4'),
    multi('report; report-type=delivery-status', plain, 'Content-Type: message/delivery-status||A: 1||B: 2|', 'Content-'
          'Type: message/rfc822||Subject: x|Content-Type: text/plain; charset=koi8-r||=D4')]
twice = multi('mixed', plain, pdf)
split = 'Subject: ' + word('iso-2022-jp', japanese[:6]) + '| ' + word('iso-2022-jp', japanese[6:]) + '||'
cases = [(row, row) for row in table] + [(twice.replace('|', '\r|'), twice), (split, 'Subject: 日本語の題名||')]
def leaf(part):
    if part.is_multipart(): return [seen(inner) for inner in part.get_payload()]
    data = part.get_payload(decode=True)
    if part.get_content_maintype() != 'text': return data.strip()
    return data.decode(part.get_content_charset('ascii')).lstrip('\ufeff').rstrip('\r\n'), part.get_param('format')
def seen(message): return str(message['Subject']), [(part.get_content_type(), part.get_filename(), leaf(part))
    for part in message.walk() if part.get_content_maintype() != 'multipart']
def parse(data): return seen(email.message_from_bytes(data, policy=email.policy.default))
for i, (given, meant) in enumerate(cases):
    given, meant = (mime.replace('|', '\r\n').encode() for mime in (given, meant))
    if sys.argv[1] == 'write': open('%02d.eml' % i, 'wb').write(given)
    else: assert parse(open('%02d.saved' % i, 'rb').read()) == parse(meant), (i, meant)
print(len(cases))
)");
    const int numCases = atoi(run(dir, "/usr/bin/python3 -X utf8 peer.py write").c_str());
    // The count is the script's only output; atoi makes 0 of anything else, which would let the
    // loops pass without testing a thing.
    ASSERT_GT(numCases, 30);
    // The second round loads what the first one saved, so our own output must survive being read
    // and written again.
    for (int round = 0; round < 2; round++) {
        for (int i = 0; i < numCases; i++) {
            // Two digits, as the script's %02d writes them; this holds for fewer than 100 cases.
            const std::string name = std::to_string(i / 10) + std::to_string(i % 10);
            const Ref<E> email = newEmail();
            ASSERT_TRUE(email->LoadEml(Text(dir.path(name + (round ? ".saved" : ".eml")))));
            ASSERT_TRUE(email->SaveEml(Text(dir.path(name + ".saved"))));
        }
        run(dir, "/usr/bin/python3 -X utf8 peer.py compare");
    }
}

TEST(EmailPosix, ALinkInTheFolderLeadsNowhere) {
    const TempDir dir, outside;
    ASSERT_EQ(symlink(outside.dir().c_str(), dir.path("link").c_str()), 0);
    // One link leads to a folder outside, the other to a file there, so following either would
    // overwrite the word old.
    ASSERT_EQ(symlink(outside.write("file", "old").c_str(), dir.path("file").c_str()), 0);
    const Ref<E> email = newEmail();
    email->SetHtmlBody(Text("html"));
    email->AddRelatedData2(Bytes("new"), Text("link/file"));
    email->AddDataAttachment(Text("file"), Bytes("new"));
    // The item's name passes through the linked folder, so it is refused. The attachment has the
    // name of the linked file itself; saving it must succeed, but without writing through the
    // link.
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
        // The options follow from the operation. Signing adds the issuer's certificate so that the
        // chain travels along, verifying trusts the test root, and encrypting takes the
        // recipient's certificate as a bare last argument.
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
        // The certificate is set before loading, so that the private key is at hand when an
        // encrypted mail is opened.
        email->SetDecryptCert(*m_cert);
        EXPECT_TRUE(load(email, mime));
        return email;
    }

    TempDir m_dir;
    // Must stay above m_cert, which is built from it: members are initialized in the order of
    // their declaration.
    const TestCert& m_user = TestCa::shared().rsaLeaf();
    const Ref<ClsCert> m_cert = certObject(m_user);
    const std::string m_content = lines("Content-Type: text/plain||the truth|");
    LogNull m_log;
};

TEST_F(SlowSmimePeer, OpensslVerifiesAndDecryptsOurs) {
    const Ref<E> email = newEmail();
    email->put_From(Text("user@example.test"));
    email->AddTo(Text(""), Text("User@example.test"));
    // A blank at a line end, a line starting with From and a lone dot are what mail transport
    // likes to change, and any change would break the signature.
    email->put_Body(Text("Grüße \nFrom me\n.\n"));
    email->AddHtmlAlternativeBody(Text("<b>Grüße</b>"));
    email->AddDataAttachment(Text("a.bin"), Bytes("\0\n"s));
    email->AttachMessage(Bytes("Subject: bare\n\nline ends\n"));
    email->put_SigningHashAlg(Text("sha256"));
    email->SetDecryptCert(*m_cert);  // both certificates are found by address
    Email2& tree = *email->get_email2_careful();
    SystemCerts& certs = *email->getSystemCertsPtr();
    _clsCades cades;
    // First with the signature as a part beside the content, then with the content inside the
    // signed data.
    for (bool detached : {true, false}) {
        const Email2::Signing how{true, false};
        const Ref<E> signedEmail(E::createNewClsEm(detached ? tree.createMultipartSigned(how, cades, certs, m_log)
                                                            : tree.createSignedData(how, cades, certs, m_log)));
        ASSERT_TRUE(signedEmail);
        const Ref<E> both(
            E::createNewClsEm(signedEmail->get_email2_careful()->createPkcs7Mime({}, "smime.p7m", certs, m_log)));
        ASSERT_TRUE(both);
        // Both the clone of the signed mail and what openssl decrypts must still verify, and the
        // attachment's two bytes must come through.
        for (const std::string& mime : {mimeOf(Ref<E>(signedEmail->Clone())), openssl("-decrypt", mimeOf(both))})
            EXPECT_EQ(got(loaded(openssl("-verify", mime)), &E::GetAttachmentData, 0), "\0\n"s);
        const Ref<E> again = received(mimeOf(both));
        EXPECT_TRUE(again->get_SignaturesValid());
        EXPECT_TRUE(again->get_Decrypted());
        // The layers of encryption and signature are gone from the tree; only the content is left.
        EXPECT_EQ(shapeOf(again), "mixed[alternative[plain,html],octet-stream,rfc822]");
        EXPECT_EQ(got(again, &E::get_From), "user@example.test");
    }
}

TEST_F(SlowSmimePeer, OnlyASignatureOverTheWholeIsValid) {
    const std::string detached = openssl("-sign -crlfeol", m_content);
    // A correctly signed part next to an unsigned one. Its own signature holds, but the mail as a
    // whole must not pass for signed, since a reader might show the lie.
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
        // Six characters fit both the truth and the trash, so one check serves every case: the
        // text stays readable even if the signature is bad.
        EXPECT_EQ(got(email, &E::GetPlainTextBody).substr(0, 6), "the tr") << c.what;
    }
    EXPECT_TRUE(has(got(received(detached), &E::get_SignedBy), "localhost"));

    // Looking into an attached signed mail gives that mail its own state. The outer one must keep
    // its wish to be encrypted and must not appear as signed.
    const Ref<E> outer = newEmail();
    outer->put_SendEncrypted(true);
    outer->AttachMessage(Bytes(detached));
    EXPECT_TRUE(Ref<E>(outer->GetAttachedMessage(0))->get_SignaturesValid());
    EXPECT_TRUE(outer->get_SendEncrypted());
    EXPECT_FALSE(outer->get_ReceivedSigned());
}

// Only that keeps a signature whole, and a secret one.
TEST_F(SlowSmimePeer, WhatHasNotChangedIsStoredAsItCame) {
    // The attachment is a single line of 1.5 million characters with an awkward file name, which
    // saving would hardly reproduce if it built the part anew.
    const std::string named = lines(
                                  "Subject: s|Content-Type: multipart/mixed; boundary=b||--b||the truth|--b|"
                                  "Content-Type: a/b|Content-Disposition: attachment; filename=\"a:b|c\"||") +
                              std::string(1500000, 'x') + lines("|--b--|");
    const std::string detached = openssl("-sign -crlfeol", m_content);
    const std::string pgp = lines(
        "Content-Type: multipart/signed; protocol=\"application/pgp-signature\"; boundary=b||--b|"
        "Content-Type:text/plain||the truth|--b|Content-Type: application/pgp-signature||x|--b--|");
    const auto saved = [this](const Ref<E>& email) {
        EXPECT_TRUE(email->SaveEml(Text(m_dir.path("saved"))));
        return TempDir::read(m_dir.path("saved"));
    };
    for (const std::string& mime : {detached, openssl("-sign -nodetach", m_content), openssl("-encrypt", m_content),
                                    openssl("-encrypt", openssl("-sign -crlfeol", named)), pgp}) {
        const Ref<E> email = received("Subject: outer\r\n" + mime);
        // Reading the text and saving attachments come before the comparison, because neither may
        // count as a change.
        EXPECT_TRUE(has(mimeOf(email), "the truth"));
        EXPECT_TRUE(email->SaveAllAttachments(Text(m_dir.dir())));  // under a name that suits the disk
        email->AddHeaderField(Text("ZVX-IMAP-seen"), Text("YES"));
        const Ref<E> copy(email->Clone());
        // Added and outer fields stand in front, and what follows is the received text byte for
        // byte, even in a clone.
        EXPECT_EQ(saved(copy), "ZVX-IMAP-seen: YES\r\nSubject: outer\r\n" + mime);
        StringBuffer appended, expected(("Subject: outer\r\n" + mime).c_str());
        EXPECT_TRUE(email->getSendersCopy(appended, "zvx-", m_log));
        // The sender's copy leaves out fields starting with zvx-, in whatever case, and has CRLF
        // throughout, while openssl may write bare LF.
        expected.toCRLF();
        EXPECT_TRUE(appended.equals(expected));
        copy->put_Subject(Text("inner"));
        const std::string renamed = saved(copy);
        EXPECT_TRUE(has(renamed, "Subject: inner\r\n")) << renamed;
        // A new subject touches only the outer header, so the second half of the mail must be
        // found unchanged.
        EXPECT_TRUE(has(renamed, mime.substr(mime.size() / 2))) << renamed;
        // New content ends the promise: the stored form may no longer be written, or the change
        // would be lost.
        copy->put_Body(Text("other"));
        EXPECT_TRUE(has(saved(copy), "other"));
    }
}

TEST_F(SlowSmimePeer, ACertificateThatCameByMailNeedsATrustedRoot) {
    // No certificate is set by hand here, so the one for the recipient can come only from the
    // signature of the loaded mail.
    const Ref<E> email = loaded(openssl("-sign -crlfeol", m_content));
    email->AddTo(Text(""), Text("user@example.test"));
    SystemCerts& certs = *email->getSystemCertsPtr();
    const auto encrypts = [&] {
        // The unique_ptr deletes the tree that createPkcs7Mime returns; a null result means that
        // no usable certificate was found.
        return std::unique_ptr<Email2>(email->get_email2_careful()->createPkcs7Mime({}, "p", certs, m_log)) != nullptr;
    };
    EXPECT_FALSE(encrypts());
    // The only thing that changes between the two attempts is this root, so it decides whether the
    // mailed certificate may be used.
    certs.addCertDer(Bytes(TestCa::shared().root().der()), m_log);
    EXPECT_TRUE(encrypts());
}

}  // namespace
