#include <new>

#include "api/frame/TextArgs.h"
#include "core/base/MemoryWatch.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvPunyCode.h"
#include "core/text/UnicodeInfo.h"
#include "objects/ClsStringArray.h"
#include "zelvane/ZvSettings.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArray.h"
#include "zelvane/ZvStringArrayW.h"

// ---- Comparing: in the UTF-8 form, so that pointers to the others stay valid ----

bool ZvString::equals(const char* text) const {
    return m_str && (m_utf8 ? m_str->equalsUtf8(text) : m_str->equalsAnsi(text));
}

bool ZvString::equalsW(const wchar_t* text) const { return m_str && m_str->equalsUtf8(WideArg(text).getUtf8()); }

bool ZvString::equalsStr(const ZvString& other) const {
    return m_str && other.m_str && m_str->compareX(*other.m_str) == 0;
}

bool ZvString::equalsIgnoreCase(const char* text) const {
    return m_str && (m_utf8 ? m_str->equalsIgnoreCaseUtf8(text) : m_str->equalsIgnoreCaseAnsi(text));
}

bool ZvString::equalsIgnoreCaseW(const wchar_t* text) const {
    return m_str && m_str->equalsIgnoreCaseUtf8(WideArg(text).getUtf8());
}

bool ZvString::equalsIgnoreCaseStr(const ZvString& other) const {
    return m_str && other.m_str && m_str->equalsIgnoreCaseUtf8(other.m_str->getUtf8());
}

int ZvString::compareStr(const ZvString& other) const {
    return m_str && other.m_str ? m_str->compareX(*other.m_str) : 0;
}

bool ZvString::beginsWith(const char* text) const {
    return m_str && text && m_str->beginsWithUtf8(CharArg(text, m_utf8).getUtf8(), false);
}

bool ZvString::beginsWithW(const wchar_t* text) const {
    return m_str && text && m_str->beginsWithUtf8(WideArg(text).getUtf8(), false);
}

bool ZvString::beginsWithStr(const ZvString& other) const {
    return m_str && other.m_str && m_str->beginsWithUtf8(other.m_str->getUtf8(), false);
}

bool ZvString::endsWith(const char* text) const {
    return m_str && m_str->endsWithUtf8(CharArg(text, m_utf8).getUtf8(), false);
}

bool ZvString::endsWithW(const wchar_t* text) const {
    return m_str && m_str->endsWithUtf8(WideArg(text).getUtf8(), false);
}

bool ZvString::endsWithStr(const ZvString& other) const {
    return m_str && other.m_str && m_str->endsWithUtf8(other.m_str->getUtf8(), false);
}

// ---- Searching ----

int ZvString::indexOf(const char* text) const {
    return m_str ? m_str->indexOfUtf8(CharArg(text, m_utf8).getUtf8()) : -1;
}

int ZvString::indexOfW(const wchar_t* text) const { return m_str ? m_str->indexOfUtf8(WideArg(text).getUtf8()) : -1; }

int ZvString::indexOfStr(const ZvString& other) const {
    return m_str && other.m_str ? m_str->indexOfUtf8(other.m_str->getUtf8()) : -1;
}

bool ZvString::containsSubstring(const char* text) const {
    return m_str && m_str->containsSubstringUtf8(CharArg(text, m_utf8).getUtf8());
}

bool ZvString::containsSubstringW(const wchar_t* text) const {
    return m_str && m_str->containsSubstringUtf8(WideArg(text).getUtf8());
}

bool ZvString::containsSubstringNoCase(const char* text) const {
    if (!m_str) return false;
    if (!text) text = "";
    return m_utf8 ? m_str->containsSubstringNoCaseUtf8(text) : m_str->containsSubstringNoCaseAnsi(text);
}

bool ZvString::containsSubstringNoCaseW(const wchar_t* text) const {
    return m_str && m_str->containsSubstringNoCaseUtf8(WideArg(text).getUtf8());
}

bool ZvString::containsAnyOf(const char* chars) const { return m_str && m_str->containsAnyOf(CharArg(chars, m_utf8)); }

static bool matchesPattern(const XString* s, const char* pattern, bool utf8, bool caseSensitive) {
    if (!s) return false;
    if (!pattern) pattern = "";
    return utf8 ? s->matchesUtf8(pattern, caseSensitive) : s->matchesAnsi(pattern, caseSensitive);
}

bool ZvString::matches(const char* pattern) const { return matchesPattern(m_str, pattern, m_utf8, true); }

bool ZvString::matchesNoCase(const char* pattern) const { return matchesPattern(m_str, pattern, m_utf8, false); }

bool ZvString::matchesW(const wchar_t* pattern) const {
    return matchesPattern(m_str, WideArg(pattern).getUtf8(), true, true);
}

bool ZvString::matchesNoCaseW(const wchar_t* pattern) const {
    return matchesPattern(m_str, WideArg(pattern).getUtf8(), true, false);
}

bool ZvString::matchesStr(const ZvString& pattern) const {
    return pattern.m_str && matchesPattern(m_str, pattern.m_str->getUtf8(), true, true);
}

// ---- Extracting ----

ZvString* ZvString::substring(int start, int count) const {
    ZvString* part = m_str ? createNew() : nullptr;
    if (part && part->m_str) m_str->getSubstring(start, count, *part->m_str);
    return part;
}

ZvString* ZvString::getChar(int index) const { return substring(index, 1); }

static ZvString* delimited(const XString* s, const XString& find, const XString& begin, const XString& end) {
    ZvString* part = s ? ZvString::createNew() : nullptr;
    if (!part) return nullptr;
    XString* out = part->getImpl();
    if (out && s->getDelimited(find.getUtf8(), begin.getUtf8(), end.getUtf8(), *out)) return part;
    delete part;
    return nullptr;
}

ZvString* ZvString::getDelimited(const char* find, const char* begin, const char* end) const {
    return delimited(m_str, CharArg(find, m_utf8), CharArg(begin, m_utf8), CharArg(end, m_utf8));
}

ZvString* ZvString::getDelimitedW(const wchar_t* find, const wchar_t* begin, const wchar_t* end) const {
    return delimited(m_str, WideArg(find), WideArg(begin), WideArg(end));
}

// ---- Changing ----

void ZvString::trim() {
    if (XString* s = getImpl()) s->trim();
}

void ZvString::trim2() {
    if (XString* s = getImpl()) s->trim2();
}

void ZvString::trimInsideSpaces() {
    if (XString* s = getImpl()) s->trimInsideSpaces();
}

void ZvString::toCRLF() {
    if (XString* s = getImpl()) s->toCRLF();
}

void ZvString::toLF() {
    if (XString* s = getImpl()) s->toLF();
}

void ZvString::toLowerCase() {
    if (XString* s = getImpl()) s->toLowerCase();
}

void ZvString::toUpperCase() {
    if (XString* s = getImpl()) s->toUpperCase();
}

void ZvString::shorten(int count) {
    if (XString* s = getImpl()) s->shortenNumChars(count);
}

void ZvString::chopAtStr(const char* text) {
    if (XString* s = getImpl()) s->chopAtSubstrUtf8(CharArg(text, m_utf8).getUtf8(), false);
}

void ZvString::chopAtStr(const ZvString& text) {
    if (m_str && text.m_str) getImpl()->chopAtSubstrUtf8(text.m_str->getUtf8(), false);
}

void ZvString::chopAtFirstChar(char ansi) {
    if (XString* s = getImpl()) s->chopAtFirstChar(ansi);
}

void ZvString::removeChunk(int start, int count) {
    if (XString* s = getImpl()) s->removeChunk(start, count);
}

void ZvString::removeCharOccurances(char ansi) {
    if (XString* s = getImpl()) s->removeCharOccurances(ansi);
}

void ZvString::removeCharOccurancesU(wchar_t c) { replaceCharU(c, L'\0'); }

void ZvString::eliminateChar(char ansi, int) { removeCharOccurances(ansi); }

void ZvString::replaceChar(char from, char to) {
    if (XString* s = getImpl()) s->replaceChar(from, to);
}

void ZvString::replaceCharU(wchar_t from, wchar_t to) {
    const wchar_t find[] = {from, 0}, replacement[] = {to, 0};
    replaceAllOccurancesW(find, replacement);
}

static int replaceEach(XString* s, const XString& from, const XString& to, bool ignoreCase) {
    return s && !from.isEmpty() ? s->replaceAllOccurancesUtf8(from.getUtf8(), to.getUtf8(), ignoreCase) : 0;
}

static bool replaceOne(XString* s, const XString& from, const XString& to, bool ignoreCase) {
    return s && !from.isEmpty() && s->replaceFirstOccuranceUtf8(from.getUtf8(), to.getUtf8(), ignoreCase);
}

int ZvString::replaceAll(const ZvString& from, const ZvString& to) {
    return from.m_str && to.m_str ? replaceEach(getImpl(), *from.m_str, *to.m_str, false) : 0;
}

bool ZvString::replaceFirst(const ZvString& from, const ZvString& to) {
    return from.m_str && to.m_str && replaceOne(getImpl(), *from.m_str, *to.m_str, false);
}

int ZvString::removeAll(const ZvString& text) { return replaceAll(text, ZvString()); }

bool ZvString::removeFirst(const ZvString& text) { return replaceFirst(text, ZvString()); }

int ZvString::replaceAllOccurances(const char* from, const char* to) {
    return replaceEach(getImpl(), CharArg(from, m_utf8), CharArg(to, m_utf8), false);
}

// Here and below, wide texts are converted first: they may be what getUnicode returned, which goes with the change.
int ZvString::replaceAllOccurancesW(const wchar_t* from, const wchar_t* to) {
    const WideArg find(from), replacement(to);
    return replaceEach(getImpl(), find, replacement, false);
}

int ZvString::replaceAllOccurancesNoCase(const char* from, const char* to) {
    return replaceEach(getImpl(), CharArg(from, m_utf8), CharArg(to, m_utf8), true);
}

bool ZvString::replaceFirstOccurance(const char* from, const char* to) {
    return replaceOne(getImpl(), CharArg(from, m_utf8), CharArg(to, m_utf8), false);
}

bool ZvString::replaceFirstOccuranceW(const wchar_t* from, const wchar_t* to) {
    const WideArg find(from), replacement(to);
    return replaceOne(getImpl(), find, replacement, false);
}

bool ZvString::replaceFirstOccuranceNoCase(const char* from, const char* to) {
    return replaceOne(getImpl(), CharArg(from, m_utf8), CharArg(to, m_utf8), true);
}

static int replaceBetween(XString* s, const XString& begin, const XString& end, const XString& from,
                          const XString& to) {
    if (!s) return 0;
    return s->replaceAllOccurancesBetweenUtf8(begin.getUtf8(), end.getUtf8(), from.getUtf8(), to.getUtf8());
}

int ZvString::replaceAllOccurancesBetween(const char* begin, const char* end, const char* from, const char* to) {
    return replaceBetween(getImpl(), CharArg(begin, m_utf8), CharArg(end, m_utf8), CharArg(from, m_utf8),
                          CharArg(to, m_utf8));
}

int ZvString::replaceAllOccurancesBetweenW(const wchar_t* begin, const wchar_t* end, const wchar_t* from,
                                           const wchar_t* to) {
    const WideArg first(begin), last(end), find(from), replacement(to);
    return replaceBetween(getImpl(), first, last, find, replacement);
}

void ZvString::removeDelimited(const char* begin, const char* end, bool caseSensitive) {
    const CharArg first(begin, m_utf8), last(end, m_utf8);
    const bool isExact = caseSensitive || !first.is7bit() || !last.is7bit();  // other cases are known of ASCII only
    if (XString* s = getImpl()) s->getUtf8Sb_rw().removeDelimited(first.getUtf8(), last.getUtf8(), isExact);
}

// ---- Encodings ----

// A name that names no charset stands for the ANSI code page.
static void recode(XString* s, bool (XString::*operation)(const char*), const char* charset) {
    if (s) (s->*operation)(_zvCharset().setByName(charset) ? charset : "ansi");
}

void ZvString::base64Encode(const char* charset) { recode(getImpl(), &XString::base64Encode, charset); }
void ZvString::base64EncodeW(const wchar_t* charset) { base64Encode(WideArg(charset).getUtf8()); }
void ZvString::base64Decode(const char* charset) { recode(getImpl(), &XString::base64Decode, charset); }
void ZvString::base64DecodeW(const wchar_t* charset) { base64Decode(WideArg(charset).getUtf8()); }
void ZvString::qpEncode(const char* charset) { recode(getImpl(), &XString::qpEncode, charset); }
void ZvString::qpEncodeW(const wchar_t* charset) { qpEncode(WideArg(charset).getUtf8()); }
void ZvString::qpDecode(const char* charset) { recode(getImpl(), &XString::qpDecode, charset); }
void ZvString::qpDecodeW(const wchar_t* charset) { qpDecode(WideArg(charset).getUtf8()); }
void ZvString::hexEncode(const char* charset) { recode(getImpl(), &XString::hexEncode, charset); }
void ZvString::hexEncodeW(const wchar_t* charset) { hexEncode(WideArg(charset).getUtf8()); }
void ZvString::hexDecode(const char* charset) { recode(getImpl(), &XString::hexDecode, charset); }
void ZvString::hexDecodeW(const wchar_t* charset) { hexDecode(WideArg(charset).getUtf8()); }
void ZvString::urlEncode(const char* charset) { recode(getImpl(), &XString::urlEncode, charset); }
void ZvString::urlEncodeW(const wchar_t* charset) { urlEncode(WideArg(charset).getUtf8()); }
void ZvString::urlDecode(const char* charset) { recode(getImpl(), &XString::urlDecode, charset); }
void ZvString::urlDecodeW(const wchar_t* charset) { urlDecode(WideArg(charset).getUtf8()); }

void ZvString::qbDecode() {
    if (XString* s = getImpl()) s->qbDecode();
}

void ZvString::entityEncode() {
    if (XString* s = getImpl()) s->entityEncode_A();
}

void ZvString::entityDecode() {
    if (XString* s = getImpl()) s->entityDecode();
}

void ZvString::encodeXMLSpecial() {
    if (XString* s = getImpl()) s->encodeXMLSpecial();
}

void ZvString::decodeXMLSpecial() {
    if (XString* s = getImpl()) s->decodeXMLSpecial();
}

// Text that can't be converted becomes empty.
static void convertPunycode(XString* s, bool (*convert)(const XString&, XString&, LogBase&)) {
    if (!s) return;
    LogNull log;
    XString converted;
    convert(*s, converted, log);
    s->copyFromX(converted);
}

void ZvString::punyEncode() { convertPunycode(getImpl(), &_zvPunyCode::punyEncode); }
void ZvString::punyDecode() { convertPunycode(getImpl(), &_zvPunyCode::punyDecode); }

void ZvString::obfuscate() {
    if (XString* s = getImpl()) s->obfus();
}

void ZvString::unobfuscate() {
    if (XString* s = getImpl()) s->unobfus();
}

// ---- Files ----

static bool loadText(XString* s, const XString& path, const char* charset) {
    LogNull log;
    XString text;
    DataBuffer bytes;
    if (!s || !_zvCharset::isKnown(charset, log)) return false;
    bytes.m_secure = s->getSecureX();
    text.setSecureX(bytes.m_secure);
    if (!bytes.loadFileUtf8(path.getUtf8(), &log)) return false;
    const int named = charset && *charset ? XString::charsetToCodePage(XString(charset)) : 0;
    const int shown = bytes.detectObviousCodePage(named);
    return (shown > 0 ? text.setFromDb_cp(shown, bytes) : text.setFromDb(charset, bytes)) && s->copyFromX(text);
}

bool ZvString::loadFile(const char* path, const char* charset) {
    return loadText(getImpl(), PathArg(path, m_utf8), charset);
}

bool ZvString::loadFileW(const wchar_t* path, const wchar_t* charset) {
    const WideArg file(path), name(charset);
    return loadText(getImpl(), file, name.getUtf8());
}

static bool saveText(const XString* s, const XString& path, const char* charset) {
    const MemoryWatch memory;
    _zvCharset wanted;
    wanted.setByName(charset);
    return s && !path.isEmpty() && s->saveToFile2(path.getUtf8(), charset, wanted.m_bomMode == _zvCharset::kBomWanted);
}

bool ZvString::saveToFile(const char* path, const char* charset) const {
    return saveText(m_str, PathArg(path, m_utf8), charset);
}

bool ZvString::saveToFileW(const wchar_t* path, const wchar_t* charset) const {
    return saveText(m_str, WideArg(path), charset ? WideArg(charset).getUtf8() : nullptr);
}

// ---- Scripts ----

static int countOf(const XString* s, UnicodeInfo::Category category) {
    if (!s) return 0;
    UnicodeInfo info;
    info.ExamineUnicode(s->getUtf16_xe(), static_cast<int>(s->getSizeUtf16() / 2));
    return info.GetCount(category);
}

int ZvString::get_NumAscii() const { return countOf(m_str, UnicodeInfo::kAscii); }
int ZvString::get_NumLatin() const { return countOf(m_str, UnicodeInfo::kLatin1); }
int ZvString::get_NumCentralEuro() const { return countOf(m_str, UnicodeInfo::kCentralEuropean); }
int ZvString::get_NumGreek() const { return countOf(m_str, UnicodeInfo::kGreek); }
int ZvString::get_NumCyrillic() const { return countOf(m_str, UnicodeInfo::kCyrillic); }
int ZvString::get_NumHebrew() const { return countOf(m_str, UnicodeInfo::kHebrew); }
int ZvString::get_NumArabic() const { return countOf(m_str, UnicodeInfo::kArabic); }
int ZvString::get_NumThai() const { return countOf(m_str, UnicodeInfo::kThai); }
int ZvString::get_NumChinese() const { return countOf(m_str, UnicodeInfo::kChinese); }
int ZvString::get_NumJapanese() const { return countOf(m_str, UnicodeInfo::kJapanese); }
int ZvString::get_NumKorean() const { return countOf(m_str, UnicodeInfo::kKorean); }

// ---- Splitting ----

// Moves the parts into a new array. The caller's reference goes to the exported object.
template <class Array>
static Array* arrayOf(ExtPtrArraySb& parts, bool keepEmpty) {
    ClsStringArray* impl = ClsStringArray::createNewCls();
    if (!impl) return nullptr;
    impl->put_Unique(false);
    for (int i = 0; i < parts.getSize(); i++) {
        const StringBuffer* part = parts.sbAt(i);
        if (part && (keepEmpty || part->getSize())) impl->appendUtf8N(part->getString(), part->getSize());
    }
    auto* array = new (std::nothrow) Array(*impl);
    if (!array) impl->deleteSelf();
    return array;
}

// At the characters, or into tokens.
template <class Array>
static Array* splitText(const XString* s, const XString& chars, bool quotes, bool escapes, bool keepEmpty) {
    if (!s) return nullptr;
    ExtPtrArraySb parts;
    parts.m_ownsObjects = true;
    s->getUtf8Sb().split2(parts, chars.getUtf8(), quotes, escapes);
    return arrayOf<Array>(parts, keepEmpty);
}

template <class Array>
static Array* tokensOf(const XString* s, const XString& punctuation) {
    if (!s) return nullptr;
    ExtPtrArraySb parts;
    parts.m_ownsObjects = true;
    s->getUtf8Sb().tokenize(parts, punctuation.getUtf8());
    return arrayOf<Array>(parts, false);
}

static constexpr char kWhiteSpace[] = " \t\r\n";

ZvStringArray* ZvString::split(char c, bool quotes, bool escapes, bool keepEmpty) const {
    const char chars[] = {c, 0};
    return split2(chars, quotes, escapes, keepEmpty);
}
ZvStringArrayW* ZvString::w_split(char c, bool quotes, bool escapes, bool keepEmpty) const {
    const char chars[] = {c, 0};
    return w_split2(chars, quotes, escapes, keepEmpty);
}
ZvStringArray* ZvString::split2(const char* chars, bool quotes, bool escapes, bool keepEmpty) const {
    return splitText<ZvStringArray>(m_str, CharArg(chars, m_utf8), quotes, escapes, keepEmpty);
}
ZvStringArrayW* ZvString::w_split2(const char* chars, bool quotes, bool escapes, bool keepEmpty) const {
    return splitText<ZvStringArrayW>(m_str, CharArg(chars, m_utf8), quotes, escapes, keepEmpty);
}
ZvStringArray* ZvString::split2W(const wchar_t* chars, bool quotes, bool escapes, bool keepEmpty) const {
    return splitText<ZvStringArray>(m_str, WideArg(chars), quotes, escapes, keepEmpty);
}
ZvStringArrayW* ZvString::w_split2W(const wchar_t* chars, bool quotes, bool escapes, bool keepEmpty) const {
    return splitText<ZvStringArrayW>(m_str, WideArg(chars), quotes, escapes, keepEmpty);
}
ZvStringArray* ZvString::splitAtWS() const { return split2(kWhiteSpace, true, true, false); }
ZvStringArrayW* ZvString::w_splitAtWS() const { return w_split2(kWhiteSpace, true, true, false); }
ZvStringArray* ZvString::tokenize(const char* punctuation) const {
    return tokensOf<ZvStringArray>(m_str, CharArg(punctuation, m_utf8));
}
ZvStringArrayW* ZvString::w_tokenize(const char* punctuation) const {
    return tokensOf<ZvStringArrayW>(m_str, CharArg(punctuation, m_utf8));
}
ZvStringArray* ZvString::tokenizeW(const wchar_t* punctuation) const {
    return tokensOf<ZvStringArray>(m_str, WideArg(punctuation));
}
ZvStringArrayW* ZvString::w_tokenizeW(const wchar_t* punctuation) const {
    return tokensOf<ZvStringArrayW>(m_str, WideArg(punctuation));
}
