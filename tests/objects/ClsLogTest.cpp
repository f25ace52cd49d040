#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "objects/ClsLog.h"
#include "support/Texts.h"

namespace {

std::string text(const ClsLog& log) { return lastErrorText(log); }

TEST(ClsLog, HoldsWhatTheApplicationWrites) {
    ClsLog log;
    log.LogInfo(XString("before the first Clear"));
    log.Clear(XString("T"));
    log.EnterContext(XString("S"));
    log.LogInfo(XString("M"));
    log.EnterContext(XString("empty"));
    log.LeaveContext();
    log.LogDataMax(XString("max"), XString("abcdef"), 3);
    log.LogInt64(XString("n"), -5);
    DataBuffer data;
    log.LogDataHex(XString("none"), data);
    data.append("\x01\xAB", 2);
    log.LogDataHex(XString("hex"), data);
    log.LogDataBase64(XString("base64"), data);
    log.LogHash2(XString("hash"), XString("md5"), DataBuffer());
    log.LogError(XString("E"));
    log.LogInfo(XString("last"));
    log.LeaveContext();
    EXPECT_EQ(text(log),
              "T:\n  S:\n    M\n    max: abc...\n    n: -5\n    none: (empty)\n    hex: 01AB\n    base64: Aas=\n"
              "    hash: D41D8CD98F00B204E9800998ECF8427E\n    E\n    last\n  --S\n--T\n");
    log.Clear(XString());
    EXPECT_EQ(text(log), ":\n--\n");
}

}  // namespace
