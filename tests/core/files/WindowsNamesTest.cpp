#include <gtest/gtest.h>

#include <cstring>

#include "core/files/WindowsNames.h"

TEST(WindowsNames, OnlyPlainOnesPass) {
    for (const char* name : {"a.txt", ".hidden", " lead", "a..b", "console", "COM10", "com.1", "a.nul", "LPT", "文字"})
        EXPECT_TRUE(isPlainWindowsName(name, strlen(name))) << name;
    for (const char* name :
         {"",   ".",  "..",  ".. ", "a.",         "a ",       "C:",   "C:a",    "a:stream", "a::$DATA", "a\\b",
          "a*", "a<", "a\n", "CON", "nul.tar.gz", "Aux .txt", "com1", "LPT9.x", "COM²",     "conout$"})
        EXPECT_FALSE(isPlainWindowsName(name, strlen(name))) << name;
}
