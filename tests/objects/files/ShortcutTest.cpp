#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "objects/files/_zvShortcutInfo.h"
#include "support/AnsiCodePage.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

// A link with the given flags; the rest follows its header.
std::string link(const char* flags, const std::string& rest) {
    return fromHex("4C000000 0114020000000000C000000000000046") + fromHex(flags) + std::string(52, '\0') +
           fromHex(rest);
}

TEST(Shortcut, ReadsItsTexts) {
    const TempDir dir;
    LogNull log;
    const XString path(dir.path("a \n").c_str());
    // Two items, a link info, and the description, the relative path and the icon in UTF-16; one block behind them.
    dir.write("a.lnk", link("CF000000",
                            "0800 0300FF 0300FF 0000 06000000FFFF"
                            "0200 4100E400 0100 2E00 0000 05000000AA 00000000"));
    _zvShortcutInfo info;
    info.m_arguments.setFromUtf8("old");
    EXPECT_TRUE(info.readShortcut(path, log));
    EXPECT_STREQ(info.m_name.getUtf8(), "A\xC3\xA4");
    EXPECT_STREQ(info.m_relativePath.getUtf8(), ".");
    EXPECT_TRUE(info.m_arguments.isEmpty());
    EXPECT_TRUE(_zvShortcutInfo::parseableShortcut(path, log));

    dir.write("a.lnk", link("30000000", "0100 64 0200 2D78 00000000"));
    EXPECT_TRUE(info.readShortcut(path, log));
    EXPECT_STREQ(info.m_workingDir.getUtf8(), "d");
    EXPECT_STREQ(info.m_arguments.getUtf8(), "-x");
    EXPECT_TRUE(info.m_name.isEmpty());
}

// As the explorer writes them: to a file on a drive, with the path in UTF-16 too, and to one on a share.
TEST(Shortcut, HasTheFullPath) {
    const std::pair<const char*, const char*> cases[] = {
        {"34000000 1C000000 01000000 1C000000 2D000000 00000000 33000000"
         "11000000 03000000 00000000 10000000 00 433A5C64E400 00",
         "C:\\d\u00E4"},
        {"47000000 24000000 01000000 24000000 35000000 00000000 3A000000 3B000000 45000000"
         "11000000 03000000 00000000 10000000 00 433A5C3F00 00 43003A005C0016040000 0000",
         "C:\\\u0416"},
        {"3A000000 1C000000 02000000 00000000 00000000 1C000000 36000000"
         "1A000000 02000000 14000000 00000000 00000200 5C5C735C6E00 645C6600",
         "\\\\s\\n\\d\\f"},
        {"08000000 1C000000", ""},
    };
    const AnsiCodePage latin(1252);
    const TempDir dir;
    LogNull log;
    _zvShortcutInfo info;
    for (const auto& [block, target] : cases) {
        dir.write("a.lnk", link("02000000", std::string(block) + "00000000"));
        EXPECT_TRUE(info.readShortcut(XString(dir.path("a").c_str()), log));
        EXPECT_STREQ(info.m_target.getUtf8(), target);
    }
}

TEST(Shortcut, RefusesWhatIsDamaged) {
    const TempDir dir;
    LogNull log;
    const XString path(dir.path("a.lnk").c_str());
    _zvShortcutInfo info;
    const std::string whole = link("C7000000", "0500 0300FF 0000 04000000 0100 4100 0000 05000000AA 00000000");
    for (size_t n = 0; n <= whole.size(); ++n) {
        dir.write("a.lnk", whole.substr(0, n));
        EXPECT_EQ(info.readShortcut(path, log), n == whole.size()) << n;
    }
    for (const std::string& bad : {
             link("01000000", "0300 0100 0000 00000000"),  // an item smaller than its size
             link("02000000", "03000000 00000000"),        // likewise the link info
             link("02000000", "FFFFFFFF 00000000"),
             link("80000000", "FFFFFFFF 00000000"),
         }) {
        dir.write("a.lnk", bad);
        EXPECT_FALSE(info.readShortcut(path, log));
    }
    dir.write("a.lnk", std::string(80, '\0'));  // no header of a link
    EXPECT_FALSE(_zvShortcutInfo::parseableShortcut(path, log));
}

}  // namespace
