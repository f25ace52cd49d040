// What is worked out from the texts: a guess at the language, and keys that copies of a message have in common.
#include <algorithm>

#include "core/containers/ExtPtrArraySb.h"
#include "core/text/UnicodeInfo.h"
#include "crypto/hash/_zvMd5.h"
#include "html/_zvHtmlHelp.h"
#include "mail/email/object/ClsEmailCall.h"

using namespace mimetext;

// ---- The language ----

namespace {

using Script = UnicodeInfo;

struct Guess {
    const char* language = nullptr;
    int returnPoint = 0;  // for the log: which rule it was
};

struct Counts : UnicodeInfo {
    explicit Counts(const StringBuffer& utf8) {
        DataBuffer utf16;
        convertWhole(kUtf8, kUtf16, textOf(utf8), utf16);
        ExamineUnicode(utf16.getData2(), static_cast<int>(utf16.getSize() / 2));
    }
    int operator[](int category) const { return GetCount(category); }
};

Guess guessByCharset(const StringBuffer& charset, const Counts& subject, const Counts& body) {
    constexpr int kAlways = -1;
    static const struct {
        const char* patterns[3];
        const char* language;
        int script, returnPoint;
    } kRules[] = {
        {{"windows-1250", "iso-8859-2"}, "central", Script::kCentralEuropean, 1},
        {{"windows-1254", "iso-8859-9"}, "turkish", kAlways, 3},
        {{"windows-1257", "iso-8859-4"}, "baltic", kAlways, 4},
        {{"windows-1258"}, "vietnamese", kAlways, 5},
        {{"windows-1251", "iso-8859-5", "koi*"}, "russian", Script::kCyrillic, 6},
        {{"windows-1253", "iso-8859-7"}, "greek", Script::kGreek, 8},
        {{"windows-1255", "iso-8859-8"}, "hebrew", Script::kHebrew, 10},
        {{"windows-1256", "iso-8859-6"}, "arabic", Script::kArabic, 12},
        {{"windows-874"}, "thai", Script::kThai, 14},
        {{"*jis", "*jp"}, "japanese", Script::kJapanese, 16},
        {{"ks-c*", "*-kr"}, "korean", Script::kKorean, 18},
        {{"big5", "gb*", "*-cn"}, "chinese", Script::kChinese, 20},
    };
    for (const auto& rule : kRules) {
        const auto names = [&](const char* pattern) { return pattern && charset.matches(pattern, true); };
        if (std::none_of(std::begin(rule.patterns), std::end(rule.patterns), names)) continue;
        if (rule.script == kAlways || subject[rule.script] > 0) return {rule.language, rule.returnPoint};
        const int latin = rule.script == Script::kCentralEuropean ? 0 : body[Script::kLatin1];
        if (latin < 2 * body[rule.script]) return {rule.language, rule.returnPoint + 1};
    }
    return {};
}

// Counts are compared in bands, of which there are 26; within one the order below decides.
Guess guessByScript(const Counts& counts, bool isBody) {
    static const struct {
        int script;
        const char* language;
    } kContenders[] = {
        {Script::kVietnamese, "vietnamese"}, {Script::kCyrillic, "russian"}, {Script::kCentralEuropean, "central"},
        {Script::kJapanese, "japanese"},     {Script::kArabic, "arabic"},    {Script::kHebrew, "hebrew"},
        {Script::kGreek, "greek"},           {Script::kKorean, "korean"},    {Script::kThai, "thai"},
        {Script::kChinese, "chinese"}};
    static const char* const kRare[] = {"devanagari", "bengali", "gurmukhi", "gujarati",  "oriya",
                                        "tamil",      "teluga",  "kannada",  "malayalam", "sinhala",
                                        "lao",        "tibetan", "myanmar",  "georgian"};
    const int band = isBody ? 10 : 1, firstPoint = isBody ? 31 : 22;
    for (int threshold = 25 * band; threshold >= 0; threshold -= band) {
        for (int i = 0; i < static_cast<int>(std::size(kContenders)); i++) {
            if (counts[kContenders[i].script] <= threshold) continue;
            const bool isVietnamese =
                kContenders[i].script == Script::kCentralEuropean && counts[Script::kVietnamese] > band;
            return {isVietnamese ? "vietnamese" : kContenders[i].language, i ? firstPoint + i - 1 : firstPoint * 10};
        }
    }
    for (int script = Script::kDevanagari; script <= Script::kGeorgian; script++) {
        if (counts[script] > 0) return {kRare[script - Script::kDevanagari], isBody ? 400 : 300};
    }
    return {};
}

}  // namespace

void ClsEmail::get_Language(XString& out) {
    const PropertyRead read(*this);
    StringBuffer charset, subjectText, bodyText, html;
    setLowerCase(charset, m_root->get_charset_name());
    charset.replaceCharAnsi('_', '-');
    m_log.LogDataSb("charset", charset);
    setText(out, "latin1");
    if (isOneOf(textOf(charset), {"windows-1252", "iso-8859-1", "us-ascii"})) return;

    m_root->getSubjectUtf8(subjectText);
    m_root->getPlainTextBodyUtf8(bodyText);
    m_root->getHtmlBodyUtf8(html);
    _zvHtmlHelp::StripHtml(html);
    bodyText.append(html);
    const Counts subject(subjectText), body(bodyText);
    Guess guess = guessByCharset(charset, subject, body);
    if (!guess.language) guess = guessByScript(subject, false);
    if (!guess.language) guess = guessByScript(body, true);
    if (!guess.language) guess = {"latin1", 40};
    m_log.LogDataLong("returnPoint", guess.returnPoint);
    setText(out, guess.language);
}

// ---- Keys ----

static bool makeKey(const StringBuffer& data, const XString& encoding, bool fold, XString& out, LogBase& log) {
    unsigned char digest[16];
    _zvMd5::digestString(data, digest);
    for (int i = 0; fold && i < 8; i++) digest[i] ^= digest[i + 8];
    DataBuffer key;
    return key.append(digest, fold ? 8 : 16) && key.encodeDB(encoding.getUtf8(), emptiedText(out), log);
}

bool ClsEmail::ComputeGlobalKey(const XString& encoding, bool fold, XString& out) {
    MethodCall call(*this, "ComputeGlobalKey");
    StringBuffer data;
    for (const char* name : {"Message-ID", "Subject", "From", "Date", "To"}) m_root->getHeaderFieldUtf8(name, data);
    data.removeCharOccurances('|');
    return makeKey(data, encoding, fold, out, m_log);
}

bool ClsEmail::ComputeGlobalKey2(const XString& encoding, bool fold, XString& out) {
    MethodCall call(*this, "ComputeGlobalKey2");
    m_log.LogDataLong("bFold", fold);
    StringBuffer data, subject, sender;
    m_root->getHeaderFieldUtf8("Message-ID", data);
    m_root->getSubjectUtf8(subject);
    subject.trimInsideSpaces();
    m_root->getFromAddrUtf8(sender);
    sender.toLowerCase();
    data.append3("\r\n", subject.getString(), "\r\n");
    data.append2(sender.getString(), "\r\n");
    m_root->getHeaderFieldUtf8("Date", data);
    data.append("\r\n");

    ExtPtrArraySb addresses;
    addresses.m_ownsObjects = true;
    for (Kind kind : {Email2::kTo, Email2::kCc}) m_root->addRecipientsForType(kind, addresses, nullptr);
    for (int i = 0; i < addresses.getSize(); i++) addresses.sbAt(i)->toLowerCase();
    addresses.sortSb(true);
    for (int i = 0; i < addresses.getSize(); i++) data.append2(i ? "," : "", addresses.strAt(i));
    m_log.LogDataSb("dataToHash", data);
    return makeKey(data, encoding, fold, out, m_log);
}
