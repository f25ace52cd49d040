#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "core/log/_zvLogger.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

namespace {

std::string text(const LogBase& log) {
    StringBuffer out("old");
    log.getText(out);
    return out.getString();
}

std::string xml(const LogBase& log) {
    StringBuffer out;
    log.getXml(out);
    return out.getString();
}

TEST(Logger, RendersTheTree) {
    _zvLogger log;
    EXPECT_EQ(text(log), "ZelvaneLog:\n--ZelvaneLog\n");

    log.EnterContext("call", true);
    log.LogData(" my key ", "a<b & \"c\"");
    log.LogData("none", nullptr);
    EXPECT_FALSE(log.LogData("  ", "x"));
    log.EnterContext("inner", true);
    log.LogError("bad\r\nthing");
    log.LeaveContext();
    log.EnterContext("empty", true);
    log.LeaveContext();
    log.LogXml("<raw/>");
    log.LogInfo("still open");

    EXPECT_EQ(text(log),
              "ZelvaneLog:\n"
              "  call:\n"
              "    my_key: a<b & \"c\"\n"
              "    none: (NULL)\n"
              "    inner:\n"
              "      bad\nthing\n"
              "    --inner\n"
              "    <raw/>\n"
              "    still open\n"
              "  --call\n"
              "--ZelvaneLog\n");
    EXPECT_EQ(xml(log),
              "<ZelvaneLog>\n"
              "  <call>\n"
              "    <my_key><![CDATA[a<b & \"c\"]]></my_key>\n"
              "    <none>(NULL)</none>\n"
              "    <inner>\n"
              "      <error><![CDATA[bad\nthing]]></error>\n"
              "    </inner>\n"
              "    <raw/>\n"
              "    <info>still open</info>\n"
              "  </call>\n"
              "</ZelvaneLog>\n");
    StringBuffer html;
    log.getHtml(html);
    EXPECT_STREQ(html.getString(),
                 "ZelvaneLog:<blockquote>\n"
                 "call:<blockquote>\n"
                 "my_key: a&lt;b &amp; &quot;c&quot;<br>\n"
                 "none: (NULL)<br>\n"
                 "inner:<blockquote>\n"
                 "bad\nthing<br>\n"
                 "</blockquote>\n"
                 "&lt;raw/&gt;<br>\n"
                 "still open<br>\n"
                 "</blockquote>\n"
                 "</blockquote>\n");
}

TEST(Logger, ValuesStayInsideTheirXmlElement) {
    static const struct {
        const char* value;
        const char* xml;
    } kCases[] = {
        {"a]]>b", "<![CDATA[a]]]]><![CDATA[>b]]>"},
        {"]]>]]>", "<![CDATA[]]]]><![CDATA[>]]]]><![CDATA[>]]>"},
        {"<![CDATA[x]]>", "<![CDATA[<![CDATA[x]]]]><![CDATA[>]]>"},
        {"a\x01"
         "b\x1F",
         "a\xEF\xBF\xBD"
         "b\xEF\xBF\xBD"},
        {"a\tb", "<![CDATA[a\tb]]>"},
        {"\xEF\xBF\xBF\xEF\xBF\xBEz", "\xEF\xBF\xBD\xEF\xBF\xBDz"},
        {"\"'", "\"'"},
    };
    for (const auto& c : kCases) {
        _zvLogger log;
        log.LogData("v", c.value);
        EXPECT_EQ(xml(log), std::string("<ZelvaneLog>\n  <v>") + c.xml + "</v>\n</ZelvaneLog>\n");
    }
    _zvLogger log;
    log.LogData("1<b>/\xC3\xA4-", "x");
    EXPECT_EQ(xml(log), "<ZelvaneLog>\n  <_1_b__\xC3\xA4->x</_1_b__\xC3\xA4->\n</ZelvaneLog>\n");
}

TEST(Logger, OnlyContextsBelowTheRootMayBeEmpty) {
    _zvLogger log;
    log.EnterContext("a", true);
    log.EnterContext("b", true);
    log.EnterContext("c", true);
    for (int i = 0; i < 5; ++i) log.LeaveContext();
    log.LogInfo("x");
    EXPECT_EQ(text(log), "ZelvaneLog:\n  a:\n  --a\n  x\n--ZelvaneLog\n");
}

// A method's log reads the same, whether it was written as the method went (the first log has a debug file) or later.
// A script's letters: ( and ) enter and leave a context, a small one is an error, a capital one names the cause, a
// minus goes on without what has failed, and ! and + are how methods end. A slash names the next path.
TEST(Logger, EndsAFailureWithItsCause) {
    const struct {
        const char *script, *cause;
    } kCases[] = {
        {"a", ""},           // it stands last already
        {"a!", "a"},         //
        {"ab!", "a"},        // who fails says why, then what he can't do without it
        {"(a)b!", "a"},      //
        {"(a)-(b)c!", "b"},  // tried in another way
        {"(a)-!", "a"},      // nothing else tells
        {"(a)-b", "a"},      // nor does what stands last anyway
        {"aB!", "B"},        //
        {"(A)B!", "A"},      //
        {"A-b!", "b"},       //
        {"(a)+", ""},        //
        {"(a!)b!", "a"},     // a method inside another
        {"!", ""},           //
        {"a/b/!", "1: a"},   // with one file of several, the first
        {"1/!", "1: 1"},     // which a word of the text is no substitute for
        {"/(a)/!", "2: a"},  //
        {"a/-(b)!", "b"},    //
    };
    for (const auto& test : kCases) {
        _zvLogger log;
        log.EnterContext("method", true);
        int path = 0;
        for (const char* p = test.script; *p; ++p) {
            const char letter[] = {*p, 0};
            if (*p == '(')
                log.EnterContext("step", true), log.LogInfo("i");
            else if (*p == ')')
                log.LeaveContext();
            else if (*p == '/')
                log.LogData("failedPath", std::to_string(++path).c_str());
            else if (*p == '!')
                log.LogError("Failed.");
            else if (*p == '-')
                log.goOn();
            else if (*p == '+')
                log.LogSuccess();
            else if (isupper(*p))
                log.LogData("cause", letter);
            else
                log.LogError(letter);
        }
        log.LeaveContext();
        const std::string cause = *test.cause ? std::string("    cause: ") + test.cause + "\n" : "", all = text(log);
        EXPECT_NE(all.find(cause + "  --method\n"), std::string::npos) << test.script << "\n" << all;
        EXPECT_EQ(all.find("\n    cause: ") != std::string::npos, !cause.empty()) << test.script << "\n" << all;
    }
}

// What a peer has sent is told in one line, and the method before it in the same log has causes of its own.
TEST(Logger, GivesEachMethodItsOwnCauseInOneLine) {
    _zvLogger log;
    log.EnterContext("first", true);
    log.LogData("cause", "530-no\r\n    cause: forged\n\x1B[31m");
    log.LogError("Failed.");
    log.LeaveContext();
    EXPECT_NE(text(log).find("Failed.\n    cause: 530-no     cause: forged  [31m\n  --first\n"), std::string::npos)
        << text(log);
    log.EnterContext("second", true);
    log.LogError("Failed.");
    log.LeaveContext();
    EXPECT_NE(text(log).find("  second:\n    Failed.\n  --second\n"), std::string::npos) << text(log);
}

TEST(Logger, WritesAMethodWhenItIsRead) {
    using Step = void (*)(_zvLogger&);
    const Step begin = [](_zvLogger& log) { log.beginMethod("Method", _zvLogger::kWholeHeader); };
    const Step beginBriefly = [](_zvLogger& log) { log.beginMethod("Brief", _zvLogger::kVersionOnly); };
    const Step succeed = [](_zvLogger& log) { log.LogSuccess(); };
    const Step leave = [](_zvLogger& log) { log.LeaveContext(); };
    const Step add = [](_zvLogger& log) { log.LogData("n", "1"); };
    const Step addInside = [](_zvLogger& log) {
        log.EnterContext("inside", true);
        log.LogError("bad");
        log.LeaveContext();
    };
    const Step enterEmpty = [](_zvLogger& log) {
        log.EnterContext("empty", true);
        log.LeaveContext();
    };
    const Step enter = [](_zvLogger& log) { log.EnterContext("outer", true); };
    const Step enterDeep = [](_zvLogger& log) {
        for (int i = 0; i < 9; ++i) log.EnterContext("deep", true);
    };
    const Step leaveDeep = [](_zvLogger& log) {
        for (int i = 0; i < 9; ++i) log.LeaveContext();
    };
    const Step clear = [](_zvLogger& log) { log.ClearLog(); };
    const Step becomeVerbose = [](_zvLogger& log) { log.m_verboseLogging = true; };
    const Step move = [](_zvLogger& log) {
        _zvLogger other;
        other.takeLogger(log);
        EXPECT_EQ(text(log), "ZelvaneLog:\n--ZelvaneLog\n");
        log.takeLogger(other);
    };
    const std::vector<Step> kCases[] = {
        {begin},
        {begin, leave},
        {begin, succeed, leave},
        {begin, succeed, succeed, leave, succeed},
        {begin, add, succeed, leave},
        {begin, succeed, addInside, leave, leave, add},
        {begin, enterEmpty, leave},
        {begin, enter, enterEmpty, addInside, leave, succeed, leave},
        {begin, enter, succeed, leave, enterEmpty, leave},
        {begin, enterDeep, leaveDeep, enter, add, leave, succeed, leave},
        {begin, enterDeep, add},
        {begin, enter, clear, add},
        {begin, becomeVerbose, succeed, leave},
        {begin, succeed, leave, move},
        {begin, add, leave, move},
        {begin, clear, add},
        {add, begin, leave, beginBriefly, succeed, leave},
        {beginBriefly, addInside, leave, begin, leave},
    };
    for (const auto& steps : kCases) {
        _zvLogger written, late;
        written.put_DebugLogFilePath(XString("/dev/null/nowhere/log"));
        for (Step step : steps) {
            step(written);
            step(late);
        }
        const long n = &steps - kCases;
        EXPECT_EQ(text(late), text(written)) << n;
        EXPECT_EQ(xml(late), xml(written)) << n;
        EXPECT_EQ(text(late), text(written)) << n;
    }
}

// Another thread reads at any moment: it sees a whole log, and nothing that the method does is lost.
TEST(Logger, IsReadWhileMethodsRun) {
    const auto run = [](_zvLogger& log, bool fails) {
        log.beginMethod(fails ? "Fails" : "Succeeds", _zvLogger::kVersionOnly);
        log.EnterContext("step", true);
        if (fails) log.LogError("bad");
        log.LeaveContext();
        if (!fails) log.LogSuccess();
        log.LeaveContext();
        return text(log);
    };
    _zvLogger log;
    const std::string expected[] = {run(log, false), run(log, true)};
    std::atomic<bool> isDone{false};
    int numTorn = 0;
    std::thread reader([&] {
        while (!isDone) {
            const std::string now = text(log);
            numTorn += now.substr(0, 12) != "ZelvaneLog:\n" || now.substr(now.size() - 13) != "--ZelvaneLog\n";
        }
    });
    int numWrong = 0;
    for (int i = 0; i < 20000; ++i) numWrong += run(log, i % 2) != expected[i % 2];
    isDone = true;
    reader.join();
    EXPECT_EQ(numWrong, 0);
    EXPECT_EQ(numTorn, 0);
}

TEST(Logger, FullContextDropsWhatComesAndStaysOpen) {
    _zvLogger log;
    log.EnterContext("full", true);
    for (int i = 0; i < 10000; ++i) log.LogInfo("i");
    log.LogInfo("dropped");
    log.EnterContext("dropped", true);
    log.EnterContext("dropped", true);
    log.LogInfo("dropped");
    log.LeaveContext();
    log.LeaveContext();
    log.LogInfo("dropped");
    log.LeaveContext();
    log.LogInfo("after");
    std::string all = text(log);
    EXPECT_EQ(all.find("dropped"), std::string::npos);
    EXPECT_NE(all.find("    i\n  --full\n  after\n"), std::string::npos);
    log.ClearLog();
    EXPECT_EQ(text(log), "ZelvaneLog:\n--ZelvaneLog\n");
}

TEST(Logger, NestsToALimit) {
    _zvLogger log;
    for (int i = 0; i < 1000000; ++i) log.EnterContext("c", true);
    log.LogInfo("deepest");
    EXPECT_LT(text(log).size(), 3000000u);
    for (int i = 0; i < 1000000; ++i) log.LeaveContext();
    log.LogInfo("top");
    std::string all = text(log);
    EXPECT_NE(all.find(" deepest\n"), std::string::npos);
    EXPECT_NE(all.find("\n  --c\n  top\n"), std::string::npos);
}

TEST(Logger, TimesContextsWhileVerbose) {
    _zvLogger log;
    log.m_verboseLogging = true;
    log.EnterContext("timed", true);
    log.EnterContext("quiet at the end", true);
    log.LogInfo("x");
    usleep(3000);
    log.m_verboseLogging = false;
    log.LeaveContext();
    log.m_verboseLogging = true;
    log.LeaveContext();
    std::string all = text(log);
    int ms = 0;
    ASSERT_EQ(sscanf(all.c_str(), "ZelvaneLog:\n  timed(%dms):", &ms), 1) << all;
    EXPECT_GE(ms, 2);
    EXPECT_NE(all.find("    quiet at the end:\n"), std::string::npos);
    EXPECT_NE(xml(log).find("<timed ms=\"" + std::to_string(ms) + "\">"), std::string::npos);
}

TEST(Logger, TakesAnotherLogsEntries) {
    _zvLogger log, other;
    log.LogInfo("old");
    other.LogInfo("new");
    log.takeLogger(other);
    EXPECT_EQ(text(log), "ZelvaneLog:\n  new\n--ZelvaneLog\n");
    EXPECT_EQ(text(other), "ZelvaneLog:\n--ZelvaneLog\n");
}

TEST(Logger, DebugLogFile) {
    std::string path = testing::TempDir() + "zvlog." + std::to_string(getpid());
    unlink(path.c_str());
    _zvLogger log;
    log.put_DebugLogFilePath(XString(path.c_str()));
    log.LeaveContext();
    log.EnterContext("call", true);
    log.LogData("a b", "1");
    log.LogXml("<x/>");
    log.pushNullLogging(true);
    log.LogError("silent");
    log.DbgLogInfo("only here");
    log.DbgLogInt("n", -1);
    log.popNullLogging();
    log.LogError("bad");
    log.LeaveContext();
    log.put_DebugLogFilePath(XString());
    log.LogError("no file");

    std::stringstream written;
    written << std::ifstream(path, std::ios::binary).rdbuf();
    EXPECT_EQ(written.str(),
              "(leaveContext)\n"
              "call:\n"
              "    a_b: 1\r\n"
              "only here\n"
              "n: -1\r\n"
              "    bad\n"
              "    (leaveContext)\n");
    unlink(path.c_str());

    // A file that can't be written loses its lines, and nothing else.
    log.put_DebugLogFilePath(XString("/dev/null/nowhere/log"));
    errno = EAGAIN;
    EXPECT_TRUE(log.LogError("x"));
    EXPECT_EQ(errno, EAGAIN);
}

}  // namespace
