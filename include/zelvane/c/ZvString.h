/*
 * Gives C programs a handle on a text that they build, read and change through free functions,
 * each of which takes the ZvString first. Functions that change a text work on that same object,
 * so what it held before is gone unless it was cloned. Operations often come in several forms that
 * differ in the type of their text argument: char, wchar_t or another ZvString. The usual course
 * is to create a ZvString, fill it, read it through a borrowed pointer, and dispose it last. The
 * extern "C" block keeps the exported names free of C++ mangling, so that C and other languages
 * find them.
 */
#pragma once

#include "zelvane/c/ZvTypes.h"

// The C functions of ZvString, which holds a text. <zelvane/ZvString.h> says what each member does.
//
// - What clone, substring and getChar return is the caller's, for ZvString_DisposeA. Texts that are returned belong to
//   the ZvString, and stay valid until it changes.
// - A char text is UTF-8 where the function's name says so. Else it is in the process's ANSI code page, which
//   ZvGlobalU's AnsiCodePage sets; 65001 makes that UTF-8, too.

#ifdef __cplusplus
extern "C" {
#endif

ZV_API ZvString* ZvString_CreateA(void);
// Takes the pointer by value, so the caller's variable still holds the old address: set it to
// null. Texts that were read from the object by pointer, such as that of getStringUtf8, end with
// it.
ZV_API void ZvString_DisposeA(ZvString* self);
ZV_API ZvString* ZvString_clone(ZvString* self);
ZV_API void ZvString_minimizeMemory(ZvString* self);

// ---- Setting ----
ZV_API void ZvString_setString(ZvString* self, const char* text);
// The same bytes give different texts here and in setStringUtf8. The bytes C3 A9 are one
// character, é, in UTF-8, but two characters where the code page is Windows-1252.
ZV_API void ZvString_setStringAnsi(ZvString* self, const char* text);
ZV_API void ZvString_setStringUtf8(ZvString* self, const char* text);
// A wchar_t has 16 bits on Windows and usually 32 on Linux and macOS. There a uint16_t text, such
// as ZvTaskU_getResultStringW returns, can't be cast to fit this argument.
ZV_API void ZvString_setStringU(ZvString* self, const wchar_t* text);
ZV_API void ZvString_setStr(ZvString* self, const ZvString* other);
ZV_API void ZvString_clear(ZvString* self);

// ---- Appending ----
ZV_API void ZvString_append(ZvString* self, const char* text);
ZV_API void ZvString_appendAnsi(ZvString* self, const char* text);
ZV_API void ZvString_appendUtf8(ZvString* self, const char* text);
ZV_API void ZvString_appendU(ZvString* self, const wchar_t* text);
ZV_API void ZvString_appendStr(ZvString* self, const ZvString* other);
// The count is in bytes, not characters: é counts 1 where the code page is Windows-1252, and 2
// where it is 65001.
ZV_API void ZvString_appendN(ZvString* self, const char* text, uint32_t numBytes);
// The count is signed here and unsigned in appendN, so check a size_t length before narrowing it
// to int.
ZV_API void ZvString_appendNU(ZvString* self, const wchar_t* text, int numChars);
// One char is one byte. Where the code page is 65001 it can carry ASCII only; give other
// characters as a text.
ZV_API void ZvString_appendChar(ZvString* self, char ansi);
ZV_API void ZvString_appendInt(ZvString* self, int value);
ZV_API void ZvString_appendHexData(ZvString* self, const void* data, uint32_t size);
// The charset belongs to this text alone and doesn't change the process's code page. As nothing is
// returned, the caller can't tell from the call that the charset's name wasn't known.
ZV_API void ZvString_appendEnc(ZvString* self, const char* text, const char* charset);
// The count is in bytes before they are encoded, not in characters: in hex, 16 bytes take 32
// characters.
ZV_API void ZvString_appendRandom(ZvString* self, int numBytes, const char* encoding);
ZV_API void ZvString_appendCurrentDateRfc822(ZvString* self);
// A SYSTEMTIME has no field for a time zone, so the choice between this function and the Gmt one
// says what the fields mean. With local time two hours ahead of GMT, 14:00 given to the wrong one
// is off by two hours.
ZV_API void ZvString_appendDateRfc822(ZvString* self, const SYSTEMTIME* localTime);
ZV_API void ZvString_appendDateRfc822Gmt(ZvString* self, const SYSTEMTIME* gmt);
ZV_API void ZvString_prepend(ZvString* self, const char* text);
ZV_API void ZvString_prependW(ZvString* self, const wchar_t* text);

// ---- Reading ----
ZV_API const char* ZvString_getString(ZvString* self);
ZV_API const char* ZvString_getStringAnsi(ZvString* self);
ZV_API const char* ZvString_getStringUtf8(ZvString* self);
ZV_API const wchar_t* ZvString_getUnicode(ZvString* self);
// Some charsets put zero bytes within the text: in UTF-16, little end first, "A" is 41 00. There
// strlen stops too early.
ZV_API const char* ZvString_getEnc(ZvString* self, const char* charset);
// A size goes with one encoding: "é€" takes 2 bytes in Windows-1252 and 5 in UTF-8. Use the size
// function that matches the function that reads the text.
ZV_API int ZvString_getSizeAnsi(ZvString* self);
ZV_API int ZvString_getSizeUtf8(ZvString* self);
ZV_API int ZvString_getSizeUnicode(ZvString* self);
ZV_API int ZvString_getNumChars(ZvString* self);
ZV_API ZvBool ZvString_isEmpty(ZvString* self);
// Where char is signed, a byte above 7F comes back negative: E9 is -23. Convert it to unsigned
// char before comparing it with a number or using it as an index.
ZV_API char ZvString_charAt(ZvString* self, int index);
// Where wchar_t has 16 bits, a character above U+FFFF doesn't fit into one result.
ZV_API wchar_t ZvString_charAtU(ZvString* self, int index);
ZV_API char ZvString_lastChar(ZvString* self);
ZV_API int ZvString_countCharOccurances(ZvString* self, char ansi);
// Every int is a possible number, so the result alone can't tell whether the text held one.
ZV_API int ZvString_intValue(ZvString* self);
ZV_API double ZvString_doubleValue(ZvString* self);

// ---- Comparing and searching ----
ZV_API ZvBool ZvString_equals(ZvString* self, const char* text);
ZV_API ZvBool ZvString_equalsW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_equalsStr(ZvString* self, const ZvString* other);
ZV_API ZvBool ZvString_equalsIgnoreCase(ZvString* self, const char* text);
ZV_API ZvBool ZvString_equalsIgnoreCaseW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_equalsIgnoreCaseStr(ZvString* self, const ZvString* other);
// The result is a number, not a ZvBool: don't test it as the yes or no that equalsStr gives.
ZV_API int ZvString_compareStr(ZvString* self, const ZvString* other);
ZV_API ZvBool ZvString_beginsWith(ZvString* self, const char* text);
ZV_API ZvBool ZvString_beginsWithW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_beginsWithStr(ZvString* self, const ZvString* other);
ZV_API ZvBool ZvString_endsWith(ZvString* self, const char* text);
ZV_API ZvBool ZvString_endsWithW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_endsWithStr(ZvString* self, const ZvString* other);
ZV_API int ZvString_indexOf(ZvString* self, const char* text);
// A position is no yes or no, either; containsSubstringW answers that.
ZV_API int ZvString_indexOfW(ZvString* self, const wchar_t* text);
ZV_API int ZvString_indexOfStr(ZvString* self, const ZvString* other);
ZV_API ZvBool ZvString_containsSubstring(ZvString* self, const char* text);
ZV_API ZvBool ZvString_containsSubstringW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_containsSubstringNoCase(ZvString* self, const char* text);
ZV_API ZvBool ZvString_containsSubstringNoCaseW(ZvString* self, const wchar_t* text);
ZV_API ZvBool ZvString_matches(ZvString* self, const char* pattern);
ZV_API ZvBool ZvString_matchesW(ZvString* self, const wchar_t* pattern);
ZV_API ZvBool ZvString_matchesStr(ZvString* self, const ZvString* pattern);
ZV_API ZvBool ZvString_matchesNoCase(ZvString* self, const char* pattern);
ZV_API ZvBool ZvString_matchesNoCaseW(ZvString* self, const wchar_t* pattern);

// ---- Extracting ----
ZV_API ZvString* ZvString_substring(ZvString* self, int start, int count);
// A loop over a text that calls this makes one object for each character, and each needs its own
// ZvString_DisposeA. charAtU returns a plain value instead.
ZV_API ZvString* ZvString_getChar(ZvString* self, int index);

// ---- Changing ----
ZV_API void ZvString_trim(ZvString* self);
ZV_API void ZvString_trim2(ZvString* self);
ZV_API void ZvString_trimInsideSpaces(ZvString* self);
ZV_API void ZvString_toCRLF(ZvString* self);
ZV_API void ZvString_toLF(ZvString* self);
ZV_API void ZvString_toLowerCase(ZvString* self);
ZV_API void ZvString_toUpperCase(ZvString* self);
ZV_API void ZvString_shorten(ZvString* self, int count);
ZV_API void ZvString_chopAtStr(ZvString* self, const ZvString* text);
ZV_API void ZvString_chopAtFirstChar(ZvString* self, char ansi);
ZV_API void ZvString_removeChunk(ZvString* self, int start, int count);
ZV_API void ZvString_removeCharOccurances(ZvString* self, char ansi);
ZV_API void ZvString_eliminateChar(ZvString* self, char ansi, ZvBool any);
// Both are single bytes in the code page; characters that take more need replaceAll.
ZV_API void ZvString_replaceChar(ZvString* self, char from, char to);
// Returns a number, whereas replaceFirst answers yes or no.
ZV_API int ZvString_replaceAll(ZvString* self, const ZvString* from, const ZvString* to);
ZV_API ZvBool ZvString_replaceFirst(ZvString* self, const ZvString* from, const ZvString* to);
ZV_API int ZvString_removeAll(ZvString* self, const ZvString* text);
ZV_API ZvBool ZvString_removeFirst(ZvString* self, const ZvString* text);
ZV_API int ZvString_replaceAllOccurances(ZvString* self, const char* from, const char* to);
ZV_API int ZvString_replaceAllOccurancesW(ZvString* self, const wchar_t* from, const wchar_t* to);
ZV_API ZvBool ZvString_replaceFirstOccurance(ZvString* self, const char* from, const char* to);
ZV_API ZvBool ZvString_replaceFirstOccuranceW(ZvString* self, const wchar_t* from, const wchar_t* to);
ZV_API void ZvString_removeDelimited(ZvString* self, const char* begin, const char* end, ZvBool caseSensitive);

// ---- Encodings ----
ZV_API void ZvString_base64Encode(ZvString* self, const char* charset);
// The charset decides which bytes are encoded: é becomes "w6k=" in UTF-8, but "6Q==" in
// Windows-1252. Decode with the charset that was used to encode.
ZV_API void ZvString_base64EncodeW(ZvString* self, const wchar_t* charset);
// The decoded text takes the place of the encoded one, and no result reports a failure. Clone the
// object first if the input is still needed.
ZV_API void ZvString_base64Decode(ZvString* self, const char* charset);
ZV_API void ZvString_base64DecodeW(ZvString* self, const wchar_t* charset);
// Here, too, the result depends on the charset: é is =C3=A9 in UTF-8 and =E9 in Windows-1252.
ZV_API void ZvString_qpEncode(ZvString* self, const char* charset);
ZV_API void ZvString_qpEncodeW(ZvString* self, const wchar_t* charset);
ZV_API void ZvString_qpDecode(ZvString* self, const char* charset);
ZV_API void ZvString_qpDecodeW(ZvString* self, const wchar_t* charset);
ZV_API void ZvString_hexEncode(ZvString* self, const char* charset);
ZV_API void ZvString_hexEncodeW(ZvString* self, const wchar_t* charset);
ZV_API void ZvString_hexDecode(ZvString* self, const char* charset);
ZV_API void ZvString_hexDecodeW(ZvString* self, const wchar_t* charset);
// Encode a text once only: a second pass takes the percent signs for data, so that %20 becomes
// %2520.
ZV_API void ZvString_urlEncode(ZvString* self, const char* charset);
ZV_API void ZvString_urlEncodeW(ZvString* self, const wchar_t* charset);
ZV_API void ZvString_urlDecode(ZvString* self, const char* charset);
ZV_API void ZvString_urlDecodeW(ZvString* self, const wchar_t* charset);
ZV_API void ZvString_entityEncode(ZvString* self);
ZV_API void ZvString_entityDecode(ZvString* self);
// A second pass would escape the ampersands of the first: &lt; turns into &amp;lt;.
ZV_API void ZvString_encodeXMLSpecial(ZvString* self);
ZV_API void ZvString_decodeXMLSpecial(ZvString* self);
ZV_API void ZvString_punyEncode(ZvString* self);
ZV_API void ZvString_punyDecode(ZvString* self);
ZV_API void ZvString_obfuscate(ZvString* self);
ZV_API void ZvString_unobfuscate(ZvString* self);

// ---- Files ----
ZV_API ZvBool ZvString_loadFile(ZvString* self, const char* path, const char* charset);
// Needed for paths with characters that the process's code page lacks, which a char path can't
// express.
ZV_API ZvBool ZvString_loadFileW(ZvString* self, const wchar_t* path, const wchar_t* charset);
// Check the result: ZvString has no LastErrorText here to ask afterwards.
ZV_API ZvBool ZvString_saveToFile(ZvString* self, const char* path, const char* charset);
ZV_API ZvBool ZvString_saveToFileW(ZvString* self, const wchar_t* path, const wchar_t* charset);

// ---- How many characters are of a script ----
ZV_API int ZvString_getNumAscii(ZvString* self);
ZV_API int ZvString_getNumLatin(ZvString* self);
ZV_API int ZvString_getNumCentralEuro(ZvString* self);
ZV_API int ZvString_getNumGreek(ZvString* self);
ZV_API int ZvString_getNumCyrillic(ZvString* self);
ZV_API int ZvString_getNumHebrew(ZvString* self);
ZV_API int ZvString_getNumArabic(ZvString* self);
ZV_API int ZvString_getNumThai(ZvString* self);
// Chinese and Japanese texts share many characters, so this count alone doesn't tell the language.
ZV_API int ZvString_getNumChinese(ZvString* self);
ZV_API int ZvString_getNumJapanese(ZvString* self);
ZV_API int ZvString_getNumKorean(ZvString* self);

// ---- Splitting ----
ZV_API ZvStringArray* ZvString_split(ZvString* self, char c, ZvBool quotes, ZvBool escapes, ZvBool keepEmpty);
// The three flags are plain ints to the compiler, so swapping them goes unnoticed.
ZV_API ZvStringArray* ZvString_split2(ZvString* self, const char* chars, ZvBool quotes, ZvBool escapes,
                                      ZvBool keepEmpty);
ZV_API ZvStringArray* ZvString_split2W(ZvString* self, const wchar_t* chars, ZvBool quotes, ZvBool escapes,
                                       ZvBool keepEmpty);
ZV_API ZvStringArray* ZvString_splitAtWS(ZvString* self);
ZV_API ZvStringArray* ZvString_tokenize(ZvString* self, const char* punctuation);
ZV_API ZvStringArray* ZvString_tokenizeW(ZvString* self, const wchar_t* punctuation);

#ifdef __cplusplus
}
#endif
