#include <gtest/gtest.h>

#include <cerrno>
#include <regex>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

namespace {

// Writes down what reaches the virtual operations. Each opened file changes errno, as a log with a file does.
struct Recorder : LogBase {
    bool LogError(const char* text) override { return add(std::string("E:") + text); }
    bool LogData(const char* name, const char* value) override { return add(std::string(name) + "=" + value); }
    bool EnterContext(const char* name, bool) override { return add(std::string("<") + name); }
    bool LeaveContext() override { return add(">"); }
    bool add(const std::string& line) {
        errno = ENOTTY;
        m_lines += line + "|";
        return true;
    }
    std::string m_lines;
};

TEST(LogBase, SwitchesRestoreUpToSixtyFourValues) {
    LogNull log;
    log.m_verboseLogging = true;
    for (int i = 0; i < 64; ++i) log.pushVerboseLogging(i % 2);
    log.pushVerboseLogging(false);
    EXPECT_TRUE(log.m_verboseLogging);  // no room: the switch keeps its value
    for (int i = 63; i > 0; --i) {
        log.popVerboseLogging();
        ASSERT_EQ(log.m_verboseLogging, (i - 1) % 2 == 1) << i;
    }
    log.popVerboseLogging();
    EXPECT_TRUE(log.m_verboseLogging);
    log.popVerboseLogging();
    EXPECT_TRUE(log.m_verboseLogging);
}

TEST(LogBase, TypedEntries) {
    Recorder log;
    log.LogDataLong("a", -2147483647 - 1);
    log.LogDataUint32("b", 4294967295u);
    log.LogDataInt64("c", INT64_MIN);
    log.LogDataBool("d", true);
    log.LogHex("e", 0xAB);
    EXPECT_EQ(log.m_lines, "a=-2147483648|b=4294967295|c=-9223372036854775808|d=True|e=0xab|");

    log.m_lines.clear();
    log.pushNullLogging(true);
    log.LogDataLong("a", 1);
    log.LogLastErrorOS();
    log.MemoryAllocFailed(1, 2);
    log.popNullLogging();
    EXPECT_EQ(log.m_lines, "");
}

TEST(LogBase, TextAndByteEntries) {
    static const unsigned char kBytes[] = {0x0A, 0xFF, 0x00};
    Recorder log;
    log.LogDataHex("a", kBytes, 3);
    log.LogDataHex("b", kBytes, 0);
    log.LogBinary("c", kBytes, 3);
    log.LogBinary("d", kBytes, 0);
    log.LogFloat("e", 12.5, 2);
    log.LogBracketed("f", "x");
    log.LogDataTrimmed("g", " x\n");
    log.LogDataTrimmed("h", " x");
    log.LogDataQP("i", "a=b");
    log.LogDataQP2("j", "a=b", 3);
    log.LogDataBase64("k", kBytes, 3);
    EXPECT_EQ(log.m_lines,
              "a=0AFF00|b=(empty)|c=0AFF 00|E:No binary data to log|e=12.50|f=[x]|g=x|h= x|i=a=3Db|j=[a=3Db]|k=Cv8A|");
}

TEST(LogBase, Digests) {
    Recorder log;
    log.LogHash("a", "SHA-256", "hex", "abc", 3);
    log.LogHash("b", "md5", "base64", nullptr, 0);
    EXPECT_EQ(log.m_lines,
              "a=BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD|b=1B2M2Y8AsgTpgAmY7PhCfg==|");
}

TEST(LogBase, SecureValuesAreNotShown) {
    Recorder log;
    XString password("abc \n");
    password.setSecureX(true);
    StringBuffer text("abc \n");
    text.setSecureBuf(true);
    DataBuffer key;
    key.appendStr("abc");
    key.m_secure = true;
    log.LogDataX("1", password);
    log.LogStringMax("2", password, 2);
    log.LogDataSb("3", text);
    log.LogDataSbN("4", text, 2);
    log.LogDataSb_copyTrim("5", text);
    log.LogDataTrimmed("6", text);
    log.LogDataQP_sb("7", text);
    log.LogDataHexDb("8", key);
    log.LogDataBase64Db("9", key);
    std::string expected;
    for (char c = '1'; c <= '9'; ++c) expected += c + std::string("=(secret)|");
    EXPECT_EQ(log.m_lines, expected);
}

TEST(LogBase, ScrambledTextsAreRead) {
    XString text("Secret remark");
    text.obfus();
    EXPECT_STRNE(text.getUtf8(), "Secret remark");
    Recorder log;
    log.LogErrorObfus(text.getUtf8());
    EXPECT_EQ(log.m_lines, "E:Secret remark|");
}

TEST(LogBase, LongTextsAreCutBetweenCharacters) {
    Recorder log;
    log.LogDataSbN("a", "abc", 4);
    log.LogDataSbN("b", "abc", 3);  // "..." also when nothing is left out
    log.LogStringMax("c", XString("abc"), 3);
    log.LogStringMax("d", XString("abcd"), 3);
    log.LogStringMax("e", XString("a\xE2\x82\xAC"), 3);
    EXPECT_EQ(log.m_lines, "a=abc|b=abc...|c=abc|d=abc...|e=a...|");
}

TEST(LogBase, Times) {
    Recorder log;
    ZelvaneSysTime time;
    time.fromUnixTime(false, 1709647389);
    log.LogSystemTime("a", time);
    ZelvaneFileTime fileTime;
    fileTime.fromUnixTime64(1709647389);
    log.LogFileTime("b", fileTime);
    EXPECT_EQ(log.m_lines, "a=Tue, 05 Mar 2024 14:03:09 GMT|b=Tue, 05 Mar 2024 14:03:09 GMT|");

    log.m_lines.clear();
    log.LogElapsedMs("a", Psdk::getTickCount() + 1000);
    EXPECT_EQ(log.m_lines, "");
    log.LogElapsedMs("a", Psdk::getTickCount());
    EXPECT_EQ(log.m_lines.find("a=Elapsed time: "), 0u);
    log.m_lines.clear();
    log.LogTimestamp(7);
    EXPECT_TRUE(std::regex_match(log.m_lines, std::regex("Timestamp-7=[0-9]{1,2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3}\\|")))
        << log.m_lines;
    log.m_lines.clear();
    log.LogDateTime("now", true);
    EXPECT_NE(log.m_lines.find(" GMT|"), std::string::npos);
}

TEST(LogBase, LastSystemErrorIsThatOfTheCaller) {
    Recorder log;
    ASSERT_EQ(Psdk::zv_fopen("no such file", "r"), nullptr);
    log.LogLastErrorOS();
    EXPECT_EQ(log.m_lines, kIsWindows ? "WindowsError=File not found.|WindowsErrorCode=0x2|"
                                      : "errno=2|osErrorMessage=No such file or directory|");
    EXPECT_EQ(errno, ENOENT);
}

TEST(LogBase, UrlsLoseTheirSecrets) {
    const char* const cases[][2] = {
        {"http://joe:p@w@a.test:8/x?a=1#b", "http://joe:***@a.test:8/x?a=1#b"},
        {"joe:pw@a.test/x", "joe:***@a.test/x"},
        {"http://joe@a.test/b:c@d", "http://joe@a.test/b:c@d"},
        {"/x?id=1&X-Amz-Signature=2&client_secret=3#access_token=4&b=5",
         "/x?id=1&X-Amz-Signature=***&client_secret=***#access_token=***&b=5"},
        {"GET /x?key=1 HTTP/1.1\r\n", "GET /x?key=*** HTTP/1.1\r\n"},
        {"/token=1?keys=2&keyid=3&=&key", "/token=1?keys=2&keyid=3&=&key"},
        {"", ""},
    };
    for (const auto& [url, shown] : cases) {
        Recorder log;
        log.LogDataUrl("url", url);
        EXPECT_EQ(log.m_lines, std::string("url=") + shown + "|");
    }
}

TEST(LogBase, DiscardingLogKeepsTheOptions) {
    Recorder log;
    log.setUncommonOptions("x FastFinalize");
    LogNull discarding(log);
    log.setUncommonOptions(nullptr);
    EXPECT_STREQ(discarding.uncommonOptions(), "x FastFinalize");
    EXPECT_TRUE(discarding.hasOption("fastfinalize"));
    EXPECT_FALSE(log.hasOption("FastFinalize"));
}

TEST(LogContextExitor, ClosesWhatItOpened) {
    Recorder log;
    {
        LogContextExitor nothing;
        LogContextExitor outer(log, "a");
        LogContextExitor notOpened(log, "b", false);
        LogContextExitor inner(log, "c", true);
    }
    EXPECT_EQ(log.m_lines, "<a|<c|>|>|");
}

}  // namespace
