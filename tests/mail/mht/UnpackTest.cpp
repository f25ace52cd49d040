
/*
 * Writes MHT messages as strings, has them unpacked into a temporary directory and reads the files
 * back to check names, rewritten references and exact bytes. As the body of a part is its index, a
 * file that reads "2" proves that the third part went there. The last two tests take the HTML out
 * of an email object and feed damaged copies to the unpacker and the packer.
 */
#include "core/files/FileSys.h"
#include "core/platform/Portable.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/mht/Packed.h"
#include "support/Mutations.h"

namespace {

// Each part is its header fields; its body is its number.
string related(const string& html, const std::vector<string>& parts, const string& type = "text/html; charset=utf-8") {
    string text = "Content-Type: multipart/related; boundary=B\r\n\r\n--B\r\nContent-Type: " + type +
                  "\r\nContent-Location: http://h/d/page\r\n\r\n" + html;
    for (size_t i = 0; i < parts.size(); ++i) text += "\r\n--B\r\n" + parts[i] + "\r\n\r\n" + std::to_string(i);
    return text + "\r\n--B--\r\n";
}

// With the charset already named, the page can be compared whole: nothing but its references
// changes.
const string kMeta = "<meta charset=utf-8>";

TEST(MhtUnpack, ReferencesLeadToTheirOwnFiles) {
    TempDir dir;
    const string named = "Content-Type: image/png; name=";
    // One counter supplies the suffixes of all clashing names: the second a.png becomes a_1.png,
    // so the part located at a_1.png becomes a_1_2.png. The text cid:1x is no attribute and stays,
    // cid:1.2 is not taken for cid:1, and the unquoted reference gains quotes since its new name
    // has a blank.
    const string mht = related(
        kMeta +
            "<img src=\"cid:1\"><img SRC = 'cid:1.2'><img src=cid:3><a href=\"a_1.png\">cid:1x"
            "<td background=i/q?a&amp;b><img src=\"/d/i/Q\"><style>a{background:url(http://h/d/x%20y)}</style><img "
            "src=\"n\">",
        {named + "a.png\r\nContent-ID: <1>", named + "a.png\r\nContent-ID: <1.2>",
         named + "\"b #.png\"\r\nContent-ID: <3>", "Content-Location: a_1.png", "Content-Location: http://h/d/i/q?a&b",
         "Content-Location: http://h/d/i/Q", "Content-Location: http://h/d/x y", named + "n", named + "page.htm"});
    ClsMht unpacker;
    ASSERT_TRUE(unpacker.UnpackMHT(X(mht), X(dir.dir()), X("page.htm"), X("."))) << lastErrorText(unpacker);
    // Where q and Q are one file, both reads give "4", as the later part became Q_3. That uses up
    // a number, so the part named like the page is then page_4.htm instead of page_3.htm.
    const string upper = TempDir::read(dir.path("q")) == "4" && TempDir::read(dir.path("Q")) == "5" ? "Q" : "Q_3";
    EXPECT_EQ(TempDir::read(dir.path("page.htm")),
              kMeta +
                  "<img src=\"a.png\"><img SRC = 'a_1.png'><img src=\"b %23.png\"><a href=\"a_1_2.png\">cid:1x"
                  "<td background=q><img src=\"" +
                  upper + "\"><style>a{background:url(x%20y)}</style><img src=\"n\">");
    string bodies;
    for (const char* name : {"a.png", "a_1.png", "b #.png", "a_1_2.png"}) bodies += TempDir::read(dir.path(name));
    EXPECT_EQ(bodies + TempDir::read(dir.path(upper == "Q" ? "page_3.htm" : "page_4.htm")), "01238");
}

TEST(MhtUnpack, StyleSheetsOfBrowsersGetPlainNames) {
    TempDir dir;
    const string mht = related(kMeta + "<link href=\"cid:css-1@mhtml.blink\"><img src=\"http://h/con.png\">",
                               {"Content-Location: cid:css-1@mhtml.blink", "Content-Location: http://h/con.png"});
    ClsMht unpacker;
    ASSERT_TRUE(unpacker.UnpackMHT(X(dir.write("a.mht", mht)), X(dir.dir()), X("page.htm"), X(".")))
        << lastErrorText(unpacker);
    // On Windows con is a device name even with an extension, so its first letter moves to U+F063,
    // which still ends in the code 0x63 of c.
    const string image = kIsWindows ? "\uF063on.png" : "con.png";
    EXPECT_EQ(TempDir::read(dir.path("page.htm")),
              kMeta + "<link href=\"cid_css-1@mhtml.blink\"><img src=\"" + image + "\">");
    EXPECT_EQ(TempDir::read(dir.path("cid_css-1@mhtml.blink")) + TempDir::read(dir.path(image)), "01");
}

TEST(MhtUnpack, BytesAndCharsets) {
    // A charset named in the page is kept if it has the letters: Ж becomes the KOI8-R byte F6.
    // Otherwise the page turns into UTF-8 with a new meta element, put before an old one that says
    // iso-8859-1. A frameset gets a head but no body element.
    const struct {
        string html, type, expected;
    } cases[] = {
        {"<meta charset=koi8-r>Ж", "text/html; charset=utf-8", "<meta charset=koi8-r>\xf6"},
        {"<meta charset=koi8-r>\xf6", "text/html", "<meta charset=koi8-r>\xf6"},
        {"<frameset><frame src=a></frameset>", "text/html", "</head><frameset>"},
        {"<html><head></head>\xe9", "text/html; charset=iso-8859-1", "utf-8\"></head><body>é"},
        {"<html><head><meta charset=iso-8859-1></head>Ж", "text/html; charset=utf-8",
         "utf-8\"><meta charset=iso-8859-1></head><body>Ж"},
    };
    for (const auto& c : cases) {
        TempDir dir;
        const string mht = related(
            c.html, {"Content-Type: image/png; name=p\r\nContent-Transfer-Encoding: binary\r\n\r\n" + kPng}, c.type);
        EXPECT_TRUE(ClsMht().UnpackMHT(X(dir.write("a.mht", mht)), X(dir.dir()), X("a.htm"), X("")));
        EXPECT_TRUE(has(TempDir::read(dir.path("a.htm")), c.expected)) << TempDir::read(dir.path("a.htm"));
        // An empty name for the directory of the parts yields html_parts. The trailing 0 is there
        // because the entry brings its own empty line, which puts the number behind the image.
        EXPECT_EQ(TempDir::read(dir.path("html_parts/p")), kPng + "\r\n\r\n0");
    }
}

TEST(MhtUnpack, OtherFilesAreRefused) {
    // One header field before the empty line makes a message, even without HTML. Image bytes that
    // happen to hold an empty line and a tag do not.
    const std::pair<string, bool> cases[] = {
        {string("\xFF\xD8\xFF\xE0\0\x10JFIF\0<x:xmpmeta>\r\n\r\n<a>\0", 30), false},
        {kPng, false},
        {"Only text.\r\n\r\nAnd more.", false},
        {"Content-Type: text/plain\r\n\r\na", true},
        {"Subject: a\r\n\r\n<p>b", true}};
    for (const auto& [bytes, isMht] : cases) {
        TempDir dir;
        ClsMht mht;
        EXPECT_EQ(mht.UnpackMHT(X(dir.write("a.mht", bytes)), X(dir.dir()), X("a.htm"), X("")), isMht) << bytes;
        EXPECT_EQ(FileSys::fileExistsUtf8(dir.path("a.htm").c_str(), nullptr, nullptr), isMht) << bytes;
    }
}

TEST(MhtUnpack, NoNameLeavesTheDirectory) {
    TempDir dir;
    for (const bool isDirect : {false, true}) {
        for (const string& name : {string("../x"), string("..\\x"), string("a/../../x"), string(".."), dir.path("x")}) {
            ClsMht mht;
            mht.put_UnpackDirect(isDirect);
            const bool ok =
                mht.UnpackMHTString(X(related("h", {"Content-Location: " + name, "Content-Location: /i/good?v#f"})),
                                    X(dir.path("in")), X("h.htm"), X("."));
            // With UnpackDirect the path of a location becomes directories, and a name with ".."
            // fails the call; without it only the last segment is used. The part after the odd one
            // is written either way, without its query and fragment.
            if (has(name, "..")) {
                EXPECT_EQ(ok, !isDirect) << name;
            }
            EXPECT_FALSE(FileSys::fileExistsUtf8(dir.path("x").c_str(), nullptr, nullptr)) << name;
            EXPECT_EQ(TempDir::read(dir.path(isDirect ? "in/i/good" : "in/good")), "1");
        }
    }
}

TEST(MhtUnpack, TheHtmlOfAnEmail) {
    TempDir dir;
    const Ref<ClsEmail> email(ClsEmail::createNewCls());
    ASSERT_TRUE(email->SetFromMimeText(X(related("<html><head></head><body x=1><img src=\"cid:1\">é</body>",
                                                 {"Content-Type: image/png; name=a.png\r\nContent-ID: <1>"}))));
    Bytes html;
    EXPECT_TRUE(email->AspUnpack2(X("u_"), X(dir.dir()), X("http://h/t"), false, html));
    // Only the inside of the body element comes back. The closing 0 is the content of the image
    // file.
    EXPECT_EQ(stringOf(html) + TempDir::read(dir.path("u_a.png")), "<img src=\"http://h/t/u_a.png\">é0");
    email->put_UnpackUseRelPaths(false);
    EXPECT_TRUE(email->UnpackHtml(X(dir.dir()), X("m.htm"), X("")));
    string path = between(TempDir::read(dir.path("m.htm")), "src=\"", "\"");
    // An absolute path that does not begin with a slash comes as a file URL, whose start has to go
    // before the file can be read.
    if (path[0] != '/') path.erase(0, strlen("file:///"));
    EXPECT_EQ(TempDir::read(path), "0");
}

TEST(SlowMht, MutatedInput) {
    TempDir dir;
    const string html =
        "<base href=x><style>@import url('a') b;/*c*/b{background:url(c)}</style>"
        "<p style=\"d:url(&quot;e&quot;)\"><img srcset='a 1x,b'><!--[if]><script src=a.js></script>-->"
        "<link rel=stylesheet href=s><img src='cid:1' onx=\"&#x6a\"><a href=# onmouseover=\"'a.png'\"><frame src=f>";
    const string mht = related(html, {"Content-ID: <1>", "Content-Location: http://h/d/a.js"});
    ClsMht packer;
    packer.put_BaseUrl(X(dir.dir()));
    Mutations damaged(3000, "<>&\"'=;/");
    for (int i = 0; damaged.next(); ++i) {
        const string text = damaged.copyOf(i % 2 ? html : mht);
        X out;
        // Three and four share no factor, so each of the branches below meets both settings.
        packer.put_UseCids(i % 3);
        if (i % 2 == 0) packer.UnpackMHTString(X(text), X(dir.path("out")), X("h"), X(""));
        if (i % 4 == 1) packer.HtmlToMHT(X(text), out, nullptr);
        if (i % 4 != 3) continue;
        EXPECT_TRUE(packer.HtmlToEML(X(text), out, nullptr));
        EXPECT_FALSE(has(Packed(out).html, "<script ")) << text;
        EXPECT_FALSE(has(Packed(out).html, "<script>")) << text;
    }
}

}  // namespace
