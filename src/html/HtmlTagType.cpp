/*
 * Sorts lower-case tag names into types and answers yes-or-no questions about types and names.
 * htmlTagTypeOf looks only at how a name begins: it goes through the rules for the first letter,
 * and a name that fits none of them is kCustom. The questions about a type compare it with fixed
 * sets, while those about a name compare the whole name with lists of their own. The tables are
 * constant, so no call depends on an earlier one.
 */
#include "html/HtmlTagType.h"

#include <cstring>
#include <initializer_list>
#include <iterator>

namespace {

using T = HtmlTagType;

// How a name begins; a blank stands for its end. Sorted by the first letter, and the first that fits holds.
constexpr struct {
    // A rule must stand before every shorter one that it begins with: "thead" would be kTh if "th"
    // came first, and "track" would be kTr without the rule "track " above "tr". The rules of a
    // letter must stay together, as the search stops at the next letter.
    const char* start;
    T type;
} kRules[] = {
    {"a ", T::kA},
    {"area", T::kArea},
    {"address", T::kAddress},
    {"applet", T::kApplet},
    {"b ", T::kB},
    {"br", T::kBr},
    {"bi", T::kBig},
    {"body", T::kBody},
    {"basef", T::kBasefont},
    {"base", T::kBase},
    {"block", T::kBlockquote},
    {"bgso", T::kBgsound},
    {"blin", T::kBlink},
    {"butt", T::kButton},
    {"cent", T::kCenter},
    {"capt", T::kCaption},
    {"colg", T::kColgroup},
    {"col", T::kCol},
    {"cite", T::kCite},
    {"dd", T::kDd},
    {"de", T::kDel},
    {"div", T::kDiv},
    {"dir", T::kDir},
    {"dl", T::kDl},
    {"dt", T::kDt},
    {"emb", T::kEmbed},
    {"em", T::kEm},
    {"fon", T::kFont},
    {"foreignobject ", T::kCustom},
    {"for", T::kForm},
    {"frames", T::kFrameset},
    {"fram", T::kFrame},
    {"fiel", T::kFieldset},
    {"h1", T::kH1},
    {"h2", T::kH2},
    {"h3", T::kH3},
    {"h4", T::kH4},
    {"h5", T::kH5},
    {"h6", T::kH6},
    {"he", T::kHead},
    {"hr", T::kHr},
    {"ht", T::kHtml},
    {"i ", T::kI},
    {"im", T::kImg},
    {"input", T::kInput},
    {"if", T::kIframe},
    {"isindex", T::kIsindex},
    {"ins", T::kIns},
    {"ilay", T::kIlayer},
    {"k", T::kKeygen},
    {"link", T::kLink},
    {"line ", T::kCustom},
    {"lineargradient ", T::kCustom},
    {"li", T::kLi},
    {"lab", T::kLabel},
    {"lay", T::kLayer},
    {"leg", T::kLegend},
    {"meta", T::kMeta},
    {"mso:div", T::kMsoDiv},
    {"map", T::kMap},
    {"menu", T::kMenu},
    {"mar", T::kMarquee},
    {"mul", T::kMulticol},
    {"nos", T::kNoscript},
    {"nof", T::kNoframes},
    {"nob", T::kNobr},
    {"noe", T::kNoembed},
    {"nol", T::kNolayer},
    {"opti", T::kOption},
    {"obj", T::kObject},
    {"ol", T::kOl},
    {"optg", T::kOptgroup},
    {"p ", T::kP},
    {"pre", T::kPre},
    {"param", T::kParam},
    {"s ", T::kS},
    {"spac", T::kSpacer},
    {"sp", T::kSpan},
    {"strong", T::kStrong},
    {"script", T::kScript},
    {"style", T::kStyle},
    {"sele", T::kSelect},
    {"smal", T::kSmall},
    {"strik", T::kStrike},
    {"sub", T::kSub},
    {"sup", T::kSup},
    {"serv", T::kServer},
    {"track ", T::kCustom},
    {"tr", T::kTr},
    {"td", T::kTd},
    {"table", T::kTable},
    {"thead", T::kThead},
    {"th", T::kTh},
    {"title", T::kTitle},
    {"tfoot", T::kTfoot},
    {"texta", T::kTextarea},
    {"tbody", T::kTbody},
    {"tt", T::kTt},
    {"u ", T::kU},
    {"ul", T::kUl},
    {"v", T::kVar},
    {"w", T::kWbr},
};

struct FirstRules {
    uint8_t ofLetter[26] = {};
    constexpr FirstRules() {
        // Runs from the last rule to the first, so that the lowest index of a letter is what
        // remains. A letter without rules, such as "g", keeps 0, the index of a rule for "a", and
        // the search ends there at once. The indexes must fit in a byte.
        for (auto i = static_cast<uint8_t>(std::size(kRules)); i-- > 0;) ofLetter[kRules[i].start[0] - 'a'] = i;
    }
};
constexpr FirstRules kFirstRules;

bool fits(const char* name, const char* start) {
    for (; *start && *start == *name; ++name) ++start;
    // Fits when the rule is used up, or when it stands at its blank where the name ends: "b " fits
    // "b", but in "br" the "r" meets the blank.
    return !*start || (*start == ' ' && !*name);
}

}  // namespace

HtmlTagType htmlTagTypeOf(const char* name) {
    if (*name < 'a' || *name > 'z') return T::kCustom;
    for (size_t i = kFirstRules.ofLetter[*name - 'a']; i < std::size(kRules) && kRules[i].start[0] == *name; ++i)
        if (fits(name, kRules[i].start)) return kRules[i].type;
    return T::kCustom;
}

bool isTextFormatting(HtmlTagType type) {
    for (const T other : {T::kB, T::kI, T::kCenter, T::kEm, T::kU, T::kStrong, T::kFont, T::kBig, T::kTt, T::kS,
                          T::kSmall, T::kBr, T::kStrike, T::kSub, T::kSup})
        if (type == other) return true;
    return false;
}

bool isInline(HtmlTagType type) {
    // kS is the one formatting type that isn't inline, and kPre is inline without being a
    // formatting type.
    return type == T::kA || type == T::kSpan || type == T::kPre || (type != T::kS && isTextFormatting(type));
}

template <size_t n>
static bool isOneOf(const char* const (&names)[n], const char* name) {
    for (const char* const other : names)
        if (*other == *name && strcmp(other, name) == 0) return true;
    return false;
}

// The type can't tell this: "source" and "track" are kCustom, which counts as a container.
bool isEmptyHtmlElement(const char* name) {
    static constexpr const char* kNames[] = {"area",  "base", "basefont", "bgsound", "br",     "col",     "embed",
                                             "frame", "hr",   "image",    "img",     "input",  "isindex", "keygen",
                                             "link",  "meta", "param",    "source",  "spacer", "track",   "wbr"};
    return isOneOf(kNames, name);
}

bool isPartOfText(const char* name) {
    static constexpr const char* kNames[] = {"abbr", "acronym", "bdi",  "bdo",   "cite", "code", "data",   "del",
                                             "dfn",  "ins",     "kbd",  "label", "mark", "nobr", "output", "q",
                                             "rp",   "rt",      "ruby", "samp",  "time", "var",  "wbr"};
    // A colon anywhere is enough, so names with a prefix need no entry in the list.
    return isOneOf(kNames, name) || strchr(name, ':');
}
