// Every mapping table beside the C library's, all codes and all characters.
#include <gtest/gtest.h>
#include <iconv.h>

#include <cstdlib>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/text/EncodingConvert.h"
#include "support/AnsiCodePage.h"

namespace {

// One code or one character at a time.
class Peer {
  public:
    // iconv_open takes the target first, the reverse of the order here.
    Peer(const char* from, const char* to) : m_descriptor(iconv_open(to, from)) {}
    // The object owns its descriptor. It must not be copied, as both copies would close it.
    ~Peer() { iconv_close(m_descriptor); }

    // Takes its text by value because iconv wants a pointer to writable characters. An empty
    // result means that the input is invalid or incomplete, or needs more than the 16 bytes of
    // out, which are plenty for one character.
    std::string convert(std::string text) {
        char out[16];
        char *in = text.data(), *end = out;
        size_t left = text.size(), room = sizeof out;
        // Puts the descriptor back into its initial state, so that a failed or unfinished
        // conversion before this one has no influence.
        iconv(m_descriptor, nullptr, nullptr, nullptr, nullptr);
        if (iconv(m_descriptor, &in, &left, &end, &room) == static_cast<size_t>(-1)) return "";
        iconv(m_descriptor, nullptr, nullptr, &end, &room);  // what it held back to combine it with the next character
        return std::string(out, end);
    }

  private:
    iconv_t m_descriptor;
};

// The counterpart of Peer::convert for the program's own tables. The log and the buffer are kept
// between calls, as a single page takes more than 60000 of them. The result of EncConvert isn't
// looked at: a character that can't be converted shows by what is, or isn't, in the buffer.
std::string ours(int from, int to, const std::string& text) {
    static LogNull log;
    static DataBuffer out;
    out.clear();
    EncodingConvert().EncConvert(from, to, reinterpret_cast<const unsigned char*>(text.data()),
                                 static_cast<unsigned int>(text.size()), out, log);
    return std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize());
}

std::string hex(const std::string& bytes) {
    std::string text;
    for (unsigned char b : bytes) {
        text += "0123456789ABCDEF"[b >> 4];
        text += "0123456789ABCDEF"[b & 15];
    }
    return text;
}

// Low byte first, as code page 1200 and iconv's UTF-16LE have it: U+20AC becomes AC 20.
std::string unitOf(unsigned int c) { return {static_cast<char>(c), static_cast<char>(c >> 8)}; }

// The code point of a UTF-16 unit, or nothing.
std::string codePoint(const std::string& unit) { return unit.size() == 2 ? hex({unit[1], unit[0]}) : ""; }

// "80=20AC/": the code 80 is U+20AC here and nothing there. "20AC>80/": U+20AC is written as 80 here.
std::string differences(int codePage, const char* charset) {
    // Goes through all codes first and then through all characters, so in the result every "="
    // entry stands before the ">" entries. The expected texts have to keep that order.
    std::string found;
    // Naming the byte order keeps iconv from putting a byte order mark before its output.
    Peer decoder(charset, "UTF-16LE"), encoder("UTF-16LE", charset);
    auto decode = [&](const std::string& code) {
        const std::string mine = ours(codePage, 1200, code), theirs = decoder.convert(code);
        // A part of a code that doesn't exist may be one.
        if (mine == theirs || (code.size() == 2 && theirs.size() != 2)) return;
        found += hex(code) + "=" + codePoint(mine) + "/" + codePoint(theirs) + " ";
    };
    for (int lead = 0; lead < 256; ++lead) {
        const std::string first(1, static_cast<char>(lead));
        decode(first);
        // A byte that iconv converts alone is a complete code. Any other is undefined or begins a
        // longer code, so it is tried with each second byte. For an undefined one no pair gives a
        // character, and decode reports nothing.
        if (!decoder.convert(first).empty()) continue;
        for (int trail = 0x20; trail < 256; ++trail) decode(first + static_cast<char>(trail));
    }
    for (unsigned int c = 0; c < 0x10000; ++c) {
        // Leaves out D800 to DFFF, the halves of surrogate pairs, which are no characters alone.
        if ((c & 0xF800) == 0xD800) continue;
        const std::string mine = ours(1200, codePage, unitOf(c)), theirs = encoder.convert(unitOf(c));
        if (mine == theirs || theirs.size() > 2) continue;  // the tables have no codes of three bytes
        found += codePoint(unitOf(c)) + ">" + hex(mine) + "/" + hex(theirs) + " ";
    }
    return found;
}

// The expected text must match exactly, and a page without one has to agree with iconv everywhere.
// A table that comes closer to iconv therefore fails as well, until its row is shortened.
struct Page {
    int codePage;
    const char* charset;
    const char* differences = "";
};

// The rest has no counterpart, or only an older one.
TEST(CodePages, MapAsIconvDoes) {
    // Both sets of Arabic digits are written as plain '0' to '9' here, while iconv has no code for
    // them. There are no "=" entries, since 30 to 39 are read as the plain digits on both sides.
    static const char arabicDigits[] =
        "0660>30/ 0661>31/ 0662>32/ 0663>33/ 0664>34/ 0665>35/ 0666>36/ 0667>37/ 0668>38/ 0669>39/ "
        "06F0>30/ 06F1>31/ 06F2>32/ 06F3>33/ 06F4>34/ 06F5>35/ 06F6>36/ 06F7>37/ 06F8>38/ 06F9>39/ ";
    // They begin syllables that EUC-KR lacks, and no text has them.
    std::string controls, written;
    // iconv reads 80 to 9F as the control characters of the same numbers, and these tables have
    // nothing there. For 80 this gives "80=/0080 " and "0080>/80 ". The two kinds are collected
    // apart because differences() lists all codes before all characters.
    for (int c = 0x80; c < 0xA0; ++c) {
        const std::string code = hex({static_cast<char>(c)});
        controls += code + "=/00" + code + " ";
        written += "00" + code + ">/" + code + " ";
    }
    controls += written;
    // The first row names its type, from which the type of the whole list is deduced. A row such
    // as "FF=20AC/00A4 00A4>/FF 20AC>FF/" describes one code that differs: FF is the euro sign
    // here and the currency sign there, so each side lacks the character of the other.
    for (const Page& page : {
             Page{37, "IBM037"},
             {437, "IBM437"},
             {500, "IBM500"},
             {708, "ASMO-708"},
             {737, "CP737"},
             {775, "CP775"},
             {850, "IBM850"},
             {852, "IBM852"},
             {855, "IBM855"},
             {857, "IBM857"},
             {858, "CP858"},
             {860, "IBM860"},
             {861, "IBM861"},
             {862, "IBM862"},
             {863, "IBM863"},
             {864, "IBM864", "0025>25/ "},
             {865, "IBM865"},
             {866, "IBM866"},
             {869, "IBM869"},
             {870, "IBM870", "B0=02D9/00B7 00B7>/B0 02D9>B0/ "},
             {874, "CP874"},
             {875, "IBM875", "6A=007C/ 74=00A0/2207 DD=0387/00B7 007C>6A/ 00A0>74/ 00B7>/DD 0387>DD/ 2207>/74 "},
             {932, "CP932"},
             {936, "GBK"},
             {949, "UHC"},
             {950, "BIG5"},
             {1026, "IBM1026", "9D=00B8/02DB BC=00AF/2014 00AF>BC/ 00B8>9D/ 02DB>/9D 2014>/BC "},
             {1047, "IBM1047"},
             {1140, "IBM1140"},
             {1141, "IBM1141"},
             {1142, "IBM1142"},
             {1143, "IBM1143"},
             {1144, "IBM1144"},
             {1145, "IBM1145"},
             {1146, "IBM1146"},
             {1147, "IBM1147"},
             {1148, "IBM1148"},
             {1149, "IBM1149"},
             {1250, "CP1250"},
             {1251, "CP1251"},
             {1252, "CP1252"},
             {1253, "CP1253"},
             {1254, "CP1254"},
             {1255, "CP1255"},
             {1256, "CP1256", arabicDigits},
             {1257, "CP1257"},
             {1258, "CP1258"},
             {1361, "JOHAB", "5C=005C/20A9 005C>5C/ "},
             {10000, "MACINTOSH", "C6=2206/0394 F0=F8FF/E01E 0394>/C6 2206>C6/ E01E>/F0 F8FF>F0/ "},
             {10007, "MAC-CYRILLIC", "FF=20AC/00A4 00A4>/FF 20AC>FF/ "},
             {10017, "MAC-UK", "FF=20AC/00A4 00A4>/FF 20AC>FF/ "},
             {10029, "MAC-CENTRALEUROPE"},
             {20106, "ISO646-DE"},
             {20107, "ISO646-SE"},
             {20108, "ISO646-NO"},
             {20127, "ASCII"},
             {20261, "T.61-8BIT"},
             {20269, "ISO6937"},
             {20273, "IBM273"},
             {20277, "IBM277"},
             {20278, "IBM278", "71=005C/00C9 E0=00C9/005C 005C>71/E0 00C9>E0/71 203E>BC/ "},
             {20280, "IBM280"},
             {20284, "IBM284"},
             {20285, "IBM285", "A1=00AF/203E 00AF>A1/ "},
             {20297, "IBM297"},
             {20420, "IBM420"},
             {20423, "IBM423"},
             {20424, "IBM424", "78=2017/21D4 8F=00B1/ 00B1>8F/ 2017>78/ 21D4>/78 "},
             {20838, "IBM9030"},
             {20866, "KOI8-R"},
             {20871, "IBM871", "4A=00DE/00FE C0=00FE/00DE 00DE>4A/C0 00FE>C0/4A 203E>BC/ "},
             {20880, "IBM880"},
             {20905, "IBM905"},
             {21025, "IBM1025"},
             {21866, "KOI8-U"},
             {28591, "ISO-8859-1"},
             {28592, "ISO-8859-2"},
             {28593, "ISO-8859-3"},
             {28594, "ISO-8859-4"},
             {28595, "ISO-8859-5"},
             {28596, "ISO-8859-6", arabicDigits},
             {28597, "ISO-8859-7"},
             {28598, "ISO-8859-8"},
             {28599, "ISO-8859-9"},
             {28600, "ISO-8859-10"},
             {28603, "ISO-8859-13"},
             {28604, "ISO-8859-14"},
             {28605, "ISO-8859-15"},
             {28606, "ISO-8859-16"},
             {38598, "ISO-8859-8"},
             {51932, "EUC-JP-MS"},
             {51936, "EUC-CN", "00B7>A1A4/ 2014>A1AA/ "},
             {51949, "EUC-KR", controls.c_str()},
         }) {
        EXPECT_EQ(differences(page.codePage, page.charset), page.differences) << page.codePage;
    }
}

// Codes of three and four bytes, too, and both ways.
TEST(CodePages, MapLongCodesAsIconvDoes) {
    for (const Page& page : {
             // Private characters whose codes the editions give to different ones: ours are the first edition's.
             Page{54936, "GB18030",
                  "E78D>A6D9 E78E>A6DA E78F>A6DB E790>A6DC E791>A6DD E792>A6DE E793>A6DF E794>A6EC E795>A6ED "
                  "E796>A6F3 E816>FE51 E817>FE52 E818>FE53 E81E>FE59 E826>FE61 E82B>FE66 E82C>FE67 E831>FE6C "
                  "E832>FE6D E83B>FE76 E843>FE7E E854>FE90 E855>FE91 E864>FEA0 "},
             {51932, "EUC-JP-MS"},
         }) {
        Peer encoder("UTF-16LE", page.charset), decoder(page.charset, "UTF-16LE");
        std::string found;
        // Takes every character up to U+FFFF, but only each 997th above it, about 1050 in all.
        for (unsigned int c = 1; c < 0x110000; c += c < 0x10000 ? 1 : 997) {
            // The mask keeps the bits above the lowest 16. With 0xF800, as in differences(),
            // characters like U+1D800 would be taken for surrogates and left out.
            if ((c & 0xFFF800) == 0xD800 || c == 0xFEFF || c == 0xFFFE) continue;  // alone, those are marks
            // 0xD7C0 is 0xD800 less 0x40, the part that 0x10000 adds to c >> 10. U+20087 gives
            // 0xD7C0 + 0x80 = D840 and 0xDC00 | 0x87 = DC87.
            const std::string unit =
                c < 0x10000 ? unitOf(c) : unitOf(0xD7C0 + (c >> 10)) + unitOf(0xDC00 | (c & 0x3FF));
            const std::string code = encoder.convert(unit), mine = ours(1200, page.codePage, unit);
            // The bound on c is needed: codePoint gives nothing for two units, and ">" alone would
            // be found in the list.
            const bool isDisputed =
                c < 0x10000 && std::string(page.differences).find(codePoint(unit) + ">") != std::string::npos;
            // A disputed character is listed with our code whether or not iconv agrees, so the
            // expected text fixes those codes. All others appear only when they differ.
            if (isDisputed || mine != code) found += codePoint(unit) + ">" + hex(mine) + " ";
            if (!isDisputed && !code.empty()) {
                // The 'a' behind the code shows that the right number of bytes was taken: one too
                // many would swallow it, one too few would leave something before it.
                EXPECT_EQ(hex(ours(page.codePage, 1200, code + "a")), hex(decoder.convert(code) + unitOf('a')))
                    << hex(code);
            }
        }
        EXPECT_EQ(found, page.differences) << page.codePage;
    }
    // The characters of two units that GB18030 has in two bytes, and those that iconv writes in the same.
    EXPECT_EQ(hex(ours(54936, 65001, "\xFE\x51\xFE\x91")), "F0A08287F0A487BE");
}

TEST(CodePages, FollowTheLocale) {
    // With UTF-8, the language decides: Russian gives 1251 and English 1252, but Japanese gives
    // UTF-8 itself. Any other character set decides by its name, even for an unknown language, and
    // what follows '@' is ignored. Names without a page, such as CP1259, end at 1252.
    const struct {
        const char* locale;
        int codePage;
    } cases[] = {
        {"C", 1252},
        {"en_US.UTF-8", 1252},
        {"ru_RU.UTF-8", 1251},
        {"ja_JP.UTF-8", 65001},
        {"ja_JP.eucJP", 51932},
        {"ko_KR.eucKR", 949},
        {"zh_CN.GB18030", 54936},
        {"is_IS.ISO-8859-10", 28600},
        {"th_TH.ISO-8859-11", 874},
        {"cy_GB.ISO-8859-14", 28604},
        {"de_DE.ISO-8859-15@euro", 28605},
        {"ro_RO.ISO-8859-16", 28606},
        {"pl_PL.ISO-8859-2", 28592},
        {"xx_YY.CP1251", 1251},
        {"xx_YY.CP1259", 1252},
        {"hy_AM.ARMSCII-8", 1252},
    };
    const AnsiCodePage restored(1252);
    const char* const before = getenv("LANG");
    // Copied because setenv may change or release the text that getenv points to.
    const std::string held = before ? before : "";
    for (const auto& c : cases) {
        setenv("LANG", c.locale, 1);
        // With 0 the page is taken from LANG again, and not from a number that was set before.
        Psdk::setAnsiCodePage(0);
        EXPECT_EQ(Psdk::getAnsiCodePage(), c.codePage) << c.locale;
        // The page that was chosen must also be one that the conversion knows.
        EXPECT_EQ(ours(1200, c.codePage, unitOf('a')), "a") << c.locale;
    }
    // A variable that was missing is removed again, which is not the same as setting it to an
    // empty text.
    before ? setenv("LANG", held.c_str(), 1) : unsetenv("LANG");
}

// Of the characters that GB18030 has beyond GBK, only the private ones are left out.
TEST(CodePages, ReadGb18030) {
    Peer encoder("UTF-16LE", "GB18030");
    for (unsigned int c = 1; c < 0x110000; c += c < 0x10000 ? 1 : 997) {
        // Beside the surrogates, this leaves out E000 to F8FF, the private characters.
        if ((c & 0xFFF800) == 0xD800 || (c >= 0xE000 && c < 0xF900)) continue;
        const std::string unit = c < 0x10000 ? unitOf(c) : unitOf(0xD7C0 + (c >> 10)) + unitOf(0xDC00 | (c & 0x3FF));
        const std::string code = encoder.convert(unit);
        if (!code.empty()) {
            // The page is 936, not 54936: codes of four bytes, which GBK itself lacks, must be
            // understood there too. The 'a' shows again that the whole code was taken and nothing
            // behind it.
            EXPECT_EQ(hex(ours(936, 1200, code + "a")), hex(unit + unitOf('a'))) << hex(code);
        }
    }
    // As the edition of 2005 writes them: iconv knows today's codes only.
    EXPECT_EQ(hex(ours(54936, 1200, "\x82\x35\x90\x37\x84\x31\x83\x35")), hex(unitOf(0x9FB4) + unitOf(0xFE19)));
}

}  // namespace
