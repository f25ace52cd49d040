/*
 * Exercises MIME and HTTP headers from loading raw text through editing to writing, and also
 * content types and the tables that link file extensions to types. Most header tests go through a
 * small wrapper that loads text on construction, writes the whole header back, or reads one field
 * as UTF-8. Many of them feed the written text into a second header to prove that nothing was lost
 * or added. One long test runs random edits on a header and on a plain vector side by side and
 * compares the two.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "core/log/_zvLogger.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "mime/header/_zvContentType.h"
#include "mime/header/BoundaryGen.h"
#include "mime/header/MimeHeader.h"
#include "mime/header/MimeTypes.h"
#include "support/AnsiCodePage.h"

using namespace std::string_literals;

namespace {

// The HTTP flag is set before the text is loaded, so loading already runs under it. The text is
// passed with its size, which lets a case contain a zero byte.
struct Header : MimeHeader {
    explicit Header(const std::string& text = "", bool http = false) {
        m_control.m_httpHeader = http;
        loadMimeHeaderText(text.data(), text.size(), nullptr, 0, nullptr, log);
    }
    std::string text(int codePage = 0) {
        StringBuffer out;
        getMimeHeader(out, nullptr, codePage, false, log);
        return out.getString();
    }
    // An absent field gives "(none)", which keeps it apart from a field that is present but empty.
    std::string value(const char* name) const {
        StringBuffer out;
        return getMimeFieldUtf8(name, out) ? out.getString() : "(none)";
    }
    LogNull log;
};

// The count must not be negative, since the loop stops only when it reaches zero.
std::string repeated(const std::string& text, int times) {
    std::string all;
    while (times--) all += text;
    return all;
}

// The number of fields accepted depends on the bytes loaded. 50000 lines of 10 bytes are all kept,
// but the same number of 5-byte lines must yield fewer than 40000 fields.
TEST(MimeHeader, HasNoMoreFieldsThanItsSizeAllows) {
    const auto numFieldsOf = [](const std::string& line) {
        LogNull log;
        MimeHeader header;
        std::string text;
        for (int i = 0; i < 50000; ++i) text += line;
        header.loadMimeHeaderText(text.c_str(), nullptr, 0, nullptr, log);
        return header.getNumFields();
    };
    EXPECT_EQ(numFieldsOf("X-1: one\r\n"), 50000);
    EXPECT_LT(numFieldsOf("a:b\r\n"), 40000);
}

}  // namespace

TEST(MimeField, WritesValues) {
    // These are 100 characters with a space at every tenth position. "Subject: " takes 9, so a
    // break before the space at index 69 gives a first line of 78 characters, and that space
    // starts the continuation line.
    const std::string words = repeated("123456789 ", 9) + "1234567890";
    // With code page 0, text that needs encoding is written as UTF-8. Otherwise the requested code
    // page is used if it can hold the text: "ř" under 1252 goes out as iso-8859-2, and "я" under
    // 1252 as UTF-8. Split parameters are joined before decoding, so "=?utf-8?B?w6" and "Q=?="
    // together give "ä". The shift_jis case matters because the second byte of that character
    // equals a backslash, which must not disturb the quoting.
    const struct {
        const char* name;
        std::string value;
        int codePage;
        std::string written;
    } cases[] = {
        {"Subject", words, 0, words.substr(0, 69) + "\r\n" + words.substr(69)},
        {"Subject", words.substr(0, 69), 0, words.substr(0, 69)},
        {"User-Agent", words, 0, words},
        {"Received", "ä\t" + words, 0, "ä " + words},
        {"Subject", "=?utf-8?B?YWJj?=", 0, "abc"},
        {"Subject", "=?iso-8859-1?Q?=E4?=", 0, "=?utf-8?B?w6Q=?="},
        {"Subject", "ä b", 28591, "=?iso-8859-1?Q?=E4_b?="},
        {"Subject", "ř", 1252, "=?iso-8859-2?Q?=F8?="},
        {"Subject", "я", 1252, "=?utf-8?Q?=D1=8F?="},
        {"Subject", "я", 20866, "=?koi8-r?B?0Q==?="},
        {"Subject", "日", 50220, "=?iso-2022-jp?B?GyRCRnwbKEI=?="},
        {"Subject", "ä", 1200, "=?utf-8?B?w6Q=?="},
        {"Subject", "a", 12000, "a"},
        {"To", "=?utf-8?Q?a?= <a@x>", 0, "=?utf-8?Q?a?= <a@x>"},
        {"From", "Müller, J <j@x>", 28591, "=?iso-8859-1?Q?M=FCller=2C_J?= <j@x>"},
        {"Cc", "a@x, Jö <j@x>", 0, "a@x, =?utf-8?B?SsO2?= <j@x>"},
        {"Content-Location", "http://x/a?v=1.2", 0, "http://x/a?v=1.2"},
        {"Content-Type", "a/b; charset=\"utf-8\";   x=a-b; y=\"c\"; z=\"\"; w=a:b", 0,
         "a/b; charset=utf-8; x=\"a-b\"; y=c; z=\"\"; w=\"a:b\""},
        {"Content-Disposition", "a; filename*0=\"=?utf-8?B?w6\"; filename*1=\"Q=?=\"; b=c", 28591,
         "a; filename=\"=?iso-8859-1?Q?=E4?=\"; b=c"},
        {"Content-Disposition", "a; n=\"=?utf-8?Q?a=22;_n=3D=22b?=\"", 0, "a; n=\"a\\\"; n=\\\"b\""},
        {"Content-Disposition", "a; filename*=\"utf-8''%E2%82%AC.txt\"; b*=c,d", 0,
         "a; filename*=utf-8''%E2%82%AC.txt; b*=\"c,d\""},
        {"Content-Disposition", "a; n=\"ä\\\"\"", 28591, "a; n=\"=?iso-8859-1?Q?=E4=22?=\""},
        {"Content-Disposition", "a; n=\"表\"; m=1", 932, "a; n=\"=?shift_jis?B?lVw=?=\"; m=1"},
    };
    for (const auto& c : cases) {
        Header header;
        header.addMimeField(c.name, c.value.c_str(), false, header.log);
        // Letter case is ignored, so the spelling of charset names and hex digits is not fixed
        // here.
        EXPECT_STRCASEEQ(header.text(c.codePage).c_str(), (c.name + ": "s + c.written).c_str());
    }
}

// Those of RFC 2047, which also hold for the lines around the words.
TEST(MimeField, LinesWithEncodedWordsAreShort) {
    // The name has 181 characters, too many for one line, so it must be split over several encoded
    // words.
    const std::string name = repeated("Größe ", 30) + "Ä";
    for (const auto& [field, value] : {std::pair{"Subject"s, name},
                                       {"From"s, name + " <someone@example.test>"},
                                       {"To"s, name + " <someone@example.test>, " + name + " <another@example.test>"},
                                       {"Content-Disposition"s, "attachment; filename=\"" + name + "\""}}) {
        for (const int codePage : {65001, 28591, 50220}) {
            Header header, again;
            header.addMimeField(field.c_str(), value.c_str(), false, header.log);
            const std::string text = header.text(codePage);
            for (size_t start = 0, end; start < text.size(); start = end + 2) {
                // Without a further line break, find returns npos and min turns it into the end of
                // the text. The step of two then skips the line break, or passes the end and stops
                // the loop.
                end = std::min(text.find("\r\n", start), text.size());
                EXPECT_LE(end - start, 76u) << text;
            }
            // The offset skips the field name, the colon and the space. The folded value is loaded
            // as it stands, and writing it again must give the same text, folds included.
            again.addMimeField(field.c_str(), text.substr(field.size() + 2).c_str(), false, again.log);
            EXPECT_EQ(again.text(codePage), text);
            StringBuffer read(again.value(field.c_str()).c_str());
            // A stored value can still hold encoded words, as the "To" case in WritesValues shows,
            // so it is decoded before it is compared with the original.
            read.qbDecode(again.log);
            EXPECT_EQ(read.getString(), value);
        }
    }
}

TEST(MimeField, EncodesLinesThatCannotFoldOnRequest) {
    const std::string endless(2000, 'a');
    Header header("X: " + endless + "\r\nAuthorization: " + endless);
    // The option travels with the log, not with the header. It is set after loading and still
    // takes effect, because the encoding is chosen while writing.
    header.log.setUncommonOptions("B_ENCODE_FOLD_LONG_HEADERS");
    const std::string text = header.text();
    EXPECT_EQ(text.find("X: =?utf-8?B?"), 0u);
    // Credentials keep their raw form even with the option set, although their line is just as
    // long.
    EXPECT_NE(text.find("Authorization: " + endless), std::string::npos);
    EXPECT_EQ(Header(text).value("X"), endless);
}

// Servers refuse lines of more than 998 bytes.
TEST(MimeField, LongValuesLeaveInEncodedWordsWhenTheyCameSo) {
    // "X: " takes 3 bytes, so 995 characters make a line of exactly 998 bytes and may leave plain,
    // while 996 make 999 and must be encoded. The two halves have 498 and 497 characters in the
    // first round, and the fold between the two encoded words must vanish when they are joined.
    for (const size_t length : {995, 996}) {
        const std::string endless(length, 'a'), half = "=?us-ascii?Q?" + endless.substr(length / 2) + "?=";
        const std::string rest = "=?us-ascii?Q?" + endless.substr(0, length / 2) + "?=";
        const std::string text = Header("X: " + half + "\r\n " + rest).text();
        EXPECT_EQ(text.find("X: =?utf-8?B?") == 0, length == 996) << text;
        EXPECT_EQ(Header(text).value("X"), endless);
        // This value arrives without encoded words, so it leaves unchanged at both lengths, even
        // though its line exceeds the limit.
        const std::string link = "List-Unsubscribe: <https://example.test/" + endless + ">";
        EXPECT_EQ(Header(link).text(), link);
    }
}

TEST(MimeField, NothingAddsAField) {
    const char* const cases[][2] = {
        {"From", "=?x?Q?a?=\r\nBcc: e@e"},        {"To", "a@x\r\n\r\nbody"}, {"Subject", "a\rBcc: e"},
        {"Subject", "=?utf-8?Q?a=0D=0ABcc:_e?="}, {"X\r\nBcc", "e"},         {"Bcc: e\r\nX", "e"},
        {"Content-Type", "a; b=\"\nBcc: e"},      {"Subject", "NAME"}};
    // Mode 0 is a plain header, mode 1 an HTTP header and mode 2 an email header. Each must keep
    // out line breaks hidden in names, values, encoded words and quoted parameters.
    for (int mode = 0; mode < 3; mode++) {
        for (const auto& c : cases) {
            Header header("", mode == 1);
            header.m_control.m_emailHeader = mode == 2;
            header.replaceMimeFieldUtf8(c[0], c[1], header.log);
            // Only the "NAME" case is changed here. Its value is harmless when stored, and the
            // line break arrives through the replacement text, so this path has to remove it too.
            header.replacePattern("NAME", "a\r\nBcc: e", header.log);
            const std::string text = header.text();
            // The header holds a single short field that needs no folding, so any line break in
            // the output would have come from the input.
            EXPECT_EQ(text.find_first_of("\r\n"), std::string::npos) << text;
            EXPECT_FALSE(Header(text).hasField("Bcc")) << text;
        }
    }
}

TEST(MimeHeader, LoadsDamagedText) {
    // Lines may end in CRLF, LF or CR, and an empty line ends the header in each style. A
    // continuation keeps its own white space, so "1" and a tab with "2" become "1\t2". After a
    // Content-Type line ending in a semicolon, a parameter is accepted even without indentation,
    // but "f=g" is dropped because the line before it has no semicolon. A second Content-Type
    // takes the place of the first, and an empty one disappears while an empty "A" stays.
    const std::string cases[][2] = {
        {"A: 1\r\n 2\r\nno colon\r\nB:3\r\n\r\nC: body", "A: 1 2\r\nB: 3"},
        {"From me Mon\nA: 1\n\t2\n\nC: body", "A: 1\t2"},
        {"A: 1\rB: 2\r\rC: body", "A: 1\r\nB: 2"},
        {"A: 1\n\r\nC: body", "A: 1"},
        {"Content-Type: a/b; \r\nc=\"d:e\"\r\nf=g\r\nA: 1;\r\nB: c=d",
         "Content-Type: a/b; c=\"d:e\"\r\nA: 1;\r\nB: c=d"},
        {"A: 1\0x\r\nB: 2"s, "A: 1x\r\nB: 2"},
        {"Content-Type: a/b\r\nA: 1\r\ncontent-type: c/d", "content-type: c/d\r\nA: 1"},
        {"Content-Type:\r\nA:", "A: "},
        {"Ä: =?iso-8859-1?Q?=E4?=\r\nReceived: \xE4", "Ä: =?iso-8859-1?Q?=E4?=\r\nReceived: \xE4"},
        {"\xC4: =?utf-8?Q?a?=", "Ä: a"},
    };
    for (const auto& c : cases) EXPECT_EQ(Header(c[0]).text(), c[1]);
}

TEST(MimeHeader, FindsTheCharsetOfRawBytes) {
    // The cases fix which hint wins for bytes that are not ASCII. Valid UTF-8 beats a charset
    // named in the body, the charset of an encoded word beats the known code page, and the known
    // code page beats a charset name in the text. A name in the text in turn beats the clue: byte
    // FF reads as "я" because the body says Windows-1251, although the clue is koi8-r. Pure ASCII
    // detects nothing and gives 0.
    const struct {
        const char* text;
        int known;
        const char* clue;
        int detected;
        const char* value;
    } cases[] = {
        {"S: a", 1251, "", 0, "a"},
        {"S: я\r\n\r\nwindows-1251", 0, "", 65001, "я"},
        {"S: \xFF\r\n\r\nWindows-1251", 0, "koi8-r", 1251, "я"},
        {"S: \xD1\r\nT: koi8-r\r\n\r\nwindows-1251", 0, "", 20866, "я"},
        {"S: \xD1\r\n\r\nwindows-1258", 0, "koi8-r", 20866, "я"},
        {"S: \xFF\r\nT: koi8-r", 1251, "", 1251, "я"},
        {"S: \xE4\r\nT: =?iso-8859-1?Q?a?=", 1251, "", 28591, "ä"},
        {"S: \x1B$BF|\x1B(B", 0, "", 65001, "日"},
        {"S: \xE4", 0, "", 1252, "ä"},
        {"S: \xC3\xE0\xE4", 0, "", 1252, "Ãàä"},
        {"S: Grüße\xC3", 0, "", 65001, "Grüße\xC3"},
    };
    // The same results are expected under both ANSI code pages, so the fallback to 1252 must not
    // depend on the system setting.
    for (int ansi : {1252, 65001}) {
        AnsiCodePage set(ansi);
        for (const auto& c : cases) {
            Header header;
            header.loadMimeHeaderText(c.text, nullptr, c.known, c.clue, header.log);
            EXPECT_EQ(header.getDetectedCP(), c.detected) << c.text;
            EXPECT_EQ(header.value("s"), c.value) << c.text;
        }
    }
}

TEST(MimeHeader, Edits) {
    // Names differ in case on purpose: "A" and "a" count as the same field in the edits below.
    Header header("A: 1\r\nB: 2\r\na: 3\r\nZVX-P: 4\r\nb: 5\r\nC: x; N = \"a;\\\"b\" ; m=1");
    LogBase& log = header.log;
    StringBuffer out;
    EXPECT_TRUE(header.getSubFieldUtf8("c", "n", out));
    EXPECT_STREQ(out.getString(), "a;\"b");
    const Header response("D: attachment; filename*=UTF-8''%C3%9C.txt; filename=\"U.txt\"");
    // The extended "filename*" wins over the plain "filename", even though both are present.
    EXPECT_TRUE(response.getSubFieldUtf8("d", "filename", out));
    EXPECT_STREQ(out.getString(), "Ü.txt");
    EXPECT_TRUE(header.hasHeaderMatchingUtf8("c", "X;*", true));
    EXPECT_FALSE(header.hasHeaderMatchingUtf8("c", "X;*", false));

    // A blank value removes the field, so "C" is missing from the text checked below.
    header.replaceMimeFieldUtf8("c", " ", log);
    // The new value is read from field 2, the second "a", which this same call removes as a
    // duplicate. The remaining field must still end up with "3".
    header.replaceMimeFieldUtf8("a", header.getMimeField(2)->getValue(), log);
    header.collapseMultiple("b", log);
    header.moveToBottom("A");
    // Unlike the blank value given to "c", this empty one is kept, and the new field goes to the
    // top.
    header.replaceMimeFieldUtf8_a("E", "", true, true, log);
    EXPECT_EQ(header.text(), "E: \r\nB: 2,5\r\nZVX-P: 4\r\na: 3");
    header.removeEmpty();
    header.removeHeadersBeginningWith("zvx-");
    // Added fields overwrite existing ones: "b: 6" replaces "2,5" in place, the later "N" beats
    // the earlier one, and the empty "A" removes "a".
    header.addFrom(Header("N: 1\r\nb: 6\r\nN: 2\r\nA:"), log);
    // This copy only fills gaps. "B" exists and stays 6, "Received" is not taken over, and "M" is
    // appended.
    header.copyMimeHeaderFrom2(Header("B: 7\r\nReceived: r\r\nM: 8"));
    EXPECT_EQ(header.text(), "b: 6\r\nN: 2\r\nM: 8");

    EXPECT_FALSE(Header("Content-Type: text/plain").getAddBoundary(out, log));
    // A multipart type without a boundary gets a new one of 36 characters, which is returned and
    // also stored in the field. The text/plain header above is refused.
    Header multipart("Content-Type: multipart/mixed");
    EXPECT_TRUE(multipart.getAddBoundary(out, log));
    EXPECT_EQ(out.getSize(), 36u);
    EXPECT_EQ(multipart.value("content-type"), "multipart/mixed; boundary="s + out.getString());
}

// No time is measured. Work that grows with the square of the 600000 loaded lines would show as a
// very long run.
TEST(SlowMimeHeader, ManyFieldsStayLinear) {
    std::string text;
    for (int i = 0; i < 200000; i++) text += "A: 1\rContent-Type: a/b\rN" + std::to_string(i) + ": 2\r";
    Header header(text), other(text);
    header.collapseMultiple("a", header.log);
    header.addFrom(other, header.log);
    // One "A", one Content-Type and 200000 distinct "N" fields remain. The many "A" lines of the
    // other header must not add duplicates.
    EXPECT_EQ(header.getNumFields(), 200002);
    const std::string parameters = "Content-Type: a/b" + repeated(";name=value", 1000000);
    // Equal sizes show that none of the million parameters with the same name is dropped.
    EXPECT_EQ(Header(parameters).text().size(), parameters.size());
}

TEST(MimeHeader, HttpValuesStayAsTheyAre) {
    // The value holds a raw non-ASCII letter, something that looks like an encoded word and more
    // text than a mail line takes. An HTTP header must neither encode, decode nor fold it.
    const std::string line = "Location: /ä?q==?utf-8?Q?a?= " + repeated("b ", 50) + "c";
    EXPECT_EQ(Header(line, true).text(), line);
}

TEST(MimeHeader, ALineEndPartsTheWordsOfATextButNotCredentials) {
    Header mail, request("", true);
    mail.addMimeField("Subject", "one\r\ntwo", false, mail.log);
    // A space put in place of the line break would split the base64 token, so here the two parts
    // are joined directly, while the mail subject gets a space.
    request.addMimeField("Authorization", "Basic dXNl\r\ncjpw\n", false, request.log);
    EXPECT_EQ(mail.value("subject") + "|" + request.value("authorization"), "one two|Basic dXNlcjpw");
}

TEST(MimeHeader, HttpRequestsHaveTheOrderOfBrowsers) {
    Header header("X: 1\nDNT: 1\nContent-Type: t\nExpect: e\nCookie: c\nReferer: r\nAccept: a\nContent-Disposition:",
                  true);
    StringBuffer quick, second, third;
    // The cookie line passed in replaces the stored cookie instead of adding a second one.
    header.getHttpQuickRequestHdr(quick, "POST", 0, true, false, "Cookie: d\r\n", header.log);
    header.getMimeHeaderHttp2(second, 0, MimeHeader::kSkipExpect, header.log);
    // The three lines passed in do not come out in argument order: "B" and "C" follow the referer,
    // and "A" comes after them.
    header.getMimeHeaderHttp3(third, 0, "A\r\n", "B\r\n", "C\r\n", true, header.log);
    for (StringBuffer* out : {&quick, &second, &third}) out->replaceAllOccurances("\r\n", "|");
    EXPECT_STREQ(quick.getString(),
                 "Accept: a|Accept-Encoding: gzip|Referer: r|Cookie: d|DNT: 1|X: 1|Content-Disposition: |"
                 "Content-Length: 0|");
    EXPECT_STREQ(second.getString(), "Accept: a|DNT: 1|X: 1|Content-Type: t|Cookie: c|Referer: r|");
    EXPECT_STREQ(third.getString(),
                 "Accept: a|Referer: r|B|C|A|DNT: 1|Expect: 100-continue|X: 1|Content-Disposition: |");
}

TEST(MimeHeader, LogsNoCredentials) {
    // The secret sits in a query, a folded continuation line, a cookie, a key field and the
    // password of a URL. What helps diagnosis stays readable, such as the "Digest" scheme and the
    // user name "a".
    const char* text =
        "GET /?token=secret HTTP/1.1\r\nauthorization: Digest a,\r\n secret\r\nCookie: x secret\r\nA: b\r\n"
        "X-Api-Key: secret\r\nLocation: http://a:secret@b/\r\n";
    StringBuffer out;
    MimeField::appendMaskedHeader(text, out);
    EXPECT_STREQ(out.getString(),
                 "GET /?token=*** HTTP/1.1\r\nauthorization: Digest ***\r\nCookie: ***\r\nA: b\r\n"
                 "X-Api-Key: ***\r\nLocation: http://a:***@b/\r\n");

    _zvLogger log;
    // Verbose logging is on so that the calls below write as much as they can, which gives a leak
    // the best chance to show.
    log.m_verboseLogging = true;
    log.EnterContext("call", false);
    Header header("Proxy-Authorization: secret\r\nSet-Cookie: a=secret", true);
    header.logMimeHeader(log);
    header.getMimeHeaderHttp2(out, 0, MimeHeader::kSkipNothing, log);
    header.replacePattern("a=", "b=", log);
    // The buffer already holds the HTTP/2 header with the real cookie. The check below works only
    // because the log text replaces that content.
    log.getText(out);
    // Finding the masked cookie proves that the header was logged at all, so the missing secret
    // cannot be explained by an empty log.
    EXPECT_TRUE(out.containsSubstring("Set-Cookie: ***"));
    EXPECT_FALSE(out.containsSubstring("secret")) << out.getString();
}

TEST(MimeHeader, ALongOneFindsWhatAShortOneWould) {
    // The fixed seed repeats the same edits on each run, so a failure can be reproduced.
    std::mt19937 random(1);
    Header header;
    bool isEmptying = false;
    std::vector<std::pair<std::string, std::string>> fields;
    const auto firstOf = [&fields](const std::string& name) {
        return std::find_if(fields.begin(), fields.end(), [&](const auto& field) { return field.first == name; });
    };
    for (int round = 0; round < 5000; round++) {
        // Only 150 names are in use, so duplicates are common. The round number makes each value
        // unique, which reveals a lookup that returns the wrong duplicate.
        const std::string name = "N" + std::to_string(random() % 150), value = std::to_string(round);
        const auto isNamed = [&](const auto& field) { return field.first == name; };
        const auto first = firstOf(name);
        switch (random() % 12) {
            case 0:
                header.removeMimeField(name.c_str(), true);
                fields.erase(std::remove_if(fields.begin(), fields.end(), isNamed), fields.end());
                break;
            case 1:
                header.removeMimeField(name.c_str(), false);
                if (first != fields.end()) fields.erase(first);
                break;
            case 2:
                header.moveToBottom(name.c_str());
                // Rotating by one moves the first match to the end and keeps the order of the
                // others, which is what the header must do.
                if (first != fields.end()) std::rotate(first, first + 1, fields.end());
                break;
            case 3:
                header.replaceMimeFieldUtf8(name.c_str(), value.c_str(), header.log);
                if (first == fields.end()) {
                    fields.emplace_back(name, value);
                } else {
                    first->second = value;
                    // The search starts behind the first match, so that one keeps its place with
                    // the new value and only later duplicates go.
                    fields.erase(std::remove_if(first + 1, fields.end(), isNamed), fields.end());
                }
                break;
            case 4:
                header.addMimeField(name.c_str(), value.c_str(), true, header.log);
                fields.emplace(fields.begin(), name, value);
                break;
            default:
                header.addMimeField(name.c_str(), value.c_str(), false, header.log);
                fields.emplace_back(name, value);
        }
        // The name looked up is drawn anew, so edits to one field are also checked for damage to
        // others. Its lower-case "n" checks that case is ignored.
        const std::string wanted = "N" + std::to_string(random() % 150);
        const auto expected = firstOf(wanted);
        ASSERT_EQ(header.value(("n" + wanted.substr(1)).c_str()),
                  expected == fields.end() ? "(none)" : expected->second);
        ASSERT_EQ(header.getNumFields(), static_cast<int>(fields.size()));
        for (int i = 0; round % 16 == 0 && i < header.getNumFields(); i++)
            ASSERT_EQ(header.getMimeField(i)->getName(), fields[static_cast<size_t>(i)].first) << i;
        // Once there are more than 300 fields, random ones are removed until 19 remain: at 21 the
        // flag is still set, and at 20 it is cleared and one last field goes. The header thus
        // moves between long and short.
        while (fields.size() > 300 || (isEmptying && !fields.empty())) {
            isEmptying = fields.size() > 20;
            const auto gone = fields.begin() + static_cast<ptrdiff_t>(random() % fields.size());
            // The index is computed before the erase below, which invalidates the iterator.
            header.removeMimeFieldAtIndex(static_cast<int>(gone - fields.begin()));
            fields.erase(gone);
            // Removing an earlier field shifts the last one, so its name is looked up after each
            // removal. The vector still holds at least 19 fields here, so back() is valid.
            ASSERT_EQ(header.value(fields.back().first.c_str()), firstOf(fields.back().first)->second);
        }
    }
}

TEST(ContentType, IsTakenApartAndRebuilt) {
    // Parts of a split parameter are joined, and only those marked with a star are
    // percent-decoded: "%E4" becomes "ä", while "5% x" keeps its percent sign. If the extended
    // form is not valid in its charset, as with "utf-8''%E4", the plain "name" is used. A bare
    // "Text" becomes text/plain with us-ascii.
    const char* const cases[][2] = {
        {"Multipart/Alternative; boundary=\"A b\"", "multipart/alternative; boundary=\"A b\""},
        {"text/plain;charset = UTF-8", "text/plain; charset=utf-8"},
        {"Text; format=Flowed; delsp=yes", "text/plain; charset=us-ascii; format=flowed; delsp=\"yes\""},
        {"text/plain; format=fixed; charset=base64", "text/plain; charset=us-ascii; format=\"fixed\""},
        {"multipart/related; type=Text/HTML", "multipart/related; type=\"text/html\""},
        {"multipart/report; boundary=b; report-type=r", "multipart/report; report-type=\"r\"; boundary=\"b\""},
        {"a/b; smime-type=S; name=\" x;y=\\\"z \"", "a/b; name=\"x;y=\\\"z\"; smime-type=s"},
        {"a/b; name*0*=iso-8859-1'de'%E4%00%0A; name*1=\"5% x\"", "a/b; name=\"ä 5% x\""},
        {"a/b; name*=utf-8''%C3%A4; name=a", "a/b; name=\"ä\""},
        {"a/b; name*=utf-8''%E4; name=a", "a/b; name=\"a\""},
        {"a/b; p=a b; q=<[[0]]>; r=\"s\"", "a/b; p=\"ab\"; q=\"<[[0]]>\"; r=\"s\""},
        {"a/b; boundary*0*=us-ascii''a%20; boundary*1=b; charset*=''utf-8", "a/b; charset=utf-8; boundary=\"a b\""},
        {"a/b; micalg=\"x; boundary=y\"", "a/b; micalg=\"x; boundary=y\""},
    };
    for (const auto& c : cases) {
        LogNull log;
        _zvCharset charset;
        _zvContentType parsed, copy;
        parsed.loadFromMimeHeaderValue(c[0], charset, log);
        // The value is rebuilt from the copy, so a property that copyFrom missed would be absent
        // from the result.
        copy.copyFrom(parsed);
        StringBuffer out;
        copy.buildMimeHeaderValue(out, charset, true, false);
        EXPECT_STREQ(out.getString(), c[1]);
    }
}

TEST(MimeTypes, BothTablesAnswer) {
    EXPECT_STREQ(zvExtensionToContentType("PDF"), "application/pdf");
    EXPECT_STREQ(zvExtensionToContentType(""), "application/octet-stream");
    EXPECT_STREQ(zvContentTypeToExtension("application/octet-stream"), "dat");
    // Each row takes two entries. With 132 rows the last index is 263, and index 264 must already
    // report the end.
    EXPECT_TRUE(zvMimeMapping(2 * 132 - 1));
    EXPECT_FALSE(zvMimeMapping(2 * 132));
    EXPECT_TRUE(*zvMimeContentType(2 * 198 - 1));
    EXPECT_FALSE(*zvMimeContentType(2 * 198));
    // Letter case matters in this lookup: "jS" and "JS" give different types.
    const char* const cases[][2] = {{"jS", "application/x-javascript"}, {"JS", "text/javascript"}, {"EXE", ""}};
    for (const auto& c : cases) {
        // The buffer starts with old text, so an extension without a type, such as "EXE", must
        // clear it and not just leave it alone.
        StringBuffer type("old");
        zvTypeFromExtension(c[0], type);
        EXPECT_STREQ(type.getString(), c[1]);
    }
}
