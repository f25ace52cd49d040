#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsGlobal.h"

namespace {

TEST(ClsGlobal, ObjectsShareTheirValues) {
    ClsGlobal a, b;
    int before = a.get_MaxThreads();
    for (auto [put, got] : {std::pair(0, 1), {501, 500}, {250, 250}}) {
        a.put_MaxThreads(put);
        EXPECT_EQ(b.get_MaxThreads(), got);
    }
    a.put_MaxThreads(before);
}

TEST(ClsGlobal, PoolLog) {
    std::string path = testing::TempDir() + "zvpool." + std::to_string(getpid());
    ClsGlobal global;
    EXPECT_FALSE(global.ThreadPoolLogLine(XString("nowhere")));
    global.put_ThreadPoolLogPath(XString((" " + path + " ").c_str()));
    XString stored;
    global.get_ThreadPoolLogPath(stored);
    EXPECT_EQ(stored.getUtf8(), path);
    EXPECT_TRUE(global.ThreadPoolLogLine(XString("a line")));
    std::ifstream file(path);
    std::string line;
    std::getline(file, line);
    EXPECT_NE(line.find(" ThreadPool: Info: a line"), std::string::npos);
    unlink(path.c_str());
    global.put_ThreadPoolLogPath(XString("/dev/null/nowhere/log"));
    EXPECT_FALSE(global.ThreadPoolLogLine(XString("lost")));
    global.put_ThreadPoolLogPath(XString("  "));
    EXPECT_FALSE(global.ThreadPoolLogLine(XString("nowhere")));
}

TEST(ClsGlobal, FinalizeThreadPoolLeavesItsOwnHeader) {
    ClsGlobal global;
    global.put_UncommonOptions(XString("FastFinalize"));
    EXPECT_TRUE(global.FinalizeThreadPool());
    XString text;
    global.get_LastErrorText(text);
    EXPECT_TRUE(text.beginsWithUtf8("ZelvaneLog:\n  FinalizeThreadPool:\n    ZelvaneVersion: ", false));
}

}  // namespace
