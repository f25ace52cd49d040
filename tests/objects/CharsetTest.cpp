#include <gtest/gtest.h>
#ifndef _WIN32
#include <sys/fsuid.h>
#endif
#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsCharset.h"
#include "support/Hex.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

using X = XString;
using namespace std::string_literals;

void setCharsets(ClsCharset& c, const char* from, const char* to) {
    EXPECT_TRUE(c.put_FromCharset(X(from)));
    EXPECT_TRUE(c.put_ToCharset(X(to)));
}

TEST(Charset, KnowsNames) {
    ClsCharset c;
    X name;
    EXPECT_FALSE(c.put_ToCharset(X("klingon")) || c.put_FromCharset(X("klingon")) || c.put_AltToCharset(X("klingon")));
    c.get_ToCharset(name);
    EXPECT_STREQ(name.getUtf8(), "utf-8");
    const TempDir dir;
    const X in(dir.write("in", "a").c_str()), out(dir.path("out").c_str());
    DataBuffer bytes;
    EXPECT_FALSE(c.ConvertFile(in, out) || c.ConvertHtmlFile(in, out) || c.ConvertFromUnicode(X("a"), bytes) ||
                 c.WriteStringToFile(X("a"), out, X("klingon")) || XString("a").saveToFile(out.getUtf8(), "klingon"));
    EXPECT_EQ(TempDir::read(out.getUtf8()), "");
    EXPECT_TRUE(c.put_ToCharset(X("utf-8")));
    EXPECT_TRUE(c.put_FromCharset(X("utf-8")));
    EXPECT_TRUE(c.ConvertFile(in, out));
    EXPECT_FALSE(c.get_AltToCharset(name));
    EXPECT_TRUE(c.put_AltToCharset(X("latin1")));
    EXPECT_TRUE(c.get_AltToCharset(name));
    EXPECT_STREQ(name.getUtf8(), "iso-8859-1");
    EXPECT_EQ(c.CharsetToCodePage(X(" utf-8\t")), 65001);
    EXPECT_EQ(c.CharsetToCodePage(X("klingon")), 0);
    EXPECT_TRUE(c.CodePageToCharset(65001, name));
    EXPECT_STREQ(name.getUtf8(), "utf-8");
    EXPECT_FALSE(c.CodePageToCharset(-1, name));
}

TEST(Charset, ConvertsBytes) {
    static const struct {
        const char* from;
        const char* to;
        int errorAction;
        std::string in, out;
        bool ok;
    } cases[] = {
        {"utf-8", "us-ascii", 0, "a\xC3\xA9", "a", false},
        {"utf-8", "us-ascii", 1, "a\xC3\xA9", "a??", false},
        {"utf-8", "us-ascii", 2, "a\xC3\xA9", "a&#xC3A9;", false},
        {"utf-8", "iso-8859-1", 6, "\xC3\xA9\xD0\x96", "\xE9\xB6", false},
        {"utf-8", "us-ascii", 7, "a\xC3\xA9", "a\xC3\xA9", false},
        {"windows-1252", "utf-8", 0, "A\0B\0"s, "AB", true},
        {"utf-16", "utf-8", 0, "A\0B\0"s, "AB", true},
        {"utf-8", "windows-1252", 0,
         "Gr\xFC\xDF"
         "e",
         "Gre", true},
        {"utf-8", "windows-1252", 2, "\xFC.", "&#xFC;.", true},
        {"shift_jis", "utf-8", 0, "a\x93", "a", true},
        {"us-ascii", "utf-8", 0, "a\xFC", "a", true},
        {"euc-kr", "utf-8", 0, "\x81\x41", "갂", true},
        {"euc-kr", "euc-kr", 0, "\x81\x41", "\x81\x41", true},
        {"utf-32", "utf-8", 0, "a\0\0\0b"s, "a", true},
        {"utf-16", "utf-8", 0, "a\0b"s, "a", true},
        {"utf-16", "utf-8", 0, "\x3D\xD8\x61\0"s, "a", true},
        {"utf-16", "utf-16be", 1, "\x61\0\0\xDE\x3D\xD8\0\xDE"s, "\0\x61??\xD8\x3D\xDE\0"s, true},
        {"utf-8", "utf-16", 0, "b\xED\xA0\xBD\xED\xB8\x80\xED\xA0\xBD", "b\0\x3D\xD8\0\xDE"s, true},
        {"utf-8", "utf-32", 0, "\xED\xB8\x80\x61", "a\0\0\0"s, true},
    };
    for (const auto& c : cases) {
        ClsCharset charset;
        setCharsets(charset, c.from, c.to);
        charset.put_ErrorAction(c.errorAction);
        charset.SetErrorString(X("??"), X("utf-8"));
        charset.put_AltToCharset(X("iso-8859-5"));
        DataBuffer out;
        out.append("old", 3);
        EXPECT_EQ(charset.ConvertData(Bytes(c.in), out), c.ok) << c.from << c.errorAction;
        EXPECT_EQ(stringOf(out), c.out) << c.to << c.errorAction;
    }

    ClsCharset c;
    setCharsets(c, "utf-16", "windows-1252");
    c.put_SaveLast(true);
    X text;
    DataBuffer out;
    EXPECT_TRUE(c.ConvertToUnicode(Bytes("\xFF\xFE\xAC\x20"s), text));
    EXPECT_STREQ(text.getUtf8(), "\xE2\x82\xAC");
    EXPECT_TRUE(c.ConvertToUnicode(Bytes("\xFE\xFF\x20\xAC"s), text));
    EXPECT_STREQ(text.getUtf8(), "\xE2\x82\xAC");
    EXPECT_TRUE(c.ConvertFromUnicode(text, out));
    EXPECT_EQ(stringOf(out), "\x80");
    c.get_LastOutputAsQP(text);
    EXPECT_STREQ(text.getUtf8(), "=80");
    EXPECT_FALSE(c.ConvertFromUtf16(Bytes("\x16\x04"), out));
    c.get_LastInputAsHex(text);
    EXPECT_STREQ(text.getUtf8(), "1604 ");
    EXPECT_TRUE(c.ConvertToUtf16(Bytes("a\0"s), out));
    EXPECT_EQ(stringOf(out), "a\0"s);
    EXPECT_TRUE(c.ConvertFromUtf16(out, out));
    EXPECT_TRUE(c.put_FromCharset(X("ascii")));
    EXPECT_TRUE(c.ConvertToUtf16(out, out));
    EXPECT_EQ(stringOf(out), "a\0"s);
}

TEST(Charset, ChecksBytes) {
    static const struct {
        const char* charset;
        std::string bytes;
        bool valid;
    } cases[] = {{"utf-8", "\xC3\xA9", true},
                 {"utf-8", "a\xE9", false},
                 {"utf-8", "%PDF-1.4\xE9", false},
                 {"shift_jis", "\x93\xFA", true},
                 {"shift_jis", "\x93", false},
                 {"us-ascii", "\xE9", false},
                 {"euc-kr", "\xB0\xA1", true},
                 {"euc-kr", "\x81\x41", false},
                 {"utf-16", "\x3D\xD8\x00\xDE"s, true},
                 {"klingon", "a", false},
                 {"utf-16", "\x3D\xD8\x61\x00"s, false},
                 {"utf-16", "\xFE\xFF\xDE\x00"s, false},
                 {"utf-8", "a\xED\xA0\xBD", false},
                 {"iso-2022-jp", "\x1B$B$", false},
                 {"iso-2022-jp", "\x1B$B$\"", true},
                 {"iso-2022-kr", "\x0E!", false}};
    TempDir dir;
    ClsCharset c;
    for (const auto& t : cases) {
        EXPECT_EQ(c.VerifyData(X(t.charset), Bytes(t.bytes)), t.valid) << t.charset << t.bytes.size();
        X path(dir.write("x", t.bytes).c_str());
        EXPECT_EQ(c.VerifyFile(X(t.charset), path), t.valid) << t.charset << t.bytes.size();
    }
}

TEST(Charset, ConvertsFiles) {
    static const struct {
        const char* from;
        const char* to;
        std::string in, out;
        bool withMark;
    } cases[] = {
        {"utf-8", "utf-16", "a\xC3\xA9",
         "\xFF\xFE"
         "a\0\xE9\0"s,
         true},
        {"utf-8", "utf-16", "a", "a\0"s, false},
        {"utf-8", "utf-8",
         "\xEF\xBB\xBF"
         "a",
         "\xEF\xBB\xBF"
         "a",
         true},
        {"utf-8", "utf-8",
         "\xEF\xBB\xBF"
         "a",
         "a", false},
        {"utf-16", "utf-16", "\xFE\xFF\0a"s,
         "\xFF\xFE"
         "a\0"s,
         true},
        {"utf-16be", "utf-32", "\0a"s, "\xFF\xFE\0\0a\0\0\0"s, true},
        {"windows-1252", "utf-8", "a\0\0\xE9\0"s, "a\0\0\xC3\xA9\0"s, false},
        {"us-ascii", "utf-8", "a\0b"s, "a\0b"s, false},
        {"utf-32", "utf-16", "a\0\0\0\0\0\0\0b\0\0\0"s, "a\0\0\0b\0"s, false},
    };
    TempDir dir;
    X in, out(dir.path("out").c_str());
    for (const auto& t : cases) {
        ClsCharset c;
        setCharsets(c, t.from, t.to);
        in.setFromUtf8(dir.write("in", t.in).c_str());
        EXPECT_TRUE(t.withMark ? c.ConvertFile(in, out) : c.ConvertFileNoPreamble(in, out));
        EXPECT_EQ(TempDir::read(dir.path("out")), t.out) << t.from << " to " << t.to;
    }
    EXPECT_FALSE(ClsCharset().ConvertFile(X("/dev/null/nowhere/x"), out));

    // A file that would lack letters isn't written, unless something stands for them.
    ClsCharset c;
    setCharsets(c, "utf-8", "us-ascii");
    in.setFromUtf8(dir.write("in", "a\xC3\xA9").c_str());
    EXPECT_FALSE(c.ConvertFile(in, in));
    EXPECT_FALSE(c.WriteStringToFile(X("a\xC3\xA9"), in, X("us-ascii")));
    EXPECT_EQ(TempDir::read(dir.path("in")), "a\xC3\xA9");
    c.put_ErrorAction(2);
    EXPECT_TRUE(c.ConvertFile(in, in));
    EXPECT_EQ(TempDir::read(dir.path("in")), "a&#xC3A9;");
    // Bytes that are no character don't keep the others from being converted.
    setCharsets(c, "utf-8", "windows-1252");
    for (const int errorAction : {0, 7}) {
        in.setFromUtf8(dir.write("in", "a\xC3\xA9\xFC.").c_str());
        c.put_ErrorAction(errorAction);
        EXPECT_TRUE(c.ConvertFile(in, in));
        EXPECT_EQ(TempDir::read(dir.path("in")), errorAction ? "a\xE9\xFC." : "a\xE9.");
    }
}

// Beyond ten million bytes a file goes through in pieces. Whatever the text, they join without a seam.
TEST(SlowCharset, ConvertsLargeFiles) {
    static const struct {
        const char* charset;
        const char* line;
        int count;
    } cases[] = {
        {"utf-8", "a\xE6\x97\xA5\xC3\xA9\xF0\x9F\x98\x80", 1000001},
        {"utf-16", "a\xE6\x97\xA5\xF0\x9F\x98\x80", 1300001},
        {"shift_jis", "a\xE6\x97\xA5\xE6\x9C\xAC, ", 1600001},
        {"iso-2022-jp", "\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E\n", 900001},
        {"iso-2022-jp", "\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E", 1800001},
    };
    TempDir dir;
    const std::string name = dir.path("x");
    X path(name.c_str());
    for (const auto& t : cases) {
        std::string text;
        for (int i = 0; i < t.count; ++i) text += t.line;
        DataBuffer bytes;
        X(text.c_str()).getConverted(t.charset, bytes);
        ASSERT_GT(bytes.getSize(), 10000000u);
        ASSERT_TRUE(bytes.saveToFileUtf8(name.c_str(), nullptr));
        ASSERT_EQ(chmod(name.c_str(), 0640), 0);

        ClsCharset c;
        setCharsets(c, t.charset, "utf-8");
        EXPECT_TRUE(c.ConvertFileNoPreamble(path, path));
        EXPECT_TRUE(TempDir::read(name) == text) << t.charset;
        struct stat info;
        EXPECT_EQ(stat(name.c_str(), &info), 0);
        EXPECT_EQ((info.st_mode & 0777), 0640);

        setCharsets(c, "utf-8", t.charset);
        X out(dir.path("out").c_str());
        EXPECT_TRUE(c.ConvertFileNoPreamble(path, out));
        EXPECT_TRUE(c.VerifyFile(X(t.charset), out));
        X back;
        EXPECT_TRUE(c.ReadFileToString(out, X(t.charset), back));
        EXPECT_TRUE(text == back.getUtf8()) << t.charset;
    }
}

TEST(SlowCharset, CopiesLargeFilesThatNeedNoConversion) {
    static const struct {
        const char* from;
        const char* to;
        const char* start;
        const char* line;
    } cases[] = {{"iso-2022-kr", "iso-2022-kr", "\x1B$)C",
                  "\x0E"
                  "0!\x0F\n"},
                 {"windows-1252", "utf-8", "%PDF-1.4\n", "\xE9\n"}};
    TempDir dir;
    for (const auto& t : cases) {
        std::string bytes = t.start;
        while (bytes.size() < 10000000) bytes += t.line;
        X path(dir.write("x", bytes).c_str());
        ClsCharset c;
        setCharsets(c, t.from, t.to);
        EXPECT_TRUE(c.ConvertFileNoPreamble(path, path));
        EXPECT_TRUE(TempDir::read(dir.path("x")) == bytes) << t.from;
#ifndef _WIN32
        // Where the directory takes no new files, this one itself is overwritten.
        chmod(path.getUtf8(), 0666);
        chmod(dir.dir().c_str(), 0555);
        setfsuid(65534);  // for this thread's files only; root may write all
        EXPECT_TRUE(c.ConvertFileNoPreamble(path, path));
        setfsuid(geteuid());
        chmod(dir.dir().c_str(), 0700);
        EXPECT_TRUE(TempDir::read(dir.path("x")) == bytes) << t.from;
#endif
    }
}

TEST(Charset, ConvertsHtml) {
    ClsCharset c;
    setCharsets(c, "utf-8", "utf-8");
    const std::string page =
        "<html><head><meta http-equiv=\"content-type\" content=\"text/html; "
        "charset=windows-1252\"></head><body>\x80</body></html>";
    const std::string converted =
        "<html><head><META http-equiv=\"Content-Type\" "
        "content=\"text/html;charset=utf-8\"></head><body>\xE2\x82\xAC</body></html>";
    DataBuffer out;
    EXPECT_TRUE(c.ConvertHtml(Bytes(page), out));
    EXPECT_EQ(stringOf(out), converted);
    TempDir dir;
    X path(dir.write("x", page).c_str()), charset;
    EXPECT_TRUE(c.GetHtmlFileCharset(path, charset));
    EXPECT_STREQ(charset.getUtf8(), "windows-1252");
    EXPECT_FALSE(c.GetHtmlCharset(Bytes("<p>"), charset));
    EXPECT_TRUE(c.ConvertHtmlFile(path, path));
    EXPECT_EQ(TempDir::read(dir.path("x")), converted);
    dir.write("x", "");
    EXPECT_FALSE(c.ConvertHtmlFile(path, path));
}

TEST(Charset, DecodesAndEncodesReferences) {
    ClsCharset c;
    DataBuffer out;
    EXPECT_TRUE(c.HtmlEntityDecode(Bytes("\xC3\xA9&eacute;&#8364;&lt;"), out));
    EXPECT_EQ(stringOf(out), "\xC3\xA9\xC3\xA9\xE2\x82\xAC<");
    c.put_ToCharset(X("windows-1252"));
    EXPECT_TRUE(c.HtmlEntityDecode(Bytes("\xC3\xA9&eacute;&#8364;&#1078;\xF0\x9F\x98\x80"), out));
    EXPECT_EQ(stringOf(out), "\xE9\xE9\x80&#1078;&#128512;");

    TempDir dir;
    X path(dir.write("x", "<meta charset=iso-8859-5>\xB6&#x416;").c_str());
    c.put_ToCharset(X("utf-16be"));
    EXPECT_TRUE(c.HtmlEntityDecodeFile(path, path));
    const std::string decoded = TempDir::read(dir.path("x"));
    EXPECT_EQ(decoded.substr(0, 4), "\xFE\xFF\0<"s);
    EXPECT_EQ(decoded.substr(decoded.size() - 4), "\x04\x16\x04\x16"s);

    X text;
    const X mixed("a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80");
    c.EntityEncodeDec(mixed, text);
    EXPECT_STREQ(text.getUtf8(), "a&#233;&#8364;&#128512;");
    EXPECT_TRUE(c.HtmlDecodeToStr(text, text));
    EXPECT_TRUE(text.equalsX(mixed));
    c.EntityEncodeHex(mixed, text);
    EXPECT_STREQ(text.getUtf8(), "a&#xe9;&#x20ac;&#x1f600;");
    c.UrlDecodeStr(X("a+b%3D"), text);
    EXPECT_STREQ(text.getUtf8(), "a b=");
}

}  // namespace
