// Written by generate.py.
#include "core/text/tables/CodePages.h"

// Gathers the mapping texts of 108 code pages into one constant table, sorted by page number, and
// gives its size. The arrays are defined elsewhere and are declared here because each table entry
// names one. Their size is unknown at this point, so only the zero codes within a text tell where
// its lists end. A new page needs a declaration here, a definition of the same name, and an entry
// at its sorted place; the entry count then follows by itself.
extern const char16_t codePage37[];
extern const char16_t codePage437[];
extern const char16_t codePage500[];
extern const char16_t codePage708[];
extern const char16_t codePage720[];
extern const char16_t codePage737[];
extern const char16_t codePage775[];
extern const char16_t codePage850[];
extern const char16_t codePage852[];
extern const char16_t codePage855[];
extern const char16_t codePage857[];
extern const char16_t codePage858[];
extern const char16_t codePage860[];
extern const char16_t codePage861[];
extern const char16_t codePage862[];
extern const char16_t codePage863[];
// Code 25 is the Arabic percent sign here, so this page can't have the ASCII flag and spells out
// its lower half. The ordinary percent sign is in the second list: it is written as 25, but 25
// reads back as the Arabic one.
extern const char16_t codePage864[];
extern const char16_t codePage865[];
extern const char16_t codePage866[];
extern const char16_t codePage869[];
extern const char16_t codePage870[];
extern const char16_t codePage874[];
extern const char16_t codePage875[];
extern const char16_t codePage932[];
extern const char16_t codePage936[];
extern const char16_t codePage949[];
extern const char16_t codePage950[];
extern const char16_t codePage1026[];
extern const char16_t codePage1047[];
// The second list writes the overline as BC, a code that the first list gives to the macron, so an
// overline comes back as a macron. Page 1146 does the same with A1, where its own macron is.
extern const char16_t codePage1140[];
extern const char16_t codePage1141[];
extern const char16_t codePage1142[];
extern const char16_t codePage1143[];
extern const char16_t codePage1144[];
extern const char16_t codePage1145[];
extern const char16_t codePage1146[];
extern const char16_t codePage1147[];
extern const char16_t codePage1148[];
extern const char16_t codePage1149[];
extern const char16_t codePage1250[];
extern const char16_t codePage1251[];
// Codes between two runs have no character: this text leaves out 81, 8D, 8F, 90 and 9D.
extern const char16_t codePage1252[];
extern const char16_t codePage1253[];
extern const char16_t codePage1254[];
// Codes above FF are two bytes, the first one in the high half. The run at E0C7 with 2 characters
// gives E0 C7 for U+FB2E and E0 C8 for U+FB2F. Both bytes also have characters of their own, so
// these pairs are in the list for writing only.
extern const char16_t codePage1255[];
// The runs for the digits overlap: the one at 30 with 2 characters covers 30 and 31, and the next
// starts at 31 again. Both U+06F1 and U+0661 are thus written as 31.
extern const char16_t codePage1256[];
extern const char16_t codePage1257[];
extern const char16_t codePage1258[];
extern const char16_t codePage1361[];
extern const char16_t codePage10000[];
extern const char16_t codePage10001[];
extern const char16_t codePage10004[];
extern const char16_t codePage10005[];
extern const char16_t codePage10006[];
extern const char16_t codePage10007[];
extern const char16_t codePage10010[];
extern const char16_t codePage10017[];
// The order of the runs matters here. U+0E48 is at 83 in the first run and again at 88, 98 and E8,
// so all four codes read as it, but it is written as 83.
extern const char16_t codePage10021[];
extern const char16_t codePage10029[];
extern const char16_t codePage10079[];
extern const char16_t codePage10081[];
extern const char16_t codePage10082[];
extern const char16_t codePage20105[];
extern const char16_t codePage20106[];
extern const char16_t codePage20107[];
extern const char16_t codePage20108[];
// Both lists of this text are empty, so the whole mapping comes from the ASCII flag in the table.
extern const char16_t codePage20127[];
// The accent comes before the letter, as in C2 41 for Á. C2 has no character of its own, so these
// pairs can be in the first list and are read as well as written.
extern const char16_t codePage20261[];
extern const char16_t codePage20269[];
extern const char16_t codePage20273[];
extern const char16_t codePage20277[];
extern const char16_t codePage20278[];
extern const char16_t codePage20280[];
extern const char16_t codePage20284[];
extern const char16_t codePage20285[];
extern const char16_t codePage20290[];
extern const char16_t codePage20297[];
extern const char16_t codePage20420[];
extern const char16_t codePage20423[];
extern const char16_t codePage20424[];
extern const char16_t codePage20838[];
extern const char16_t codePage20866[];
extern const char16_t codePage20871[];
extern const char16_t codePage20880[];
extern const char16_t codePage20905[];
extern const char16_t codePage20924[];
extern const char16_t codePage21025[];
extern const char16_t codePage21866[];
extern const char16_t codePage28591[];
extern const char16_t codePage28592[];
extern const char16_t codePage28593[];
extern const char16_t codePage28594[];
extern const char16_t codePage28595[];
extern const char16_t codePage28596[];
extern const char16_t codePage28597[];
extern const char16_t codePage28598[];
extern const char16_t codePage28599[];
extern const char16_t codePage28600[];
extern const char16_t codePage28603[];
extern const char16_t codePage28604[];
extern const char16_t codePage28605[];
extern const char16_t codePage28606[];
extern const char16_t codePage38598[];
extern const char16_t codePage51932[];
extern const char16_t codePage51936[];
extern const char16_t codePage51949[];
extern const char16_t codePage54936[];
extern const char16_t codePage990212[];

// The flag has to agree with the text. The runs of page 437 begin at 80, so without the flag its
// codes 01 to 7F would have no character; those of page 37 begin at 1 and cover all codes to FF.
// The header's extern declaration is needed too, as a const array would otherwise be local to this
// file.
const CodePageText codePageTexts[] = {
    {37, false, codePage37},
    {437, true, codePage437},
    {500, false, codePage500},
    {708, true, codePage708},
    {720, true, codePage720},
    {737, true, codePage737},
    {775, true, codePage775},
    {850, true, codePage850},
    {852, true, codePage852},
    {855, true, codePage855},
    {857, true, codePage857},
    {858, true, codePage858},
    {860, true, codePage860},
    {861, true, codePage861},
    {862, true, codePage862},
    {863, true, codePage863},
    {864, false, codePage864},
    {865, true, codePage865},
    {866, true, codePage866},
    {869, true, codePage869},
    {870, false, codePage870},
    {874, true, codePage874},
    {875, false, codePage875},
    {932, true, codePage932},
    {936, true, codePage936},
    {949, true, codePage949},
    {950, true, codePage950},
    {1026, false, codePage1026},
    {1047, false, codePage1047},
    {1140, false, codePage1140},
    {1141, false, codePage1141},
    {1142, false, codePage1142},
    {1143, false, codePage1143},
    {1144, false, codePage1144},
    {1145, false, codePage1145},
    {1146, false, codePage1146},
    {1147, false, codePage1147},
    {1148, false, codePage1148},
    {1149, false, codePage1149},
    {1250, true, codePage1250},
    {1251, true, codePage1251},
    {1252, true, codePage1252},
    {1253, true, codePage1253},
    {1254, true, codePage1254},
    {1255, true, codePage1255},
    {1256, true, codePage1256},
    {1257, true, codePage1257},
    {1258, true, codePage1258},
    {1361, true, codePage1361},
    {10000, true, codePage10000},
    {10001, true, codePage10001},
    {10004, true, codePage10004},
    {10005, false, codePage10005},
    {10006, true, codePage10006},
    {10007, true, codePage10007},
    {10010, true, codePage10010},
    {10017, true, codePage10017},
    {10021, false, codePage10021},
    {10029, true, codePage10029},
    {10079, true, codePage10079},
    {10081, true, codePage10081},
    {10082, true, codePage10082},
    {20105, false, codePage20105},
    {20106, false, codePage20106},
    {20107, false, codePage20107},
    {20108, false, codePage20108},
    {20127, true, codePage20127},
    {20261, false, codePage20261},
    {20269, true, codePage20269},
    {20273, false, codePage20273},
    {20277, false, codePage20277},
    {20278, false, codePage20278},
    {20280, false, codePage20280},
    {20284, false, codePage20284},
    {20285, false, codePage20285},
    {20290, false, codePage20290},
    {20297, false, codePage20297},
    {20420, false, codePage20420},
    {20423, false, codePage20423},
    {20424, false, codePage20424},
    {20838, false, codePage20838},
    {20866, true, codePage20866},
    {20871, false, codePage20871},
    {20880, false, codePage20880},
    {20905, false, codePage20905},
    {20924, false, codePage20924},
    {21025, false, codePage21025},
    {21866, true, codePage21866},
    {28591, true, codePage28591},
    {28592, true, codePage28592},
    {28593, true, codePage28593},
    {28594, true, codePage28594},
    {28595, true, codePage28595},
    {28596, true, codePage28596},
    {28597, true, codePage28597},
    {28598, true, codePage28598},
    {28599, true, codePage28599},
    {28600, true, codePage28600},
    {28603, true, codePage28603},
    {28604, true, codePage28604},
    {28605, true, codePage28605},
    {28606, true, codePage28606},
    {38598, true, codePage38598},
    {51932, true, codePage51932},
    {51936, true, codePage51936},
    {51949, true, codePage51949},
    {54936, true, codePage54936},
    {990212, false, codePage990212},
};
// Other files see the table as an array of unknown size and can't use sizeof on it, so they need
// this count.
const int numCodePageTexts = sizeof codePageTexts / sizeof codePageTexts[0];
// Stops the build when the table outgrows the limit in the header. With 108 entries, 20 more fit
// before the constant has to be raised.
static_assert(sizeof codePageTexts / sizeof codePageTexts[0] <= kMaxCodePageTexts, "too many");
