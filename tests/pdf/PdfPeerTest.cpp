/*
 * Holds signed PDF files against other programs: qpdf checks the structure, pdfsig and openssl the
 * signatures, and the poppler tools the text and the picture of the page. A test signs a file in
 * memory, and the fixture writes it to a temporary folder as in.pdf and runs a shell command
 * there. What one command leaves in that folder is there for the next, so later steps can rely on
 * earlier ones. The project's own verification is compared with the verdict of the others.
 */
#include <sys/stat.h>
#include <unistd.h>

#include "http/client/ClsHttp.h"
#include "PdfTest.h"
#include "peers/TestCa.h"
#include "support/Command.h"
#include "support/Hex.h"

namespace {

const string kVisible = R"j({"reason":"Checked (twice)","appearance":{"x":300,"y":200,"text":["Signed by cert_cn"]}})j";

size_t countOf(const string& text, const string& part) {
    size_t count = 0;
    // Moves on by one character, so overlapping finds count too: "aa" is twice in "aaa".
    for (size_t at = text.find(part); at != string::npos; at = text.find(part, at + 1)) ++count;
    return count;
}

string pemOf(const TestCert& cert) {
    // All that signing needs in one text: the certificate with its chain, the root and the private
    // key.
    return TempDir::read(cert.chainFile) + TestCa::shared().root().pem() + cert.keyPem();
}

struct Peers : testing::Test {
    // What the command prints; it must succeed. The file is "in.pdf" to it.
    string run(const string& command, const string& file) {
        string output;
        folder.write("in.pdf", file);
        // The parentheses put every part of a compound command under the one redirection, so that
        // error messages reach the output as well.
        EXPECT_EQ(runCommand("cd " + folder.dir() + " && (" + command + ") 2>&1", &output), 0) << command << output;
        return output;
    }
    string converted(const string& command, const string& file) {
        // Removes the result of an earlier conversion first, which could otherwise be taken for
        // this one.
        run("rm -f out.pdf; " + command + " in.pdf out.pdf", file);
        return TempDir::read(folder.path("out.pdf"));
    }

    // Every signature must be valid to pdfsig and to our own code. The check that the total
    // document is signed is left out for encrypted files.
    void expectSound(const string& file, size_t numSignatures, bool isEncrypted = false) {
        run("qpdf --check in.pdf", file);
        const string report = run("pdfsig -nocert in.pdf", file);
        EXPECT_EQ(countOf(report, "Signature is Valid"), numSignatures) << report;
        EXPECT_TRUE(isEncrypted || has(report, "- Total document signed")) << report;
        EXPECT_EQ(Pdf(file).verdicts(), string(numSignatures, '1'));
    }

    // Ink has come inside the last signature's box, and nowhere else.
    void expectInkOnlyInTheBox(const string& before, const string& after) {
        auto render = [&](const string& file) {
            // At 72 dots per inch a pixel is one point, so the numbers in /Rect can be compared
            // with pixel positions without scaling.
            run("pdftoppm -gray -r 72 -singlefile in.pdf page", file);
            return TempDir::read(folder.path("page.pgm"));
        };
        const string old = render(before), now = render(after);
        int width = 0, height = 0, inside = 0, outside = 0;
        ASSERT_EQ(sscanf(old.c_str(), "P5 %d %d", &width, &height), 2);
        ASSERT_EQ(old.size(), now.size());
        Pdf pdf(after);
        auto edge = [&](int i) {
            return std::stod(pdf.field(pdf.get_NumSignatures() - 1, "/Rect[" + to_string(i) + "]"));
        };
        // PDF coordinates grow upwards but rows of the picture downwards: on a page 792 high, an
        // edge at 200 lies at row 592. The extra pixel or two leaves room for edges that fall
        // between pixels.
        const double left = edge(0) - 1, top = height - edge(1) - 2, right = edge(2) + 1, bottom = height - edge(3) + 1;
        // Gray pixels take one byte each and fill the end of the file, so counting back from the
        // end skips a header of whatever length.
        const size_t start = old.size() - size_t(width) * height;
        for (int i = 0; i < width * height; ++i) {
            const int x = i % width, y = i / width;
            if (old[start + i] != now[start + i])
                ++(x >= left && x <= right && y >= top && y <= bottom ? inside : outside);
        }
        // An empty box would change nothing outside either, so some ink is demanded inside.
        EXPECT_GT(inside, 50);
        EXPECT_EQ(outside, 0);
    }

    const TempDir folder;
};
using PdfPeers = Peers;
using SlowPdfPeers = Peers;

TEST_F(PdfPeers, TwoSignatures) { expectSound(Pdf(Pdf(document()).sign(kVisible)).sign(), 2); }

TEST_F(PdfPeers, NamesAreReadAsTheyWereSet) {
    const char* const names[] = {"Işık Yılmaz",      "Jānis Bērziņš, Ķekava", "Łukasz Źdźbło",
                                 "Γιώργος Ωμέγας Δ", "Юрий Щербак, Їжак",     "O'Brien €",
                                 "Nguyễn Đức Thưởng"};
    Json options;
    // Each update appends to the array, giving one line of text per name.
    for (const char* name : names) options.UpdateString(XString("appearance.text[]"), XString(name));
    const string file = Pdf(document()).sign(options.text());
    // The report of qpdf goes to a file to keep it out of the text that is searched.
    const string text = run("qpdf --check in.pdf >check && pdftotext in.pdf -", file);
    // The line ends around the name demand a whole line, without missing or additional characters.
    // The one put before the text lets the first line match too.
    for (const char* name : names) EXPECT_TRUE(has("\n" + text, "\n" + string(name) + "\n")) << text;
}

TEST_F(PdfPeers, TwoSignersOfOneNameAndNumber) {
    // Makes a second certificate with the common name of the default signer, but with a key of its
    // own. Each signature has to be verified with the right one of the two.
    run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key.pem -out cert.pem "
        "-set_serial "
        "0x16EDBA7067AC95045E378E48F595057148E29A60 -subj '/O=Test/CN=Ann (Signer)'",
        "");
    Pdf pdf(Pdf(document()).sign());
    pdf.signWith(TempDir::read(folder.path("cert.pem")) + TempDir::read(folder.path("key.pem")));
    const string file = pdf.sign();
    // The script below cuts the file along each byte range: the hexadecimal signature lies between
    // the two parts, less its angle brackets, and the signed content is both parts joined. openssl
    // then checks the signature alone, as -noverify leaves out the certificate chain.
    EXPECT_EQ(Pdf(file).verdicts(), "11");
    // Newer versions of pdfsig take the second signer for the first.
    run(R"-(/usr/bin/python3 -c "
import re
file = open('in.pdf', 'rb').read()
for i, numbers in enumerate(re.findall(rb'/ByteRange *\[(.*?)\]', file)):
    a, b, c, d = map(int, numbers.split())
    open(f'signature{i}', 'wb').write(bytes.fromhex(file[a + b + 1:c - 1].decode()))
    open(f'signed{i}', 'wb').write(file[a:a + b] + file[c:c + d])"
for i in 0 1; do
    openssl cms -verify -binary -noverify -inform der -in signature$i -content signed$i -out checked || exit 1
done)-",
        file);
}

TEST_F(PdfPeers, TheFileBehindALinkIsReplacedWithItsRights) {
    const string path = folder.write("a.pdf", document()), other = folder.path("hard.pdf"),
                 link = folder.path("soft.pdf");
    ASSERT_EQ(chmod(path.c_str(), 0640), 0);
    // The hard link shares the old file itself and not just its name, so it shows later whether
    // that was overwritten or replaced by a new one.
    ASSERT_EQ(::link(path.c_str(), other.c_str()), 0);
    ASSERT_EQ(symlink("a.pdf", link.c_str()), 0);
    Pdf pdf(document());
    Json options;
    pdf.signWith(fixture("signer.pem"));
    // Signing goes through the symbolic link, yet the file it points to has to be replaced. The
    // new file must take over the mode 0640.
    ASSERT_TRUE(pdf.SignPdf(options, XString(link.c_str()), nullptr));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640);
    EXPECT_EQ(Pdf(TempDir::read(path)).verdicts(), "1");
    EXPECT_EQ(TempDir::read(other), document());  // it has never been written to
}

TEST_F(SlowPdfPeers, FilesOfSeveralWriters) {
    const string plain = fixture("ghostscript.pdf");
    // The qpdf variants hold the same document in other forms: linearized, written out plainly,
    // with object streams, and with both of the first and last.
    for (const string& file : {plain, fixture("libreoffice.pdf"), fixture("pdftex.pdf"), fixture("chromium.pdf"),
                               converted("qpdf --linearize", plain), converted("qpdf --qdf", plain),
                               converted("qpdf --object-streams=generate", plain),
                               converted("qpdf --linearize --object-streams=generate", plain)}) {
        const string once = Pdf(file).sign(kVisible);
        expectSound(once, 1);
        expectInkOnlyInTheBox(file, once);
        // The second signature is appended to a file that has one already, and both must stay
        // valid.
        expectSound(Pdf(once).sign(), 2);
        expectSound(Pdf(file + "%/ByteRange\n").sign(), 1);  // as an update of the writer's own sections
    }
}

TEST_F(SlowPdfPeers, EncryptedFiles) {
    // The user password is empty, so these files open without one; "o" is the owner's.
    const string plain = fixture("ghostscript.pdf"), qpdf = "qpdf --allow-weak-crypto --encrypt '' o ";
    for (const string& command : {qpdf + "40 --", qpdf + "128 --use-aes=n --", qpdf + "128 --use-aes=y --",
                                  qpdf + "128 --use-aes=y --cleartext-metadata --", qpdf + "256 --",
                                  qpdf + "256 -- --object-streams=generate", string("mutool clean -E aes-256 -O o")}) {
        SCOPED_TRACE(command);
        const string file = converted(command, plain), once = Pdf(file).sign(kVisible), twice = Pdf(once).sign();
        expectSound(twice, 2, true);
        expectInkOnlyInTheBox(file, once);
        // The reason and the field name are strings in the file and must not be readable in its
        // raw bytes.
        EXPECT_FALSE(has(twice, "Checked"));
        EXPECT_FALSE(has(twice, "Signature2"));
        // The metadata stays readable only if the file was encrypted with its metadata left out.
        EXPECT_EQ(has(twice, "xmp:ModifyDate"), has(command, "cleartext"));
        const string clear = converted("qpdf --decrypt --qdf", twice);
        // Decrypted by qpdf the same strings must appear, which proves that they were encrypted
        // with the key of the file and not merely hidden.
        for (const char* text : {"Checked \\(twice\\)", "(Signature3)", "xmp:ModifyDate", "/Producer (GPL Ghostscript"})
            EXPECT_TRUE(has(clear, text)) << text;
        EXPECT_EQ(Pdf(twice).field(0, "/V./Reason"), "Checked (twice)");
    }
    for (const char* strength : {"128 --use-aes=y", "256"}) {
        // Unlike the files above, these need a password even for reading, so signing without one
        // gives no file.
        const string locked = converted("qpdf --encrypt user owner " + string(strength) + " --", plain);
        Pdf pdf(locked);
        EXPECT_EQ(pdf.sign(), "");
        // The strength starting with 128 is opened with the user's password and 256 with the
        // owner's. Either must be enough to sign.
        if (strength[0] == '1')
            pdf.put_LoadUserPassword(XString("user"));
        else
            pdf.put_LoadOwnerPassword(XString("owner"));
        ASSERT_TRUE(pdf.load(locked));
        const string file = pdf.sign(kVisible);
        EXPECT_TRUE(has(run("pdftotext -upw user in.pdf -", file), "Signed by Ann (Signer)"));
        // Without the key signatures can be verified still, but not read.
        Pdf reader(file);
        XString text;
        EXPECT_EQ(reader.verdicts(), "1");
        EXPECT_EQ(reader.signer(0), "Ann (Signer)");
        EXPECT_EQ(reader.findings.at("signatureDictionary./Reason"), "null");
        EXPECT_FALSE(reader.GetSigningReason(0, text));
        EXPECT_FALSE(reader.GetUnsignedSigFields(reader.findings));
        EXPECT_FALSE(reader.GetDss(reader.findings));
    }
}

TEST_F(SlowPdfPeers, Appearances) {
    const string file = document();
    // Cuts a piece of 80 by 40 pixels from the page as a progressive JPEG, the size that the
    // appearances with a picture ask for.
    run("pdftoppm -jpeg -jpegopt progressive=y -r 72 -x 90 -y 430 -W 80 -H 40 -singlefile in.pdf picture", file);
    ClsBinData jpeg;
    ASSERT_TRUE(jpeg.LoadFile(XString(folder.path("picture.jpg").c_str())));
    for (const char* appearance :
         {R"("image":"Green-Check-Grey-Circle","width":80,"height":40)", R"("image":"jpeg","width":80,"height":40)",
          R"("image":"jpeg","imagePlacement":"center","imageOpacity":-40,"width":80,"height":40)",
          R"("text":["€€€"],"fontScale":20)", R"("text":["Привет"])", R"("text":["αβγδ Ω"])",
          R"("text":["cert_dn","current_dt"],"width":90)"}) {
        SCOPED_TRACE(appearance);
        Pdf pdf(file);
        pdf.SetSignatureJpeg(jpeg);
        const string after = pdf.sign("{\"appearance\":{" + string(appearance) + "}}");
        expectInkOnlyInTheBox(file, after);
        // The picture is handed over in every case but may be in the file only if the appearance
        // uses it. Finding its JFIF mark means that its bytes were stored as they are.
        EXPECT_EQ(has(after, "JFIF"), has(appearance, "jpeg"));
    }
}

TEST_F(SlowPdfPeers, InTurnWithPdfsig) {
    TestCa& ca = TestCa::shared();
    folder.write("key.p12", ca.rsaLeaf().pfx("x", "-name peer"));
    // Builds the key database of pdfsig: the peer's key to sign with, and the root as a trusted
    // authority, without which the certificates wouldn't be reported as trusted.
    run("certutil -N -d sql:. --empty-password && pk12util -i key.p12 -d sql:. -W x && certutil -A -d sql:. -n root -t "
        "CT,C,C -i " +
            ca.root().certFile,
        "");
    string file = fixture("ghostscript.pdf");
    for (const char* options :
         {R"({"signingAlgorithm":"pkcs","signingTime":1,"signingCertificateV2":1})", R"({"hashAlgorithm":"sha384"})"}) {
        // In each of two rounds pdfsig signs first and then our code, once with the RSA key and
        // once with the EC key. That makes the four signatures counted at the end, each laid over
        // the work of the other program.
        Pdf pdf(converted("pdfsig -nssdir sql:. -add-signature -nick peer", file));
        pdf.signWith(pemOf(has(options, "384") ? ca.ecLeaf() : ca.rsaLeaf()));
        file = pdf.sign(options);
        ASSERT_NE(file, "") << pdf.log();
    }
    const string report = run("pdfsig -nssdir sql:. in.pdf", file);
    EXPECT_EQ(countOf(report, "Signature is Valid"), 4u) << report;
    EXPECT_EQ(countOf(report, "Certificate is Trusted"), 4u) << report;
    EXPECT_EQ(Pdf(file).verdicts(), "1111");
}

TEST_F(SlowPdfPeers, ADocumentTimeStamp) {
    Pdf wide(document());
    wide.put_UncommonOptions(XString("NoDummySig"));
    string file = wide.sign(R"({"subFilter":"ETSI.RFC3161"})");
    // Marks the gap that isn't signed: from the opening angle bracket, 9 characters after the
    // start of "/Contents<", to just behind the closing one.
    const size_t from = file.find("/Contents<") + 9, to = file.find('>', from) + 1;
    for (const bool isOfThisFile : {true, false}) {
        // In the second round the gap ends one byte early, so the token is made for the signed
        // bytes plus the closing bracket. It is a genuine token of the wrong content and must be
        // rejected.
        const string token =
            toHex(TestCa::shared().timeStampTokenFor(file.substr(0, from) + file.substr(to - !isOfThisFile)));
        // Overwrites as many characters as the token has, so no offset in the file moves. The
        // second token can replace the first because the gap isn't part of what is stamped.
        Pdf pdf(file.replace(from + 1, token.size(), token));
        EXPECT_EQ(pdf.verdicts(), isOfThisFile ? "1" : "0");
        EXPECT_EQ(pdf.signer(0),
                  isOfThisFile ? commonName(parseCert(TestCa::shared().timeStamper().der()).get()) : "none");
    }
}

TEST_F(SlowPdfPeers, TimeStampsAndRevocationData) {
    TestCa& ca = TestCa::shared();
    CertOrder order;
    order.withUrls = order.isCa = true;
    order.subject = "/CN=Issuer with a list";
    order.issuer = &ca.root();
    // The order still names the root while this certificate is issued, and only then the new one
    // as issuer. The signer ordered next thus stands two steps below the root.
    order.issuer = &ca.issue(order);
    order.isCa = false;
    order.key = "RSA";
    order.subject = "/CN=Signer";
    // The address contains the serial number of the issuer, so it can be put together only after
    // that has been issued.
    order.extensions = "authorityInfoAccess = OCSP;URI:" + ca.url("/delegated-ocsp/" + order.issuer->serial);
    const TestCert& signer = ca.issue(order);
    const string options = R"({"ltvOcsp":true,"timestampToken":{"enabled":true,"tsaUrl":")" + ca.url("/tsa") + "\"}}";

    Pdf pdf;
    pdf.signWith(pemOf(signer));
    string file = document();
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(pdf.load(file));
        // Dropping the opening brace joins the options to the additional member as one JSON
        // object. Only the third signature is of the CAdES kind.
        file = pdf.sign(i < 2 ? options : R"({"subFilter":"ETSI.CAdES.detached",)" + options.substr(1));
        ASSERT_NE(file, "") << pdf.log();
    }
    expectSound(file, 3);
    ASSERT_TRUE(pdf.load(file));
    ASSERT_TRUE(pdf.VerifySignature(0, pdf.findings));
    EXPECT_TRUE(has(pdf.findings.text(), R"("timestampSignatureVerified":true)"));
    EXPECT_FALSE(has(pdf.findings.text(), "\"/M\"")) << "the time stamp has the time";
    EXPECT_TRUE(pdf.VerifySignature(2, pdf.findings)) << "as PAdES wants it";
    EXPECT_TRUE(has(pdf.findings.text(), "\"/M\"")) << "as PAdES wants it";
    ASSERT_TRUE(pdf.VerifySignature(0, pdf.findings));
    // Dumping writes each signature to a file of its own, and sig0 is the first. The revocation
    // data must be inside the signature itself and not just in the document's store.
    const string archive =
        run("pdfsig -nocert -dump in.pdf >/dev/null && openssl asn1parse -inform der -in in.pdf.sig0", file);
    for (const char* part : {"1.2.840.113583.1.1.8", "Basic OCSP Response", "CRL Number"})
        EXPECT_TRUE(has(archive, part)) << part;

    // The chain, the authority's certificate and the responder's, and a reply for the two that name one: each once.
    Json store;
    ASSERT_TRUE(pdf.GetDss(store));
    EXPECT_EQ(store.SizeOfArray(XString("/Certs")), 5);
    EXPECT_EQ(store.SizeOfArray(XString("/OCSPs")), 2);
    EXPECT_EQ(store.at("/OCSPs[0].response.cert[0].status"), "0");

    // Comes after the good signatures, as from now on the responder reports the signer as revoked.
    // Asking for revocation data then makes signing fail, while the same signer can still sign
    // without asking.
    ca.revoke(signer);
    const Ref<ClsHttp> http(ClsHttp::createNewCls());
    pdf.SetHttpObj(*http);
    EXPECT_EQ(pdf.sign(R"({"ltvOcsp":true})"), "");
    EXPECT_TRUE(has(pdf.log(), "status is Revoked")) << pdf.log();
    EXPECT_NE(pdf.sign(), "");
}

}  // namespace
