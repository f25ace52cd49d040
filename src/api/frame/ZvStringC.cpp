/*
 * Plain functions that make ZvString usable from C: each takes the object as a pointer and passes
 * the call to the method behind it. A null self is accepted throughout and gives a neutral result:
 * nothing done, a null pointer, 0 for yes-or-no answers, and -1 for most counts and positions.
 * Arguments that the methods take by reference are pointers here and are tested too, while char
 * and wchar_t pointers go on untested. An object begins with ZvString_CreateA or ZvString_clone
 * and ends with ZvString_DisposeA.
 */
#include "zelvane/c/ZvString.h"
#include "zelvane/ZvString.h"

// The caller owns the result and must give it to ZvString_DisposeA. Null means that there was no
// memory.
ZvString* ZvString_CreateA() { return ZvString::createNew(); }
// Null is allowed, as delete ignores it. Texts that the reading functions returned for this object
// end with it.
void ZvString_DisposeA(ZvString* self) { delete self; }
// The copy is independent of self and needs a ZvString_DisposeA of its own.
ZvString* ZvString_clone(ZvString* self) { return self ? self->clone() : nullptr; }
void ZvString_minimizeMemory(ZvString* self) {
    if (self) self->minimizeMemory();
}

// Reads the text as UTF-8 or ANSI by the object's own setting, which starts from the process-wide
// default; the two functions below fix the charset instead.
void ZvString_setString(ZvString* self, const char* text) {
    if (self) self->setString(text);
}
void ZvString_setStringAnsi(ZvString* self, const char* text) {
    if (self) self->setStringAnsi(text);
}
void ZvString_setStringUtf8(ZvString* self, const char* text) {
    if (self) self->setStringUtf8(text);
}
// The text may be what ZvString_getUnicode returned for the same object, since it is read before
// that form is dropped.
void ZvString_setStringU(ZvString* self, const wchar_t* text) {
    if (self) self->setStringU(text);
}
// A null other leaves self unchanged; it doesn't empty it.
void ZvString_setStr(ZvString* self, const ZvString* other) {
    if (self && other) self->setStr(*other);
}
void ZvString_clear(ZvString* self) {
    if (self) self->clear();
}

// Follows the same charset setting as ZvString_setString.
void ZvString_append(ZvString* self, const char* text) {
    if (self) self->append(text);
}
void ZvString_appendAnsi(ZvString* self, const char* text) {
    if (self) self->appendAnsi(text);
}
void ZvString_appendUtf8(ZvString* self, const char* text) {
    if (self) self->appendUtf8(text);
}
void ZvString_appendU(ZvString* self, const wchar_t* text) {
    if (self) self->appendU(text);
}
// The test of other is needed here because the method takes a reference, which can't be null.
void ZvString_appendStr(ZvString* self, const ZvString* other) {
    if (self && other) self->appendStr(*other);
}
// Counts bytes: a character of three bytes in UTF-8 takes 3, and a smaller number would cut it.
void ZvString_appendN(ZvString* self, const char* text, uint32_t numBytes) {
    if (self) self->appendN(text, numBytes);
}
// Counts wchar_t units, so a character beyond U+FFFF takes 2 where wchar_t has 2 bytes. Zero or a
// negative number adds nothing.
void ZvString_appendNU(ZvString* self, const wchar_t* text, int numChars) {
    if (self) self->appendNU(text, numChars);
}
// The byte is taken as ANSI whatever the charset setting, so a UTF-8 sequence can't be added byte
// by byte.
void ZvString_appendChar(ZvString* self, char ansi) {
    if (self) self->appendChar(ansi);
}
void ZvString_appendInt(ZvString* self, int value) {
    if (self) self->appendInt(value);
}
// Null data or a size of 0 adds nothing; the method tests for both.
void ZvString_appendHexData(ZvString* self, const void* data, uint32_t size) {
    if (self) self->appendHexData(data, size);
}
void ZvString_appendEnc(ZvString* self, const char* text, const char* charset) {
    if (self) self->appendEnc(text, charset);
}
// A count of zero or less adds nothing.
void ZvString_appendRandom(ZvString* self, int numBytes, const char* encoding) {
    if (self) self->appendRandom(numBytes, encoding);
}
void ZvString_appendCurrentDateRfc822(ZvString* self) {
    if (self) self->appendCurrentDateRfc822();
}
// A null date adds nothing. The fields are taken as local time.
void ZvString_appendDateRfc822(ZvString* self, const SYSTEMTIME* localTime) {
    if (self && localTime) self->appendDateRfc822(*localTime);
}
// The same fields are taken as GMT here, so they name another moment than above unless the local
// zone equals GMT.
void ZvString_appendDateRfc822Gmt(ZvString* self, const SYSTEMTIME* gmt) {
    if (self && gmt) self->appendDateRfc822Gmt(*gmt);
}
void ZvString_prepend(ZvString* self, const char* text) {
    if (self) self->prepend(text);
}
// The prefix may be the object's own wide form, as prependW converts it before it changes the
// text.
void ZvString_prependW(ZvString* self, const wchar_t* text) {
    if (self) self->prependW(text);
}

// The pointer belongs to self: don't free it, and copy the text before self is changed or disposed
// of.
const char* ZvString_getString(ZvString* self) { return self ? self->getString() : nullptr; }
const char* ZvString_getStringAnsi(ZvString* self) { return self ? self->getAnsi() : nullptr; }
// Gives modified UTF-8 while g_allow_4byte_utf8 is off, whatever the object's own setting.
const char* ZvString_getStringUtf8(ZvString* self) { return self ? self->getUtf8() : nullptr; }
// Lack of memory shows as an empty text and not as null, so ZvString_isEmpty is the way to tell
// the two apart.
const wchar_t* ZvString_getUnicode(ZvString* self) { return self ? self->getUnicode() : nullptr; }
// The next call for the same object overwrites the result, even with another charset.
const char* ZvString_getEnc(ZvString* self, const char* charset) { return self ? self->getEnc(charset) : nullptr; }
// The -1 tells a null self from an empty text, which has size 0.
int ZvString_getSizeAnsi(ZvString* self) { return self ? self->getSizeAnsi() : -1; }
// Measures the form that ZvString_getStringUtf8 returns, modified UTF-8 included.
int ZvString_getSizeUtf8(ZvString* self) { return self ? self->getSizeUtf8() : -1; }
int ZvString_getSizeUnicode(ZvString* self) { return self ? self->getSizeUnicode() : -1; }
int ZvString_getNumChars(ZvString* self) { return self ? self->getNumChars() : -1; }
// A null self gives 0, the same as a text with content, so 0 alone doesn't prove that there is
// text.
int ZvString_isEmpty(ZvString* self) { return self && self->isEmpty(); }
char ZvString_charAt(ZvString* self, int index) { return self ? self->charAt(index) : '\0'; }
// An index out of range gives a zero character, as a null self does.
wchar_t ZvString_charAtU(ZvString* self, int index) { return self ? self->charAtU(index) : L'\0'; }
char ZvString_lastChar(ZvString* self) { return self ? self->lastChar() : '\0'; }
int ZvString_countCharOccurances(ZvString* self, char ansi) { return self ? self->countCharOccurances(ansi) : -1; }
// For a null self the result is -1, which the text "-1" gives too; a caller that cares must test
// the pointer itself.
int ZvString_intValue(ZvString* self) { return self ? self->intValue() : -1; }
// Falls back to 0 and not to -1 like ZvString_intValue.
double ZvString_doubleValue(ZvString* self) { return self ? self->doubleValue() : 0; }

// The && makes the result exactly 0 or 1.
int ZvString_equals(ZvString* self, const char* text) { return self && self->equals(text); }
int ZvString_equalsW(ZvString* self, const wchar_t* text) { return self && self->equalsW(text); }
// Two null pointers don't count as equal: the result is 0.
int ZvString_equalsStr(ZvString* self, const ZvString* other) { return self && other && self->equalsStr(*other); }
int ZvString_equalsIgnoreCase(ZvString* self, const char* text) { return self && self->equalsIgnoreCase(text); }
int ZvString_equalsIgnoreCaseW(ZvString* self, const wchar_t* text) { return self && self->equalsIgnoreCaseW(text); }
int ZvString_equalsIgnoreCaseStr(ZvString* self, const ZvString* other) {
    return self && other && self->equalsIgnoreCaseStr(*other);
}
// A null on either side gives -1, so even two nulls don't compare as 0.
int ZvString_compareStr(ZvString* self, const ZvString* other) { return self && other ? self->compareStr(*other) : -1; }
int ZvString_beginsWith(ZvString* self, const char* text) { return self && self->beginsWith(text); }
int ZvString_beginsWithW(ZvString* self, const wchar_t* text) { return self && self->beginsWithW(text); }
// A null other is no prefix and gives 0.
int ZvString_beginsWithStr(ZvString* self, const ZvString* other) {
    return self && other && self->beginsWithStr(*other);
}
int ZvString_endsWith(ZvString* self, const char* text) { return self && self->endsWith(text); }
int ZvString_endsWithW(ZvString* self, const wchar_t* text) { return self && self->endsWithW(text); }
int ZvString_endsWithStr(ZvString* self, const ZvString* other) { return self && other && self->endsWithStr(*other); }
// Uses -1 for a null self because 0 is a position, the start of the text.
int ZvString_indexOf(ZvString* self, const char* text) { return self ? self->indexOf(text) : -1; }
int ZvString_indexOfW(ZvString* self, const wchar_t* text) { return self ? self->indexOfW(text) : -1; }
int ZvString_indexOfStr(ZvString* self, const ZvString* other) { return self && other ? self->indexOfStr(*other) : -1; }
int ZvString_containsSubstring(ZvString* self, const char* text) { return self && self->containsSubstring(text); }
int ZvString_containsSubstringW(ZvString* self, const wchar_t* text) { return self && self->containsSubstringW(text); }
int ZvString_containsSubstringNoCase(ZvString* self, const char* text) {
    return self && self->containsSubstringNoCase(text);
}
int ZvString_containsSubstringNoCaseW(ZvString* self, const wchar_t* text) {
    return self && self->containsSubstringNoCaseW(text);
}
int ZvString_matches(ZvString* self, const char* pattern) { return self && self->matches(pattern); }
int ZvString_matchesW(ZvString* self, const wchar_t* pattern) { return self && self->matchesW(pattern); }
// A null pattern matches nothing.
int ZvString_matchesStr(ZvString* self, const ZvString* pattern) {
    return self && pattern && self->matchesStr(*pattern);
}
int ZvString_matchesNoCase(ZvString* self, const char* pattern) { return self && self->matchesNoCase(pattern); }
int ZvString_matchesNoCaseW(ZvString* self, const wchar_t* pattern) { return self && self->matchesNoCaseW(pattern); }

// A null result can go straight into another function of this group, as they accept a null self.
ZvString* ZvString_substring(ZvString* self, int start, int count) {
    return self ? self->substring(start, count) : nullptr;
}
ZvString* ZvString_getChar(ZvString* self, int index) { return self ? self->getChar(index) : nullptr; }

// Changes self in place, as the functions below do, so pointers obtained from the reading
// functions must be fetched again afterwards.
void ZvString_trim(ZvString* self) {
    if (self) self->trim();
}
void ZvString_trim2(ZvString* self) {
    if (self) self->trim2();
}
void ZvString_trimInsideSpaces(ZvString* self) {
    if (self) self->trimInsideSpaces();
}
void ZvString_toCRLF(ZvString* self) {
    if (self) self->toCRLF();
}
void ZvString_toLF(ZvString* self) {
    if (self) self->toLF();
}
void ZvString_toLowerCase(ZvString* self) {
    if (self) self->toLowerCase();
}
void ZvString_toUpperCase(ZvString* self) {
    if (self) self->toUpperCase();
}
void ZvString_shorten(ZvString* self, int count) {
    if (self) self->shorten(count);
}
// A null text cuts nothing.
void ZvString_chopAtStr(ZvString* self, const ZvString* text) {
    if (self && text) self->chopAtStr(*text);
}
void ZvString_chopAtFirstChar(ZvString* self, char ansi) {
    if (self) self->chopAtFirstChar(ansi);
}
// Tests self alone; start and count reach the method as they are.
void ZvString_removeChunk(ZvString* self, int start, int count) {
    if (self) self->removeChunk(start, count);
}
void ZvString_removeCharOccurances(ZvString* self, char ansi) {
    if (self) self->removeCharOccurances(ansi);
}
// Passes any on as it is, unlike the flags of ZvString_split, which are compared with 0 first.
void ZvString_eliminateChar(ZvString* self, char ansi, int any) {
    if (self) self->eliminateChar(ansi, any);
}
void ZvString_replaceChar(ZvString* self, char from, char to) {
    if (self) self->replaceChar(from, to);
}
// The result is a count: 0 means that self was searched without a replacement, -1 that one of the
// three pointers was null.
int ZvString_replaceAll(ZvString* self, const ZvString* from, const ZvString* to) {
    return self && from && to ? self->replaceAll(*from, *to) : -1;
}
// Answers yes or no, so a null pointer gives 0 here and not -1 as in ZvString_replaceAll.
int ZvString_replaceFirst(ZvString* self, const ZvString* from, const ZvString* to) {
    return self && from && to && self->replaceFirst(*from, *to);
}
int ZvString_removeAll(ZvString* self, const ZvString* text) { return self && text ? self->removeAll(*text) : -1; }
int ZvString_removeFirst(ZvString* self, const ZvString* text) { return self && text && self->removeFirst(*text); }
// Takes plain texts for from and to and tests self alone.
int ZvString_replaceAllOccurances(ZvString* self, const char* from, const char* to) {
    return self ? self->replaceAllOccurances(from, to) : -1;
}
int ZvString_replaceAllOccurancesW(ZvString* self, const wchar_t* from, const wchar_t* to) {
    return self ? self->replaceAllOccurancesW(from, to) : -1;
}
// A 0 covers both a null self and a text where nothing was replaced.
int ZvString_replaceFirstOccurance(ZvString* self, const char* from, const char* to) {
    return self && self->replaceFirstOccurance(from, to);
}
int ZvString_replaceFirstOccuranceW(ZvString* self, const wchar_t* from, const wchar_t* to) {
    return self && self->replaceFirstOccuranceW(from, to);
}
// Any value but 0 counts as true, so 2 or -1 works like 1.
void ZvString_removeDelimited(ZvString* self, const char* begin, const char* end, int caseSensitive) {
    if (self) self->removeDelimited(begin, end, caseSensitive != 0);
}

void ZvString_base64Encode(ZvString* self, const char* charset) {
    if (self) self->base64Encode(charset);
}
// Here the name of the charset is what is wide; the text to encode is self's in both variants.
void ZvString_base64EncodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->base64EncodeW(charset);
}
void ZvString_base64Decode(ZvString* self, const char* charset) {
    if (self) self->base64Decode(charset);
}
void ZvString_base64DecodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->base64DecodeW(charset);
}
void ZvString_qpEncode(ZvString* self, const char* charset) {
    if (self) self->qpEncode(charset);
}
void ZvString_qpEncodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->qpEncodeW(charset);
}
void ZvString_qpDecode(ZvString* self, const char* charset) {
    if (self) self->qpDecode(charset);
}
void ZvString_qpDecodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->qpDecodeW(charset);
}
void ZvString_hexEncode(ZvString* self, const char* charset) {
    if (self) self->hexEncode(charset);
}
void ZvString_hexEncodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->hexEncodeW(charset);
}
void ZvString_hexDecode(ZvString* self, const char* charset) {
    if (self) self->hexDecode(charset);
}
void ZvString_hexDecodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->hexDecodeW(charset);
}
void ZvString_urlEncode(ZvString* self, const char* charset) {
    if (self) self->urlEncode(charset);
}
void ZvString_urlEncodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->urlEncodeW(charset);
}
void ZvString_urlDecode(ZvString* self, const char* charset) {
    if (self) self->urlDecode(charset);
}
void ZvString_urlDecodeW(ZvString* self, const wchar_t* charset) {
    if (self) self->urlDecodeW(charset);
}
void ZvString_entityEncode(ZvString* self) {
    if (self) self->entityEncode();
}
void ZvString_entityDecode(ZvString* self) {
    if (self) self->entityDecode();
}
void ZvString_encodeXMLSpecial(ZvString* self) {
    if (self) self->encodeXMLSpecial();
}
void ZvString_decodeXMLSpecial(ZvString* self) {
    if (self) self->decodeXMLSpecial();
}
void ZvString_punyEncode(ZvString* self) {
    if (self) self->punyEncode();
}
void ZvString_punyDecode(ZvString* self) {
    if (self) self->punyDecode();
}
void ZvString_obfuscate(ZvString* self) {
    if (self) self->obfuscate();
}
void ZvString_unobfuscate(ZvString* self) {
    if (self) self->unobfuscate();
}

// Returns 1 or 0, and 0 doesn't tell a null self from a file that failed to load.
int ZvString_loadFile(ZvString* self, const char* path, const char* charset) {
    return self && self->loadFile(path, charset);
}
int ZvString_loadFileW(ZvString* self, const wchar_t* path, const wchar_t* charset) {
    return self && self->loadFileW(path, charset);
}
// Check the result: 0 is the sole sign that the text wasn't saved.
int ZvString_saveToFile(ZvString* self, const char* path, const char* charset) {
    return self && self->saveToFile(path, charset);
}
int ZvString_saveToFileW(ZvString* self, const wchar_t* path, const wchar_t* charset) {
    return self && self->saveToFileW(path, charset);
}

// As in the counts that follow, -1 stands for a null self and 0 for a text without such
// characters.
int ZvString_getNumAscii(ZvString* self) { return self ? self->get_NumAscii() : -1; }
int ZvString_getNumLatin(ZvString* self) { return self ? self->get_NumLatin() : -1; }
int ZvString_getNumCentralEuro(ZvString* self) { return self ? self->get_NumCentralEuro() : -1; }
int ZvString_getNumGreek(ZvString* self) { return self ? self->get_NumGreek() : -1; }
int ZvString_getNumCyrillic(ZvString* self) { return self ? self->get_NumCyrillic() : -1; }
int ZvString_getNumHebrew(ZvString* self) { return self ? self->get_NumHebrew() : -1; }
int ZvString_getNumArabic(ZvString* self) { return self ? self->get_NumArabic() : -1; }
int ZvString_getNumThai(ZvString* self) { return self ? self->get_NumThai() : -1; }
int ZvString_getNumChinese(ZvString* self) { return self ? self->get_NumChinese() : -1; }
int ZvString_getNumJapanese(ZvString* self) { return self ? self->get_NumJapanese() : -1; }
int ZvString_getNumKorean(ZvString* self) { return self ? self->get_NumKorean() : -1; }

// The three flags are C ints and become bool by the comparison with 0. A null self gives a null
// list, not an empty one.
ZvStringArray* ZvString_split(ZvString* self, char c, int quotes, int escapes, int keepEmpty) {
    return self ? self->split(c, quotes != 0, escapes != 0, keepEmpty != 0) : nullptr;
}
ZvStringArray* ZvString_split2(ZvString* self, const char* chars, int quotes, int escapes, int keepEmpty) {
    return self ? self->split2(chars, quotes != 0, escapes != 0, keepEmpty != 0) : nullptr;
}
// Differs from ZvString_split2 in the type of chars; the flags are treated alike.
ZvStringArray* ZvString_split2W(ZvString* self, const wchar_t* chars, int quotes, int escapes, int keepEmpty) {
    return self ? self->split2W(chars, quotes != 0, escapes != 0, keepEmpty != 0) : nullptr;
}
ZvStringArray* ZvString_splitAtWS(ZvString* self) { return self ? self->splitAtWS() : nullptr; }
// A null punctuation is passed on untested, as self is the one pointer looked at here.
ZvStringArray* ZvString_tokenize(ZvString* self, const char* punctuation) {
    return self ? self->tokenize(punctuation) : nullptr;
}
ZvStringArray* ZvString_tokenizeW(ZvString* self, const wchar_t* punctuation) {
    return self ? self->tokenizeW(punctuation) : nullptr;
}
