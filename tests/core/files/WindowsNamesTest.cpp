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

TEST(WindowsNames, OthersGetStandInsAndComeBack) {
    const char* const cases[][2] = {{"a/b.txt", "a/b.txt"},
                                    {"a?.txt", "a\uF03F.txt"},
                                    {"B::Lint.3pm/x\n", "B\uF03A\uF03ALint.3pm/x\uF00A"},
                                    {"d./e /f..", "d\uF02E/e\uF020/f.\uF02E"},
                                    {"aux/nul.txt", "\uF061ux/\uF06Eul.txt"},
                                    {"./../.. /c", "./../..\uF020/c"}};
    for (const auto& [path, local] : cases) {
        EXPECT_EQ(toWindowsPath(path), local);
        EXPECT_EQ(fromWindowsPath(local), path);
    }
    for (const char* others : {"\uF041.txt", "\xEF\x80", "\uF8FF"}) EXPECT_EQ(fromWindowsPath(others), others);
    for (const auto& [name, local] :
         {std::pair("Nr. 5. ", "Nr. 5"), {"a?. .", "a\uF03F"}, {"..", ".."}, {" ", "\uF020"}})
        EXPECT_EQ(toWindowsName(name), local);
}

TEST(WindowsNames, NoTwoFilesOfATreeShareOne) {
    WindowsTree tree;
    const char* const cases[][2] = {{"Docs/a.txt", "Docs/a.txt"},
                                    {"docs/A.txt", "docs/A (2).txt"},
                                    {"docs/A (2).txt", "docs/A (2) (2).txt"},
                                    {"Docs/A.TXT", "Docs/A (3).TXT"},
                                    {"./docs//A.txt", "docs/A (2).txt"},
                                    {"Docs/a.txt", "Docs/a.txt"},
                                    {"BUILD", "BUILD"},
                                    {"build/x.y/", "build (2)/x.y/"},
                                    {"build/x.Y/.\u0416", "build (2)/x.Y/.\u0416"},
                                    {"build/x.Y/.\u0436", "build (2)/x.Y/.\u0436 (2)"},
                                    {"\u2160", "\u2160"},
                                    {"\u2170", "\u2170 (2)"},
                                    {"a?", "a\uF03F"},
                                    {"a\uF03F", "a\uF03F (2)"},
                                    {"d/f", "d/f"},
                                    {"d\\f", "d/f (2)"},
                                    {"/abs/../f", "/abs/../f"},
                                    {"./", "./"}};
    for (const auto& [path, local] : cases) EXPECT_EQ(tree.pathFor(path), local) << path;

    // No name has more than 255 units of UTF-16.
    std::string wide;
    while (wide.size() < 4 * 125) wide += "\U0001F600";
    EXPECT_EQ(tree.pathFor("l/" + wide + "x.txt"), "l/" + wide + "x.txt");
    EXPECT_EQ(tree.pathFor("l/" + wide + "X.txt"), "l/" + wide.substr(8) + " (2).txt");
    EXPECT_EQ(tree.pathFor("l/." + std::string(254, 'a')), "l/." + std::string(254, 'a'));
    EXPECT_EQ(tree.pathFor("l/." + std::string(254, 'A')), "l/." + std::string(250, 'A') + " (2)");
}
