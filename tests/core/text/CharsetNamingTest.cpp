/*
 * Checks how names of character sets become code page numbers and back, and how a charset object
 * is set from either. Names arrive in many spellings and are normalised before the lookup, while
 * each number has one canonical name at most. The same numbering covers encodings such as Base64,
 * which have small numbers. The tests compare with the tables as a whole, so a changed entry has
 * to be changed here too.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvCharset.h"
#include "core/text/CharsetNaming.h"
#include "core/text/EncodingConvert.h"
#include "zelvane/ZvSettings.h"

namespace {

TEST(CharsetNaming, KnowsNamesInAnyForm) {
    // Depends on the system, so it is asked for and not written into the table.
    const int ansi = ZvSettings::getAnsiCodePage();
    struct Case {
        const char* name;
        int codePage;
    };
    // Case, blanks, quotes and the choice between '-' and '_' don't matter. An unknown name gives
    // 0, but an empty one, or an unknown one of one or two characters, gives the ANSI code page.
    // "Q" and "l9" are short but known. A number after "cp" must be a known page with nothing
    // behind it, so cp99 and cp932a give 0.
    for (const Case& c : {Case{" \"UTF_8\"\r\n", 65001},
                          {"Shift_JIS", 932},
                          {"no-bom-utf-8", 65001},
                          {"csISO2022JP", 50220},
                          {"iso-8859-8 visual", 28598},
                          {"gb18030", 54936},
                          {"euc-jp", 51932},
                          {"utf-32", 12000},
                          {"l9", 28605},
                          {"x-user-defined", 0},
                          {"euc-tw", 0},
                          {"ANSI_X3.4-1968", 20127},
                          {"x-x-big5", 950},
                          {"ISO8859_2", 28592},
                          {"x-windows-949", 949},
                          {"x-gbk", 936},
                          {"MS932", 932},
                          {"eucJP", 51932},
                          {"x-mac-roman", 10000},
                          {"utf32", 12000},
                          {"gb_2312", 936},
                          {"big5hkscs", 950},
                          {"iso 8859-1", 28591},
                          {"ISO-8859-8-E", 28598},
                          {"mac", 10000},
                          {"cp99", 0},
                          {"cp1", 0},
                          {"cp932a", 0},
                          {"", ansi},
                          {"z", ansi},
                          {"xy", ansi},
                          {"ansi", ansi},
                          {"Q", 15},
                          {"Base64", 1},
                          {"hex_upper", 3},
                          {"HexLower", 25},
                          {"quoted-printable", 2},
                          {"oem", 0},
                          {"utf-32le", 12000},
                          {"default", 0}}) {
        EXPECT_EQ(CharsetNaming::GetCodePage_p(c.name), c.codePage) << c.name;
    }
    // The blanks have to be dropped before any limit on the length of a name applies, or the name
    // would be lost.
    const std::string padded = std::string(500, ' ') + "utf-8";
    EXPECT_EQ(CharsetNaming::GetCodePage_p(padded.c_str()), 65001);
    EXPECT_EQ(CharsetNaming::GetCodePage_p(nullptr), ansi);

    // The check also rewrites its argument to the normalised form: blanks and quotes go, letters
    // become small and '_' becomes '-'.
    StringBuffer name(" 'ISO_8859-1' ");
    EXPECT_TRUE(CharsetNaming::CharsetValid(name));
    EXPECT_STREQ(name.getString(), "iso-8859-1");
}

// The binary searches rely on the order of the tables, so every entry must be found.
TEST(CharsetNaming, CanonicalNamesLeadBack) {
    int numNames = 0;
    for (int codePage = 100; codePage < 66000; ++codePage) {
        StringBuffer name("old");
        if (!CharsetNaming::GetCharsetName(codePage, name)) {
            // A failed lookup empties the buffer, so the old text can't be mistaken for a name.
            EXPECT_EQ(name.getSize(), 0u);
            continue;
        }
        ++numNames;
        const int back = CharsetNaming::numberOf(name.getString());
        // These share the name of a code page that reads the same text.
        const bool isTwin = codePage == 20932 || codePage == 50221 || codePage == 50222 || codePage == 51936 ||
                            codePage == 65005 || codePage == 65006;
        // The name of a twin leads to another number, and every other name must lead back to its
        // own.
        EXPECT_EQ(back == codePage, !isTwin) << name.getString();
        EXPECT_NE(back, 0) << name.getString();

        LogNull log;
        DataBuffer utf8;
        const unsigned char text[] = "text";
        const bool isReadable = EncodingConvert().EncConvert(codePage, 65001, text, 4, utf8, log);
        // numberOf knows every name in the table, but GetCodePage returns only pages that can be
        // converted from. The short conversion above finds out which these are.
        EXPECT_EQ(CharsetNaming::GetCodePage(name), isReadable ? back : 0) << name.getString();
    }
    // Changes with each page between 100 and 65999 that gains or loses a name.
    EXPECT_EQ(numNames, 149);
    StringBuffer name;
    EXPECT_TRUE(CharsetNaming::GetCharsetName(24, name));
    EXPECT_STREQ(name.getString(), "base64_mime");
    // Numbers below 100 aren't in the loop, and they needn't lead back: 5 is called base64, but
    // that name gives 1.
    EXPECT_TRUE(CharsetNaming::GetCharsetName(5, name));
    EXPECT_STREQ(name.getString(), "base64");
    EXPECT_FALSE(CharsetNaming::GetCharsetName(0, name));
    EXPECT_FALSE(CharsetNaming::GetCharsetName(-1, name));
}

TEST(Charset, IsSetByName) {
    struct Case {
        const char* name;
        bool known;
        int codePage;
        const char* canonical;
        int bomMode;
    };
    // One object goes through all rows, so their order matters: the BOM mode set by a prefix is
    // kept by the names after it, even by an unknown one. Code page and name, however, are
    // replaced each time, and "nonsense" clears both.
    _zvCharset charset;
    for (const Case& c : {Case{"no-bom-utf-8", true, 65001, "utf-8", _zvCharset::kBomForbidden},
                          {"bom:unicode", true, 1200, "utf-16le", _zvCharset::kBomWanted},
                          {"Shift-JIS", true, 932, "shift_jis", _zvCharset::kBomWanted},  // stays until another prefix
                          {"nonsense", false, 0, "", _zvCharset::kBomWanted},
                          {"default", true, 0, "", _zvCharset::kBomWanted},
                          {"Default", false, 0, "", _zvCharset::kBomWanted},
                          {"x-user-defined", true, 0, "", _zvCharset::kBomWanted},
                          {"X-User-Defined", false, 0, "", _zvCharset::kBomWanted},
                          {"ibm037", true, 37, "ibm037", _zvCharset::kBomWanted}}) {
        EXPECT_EQ(charset.setByName(c.name), c.known) << c.name;
        EXPECT_EQ(charset.getCodePage(), c.codePage) << c.name;
        EXPECT_STREQ(charset.getName(), c.canonical) << c.name;
        EXPECT_EQ(charset.m_bomMode, c.bomMode) << c.name;
    }

    charset.setByCodePage(28591);
    // The argument points into the object that is being changed, so the name must be read before
    // it is cleared.
    EXPECT_TRUE(charset.setByName(charset.getName()));  // its own text
    EXPECT_EQ(charset.getCodePage(), 28591);
    // A page without a name isn't taken over, and the object ends up with 0 instead of keeping
    // 28591.
    charset.setByCodePage(21027);  // has no name
    EXPECT_EQ(charset.getCodePage(), 0);
    EXPECT_TRUE(charset.setByName("Ansi"));
    EXPECT_EQ(charset.getCodePage(), ZvSettings::getAnsiCodePage());
    EXPECT_TRUE(charset.setByName("oem"));
    EXPECT_EQ(charset.getCodePage(), ZvSettings::getOemCodePage());
}

}  // namespace
