/*
 * Tests how documents are signed and how signatures are verified. The first part makes signatures
 * by hand: a blank file keeps room for the ranges and the digits, and signedByHand() fills both in
 * without moving a byte. Such a signature fits the bytes it names, so a refusal must come from the
 * ranges or the file around them. The rest signs with Pdf::sign(), loads the returned bytes into a
 * new Pdf and looks at verdicts, fields and objects. Many tests chain these steps, since a later
 * signature must leave the earlier ones valid.
 */
#include <functional>
#include <sstream>

#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/hash/_zvHash.h"
#include "PdfTest.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/CertificateHolder.h"
#include "publickey/rsa/Rsa2.h"
#include "support/Hex.h"

using namespace std::string_literals;

namespace {

// ---- Signatures made by hand, right for whatever ranges they name ----

constexpr size_t kDigits = 4000;
// Makes object 5 the form's one field, which the files below rely on.
const string kField = "/AcroForm<</Fields[5 0 R]>>";

// With `detached` the result has just a digest of the data; otherwise it encloses the data
// themselves.
string cmsOf(const string& data, bool detached) {
    LogNull quiet;
    const Ref<Certificate> cert = parseCert(fixture("signer.pem"));
    ExtPtrArray signers;
    // The array then deletes the certificate holder that is appended next.
    signers.m_ownsObjects = true;
    CertificateHolder::appendNewCertHolder(cert.get(), signers, quiet);
    _zvMemoryDataSource source;
    source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
    _clsCades options;
    SystemCertsHolder holder;
    DataBuffer cms;
    Pkcs7::createPkcs7Signature(source, DataBuffer(), {_zvHash::idSha256, detached}, options, signers,
                                *holder.getSystemCertsPtr(), cms, quiet);
    return stringOf(cms);
}

// signedByHand() takes a plain function with one parameter, which cmsOf() isn't.
string detachedCmsOf(const string& data) { return cmsOf(data, true); }

string bareSignatureOf(const string& data) {
    LogNull quiet;
    _zvPublicKey key;
    parseCert(fixture("signer.pem"))->getPrivateKey(key);
    DataBuffer digest, signature;
    _zvHash::doHash(data.data(), static_cast<unsigned int>(data.size()), _zvHash::idSha1, digest);
    Rsa2::padAndSignHash(digest.getData2(), 20, Rsa2::kPkcs15, _zvHash::idSha1, -1, *key.getRsaKey_careful(), 1,
                         signature, quiet);
    return tlv(4, stringOf(signature));
}

// The spaces and zeros are replaced by as many characters later. The file must not change its
// size, or the offsets in its table and the ranges would be wrong.
string signatureDictionary(const string& more = "") {
    return "<</ByteRange[" + string(60, ' ') + "]/Contents<" + string(kDigits, '0') + ">/Reason(good)" + more + ">>";
}

// Nothing refers to object 7. It is there for a forgery that signs this text and nothing else.
string unsignedFile(const string& more = "") {
    return document({{5, "<</FT/Sig/T(s)/V 6 0 R>>"}, {6, signatureDictionary(more)}, {7, "(Pay the bearer)"}}, kField);
}

// From where the string begins and ends, and the file's size.
using Ranges = std::function<std::vector<int64_t>(int64_t, int64_t, int64_t)>;
// The usual choice, the file without the string. With the string from 500 to 4502 in a file of
// 5000 bytes this is 0 500 4502 498.
const Ranges kWhole = [](int64_t a, int64_t b, int64_t n) { return std::vector<int64_t>{0, a, b, n - b}; };

string signedByHand(string file, const Ranges& choose = kWhole, string (*sign)(const string&) = detachedCmsOf) {
    // The position of the "<". The page's "/Contents 4 0 R" doesn't match, as the bracket is part
    // of what is searched for.
    const size_t start = file.find("/Contents<") + 9;
    const auto ranges = choose(start, start + kDigits + 2, file.size());
    string text, data;
    for (const int64_t number : ranges) text += to_string(number) + ' ';
    // The ranges must be in place before the data are gathered, because they are signed
    // themselves.
    file.replace(file.find("/ByteRange[") + 11, text.size(), text);
    // Pairs of an offset and a length. A negative offset signs the bytes at its absolute value,
    // and substr() cuts a length that goes past the end, so these odd ranges still get a signature
    // over real bytes.
    for (size_t i = 0; i + 1 < ranges.size(); i += 2) data += file.substr(std::abs(ranges[i]), ranges[i + 1]);
    // The signature must fit into kDigits. If it is shorter, the zeros behind it stay.
    const string digits = toHex(sign(data));
    return file.replace(start + 1, digits.size(), digits);
}

TEST(PdfVerifying, Forgeries) {
    using V = std::vector<int64_t>;
    // Both kinds go through the same cases, because the rules for ranges must not depend on how
    // the signature is encoded.
    for (const bool isBare : {false, true}) {
        const string more = isBare ? "/SubFilter/adbe.x509.rsa_sha1/Cert[<" +
                                         toHex(derOf(parseCert(fixture("signer.pem")).get())) + ">]"
                                   : "";
        const string blank = unsignedFile(more);
        auto with = [&](const Ranges& ranges) {
            return signedByHand(blank, ranges, isBare ? bareSignatureOf : detachedCmsOf);
        };
        // `nothing` names no ranges and signs no data. Its /ByteRange can therefore be renamed or
        // set to null without breaking the digest, so that just the range itself is left to object
        // to.
        const string good = with(kWhole), nothing = with([](auto...) { return V{}; });
        // Found in the blank file, but right for the signed ones too, as filling them in moves
        // nothing.
        const int64_t mail = blank.find("Pay the bearer");
        const size_t dictionaryAt = good.find("<</ByteRange");
        // The signed dictionary's text without its "endobj", for a later section that defines the
        // object again.
        const string dictionary = good.substr(dictionaryAt, good.find("\nendobj", dictionaryAt) - dictionaryAt);
        // Most ranges here are signed correctly and still must not count. "third range" even
        // covers the whole file, but in three parts. "wide gap" leaves out 13 more bytes, which
        // are "/Reason(good)". "hidden mail" covers the 7+7 letters of object 7. The length
        // "beyond 32 bits" would look right if it were cut to 32 bits. "text in the string"
        // changes a part that no range covers, and "redefined" keeps the signed bytes but puts
        // another object in force.
        const std::pair<const char*, string> forgeries[] = {
            {"changed page", replaced(good, "100 300", "100 400")},
            {"no contents", replaced(good, "/Contents<", "/Contentz<")},
            {"null contents", withSection(good, {{6, "<</ByteRange[0 1 2 3]/Contents null>>"}})},
            {"empty contents", signedByHand(blank, kWhole, [](const string&) { return ""s; })},
            {"no range", replaced(nothing, "/ByteRange", "/ByteRangs")},
            {"null range", replaced(nothing, "[" + string(60, ' ') + "]", " null" + string(57, ' '))},
            {"empty range", nothing},
            {"negative", with([](auto a, auto b, auto n) {
                 return V{0, a, -b, n - b};
             })},
            {"overlapping", with([](auto a, auto, auto) {
                 return V{0, a, a - 10, 10};
             })},
            {"third range", with([](auto a, auto b, auto n) { return V{0, a, b, 20, b + 20, n - b - 20}; })},
            {"late start", with([](auto a, auto b, auto n) {
                 return V{1, a - 1, b, n - b};
             })},
            {"beyond the end", with([](auto a, auto b, auto n) {
                 return V{0, a, b, n - b + 1};
             })},
            {"beyond 32 bits", with([](auto a, auto b, auto n) {
                 return V{0, a, b, n - b + (1LL << 32)};
             })},
            {"hidden mail", with([&](auto...) {
                 return V{mail, 7, mail + 7, 7};
             })},
            {"wide gap", with([](auto a, auto b, auto n) {
                 return V{0, a, b + 13, n - b - 13};
             })},
            {"ends in the dictionary", with([](auto a, auto b, auto) {
                 return V{0, a, b, 2};
             })},
            {"text in the string", replaced(good, "0000>", "(x)0>")},
            {"encloses what is signed",
             signedByHand(blank, kWhole, [](const string&) { return cmsOf("a mail", false); })},
            {"redefined", withSection(good, {{6, replaced(dictionary, "(good)", "(evil)")}})},
        };
        Pdf pdf;
        for (const auto& [name, file] : forgeries) {
            // The files must load: it is the verification that refuses them, not the reader.
            ASSERT_TRUE(pdf.load(file)) << name;
            EXPECT_EQ(pdf.verdicts(), "0") << name;
            // A signature that doesn't count must name no signer either.
            EXPECT_EQ(pdf.signer(0) + pdf.findings.at("validated"), "nonefalse") << name;
            // Nor is another signature put on top of one that fails.
            EXPECT_EQ(pdf.sign(), "") << name;
        }
        // The page is emptied after the signing. What was signed is unchanged, so the signature
        // counts, but the log must tell of the addition.
        const string updated = withSection(good, {{4, stream("", "")}});
        // Also accepted: ranges that take in the two brackets and leave out the digits alone.
        for (const string& file : {good, with([](auto a, auto b, auto n) {
                                       return V{0, a + 1, b - 1, n - b + 1};
                                   }),
                                   updated}) {
            ASSERT_TRUE(pdf.load(file));
            EXPECT_EQ(pdf.verdicts(), "1") << pdf.log();
            EXPECT_EQ(has(pdf.log(), "warning: The PDF has been added to"), file == updated);
            EXPECT_EQ(pdf.signer(0) + pdf.findings.at("signatureDictionary./Reason"), "Ann (Signer)good");
        }
    }
}

TEST(PdfSigning, KeepsSignaturesWhereverTheyAre) {
    // The first file has its signature in a child that inherits /FT, in a tree that refers back to
    // itself and under a list that starts with null. The second has the dictionary within the
    // field. In the third it hangs on /Perms without a field, so verdicts() counts the new
    // signature alone.
    const std::pair<string, const char*> cases[] = {
        {document({{5, "<</FT/Sig/T(a)/Kids[7 0 R 5 0 R]>>"},
                   {6, signatureDictionary()},
                   {7, "<</T(b)/V 6 0 R/Kids[8 0 R]>>"},
                   {8, "<</P 3 0 R>>"}},
                  "/AcroForm<</Fields[null 5 0 R]>>"),
         "11"},
        {document({{5, "<</FT/Sig/T(a)/P 3 0 R/V" + signatureDictionary() + ">>"}}, kField), "11"},
        {document({{6, signatureDictionary()}}, "/Perms<</UR3 6 0 R>>"), "1"},
    };
    for (const auto& [blank, verdicts] : cases) {
        const string before = signedByHand(blank), after = Pdf(before).sign();
        // A signed file may only be appended to, so the old bytes must be its beginning.
        EXPECT_EQ(after.substr(0, before.size()), before);
        Pdf pdf(after);
        EXPECT_EQ(pdf.verdicts(), verdicts);
        EXPECT_TRUE(pdf.GetUnsignedSigFields(pdf.findings));
        // An empty report: the signed field isn't offered as free, and neither is its widget.
        EXPECT_EQ(pdf.findings.text(), "{}");
    }
}

TEST(PdfSigning, WhatCannotBeReadIsNotLost) {
    // The page's stream has a /Length that doesn't fit, so it can't be read. The file is then kept
    // as it is and the signature appended.
    const string damaged = document({{4, "<</Length 3>>stream\n100 300 200 50 re f\nendstream"}});
    const string after = Pdf(damaged).sign();
    EXPECT_EQ(after.substr(0, damaged.size()), damaged);
    EXPECT_EQ(Pdf(after).verdicts(), "1");
    // A form that can't be read is a reason to refuse, since the fields in it would be lost.
    EXPECT_EQ(Pdf(document({{5, "<</Fields[]"}}, "/AcroForm 5 0 R")).sign(), "");

    // Data that look like objects must not be taken for some when the file is written.
    const string attached = "1 0 obj 2 endobj ";
    EXPECT_EQ(Pdf(Pdf(document({{5, stream("", attached)}})).sign()).data(5), attached);
}

TEST(PdfSigning, AnOlderRevisionIsNotSignedInPlaceOfACutOffOne) {
    const string first = Pdf(document()).sign(), second = Pdf(first).sign();
    // Cut in the middle of the second update, and right behind its last "startxref". Both leave
    // the first revision complete.
    for (const size_t size : {(first.size() + second.size()) / 2, second.rfind("startxref") + 9}) {
        Pdf pdf(second.substr(0, size));
        EXPECT_TRUE(has(pdf.log(), "warning: The file's last update is cut off"));
        // The verdict of the first signature, followed by the empty text of a refused signing.
        EXPECT_EQ(pdf.verdicts() + pdf.sign(), "1");
    }
    // Text behind a complete file is no update that was cut off, so there is no warning and
    // signing goes on.
    Pdf pdf(first + "<!-- sent by x -->");
    EXPECT_FALSE(has(pdf.log(), "warning"));
    EXPECT_NE(pdf.sign(), "");
}

// Calls SignPdf() itself, because the output goes to the path the document was loaded from, which
// Pdf::sign() doesn't do.
TEST(PdfSigning, AFailureLeavesFileAndDocumentAsTheyWere) {
    const TempDir folder;
    const string original = Pdf(document()).sign();
    const XString path(folder.write("a.pdf", original).c_str());
    Pdf pdf;
    ASSERT_TRUE(pdf.LoadFile(path));
    // `late` asks for the second page of a document that has one.
    Json plain, late(R"({"page":2})"), stamped(R"({"timestampToken":{"enabled":true,"tsaUrl":""}})");
    // No certificate is set yet, so this fails for that reason. The next two fail with one.
    EXPECT_FALSE(pdf.SignPdf(plain, path, nullptr));
    pdf.signWith(fixture("signer.pem"));
    EXPECT_FALSE(pdf.SignPdf(late, path, nullptr));
    EXPECT_FALSE(pdf.SignPdf(stamped, path, nullptr));
    EXPECT_EQ(TempDir::read(path.getUtf8()), original);
    // Both rounds give two signatures, not three: the document in memory stays as it was loaded,
    // although the file on disk has been replaced.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(pdf.SignPdf(plain, path, nullptr)) << pdf.log();
        EXPECT_EQ(Pdf(TempDir::read(path.getUtf8())).verdicts(), "11");
    }
    // The caller's options must not be written to.
    EXPECT_EQ(plain.text(), "{}");
}

// Brackets, slashes and spaces in the options must end up inside the strings and names they were
// meant for. An /X of its own would show that a text had ended early.
TEST(PdfSigning, TextsCannotAddEntries) {
    const string file =
        Pdf(document({{5, "<</Title(a)/Title(b)>>"}}, "/Version/2.0", "/Root 1 0 R/Info 5 0 R"))
            .sign(
                R"j({"reason":"Prüfung)/X(","sigTextLabel":"a)/X(b","subFilter":" a/X b ","lockSigAfterSigning":true,"annotReadOnly":true,
            "docMDP":{"add":true},"legalAttestation":"é)","info":{"Title":"new","A B":"c","CreationDate":"x","N":1}})j");
    Pdf pdf(file);
    EXPECT_EQ(pdf.verdicts(), "1");
    // In a name, "/" is written as #2F and a space as #20, after the outer spaces are dropped. 196
    // is 4+64+128: printed, read-only and locked. Without a given permission the certification
    // gets 2.
    const char* const expected[][2] = {{"/V./Reason", "Prüfung)/X("},
                                       {"/V./Name", "Ann (Signer)"},
                                       {"/V./SubFilter", "/a#2FX#20b"},
                                       {"/T", "a)/X(b"},
                                       {"/V./Reference[1]", "none"},
                                       {"/F", "196"},
                                       {"/X", "none"},
                                       {"/V./Reference[0]./TransformParams./P", "2"}};
    for (const auto& [path, value] : expected) EXPECT_EQ(pdf.field(0, path), value);
    Json catalog(pdf.json(1)), info(pdf.json(5));
    EXPECT_EQ(catalog.at("/Version") + catalog.at("/Legal./Attestation"), "/2.0é)");
    // The catalog keeps the version it had. The date is checked by its first four characters, as
    // the rest depends on the day.
    EXPECT_EQ(info.at("/Title") + info.at("/A#20B") + info.at("/ModDate").substr(0, 4), "newcD:20");
    // /Title, /A#20B and /ModDate. The doubled title has become one, and the unusable
    // "CreationDate" and the number are left out.
    EXPECT_EQ(info.get_Size(), 3);
}

TEST(PdfSigning, ACadesSignatureNamesItsSignersCertificate) {
    // The name may come with its slash or without.
    for (const char* name : {"ETSI.CAdES.detached", "/ETSI.CAdES.detached", "/adbe.pkcs7.detached"}) {
        Pdf pdf(Pdf(document()).sign("{\"subFilter\":\"" + string(name) + "\"}"));
        EXPECT_EQ(pdf.verdicts(), "1");
        // A CAdES signature has the attribute that ties it to its certificate, and the other kind
        // must not have it.
        EXPECT_EQ(has(pdf.findings.text(), "signingCertificateV2"), has(name, "CAdES")) << pdf.findings.text();
    }
}

TEST(PdfSigning, Places) {
    // The boxes don't begin at 0 0, the page is turned, or its crop box reaches beyond the media
    // box, so a place has to be worked out from what is really shown. -270 degrees is the same as
    // 90.
    const string onLandscape = document({{2, "<</Type/Pages/Kids[3 0 R]/MediaBox 5 0 R>>"}, {5, "[100 50 942 645]"}}),
                 onTurned = document({{2, "<</Type/Pages/Kids[3 0 R]/MediaBox[0 0 612 792]/Rotate -270>>"}}),
                 onCropped =
                     document({{2, "<</Type/Pages/Kids[3 0 R]/MediaBox[100 50 942 645]/CropBox[0 0 500 300]>>"}});
    const string two = R"("text":["AAA","A"],"fontScale":12)",
                 once = Pdf(document()).sign("{\"appearance\":{" + two + "}}");
    // Has a visible signature and then one without a place, which "under" and "after" must pass
    // over.
    const string hidden = Pdf(once).sign(R"({"invisibleSignature":true})");
    // Left, top, right, bottom. By default a signature starts 10 from the left and 20 below the
    // top: 792-20 is 772, and 645-20 is 625 for the box that begins at 100 50. On the turned page
    // x runs along the page's own height, and y 100 becomes 612-100, which is 512. The crop and
    // media boxes share the area up to 500 300, hence 280. "under" starts at the older signature's
    // lower edge, 739.2, and "after" at its right edge, 36. With no older signature "under" is the
    // default place.
    const string cases[][3] = {
        {document(), "", "10.0 772.0 11.00 768.00"},
        {document(), two, "10.0 772.0 36.00 739.2"},
        {onLandscape, two, "110.0 625.0 136.00 592.2"},
        {onLandscape, two + R"(,"x":"Right","y":"bottom")", "907.0 101.8 933.00 69.0"},
        {onLandscape, two + R"(,"x":"middle","y":300)", "508.5 300.0 534.50 267.2"},
        {onTurned, two, "20.0 36.0 52.80 10.00"},
        {onTurned, two + R"(,"x":500,"y":100)", "512.0 526.0 544.80 500.0"},
        {onCropped, two, "110.0 280.0 136.00 247.2"},
        {document(), two + R"(,"y":"under","width":10,"height":5)", "10.0 772.0 22.00 757.00"},
        {document(), R"("text":["AAAAAAAAA"],"width":50)", "10.0 772.0 60.8 759.4"},
        {hidden, two + R"(,"y":"under")", "10.0 739.2 36.00 706.4"},
        {hidden, two + R"(,"x":"after")", "36.0 772.0 62.00 739.2"},
    };
    for (const auto& [file, appearance, rect] : cases) {
        Pdf pdf(Pdf(file).sign("{\"appearance\":{" + appearance + "}}"));
        // Reads the expected numbers one by one; the loop ends when the text does.
        std::istringstream numbers(rect);
        double expected;
        // The new signature is the last one in these files. The tolerance allows for rounding in
        // the written numbers.
        for (int i = 0; numbers >> expected; ++i)
            EXPECT_NEAR(std::stod(pdf.field(pdf.get_NumSignatures() - 1, "/Rect[" + to_string(i) + "]")), expected,
                        0.11)
                << appearance;
    }
}

// A setting that has no effect must be named in the log. In these cases the signing still goes on,
// except for a lock, a certification or a time stamp that can't be had as asked: there it is
// refused.
TEST(PdfSigning, WhatHasNoEffectIsToldOrRefused) {
    const string form = document({{5, "<</FT/Tx/T(Name)>>"}}, "/AcroForm<</Fields[5 0 R]>>");
    // The options, a part of what the log must say, and whether a signed file comes out.
    const struct {
        const char *options, *told;
        bool isSigned;
    } cases[] = {
        {R"({"appearance":{"text":"A","x":5000}})", "warning: The visible signature lies beyond the edge", true},
        {R"({"docMDP":{"accessPermissions":1}})", "warning: Without \"docMDP.add\"", true},
        {R"({"policyId":{"id":"1.2"}})", "warning: A policyId needs", true},
        {R"({"info":"A"})", "another kind: info", true},
        {R"({"legalAttestation":"A","stringCharset":"qqq"})", "\"qqq\" names no charset", true},
        {R"({"customerId":1})", "warning: This setting isn't known, or has a value of another kind: customerId", true},
        {R"({"docMDP":{"ad":true}})", "another kind: docMDP.ad", true},
        {R"({"page":"last"})", "another kind: page", true},
        {R"({"appearance":{"x":"center"}})", "another kind: appearance.x", true},
        {R"({"appearance":{"width":"50%"}})", "another kind: appearance.width", true},
        {R"({"embedCertChain":"yes"})", "another kind: embedCertChain", true},
        {R"({"appearance":{"image":"logo"}})", "warning: \"appearance.image\" names no", true},
        {R"({"ltvOcsp":true})", "warning: A signing certificate names no responder", true},
        {R"({"docMDP":true})", "\"docMDP\" is no object", false},
        {R"({"docMDP":{"accessPermissions":"x"}})", "\"docMDP.accessPermissions\" is no whole number", false},
        {R"({"lockAfterSigning":"yes"})", "\"lockAfterSigning\" is neither true nor false", false},
        {R"({"timestampToken":{"tsaUrl":"http://127.0.0.1:1/"}})", "warning: No time stamp is asked for", true},
        {R"({"timestampToken":{"enabled":true,"tsaUrl":"http://127.0.0.1:1/"}})", "No connection", false},
    };
    for (const auto& c : cases) {
        Pdf pdf(form);
        EXPECT_EQ(pdf.sign(c.options) != "", c.isSigned) << c.options;
        // The log is read from the same object after the signing, so it tells of this attempt, be
        // it a success or a failure.
        EXPECT_TRUE(has(pdf.log(), c.told)) << c.options << pdf.log();
    }
    // null counts as not given: there is no warning, and no /Reason is written. `done` is built
    // from what `pdf` signs, so the order of the two matters.
    Pdf pdf(document()), done(pdf.sign(R"({"reason":null,"info":null,"appearance":{"text":"A"}})"));
    EXPECT_FALSE(has(pdf.log(), "warning"));
    EXPECT_TRUE(has(done.field(0, "/Rect[2]"), "19.")) << "one line";
    EXPECT_EQ(done.field(0, "/V./Reason"), "none");
}

TEST(PdfSigning, NoLetterIsLeftOut) {
    Pdf pdf(document());
    EXPECT_NE(pdf.sign(R"({"appearance":{"text":["Ł文","😀"]}})"), "");
    // The log names the letters the font lacks with their code points. "Ł" isn't among them, so it
    // can be drawn.
    EXPECT_TRUE(has(pdf.log(), "characters of theirs: 文 (U+6587), 😀 (U+1F600)")) << pdf.log();

    // Helvetica has neither "ứ" nor its marks: it gets a "u", a horn and an accent.
    Pdf composed(pdf.sign(R"j({"appearance":{"text":["(Đức)"]}})j"));
    string streams;
    // The number of the appearance isn't known here, so a range of objects is searched. Those
    // without a stream add just "none", which matches nothing below.
    for (int objNum = 5; objNum < 30; ++objNum) streams += composed.data(objNum);
    // Letters beyond the basic ones get codes from 80 hex on. The marks are drawn by a Tj of their
    // own, and the brackets of the text are escaped.
    for (const char* part : {"(\\(\x80u) Tj", "(\x82) Tj", "(\x81) Tj", "(c\\)) Tj"})
        EXPECT_TRUE(has(streams, part)) << streams;

    // Gives the lines that draw text, in the order of their objects.
    const auto shown = [&pdf](const char* text) {
        Pdf signedPdf(pdf.sign("{\"appearance\":{\"text\":[\"" + string(text) + "\"]}}"));
        string all;
        for (int objNum = 5; objNum < 30; ++objNum) {
            std::istringstream lines(signedPdf.data(objNum));
            for (string line; std::getline(lines, line);)
                if (has(line, " Tj")) all += line;
        }
        return all;
    };
    // A tab becomes a space, both kinds of line break split the text, and the last one adds no
    // empty line.
    EXPECT_EQ(shown("Ann\\tLee\\r\\nParis\\n"), "(Ann Lee) Tj(Paris) Tj");
    // A letter with separate marks must come out like the composed one.
    EXPECT_EQ(shown("e\u0301 Z\u030C u\u031B\u0301"), shown("\u00E9 \u017D \u1EE9"));
    // A line with letters the font lacks has no Tj at all, not even for its "B". The line with a
    // control character adds none either.
    EXPECT_EQ(shown("A\\n山田 B\\n\\u0007\\nC"), "(A) Tj(C) Tj");
    EXPECT_EQ(shown("山田"), "");
}

TEST(PdfSigning, AdobesFourColoursAreInverted) {
    // Two tiny pictures of four colours, alike but for the Adobe marker.
    const string start = "\377\330", marker = "\377\356\0\16Adobe\0d\0\0\0\0\2"s,
                 picture = "\377\300\0\24\10\0\1\0\1\4"s + repeated("abc", 4) + "\377\332\0\2x\377\331"s;
    for (const string& jpeg : {start + picture, start + marker + picture}) {
        Pdf pdf(document());
        ClsBinData bytes;
        appendText(bytes.m_data, jpeg);
        pdf.SetSignatureJpeg(bytes);
        const string file = pdf.sign(R"({"appearance":{"image":"x"}})");
        EXPECT_TRUE(has(file, "/DeviceCMYK")) << pdf.log();
        // The size tells whether this is the picture with the marker, and just that one gets the
        // inverted /Decode.
        EXPECT_EQ(has(file, "/Decode[1 0 1 0 1 0 1 0]"), jpeg.size() > start.size() + picture.size());
    }
}

TEST(PdfSigning, FormsKeepWhatTheyHave) {
    // Two free fields, one with a UTF-16 name, in a list that is an object of its own and has a
    // comment before its end. Both fonts of the form are the same object.
    const string form = document({{5, "<</FT/Sig/T(Signature2)/P 3 0 R/Rect[50 100 250 300]>>"},
                                  {6, "<</FT/Sig/T<FEFF0416>/P 3 0 R/Rect[300 100 400 130]>>"},
                                  {7, "[5 0 R 6 0 R %\n]"},
                                  {8, "<</Type/Font>>"}},
                                 "/AcroForm<</Fields 7 0 R/DR<</Font<</Helv 8 0 R/F2 8 0 R>>>>>>");
    Pdf added(Pdf(form).sign(R"({"appearance":{"text":["Привет"]}})"));
    // One signature, since the free fields don't count, in a field whose name isn't taken.
    EXPECT_EQ(added.verdicts() + added.field(0, "/T"), "1Signature3");
    // stoi() takes the number from a reference such as "9 0 R". The new text needs letters the
    // form's fonts may lack, but the entries that were there must stay.
    EXPECT_TRUE(
        has(added.json(std::stoi(Json(added.json(1)).at("/AcroForm"))), R"("/Font":{"/Helv":"8 0 R","/F2":"8 0 R"})"));

    // /NeedAppearances is dropped from a form without fields. If there are other fields it stays,
    // and the log warns of it.
    for (const string fields : {"", "5 0 R"}) {
        Pdf pdf(document({{5, "<</FT/Tx/T(t)>>"}}, "/AcroForm<</Fields[" + fields + "]/NeedAppearances true>>"));
        Pdf shown(pdf.sign(R"({"appearance":{"text":["x"]}})"));
        const string signedForm = shown.json(std::stoi(Json(shown.json(1)).at("/AcroForm")));
        EXPECT_EQ(has(signedForm, "/NeedAppearances"), !fields.empty()) << signedForm;
        EXPECT_EQ(has(pdf.log(), "warning: The document's form has /NeedAppearances"), !fields.empty());
    }

    // Refused: a field name that differs in case, an unknown hash, a text that isn't JSON, and a
    // switch that is neither true nor false.
    for (const char* options : {R"({"unsignedSignatureField":"ж","appearance":{"fillUnsignedSignatureField":true}})",
                                R"({"hashAlgorithm":"sha265"})", R"({timestampToken:{enabled:true}})",
                                R"({"timestampToken":{"enabled":"on"}})"})
        EXPECT_EQ(added.sign(options), "") << options;
    // A name alone doesn't fill the field. The signature goes into a new one, and the log says so.
    EXPECT_NE(added.sign(R"({"unsignedSignatureField":"Ж","appearance":{"text":["x"]}})"), "");
    EXPECT_TRUE(has(added.log(), "warning: The signature has a new field")) << added.log();
    Pdf filled(
        added.sign(R"({"unsignedSignatureField":"Ж","appearance":{"fillUnsignedSignatureField":true,"text":[]}})"));
    // Two signatures now, and the filled field has kept its name and its place.
    EXPECT_EQ(filled.verdicts() + filled.field(0, "/T") + filled.field(0, "/Rect[0]"), "11Ж300");
    EXPECT_TRUE(has(filled.json(1), "/DSS"));
    EXPECT_TRUE(filled.GetUnsignedSigFields(filled.findings));
    // The field that was filled is gone from the list of free ones.
    EXPECT_EQ(filled.findings.text(), R"({"unsignedSigField":["Signature2"]})");
}

// Each file has a signed field with that lock, and two others in a parent.
TEST(PdfSigning, LockedFieldsAreRefusedByName) {
    // The letters are the fields that can still be signed. Names count in full: "b" doesn't mean
    // "form.b", and "form.bb" isn't below "form.b", but "form" covers both its children. Exclude
    // locks whatever it doesn't name, so naming "c" leaves room for a field that doesn't exist
    // yet. /P 1 forbids any further signature, whichever fields are named.
    const std::pair<const char*, const char*> cases[] = {
        {"/Action/Include/Fields[(form.b)]", "ac"},  {"/Action/Include/Fields[(b)(form.bb)]", "abc"},
        {"/Action/Include/Fields[(form)]", "c"},     {"/Action/Exclude/Fields[(form.a)(s)]", "a"},
        {"/Action/Exclude/Fields[<FEFF0063>]", "c"}, {"/Action/All", ""},
        {"/Action/Include/Fields[(x)]/P 1", ""},
    };
    for (const auto& [lock, allowed] : cases) {
        SCOPED_TRACE(lock);
        const string form = document({{5, "<</FT/Sig/T(s)/P 3 0 R/Rect[0 0 9 9]/Lock<<" + string(lock) + ">>>>"},
                                      {6, "<</T(form)/Kids[7 0 R 8 0 R]>>"},
                                      {7, "<</FT/Sig/T(a)/Parent 6 0 R/P 3 0 R/Rect[0 0 9 9]>>"},
                                      {8, "<</FT/Sig/T(b)/Parent 6 0 R/P 3 0 R/Rect[0 0 9 9]>>"}},
                                     "/AcroForm<</Fields[5 0 R 6 0 R]>>");
        const auto fills = [](const string& field) {
            return R"({"appearance":{"fillUnsignedSignatureField":true},"unsignedSignatureField":")" + field + "\"}";
        };
        // The lock takes effect once its own field, "s", is signed.
        Pdf locked(Pdf(form).sign(fills("s")));
        string signable;
        // Two existing fields to fill, and a new one by the name "c". Each attempt starts from the
        // same locked document.
        for (const auto& [field, options] :
             {std::pair("form.a"s, fills("a")), {"form.b", fills("b")}, {"c", R"({"sigTextLabel":"c"})"}}) {
            const string file = locked.sign(options);
            if (file.empty()) {
                // The log ends a line with the refused field's name. With /P 1 the reason isn't a
                // single field, so no name is asked for.
                EXPECT_TRUE(has(locked.log(), field + "\n") || has(lock, "/P 1")) << locked.log();
            } else {
                EXPECT_EQ(Pdf(file).verdicts(), "11");
                signable += field.back();
            }
        }
        EXPECT_EQ(signable, allowed);
    }
}

// What other signatures cover must not change, or they count as broken.
TEST(PdfSigning, SignedFormsGetNothingButTheSignature) {
    const string fill = R"("appearance":{"fillUnsignedSignatureField":true,"text":["ł"]})";
    // The first field has a tooltip, a border and a lock, which a careless rewrite of the field
    // would lose.
    const string form = document(
        {{5,
          "<</FT/Sig/T(a)/TU(tip)/P 3 0 R/F 4/Rect[50 100 250 300]/MK<</BC[1]>>/Lock<</Action/Include/Fields[(x)]>>>>"},
         {6, "<</FT/Sig/T(b)/P 3 0 R/F 4/Rect[300 100 400 130]>>"}},
        "/AcroForm<</Fields[5 0 R 6 0 R]>>");
    Pdf certified(Pdf(form).sign(R"({"docMDP":{"add":true}})"));
    EXPECT_TRUE(has(certified.json(1), "/Perms"));
    // A second certification isn't added. The signature is made nevertheless, and /Perms still
    // refers to the first one.
    Pdf again(certified.sign(R"({"docMDP":{"add":true}})"));
    for (const char* said :
         {"This PDF already has /Perms. Will not modify or add a DocMDP.", "warning: This PDF already has"})
        EXPECT_TRUE(has(certified.log(), said)) << certified.log();
    EXPECT_EQ(again.verdicts(), "11");
    EXPECT_EQ(Json(again.json(1)).at("/Perms./DocMDP"), Json(certified.json(1)).at("/Perms./DocMDP"));
    EXPECT_EQ(again.field(2, "/V./Reference"), "none");
    // A certification has to be the first signature, so it is refused here, and so is permission 4
    // in the next case.
    EXPECT_EQ(Pdf(Pdf(form).sign()).sign(R"({"docMDP":{"add":true}})"), "") << "signed, but not certified";
    EXPECT_EQ(Pdf(form).sign(R"({"docMDP":{"add":true,"accessPermissions":4}})"), "");
    // Permission 1 allows no change at all, so the signing after it must be refused.
    Pdf final(Pdf(form).sign(R"({"docMDP":{"add":true,"accessPermissions":1}})"));
    EXPECT_EQ(final.verdicts(), "1");
    EXPECT_EQ(final.sign("{" + fill + "}"), "") << "would break the certification";
    // No field is named, so the free ones are filled in turn: object 5, then object 6.
    Pdf first(certified.sign("{" + fill + "}")), second(first.sign("{\"lockAfterSigning\":true," + fill + "}"));
    EXPECT_EQ(second.verdicts(), "111") << second.log();
    // The index follows the form's fields, not the time of signing: field 5 comes first although
    // the certification is older. Its own lock is copied into the signature, while `second` gets
    // one for all fields.
    EXPECT_EQ(second.field(0, "/V./Reference[0]./TransformParams./Fields[0]"), "x");
    EXPECT_EQ(second.field(1, "/V./Reference[0]./TransformParams./Action"), "/All");
    // Apart from the value and the appearance, a filled field must be the same as before, entry
    // for entry.
    for (const int field : {5, 6}) {
        Json before(certified.json(field)), after(second.json(field));
        EXPECT_TRUE(after.Delete(XString("/V")));
        EXPECT_TRUE(after.Delete(XString("/AP")));
        EXPECT_EQ(after.text(), before.text());
    }
    // The fields were on the page already, so the page needs no change.
    EXPECT_EQ(second.json(3), certified.json(3));
    EXPECT_EQ(second.sign(), "") << "everything is locked";
    EXPECT_EQ(Pdf(Pdf(Pdf(document()).sign(R"({"lockAfterSigning":true})")).sign()).verdicts(), "11");
    // The form itself, too, gets only another field.
    Pdf added(certified.sign(R"({"appearance":{"text":["x"]}})"));
    // The form's entries without the list of fields, whose length is checked on the way.
    const auto formWithoutFields = [](Pdf& pdf, int numFields) {
        Json form(pdf.json(std::stoi(Json(pdf.json(1)).at("/AcroForm"))));
        EXPECT_EQ(form.SizeOfArray(XString("/Fields")), numFields);
        form.Delete(XString("/Fields"));
        return form.text();
    };
    EXPECT_EQ(formWithoutFields(added, 4), formWithoutFields(certified, 3));
}

TEST(PdfSigning, TheStoreGainsEachCertificateOnce) {
    // No store, one within the catalog, one in an object, and one whose list is an object of its
    // own.
    for (const char* store : {"", "/DSS<</Certs[]>>", "/DSS 5 0 R", "/DSS 6 0 R"}) {
        string file = document({{5, "<</Certs[]/VRI<<>>>>"}, {6, "<</Certs 7 0 R/VRI<<>>>>"}, {7, "[]"}}, store);
        // The same certificate signs three times, each time on top of the last result.
        for (int i = 0; i < 3; ++i) file = Pdf(file).sign(R"({"invisibleSignature":true})");
        Pdf pdf(file);
        Json dss;
        EXPECT_EQ(pdf.verdicts(), "111") << store;
        EXPECT_TRUE(pdf.GetDss(dss)) << store;
        // The signer's certificate comes first and nothing follows it.
        EXPECT_EQ(dss.at("/Certs[0].subject.CN") + dss.at("/Certs[1].serial"), "Ann (Signer)none") << store;
        EXPECT_TRUE(has(dss.text(), "/VRI"));
    }
}

TEST(PdfSigning, MetadataKeepTheirForm) {
    // The two dates differ in form, one with seconds and one with an offset, and must keep those
    // forms.
    const string dates =
        "<xmp:ModifyDate>1999-01-01T00:00:00Z</xmp:ModifyDate><xmp:MetadataDate>1999-01-01T00:00+01:00</"
        "xmp:MetadataDate>";
    // Signs a file whose metadata are object 5 and gives their text afterwards.
    auto refreshed = [](const string& packed, const string& parameters = "") {
        const string xmp = stream("/Filter/FlateDecode" + parameters, packed);
        return Pdf(Pdf(document({{5, xmp}}, "/Metadata 5 0 R")).sign()).data(5);
    };
    for (const string& id : {"uuid:" + string(32, '0'), "urn:uuid:" + string(36, '0'), "xmp.iid:0000000"s}) {
        // Equal size shows that the dates were replaced by others of the same form. The two kinds
        // of "uuid:" get a new value, while the identifier that begins with "x" stays.
        const string xmp = dates + "<xmpMM:InstanceID>" + id + "</xmpMM:InstanceID>", after = refreshed(deflated(xmp));
        EXPECT_EQ(after.size(), xmp.size());
        EXPECT_FALSE(has(after, "1999-"));
        EXPECT_EQ(has(after, id), id[0] == 'x');
    }
    // The block promises 255 bytes and there are fewer, so the metadata are left as they were.
    EXPECT_EQ(refreshed("xx\x01\xFF\0\0\xFF"s + dates), dates);  // cut off
    // Rows of 60 columns, of which the second is too short. Just the first can be read, and the
    // old dates in it stay.
    const string shortRow = deflated("\0"s + dates.substr(0, 60) + "\0"s + dates.substr(60));
    EXPECT_EQ(refreshed(shortRow, "/DecodeParms<</Predictor 15/Columns 60>>"), dates.substr(0, 60));
}

TEST(PdfSigning, WhatArchivesTakeTheyTakeSigned) {
    const string date = "'1999-01-01T00:00:00Z'";
    // The document's information and its metadata must not contradict each other. So /ModDate is
    // written if there are no metadata or if they have a date of change that can be renewed, under
    // either usual prefix. An unknown prefix or a date of creation alone doesn't count.
    const std::pair<string, bool> cases[] = {
        // the metadata, and whether they tell the last change
        {"", true},
        {"<x xmp:ModifyDate=" + date + "/>", true},
        {"<x xap:ModifyDate=" + date + "/>", true},
        {"<x my:ModifyDate=" + date + "/>", false},
        {"<x xmp:CreateDate=" + date + "/>", false},
    };
    for (const auto& [xmp, isDated] : cases) {
        SCOPED_TRACE(xmp);
        Pdf once(Pdf(document({{5, "<</Title(a)>>"}, {6, stream("/Type/Metadata", xmp)}},
                              xmp.empty() ? "" : "/Metadata 6 0 R", "/Root 1 0 R/Info 5 0 R"))
                     .sign());
        Pdf twice(once.sign());
        EXPECT_EQ(twice.verdicts(), "11");
        // Either both are renewed or neither is.
        EXPECT_EQ(has(twice.json(5), "ModDate"), isDated);
        EXPECT_EQ(has(twice.data(6), "1999"), !isDated);
        // A file with a table gets a table again, in both signings.
        EXPECT_EQ(once.info("CrossReferenceType") + twice.info("CrossReferenceType"), "standardstandard");
        // Even a signature without any visible text has an appearance.
        EXPECT_NE(twice.field(1, "/AP./N"), "none");
    }
}

}  // namespace
