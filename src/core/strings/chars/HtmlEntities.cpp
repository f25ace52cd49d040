/*
 * Translates between HTML entity names and characters, for text that is read and for text that is
 * escaped. Reading copies the name up to its ";" into a small buffer and finds it by binary
 * search, in one table for Windows-1252 bytes or in another for further characters. Writing goes
 * from a byte to a name through an index made out of the first table. A list of its own decides
 * whether an "&" in text being escaped already begins an entity. The three lists have to stay
 * sorted in strcmp order, or names in them are no longer found.
 */
#include "core/strings/chars/HtmlEntities.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/base/Lasting.h"

namespace {

// One spelling of an entity and the byte it is read as. Several rows may share a byte: "#8364",
// "#x20AC" and "euro" are all 0x80.
struct Entity {
    // Case counts: "Eacute" is 0xC9, "eacute" 0xE9. A number keeps its "#" and is compared as
    // text, so "#08364" isn't found here.
    const char* name;
    unsigned char byte;
};

// The HTML 4 names of the characters of Windows-1252, and the numbers by which the characters of 80 to 9F are known
// outside it. Spaces of any width and the marks without one all stand for a space. Sorted by name, for the search.
const Entity kEntities[] = {
    {"#338", 0x8C},   {"#339", 0x9C},   {"#352", 0x8A},   {"#353", 0x9A},   {"#376", 0x9F},   {"#710", 0x88},
    {"#732", 0x98},   {"#8194", 0x20},  {"#8195", 0x20},  {"#8201", 0x20},  {"#8204", 0x20},  {"#8205", 0x20},
    {"#8206", 0x20},  {"#8207", 0x20},  {"#8211", 0x96},  {"#8212", 0x97},  {"#8216", 0x91},  {"#8217", 0x92},
    {"#8218", 0x82},  {"#8220", 0x93},  {"#8221", 0x94},  {"#8222", 0x84},  {"#8224", 0x86},  {"#8225", 0x87},
    {"#8230", 0x85},  {"#8240", 0x89},  {"#8249", 0x8B},  {"#8250", 0x9B},  {"#8364", 0x80},  {"#8482", 0x99},
    {"#x20AC", 0x80}, {"AElig", 0xC6},  {"Aacute", 0xC1}, {"Acirc", 0xC2},  {"Agrave", 0xC0}, {"Aring", 0xC5},
    {"Atilde", 0xC3}, {"Auml", 0xC4},   {"Ccedil", 0xC7}, {"Dagger", 0x87}, {"ETH", 0xD0},    {"Eacute", 0xC9},
    {"Ecirc", 0xCA},  {"Egrave", 0xC8}, {"Euml", 0xCB},   {"Iacute", 0xCD}, {"Icirc", 0xCE},  {"Igrave", 0xCC},
    {"Iuml", 0xCF},   {"Ntilde", 0xD1}, {"OElig", 0x8C},  {"Oacute", 0xD3}, {"Ocirc", 0xD4},  {"Ograve", 0xD2},
    {"Oslash", 0xD8}, {"Otilde", 0xD5}, {"Ouml", 0xD6},   {"Scaron", 0x8A}, {"THORN", 0xDE},  {"Uacute", 0xDA},
    {"Ucirc", 0xDB},  {"Ugrave", 0xD9}, {"Uuml", 0xDC},   {"Yacute", 0xDD}, {"Yuml", 0x9F},   {"aacute", 0xE1},
    {"acirc", 0xE2},  {"acute", 0xB4},  {"aelig", 0xE6},  {"agrave", 0xE0}, {"amp", 0x26},    {"apos", 0x27},
    {"aring", 0xE5},  {"atilde", 0xE3}, {"auml", 0xE4},   {"bdquo", 0x84},  {"brvbar", 0xA6}, {"bull", 0x95},
    {"ccedil", 0xE7}, {"cedil", 0xB8},  {"cent", 0xA2},   {"circ", 0x88},   {"copy", 0xA9},   {"curren", 0xA4},
    {"dagger", 0x86}, {"deg", 0xB0},    {"divide", 0xF7}, {"eacute", 0xE9}, {"ecirc", 0xEA},  {"egrave", 0xE8},
    {"emsp", 0x20},   {"ensp", 0x20},   {"eth", 0xF0},    {"euml", 0xEB},   {"euro", 0x80},   {"frac12", 0xBD},
    {"frac14", 0xBC}, {"frac34", 0xBE}, {"gt", 0x3E},     {"hellip", 0x85}, {"iacute", 0xED}, {"icirc", 0xEE},
    {"iexcl", 0xA1},  {"igrave", 0xEC}, {"iquest", 0xBF}, {"iuml", 0xEF},   {"laquo", 0xAB},  {"ldquo", 0x93},
    {"lrm", 0x20},    {"lsaquo", 0x8B}, {"lsquo", 0x91},  {"lt", 0x3C},     {"macr", 0xAF},   {"mdash", 0x97},
    {"micro", 0xB5},  {"middot", 0xB7}, {"nbsp", 0x20},   {"ndash", 0x96},  {"not", 0xAC},    {"ntilde", 0xF1},
    {"oacute", 0xF3}, {"ocirc", 0xF4},  {"oelig", 0x9C},  {"ograve", 0xF2}, {"ordf", 0xAA},   {"ordm", 0xBA},
    {"oslash", 0xF8}, {"otilde", 0xF5}, {"ouml", 0xF6},   {"para", 0xB6},   {"permil", 0x89}, {"plusmn", 0xB1},
    {"pound", 0xA3},  {"quot", 0x22},   {"raquo", 0xBB},  {"rdquo", 0x94},  {"reg", 0xAE},    {"rlm", 0x20},
    {"rsaquo", 0x9B}, {"rsquo", 0x92},  {"sbquo", 0x82},  {"scaron", 0x9A}, {"sect", 0xA7},   {"shy", 0xAD},
    {"sup1", 0xB9},   {"sup2", 0xB2},   {"sup3", 0xB3},   {"szlig", 0xDF},  {"thinsp", 0x20}, {"thorn", 0xFE},
    {"tilde", 0x98},  {"times", 0xD7},  {"trade", 0x99},  {"uacute", 0xFA}, {"ucirc", 0xFB},  {"ugrave", 0xF9},
    {"uml", 0xA8},    {"uuml", 0xFC},   {"yacute", 0xFD}, {"yen", 0xA5},    {"yuml", 0xFF},   {"zwj", 0x20},
    {"zwnj", 0x20},
};

// The other names of HTML 4, as Python's html.entities lists them. Sorted.
struct Character {
    const char* name;
    // One UTF-16 unit is enough, as the codes in the table are all below 0x10000. None is 0, which
    // leaves 0 free to mean that nothing was found.
    char16_t code;
};
// The names lrm, rlm, zwj and zwnj are in the table above, too, as a space. What a reader gets
// depends on the function it asks: for "zwj;" htmlEntityByte gives 0x20, otherHtmlEntity 0x200D.
const Character kCharacters[] = {
    {"Alpha", 0x391},    {"Beta", 0x392},    {"Chi", 0x3A7},     {"Delta", 0x394},   {"Epsilon", 0x395},
    {"Eta", 0x397},      {"Gamma", 0x393},   {"Iota", 0x399},    {"Kappa", 0x39A},   {"Lambda", 0x39B},
    {"Mu", 0x39C},       {"Nu", 0x39D},      {"Omega", 0x3A9},   {"Omicron", 0x39F}, {"Phi", 0x3A6},
    {"Pi", 0x3A0},       {"Prime", 0x2033},  {"Psi", 0x3A8},     {"Rho", 0x3A1},     {"Sigma", 0x3A3},
    {"Tau", 0x3A4},      {"Theta", 0x398},   {"Upsilon", 0x3A5}, {"Xi", 0x39E},      {"Zeta", 0x396},
    {"alefsym", 0x2135}, {"alpha", 0x3B1},   {"and", 0x2227},    {"ang", 0x2220},    {"asymp", 0x2248},
    {"beta", 0x3B2},     {"cap", 0x2229},    {"chi", 0x3C7},     {"clubs", 0x2663},  {"cong", 0x2245},
    {"crarr", 0x21B5},   {"cup", 0x222A},    {"dArr", 0x21D3},   {"darr", 0x2193},   {"delta", 0x3B4},
    {"diams", 0x2666},   {"empty", 0x2205},  {"epsilon", 0x3B5}, {"equiv", 0x2261},  {"eta", 0x3B7},
    {"exist", 0x2203},   {"fnof", 0x192},    {"forall", 0x2200}, {"frasl", 0x2044},  {"gamma", 0x3B3},
    {"ge", 0x2265},      {"hArr", 0x21D4},   {"harr", 0x2194},   {"hearts", 0x2665}, {"image", 0x2111},
    {"infin", 0x221E},   {"int", 0x222B},    {"iota", 0x3B9},    {"isin", 0x2208},   {"kappa", 0x3BA},
    {"lArr", 0x21D0},    {"lambda", 0x3BB},  {"lang", 0x2329},   {"larr", 0x2190},   {"lceil", 0x2308},
    {"le", 0x2264},      {"lfloor", 0x230A}, {"lowast", 0x2217}, {"loz", 0x25CA},    {"lrm", 0x200E},
    {"minus", 0x2212},   {"mu", 0x3BC},      {"nabla", 0x2207},  {"ne", 0x2260},     {"ni", 0x220B},
    {"notin", 0x2209},   {"nsub", 0x2284},   {"nu", 0x3BD},      {"oline", 0x203E},  {"omega", 0x3C9},
    {"omicron", 0x3BF},  {"oplus", 0x2295},  {"or", 0x2228},     {"otimes", 0x2297}, {"part", 0x2202},
    {"perp", 0x22A5},    {"phi", 0x3C6},     {"pi", 0x3C0},      {"piv", 0x3D6},     {"prime", 0x2032},
    {"prod", 0x220F},    {"prop", 0x221D},   {"psi", 0x3C8},     {"rArr", 0x21D2},   {"radic", 0x221A},
    {"rang", 0x232A},    {"rarr", 0x2192},   {"rceil", 0x2309},  {"real", 0x211C},   {"rfloor", 0x230B},
    {"rho", 0x3C1},      {"rlm", 0x200F},    {"sdot", 0x22C5},   {"sigma", 0x3C3},   {"sigmaf", 0x3C2},
    {"sim", 0x223C},     {"spades", 0x2660}, {"sub", 0x2282},    {"sube", 0x2286},   {"sum", 0x2211},
    {"sup", 0x2283},     {"supe", 0x2287},   {"tau", 0x3C4},     {"there4", 0x2234}, {"theta", 0x3B8},
    {"thetasym", 0x3D1}, {"uArr", 0x21D1},   {"uarr", 0x2191},   {"upsih", 0x3D2},   {"upsilon", 0x3C5},
    {"weierp", 0x2118},  {"xi", 0x3BE},      {"zeta", 0x3B6},    {"zwj", 0x200D},    {"zwnj", 0x200C},
};

// What a writer takes for an entity that is there already. It knows some spellings that readers don't, and lacks some
// that they do: "&laquo;" is escaped again. Documents written before depend on it. Sorted.
const char* const kKnownNames[] = {
    "AElig",  "Aacute", "Acirc",  "Aelig",  "Agrave", "Aring",  "Atilde", "Auml",   "Ccedil", "Cedil",  "Cent",
    "Copy",   "Curren", "ETH",    "Eacute", "Ecirc",  "Egrave", "Eth",    "Euml",   "Iacute", "Icirc",  "Iexcl",
    "Igrave", "Iquest", "Iuml",   "OElig",  "Oacute", "Ocirc",  "Oelig",  "Ograve", "Ordf",   "Ordm",   "Oslash",
    "Otilde", "Ouml",   "THORN",  "Thorn",  "Uacute", "Ucirc",  "Ugrave", "Uml",    "Utilde", "Uuml",   "Yacute",
    "Yen",    "Yuml",   "aElig",  "aacute", "acirc",  "acute",  "aelig",  "agrave", "amp",    "apos",   "aring",
    "atilde", "auml",   "brkbar", "bull",   "ccedil", "cedil",  "cent",   "copy",   "curren", "deg",    "divide",
    "eTH",    "eacute", "ecirc",  "egrave", "eth",    "euml",   "frac12", "frac14", "frac34", "gt",     "hibar",
    "iacute", "icirc",  "iexcl",  "igrave", "iquest", "iuml",   "lt",     "micro",  "middot", "nbsp",   "not",
    "ntilde", "oElig",  "oacute", "ocirc",  "oelig",  "ograve", "ordf",   "ordm",   "oslash", "otilde", "ouml",
    "para",   "plusmn", "pound",  "quot",   "raquo",  "reg",    "sect",   "shy",    "sup1",   "sup2",   "sup3",
    "szlig",  "tHORN",  "thorn",  "uacute", "ucirc",  "ugrave", "uml",    "utilde", "uuml",   "yacute", "yen",
    "yuml",
};

// The length of "thetasym", the longest name in the three lists. A longer one added to a list
// would never be found until this number grows, because readName gives up first.
constexpr size_t kLongestName = 8;

// Copies the name at p up to its ";". False when there is none within reach.
bool readName(const char* p, char name[kLongestName + 1]) {
    // Runs up to index 8 itself, so that the ";" behind a name of eight letters is still seen: in
    // "thetasym;" it stands at p[8], and the null takes its place.
    for (size_t i = 0; i <= kLongestName; ++i) {
        name[i] = p[i];
        // The text may end before a ";" comes. Stopping at its null keeps the loop from reading
        // past the end.
        if (p[i] == 0) return false;
        if (p[i] != ';') continue;
        name[i] = 0;
        // An "&;" has an empty name, which counts as none.
        return i != 0;
    }
    // Nine bytes without a ";" are more than any name in the lists needs, so an "&" in plain prose
    // costs no more than this short look.
    return false;
}

}  // namespace

// The row with the name at p; null when there is none.
template <class Row, size_t n>
static const Row* findEntity(const Row (&rows)[n], const char* p) {
    char name[kLongestName + 1];
    if (!readName(p, name)) return nullptr;
    // The order is by byte value: "#" comes before capitals and capitals before small letters, so
    // "ETH" precedes "Eacute". A new row has to go where this order puts it.
    const Row* found =
        std::lower_bound(rows, rows + n, name, [](const Row& row, const char* s) { return strcmp(row.name, s) < 0; });
    // The search answers the first row that isn't less than the name, which may be the end or
    // another entity: in kEntities "foo" leads to the row of "frac12".
    return found != rows + n && strcmp(found->name, name) == 0 ? found : nullptr;
}

// The byte is unsigned, so a found entity gives a number that can't be mistaken for the -1:
// "eacute;" gives 233.
int htmlEntityByte(const char* p) {
    const Entity* found = findEntity(kEntities, p);
    return found ? found->byte : -1;
}

// Searches only the second table: "euro;" gives 0 here, although it is an entity. Who wants both
// kinds has to ask htmlEntityByte as well.
char16_t otherHtmlEntity(const char* p) {
    const Character* found = findEntity(kCharacters, p);
    return found ? found->code : u'\0';
}

// Turns kEntities round into an array with a place for each byte, so that a lookup is a single
// index. Places that no row fills stay null.
const char* htmlEntityName(unsigned char byte) {
    struct Names {
        const char* byByte[256] = {};
        Names() {
            for (const Entity& e : kEntities) {
                // Rows with numbers are passed over, since a name is wanted: 0x80 becomes "euro".
                // Without the test for the space, a plain blank would be named "zwnj", after the
                // last row with 0x20.
                if (e.name[0] != '#' && e.byte != ' ') byByte[e.byte] = e.name;
            }
        }
    };
    // The names point to the string literals of kEntities, so they stay valid for the whole run
    // and aren't the caller's to free.
    return lasting<Names>().byByte[byte];
}

bool isWrittenEntity(const char* p) {
    // What follows the "#" isn't looked at: "&#8364;" and "&#x" both keep their "&".
    if (*p == '#') return true;
    char name[kLongestName + 1];
    // Only a name with its ";" counts: "amp;" is one, "amp" at the end of the text isn't. The
    // order is that of strcmp again, hence case matters here, too.
    return readName(p, name) && std::binary_search(std::begin(kKnownNames), std::end(kKnownNames), name,
                                                   [](const char* a, const char* b) { return strcmp(a, b) < 0; });
}
