/*
 * Turns contents and whole subtrees into coded forms and back: encoded words, encryption,
 * compression, base64 bytes, and values kept as children. A test calls the coding member, compares
 * the stored text or writes and reloads the document, and then calls the reverse member. Calls
 * that must fail come in between, followed by checks that content, children and files are as
 * before. The order within a test matters, since the steps work on the same element and go on from
 * the content that the previous one left.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "xml/XmlObjects.h"

namespace {

// Gives the stored form, in which markup characters are still escaped: a decrypted content shows
// here as "a &amp; b", not as "a & b".
std::string contentOf(const XmlHandle& xml) { return xml->getContentPtr_careful(); }

TEST(ClsXmlCodings, EncodedWords) {
    XmlHandle xml = load("<r>old</r>");
    // The second call runs only if the first returned false, so both must refuse empty bytes; the
    // old content then stays.
    EXPECT_FALSE(xml->QEncodeContent(X("utf-8"), Bytes()) || xml->BEncodeContent(X("utf-8"), Bytes()));
    EXPECT_EQ(contentOf(xml), "old");
    // In the Q form a blank becomes an underscore, and the two characters that delimit an encoded
    // word become =3D and =3F.
    EXPECT_TRUE(xml->QEncodeContent(X(""), Bytes("a b=?")));
    EXPECT_EQ(contentOf(xml), "=?utf-8?Q?a_b=3D=3F?=");
    const std::string longText(500, 'x');
    EXPECT_TRUE(xml->QEncodeContent(X("utf-8"), Bytes(longText)));
    EXPECT_EQ(contentOf(xml), "=?utf-8?Q?" + longText + "?=");
    // DecodeContent appends, so the text that is already in the buffer must still be in front
    // afterwards.
    Bytes out("before ");
    EXPECT_TRUE(xml->DecodeContent(out));
    EXPECT_EQ(out.str(), "before " + longText);
    EXPECT_TRUE(xml->BEncodeContent(X("iso-8859-1"), Bytes("abc")));
    EXPECT_EQ(contentOf(xml), "=?iso-8859-1?B?YWJj?=");
    out.clear();
    EXPECT_TRUE(xml->DecodeContent(out));
    // A content without an encoded word is appended as it is, unescaped, so that "abc" from the
    // step before is followed by "<plain>".
    xml->put_Content(X("<plain>"));
    EXPECT_TRUE(xml->DecodeContent(out));
    EXPECT_EQ(out.str(), "abc<plain>");
}

// Documents are out there in exactly these forms.
TEST(ClsXmlCodings, StoredForms) {
    XmlHandle xml = load("<r>a &amp; b</r>");
    EXPECT_TRUE(xml->EncryptContent(X("pw")));
    EXPECT_EQ(contentOf(xml), "UaE3jBghiEWArrGCztGh9Q==\r\n");
    // A wrong password must be noticed before the content is replaced, or the only copy of the
    // data would be lost.
    EXPECT_FALSE(xml->DecryptContent(X("other")));
    EXPECT_EQ(contentOf(xml), "UaE3jBghiEWArrGCztGh9Q==\r\n");
    EXPECT_TRUE(xml->DecryptContent(X("pw")));
    EXPECT_EQ(contentOf(xml), "a &amp; b");
    EXPECT_TRUE(xml->ZipContent() && xml->get_Cdata());
    EXPECT_EQ(contentOf(xml), "S1RQU0gCAA==\r\n");
    EXPECT_TRUE(xml->UnzipContent());
    // The element is still a CDATA section after ZipContent, so the ampersand is stored bare here
    // and not as a reference.
    EXPECT_EQ(contentOf(xml), "a & b");
}

TEST(ClsXmlCodings, BytesComeBack) {
    TempDir dir;
    // The length 5 is given because the literal begins with a zero byte, where a plain C string
    // would end.
    std::string path = dir.write("bytes", std::string("\0<&>\xFF", 5) + std::string(200, 'y'));
    const std::string bytes = TempDir::read(path);
    // Bit 0 is compression and bit 1 encryption, so 0 to 3 go through the four combinations.
    for (int flags = 0; flags < 4; ++flags) {
        bool compress = flags & 1, encrypt = flags & 2;
        XmlHandle xml = load("<r/>");
        xml->put_ContentUtf8(compress ? "\r\n " : "");
        Bytes out("old");
        // An empty content is no failure: the call succeeds and replaces "old" with nothing. With
        // compression, blanks and line ends count as empty too.
        EXPECT_TRUE(xml->GetBinaryContent(compress, encrypt, X("pw"), out) && out.empty());
        EXPECT_TRUE(xml->SetBinaryContentFromFile(X(path.c_str()), compress, encrypt, X("pw")));
        const std::string content = contentOf(xml);
        // Base64 is broken after 76 characters. The 205 bytes need 276, so there is a first line
        // end at 76; compressed, the run of y may be too short for one.
        EXPECT_TRUE(compress || content.find("\r\n") == 76);
        EXPECT_TRUE(xml->GetBinaryContent(compress, encrypt, X("pw"), out));
        EXPECT_TRUE(out.str() == bytes);
        EXPECT_TRUE(xml->SaveBinaryContent(X(dir.path("copy").c_str()), compress, encrypt, X("pw")));
        EXPECT_TRUE(TempDir::read(dir.path("copy")) == bytes);

        // What doesn't succeed leaves contents and files alone.
        if (encrypt) {
            EXPECT_FALSE(xml->SaveBinaryContent(X(dir.path("copy").c_str()), compress, true, X("other")));
            EXPECT_TRUE(TempDir::read(dir.path("copy")) == bytes);
        }
        EXPECT_FALSE(xml->SetBinaryContentFromFile(X("/no/such/file"), compress, encrypt, X("pw")));
        EXPECT_EQ(contentOf(xml), content);
    }
}

TEST(ClsXmlCodings, WholeTrees) {
    const char* text = "<r a=\"1\">text<x>1</x><y><z/></y></r>";
    XmlHandle xml = load(text);
    // This handle keeps its element alive when ZipTree takes the children away, so y can still be
    // written afterwards.
    XmlHandle y(xml->GetChild(1));
    EXPECT_TRUE(xml->ZipTree() && xml->get_NumChildren() == 0 && xml->get_Cdata());
    EXPECT_EQ(written(y), "<y><z/></y>");
    XmlHandle reread = load(written(xml).c_str());
    EXPECT_TRUE(reread->UnzipTree());
    EXPECT_EQ(written(reread), text);
    EXPECT_FALSE(reread->get_Cdata());
    reread->put_ContentUtf8("no markup");
    // UnzipTree must leave the content alone when the unpacked text is no markup, or UnzipContent
    // after it would have nothing to unpack.
    EXPECT_TRUE(reread->ZipContent() && !reread->UnzipTree() && reread->UnzipContent());
}

// Contents that are nothing of the kind stay, and the caller learns it.
TEST(ClsXmlCodings, DamagedContents) {
    for (const char* content : {"%", "YWJj", "plain text", "AAAA", "S1RQ"}) {
        XmlHandle xml = load("<r><a/></r>");
        xml->put_ContentUtf8(content);
        Bytes out;
        // The three calls run one after the other on the same content, as long as each returns
        // false. "S1RQ" is the beginning of the compressed form in StoredForms, so it stands for
        // data that was cut off.
        EXPECT_FALSE(xml->UnzipContent() || xml->UnzipTree() || xml->DecryptContent(X("pw"))) << content;
        EXPECT_FALSE(xml->GetBinaryContent(true, false, X(""), out) || !out.empty()) << content;
        EXPECT_EQ(contentOf(xml), content);
        EXPECT_EQ(xml->get_NumChildren(), 1);
    }
}

TEST(ClsXmlCodings, ValuesAsChildren) {
    XmlHandle xml = load("<r/>");
    // Line ends, tabs and a blank at the end are what writing and loading could change, so they
    // show whether the value is kept in a protected form.
    const std::string text = "a=\n\r\n\xC3\xA9 \t\r" + std::string(100, 'x') + " ";
    // The name holds a path separator. The same raw name must find the child again after the
    // reload.
    EXPECT_TRUE(xml->serializeSb("a|text", text.c_str()) && xml->serializeSb("empty", ""));
    EXPECT_TRUE(xml->serializeDb("bytes", Bytes(std::string("\0\1", 2))));
    xml->serializeBool("flag", true);
    XmlHandle reread = load(written(xml).c_str());
    StringBuffer out("old");
    EXPECT_TRUE(reread->unserializeSb("a|text", out));
    EXPECT_EQ(std::string(out.getString()), text);
    EXPECT_TRUE(reread->unserializeSb("empty", out) && out.getSize() == 0);
    Bytes bytes("old");
    EXPECT_TRUE(reread->unserializeDb("bytes", bytes));
    EXPECT_EQ(bytes.str(), std::string("\0\1", 2));
    bool flag = false;
    EXPECT_TRUE(reread->unserializeBool("flag", flag) && flag);
    // Asking for a missing value returns false and leaves the variable as it was, so flag is still
    // true.
    EXPECT_FALSE(reread->unserializeBool("none", flag) || !flag || reread->unserializeSb("none", out));
}

}  // namespace
