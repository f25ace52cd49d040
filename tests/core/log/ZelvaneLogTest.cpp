#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <regex>
#include <string>
#include <thread>

#include "core/log/ZelvaneLog.h"

namespace {

// Each timestamp becomes a "T"; a line that has none keeps the test from matching.
std::string withoutTimes(const std::string& text) {
    static const std::regex time("(^|\n)[0-9]{4}-[0-9]{2}-[0-9]{2}T[0-9]{2}:[0-9]{2}:[0-9]{2}[+-][0-9]{4} ");
    return std::regex_replace(text, time, "$1T ");
}

std::string memory(const ZelvaneLog& log) {
    StringBuffer text;
    log.copyLog(text);
    return withoutTimes(text.getString());
}

TEST(ZelvaneLog, WritesContextsWithTheirFirstLine) {
    std::string path = testing::TempDir() + "zvlines." + std::to_string(getpid());
    ZelvaneLog log;
    log.LogInfo("nobody listens");
    log.m_keepInMemory = true;
    log.setLogFilePath(path.c_str());

    log.EnterContext("no lines", true);
    log.LeaveContext();
    log.EnterContext("A", true);
    log.EnterContext("B", true);
    log.LogInfo("X");
    log.LeaveContext();
    log.LogDataLong("n", 5);
    log.LeaveContext();
    log.LeaveContext();
    log.LogError("Y");
    EXPECT_EQ(memory(log), "T A: \nT     B: \nT         X\nT     n: 5\nT Y\n");

    std::ifstream file(path);
    EXPECT_EQ(withoutTimes(std::string(std::istreambuf_iterator<char>(file), {})),
              "T A:\nT     B:\nT         X\nT     n: 5\nT Y\n");
    unlink(path.c_str());

    log.setLogFilePath("/dev/null/nowhere/log");
    errno = EAGAIN;
    EXPECT_TRUE(log.LogError("Z"));
    EXPECT_EQ(errno, EAGAIN);

    log.EnterContext("C", true);
    log.clearLog(" \n");
    EXPECT_EQ(memory(log), "");
    log.clearLog(" new ");
    EXPECT_EQ(memory(log), "T new\n");
}

TEST(ZelvaneLog, ThreadsMayOpenContexts) {
    ZelvaneLog log;
    log.m_keepInMemory = true;
    auto work = [&] {
        for (int i = 0; i < 2000; ++i) {
            log.EnterContext("c", true);
            log.LogInfo("x");
            log.LeaveContext();
        }
    };
    std::thread other(work);
    work();
    other.join();
    std::string all = memory(log);
    int lines = 0;
    for (size_t at = 0; (at = all.find("x\n", at)) != std::string::npos; ++at) ++lines;
    EXPECT_EQ(lines, 4000);
}

}  // namespace
