/*
 * Feeds the parser messages with all kinds of line ends, delimiters, charsets and faulty headers,
 * and compares the resulting trees by their outlines. Many tests also write the message and parse
 * it again, since what was understood once must be understood the same way afterwards. Signed
 * parts are treated apart, as their bytes have to stay exactly as they came. The slow tests at the
 * end use huge, deeply nested and damaged input.
 */
#include "core/containers/ExtPtrArray.h"
#include "mime/entity/Entity.h"
#include "support/AnsiCodePage.h"
#include "support/OwnStack.h"

static const std::string kMixed = "Content-Type: multipart/mixed; boundary=B||";

TEST(MimeParse, LineEndsOfAnyKind) {
    // The envelope line, the preamble and the epilogue leave no trace in the tree, and blanks
    // after a delimiter do not matter.
    const std::string text = "From me|" + kMixed + "preamble|--B|A: 1||a||b|--B  ||no header|--B--|epilogue";
    for (const char* lineEnd : {"\r\n", "\n", "\r"}) {
        for (auto how : {Entity::kBytes, Entity::kText}) {
            EXPECT_EQ(outlineOf(Entity(lines(text, lineEnd), how)), lines("multipart/mixed([a||b], [no header])"));
        }
    }
    // Where line ends are mixed, text and bytes differ: after a CRLF header the bare "\n\n" of a
    // body becomes CRLF only in text. A message that begins with an empty line has no header, so
    // its "a: 1" is body. Binary content keeps each byte in both modes.
    const struct {
        std::string mime, asBytes, asText;
    } cases[] = {
        {"A: 1\r\n\r\na\n\nb", "[a\n\nb]", "[a\r\n\r\nb]"},
        {"A: 1\r\n\r\na\nb", "[a\nb]", "[a\nb]"},
        {"A: 1\n\na\nb\r\n\r\nc", "[a\nb\r\n\r\nc]", "[a\r\nb\r\n\r\nc]"},
        {"A: 1\n\r\na\r\n\r\nb", "[a\r\n\r\nb]", "[a\r\n\r\nb]"},
        {"\r\na: 1\r\n\r\nb", "[a: 1\r\n\r\nb]", "[a: 1\r\n\r\nb]"},
        {"\na: 1\n\nb", "[a: 1\r\n\r\nb]", "[a: 1\r\n\r\nb]"},
        {"A: 1\r\r\nContent-Type: a/b\r\r\n\r\r\nb\r\r\n", "a/b[b\r\n]", "a/b[b\r\n]"},
        {"A: 1\r\r\nContent-Type: a/b\r\r\n\r\r\nb\r\n", "a/b[\r\r\nb\r\n]", "a/b[\r\r\nb\r\n]"},
        {"Content-Type: a/b", "a/b[]", "a/b[]"},
        {"Content-Transfer-Encoding: binary\r\n\r\n\0\n\n\r"s, "[\0\n\n\r]"s, "[\0\n\n\r]"s},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(outlineOf(Entity(c.mime)), c.asBytes);
        EXPECT_EQ(outlineOf(Entity(c.mime, Entity::kText)), c.asText);
    }
}

TEST(MimeParse, BareLineFeedsGiveTheSameTree) {
    const std::string mime = lines(kMixed + "--B||a||--B|Content-Transfer-Encoding: base64||YWJj|ZA==|--B|A: 1|--B|" +
                                       "Content-Type: multipart/signed; boundary=C||--C|B: 2||a|b|--C||sig|--C--|--B|" +
                                       "Content-Type: multipart/a; boundary=D||no|parts|--B--|",
                                   "\n");
    forMutationsOf(mime, [](const std::string& damaged) {
        const std::string text = replacedAll(damaged, "\r", "");
        // Without an empty line, or with one at the very start, there is no proper header to
        // compare.
        if (text.find("\n\n") == std::string::npos || text[0] == '\n') return;
        const Entity bare(text), proper(replacedAll(text, "\n", "\r\n"));
        EXPECT_EQ(outlineOf(bare), outlineOf(proper)) << text;
        // The outline shows decoded bodies only, so the kept source of the signed part is compared
        // separately.
        const auto signedPart = [](const MimeMessage2& root) {
            for (int i = 0; i < root.getNumParts(); ++i)
                if (root.getPart(i)->isMultipartSigned() && root.getPart(i)->getNumParts() > 0)
                    return stringOf(root.getPart(i)->getPart(0)->getSource()->bytes());
            return std::string();
        };
        EXPECT_EQ(signedPart(bare), signedPart(proper)) << text;
    });
}

TEST(MimeParse, Delimiters) {
    // A delimiter inside a line is text as long as others begin a line, but counts if none does,
    // as in "text--B||one--B--". The inner boundary B--1 must not be read as the end of B. Empty
    // parts are dropped, and a body that starts with the closing delimiter stays whole.
    const std::string cases[][2] = {
        {"--B||one x--B|--B-1|--B||two", "([one x--B|--B-1], [two])"},
        {"--B|--B|--B||||--B||one|--B--|--B||behind|--B--", "([one])"},
        {"--B|Content-Type: multipart/a; boundary=\"B--1\"||--B--1||one|--B--1--|--B||two|--B--",
         "(multipart/a([one]), [two])"},
        {"--B||one|--B--junk|more", "([one])"},
        {"--B||x|--B--", "([x])"},
        {"text--B||one--B--", "([one])"},
        {"--B--|--B||behind", "[--B--|--B||behind]"},
        {"no parts", "[no parts]"},
        {"--B|Content-Type: message/rfc822||A: 1||b|--B--", "(message/rfc822[A: 1||b])"},
    };
    for (const auto& c : cases) EXPECT_EQ(outlineOf(Entity(lines(kMixed + c[0]))), lines("multipart/mixed" + c[1]));

    AnsiCodePage ansi(1252);
    // Behind a quoted value the rest is ignored, so "B"-- means B. A value that begins without a
    // quote merely loses its quotes, so B"1"-- means B1--.
    const std::string odd[][2] = {{"=_alternative 1", "=_alternative 1"},
                                  {"b\xE4r", "b\xE4r"},
                                  {"\"B\"--", "B"},
                                  {"B\"1\"--", "B1--"},
                                  {"B\\", "B\\"}};
    for (const auto& [parameter, boundary] : odd) {
        const Entity entity(lines("Content-Type: multipart/a; boundary=" + parameter + "||--" + boundary + "||one|--" +
                                  boundary + "--"));
        EXPECT_EQ(outlineOf(entity), "multipart/a([one])");
        // Odd boundaries must also be written in a form that is parsed alike.
        EXPECT_EQ(outlineOf(Entity(mimeOf(entity))), "multipart/a([one])");
    }
}

TEST(MimeParse, BodiesAndTheirCharsets) {
    // The label is only a first guess. A byte E9 under us-ascii or utf-8 means windows-1252, and
    // so does 93 under iso-8859-1, where it would be a control character. A cut-off letter at the
    // end does not overrule utf-8, though. UTF-16 labels are dropped in effect if the bytes are
    // plain "abc". Attachments and binary parts are not converted, and the 9000 letters show that
    // a late byte counts, too.
    const struct {
        std::string type, encoding, text;
        std::string body, charset;
    } cases[] = {
        {"text/plain; charset=koi8-r", "base64", "0Q==", "я", "koi8-r"},
        {"text/plain; charset=us-ascii", "8bit", "\xE9", "é", "windows-1252"},
        {"text/plain; charset=us-ascii", "8bit", "я", "я", "utf-8"},
        {"text/plain; charset=utf-8", "8bit", "\xE9", "é", "windows-1252"},
        {"text/plain; charset=utf-8", "8bit", "éé\xC3", "éé\xC3", "utf-8"},
        {"text/xml", "8bit", "<?xml version='1.0' encoding='koi8-r'?><a>\xD1</a>",
         "<?xml version='1.0' encoding='koi8-r'?><a>я</a>", "koi8-r"},
        {"text/plain; charset=nosuch", "base64", "6Q==", "é", "windows-1252"},
        {"text/plain; charset=euc-tw", "base64", "6Q==", "é", "windows-1252"},
        {"text/plain; charset=iso-8859-1", "base64", "k2E=", "“a", "windows-1252"},
        {"text/plain; charset=iso-8859-1", "quoted-printable", "=93a", "“a", "windows-1252"},
        {"text/plain; charset=iso-8859-1", "quoted-printable", "=C3=A9 utf-8", "é utf-8", "iso-8859-1"},
        {"text/plain; charset=iso-8859-1", "quoted-printable", "=EF=BB=BF=D1=8F", "\xEF\xBB\xBFя", "iso-8859-1"},
        {"text/plain; charset=utf-16", "quoted-printable", "a=00=E9=00", "aé", "utf-16le"},
        {"text/plain; charset=utf-16", "base64", "YWJj", "abc", "utf-16le"},
        {"text/plain; charset=iso-2022-jp", "7bit", "\x1B$BF|\x1B(B", "日", "iso-2022-jp"},
        {"text/plain", "7bit", "\x1B$BF|\x1B(B", "日", "iso-2022-jp"},
        {"text/plain; charset=us-ascii", "base64", "GyRCRnwbKEI=", "日", "iso-2022-jp"},
        {"text/plain", "7bit", "\x1B[1mbold\x1B(B", "\x1B[1mbold\x1B(B", ""},
        {"text/plain; charset=iso-8859-1", "binary", "\xE9\0"s, "\xE9\0"s, ""},
        {"text/plain", "8bit", std::string(9000, 'a') + "\xE9", std::string(9000, 'a') + "é", "windows-1252"},
        {"text/plain", "8bit", "я", "я", ""},
        {"text/html", "8bit", "<meta charset=\"koi8-r\">\xD1", "<meta charset=\"koi8-r\">я", "koi8-r"},
        {"text/plain; charset=koi8-r\r\nContent-Disposition: Attachment", "8bit", "\xD1", "\xD1", ""},
        {"application/xml; charset=koi8-r", "8bit", "\xD1", "я", "koi8-r"},
        {"application/xop+xml; charset=koi8-r; type=\"text/xml\"", "8bit", "\xD1", "\xD1", ""},
        {"a/b", "quoted-printable", "a\0=41"s, "a\0A"s, ""},
        {"multipart/a; boundary=nowhere", "base64", "6Q==", "é", "windows-1252"},
        {"a/b", "uuencode", "begin 644 a\r\n#86)C\r\n`\r\nend\r\n", "abc", ""},
    };
    for (const auto& c : cases) {
        Entity entity("Content-Type: " + c.type + "\r\nContent-Transfer-Encoding: " + c.encoding + "\r\n\r\n" + c.text);
        EXPECT_EQ(stringOf(entity.getMimeBodyDb()), c.body) << c.type;
        EXPECT_STRCASEEQ(entity.getCharset(), c.charset.c_str()) << c.type;
        // Whatever charset or encoding is chosen for writing, the decoded body must be the same
        // after another parse.
        EXPECT_EQ(stringOf(Entity(mimeOf(entity)).getMimeBodyDb()), c.body) << c.type;
    }
    // Unicode input is UTF-8 already, so the koi8-r label must not be applied to it: the two bytes
    // of я would become two letters.
    EXPECT_EQ(outlineOf(Entity(lines("Content-Type: text/plain; charset=koi8-r||я"), Entity::kUnicode)),
              "text/plain[я]");
    EXPECT_EQ(outlineOf(Entity(lines("Content-Type: text/plain|| <X-HTML>"))), "text/html[ <X-HTML>]");
}

TEST(MimeParse, TextsWithoutATypeKeepTheirBytes) {
    for (const std::string header : {"", "Content-Type: text/plain|", "Content-Type: text/html; charset=us-ascii|"}) {
        // The literal is split because the hex escape would take in the e that follows.
        const std::string mime = mimeOf(Entity(lines("A: 1|" + header + "|Gr\xFC\xDF" + "e")));
        EXPECT_NE(mime.find("\r\n\r\nGr\xFC\xDF"
                            "e"),
                  std::string::npos)
            << mime;
        // A type is written even if the message came without one.
        EXPECT_NE(mime.find("Content-Type: text/"), std::string::npos) << mime;
        EXPECT_EQ(mime.find("flowed"), std::string::npos) << mime;
    }
}

TEST(MimeParse, PartsWithoutAHeaderComeBackAsTheyWere) {
    // These bodies look like headers, but an empty line right after the delimiter says that the
    // part has none. In a digest such a part is a message by default, and the second empty line
    // before "A: 2" is dropped there, while mixed keeps it.
    for (const auto& [type, outline] :
         {std::pair{"mixed", "multipart/mixed([A: 1||one], [|A: 2||two])"},
          {"digest", "multipart/digest(message/rfc822[A: 1||one], message/rfc822[A: 2||two])"}}) {
        const Entity entity(
            lines("Content-Type: multipart/"s + type + "; boundary=B||--B||A: 1||one|--B|||A: 2||two|--B--"));
        EXPECT_EQ(outlineOf(entity), lines(outline));
        EXPECT_EQ(outlineOf(Entity(mimeOf(entity))), lines(outline));
    }
}

TEST(MimeParse, HeadersThatAreNotQuiteRight) {
    // A blank before the colon is ignored, and an unquoted file name reaches to the semicolon
    // without its last blank.
    Entity entity(lines("From : a@x|Content-Disposition: attachment; filename=my report.pdf ; size=1||x"));
    EXPECT_EQ(entity.field("From"), "a@x");
    EXPECT_STREQ(entity.getMimeFilename(), "my report.pdf");
    EXPECT_EQ(outlineOf(Entity(lines("Content-Type: a/b|Content-Disposition: attachment;|filename=\"r.pdf\"||%PDF"))),
              "a/b[%PDF]");
    // A line without a colon ends the header and is already part of the body, so no text is lost.
    EXPECT_EQ(outlineOf(Entity(lines("A: 1|no empty line,|but text"))), lines("[no empty line,|but text]"));
}

TEST(MimeParse, ABodyTellsTheCharsetOfRawHeaders) {
    // Raw header bytes have no label, so the parts are asked in turn: us-ascii tells nothing about
    // D1, and the koi8-r of the next part decides. In HTML the meta element will do.
    const char* const types[] = {"text/plain; charset=us-ascii||a|--B|Content-Type: text/plain; charset=\"koi8-r\"",
                                 "text/html||<meta charset=koi8-r>"};
    for (const std::string type : types) {
        const std::string mime = "Subject: \xD1|" + kMixed + "--B|Content-Type: " + type + "||b";
        for (const char* lineEnd : {"\r\n", "\n"})
            EXPECT_EQ(Entity(lines(mime, lineEnd), Entity::kText).field("subject"), "я");
    }
    Entity entity(
        lines(kMixed + "--B|Content-Type: text/plain; charset=koi8-r||a|--B|Content-Type: a/b; name=\xD1||b"));
    // The charset of one part also serves for the raw name of another.
    EXPECT_STREQ(entity.getPart(1)->m_contentType.m_name.getString(), "я");
}

TEST(MimeParse, SignedBytesAreKeptAndWrittenAsTheyCame) {
    // Everything here is something that writing would tidy up: lower case, extra blanks, bare line
    // feeds and a carriage return at the end.
    const std::string content = "content-type:   a/b\n\nx\n\ny\r";
    for (const char* lineEnd : {"\r\n", "\n"}) {
        for (const std::string protocol : {"", "; protocol=\"application/pgp-signature\""}) {
            const std::string mime = "Content-Type: multipart/signed; boundary=B" + protocol + "||--B|" + content +
                                     "|--B||sig\r\n\r\n|--B--";
            // Read as text after CRLF headers, an ordinary body would have its "\n\n" changed to
            // CRLF; the signed one must not.
            const Entity entity(lines(mime, lineEnd), *lineEnd == '\r' ? Entity::kText : Entity::kBytes);
            ASSERT_EQ(entity.getNumParts(), 2);
            EXPECT_EQ(stringOf(entity.getPart(0)->getSource()->bytes()), content);
            // Only the signed content keeps its source, not the signature.
            EXPECT_FALSE(entity.getPart(1)->getSource());
            const std::unique_ptr<MimeMessage2> copy(entity.cloneMimeMessage());
            // The delimiters are written with CRLF, but the content between them stays as it was,
            // even in a copy.
            EXPECT_NE(mimeOf(*copy).find("--B\r\n" + content + "\r\n--B\r\n"), std::string::npos);
        }
    }
}

TEST(MimeParse, TooManyPartsForTheSizeStayOneBody) {
    // The size decides, not the number: 13000 parts of 14 bytes each are left as one body, while
    // 13000 parts of 109 bytes each are split. In both cases the written message equals the one
    // read.
    for (const auto& [part, numParts] :
         {std::pair{"--B||abcde|"s, 0}, {"--B||" + std::string(100, 'a') + "|", 13000}}) {
        std::string body;
        for (int i = 0; i < 13000; i++) body += part;
        const std::string mime = lines(kMixed + body + "--B--|");
        const Entity entity(mime);
        EXPECT_EQ(entity.getNumParts(), numParts);
        EXPECT_TRUE(mimeOf(entity) == mime);
    }
}

TEST(SlowMimeParse, HostileSizesEndOnASmallStack) {
    std::string nested, xml;
    // Each of the 100000 levels has a boundary of its own, and neither the multiparts nor the XML
    // elements are ever closed.
    for (int i = 0; i < 100000; i++) {
        nested +=
            lines("Content-Type: multipart/mixed; boundary=b" + std::to_string(i) + "||--b" + std::to_string(i) + "|");
        xml += "<mime_message><header/><body><subpart>";
    }
    // Loading, copying, writing and destroying must all manage without a call per level, which
    // would use up the stack.
    runOnOwnStack([&] {
        Entity entity(nested, Entity::kText);
        EXPECT_TRUE(entity.loaded);
        const std::unique_ptr<MimeMessage2> copy(entity.cloneMimeMessage());
        EXPECT_GT(mimeOf(*copy).size(), nested.size());
        StringBuffer asXml;
        EXPECT_TRUE(entity.getMimeXml(asXml, entity.log));
        EXPECT_TRUE(std::unique_ptr<MimeMessage2>(MimeMessage2::createMimeFromXml(asXml, nullptr, false, entity.log)));
        // XML whose elements stay open is refused with null, in contrast to the equally deep XML
        // written above.
        EXPECT_FALSE(MimeMessage2::createMimeFromXml(xml.c_str(), nullptr, false, entity.log));
    });

    EXPECT_FALSE(Entity(std::string(20000001, 'a')).loaded);
    // Nearly each position in the three million dashes starts a match a million dashes long, so a
    // search that compared anew each time would take some 10^12 steps.
    const std::string dashes(1000000, '-');
    EXPECT_TRUE(
        Entity(lines("Content-Type: multipart/a; boundary=" + dashes + "||x" + dashes + dashes + dashes + "x")).loaded);
}

TEST(SlowMimeParse, MutatedInput) {
    const std::string mime =
        lines("From: \"A, \\\"B\" <a@x> (c), g: =?utf-8?Q?J=C3=B6?= <\"j k\"@x>;|To: ä <b@x>|" + kMixed +
              "--B|Content-Type: text/html; name*0*=utf-8'en'%41; name*1=\"=?utf-8?B?YQ==?=\"|"
              "Content-Transfer-Encoding: quoted-printable||<meta charset=koi8-r>=D1=|--B|"
              "Content-Type: multipart/signed; boundary=\"C\"||--C|Content-Disposition: attachment; filename=\"a\\\"\"|"
              "Content-Transfer-Encoding: base64||YWJj|--C--|--B--|");
    StringBuffer xml;
    forMutationsOf(mime, [](const std::string& text) {
        // The length of the text picks the mode, so both get their share and a failure can be
        // repeated from the text alone.
        Entity entity(text, text.size() % 2 ? Entity::kText : Entity::kBytes);
        // Set after loading, this can only affect what is written.
        entity.m_header.m_control.m_emailHeader = true;
        const Entity again(mimeOf(entity));
        // Damaged values must be written so that they neither split into further fields nor
        // swallow the next one.
        EXPECT_EQ(again.getNumHeaderFields(), entity.getNumHeaderFields()) << text;
        StringBuffer out;
        EXPECT_TRUE(entity.getMimeXml(out, entity.log));
        EXPECT_TRUE(entity.getMimeTextUtf8(out, false, entity.log));
    });
    LogNull log;
    // The second round damages the XML of the undamaged message. Its results are not looked at;
    // the reader only has to come to an end.
    Entity(mime).getMimeXml(xml, log);
    forMutationsOf(xml.getString(), [&log](const std::string& text) {
        ExtPtrArray list;
        list.m_ownsObjects = true;
        MimeMessage2::createMultipleFromXml(text.c_str(), nullptr, list, true, log);
    });
}
