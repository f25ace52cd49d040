#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "Json.h"

namespace {

// The test itself has them only with each byte one higher, so that it doesn't find its own.
const char kKey[] = "gwpqCctuVfz.ezYRnmB7xKsTdHq2jLo9";
const char kPin[] = "9X3qT5z";

void appendPlain(DataBuffer& out, const char* hidden) {
    for (; *hidden; ++hidden) out.appendChar(static_cast<unsigned char>(*hidden - 1));
}

bool isBetween(const char* from, const char* to, const char* hidden) {
    for (size_t n = strlen(hidden); from + n < to; ++from) {
        size_t same = 0;
        while (same < n && from[same] + 1 == hidden[same]) ++same;
        if (same == n) return true;
    }
    return false;
}

bool isOnHeap(const char* hidden) {
    char line[200];
    bool found = false;
    FILE* maps = fopen("/proc/self/maps", "r");
    while (maps && fgets(line, sizeof line, maps)) {
        void *from, *to;
        if (!strstr(line, "[heap]") || sscanf(line, "%p-%p", &from, &to) != 2) continue;
        found = found || isBetween(static_cast<char*>(from), static_cast<char*>(to), hidden);
    }
    if (maps) fclose(maps);
    return found;
}

// A key that came in a secure buffer isn't left behind in memory, whatever was done with it.
TEST(JsonSecrets, AreWiped) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizers have a heap of their own";
#endif
    LogNull log;
    for (int nested = 0; nested < 2; ++nested) {
        DataBuffer text;
        text.m_secure = true;
        text.appendStr("{\"pin\":\"");
        appendPlain(text, kPin);
        text.appendStr("\",\"more\":{\"k\":\"\\n");
        appendPlain(text, kKey);
        text.appendStr("\"}}");

        JsonObject root = jsonObject(nested ? R"({"in":{}})" : "");
        JsonObject json(nested ? root->ObjectAt(0) : root.release());
        ASSERT_TRUE(json->loadJson(text, log));
        StringBuffer value, whole;
        EXPECT_TRUE(json->sbOfPathUtf8("more.k", value, log) && json->emitToSb(whole, log));
        EXPECT_EQ(value.getSize(), sizeof kKey);
        JsonObject clone(json->Clone()), copy = jsonObject("");
        EXPECT_TRUE(copy->AppendObjectCopy(XString("copy"), *clone));
        EXPECT_TRUE(copy->updateString("copy.pin", "a longer text", log) && json->Delete(XString("more")));
        EXPECT_TRUE(isOnHeap(kKey) && isOnHeap(kPin));
    }
    EXPECT_FALSE(isOnHeap(kKey));
    EXPECT_FALSE(isOnHeap(kPin));
}

}  // namespace
