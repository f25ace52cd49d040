/*
 * Checks that ClsEmail and ClsEmailBundle compose, load, change, answer, merge and save mail so
 * that another reader of the result sees what was meant. The builders at the top write messages in
 * a shorthand where a bar stands for a line end; mail() expands it and loads the result. The usual
 * path is to load or compose an email, change it by public calls, write it with mimeOf() and load
 * that text again, so that the expectation is about the written message. shapeOf() gives the tree
 * of parts as text such as mixed[plain,pdf], and got() gives a call's text, or "(false)" where the
 * call fails. The state that the tests share here is the constants and the boundary counter, so
 * their order does not matter.
 */
#include <algorithm>
#include <filesystem>
#include <functional>

#include "archive/zip/BasicZip.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "mail/email/object/ClsEmailBundle.h"
#include "mail/MailTest.h"
#include "objects/ClsStringArray.h"
#include "support/TempDir.h"

namespace {

using E = ClsEmail;

// The double bar is the end of the header, so further fields have to go in front of the result, as
// attached() puts them. The default body matters too: a later test knows the image by its first
// five characters, "some ".
std::string part(const std::string& type, const std::string& body = "some text") {
    return "Content-Type: " + type + "||" + body;
}

// Each call takes a new number for its boundary, because multiparts are nested and a repeated
// boundary would end the outer one too early. The "x" behind the number keeps one boundary from
// being the start of another: without it, "--b1" would also match the beginning of "--b10".
std::string multi(const std::string& subtype, std::initializer_list<std::string> parts) {
    static int count;
    const std::string boundary = "b" + std::to_string(++count) + "x";
    std::string text = "Content-Type: multipart/" + subtype + "; boundary=" + boundary + "||";
    // The bar after a part belongs to the delimiter that follows, not to the part. A part whose
    // own text shall end with a line end therefore needs a bar of its own.
    for (const std::string& one : parts) text += "--" + boundary + "|" + one + "|";
    return text + "--" + boundary + "--|";
}

// The type stays application/pdf whatever the name says, so such a part shows up as "pdf" in a
// shape even when it is called a.zip or a.txt.
std::string attached(const std::string& name, const std::string& body = "data") {
    return "Content-Disposition: attachment; filename=\"" + name + "\"|" + part("application/pdf", body);
}

// The bodies "plain" and "<b>html</b>" are compared word for word in many tests, so a change here
// changes expectations further down.
const std::string kPlain = part("text/plain", "plain"), kHtml = part("text/html", "<b>html</b>"),
                  kImage = part("image/gif");

Ref<E> mail(const std::string& text) { return loaded(lines(text)); }

// A space follows each name, the last one too. An email with one file a.pdf gives "a.pdf ", and
// one without files gives the empty string.
std::string attachmentNames(const Ref<E>& email) {
    std::string names;
    for (int i = 0; i < email->get_NumAttachments(); i++) names += got(email, &E::GetAttachmentFilename, i) + " ";
    return names;
}

// ---- Composing ----

TEST(Email, BodiesAndPartsFindTheirPlaceInAnyOrder) {
    // Each row has the calls, one letter per call as decoded in the loop below, and the shape that
    // must come out. "Pah" sets a plain body, attaches a PDF and adds an HTML alternative;
    // although the file came before the HTML, the two texts must end up together in front of it:
    // mixed[alternative[plain,html],pdf].
    const std::pair<const char*, const char*> cases[] = {
        {"H", "html"},
        {"ph", "alternative[plain,html]"},
        {"Hp", "alternative[plain,html]"},
        {"phh", "alternative[plain,html]"},
        {"Pa", "mixed[plain,pdf]"},
        {"aP", "mixed[plain,pdf]"},
        {"aH", "mixed[html,pdf]"},
        {"Pah", "mixed[alternative[plain,html],pdf]"},
        {"PaH", "mixed[alternative[plain,html],pdf]"},
        {"Hap", "mixed[alternative[plain,html],pdf]"},
        {"aHPHP", "mixed[alternative[plain,html],pdf]"},
        {"rPHP", "alternative[plain,related[html,gif]]"},
        {"rH", "related[html,gif]"},
        {"Hra", "mixed[related[html,gif],pdf]"},
        {"Har", "mixed[related[html,gif],pdf]"},
        {"Harp", "mixed[alternative[plain,related[html,gif]],pdf]"},
        {"phra", "mixed[alternative[plain,related[html,gif]],pdf]"},
        {"Prph", "alternative[plain,related[html,gif]]"},
        {"Pcc", "alternative[plain,calendar]"},
        // D and d drop the files of the letter before
        {"PaDH", "mixed[html]"},
        {"HaDaP", "mixed[plain,pdf]"},
        {"HradDaP", "mixed[plain,pdf]"},
        {"HrdP", "related[plain]"},
        {"paDrH", "mixed[related[html,gif]]"},
        {"PaDHaP", "mixed[alternative[plain,html],pdf]"},
        {"HDaP", "mixed[plain,pdf]"},
        {"PdaH", "mixed[html,pdf]"},
        {"HDaHP", "mixed[alternative[plain,html],pdf]"},
        {"HDap", "mixed[alternative[plain,html],pdf]"},
        {"hDrP", "related[plain,gif]"},
        {"pDPH", "alternative[plain,html]"},
        {"arPDH", "mixed[related[html,gif]]"},
        {"phrd", "alternative[plain,html]"},
        // X and Y remove the HTML and the plain text
        {"HrX", "related[html,gif]"},
        {"HrXP", "related[plain,gif]"},
        {"PaYH", "mixed[html,pdf]"},
        {"HaYP", "mixed[alternative[plain,html],pdf]"},
        {"HrDXpr", "related[plain,gif,gif]"},
        {"PaYh", "mixed[html,pdf]"},
        {"HXph", "alternative[plain,html]"},
        {"YhP", "alternative[plain,html]"},
        {"harDPh", "mixed[alternative[plain,related[html,gif]]]"},
        {"HXcp", "alternative[plain,calendar]"},
        {"cDrcH", "alternative[related[html,gif],calendar]"},
        {"HcDPc", "alternative[plain,calendar]"},
        {"PDrHDXrH", "related[html,gif]"},
        {"PrDHDXH", "related[html,gif]"},
        {"DrHDXH", "related[html,gif]"},
        {"PDrHDrXH", "related[html,gif]"},
        {"PsDXrHDXrH", "related[html,gif]"},
        // k goes on with a copy
        {"HrXkP", "related[plain,gif]"},
    };
    for (const auto& [steps, shape] : cases) {
        Ref<E> email = newEmail();
        // Takes the content ID that the calls for related items hand back. Nothing reads it here.
        XString id;
        // The letters run strictly from left to right, and a letter without a branch does nothing,
        // so a typing error in the table shows up only through a wrong shape.
        for (const char* step = steps; *step; step++) {
            if (*step == 'P') email->put_Body(Text("plain"));
            if (*step == 'p') email->AddPlainTextAlternativeBody(Text("plain"));
            if (*step == 'H') email->SetHtmlBody(Text("<b>html</b>"));
            if (*step == 'h') email->AddHtmlAlternativeBody(Text("<b>html</b>"));
            if (*step == 'c') email->AddiCalendarAlternativeBody(Text("BEGIN:VCALENDAR"), Text("REQUEST"));
            if (*step == 'a') email->AddDataAttachment(Text("a.pdf"), Bytes("%PDF"));
            if (*step == 'r') email->AddRelatedData(Text("i.gif"), Bytes("GIF"), id);
            if (*step == 's') email->AddRelatedString(Text("s.css"), Text("b {}"), Text("utf-8"), id);
            if (*step == 'D') email->DropAttachments();
            if (*step == 'd') email->DropRelatedItems();
            if (*step == 'X') email->RemoveHtmlAlternative();
            if (*step == 'Y') email->RemovePlainTextAlternative();
            // The clone takes the place of the email, so later letters act on the copy. "HrXkP"
            // thus shows that a picture left without its HTML survives cloning and still joins the
            // next text.
            if (*step == 'k') email.reset(email->Clone());
        }
        // The message is written and loaded again first, so the shape is that of the saved text
        // and not that of the object which was changed.
        const Ref<E> again = loaded(mimeOf(email));
        EXPECT_EQ(shapeOf(again), shape) << steps;
        // has() gives true or false, which compares as 1 or 0 with the count. That works as long
        // as no row ends with more than one PDF.
        EXPECT_EQ(again->get_NumAttachments(), has(shape, "pdf")) << steps;
        EXPECT_EQ(got(again, &E::GetHtmlBody), has(shape, "html") ? "<b>html</b>" : "(false)") << steps;
        EXPECT_EQ(got(again, &E::GetPlainTextBody), has(shape, "plain") ? "plain" : "(false)") << steps;
    }
}

// Replacing a text must hit the part that readers show, wherever it stands in the tree, and must
// not leave the old text next to the new one. The first lines also show that put_Body takes text
// that starts with a doctype for HTML, even behind an empty line.
TEST(Email, ANewTextIsTheOneThatReadersSee) {
    const Ref<E> page = newEmail();
    page->put_Body(Text("\n<!DOCTYPE html>\n<html lang=\"de\">x"));
    EXPECT_EQ(shapeOf(page), "html");
    page->AddiCalendarAlternativeBody(Text("a\nb"), Text("REQUEST"));
    // The bare line feed that went in has become a CRLF, as text parts in MIME require.
    EXPECT_EQ(got(page, &E::GetNthBinaryPartOfType, 0, Text("text/calendar"), false, false), "a\r\nb");
    // Each row has a message, its shape after put_Body, and its shape after adding alternatives
    // instead. In the first row the signature goes in both cases, since it no longer fits the new
    // text; the report in the second row keeps its delivery status.
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {multi("signed", {kPlain, part("application/pgp-signature")}), "plain", "alternative[plain]"},
        {multi("report", {kPlain, part("message/delivery-status")}), "report[plain,delivery-status]",
         "report[alternative[plain],delivery-status]"},
        {multi("alternative", {kPlain, multi("mixed", {kHtml, kImage, kHtml})}),
         "alternative[plain,mixed[html,gif,html]]", "alternative[plain,mixed[html,gif,html]]"},
        {multi("mixed", {kImage, kPlain}), "mixed[plain,gif]", "mixed[alternative[plain],gif]"},
        {multi("mixed", {kPlain, kImage, kPlain}), "mixed[plain,gif]", "mixed[alternative[plain],gif]"},
        {multi("mixed", {"|untyped", kImage}), "mixed[plain,gif]", "mixed[alternative[plain],gif]"},
        {multi("mixed", {"|untyped", kHtml}), "mixed[plain,html]", "mixed[alternative[plain,html]]"},
    };
    for (const auto& [text, set, added] : cases) {
        // The same text is loaded twice because both ways of setting a text change the email, and
        // each must start from the untouched message.
        const Ref<E> first = mail(text), second = mail(text);
        first->put_Body(Text("new"));
        EXPECT_EQ(shapeOf(first), set);
        second->AddPlainTextAlternativeBody(Text("new"));
        // HTML is renewed only where there was some. Without this condition the rows without HTML
        // would gain a part and their shapes would no longer tell whether adding plain text alone
        // works.
        if (second->HasHtmlBody()) second->AddHtmlAlternativeBody(Text("new"));
        EXPECT_EQ(shapeOf(second), added);
        // Joining both results checks the two emails at once. "newnew" can come out only if
        // neither kept a piece of its old text.
        EXPECT_EQ(got(first, &E::GetPlainTextBody) + got(second, &E::GetPlainTextBody), "newnew");
    }
    // A plain text that an image cuts in two is one body: the pieces are read joined by a line
    // end, and the new HTML becomes the alternative to both together, with the image moved behind
    // them.
    const Ref<E> plainInPieces = mail(multi("mixed", {kPlain, kImage, kPlain}));
    plainInPieces->AddHtmlAlternativeBody(Text("new"));
    EXPECT_EQ(shapeOf(plainInPieces), "mixed[alternative[plain,html],gif]");
    EXPECT_EQ(got(plainInPieces, &E::GetMbPlainTextBody, Text("utf-8")), "plain\r\nplain");
    // HTML in two pieces around a file is handled differently: reading gives the first piece and
    // logs a warning about the rest. Removing the HTML must still take both pieces and leave the
    // file.
    const Ref<E> inPieces = mail(multi("alternative", {kPlain, multi("mixed", {kHtml, attached("a"), kHtml})}));
    EXPECT_EQ(got(inPieces, &E::GetHtmlBody), "<b>html</b>");
    EXPECT_TRUE(has(lastErrorText(*inPieces), "warning: This is only the first"));
    inPieces->RemoveHtmlAlternative();
    EXPECT_EQ(shapeOf(inPieces), "mixed[alternative[plain],pdf]");
    const std::string isSigned = multi("signed", {part("text/plain", "letter"), part("application/pgp-signature")});
    // Without its file, the inner multipart has two HTML pieces and no plain text anywhere. The
    // new plain text must go in front of that multipart, as the simpler form comes first in an
    // alternative, and must not replace a piece.
    const Ref<E> onlyPieces = mail(multi("alternative", {multi("mixed", {kHtml, attached("a"), kHtml})}));
    onlyPieces->DropAttachments();
    onlyPieces->put_Body(Text("new"));
    EXPECT_EQ(shapeOf(onlyPieces), "alternative[plain,mixed[html,html]]");
    // Here the only text is gone before the file and the picture arrive, so the HTML added last
    // has no old text that marks its place. It must be found as the body all the same.
    const Ref<E> withNewForm = mail(isSigned);
    withNewForm->RemovePlainTextAlternative();
    withNewForm->AddDataAttachment(Text("a.pdf"), Bytes("%PDF"));
    XString id;
    withNewForm->AddRelatedData(Text("i.gif"), Bytes("GIF"), id);
    EXPECT_TRUE(withNewForm->AddHtmlAlternativeBody(Text("new")));
    EXPECT_EQ(got(withNewForm, &E::GetHtmlBody), "new");
    // The same with one of two forms left. After the removal, the calls add a file, a picture, a
    // plain text and HTML in turn, and the result must be as tidy as if the message had been
    // composed from nothing.
    const Ref<E> withOneForm =
        mail(multi("signed", {multi("alternative", {kPlain, kHtml}), part("application/pgp-signature")}));
    withOneForm->RemoveHtmlAlternative();
    withOneForm->AddDataAttachment(Text("a.pdf"), Bytes("%PDF"));
    withOneForm->AddRelatedData(Text("i.gif"), Bytes("GIF"), id);
    withOneForm->AddPlainTextAlternativeBody(Text("new"));
    withOneForm->SetHtmlBody(Text("new"));
    EXPECT_EQ(shapeOf(withOneForm), "mixed[alternative[plain,related[html,gif]],pdf]");
    // The appended words go to the first text, "letter", and not to the footer behind it. Reading
    // then joins both pieces, which gives "letter, new", a line end and "footer". The signature is
    // gone because the signed text has changed.
    const Ref<E> fromAList = mail(multi("mixed", {isSigned, part("text/plain", "footer")}));
    fromAList->AppendToBody(Text(", new"));
    EXPECT_EQ(shapeOf(fromAList), "mixed[plain,plain]");
    EXPECT_EQ(got(fromAList, &E::GetPlainTextBody), "letter, new\r\nfooter");
    // With its file dropped, the message is a multipart that holds nothing but HTML. A forward of
    // it must still take a plain text and set it beside the HTML instead of in its place.
    const Ref<E> withFile = mail(multi("mixed", {kHtml, attached("a")}));
    withFile->DropAttachments();
    const Ref<E> forwarded(withFile->CreateForward());
    forwarded->put_Body(Text("new"));
    EXPECT_EQ(shapeOf(forwarded), "mixed[alternative[plain,html]]");
}

// A text part with a file name is a file, whether the name is in the disposition or in the type,
// and a new body must not overwrite it. The exception at the end is a named part that is the first
// text of the message: that one is the letter.
TEST(Email, ANewTextLeavesFilesAlone) {
    // Ends with a bar, so that the fields made by part() can follow in the same header.
    const std::string inlineFile = "Content-Disposition: inline; filename=f|";
    // Each row pairs the first part with the file behind it. The files are of the type that the
    // letter lacks, or of the same type, so a search by type alone would find the wrong part in
    // some row.
    const std::pair<std::string, std::string> cases[] = {
        {kHtml, inlineFile + part("text/plain", "file")},         {kHtml, part("text/plain; name=f", "file")},
        {kPlain, inlineFile + part("text/html", "file")},         {kPlain, part("text/html; name=f", "file")},
        {attached("a"), inlineFile + part("text/plain", "file")}, {"|untyped", part("text/html; name=f", "file")},
    };
    const std::function<void(E&)> ways[] = {
        [](E& email) { email.put_Body(Text("new")); },
        [](E& email) { email.SetHtmlBody(Text("new")); },
        [](E& email) { email.AppendToBody(Text("new")); },
    };
    for (const auto& [letter, file] : cases) {
        for (const auto& change : ways) {
            const Ref<E> email = mail(multi("mixed", {letter, file}));
            change(*email);
            // Checks the file with the blank line that ends its header and the delimiter behind
            // it, so an addition to the file, a cut or another encoding would be noticed.
            EXPECT_TRUE(has(mimeOf(email), "\r\n\r\nfile\r\n--")) << mimeOf(email);
            // Depending on the row and the call, the new text is the HTML or the plain body.
            // Joining both getters avoids a separate expectation for each pair.
            EXPECT_TRUE(has(got(email, &E::get_Body) + got(email, &E::GetPlainTextBody), "new")) << mimeOf(email);
        }
    }
    // The old HTML and its pictures are removed before a new picture is added, so for a moment the
    // picture has no page. It must wait for the HTML set last and must not attach itself to the
    // HTML file, which is the only HTML left at that time.
    const std::pair<std::string, const char*> withPictures[] = {
        {multi("alternative", {kPlain, kHtml}), "mixed[alternative[plain,related[html,gif]],html]"},
        {multi("related", {kHtml, kImage}), "mixed[related[html,gif],html]"},
    };
    for (const auto& [letter, shape] : withPictures) {
        const Ref<E> email = mail(multi("mixed", {letter, part("text/html; name=f", "file")}));
        email->RemoveHtmlAlternative();
        email->DropRelatedItems();
        XString id;
        email->AddRelatedData(Text("i.gif"), Bytes("GIF"), id);
        email->SetHtmlBody(Text("new"));
        EXPECT_EQ(shapeOf(email), shape);
        EXPECT_TRUE(has(mimeOf(email), "\r\n\r\nfile\r\n--")) << mimeOf(email);
    }
    const Ref<E> letterWithName = mail(multi("mixed", {inlineFile + part("text/plain", "letter"), attached("a")}));
    letterWithName->put_Body(Text("new"));
    EXPECT_EQ(shapeOf(letterWithName), "mixed[plain,pdf]");
    // A plain text behind the HTML is still the plain body. It is replaced where it stands, so the
    // order of the parts does not change.
    const Ref<E> plainBehindHtml = mail(multi("mixed", {kHtml, kPlain}));
    plainBehindHtml->put_Body(Text("new"));
    EXPECT_EQ(shapeOf(plainBehindHtml), "mixed[html,plain]");
    EXPECT_EQ(got(plainBehindHtml, &E::GetPlainTextBody), "new");
}

// A text that does not fit the charset which was asked for must be written as utf-8 and not with
// lost letters. Where it fits, the charset is kept, and a message in pure ASCII is labelled
// us-ascii.
TEST(Email, TextIsNeverWrittenUnderALabelThatIsWrong) {
    // An empty charset means that none is set. The 999 letters in the second row make one line
    // that is longer than the 998 characters which mail allows, so plain ASCII has to be encoded
    // there to be broken into shorter lines.
    const struct {
        const char* charset;
        std::string body, label, encoding;
    } cases[] = {
        {"", "plain", "us-ascii", "7bit"},
        {"", std::string(999, 'x'), "us-ascii", "quoted-printable"},
        {"us-ascii", "é", "utf-8", "quoted-printable"},
        {"iso-8859-1", "é", "iso-8859-1", "quoted-printable"},
        {"iso-8859-1", "ж", "utf-8", "quoted-printable"},
        {"shift_jis", "日本", "shift_jis", "base64"},
        {"gbk", "5 €", "utf-8", "quoted-printable"},
    };
    for (const auto& c : cases) {
        const Ref<E> email = newEmail();
        email->put_Body(Text(c.body));
        if (*c.charset) email->put_Charset(Text(c.charset));
        const Ref<E> again = loaded(mimeOf(email));
        // Charset names do not depend on case, so only the letters of the label count.
        EXPECT_STRCASEEQ(got(again, &E::get_Charset).c_str(), c.label.c_str());
        EXPECT_EQ(got(again, &E::GetHeaderField, Text("Content-Transfer-Encoding")), c.encoding);
        EXPECT_EQ(got(again, &E::get_Body), c.body);
    }
    // This name hides the helper lines() for the rest of the test, which is why the next message
    // is written with real line ends. The expected "=E9" is a single byte for the letter, and the
    // line ends stay real ones instead of being encoded too.
    const Ref<E> lines = newEmail();
    lines->put_Body(Text("é\nè\n"));
    EXPECT_NE(mimeOf(lines).find("=E9\r\n=E8\r\n"), std::string::npos) << mimeOf(lines);
    // The boundary that the header announces does not occur in the body, so there are no parts to
    // be found. The content must not be lost then: it becomes the body, also after the message was
    // saved once.
    const Ref<E> withoutParts =
        loaded(mimeOf(loaded("Content-Type: multipart/mixed; boundary=nowhere\r\n\r\n\xE9\r\n")));
    EXPECT_EQ(got(withoutParts, &E::get_Body), "é\r\n");
}

// Sends four files through a clone, the XML form and a saved file, and expects the same bytes and
// labels from each way.
TEST(Email, AttachmentsKeepTheirBytesAndLabelsThroughEveryForm) {
    // The text mixes bare line feeds with a CRLF and has a line with a lone dot, a byte outside
    // ASCII and a space before a line end, which are what a careless encoder changes. The binary
    // data needs the string suffix, because a plain literal would end at its first zero byte and
    // be empty.
    const std::string text = "a\nb\r\n.\rc \xE9 \n", binary = "\0\xFF\r\n\0"s;
    const Ref<E> email = mail(multi("mixed", {kPlain, "Content-Disposition: inline; filename=i.txt|" +
                                                          part("text/plain; charset=koi8-r", "\xD6")}));
    email->AddDataAttachment(Text("t.txt"), Bytes(text));
    // Index 1 is t.txt, since the inline text file of the loaded message is already attachment 0.
    email->SetAttachmentCharset(1, Text("iso-8859-15"));
    // The folder is part of the given name only; the reader must see the name without it. The
    // quotation marks must be escaped in the header, or the name would end at the first of them.
    email->AddDataAttachment(Text("dir/ü \"x\".bin"), Bytes(binary));
    email->AddDataAttachment(Text("u.txt"), Bytes("ü"));
    const Ref<E> fromXml = newEmail(), fromFile = newEmail();
    ASSERT_TRUE(fromXml->LoadXmlString(Text(got(email, &E::GetXml))));
    const TempDir dir;
    ASSERT_TRUE(email->SaveEml(Text(dir.path("a.eml"))));
    ASSERT_TRUE(fromFile->LoadEml(Text(dir.path("a.eml"))));
    for (const std::string& mime : {mimeOf(Ref<E>(email->Clone())), mimeOf(fromXml), mimeOf(fromFile)}) {
        const Ref<E> again = loaded(mime);
        EXPECT_EQ(attachmentNames(again), "i.txt t.txt ü \"x\".bin u.txt ");
        EXPECT_EQ(got(again, &E::GetAttachmentData, 0), "\xD6");
        EXPECT_EQ(got(again, &E::GetAttachmentAttr, 0, Text("Content-Type"), Text("charset")), "koi8-r");
        EXPECT_EQ(got(again, &E::GetAttachmentData, 1), text);
        EXPECT_EQ(got(again, &E::GetAttachmentAttr, 1, Text("Content-Type"), Text("charset")), "iso-8859-15");
        // Nobody gave u.txt a charset. Its label is derived from its bytes, which are those of a
        // letter in utf-8.
        EXPECT_EQ(got(again, &E::GetAttachmentAttr, 3, Text("Content-Type"), Text("charset")), "utf-8");
        // This getter decodes the text and evens out its line ends: the bare line feeds become
        // CRLF, and the CRLF that was there is not doubled. GetAttachmentData above returns the
        // same file unchanged.
        EXPECT_EQ(got(again, &E::GetAttachmentStringCrLf, 1, Text("iso-8859-15")), "a\r\nb\r\n.\r\nc é \r\n");
        EXPECT_EQ(got(again, &E::GetAttachmentData, 2), binary);
    }
}

// Whatever charset a file claims, its bytes are passed on as they are. Only where the same part
// also serves as the body is the charset used for reading.
TEST(Email, WhatCountsAsAFileKeepsItsBytes) {
    const std::string bytes = "\xF2\xE5\xEA\xF1\xF2;1\n";  // in Windows-1251
    // One of these labels is missing, one is right and two do not fit the bytes. The three kinds
    // below mark the part as a file by a name in the type, by an inline disposition with a name,
    // or by an attachment disposition, which makes twelve messages.
    for (const std::string charset : {"", "; charset=us-ascii", "; charset=windows-1251", "; charset=utf-8"}) {
        const std::string type = "Content-Type: text/csv; name=a.csv" + charset + "|",
                          kinds[] = {type, type + "Content-Disposition: inline; filename=a.csv|",
                                     type + "Content-Disposition: attachment|"};
        for (const std::string& kind : kinds) {
            // The type line already ends with a bar, so the bar added here is the empty line that
            // ends the header.
            const Ref<E> email = mail(multi("mixed", {kPlain, kind + "|" + bytes}));
            EXPECT_EQ(got(email, &E::GetAttachmentData, 0), bytes) << kind;
            EXPECT_EQ(got(loaded(mimeOf(email)), &E::GetAttachmentData, 0), bytes) << kind;
        }
    }
    // It may be the letter as well.
    const std::string file = "Content-Disposition: inline; filename=a|";
    // In these messages the named part is the whole message and must be readable as its body. The
    // second row claims us-ascii but has bytes above it; they are read as Windows-1252, where 80
    // is the euro sign and FC is ü.
    const std::pair<std::string, const char*> letters[] = {
        {file + part("text/plain; charset=koi8-r", "\xD6"), "ж"},
        {file + part("text/plain; charset=us-ascii", "\x80\xFC"), "€ü"},
        {file + "Content-Transfer-Encoding: base64|" + part("text/plain", "//78AA=="), "ü"},  // UTF-16
        {part("text/plain; name=a", "\x80\xFC"), "€ü"},
    };
    for (const auto& [letter, text] : letters) EXPECT_EQ(got(mail(letter), &E::get_Body), text) << letter;
}

// A charset in the given type must not be joined by a second one. Where none was given, it is
// added only if the text needs it: a.css is pure ASCII and gets none, b.css has an ü and gets
// utf-8.
TEST(Email, ATypeNamesItsCharsetOnce) {
    const Ref<E> email = newEmail();
    email->SetHtmlBody(Text("<p>"));
    email->AddDataAttachment2(Text("a.csv"), Bytes("ü"), Text("text/csv; charset=utf-8"));
    email->AddRelatedData2(Bytes("p {}"), Text("a.css"));
    email->AddRelatedData2(Bytes("p { content: 'ü' }"), Text("b.css"));
    const std::string mime = mimeOf(email);
    EXPECT_TRUE(has(mime, "Content-Type: text/csv; charset=utf-8; name=\"a.csv\"\r\n")) << mime;
    EXPECT_TRUE(has(mime, "Content-Type: text/css; name=\"a.css\"\r\n")) << mime;
    EXPECT_TRUE(has(mime, "Content-Type: text/css; charset=utf-8; name=\"b.css\"\r\n")) << mime;
}

// The charset is the first parameter and the numbering starts at 2, so the number in a name is
// also its position. p1000 is the thousandth parameter and must be there; p1001 is one too many
// and must be left out.
TEST(Email, XmlHasTheFirstThousandParameters) {
    std::string type = "Content-Type: text/plain; charset=us-ascii";
    for (int i = 2; i <= 1001; i++) type += "; p" + std::to_string(i) + "=x";
    const std::string xml = got(loaded(type + "\r\n\r\n"), &E::GetXml);
    EXPECT_TRUE(has(xml, " p1000=\"x\"") && !has(xml, " p1001=")) << xml;
}

// A signature covers the exact bytes of the signed part, so that part must be written as it was
// read, not built again from its parsed fields.
TEST(Email, SignedPartsLeaveAsTheyCame) {
    // The odd spacing, the tab, the encoded spaces at line ends and the lines starting with two
    // dashes are deliberate. A writer that produced this part anew would change at least one of
    // them.
    const std::string text =
                          "Content-Type:  text/plain; charset=iso-8859-1|X: \t y|Content-Transfer-Encoding: "
                          "quoted-printable||Gr=FC=DFe =20|-- =20|",
                      forms = multi("alternative", {text, kHtml});
    // The boundary is fixed here, unlike in multi(), so that the expected text below can name the
    // delimiters around the signed part.
    const auto sign = [](const std::string& content) {
        return "Content-Type: multipart/signed; protocol=\"application/pgp-signature\"; boundary=s||--s|" + content +
               "|--s|Content-Type: application/pgp-signature||x|--s--|";
    };
    for (const std::string& content :
         {text, forms, multi("mixed", {text, attached("a")}), multi("related", {forms, kImage, kImage})}) {
        for (const std::string& mime : {sign(content), multi("mixed", {sign(content), part("text/plain", "footer")})}) {
            // The line end before the second delimiter belongs to that delimiter. Where the
            // content itself ends with a bar, there are therefore two line ends in a row, and both
            // must be kept.
            const std::string expected = "--s\r\n" + lines(content) + "\r\n--s\r\n";
            const Ref<E> email = mail("Subject: s|" + mime), outer = newEmail();
            // The email is attached before the changes below, so the outer message is expected to
            // carry the signed part as it was loaded.
            EXPECT_TRUE(outer->AttachEmail(*email));
            // These three changes touch the header, the charset and the parts around the signed
            // one. None of them asks for another signed text, so none may alter it.
            email->AddHeaderField(Text("X-New"), Text("1"));
            email->put_Charset(Text("utf-8"));
            email->AddDataAttachment(Text("a"), Bytes("a"));
            for (const std::string& form : {mimeOf(email), mimeOf(Ref<E>(email->Clone())), mimeOf(outer)})
                EXPECT_TRUE(has(form, expected)) << form;
        }
    }
    const Ref<E> changed = mail(sign(text));
    // A new body does ask for another text. The kept original must then give way, or the message
    // would be written with the old letter.
    changed->put_Body(Text("new"));
    EXPECT_TRUE(has(mimeOf(changed), "new")) << mimeOf(changed);
    EXPECT_FALSE(has(mimeOf(changed), "Gr=FC")) << mimeOf(changed);
}

// A value with a line end in it could start a header field of its own, and a comma in an address
// could make two recipients of one. Values such as subjects and names are cleaned of that, while
// an address that would turn into more than one is refused.
TEST(Email, NoValueAddsAFieldOrARecipient) {
    const Text evil("x\r\nBcc: eve@x.test\r\n\r\n");
    const Ref<E> email = newEmail();
    email->put_Subject(evil);
    email->put_FromAddress(Text("a@x.test\r\nBcc: eve@x.test"));
    email->put_FromName(evil);
    email->AddHeaderField(evil, evil);
    EXPECT_TRUE(email->AddTo(Text("eve@x.test, x\r\nBcc:"), Text("b@x.test")));
    // The last address is an encoded word. Decoded, it holds an at sign and a comma, so it must be
    // refused in its encoded form already.
    for (const char* address : {"c@x.test\r\nBcc: eve@x.test", "c@x.test, eve@x.test", "c@x.test>,<eve@x.test",
                                "c@x.test eve@x.test", "=?utf-8?Q?c=40x=2C_eve=40x?="})
        EXPECT_FALSE(email->AddCC(Text("Jo"), Text(address))) << address;
    email->AddDataAttachment2(evil, Bytes("d"), evil);
    email->SetAttachmentDisposition(0, evil);
    const std::string mime = mimeOf(email);
    // The word "Bcc" may stay inside a value. It does harm only at the start of a line, so the
    // search includes the line feed.
    EXPECT_FALSE(has(mime, "\nBcc")) << mime;
    const Ref<E> again = loaded(mime);
    // The sum over the three lists must be 1, since of all the calls above only AddTo was to add a
    // recipient.
    EXPECT_EQ(again->get_NumTo() + again->get_NumCC() + again->get_NumBcc(), 1);
    EXPECT_EQ(got(again, &E::GetToAddr, 0), "b@x.test");
}

// Header values are a single line. A line end, or several with the blanks around them, becomes one
// space so that words do not run together; at the end of the value it vanishes.
TEST(Email, ALineEndStillPartsWords) {
    const Ref<E> email = newEmail();
    const std::pair<const char*, const char*> cases[] = {
        {"a\nb", "a b"}, {"a\r\n\r\nb", "a b"}, {"a \r\nb", "a b"}, {"a\r\n b", "a b"}, {"a\n", "a"}};
    for (const auto& [given, line] : cases) {
        email->put_Subject(Text(given));
        email->AddHeaderField(Text("X-A"), Text(given));
        // The same email serves for each row. Without emptying the recipients here and the
        // attachments below, index 0 would still show the value of the first row.
        email->ClearTo();
        email->AddTo(Text(given), Text("b@x.test"));
        email->DropAttachments();
        email->AddDataAttachment(Text(given), Bytes("d"));
        const Ref<E> again = loaded(mimeOf(email));
        EXPECT_EQ(got(again, &E::get_Subject), line);
        EXPECT_EQ(got(again, &E::GetHeaderField, Text("X-A")), line);
        EXPECT_EQ(got(again, &E::GetToName, 0), line);
        EXPECT_EQ(got(again, &E::GetAttachmentFilename, 0), line);
    }
}

// A full address with a name is accepted where only an address is asked for. From keeps the
// address alone; AddTo uses the name inside if its own name argument is empty, so "Jo L" appears,
// while the given "Al" wins over "B, C". An address without a domain, like root, is allowed too.
TEST(Email, AnAddressMayComeWithItsName) {
    const Ref<E> email = newEmail();
    email->put_FromAddress(Text("Me <me@x.test>"));
    EXPECT_TRUE(email->AddTo(Text("Root"), Text("root")));
    EXPECT_TRUE(email->AddTo(Text(""), Text("Jo L <jo@x.test>")));
    EXPECT_TRUE(email->AddTo(Text("Al"), Text("\"B, C\" <al@x.test>")));
    const std::string mime = mimeOf(email);
    EXPECT_TRUE(has(mime, "From: me@x.test\r\n")) << mime;
    EXPECT_TRUE(has(mime, "To: Root <root>, \"Jo L\" <jo@x.test>, Al <al@x.test>\r\n")) << mime;
    EXPECT_EQ(got(email, &E::GetToAddr, 1), "jo@x.test");
}

// Domains outside ASCII are converted when the message is written, in lower case and label by
// label: Bücher.münchen.test has two such labels and gets two xn-- forms. The email itself keeps
// the spelling it was given.
TEST(Email, DomainsOfAddressesAreSentInAscii) {
    const Ref<E> email = newEmail();
    email->put_From(Text("Jörg <me@münchen.test>"));
    EXPECT_TRUE(email->AddTo(Text(""), Text("info@Bücher.münchen.test")));
    const std::string mime = mimeOf(email);
    EXPECT_TRUE(has(mime, " <me@xn--mnchen-3ya.test>\r\n")) << mime;
    EXPECT_TRUE(has(mime, "To: info@xn--bcher-kva.xn--mnchen-3ya.test\r\n")) << mime;
    // Asked after the message was written, so this also shows that writing does not change the
    // stored address.
    EXPECT_EQ(got(email, &E::GetToAddr, 0), "info@Bücher.münchen.test");
    email->put_ReplyTo(Text("info@Bücher.münchen.test"));
    EXPECT_EQ(got(email, &E::get_ReplyTo), "info@Bücher.münchen.test");
    EXPECT_TRUE(has(mimeOf(email), "Reply-To: info@xn--bcher-kva.xn--mnchen-3ya.test\r\n"));
}

// The source uses bare line feeds on purpose and so is not built with lines(). The attached
// message inside must be written with CRLF like the rest.
TEST(Email, AttachedEmailsHaveProperLineEnds) {
    const Ref<E> email = loaded(
        "Content-Type: multipart/mixed; boundary=B\n\n--B\n\nhi\n--B\nContent-Type: message/rfc822\n\nSubject: s\n\n"
        "text\n--B--\n");
    EXPECT_TRUE(has(mimeOf(email), "\r\nSubject: s\r\n\r\ntext\r\n")) << mimeOf(email);
}

// The Reply-To field here holds a word but no address, so the reply falls back to the sender
// instead of having no recipient.
TEST(Email, AReplyNeedsAnAddress) {
    const Ref<E> reply(mail("From: a@x.test|Reply-To: nobody||hi")->CreateReply());
    EXPECT_EQ(got(reply, &E::GetToAddr, 0), "a@x.test");
}

// The letter has no header at all and contains something that looks like a tag. It must still be
// treated as plain text, with the angle brackets kept, and the HTML behind the PDF must stay a
// separate part.
TEST(Email, ATextIsAppendedToTheLetterAndNotToWhatFollowsIt) {
    const Ref<E> email = mail(
        "Content-Type: multipart/mixed; boundary=B||--B||Hi <ann@x.test>|--B|Content-Type: application/pdf||x|--B|"
        "Content-Type: text/html||<p>Disclaimer</p>|--B--|");
    email->AppendToBody(Text("Bye"));
    EXPECT_TRUE(has(got(email, &E::get_Body), "Hi <ann@x.test>"));
    EXPECT_TRUE(has(mimeOf(email), "Hi <ann@x.test>"));
    EXPECT_TRUE(has(mimeOf(email), "<p>Disclaimer</p>"));
}

TEST(Email, RepliesMayGoToSeveral) {
    const Ref<E> email = newEmail();
    for (const auto& [text, kept] : std::initializer_list<std::pair<const char*, const char*>>{
             {"Jo <jo@x.test>, Büro <b@x.test>", "Jo <jo@x.test>, Büro <b@x.test>"},
             {"a@x.test; b@x.test", "a@x.test, b@x.test"},
             {"Doe, Jo <jo@x.test>", "\"Doe, Jo\" <jo@x.test>"},
             {"jo@work.test <jo@x.test>", "\"jo@work.test\" <jo@x.test>"},
             {"At @ Acme <s@x.test>", "\"At @ Acme\" <s@x.test>"},
             {"", ""}}) {
        // The email is used again for each row, so the last one also shows that an empty value
        // takes away the earlier addresses.
        email->put_ReplyTo(Text(text));
        EXPECT_EQ(got(email, &E::get_ReplyTo), kept);
        EXPECT_EQ(got(loaded(mimeOf(email)), &E::get_ReplyTo), kept);
    }
}

TEST(Email, NoMergedValueAddsARecipientOrAPart) {
    const Ref<E> pattern =
        mail("To: USER@x.test, b@x.test|Reply-To: NAME <r@x.test>|Content-Type: multipart/mixed; boundary=B||--B|" +
             part("text/plain", "TEXT") + "|--B--|");
    // The value contains the very boundary that the pattern uses, followed by what would be an
    // attachment. Writing the merged message must keep it inside the body, so the body is compared
    // with the whole value.
    const std::string text = lines("x|--B|" + attached("evil"));
    pattern->SetReplacePattern(Text("USER"), Text("eve@x.test, a"));
    pattern->SetReplacePattern(Text("NAME"), Text("eve@x.test, Jo"));
    pattern->SetReplacePattern(Text("TEXT"), Text(text));
    LogNull log;
    // The replacements are made on a copy of the inner email, which is then wrapped as a ClsEmail
    // so that it can be written like others.
    const Ref<E> merged = loaded(mimeOf(Ref<E>(E::createNewClsEm(pattern->cloneWithReplacements(true, log)))));
    EXPECT_EQ(got(merged, &E::GetHeaderField, Text("To")), "b@x.test");
    EXPECT_EQ(got(merged, &E::get_ReplyTo), "\"eve@x.test, Jo\" <r@x.test>");
    EXPECT_EQ(got(merged, &E::get_Body), text);
}

// Programs search the log for these sentences, so their wording is part of the interface and has
// to survive changes to the code that logs them.
TEST(Email, ProgramsFindAFailureByItsSentence) {
    const std::pair<const char*, std::function<void(const Ref<E>&)>> cases[] = {
        {"file does not exist", [](auto& email) { email->AddFileAttachment2(Text("none.txt"), Text("")); }},
        {"Failed to create attachment from file.", [](auto& email) { email->AddFileAttachment2(Text("/"), Text("")); }},
        {"File does not exist, or cannot open file.",
         [](auto& email) { email->AddRelatedFile2(Text("none.png"), Text("x.png")); }},
        {"No plain-text body found. (2)", [](auto& email) { got(email, &E::GetMbPlainTextBody, Text("utf-8")); }},
        {"Pattern not found", [](auto& email) { got(email, &E::GetReplaceString2, Text("XX")); }},
    };
    for (const auto& [sentence, fail] : cases) {
        // The message has HTML and no plain text, which is what makes the call for the plain body
        // fail. A new email per row keeps the sentences of earlier rows out of the log.
        const Ref<E> email = loaded(lines("Content-Type: text/html||<p>x</p>|"));
        fail(email);
        // The space before and the line end after make sure that the sentence stands at the end of
        // a log line, not as the start of a longer one.
        EXPECT_TRUE(has(lastErrorText(*email), " "s + sentence + "\n")) << lastErrorText(*email);
    }
}

// An extension that is not known gives no hint about the type. Neither binary data nor text may
// then be converted to the charset of the email, and two rounds of saving and loading show that no
// damage creeps in later.
TEST(Email, RelatedItemsOfUnknownTypesKeepTheirBytes) {
    for (const char* charset : {"us-ascii", "utf-8", "shift_jis"}) {
        for (const std::string& bytes : {"RIFF\xE9\0\0\0"s, "<svg>é"s}) {
            const Ref<E> email = newEmail();
            email->put_Charset(Text(charset));
            email->SetHtmlBody(Text("html"));
            got(email, &E::AddRelatedData, Text("i.unknown"), Bytes(bytes));
            EXPECT_EQ(got(loaded(mimeOf(loaded(mimeOf(email)))), &E::GetRelatedData, 0), bytes) << charset;
        }
    }
}

// The message has no text of its own, so an added HTML page has nothing to be related to. It
// becomes the body, which is why the number of related items stays 0.
TEST(Email, ARelatedPageMayBecomeTheBody) {
    const Ref<E> email =
        loaded(lines("Content-Type: multipart/mixed; boundary=b||--b|Content-Type: image/gif||x|--b--|"));
    email->AddRelatedString2(Text("a.html"), Text("page"), Text("utf-8"));
    EXPECT_EQ(email->get_NumRelatedItems(), 0);
    EXPECT_TRUE(has(mimeOf(email), "page"));
}

// The encoded word decodes to something in angle brackets. The address must be split off before
// the name is decoded; in the other order the decoded brackets would be taken for the sender.
TEST(Email, AnEncodedNameIsNotTakenForTheAddress) {
    const std::string forged = "=?utf-8?Q?=3Cceo@bank.example=3E?= <eve@x.test>";
    const Ref<E> received = mail("From: " + forged + "|Reply-To: " + forged + "||"), composed = newEmail();
    composed->put_From(Text(forged));
    EXPECT_EQ(got(received, &E::get_FromAddress), "eve@x.test");
    EXPECT_EQ(got(composed, &E::get_FromAddress), "eve@x.test");
    // The decoded name is given in quotation marks, so its brackets can not be mistaken for an
    // address when this text is parsed once more.
    EXPECT_EQ(got(received, &E::get_From), "\"<ceo@bank.example>\" <eve@x.test>");
    EXPECT_EQ(got(received, &E::get_ReplyTo), got(received, &E::get_From));
}

// Follows one email from its envelope to a merged copy: the values reach names, addresses, the
// body and file names, while the data of the attachment and the original email stay as they are.
TEST(Email, EnvelopeAndMailMerge) {
    const Ref<E> email = newEmail();
    email->put_From(Text("Doe, Jo <first@x.test>"));
    // The second sender does not change the reverse path, which is expected below to be the
    // address set first.
    email->put_From(Text("second@x.test"));
    email->AddTo(Text("Herr NAME Müller"), Text("USER@x.test"));
    email->AddMultipleCC(Text("Bo@x.test; c@x.test"));
    email->AddBcc(Text(""), Text("d@x.test"));
    email->put_Body(Text("Dear NAME"));
    email->AddDataAttachment(Text("for NAME.png"), Bytes("NAME"));
    // NAME is set twice. The later value wins and moves to the end of the list, behind USER, which
    // is why index 1 below gives "Jo, jr" and not "bo".
    for (const auto& [pattern, value] : {std::pair{"NAME", "old"}, {"USER", "bo"}, {"NAME", "Jo, jr"}})
        email->SetReplacePattern(Text(pattern), Text(value));
    EXPECT_EQ(got(email, &E::GetReplaceString, 1), "Jo, jr");

    LogNull log;
    StringBuffer path;
    email->getSmtpReversePath(path, log);
    EXPECT_STREQ(path.getString(), "first@x.test");
    ExtPtrArraySb addresses;
    addresses.m_ownsObjects = true;
    email->getAllRecipientAddressesA(addresses);
    XString list;
    addresses.toDelimitedString(" ", list);
    EXPECT_STREQ(list.getUtf8(), "bo@x.test c@x.test d@x.test");

    const Ref<E> merged = loaded(mimeOf(Ref<E>(E::createNewClsEm(email->cloneWithReplacements(true, log)))));
    EXPECT_EQ(got(merged, &E::GetToName, 0), "Herr Jo, jr Müller");
    EXPECT_EQ(got(merged, &E::get_Body), "Dear Jo, jr");
    EXPECT_EQ(got(merged, &E::GetAttachmentData, 0), "NAME");
    // The file name is written twice, in the type and in the disposition, and both must have the
    // replaced name, or readers would show different ones.
    for (const char* parameter : {"; name=", "; filename="})
        EXPECT_TRUE(has(mimeOf(merged), parameter + "\"for Jo, jr.png\""s)) << mimeOf(merged);
    // The blind recipient is in the envelope above but must not be in the written message, so
    // loading it finds none.
    EXPECT_EQ(merged->get_NumBcc(), 0);
    EXPECT_EQ(got(email, &E::get_Body), "Dear NAME");
}

// ---- Loading ----

TEST(Email, LoadingRepairsTheShape) {
    const std::string uu = "begin 644 a.bin|#86)C|`|end|";
    // Written by hand because multi() would never repeat a boundary. The message is used twice in
    // one multipart, so R and A both occur twice and the parser must match each end with the
    // nearest open start.
    const std::string sameBoundaries =
        "Content-Type: multipart/related; boundary=R||--R|"
        "Content-Type: multipart/alternative; boundary=A||--A|" +
        kPlain + "|--A|" + kHtml + "|--A--|--R--|";
    // Each row has a message, its shape after loading and the names of its files. Uuencoded data
    // becomes a file only when it stands in the plain text of the letter: the last two rows have
    // it in HTML and in an attachment, where it stays.
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {multi("mixed", {sameBoundaries, sameBoundaries}),
         "mixed[alternative[plain,related[html,alternative[plain,html]]]]", ""},
        {attached("a.pdf"), "mixed[plain,pdf]", "a.pdf "},
        {multi("mixed", {kPlain, kHtml}), "alternative[plain,html]", ""},
        {multi("mixed", {attached("a"), kPlain, kHtml}), "mixed[pdf,alternative[plain,html]]", "a "},
        {multi("mixed", {kPlain, attached("a"), kHtml}), "mixed[plain,pdf,html]", "a "},
        {multi("related", {multi("alternative", {kPlain, kHtml}), kImage}), "alternative[plain,related[html,gif]]", ""},
        {multi("related", {multi("mixed", {kHtml, attached("a")}), kImage}), "mixed[related[html,gif],pdf]", "a "},
        {multi("alternative", {multi("related", {kHtml}), multi("related", {kImage})}),
         "alternative[related[html,gif]]", ""},
        {multi("mixed", {multi("alternative", {kPlain, kHtml}), kPlain}), "mixed[alternative[plain,html],plain]",
         "attachedFile.txt "},
        {multi("mixed", {kPlain, multi("appledouble", {part("application/applefile"), part("image/gif; name=g")})}),
         "mixed[plain,gif]", "g "},
        {part("text/plain", "before|" + uu + "after"), "mixed[plain,octet-stream]", "a.bin "},
        {part("text/html", uu), "html", ""},
        {multi("mixed", {kPlain, "Content-Disposition: attachment; filename=t|" + part("text/plain", uu)}),
         "mixed[plain,plain]", "t "},
    };
    for (const auto& [mime, shape, names] : cases) {
        const Ref<E> email = mail("Subject: s|" + mime);
        EXPECT_EQ(shapeOf(email), shape);
        EXPECT_EQ(attachmentNames(email), names) << shape;
        // Saving and loading once more must give the same shape, so a repaired message is not
        // rearranged a second time.
        EXPECT_EQ(shapeOf(loaded(mimeOf(email))), shape);
    }
    const Ref<E> email = mail(part("text/plain", "before|" + uu + "after"));
    // The encoded block is cut out of the text with its begin and end lines, and the lines before
    // and after it close up.
    EXPECT_EQ(got(email, &E::get_Body), "before\r\nafter");
    EXPECT_EQ(got(email, &E::GetAttachmentData, 0), "abc");
}

// The body is the first text in reading order, however deep it is nested. Later texts are footers
// or files, and a text part that counts as a file without having a name gets one such as
// attachedFile.txt, made from its type.
TEST(Email, TheLetterIsTheFirstText) {
    // The plain form inside the alternative says "other form", so a getter that took it instead of
    // the HTML would be noticed.
    const std::string footer = part("text/plain", "footer"), htmlFooter = part("text/html", "footer"),
                      signature =
                          "Content-Disposition: attachment; filename=s.asc|" + part("application/pgp-signature"),
                      letter = part("text/plain", "letter"), htmlLetter = part("text/html", "letter"),
                      forms = multi("alternative", {part("text/plain", "other form"), htmlLetter});
    const std::tuple<std::string, const char*> cases[] = {
        {multi("mixed", {multi("signed", {multi("mixed", {letter, attached("a")}), signature}), footer}),
         "a s.asc attachedFile.txt "},
        {multi("mixed", {multi("signed", {forms, signature}), htmlFooter}), "s.asc attachedFile.html "},
        {multi("mixed", {htmlLetter, footer}), ""},
        {multi("mixed", {letter, attached("a"), htmlFooter}), "a "},
        {multi("mixed", {letter, part("text/csv; name=t.csv"), part("image/gif")}), "t.csv attachedFile.gif "},
        {multi("mixed", {letter, forms}), ""},
        {multi("x-unknown", {attached("a"), forms}), "a "},
        {"Content-Type: text||letter", ""},
    };
    for (const auto& [mime, names] : cases) {
        const std::string text = lines("Subject: s|" + mime);
        // Each message is checked as it came and after it was written once, because names or
        // positions that loading made up must not change the result the next time.
        for (const std::string& form : {text, mimeOf(loaded(text))}) {
            const Ref<E> email = loaded(form);
            EXPECT_EQ(got(email, &E::get_Body), "letter") << form;
            EXPECT_EQ(attachmentNames(email), names) << form;
        }
    }
    EXPECT_TRUE(has(mimeOf(mail(multi("related", {kHtml, kImage}))), "multipart/related; type=\"text/html\""));
    EXPECT_EQ(mail(kImage)->get_NumAttachments(), 1);
}

// An incomplete or encrypted message is still loaded, and the log says what is missing. A whole
// message must not log a warning.
TEST(Email, WhatLacksSomethingIsLoadedWithAWarning) {
    const std::string cut = multi("mixed", {kPlain, attached("a")}),
                      secret = "Content-Type: application/pkcs7-mime; smime-type=enveloped-data||data";
    // Cutting ten characters takes away the closing delimiter: "--b57x--" with its line end is
    // nine characters in the shorthand. The empty text in the first row means that no warning is
    // expected.
    const std::pair<std::string, const char*> cases[] = {
        {cut, ""}, {cut.substr(0, cut.size() - 10), "has no end"}, {secret, "stays encrypted"}};
    for (const auto& [text, warning] : cases) {
        const std::string log = lastErrorText(*mail(text));
        EXPECT_EQ(has(log, "warning:"), *warning != 0) << log;
        EXPECT_TRUE(has(log, warning)) << log;
    }
}

TEST(Email, ALargeAttachmentIsDecodedWhereItStands) {
    // The length is not a multiple of three, so the base64 text ends with padding. The default
    // seed gives the same bytes in each run, and the small neighbours would show a decoder that
    // reads beyond its part.
    std::string large(1000001, 0);
    std::generate(large.begin(), large.end(), std::minstd_rand());
    const Ref<E> email = newEmail();
    for (const std::string& bytes : {"before"s, large, "after"s}) email->AddDataAttachment(Text("a"), Bytes(bytes));
    const std::string mime = mimeOf(email);
    std::string bare = mime;
    bare.erase(std::remove(bare.begin(), bare.end(), '\r'), bare.end());
    // The same message is loaded with CRLF, with bare line feeds, and with both mixed. Line ends
    // inside the base64 text must be skipped in each form.
    for (const std::string& form : {mime, bare, "Subject: repaired\r\n" + bare}) {
        const Ref<E> again = loaded(form);
        // Compared inside EXPECT_TRUE so that a failure does not print a megabyte of binary data
        // twice.
        EXPECT_TRUE(got(again, &E::GetAttachmentData, 1) == large);
        EXPECT_EQ(got(again, &E::GetAttachmentData, 0) + got(again, &E::GetAttachmentData, 2), "beforeafter");
    }
}

// Without a charset the bytes decide. Those that are valid utf-8 are read as such; a lone E9 is
// not, so it is read as a single-byte letter and both bodies give the same word.
TEST(Email, TextWithoutALabelIsGuessed) {
    for (const char* body : {"caf\xE9", "café"}) EXPECT_EQ(got(mail("Subject: s||"s + body), &E::get_Body), "café");
    EXPECT_EQ(got(mail(part("text/plain", "жук")), &E::get_Body), "жук");
}

// The charset can not be converted, but for an attachment it does not have to be. Label and bytes
// are passed on, so a program that knows the charset can still read the file.
TEST(Email, AnAttachmentKeepsTheNameOfACharsetThatWeLack) {
    const std::string text = "Content-Disposition: attachment|" + part("text/plain; charset=euc-tw", "\xC4\xE3");
    const Ref<E> again = loaded(mimeOf(mail(multi("mixed", {kPlain, text}))));
    EXPECT_EQ(got(again, &E::GetAttachmentAttr, 0, Text("Content-Type"), Text("charset")), "euc-tw");
    EXPECT_EQ(got(again, &E::GetAttachmentData, 0), "\xC4\xE3");
}

// A text in an unknown charset is shown byte by byte, so C4 and E3 appear as Ä and ã. As long as
// nobody changes it, it is saved in its original form and not as those wrong letters.
TEST(Email, ATextThatWeCanNotReadIsSavedAsItCame) {
    const std::string word = "=?euc-tw?B?xOM=?=", letter = part("text/plain; charset=euc-tw", "\xC4\xE3");
    const auto saved = [](const Ref<E>& email) { return got(loaded(mimeOf(email)), &E::get_Body); };
    const Ref<E> email = mail("Subject: " + word + "|" + letter);
    EXPECT_EQ(got(email, &E::get_Subject) + got(email, &E::get_Body), "ÄãÄã");
    // Adding a file makes the message be built anew, yet subject and body must keep their old
    // encoding and label, in the email and in its clone.
    email->AddDataAttachment(Text("a"), Bytes("a"));
    for (const std::string& mime : {mimeOf(email), mimeOf(Ref<E>(email->Clone()))})
        EXPECT_TRUE(has(mime, "Subject: " + word + "\r\n") && has(mime, "charset=euc-tw") && has(mime, "=C4=E3"))
            << mime;
    // From here on the body is known text, so the old label must go or the new words would be
    // unreadable. The search names the parameter because the subject may still hold the old
    // charset.
    email->put_Body(Text("new ä"));
    EXPECT_FALSE(has(mimeOf(email), "charset=euc-tw"));
    EXPECT_EQ(saved(email), "new ä");
    const Ref<E> other = mail(letter);
    // Setting a charset is an explicit wish to convert. What is saved then is the text as it was
    // shown, letters Ä and ã included.
    other->put_Charset(Text("utf-8"));
    EXPECT_FALSE(has(mimeOf(other), "euc-tw"));
    EXPECT_EQ(saved(other), "Äã");
}

// A message may lack Date or have one that can not be read; the delivery date and the Received
// line then serve instead. The result is in UTC: 03:04:05 at +0100 becomes 02:04:05, and the first
// 25 characters leave the zone out of the comparison.
TEST(Email, DateComesFromWhereverThereIsOne) {
    for (const char* field : {"Date:", "Delivery-Date:", "Received: by x;"})
        EXPECT_EQ(got(mail(field + " Tue, 02 Jan 2024 03:04:05 +0100||"s), &E::get_EmailDateStr).substr(0, 25),
                  "Tue, 02 Jan 2024 02:04:05");
    EXPECT_EQ(got(mail("Date: soon|Received: by x; 2 January 2024||"), &E::get_EmailDateStr).substr(0, 16),
              "Tue, 02 Jan 2024");
    for (const char* field : {"Subject: s||", "Date: soon||"}) {
        const Ref<E> email = mail(field);
        // This number stands for "unknown" where no field gives a date, since 0 would mean a
        // message of today.
        EXPECT_EQ(email->get_NumDaysOld(), -9999);
        got(email, &E::get_EmailDateStr);
        XString log;
        email->get_LastErrorText(log);
        EXPECT_TRUE(has(log.getUtf8(), "no date"));
    }
}

// Counting, reading and removing must number the items alike, also across nested multiparts. An
// index taken from a count would otherwise remove a different item.
TEST(Email, WhatIsCountedIsWhatIsRemoved) {
    // The attached messages carry a field that names a local file. It must not be taken over from
    // a received message, so reading it below gives nothing.
    const auto message = [](const std::string& subject) {
        return part("message/rfc822", "ZVX-FileDistList: /etc/passwd|Subject: " + subject + "||x");
    };
    const Ref<E> email = mail(
        multi("mixed",
              {multi("alternative", {kPlain, attached("a"),
                                     multi("related", {kHtml, part("image/gif; name=i"), part("image/gif; name=j")})}),
               message("0"), multi("mixed", {message("1"), message("2"), attached("b")}), kPlain}));
    // The messages are numbered 0, 1 and 2 although the last two are in an inner multipart. With
    // number 1 gone, index 1 means the one with the subject "2".
    email->RemoveAttachedMessage(1);
    ASSERT_EQ(email->get_NumAttachedMessages(), 2);
    const Ref<E> inner(email->GetAttachedMessage(1));
    EXPECT_EQ(got(inner, &E::get_Subject), "2");
    EXPECT_EQ(got(inner, &E::get_FileDistList), "");
    email->DropRelatedItem(0);
    EXPECT_EQ(got(email, &E::GetRelatedFilename, 0), "j");
    // The files are a, b and the nameless text at the end, so index 1 is b in the inner multipart.
    EXPECT_TRUE(email->DropSingleAttachment(1));
    EXPECT_EQ(attachmentNames(email), "a attachedFile.txt ");
    email->DropAttachments();
    email->DropRelatedItems();
    email->RemoveAttachedMessages();
    // The related multipart dissolves when its pictures are gone, while the inner mixed one stays
    // even though it is empty.
    EXPECT_EQ(shapeOf(email), "mixed[alternative[plain,html],mixed]");
}

// ---- Made of another ----

TEST(Email, ReplyAndForward) {
    const Ref<E> email = mail(
        "From: Jo <jo@x.test>|To: me@x.test|Cc: c@x.test|Date: 2 Jan 2024 03:04 +0000|X-A: b|Subject: <script>|"
        "Sender: s@x.test|List-Id: <l.x>|Auto-Submitted: auto-replied|"
        "Message-ID: <3@x>|In-Reply-To: <2@x>|References: <1@x>|\t<2@x>|" +
        multi("mixed", {multi("alternative", {kPlain, kHtml}), attached("a")}));
    const Ref<E> reply(email->CreateReply()), forward(email->CreateForward());
    // Three results joined: the subject, the recipient taken from the sender, and a From that is
    // empty, since the person who answers is not known here.
    EXPECT_EQ(got(reply, &E::get_Subject) + got(reply, &E::GetTo, 0) + got(reply, &E::get_From),
              "RE: <script>Jo <jo@x.test>");
    EXPECT_EQ(got(reply, &E::GetPlainTextBody),
              lines("-----Original Message-----|From: Jo <jo@x.test>|Sent: 2 Jan 2024 03:04 +0000|To: me@x.test|CC: "
                    "c@x.test|Subject: <script>||plain"));
    // The subject goes into a page here, so its angle brackets must be escaped. In the plain text
    // above they stay as they are.
    EXPECT_TRUE(has(got(reply, &E::GetHtmlBody), "Subject: &lt;script&gt;<p><b>html"));
    // Counts can not be negative, so a sum of 0 means that each of the three is 0.
    EXPECT_EQ(reply->get_NumAttachments() + reply->get_NumCC() + forward->get_NumTo(), 0);
    EXPECT_EQ(attachmentNames(forward), "a ");
    for (const char* name : {"X-A", "References", "Sender", "List-Id", "Auto-Submitted"})
        EXPECT_FALSE(forward->hasHeaderField(name));
    // The new References field is the old list with the ID of the answered message added, and the
    // line break in the original list becomes a space.
    EXPECT_TRUE(has(mimeOf(reply), "In-Reply-To: <3@x>\r\nReferences: <1@x> <2@x> <3@x>\r\n"));

    const Ref<E> page(mail("From: Б <b@x.test>|Content-Type: text/html||<html><body>x")->CreateForward());
    // The quotation goes inside the body tag of the page. In front of the page it would make a
    // document that starts with text.
    EXPECT_EQ(got(page, &E::GetHtmlBody).find("<html><body><p>-----Original Message-----<br>From: Б &lt;b@x.test"), 0);
    // The sender's name does not fit iso-8859-1, and the quotation puts it into the page. Both the
    // header and the meta tag name that charset, and neither may keep it once the page is written
    // in another one.
    const Ref<E> latin(
        mail("From: =?utf-8?Q?=D0=91?= <b@x.test>|Content-Type: text/html; charset=iso-8859-1||"
             "<html><head><meta http-equiv=Content-Type content='text/html;charset=iso-8859-1'></head><body>x")
            ->CreateForward());
    EXPECT_FALSE(has(mimeOf(latin), "iso-8859-1"));
    // Reply-To comes before From, and a list there gives several recipients.
    const Ref<E> toList(
        mail("From: jo@x.test|Reply-To: L <l@x.test>, =?utf-8?Q?=C3=B6?= <o@x.test>||x")->CreateReply());
    EXPECT_EQ(got(toList, &E::GetTo, 0) + got(toList, &E::GetTo, 1), "L <l@x.test>ö <o@x.test>");

    const Ref<E> bodiless(mail("From: jo@x.test|To: me@x.test|" + multi("alternative", {kHtml}))->CreateReply());
    EXPECT_EQ(got(bodiless, &E::GetTo, 0), "jo@x.test");
    // An empty sender address marks an automatic notice, which must not be answered, so the reply
    // has no recipient.
    EXPECT_EQ(Ref<E>(mail("From: MAILER-DAEMON <>||x")->CreateReply())->get_NumTo(), 0);
    const Ref<E> untyped = mail(multi("mixed", {"|old text", attached("a")}));
    EXPECT_TRUE(has(got(Ref<E>(untyped->CreateReply()), &E::get_Body), "\r\nold text"));
    untyped->put_Body(Text("new text"));
    EXPECT_EQ(shapeOf(untyped), "mixed[plain,pdf]");
}

// A reply keeps the texts and the pictures that they show, and leaves out files, signatures,
// attached messages, calendars and reports.
TEST(Email, AReplyHasTheTextsAndWhatTheyShow) {
    // The picture is marked as an attachment with a name, yet the page shows it, so it has to
    // stay. The page writes the at sign of the ID as %40, so the link must be decoded before the
    // two can match.
    const std::string picture = "Content-ID: <a+b@x>|Content-Disposition: attachment; filename=p|" + kImage,
                      page = part("text/html", "<img src='cid:a+b%40x'>"), message = part("message/rfc822", "|x"),
                      signature = part("application/pgp-signature");
    const std::pair<std::string, const char*> cases[] = {
        {multi("mixed", {multi("related", {page, picture, attached("a")}), message}), "mixed[related[html,gif]]"},
        {multi("alternative", {kPlain, multi("mixed", {page, picture, attached("a"), kHtml})}),
         "alternative[plain,mixed[html,gif,html]]"},
        {multi("alternative", {kPlain, kHtml, part("text/calendar")}), "alternative[plain,html]"},
        {multi("signed", {multi("mixed", {kPlain, attached("a")}), signature}), "mixed[plain]"},
        {multi("signed", {kPlain, signature}), "plain"},
        {multi("report", {kPlain, part("message/disposition-notification")}), "mixed[plain]"},
        {multi("mixed", {kPlain, multi("digest", {message, message})}), "mixed[plain]"},
        {multi("related", {kImage, page}), "related[html,gif]"},
        {multi("mixed", {attached("a"), kPlain}), "mixed[plain]"},
    };
    for (const auto& [text, shape] : cases) {
        const Ref<E> reply(mail("From: a@x.test|" + text)->CreateReply());
        EXPECT_EQ(shapeOf(reply), shape) << text;
        EXPECT_TRUE(has(got(reply, &E::get_Body), "-----Original Message-----")) << text;
        // Image parts have the body "some text", so five characters tell whether the picture is
        // there. Without one the getter fails, and "(fals" is the start of "(false)".
        EXPECT_EQ(got(reply, &E::GetNthBinaryPartOfType, 0, Text("image/gif"), false, false).substr(0, 5),
                  has(text, "image/gif") ? "some " : "(fals");
    }
}

// The quotation must go into the letter even if a file with a text type stands before it or is the
// only HTML in the message, and the files must be forwarded unchanged.
TEST(Email, AnswersQuoteTheLetterAndLeaveFilesAlone) {
    const std::string file = "Content-Disposition: attachment|" + part("text/plain", "file");
    // The second text is a piece of the expected letter. The last row is a multipart without a
    // boundary parameter, so its whole content, delimiters included, counts as the letter.
    const std::pair<std::string, const char*> cases[] = {
        {multi("mixed", {file, multi("alternative", {kPlain, kHtml})}), "plain"},
        {multi("mixed", {part("message/rfc822", "|file"), kPlain}), "plain"},
        {multi("mixed", {kPlain, part("text/html; name=r.html", "file")}), "plain"},
        {multi("mixed", {kPlain, "Content-Disposition: inline; filename=r.html|" + part("text/html", "file")}),
         "plain"},
        {multi("mixed", {multi("alternative", {part("text/calendar", "file"), kHtml}), attached("a")}), "html</b>"},
        {"Content-Type: multipart/report||--b||file|--b--", "file\r\n--b--"},
    };
    for (const auto& [text, letter] : cases) {
        const Ref<E> forward(mail("Subject: s|" + text)->CreateForward());
        // A closing tag in the expected text means that the letter is HTML, and the matching
        // getter is chosen by that.
        const std::string quoted = got(forward, has(letter, "</b>") ? &E::GetHtmlBody : &E::GetPlainTextBody);
        EXPECT_TRUE(has(quoted, "Subject: s")) << quoted;
        EXPECT_TRUE(has(quoted, letter)) << quoted;
        EXPECT_TRUE(has(mimeOf(forward), "\r\n\r\nfile\r\n--")) << mimeOf(forward);
    }
}

// These settings are not part of the written message, so a clone made by writing and loading alone
// would lose them. The short name "pss" is given back in its full form.
TEST(Email, ACloneIsSignedAndEncryptedAlike) {
    const Ref<E> email = newEmail();
    email->put_OaepPadding(true);
    email->put_OaepMgfHash(Text("sha512"));
    email->put_SigningAlg(Text("pss"));
    const Ref<E> copy(email->Clone());
    EXPECT_TRUE(copy->get_OaepPadding());
    EXPECT_EQ(got(copy, &E::get_OaepMgfHash) + got(copy, &E::get_SigningAlg), "sha512RSASSA-PSS");
}

// Both the blind recipient and the file list contain the word "secret", so one search covers both,
// in reports with the whole message or its header and in an attached copy.
TEST(Email, ReportsAreMadeAndReadWithoutSecrets) {
    const Ref<E> email = mail("Bcc: secret@x.test|ZVX-FileDistList: secret|Subject: s||body");
    // The character reference is a line end inside a value, which would add the field X to the
    // status if it were written as it is. Asking for X below must therefore fail.
    const Text fields("<r><Action>failed&#10;X: y</Action><Final-Recipient>rfc822; a@x.test</Final-Recipient></r>");
    for (bool headerOnly : {false, true}) {
        const std::string mime = mimeOf(Ref<E>(email->CreateDsn(Text("Schade, Müller"), fields, headerOnly)));
        EXPECT_FALSE(has(mime, "secret"));
        const Ref<E> report = loaded(mime);
        EXPECT_EQ(shapeOf(report),
                  headerOnly ? "report[plain,delivery-status,rfc822-headers]" : "report[plain,delivery-status,rfc822]");
        EXPECT_EQ(got(report, &E::get_Body), "Schade, Müller");
        EXPECT_EQ(got(report, &E::GetDeliveryStatusInfo, Text("X")), "(false)");
        EXPECT_STREQ(Ref<ClsStringArray>(report->GetDsnFinalRecipients())->getStringUtf8(0), "a@x.test");
    }
    const Ref<E> outer = newEmail();
    outer->AttachEmail(*email);
    EXPECT_FALSE(has(mimeOf(outer), "secret"));
    // Two empty lines stand between the groups of fields instead of one, and the status behind
    // them must still be found.
    EXPECT_EQ(got(mail(multi("report", {kPlain, part("message/delivery-status", "A: b\n\n\nStatus: 5.1.1\n")})),
                  &E::GetDeliveryStatusInfo, Text("Status")),
              "5.1.1");
}

// A failed decryption must leave the encrypted data as it was, or the right password would come
// too late. After the second attempt text, charset and file are back, and the fields that recorded
// the original types are gone.
TEST(Email, AWrongPasswordLosesNothing) {
    const Ref<E> email = mail(multi("mixed", {part("text/html; charset=iso-8859-1", "<b>\xE9</b>"), attached("a")}));
    ASSERT_TRUE(email->AesEncrypt(Text("right")));
    const Ref<E> stored = loaded(mimeOf(email));
    EXPECT_NE(got(stored, &E::GetAttachmentData, 0), "data");
    EXPECT_FALSE(stored->AesDecrypt(Text("wrong")));
    ASSERT_TRUE(stored->AesDecrypt(Text("right")));
    EXPECT_EQ(got(stored, &E::get_Body) + got(stored, &E::GetAttachmentData, 0), "<b>é</b>data");
    EXPECT_FALSE(has(mimeOf(stored), "x-original"));
}

// Attachments are replaced by the archive, and back, only as far as that worked. The name inside
// the archive must not lead out of a folder, so "../a" is searched in its bytes.
TEST(Email, ZippingDropsOnlyWhatItHasTaken) {
    const Ref<E> email = mail(multi("mixed", {kPlain, attached("../a.pdf", "one"), attached("bad.zip", "no archive")}));
    ASSERT_TRUE(email->ZipAttachments(Text("")));
    EXPECT_FALSE(has(got(email, &E::GetAttachmentData, 0), "../a"));
    EXPECT_EQ(attachmentNames(email), "attach.zip ");
    EXPECT_TRUE(email->UnzipAttachments());
    // What is left to unzip is bad.zip, which is no archive. The call fails, but the file must
    // stay in the email, as the names below show.
    EXPECT_FALSE(email->UnzipAttachments());
    EXPECT_EQ(attachmentNames(email), "a.pdf bad.zip ");
    EXPECT_EQ(got(email, &E::GetAttachmentData, 0), "one");
}

// Pictures written into the page as data links become parts of their own, and the page then refers
// to them by content ID.
TEST(Email, InlineImagesBecomeRelatedItems) {
    const Ref<E> email = newEmail();
    // The picture occurs twice in the page and must become one item with two links to it. The one
    // after it has the type "jpg" without "image/", which is accepted and becomes jpeg.
    const std::string image = "<img src=\"data:image/png;base64,UE5H\">";
    email->SetHtmlBody(Text(image + image + "<img src=\"data:jpg;base64,SlBH\"><a href=\"http://Example.test/x\">"));
    ASSERT_TRUE(email->ConvertInlineImages());
    ASSERT_EQ(shapeOf(email), "related[html,png,jpeg]");
    const std::string tag = "<img src=\"cid:" + got(email, &E::GetRelatedContentID, 0) + "\">";
    EXPECT_TRUE(has(got(email, &E::GetHtmlBody), tag + tag));
    EXPECT_EQ(got(email, &E::GetRelatedData, 1), "JPG");
    EXPECT_EQ(Ref<ClsStringArray>(email->GetLinkedDomains())->get_Count(), 1);

    // The page shows the picture with the ID "me", so that one moves next to it. The other picture
    // has an empty ID that nothing can refer to, and stays where it is.
    const Ref<E> loose = mail(multi("mixed", {multi("alternative", {kPlain, part("text/html", "cid:me")}),
                                              "Content-ID: <me>|" + kImage, "Content-ID: <>|" + kImage}));
    loose->ApplyFixups(Text("FixRelated"));
    EXPECT_EQ(shapeOf(loose), "mixed[alternative[plain,related[html,gif]],gif]");
}

TEST(Email, LanguageAndKeys) {
    // The letters take more than one byte in utf-8, so a string can not simply be filled with
    // them. It is filled with dots, which are then replaced.
    const auto times = [](int n, const std::string& letter) { return replacedAll(std::string(n, '.'), ".", letter); };
    // Each row has charset, subject, body and the expected language. More letters alone do not
    // decide: 35 Greek against 32 Cyrillic ones still count as Russian, 45 against 32 as Greek.
    // The first row is latin1 in spite of its Cyrillic subject.
    const std::tuple<const char*, std::string, std::string, const char*> cases[] = {
        {"iso-8859-1", "жук", "", "latin1"},
        {"windows-1251", "ж", "", "russian"},
        {"windows-1251", "αβ", "", "greek"},
        {"utf-8", times(30, "ж") + times(40, "α"), "", "russian"},
        {"utf-8", "", times(35, "α") + times(32, "ж"), "russian"},
        {"utf-8", "", times(45, "α") + times(32, "ж"), "greek"},
        {"utf-8", "", "తె", "teluga"},
        {"utf-8", "hi", "hi", "latin1"},
    };
    for (const auto& [charset, subject, body, language] : cases) {
        const Ref<E> email = newEmail();
        email->put_Subject(Text(subject));
        email->put_Body(Text(body));
        email->put_Charset(Text(charset));
        EXPECT_EQ(got(email, &E::get_Language), language) << subject << body;
    }
    const auto key = [](const std::string& header) {
        return got(mail(header + "||"), &E::ComputeGlobalKey2, Text("hex"), true);
    };
    // The key does not depend on the order, the case or the repetition of recipients, nor on
    // whether they are in To or Cc. Here both headers come down to a@x and b@x.
    EXPECT_EQ(key("To: a@x, B@x"), key("To: b@x|Cc: A@x, b@x"));
    EXPECT_NE(key("To: a@x"), key("To: b@x"));
    // The subject "a" and the recipient "bc" make "abc", whose MD5 is a well-known test value. A
    // change in how the pieces are joined would change keys that programs have stored.
    EXPECT_EQ(got(mail("Subject: a|To: bc||"), &E::ComputeGlobalKey, Text("hex"), false),
              "900150983CD24FB0D6963F7D28E17F72");
}

// ---- Files ----

TEST(Email, NoNameWritesOutsideTheFolder) {
    // Windows reserves con, with any extension, for a device. The first letter is then replaced by
    // a character from the private range, F000 plus the code of "c", which is 63. Windows also
    // drops a dot at the end of a name, hence the second constant.
    const char* const kDevice = kIsWindows ? "\uF063on.txt" : "con.txt";
    const char* const kWithDot = kIsWindows ? "Nr. 5" : "Nr. 5.";
    // An attachment loses its folders, while a related item keeps those below the target, because
    // a page may refer to img/a.png by that path.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        // As given; as an attachment; as a related item
        {"../up.txt", "up.txt", "up.txt"},
        {"..\\..\\up.txt", "up.txt", "up.txt"},
        {"/abs/x.txt", "x.txt", "abs/x.txt"},
        {"img/a|b?.png", "a_b.png", "img/a_b.png"},
        {"..", "attachment.dat", "attachment.dat"},
        {"12:30\x01.png", "12_30.png", "12_30.png"},
        {"con.txt", kDevice, kDevice},
        {"Nr. 5.", kWithDot, kWithDot},
    };
    for (const auto& [name, asAttachment, asItem] : cases) {
        const TempDir dir;
        const Ref<E> email = newEmail();
        email->SetHtmlBody(Text("html"));
        email->AddRelatedData2(Bytes("item"), Text(name));
        email->AddDataAttachment(Text("x"), Bytes("attachment"));
        email->SetAttachmentFilename(0, Text(name));
        // The target lies two folders deep, so a file that escaped by one or two levels would
        // still land in the temporary directory and not elsewhere on the disk.
        EXPECT_TRUE(email->SaveAttachedFile(0, Text(dir.path("a/in")))) << name;
        EXPECT_EQ(TempDir::read(dir.path("a/in/"s + asAttachment)), "attachment") << name;
        EXPECT_TRUE(email->SaveRelatedItem(0, Text(dir.path("r/in")))) << name;
        EXPECT_EQ(TempDir::read(dir.path("r/in/"s + asItem)), "item") << name;
    }
}

// The name is one byte and 155 letters of two bytes, 311 bytes in all. It is cut to 245 bytes,
// that is x and 122 whole letters; 246 would split a letter. With the extension it has 249 bytes,
// which common file systems accept.
TEST(Email, ALongNameIsCutAtALetterAndKeepsItsExtension) {
    const TempDir dir;
    std::string name = "x";
    for (int i = 0; i < 155; ++i) name += "ü";
    const Ref<E> email = newEmail();
    for (const char* bytes : {"one", "two"}) email->AddDataAttachment(Text(name + ".pdf"), Bytes(bytes));
    EXPECT_TRUE(email->SaveAllAttachments(Text(dir.dir())));
    const std::string first = got(email, &E::GetAttachmentFilename, 0),
                      second = got(email, &E::GetAttachmentFilename, 1);
    EXPECT_EQ(first, name.substr(0, 245) + ".pdf");
    // Both files had the same long name, so reading each by its own name shows that the second did
    // not overwrite the first.
    EXPECT_EQ(TempDir::read(dir.path(first)) + TempDir::read(dir.path(second)), "onetwo");
}

// Files of one email must not overwrite each other, whether an older file may be replaced or not.
// After saving, the email knows the name under which each file was stored.
TEST(Email, NoSavedAttachmentTakesThePlaceOfAnother) {
    const TempDir dir;
    dir.write("a.txt", "old");
    const Ref<E> email = mail(multi("mixed", {kPlain, attached("a.txt", "one"), attached("a.txt", "two")}));
    // Asks the email for the current name each time, because saving may have changed it.
    const auto content = [&](int i) { return TempDir::read(dir.path(got(email, &E::GetAttachmentFilename, i))); };
    ASSERT_TRUE(email->SaveAllAttachments(Text(dir.dir())));
    // The old a.txt is replaced by the first attachment, and the second gets another name. The
    // three reads give "one", "one" and "two".
    EXPECT_EQ(TempDir::read(dir.path("a.txt")) + content(0) + content(1), "oneonetwo");

    EXPECT_FALSE(has(lastErrorText(*email), "warning:"));
    email->AttachMessage(Bytes("Subject: s"));
    ASSERT_TRUE(email->SaveAllAttachments(Text(dir.dir())));
    // Attached messages are not written as files. The log tells how many were passed over, so that
    // the caller can fetch them.
    EXPECT_TRUE(has(lastErrorText(*email), "GetAttachedMessage returns them: 1"));

    // A folder with the name of the file stands in the way, so the replacement has to fail. The
    // log must name the place as well as the fact.
    std::filesystem::create_directories(dir.path("d/a.txt"));
    EXPECT_FALSE(email->SaveAllAttachments(Text(dir.path("d"))));
    XString log;
    email->get_LastErrorText(log);
    EXPECT_TRUE(log.getUtf8Sb().containsSubstring(("cause: Failed to replace file: " + dir.path("d/")).c_str()));

    // With overwriting off, the second attachment is renamed to the name of a file on disk with
    // other content, and must step aside. The first one finds its own content there already and
    // keeps the name.
    email->put_OverwriteExisting(false);
    email->SetAttachmentFilename(1, Text("a.txt"));
    ASSERT_TRUE(email->SaveAttachedFile(1, Text(dir.dir())));
    ASSERT_TRUE(email->SaveAttachedFile(0, Text(dir.dir())));
    EXPECT_EQ(got(email, &E::GetAttachmentFilename, 0) + content(0) + content(1), "a.txtonetwo");

    const Ref<E> other = mail(multi("mixed", {kPlain, attached("Ü.txt", "one"), attached("ü.txt", "two")}));
    ASSERT_TRUE(other->SaveAllAttachments(Text(dir.dir())));
    EXPECT_EQ(TempDir::read(dir.path("Ü.txt")), "one");
    // The two names differ only in case, so the second is renamed on each system, which keeps the
    // result the same everywhere.
    EXPECT_NE(got(other, &E::GetAttachmentFilename, 1), "ü.txt");  // some systems take it for the first
}

// Saving single items in mixed order must give the same names as saving them in turn. The name
// a.png goes to the first item, even though the last one is saved before it.
TEST(Email, NoSavedPictureTakesThePlaceOfAnother) {
    const TempDir dir;
    dir.write("a.png", "old");
    const Ref<E> email = newEmail();
    email->SetHtmlBody(Text("html"));
    for (const char* bytes : {"0", "1", "2"}) email->AddRelatedData2(Bytes(bytes), Text("a.png"));
    // The second run must find the names of the first and replace the same files. If it chose new
    // ones, there would be more than three files at the end.
    for (int run = 0; run < 2; run++) {
        std::string saved;
        for (int i : {2, 0, 1}) EXPECT_TRUE(email->SaveRelatedItem(i, Text(dir.dir())));
        for (int i = 0; i < 3; i++) saved += TempDir::read(dir.path(got(email, &E::GetRelatedFilename, i)));
        EXPECT_EQ(saved + TempDir::read(dir.path("a.png")), "0120");
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.dir()), {}), 3);
}

// Plain text has to be escaped before a browser shows it. The ampersand is escaped as well, or the
// reader would see "&" where the letter says "&amp;".
TEST(Email, PlainTextIsShownToABrowserAsText) {
    const Ref<E> email = mail(part("text/plain", "<a@b> &amp;"));
    const TempDir dir;
    EXPECT_EQ(got(email, &E::AspUnpack2, Text("p"), Text(dir.dir()), Text(""), false),
              "<pre>&lt;a@b&gt; &amp;amp;</pre>");
    const Ref<E> mht = loaded(TempDir::read(got(email, &E::CreateTempMht, Text(dir.path("a.mht")))));
    EXPECT_TRUE(has(got(mht, &E::GetHtmlBody), "<pre>&lt;a@b&gt; &amp;amp;</pre>"));
}

// ---- Bundles ----

TEST(EmailBundle, KeepsSortsAndStores) {
    const Ref<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls()), stored(ClsEmailBundle::createNewCls());
    const auto subjects = [](const Ref<ClsEmailBundle>& of) {
        std::string all;
        for (int i = 0; i < of->get_MessageCount(); i++) all += got(Ref<E>(of->GetEmail(i)), &E::get_Subject);
        return all;
    };
    const Ref<E> email = mail("Subject: b|Date: 1 Jan 2024 12:00 +0500|X-UIDL: u||");
    email->AddBcc(Text(""), Text("d@x.test"));
    email->put_SendEncrypted(true);
    bundle->AddEmail(*email);
    // Comes after the email was added, and the expected order below still has its "b", so the
    // bundle does not follow later changes.
    email->put_Subject(Text("changed"));
    bundle->InjectMimeSb2(StringBuffer::createNewSB("Subject: c\r\nDate: 1 Jan 2024 09:00 +0000\r\n\r\n"));
    bundle->AddEmail(*mail("Subject: a|Date: 1 Jan 2024 08:00 +0000||"));
    EXPECT_TRUE(Ref<E>(bundle->FindByHeader(Text("X-UIDL"), Text("u")))->get_SendEncrypted());
    bundle->SortByDate(true);
    // In UTC the times are 07:00 for b, 08:00 for a and 09:00 for c. Comparing the written hours
    // would put b last.
    EXPECT_EQ(subjects(bundle), "bac");
    bundle->SortBySubject(false);
    EXPECT_EQ(subjects(bundle), "cba");

    ASSERT_TRUE(stored->LoadXmlString(Text(got(bundle, &ClsEmailBundle::GetXml))));
    EXPECT_EQ(subjects(stored), "abc");
    EXPECT_EQ(Ref<E>(stored->GetEmail(1))->get_NumBcc(), 1);
    // The XML form keeps the blind recipient, since it stores the email for its owner, but the
    // written message must not show it.
    EXPECT_FALSE(has(mimeOf(Ref<E>(stored->GetEmail(1))), "d@x.test"));
    // The email meanwhile has another subject and is still recognised. The next line is the
    // opposite case: the same subject as a stored email is not enough to remove that one.
    EXPECT_TRUE(stored->RemoveEmail(*email));
    EXPECT_FALSE(stored->RemoveEmail(*mail("Subject: a||")));
    EXPECT_EQ(subjects(stored), "ac");

    const std::string xml = got(bundle, &ClsEmailBundle::GetXml);
    for (const std::string& broken : {xml.substr(0, xml.size() - 20), xml.substr(0, xml.size() / 2), "no xml"s, ""s})
        EXPECT_FALSE(stored->LoadXmlString(Text(broken))) << broken;
    EXPECT_EQ(subjects(stored), "ac");
}

// Runs random changes on the bundle and on a plain list of the expected field values, and compares
// the two after each round. The fixed seed makes a failure repeatable, and the number of the round
// is printed with it.
TEST(EmailBundle, FindsWhatItWouldByLookingAtEach) {
    std::mt19937 random(1);
    const auto anyOf = [&random](int n) { return static_cast<int>(random() % n); };
    const Ref<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    const Text name("X-Key");
    std::vector<std::string> values;
    // Emails kept here stay in use while the bundle changes around them, so the test covers both
    // emails that somebody holds and those that nobody does.
    std::vector<Ref<E>> held;
    const auto heldAt = [&](int i) { return Ref<E>(bundle->GetEmail(i)); };
    for (int round = 0; round < 3000; round++) {
        // Twelve values are few, so several emails share one, and now and then a value is absent.
        // Both cases matter for finding the first match.
        const std::string value = std::to_string(anyOf(12));
        const int i = values.empty() ? 0 : anyOf(static_cast<int>(values.size()));
        // An empty bundle can only be added to. Otherwise two of nine steps add and one removes,
        // so the bundle grows by about one email in nine rounds, to some 330 at the end.
        const int step = values.empty() ? 0 : anyOf(9);
        if (step < 2) {
            bundle->AddEmail(*mail("X-Key: " + value + "||"));
            values.push_back(value);
        } else if (step == 2) {
            bundle->RemoveEmailByIndex(i);
            values.erase(values.begin() + i);
        } else if (step == 3) {
            held.push_back(heldAt(i));
        } else if (step == 4) {
            // The field is changed on an email from the bundle, behind the back of any index that
            // the search may use. The search must find the new value and no longer the old one.
            heldAt(i)->AddHeaderField(name, Text(value));
            values[i] = value;
        } else if (step == 5) {
            held.clear();
        } else if (round % 100 == 0) {
            // The list of values is not touched here, so the sort has to leave emails with equal
            // subjects in their order.
            bundle->SortBySubject(true);  // all have none
        }
        // The position of the first match, or the size of the list if there is none, which the
        // next check uses to tell the two apart.
        const size_t expected = std::find(values.begin(), values.end(), value) - values.begin();
        const Ref<E> found(bundle->FindByHeader(name, Text(value)));
        ASSERT_EQ(found != nullptr, expected < values.size()) << round;
        if (found) {
            // Compares pointers: the email found must be the first match itself and not another
            // with the same value.
            ASSERT_EQ(found.get(), heldAt(static_cast<int>(expected)).get()) << round;
        }
    }
}

// ---- Much, and damaged ----

TEST(SlowEmail, ManyRecipientsAndAttachmentsTakeLinearTime) {
    constexpr int kMany = 30000;  // would take many minutes otherwise
    const Ref<E> email = newEmail();
    for (int i = 0; i < kMany; i++) {
        email->AddTo(Text("Jo"), Text(std::to_string(i) + "@x.test"));
        email->AddStringAttachment(Text(std::to_string(i)), Text("x"));
    }
    const Ref<E> again = loaded(mimeOf(email));
    EXPECT_EQ(again->get_NumTo(), kMany);
    for (int i = 0; i < kMany; i++) ASSERT_EQ(got(again, &E::GetAttachmentFilename, i), std::to_string(i));
    // Removes from both ends, because a list may be quick at one and slow at the other. The count
    // is even, so the second call in a round still finds an attachment.
    while (again->get_NumAttachments()) {
        again->DropSingleAttachment(again->get_NumAttachments() - 1);
        again->DropSingleAttachment(0);
    }
}

// Looks up fields and emails by name among very many, and the lower-case "x-" also checks that
// field names are found whatever their case.
TEST(SlowEmail, ManyFieldsAndEmailsAreFoundSoon) {
    constexpr int kMany = 100000;
    const Ref<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    const Ref<E> email = newEmail();
    for (int i = 0; i < kMany; i++) {
        email->AddHeaderField(Text("X-" + std::to_string(i)), Text("v"));
        bundle->InjectMimeSb2(StringBuffer::createNewSB(("X-UIDL: " + std::to_string(i) + "\r\n\r\n").c_str()));
    }
    // Goes from the last email to the first. A search from the front would pass all the others
    // each time, and removing must keep the lookup right for those that remain.
    for (int i = kMany; i-- > 0;) {
        ASSERT_EQ(got(email, &E::GetHeaderField, Text("x-" + std::to_string(i))), "v");
        const Ref<E> found(bundle->FindByHeader(Text("X-UIDL"), Text(std::to_string(i))));
        ASSERT_TRUE(found);
        ASSERT_TRUE(bundle->RemoveEmail(*found));
    }
}

// The message combines nested texts, encoded names, uuencoded data, a file that is called a zip
// but is none, a report and an attached message, so that damage at different places reaches
// different parsers.
TEST(SlowEmail, DamagedMessagesDoNoHarm) {
    const std::string whole = lines(
        "From: =?utf-8?Q?J?= <j@x>|To: a@b, c|" +
        multi("mixed", {multi("related", {multi("alternative", {part("text/plain", "begin 644 a|#86)C|`|end|"), kHtml}),
                                          "Content-ID: <html>|" + kImage}),
                        attached("a.zip"),
                        multi("report", {kPlain, part("message/delivery-status", "Final-Recipient: a"),
                                         part("message/rfc822", kPlain)})}));
    forMutationsOf(whole, [](const std::string& mime) {
        const Ref<E> email = newEmail();
        // Uses load() and ignores its result, since a damaged message may be refused. The calls
        // that follow must cope with what is there.
        load(email, mime);
        for (auto getter : {&E::get_Body, &E::get_Language, &E::get_From}) got(email, getter);
        got(email, &E::GetXml);
        // The result is held just to be released. After the damage there may be no attached
        // message at index 0 at all.
        Ref<E>(email->GetAttachedMessage(0));
        Ref<ClsStringArray>(email->GetDsnFinalRecipients());
        mimeOf(Ref<E>(email->CreateReply()));
        email->ApplyFixups(Text("FixRelated"));
        email->UnzipAttachments();
        email->SetHtmlBody(Text("new"));
        // The one firm demand: after a new body was set, even a damaged message must be writable.
        EXPECT_NE(mimeOf(email), "(false)");
    });
}

}  // namespace
