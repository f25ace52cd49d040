/*
 * Exercises the message object through its public calls: settings, the tree of parts, copies by
 * way of bytes, text and XML, bodies in several charsets, and files. Most tests build a message
 * from bytes, change it, write it out and compare the result or its tree. Parts handed out by
 * GetPart work on the tree of their root, so several tests check what a change on one side does to
 * the other. One test lets two threads copy in opposite directions, and one compares the results
 * with those of Python's email package.
 */
#include <thread>

#include "mime/object/Mime.h"
#include "objects/ClsStringArray.h"
#include "support/Command.h"
#include "support/TempDir.h"

// The second body is four bytes of line ends and a zero, which show whether a copy trims or cuts
// binary data. The s suffix keeps the zero byte, where a plain literal would end the string there.
static const std::string kTwoParts = lines(
    "Content-Type: multipart/mixed; boundary=B||--B|Content-Type: text/plain||one|--B|Content-Type: image/png||\n\n\r\0|--B--|"s);

TEST(ClsMime, Settings) {
    Mime mime;
    const auto all = [&mime] {
        return got(mime, &ClsMime::get_Pkcs7CryptAlg) + " " + got(mime, &ClsMime::get_SigningHashAlg) + " " +
               got(mime, &ClsMime::get_SigningAlg) + " " + got(mime, &ClsMime::get_OaepHash) + " " +
               got(mime, &ClsMime::get_Micalg);
    };
    // Micalg is still empty here, hence the space at the end.
    EXPECT_EQ(all(), "aes sha1 PKCS1-V1_5 sha256 ");
    // Names are read back in the object's own spelling, 3des as des. Setting Micalg also moves the
    // signing hash from sha1 to sha256, and an unknown OAEP hash leaves sha1, not the sha256 from
    // before.
    mime.put_Pkcs7CryptAlg(x("3des"));
    mime.put_Micalg(x("SHA-256"));
    mime.put_SigningAlg(x("Pss"));
    mime.put_OaepHash(x("unknown"));
    EXPECT_EQ(all(), "des sha256 RSASSA-PSS sha1 sha256");
}

TEST(ClsMime, PartsShareTheTreeUntilTheyAreGone) {
    Mime root(kTwoParts);
    // An index below zero or past the last part gives null instead of a part.
    EXPECT_FALSE(root.GetPart(-1));
    EXPECT_FALSE(root.GetPart(2));
    const auto first = owned(root.GetPart(0)), second = owned(root.GetPart(1));
    // The part is no copy: what is written through it appears in the bytes of the root.
    first->SetBody(x("changed"));
    EXPECT_NE(bytesOf(root).find("changed"), std::string::npos);

    // The removed part lives on as an empty entity of its own, and its new type does not reach the
    // root. The other part stays connected although its index falls from 1 to 0.
    root.RemovePart(0);
    EXPECT_EQ(got(*first, &ClsMime::get_ContentType), "");
    first->put_ContentType(x("a/b"));
    second->put_ContentType(x("image/gif"));
    EXPECT_EQ(root.structure(), "multipart/mixed|    image/gif|");

    EXPECT_TRUE(second->AppendPart(*first));  // not multipart: it goes on with a copy
    // Two parts: the image it held before and the one appended. The root still shows a plain
    // image, so the link between them has ended.
    EXPECT_EQ(second->get_NumParts(), 2);
    EXPECT_EQ(root.structure(), "multipart/mixed|    image/gif|");
    // Loading a new message into the root replaces the tree, yet a part taken before keeps its
    // content.
    const auto kept = owned(root.GetPart(0));
    root.LoadMime(x("A: 1"));
    EXPECT_TRUE(kept->IsImage());
}

TEST(ClsMime, CopiesKeepBinaryBodies) {
    Mime mime(kTwoParts);
    // Appending a message to itself adds a copy of its state before the call, so the tree gains a
    // third part that holds two parts.
    EXPECT_TRUE(mime.AppendPart(mime));
    mime.SetHeaderField(x("Subject"), x("s"));
    mime.AddHeaderField(x("Empty"), x(""));
    EXPECT_TRUE(mime.ConvertToMultipartAlt());
    // Position 0 means that the output starts with these lines: the old multipart moves one level
    // down, while Subject and the field without a value stay on the outside.
    EXPECT_EQ(bytesOf(mime).find(lines("Subject: s|Empty: |Content-Type: multipart/alternative; boundary=")), 0u);

    Mime asText, asXml;
    EXPECT_TRUE(asText.LoadMime(x(got(mime, &ClsMime::GetMime))));
    EXPECT_TRUE(asXml.LoadXml(x(got(mime, &ClsMime::GetXml))));
    // A refused document leaves what was loaded before, as the loop below still compares asXml
    // with the original.
    EXPECT_FALSE(asXml.LoadXml(x("<other/>")));
    EXPECT_TRUE(has(lastErrorText(asXml), "Failed to create MIME from XML")) << lastErrorText(asXml);
    Mime asBytes(bytesOf(mime));
    for (Mime* copy : {&asText, &asXml, &asBytes}) {
        ASSERT_EQ(copy->structure(), mime.structure());
        // The path leads from the alternative to the old multipart, to the copy of itself and then
        // to the image.
        EXPECT_EQ(bodyOf(*owned(owned(owned(copy->GetPart(0))->GetPart(2))->GetPart(1))), "\n\n\r\0"s);
    }

    Mime original(kTwoParts), reply, message;
    EXPECT_TRUE(reply.NewMultipartMixed());
    EXPECT_TRUE(reply.AppendPart(original));
    EXPECT_TRUE(message.NewMessageRfc822(original));
    // The thread and the message nested in it both start out with boundary B. Reading the written
    // bytes back must give the same tree, which would fail if an inner boundary line ended the
    // outer part.
    for (Mime* part : {&reply, &message}) {
        Mime thread(kTwoParts);
        EXPECT_TRUE(thread.AppendPart(*part));
        EXPECT_EQ(Mime(bytesOf(thread)).structure(), thread.structure());
    }

    // Wrapping a message leaves its bytes alone: the single byte E9 is written as it was, and
    // becomes é only when the body is asked for as text.
    Mime latin(lines("Content-Type: text/plain; charset=iso-8859-1||\xE9")), outer;
    EXPECT_TRUE(outer.NewMessageRfc822(latin));
    EXPECT_EQ(bytesOf(outer), lines("Content-Type: message/rfc822||") + bytesOf(latin));
    EXPECT_EQ(got(latin, &ClsMime::GetEntireBody), "é");
}

TEST(ClsMime, FormDataWithoutAHeader) {
    // The boundary contains a space and no header announces it, so the type and the boundary have
    // to come from the first line.
    const std::string form = lines("--b 1|Content-Type: text/plain||one|--b 1--");
    std::string wide = "\xFF\xFE";
    // A zero after each character makes little-endian UTF-16, which works since the form is plain
    // ASCII. FF FE before it is the byte order mark.
    for (char c : form) wide += {c, '\0'};
    for (const std::string& bytes : {form, "\n" + form, wide}) {
        EXPECT_EQ(Mime(bytes).structure(), "multipart/mixed|    text/plain|");
    }
    Mime mime;
    mime.put_UncommonOptions(x("DropUtf16NullBytes"));
    DataBuffer bytes;
    // Skips the two bytes of the mark, so the option alone has to tell that the zeros are to be
    // dropped.
    bytes.append(wide.data() + 2, wide.size() - 2);
    EXPECT_TRUE(mime.LoadMimeBytes(bytes));
    EXPECT_EQ(got(mime, &ClsMime::GetStructure, x("XML")),
              lines("<multipart-mixed>|    <text-plain />|</multipart-mixed>|"));
    // A lone line that looks like a boundary does not make a multipart.
    EXPECT_EQ(Mime("--b").get_NumParts(), 0);
}

TEST(ClsMime, Bodies) {
    Mime mime;
    mime.SetBodyFromHtml(x("é"));
    mime.AddContentLength();
    mime.put_Charset(x("iso-8859-1"));
    // The length is set again because the charset changed the bytes: é is a single byte in
    // iso-8859-1. The old field is replaced, as the output below has one Content-Length.
    mime.AddContentLength();
    EXPECT_EQ(
        bytesOf(mime),
        lines("Content-Type: text/html; charset=iso-8859-1|Content-Transfer-Encoding: 8bit|Content-Length: 1||\xE9"));
    EXPECT_EQ(got(mime, &ClsMime::GetBodyEncoded), "é");
    // The charset decides which bytes are escaped: E9 here, where UTF-8 would give %C3%A9.
    mime.UrlEncodeBody(x("iso-8859-1"));
    EXPECT_EQ(got(mime, &ClsMime::GetBodyDecoded), "%E9");

    Mime der;
    der.SetBodyFromEncoded(x("BASE64"), x("MAMCAQU="));
    EXPECT_TRUE(der.IsApplicationData());
    EXPECT_NE(got(der, &ClsMime::AsnBodyToXml).find("<int>05</int>"), std::string::npos);

    Mime attachment(lines("Content-Type: text/plain; charset=koi8-r|Content-Disposition: attachment||\xD1"));
    EXPECT_EQ(got(attachment, &ClsMime::GetBodyDecoded), "я");
    // Without a charset the bytes are handed out unchanged, and the text form still reads E4 as ä.
    Mime upload(lines("Content-Type: text/plain|Content-Disposition: form-data; name=f; filename=f.txt||K\xE4se"));
    DataBuffer bytes;
    EXPECT_TRUE(upload.GetBodyBinary(bytes));
    EXPECT_TRUE(bytes.equals2("K\xE4se", 4));
    EXPECT_EQ(got(upload, &ClsMime::GetBodyDecoded), "Käse");
}

TEST(ClsMime, BodiesFromFilesComeBackAsTheyWere) {
    // Each row holds a file name, its bytes, and the expected encoding, type and disposition. The
    // lone D1 is not valid UTF-8, so its row names no charset, while the XML row takes the charset
    // from the declaration in the file.
    const std::string cases[][3] = {
        {"r.pdf", "%PDF\0"s, "base64 application/pdf; name=r.pdf attachment"},
        {"n.txt", "a", "7bit text/plain; charset=us-ascii "},
        {"u.txt", "я", "quoted-printable text/plain; charset=utf-8 "},
        {"k.csv", "\xD1", "quoted-printable text/csv "},
        {"x.xml", "<?xml version='1.0' encoding='ISO-8859-1'?>\xE9", "quoted-printable text/xml; charset=iso-8859-1 "},
    };
    TempDir dir;
    for (const auto& c : cases) {
        Mime mime;
        ASSERT_TRUE(mime.SetBodyFromFile(x(dir.write(c[0], c[1]))));
        EXPECT_EQ(got(mime, &ClsMime::get_Encoding) + " " + replacedAll(mime.field("content-type"), "\"", "") + " " +
                      got(mime, &ClsMime::get_Disposition),
                  c[2]);
        EXPECT_TRUE(mime.SaveBody(x(dir.path("saved"))));
        EXPECT_EQ(TempDir::read(dir.path("saved")), c[1]);

        // A file that cannot be read must not leave the message half converted, so it is still no
        // multipart.
        EXPECT_FALSE(mime.AppendPartFromFile(x(dir.path("missing"))));
        EXPECT_FALSE(mime.IsMultipart());
        // Clears the attachment mark that the PDF row received, ahead of the count of one file
        // below.
        mime.put_Disposition(x(""));
        EXPECT_TRUE(mime.AppendPartFromFile(x(dir.path(c[0]))));
        const auto written = owned(Mime(bytesOf(mime)).ExtractPartsToFiles(x(dir.path("out"))));
        EXPECT_EQ(written->get_Count(), 1);
        EXPECT_EQ(TempDir::read(dir.path("out/" + c[0])), c[1]);
    }
    Mime mime;
    mime.SetBodyFromFile(x(dir.write("a.p7m", "-----BEGIN PKCS7-----\nYWJj\n-----END PKCS7-----\n")));
    // The lines around the base64 are gone and the rest is decoded, so the body is what was
    // wrapped.
    EXPECT_EQ(bodyOf(mime), "abc");
    // At 304 characters the name is longer than the 255 that common file systems allow, and the
    // part is still written.
    mime.put_Filename(x(std::string(300, 'n') + ".txt"));
    EXPECT_EQ(owned(mime.ExtractPartsToFiles(x(dir.path("out"))))->get_Count(), 1);
}

TEST(ClsMime, EveryNamedPartBecomesAFile) {
    std::string text = "Content-Type: multipart/mixed; boundary=B||", written;
    // These names hold characters or words that some systems refuse, end in a dot, or differ only
    // in case. Each body repeats its name, so the files can be told apart whatever they are called
    // on disk.
    for (const char* name : {"Was nun?.txt", "10:20.txt", "con.txt", "Nr. 5.", "Ü.txt", "ü.txt"})
        text += "--B|Content-Disposition: attachment; filename=\""s + name + "\"||" + name + "|";
    TempDir dir;
    const auto paths = owned(Mime(lines(text + "--B--|")).ExtractPartsToFiles(x(dir.path("out"))));
    for (int i = 0; i < paths->get_Count(); ++i) written += TempDir::read(paths->getStringUtf8(i)) + "|";
    EXPECT_EQ(written, "Was nun?.txt|10:20.txt|con.txt|Nr. 5.|Ü.txt|ü.txt|");
    EXPECT_NE(std::string(paths->getStringUtf8(5)), dir.path("out/ü.txt"));  // some systems take it for the one before
}

// Each thread locks up or crashes if copying from one message into another takes its locks in an
// order that depends on the direction.
TEST(ClsMime, TwoThreadsCopyIntoEachOther) {
    Mime a(kTwoParts), b(kTwoParts);
    const auto work = [](Mime& to, Mime& from) {
        for (int i = 0; i < 200; i++) {
            const auto part = owned(from.GetPart(0));
            EXPECT_TRUE(to.AppendPart(from));
            // The other thread may just have emptied its message, in which case there is no first
            // part and the whole message is wrapped instead.
            EXPECT_TRUE(to.NewMessageRfc822(part ? *part : from));
            EXPECT_TRUE(to.NewMultipartMixed());
        }
    };
    // std::thread copies its arguments, so the references have to be wrapped for both threads to
    // work on the same two messages.
    std::thread other(work, std::ref(b), std::ref(a));
    work(a, b);
    other.join();
}

// Both sides print each entity as a line: type, file name, and text as UTF-8 or bytes, in hex.
static const char kJudge[] = R"(import email, email.policy, sys
from email.headerregistry import Address
from email.message import EmailMessage
if sys.argv[1] == 'write':
    m = EmailMessage(policy=email.policy.SMTP)
    m['From'] = Address('Jörg "J" Lee, Jr.', 'j', 'x')
    m['Subject'] = 'Привет 日本語 a=?b ' * 9
    m.set_content('Привет', charset='koi8-r', cte='quoted-printable')
    m.add_alternative('<p>日本語', subtype='html', charset='iso-2022-jp', cte='7bit')
    m.add_attachment(bytes(range(256)), 'image', 'png', filename='длинное "имя"; ' * 6 + '.png')
    open('mail', 'wb').write(m.as_bytes())
m = email.message_from_bytes(open('mail', 'rb').read(), policy=email.policy.default)
print(m['Subject'].strip())
for part in m.walk():
    body = b'' if part.is_multipart() else part.get_content()
    print(part.get_content_type(), part.get_filename() or '', (body.encode() if type(body) is str else body).hex().upper())
if sys.argv[1] == 'fields':
    print(list(m.keys()), [(a.display_name, a.addr_spec) for n in ('From', 'To') for a in m[n].addresses])
)";

// Walks the tree like the script above, parent before parts, so that both texts can be compared
// directly. A multipart has to give an empty body here, as the script prints none for it.
static std::string listing(ClsMime& mime) {
    DataBuffer body;
    StringBuffer hex;
    mime.GetBodyBinary(body);
    body.toHexString(hex);
    std::string text =
        got(mime, &ClsMime::get_ContentType) + " " + got(mime, &ClsMime::get_Filename) + " " + hex.getString() + "\n";
    for (int i = 0; i < mime.get_NumParts(); i++) text += listing(*owned(mime.GetPart(i)));
    return text;
}

TEST(SlowClsMimePeer, PythonAgrees) {
    TempDir dir;
    // Runs the script inside the directory because it opens the file mail by its bare name. Python
    // is set to UTF-8 whatever the locale, and its error output is mixed in so that a failure
    // shows up in the comparison.
    const auto judge = [&dir](const std::string& mode) {
        std::string output;
        EXPECT_EQ(runCommand("cd " + dir.dir() + " && PYTHONUTF8=1 python3 " + dir.write("judge.py", kJudge) + " " +
                                 mode + " 2>&1",
                             &output),
                  0);
        return output;
    };
    const std::string theirs = judge("write");
    Mime mime(TempDir::read(dir.path("mail")));
    EXPECT_EQ(mime.field("subject") + "\n" + listing(mime), theirs);

    mime.SetHeaderField(x("To"), x("\"Ö, <e@e>\" <a@x>, b@x\r\n"));
    // Line breaks in a name or a value must not start a field of their own. The two in the name
    // turn into hyphens, giving X--Bcc, and the list of fields below has no Bcc.
    mime.SetHeaderField(x("X\r\nBcc"), x("=?x?Q?a?=\r\nBcc: e@e"));
    // The quote must not end the file name early, or the script would read a different name than
    // the listing shows.
    owned(mime.GetPart(1))->put_Filename(x("a.txt\"; filename=\"b.exe"));
    dir.write("mail", bytesOf(mime));
    EXPECT_EQ(judge("fields"), mime.field("subject") + "\n" + listing(mime) +
                                   "['From', 'Subject', 'MIME-Version', 'Content-Type', 'To', 'X--Bcc'] "
                                   "[('Jörg \"J\" Lee, Jr.', 'j@x'), ('Ö, <e@e>', 'a@x'), ('', 'b@x')]\n");
}

TEST(ClsMime, FieldsSurviveAsXml) {
    Mime mime(lines("Content-Type: text/plain; charset=big5|From: Lee, Ann <a@x>|Reply-To: b@x, Cy <c@x>||text")), copy;
    mime.SetHeaderField(x("Subject"), x("中文 a?b?c"));
    ASSERT_TRUE(copy.LoadXml(x(got(mime, &ClsMime::GetXml))));
    EXPECT_EQ(copy.field("Subject"), "中文 a?b?c");
    // The comma belongs to the name here, so the name returns in quotes. In Reply-To it separates
    // two addresses, which return in angle brackets.
    EXPECT_EQ(copy.field("From"), "\"Lee, Ann\" <a@x>");
    EXPECT_EQ(copy.field("Reply-To"), "<b@x>,\t\"Cy\" <c@x>");
}

TEST(ClsMime, AnUnknownBodyEncodingIsRefused) {
    Mime mime("Content-Transfer-Encoding: base64\r\n\r\naGk=");
    // An unknown encoding changes neither the field nor the body, so the last check still finds
    // base64 and the decoded "hi".
    mime.put_Encoding(x("qqq"));
    EXPECT_FALSE(mime.SetBodyFromEncoded(x("qqq"), x("eA==")));
    EXPECT_NE(mime.log().find("\"qqq\" names no "), std::string::npos);
    EXPECT_EQ(mime.field("Content-Transfer-Encoding") + bodyOf(mime), "base64hi");
}
