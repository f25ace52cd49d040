/*
 * Checks what can be done with a message once it is parsed: reading and changing fields, searching
 * the tree, writing it as MIME, Unicode text or XML, and saving its parts as files. Most tests
 * build a message with multipart() or by hand, change or convert it, and parse the result again,
 * so that an error in writing shows up as a different outline. The tests of XML and Unicode text
 * share the message of mixedBag().
 */
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/EnclosedDir.h"
#include "core/strings/XString.h"
#include "mime/entity/Entity.h"
#include "mime/header/_zvEmailAddress.h"
#include "support/TempDir.h"

// The subtype doubles as the boundary, so multiparts may be nested only if their subtypes differ.
// With "mixed" and the part "A: 1||a" the body is "--mixed|A: 1||a|--mixed--|".
static std::string multipart(const std::string& subtype, const std::vector<std::string>& parts) {
    std::string text = "Content-Type: multipart/" + subtype + "; boundary=" + subtype + "||";
    for (const std::string& part : parts) text += "--" + subtype + "|" + part + "|";
    return lines(text + "--" + subtype + "--|");
}

TEST(MimeEntity, FileNames) {
    // An encoded filename* wins over a plain one in either order, unless its bytes do not fit its
    // charset: %DC alone is no UTF-8, so "Uber" is used. Of two plain ones the first wins. NUL and
    // line ends are dropped from a decoded name, and a missing name is an empty string, not null.
    const char* const cases[][2] = {
        {"filename*0*=utf-8''a%20; filename*1*=b", "a b"},
        {"filename*=utf-8'en'a.exe%00.txt%0D%0A", "a.exe.txt"},
        {"x; FileName = \"b; c\"; filename=d", "b; c"},
        {"filename=Uber; filename*=UTF-8''%C3%9Cber", "Über"},
        {"filename*=UTF-8''%C3%9Cber; filename=Uber", "Über"},
        {"filename*=UTF-8''%DCber; filename=Uber", "Uber"},
        {"size=1", ""},
    };
    for (const auto& c : cases) EXPECT_STREQ(Entity("Content-Disposition: inline; "s + c[0]).getMimeFilename(), c[1]);

    // Quotes, backslashes and commas must be written so that the name is read back as one value:
    // the first of these would otherwise end early and start a second filename.
    for (const char* name : {"a.txt\"; filename=\"b.exe", "ä\"; b", "a\\b", "a,b"}) {
        Entity entity;
        entity.setFilenameUtf8(name, entity.log);
        entity.setContentType("a/b", true, entity.log);
        entity.setNameUtf8(name, entity.log);
        const Entity again(mimeOf(entity));
        EXPECT_TRUE(again.isAttachment());
        EXPECT_STREQ(again.getMimeFilename(), name);
        EXPECT_STREQ(again.m_contentType.m_name.getString(), name);
    }
}

TEST(MimeEntity, FieldsAndWhatIsKnownOfThemStayInStep) {
    Entity entity(
        lines("Content-Type: a/b; name=\"d/n\"; boundary=B; micalg=m|Content-Transfer-Encoding: base64|"
              "Content-Disposition: inline; filename=\"c:\\d\\f\"||YQ=="));
    LogBase& log = entity.log;
    // Both names lose their directories: d/n becomes n, and c:\d\f becomes f.
    entity.makeAttachmentFilenamesRelative(log);
    // A new type keeps the boundary and the name but drops micalg, which belonged to the old type.
    entity.setContentType("Image/PNG", true, log);
    EXPECT_EQ(entity.field("content-type"), "image/png; boundary=\"B\"; name=\"n\"");
    EXPECT_EQ(entity.field("content-disposition"), "inline; filename=\"f\"");
    // Empty settings, in contrast, clear the parameters that were left. An empty disposition
    // removes its field.
    entity.setContentType(MimeMessage2::TypeSettings{"a/c", ""}, log);
    entity.setDisposition("", log);
    // The body was decoded on loading, so without the encoding field it is written as "a", not as
    // "YQ==".
    entity.removeHeaderField("content-transfer-encoding", true, log);
    // A refused charset must leave the type alone; "base64" is the name of an encoding, not of a
    // charset.
    EXPECT_FALSE(entity.setCharset("no-such", log));
    EXPECT_FALSE(entity.setCharset("base64", log));
    EXPECT_EQ(mimeOf(entity), lines("Content-Type: a/c||a"));
    // The blanks around the field name are ignored, and the known charset follows the new field at
    // once: 20866 is the code page of KOI8-R.
    entity.addReplaceHeaderFieldUtf8(" Content-Type ", "text/html; charset=koi8-r", log);
    EXPECT_EQ(entity.getCharsetCodePage(), 20866);

    Entity attachment(lines("Content-Type: text/csv; charset=koi8-r|Content-Disposition: attachment||\xD1"));
    attachment.setNameUtf8("n", log);
    EXPECT_EQ(attachment.field("content-type"), "text/csv; charset=koi8-r; name=\"n\"");
}

TEST(MimeEntity, AllBlindCopiesGo) {
    // The encoded word stands for "<ceo@bank>". It is only the display name, so it must not be
    // taken for the address once it is decoded.
    Entity entity(lines("Bcc: =?utf-8?Q?=3Cceo@bank=3E?= <a@x>|Bcc: b@x"));
    ExtPtrArray list;
    list.m_ownsObjects = true;
    entity.getAndRemoveBccAddresses(list, entity.log);
    ASSERT_EQ(list.getSize(), 2);
    EXPECT_STREQ(static_cast<_zvEmailAddress*>(list.elementAt(0))->m_address.getString(), "a@x");
    EXPECT_EQ(entity.getNumHeaderFields(), 0);
}

TEST(MimeEntity, Searches) {
    // The first HTML part is an attachment, so the search for the body has to pass it by and take
    // the second.
    const std::string alternative = multipart(
        "alternative", {"Content-Type: text/html|Content-Disposition: attachment||no", "Content-Type: text/html||yes"});
    Entity entity(multipart("mixed", {multipart("related", {alternative, "Content-Type: image/png||"})}));
    DataBuffer html;
    EXPECT_TRUE(entity.getHtmlBody(html));
    EXPECT_EQ(stringOf(html), "yes");
    EXPECT_EQ(outlineOf(*entity.getHtmlBodyObject()), "text/html[yes]");
    MimeMessage2* parent = nullptr;
    MimeMessage2* image = entity.findContentType(&parent, "Image/PNG");
    ASSERT_TRUE(image);
    EXPECT_EQ(parent, entity.findMultipartRelated());
    EXPECT_EQ(entity.findByZelvaneObjectId(image->getObjectId()), image);
    // The search begins below the object it is called on, so a multipart/related does not find
    // itself.
    EXPECT_FALSE(parent->findMultipartRelated());
}

TEST(MimeEntity, TellsLayers) {
    // Without further hints, pkcs7-mime counts as encrypted. A signed-data type, a protocol that
    // speaks of a signature or this X-Mailer makes it signed. A PGP signature counts as neither.
    const std::string cases[][2] = {
        {"multipart/signed; protocol=\"application/pkcs7-signature\"", "signed"},
        {"multipart/signed; protocol=\"application/PGP-signature\"", ""},
        {"application/pkcs7-mime; smime-type=signed-data", "signed"},
        {"application/pkcs7-mime; protocol=x-signature", "signed"},
        {"application/x-pkcs7-mime", "encrypted"},
        {"application/x-pkcs7-mime|X-Mailer: A groupwise 7", "signed"},
    };
    for (const auto& c : cases) {
        const Entity entity(multipart("mixed", {"Content-Type: " + c[0] + "||0123"}));
        EXPECT_EQ(entity.containsSignedParts(), c[1] == "signed") << c[0];
        EXPECT_EQ(entity.containsEncryptedParts(), c[1] == "encrypted") << c[0];
    }
}

TEST(MimeWrite, TextGoesBackIntoItsCharsetIfItCan) {
    // The charset stays where it has the letter or, for us-ascii, where é still fits into one
    // byte. Since iso-8859-1 lacks я, the label changes to utf-8 and the bytes D1 8F become
    // "0Y8=". The F of a leading "From " is written as =46.
    const char* const cases[][4] = {
        {"iso-8859-1", "8bit", "é", "charset=iso-8859-1|Content-Transfer-Encoding: 8bit||\xE9"},
        {"us-ascii", "quoted-printable", "From é",
         "charset=us-ascii|Content-Transfer-Encoding: quoted-printable||=46rom =E9"},
        {"iso-8859-1", "base64", "я", "charset=utf-8|Content-Transfer-Encoding: base64||0Y8=|"},
    };
    for (const auto& c : cases) {
        Entity entity("Content-Type: text/html; charset="s + c[0] + "\r\nContent-Transfer-Encoding: " + c[1]);
        entity.setMimeBodyString(c[2]);
        EXPECT_EQ(mimeOf(entity), lines("Content-Type: text/html; "s + c[3]));
    }
}

// A signed multipart usually has two parts, the content and its signature; a third one must not
// get lost in writing.
TEST(MimeWrite, SignedByHandKeepsAllParts) {
    Entity entity("Content-Type: multipart/signed; boundary=B");
    entity.setUseMmMessage(true);
    for (const char* part : {"A: 1||a", "B: 2||b", "C: 3||c"}) entity.addPart(new Entity(lines(part)));
    EXPECT_EQ(mimeOf(entity), lines("Content-Type: multipart/signed; boundary=B||This is a multi-part message in MIME "
                                    "format.||--B|A: 1||a|--B|B: 2||b|--B|C: 3||c|--B--|"));
}

// Each part is awkward in its own way: markup with "]]>", a stateful charset, a raw byte in an
// attachment, or a line of 20000 letters with a NUL at the end. ATreeSurvives asks for part 3 by
// its index, so new parts belong at the end.
static Entity mixedBag() {
    return Entity(multipart(
        "mixed",
        {"Content-Type: text/plain; charset=koi8-r|Content-Transfer-Encoding: 8bit|| \xD1 <&amp;> ]]>|",
         "Content-Type: text/plain; charset=iso-8859-1|Content-Transfer-Encoding: quoted-printable||=E9",
         "Content-Type: text/plain; charset=iso-2022-jp||\x1B$BF}\x1B(B",
         "Content-Type: text/plain; charset=koi8-r|Content-Disposition: attachment; filename*=utf-8''%C3%A4||\xD1",
         "Content-Type: application/soap+xml|Content-Transfer-Encoding: 8bit||<ä/>",
         "Content-Type: image/png|Content-Transfer-Encoding: binary||" + std::string(20000, 'a') + "\n\n\0"s}));
}

TEST(MimeWrite, AsUnicodeTextNothingIsLost) {
    Entity entity = mixedBag();
    StringBuffer text;
    ASSERT_TRUE(entity.getMimeTextUtf8(text, false, entity.log));
    EXPECT_TRUE(text.isValidUtf8());
    EXPECT_TRUE(text.containsSubstring("я"));
    EXPECT_TRUE(text.containsSubstring("<ä/>"));
    // The outline holds the decoded bodies, so equal outlines mean that no text was changed.
    EXPECT_EQ(outlineOf(Entity(text.getString(), Entity::kUnicode)), outlineOf(entity));

    const std::string before = outlineOf(entity);
    entity.convert8Bit(entity.log);
    const std::string mime = mimeOf(entity);
    EXPECT_TRUE(StringBuffer(mime.c_str()).is7bit(0));
    EXPECT_EQ(outlineOf(Entity(mime)), before);
}

TEST(MimeXml, ATreeSurvives) {
    Entity entity = mixedBag();
    for (const auto& field : {std::pair{"From", "\"A \\\"B\\\"\" <a@x>"},
                              {"To", "a@x, B <b@x>, =?utf-8?B?SsO2?= C. <c@x>"},
                              {"X|[1],y", "ä & <b>"}}) {
        entity.addHeaderFieldUtf8(field.first, field.second, entity.log);
    }
    StringBuffer xml;
    ASSERT_TRUE(entity.getMimeXml(xml, entity.log));
    EXPECT_TRUE(xml.isValidUtf8());
    // The wrapping shows that messages are found below other elements, and that the empty one at
    // the end adds nothing to the list.
    xml.replaceFirstOccurance("<mime_message>", "<all><a><mime_message>", false);
    xml.append("</a><mime_message/></all>");
    ExtPtrArray list;
    list.m_ownsObjects = true;
    ASSERT_TRUE(MimeMessage2::createMultipleFromXml(xml, nullptr, list, false, entity.log));
    ASSERT_EQ(list.getSize(), 1);
    Entity copy(mimeOf(*static_cast<MimeMessage2*>(list.elementAt(0))));
    EXPECT_EQ(outlineOf(copy), outlineOf(entity));
    EXPECT_STREQ(copy.getPart(3)->getMimeFilename(), "ä");
    EXPECT_EQ(copy.field("from"), entity.field("from"));
    // Addresses are written anew: names get quotes where they need them, as "C." does for its dot,
    // and a tab follows each comma.
    EXPECT_EQ(copy.field("to"), "<a@x>,\t\"B\" <b@x>,\tJö \"C.\" <c@x>");
    // Characters that an XML element name cannot hold became hyphens, one for one: "X|[1],y" turns
    // into "X--1--y".
    EXPECT_EQ(copy.field("x--1--y"), "ä & <b>");
}

TEST(MimeXml, TextAddsNoFields) {
    LogNull log;
    // Line feeds in an attribute, in the text and in an encoded word (=0A) must not begin a new
    // field, so Subject and x remain the only two.
    const std::unique_ptr<MimeMessage2> entity(
        MimeMessage2::createMimeFromXml("<mime_message><header><subject a='x\nBcc: e'>a\nBcc: "
                                        "e\n\nbody</subject><x>=?8bit?Q?=0ABcc:e?=</x></header><body/></mime_message>",
                                        "mime_message", false, log));
    ASSERT_TRUE(entity);
    EXPECT_EQ(entity->getNumHeaderFields(), 2);
    EXPECT_FALSE(entity->m_header.hasField("Bcc"));
}

TEST(MimeFiles, StayInTheirDirectoryAndApart) {
    std::vector<std::string> parts{
        "Content-Type: text/plain; charset=koi8-r|Content-Disposition: inline; filename=t||\xD1", "A: 1||unnamed"};
    for (const char* name : {"../a.txt", "/x\\a.txt", "..", "d/", "taken"}) {
        parts.push_back("Content-Disposition: attachment; filename=\""s + name + "\"||" + name);
    }
    TempDir temp;
    LogNull log;
    EnclosedDir dir;
    ASSERT_TRUE(dir.open(temp.path("out").c_str(), log));
    // A directory that is not empty now has the name of the last part, so that part cannot be
    // written.
    ASSERT_TRUE(dir.createDir("taken/full", log));
    ExtPtrArraySb paths;
    paths.m_ownsObjects = true;
    // One failure makes the result false, yet the other parts are written and listed. The part
    // without a file name is left out.
    EXPECT_FALSE(Entity(multipart("mixed", parts)).extractPartsToFiles(paths, XString(temp.path("out").c_str()), log));

    // Only the last segment of a name is used, and a second a.txt gets a suffix. Names with
    // nothing usable in them become part_ and the index of the part, counted from 0. The text file
    // has its original KOI8-R byte, not the UTF-8 of the parsed body.
    const char* const expected[][2] = {{"/t", "\xD1"},
                                       {"/a.txt", "../a.txt"},
                                       {"/a_*.txt", "/x\\a.txt"},
                                       {"/part_4.dat", ".."},
                                       {"/part_5.dat", "d/"}};
    ASSERT_EQ(paths.getSize(), 5);
    for (int i = 0; i < 5; i++) {
        EXPECT_TRUE(paths.sbAt(i)->matches(("*out"s + expected[i][0]).c_str(), true)) << paths.strAt(i);
        EXPECT_EQ(TempDir::read(paths.strAt(i)), expected[i][1]);
    }
}
