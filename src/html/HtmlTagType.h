#pragma once

#include <cstdint>

// The kinds of tag that the parser tells apart.
enum class HtmlTagType : uint8_t {
    // clang-format off
    kNothing,
    // These hold other elements.
    kA, kAddress, kApplet, kB, kBig, kBlockquote, kBody, kCaption, kCenter, kCite, kColgroup, kCustom, kDd, kDel, kDir,
    kDiv, kDl, kDt, kEm, kFont, kForm, kFrameset, kH1, kH2, kH3, kH4, kH5, kH6, kHead, kHtml, kI, kIns, kLabel, kLi,
    kMap, kMenu, kMsoDiv, kNoframes, kNoscript, kOl, kOption, kP, kPre, kS, kScript, kSelect, kSmall, kSpan, kStrike,
    kStrong, kStyle, kSub, kSup, kTable, kTbody, kTd, kTextarea, kTfoot, kTh, kThead, kTitle, kTr, kTt, kU, kUl, kVar,
    // These are empty, whatever stands before their end tag: it belongs to the element around them.
    kArea, kBase, kBasefont, kBgsound, kBlink, kBr, kButton, kCol, kEmbed, kFieldset, kFrame, kHr, kIframe, kIlayer,
    kImg, kInput, kIsindex, kKeygen, kLayer, kLegend, kLink, kMarquee, kMeta, kMulticol, kNobr, kNoembed, kNolayer,
    kObject, kOptgroup, kParam, kServer, kSpacer, kWbr
    // clang-format on
};
constexpr int kNumHtmlTagTypes = static_cast<int>(HtmlTagType::kWbr) + 1;

// Of a lower-case name. The first letters decide: "video" is kVar, and "header" is kHead. Documents that were converted
// before depend on it.
HtmlTagType htmlTagTypeOf(const char* name);

inline bool isContainer(HtmlTagType type) { return type != HtmlTagType::kNothing && type < HtmlTagType::kArea; }
bool isTextFormatting(HtmlTagType type);
bool isInline(HtmlTagType type);  // white space behind its tags counts

// ---- Also of a lower-case name, but of the whole one ----
bool isEmptyHtmlElement(const char* name);  // such as "img", which has no end tag
bool isPartOfText(const char* name);        // such as "code" and "st1:city", which part no words
