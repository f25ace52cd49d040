// What is read from responses and written into commands, without a server.

#include <algorithm>

#include "core/log/LogNull.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mail/imap/ImapClient.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mail/imap/parse/ImapResponses.h"
#include "mail/imap/parse/ImapResultSet.h"

namespace {

// Splits a text into entries as a client does with what it reads: lines and literals are added to
// one entry until a line comes that announces no literal.
struct Response : ImapResultSet {
    explicit Response(std::string_view wire) {
        begin("t");
        for (bool goesOn = false; !wire.empty();) {
            // Keeps the line break. If there is none, substr cuts the length down to what is left,
            // so broken input ends the loop too.
            const std::string line(wire.substr(0, std::min(wire.find("\r\n"), wire.size()) + 2));
            wire.remove_prefix(line.size());
            // Behind a literal the same entry goes on, and no new one may begin.
            if (!goesOn) beginEntry();
            appendLine(Bytes(line));
            const int64_t size = announcedLiteralSize(line);
            if (!(goesOn = size >= 0)) continue;
            // The announced size may exceed the remaining text, above all after a mutation; then
            // the literal is simply shorter.
            const std::string literal(wire.substr(0, static_cast<size_t>(size)));
            addLiteral()->append(Bytes(literal));
            wire.remove_prefix(literal.size());
        }
    }
};

const std::string kText = R"(("text" "plain" ("charset" "utf-8") NIL NIL "7bit" 5 1 NIL NIL NIL NIL))";

std::string file(const std::string& type, const std::string& parameters, const std::string& disposition = "NIL") {
    return "(" + type + " " + parameters + R"( NIL NIL "base64" 12 NIL )" + disposition + " NIL NIL)";
}
// The boundary holds a parenthesis, so a reader that counts them inside quoted strings loses its
// place.
std::string multipart(const std::string& subType, const std::string& children) {
    return "(" + children + " \"" + subType + R"-(" ("boundary" "b)") ("inline" ("filename" "x")) NIL NIL))-";
}
// The lone parenthesis in the envelope is a trap of the same kind.
std::string message(const std::string& structure) {
    return R"(("message" "rfc822" NIL NIL NIL "7bit" 9 (NIL "(" NIL) )" + structure + " 3 NIL NIL NIL NIL)";
}

// Expected is the part to fetch, then number and name of the attachments: "1 2=a.pdf" means text
// in part 1 and a file in part 2. With more than one text at the top no single part will do, so
// the first field is empty. Images inside "related" belong to the text and aren't listed. An
// encrypted or signed message that is a single part is no attachment unless it has a name of its
// own, such as invoice.xml.p7m.
TEST(ImapStructure, TellsAttachmentsFromText) {
    const std::string pdf = file(R"("application" "pdf")", R"(("name" "a.pdf"))");
    const std::string png = file(R"("image" "png")", "NIL", R"(("inline" ("filename" "i.png")))");
    // Puts the given parameters into an attachment, to test how its name is read: as a literal
    // with parentheses, in pieces, or encoded. Where both forms exist, "filename*" wins over
    // "filename".
    const auto named = [](const std::string& parameters) {
        return multipart("mixed", kText + file(R"("image" "gif")", "NIL", "(\"attachment\" (" + parameters + "))"));
    };
    const auto secured = [](const char* parameters) { return file(R"("application" "pkcs7-mime")", parameters); };
    std::string messages = kText, multiparts = kText;
    // Embedded messages 500 deep are still read as one part, while multiparts nested as deep are
    // reported as broken.
    for (int i = 0; i < 500; ++i) messages = message(messages), multiparts = multipart("mixed", multiparts);
    // The part to fetch for the text alone, and the attachments.
    const std::pair<std::string, const char*> cases[] = {
        {kText, ""},
        {multipart("mixed", kText + pdf), "1 2=a.pdf"},
        {multipart("mixed", multipart("alternative", kText + kText) + kText), "1 2="},
        {multipart("mixed", multipart("related", kText + png) + png), "1 2=i.png"},
        {multipart("mixed", multipart("mixed", kText + pdf) + png), "1 1.2=a.pdf 2=i.png"},
        {multipart("mixed", kText + kText + pdf), " 3=a.pdf"},
        {multipart("mixed", kText + messages + pdf), " 3=a.pdf"},
        {named("\"filename\" {13}\r\n) FLAGS (\"{5}"), "1 2=) FLAGS (\"{5}"},
        {named(R"("filename" "=?x\"\\")"), R"(1 2==?x"\)"},
        {named(R"("filename*0*" "iso-8859-1''gr%FC" "filename*1" "n")"), "1 2=grün"},
        {named(R"("filename" "grun" "filename*" "utf-8''gr%C3%BCn")"), "1 2=grün"},
        {multiparts, "broken"},
        {secured("NIL"), ""},
        {secured(R"(("name" "smime.p7m"))"), ""},
        {secured(R"(("name" "invoice.xml.p7m"))"), " 1=invoice.xml.p7m"},
        {multipart("mixed", kText + secured(R"(("name" "smime.p7m"))")), "1 2=smime.p7m"},
    };
    for (const auto& [structure, expected] : cases) {
        LogNull log;
        // The structure stands between other items, so that its end must be found correctly for
        // the UID to be read.
        const Response response("* 2 EXISTS\r\n* 7 FETCH (MODSEQ (1) BODYSTRUCTURE " + structure +
                                " UID 4000000000)\r\nt OK\r\n");
        const std::vector<ImapMsgSummary> found = parseMultipleSummaries(response, log);
        ASSERT_EQ(found.size(), 1u);
        // 4000000000 doesn't fit into a signed 32-bit number.
        EXPECT_TRUE(found[0].isAbout({4000000000u, true})) << expected;
        // One of the file names contains the text FLAGS, which must not be taken for the item.
        EXPECT_FALSE(found[0].hasFlags) << expected;
        std::string seen = found[0].structureIsBroken ? "broken" : found[0].choosePartToFetch();
        for (const ImapMsgPart& part : found[0].attachments) seen += " " + part.part + "=" + part.filename;
        EXPECT_EQ(seen, expected);
    }
}

// One response for all readers, with traps in it: the LSUB name is a literal with quotes and a
// backslash that must stay as they are, and the name in the STATUS line contains "(MESSAGES 9)",
// though the true count is 12.
const std::string kOthers = lines(
    R"-(* LIST (\Noselect \Marked) "/" "a \"b\"/"|* LSUB () NIL {4}|"x\"|* LIST () "/" Entw&APw-rfe|* SEARCH 3 4294967295 1|)-"
    R"-(* THREAD (2)(3 6 (4 23)(44))|* STATUS "a (MESSAGES 9)" (UNSEEN 1 MESSAGES 12)|* QUOTAROOT Entw&APw-rfe "r\""|)-"
    R"-(* QUOTA "r\"" (STORAGE 10 512)|* 4 FETCH (UID 9 FLAGS (\Seen a<b))|* 5 EXPUNGE|t OK [APPENDUID 7 8] done|)-");

// Runs the readers one after another over the same response and joins what they find. The exact
// test compares the text; the mutation test just needs the readers to run.
std::string readEverything(const Response& response) {
    LogNull log;
    std::string all, separator, text;
    std::vector<ImapMailbox> mailboxes;
    processListResult(response, mailboxes, separator);
    for (const ImapMailbox& mailbox : mailboxes) all += mailbox.name + "[" + mailbox.flags.getAllFlags() + "]";
    ExtIntArray ids;
    getSearchMessageSet(response, ids);
    // Without the cast the highest UID, 4294967295, could come out as -1.
    for (int i = 0; i < ids.getSize(); ++i) all += " " + std::to_string(static_cast<uint32_t>(ids.elementAt(i)));
    if (composeThreadsJson(response, text)) all += "|" + text;
    if (composeStatusXml(response, text)) all += "|" + text;
    all += "|" + composeQuotaJson(response) + "|";
    for (int i = 0; i < response.size(); ++i) parseAddIdleResponseLine(response, i, all, log);
    for (const ImapMsgSummary& summary : parseMultipleSummaries(response, log)) all += summary.choosePartToFetch();
    return all + "|" + separator + std::string(findResponseCode(response, "APPENDUID"));
}

TEST(ImapResponses, EachReaderTakesWhatIsItsOwn) {
    EXPECT_EQ(readEverything(Response(kOthers)),
              R"(a "b"[\Noselect \Marked]"x\"[]Entwürfe[] 3 4294967295 1|{"threads":[[2],[3,6,[4,23],[44]]]})"
              R"(|<status messages="12" unseen="1" />|{"QUOTAROOT":{"mailbox":"Entwürfe","root":"r\""},)"
              R"("QUOTA":{"root":"r\"","resource":"STORAGE","used":10,"max":512}}|<flags seqnum="4" uid="9">)"
              R"(<flag>\Seen</flag><flag>a&lt;b</flag></flags><expunge>5</expunge>|/7 8)");
}

// Checks no result: reading damaged text must merely come to an end without a crash. The original
// holds literals, nested parts and an incomplete UTF-8 sequence, %C3 followed by "x", to start
// from.
TEST(ImapResponses, SurviveMutations) {
    const std::string part =
        file(R"("image" "gif")", "(\"name*\" {11}\r\nutf-8''%C3x)", R"(("inline" ("filename" "a")))");
    const std::string fetch = "* 1 FETCH (BODY[HEADER.FIELDS (To)]<0> {2}\r\nab RFC822.SIZE 5 BODYSTRUCTURE " +
                              multipart("mixed", multipart("related", kText + part) + message(kText)) + ")\r\n";
    forMutationsOf(fetch + kOthers, [](const std::string& wire) { readEverything(Response(wire)); });
    forMutationsOf("OR (FROM \"gr\\\"ün\") TEXT {3}\r\na\r\n TO é", [](const std::string& criteria) {
        ImapCommandText command{"SEARCH ", {}};
        // The odd or even length picks the charset, so the mutations reach both ways.
        appendSearchCriteria(criteria.c_str(), criteria.size() % 2 ? "" : "ISO-8859-1", command);
    });
}

// In mailbox names "&" begins an encoded run and must itself become "&-". In dates a zone name is
// converted: 10:20 EST is 15:20 at +0000. What can't be read as a date gives an empty text.
TEST(ImapTexts, MailboxesAndDates) {
    EXPECT_EQ(encodeMailboxName("a\"b\\/c"), R"("a\"b\\/c")");
    EXPECT_EQ(encodeMailboxName("~peter/mail/台北/日本語"), R"("~peter/mail/&U,BTFw-/&ZeVnLIqe-")");
    EXPECT_EQ(encodeMailboxName("a&b\r\n"), R"("a&-b&AA0ACg-")");
    const std::pair<const char*, const char*> dates[] = {
        {"Tue, 5 Mar 2024 10:20:30 +0100 (CET)", " 5-Mar-2024 10:20:30 +0100"},
        {"05 Mar 2024 10:20:30 GMT", "05-Mar-2024 10:20:30 +0000"},
        {"17-Jul-1996 02:44:25 -0700", "17-Jul-1996 02:44:25 -0700"},
        {"Tue, 5 Mar 2024 10:20 EST", " 5-Mar-2024 15:20:00 +0000"},
        {"\" {1}", ""},
    };
    LogNull log;
    for (const auto& [date, expected] : dates) EXPECT_EQ(processDate(date, log), expected);
}

// Expected is the charset, a colon and the criteria as they are sent. Pure ASCII needs no charset.
// Other text becomes a literal counted in bytes of the charset: "grün" has 4 in ISO-8859-1, and
// "grün "x" without its escape has 8 in UTF-8. Line breaks outside a proper literal, and a literal
// longer than the text, are refused.
TEST(ImapTexts, SearchCriteria) {
    const struct {
        const char *criteria, *setting, *expected;
    } cases[] = {
        {" OR (FROM \"a  b\") SEEN\r\n", "UTF-8", ": OR (FROM \"a  b\") SEEN"},
        {"SUBJECT \"grün \\\"x\" SEEN", "UTF-8", "UTF-8: SUBJECT {8}\r\ngrün \"x SEEN"},
        {"(TO grün)", "AUTO", "ISO-8859-1: (TO {4}\r\ngr\xFCn)"},
        {"TO 日本", "ISO-8859-1", "UTF-8: TO {6}\r\n日本"},
        {"TO é", "BASE64", "UTF-8: TO {2}\r\né"},
        {"TEXT {3}\r\na\r\n SEEN", "UTF-8", ": TEXT {3}\r\na\r\n SEEN"},
        {"ALL\r\nx DELETE a", "UTF-8", "refused"},
        {"TEXT \"{1}\r\nx DELETE a\"", "UTF-8", "refused"},
        {"TEXT {\"{0}\r\n", "UTF-8", "refused"},
        {"TEXT {9}\r\nab", "UTF-8", "refused"},
    };
    for (const auto& c : cases) {
        // A charset that can't express the text, or a setting that is no charset, gives way to
        // UTF-8.
        const std::string charset = suggestSearchCharset(Text(c.criteria), c.setting);
        ImapCommandText command{charset + ": ", {}};
        EXPECT_EQ(appendSearchCriteria(c.criteria, charset, command) ? command.text : "refused", c.expected);
    }
}

// Neighbours are joined to ranges, but order and repeated numbers stay: 9, 1:3, 4, 9 becomes
// 9,1:4,9. A range may be written backwards. One with 600000 numbers is refused, as is 4294967296,
// the first that needs 33 bits.
TEST(ImapMessageSet, KeepsOrderAndAllThirtyTwoBits) {
    const std::pair<const char*, const char*> cases[] = {
        {"9, 1:3 ,4,9", "9,1:4,9"},
        {"4294967294:4294967295,0", "4294967294:4294967295,0"},
        {"", ""},
        {"5:3,7", "3:5,7"},
        {"600000:1", "(false)"},
        {"1:600000", "(false)"},
        {"4294967296", "(false)"},
        {"1;2", "(false)"},
    };
    // The same set is filled again and again, so a new text has to replace the old content.
    const Ref<ClsMessageSet> set = setOf("");
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(set->FromCompactString(Text(text)) ? got(set, &ClsMessageSet::ToCompactString) : "(false)", expected);

    XString log;
    set->get_LastErrorText(log);
    EXPECT_TRUE(log.containsSubstringUtf8("The text is no list such as 1:5,7"));
    ASSERT_TRUE(set->FromCompactString(Text("2:100")));
    set->RemoveId(50);
    // New numbers go to the end and known ones are skipped: 7 is there already, 50 returns behind
    // 1, and the second 1 changes nothing.
    for (const int id : {7, 1, 50, 101, 1}) set->InsertId(id);
    EXPECT_EQ(got(set, &ClsMessageSet::ToCompactString), "2:49,51:100,1,50,101");

    // Across the size at which it begins to keep an index.
    ASSERT_TRUE(set->FromCompactString(Text("1:64")));
    // The size goes from 64 to 62, 63, 62 and back to 64. The second 70 must be recognized at the
    // end, although numbers before it were removed in between.
    for (const int id : {1, 2}) set->RemoveId(id);
    set->InsertId(70);
    set->RemoveId(3);
    for (const int id : {71, 72, 70}) set->InsertId(id);
    EXPECT_EQ(got(set, &ClsMessageSet::ToCompactString), "4:64,70:72");
}

}  // namespace
