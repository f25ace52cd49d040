#pragma once

#include "zelvane/ZvDateTimeTypes.h"
#include "zelvane/ZvObject.h"

class DataBuffer;
class XString;
class ZvStringArray;
class ZvStringArrayW;

// A text. Members of the other classes that produce text fill one, and applications work with it as they like.
//
// - const char* is UTF-8 while Utf8 is set, else text in the process's ANSI code page; Utf8 starts as
//   ZvSettings::m_utf8 says. wchar_t is the platform's wide character, uint16_t a UTF-16 unit. A null text counts as
//   empty. The path of a file may be in UTF-8 at any time.
// - Returned pointers belong to the string and are valid until it changes. Returned objects belong to the caller; they
//   are null when memory is short.
// - Positions and counts are UTF-16 units in substring, getChar, removeChunk and shorten, and characters elsewhere. The
//   two differ beyond the Basic Multilingual Plane only.
// - Names of charsets and encodings: "utf-8", "iso-8859-1", "base64", "hex" and so on.
// - In patterns, "*" stands for any run of characters, and nothing else is special.
// - The text is wiped from memory when the string is destroyed.
class ZV_API ZvString : public ZvObject {
  public:
    ZvString();
    ZvString(const char* ansi);                // in the ANSI code page, whatever Utf8 says
    ZvString(const char* utf8, bool /*any*/);  // in UTF-8
    ZvString(const ZvString& other);
    ~ZvString() override;
    static ZvString* createNew();
    ZvString* clone() const;

    bool get_Utf8() const { return m_utf8; }
    void put_Utf8(bool utf8) { m_utf8 = utf8; }
    // Wipes the text also when it is cleared or replaced.
    bool get_SecureClear() const;
    void put_SecureClear(bool secure);
    void minimizeMemory();

    // ---- Setting ----
    ZvString& operator=(const ZvString& other);
    ZvString& operator=(const char* text);
    ZvString& operator=(int value);
    ZvString& operator=(bool value);  // "true" or "false"
    ZvString& operator=(char ansi);
    void setString(const char* text);
    void setStringAnsi(const char* text);
    void setStringUtf8(const char* text);
    void setStringU(const wchar_t* text);
    void setStringUtf16(const uint16_t* text);
    void setStr(const ZvString& other);
    void clear();

    // ---- Appending ----
    void append(const char* text);
    void append(const ZvString& other);
    void appendAnsi(const char* text);
    void appendUtf8(const char* text);
    void appendU(const wchar_t* text);
    void appendStr(const ZvString& other);
    void appendN(const char* text, uint32_t numBytes);
    void appendNU(const wchar_t* text, int numChars);
    void appendChar(char ansi);
    void appendCharU(wchar_t c);
    void appendInt(int value);
    void appendHexData(const void* data, uint32_t size);    // a dump of 16 bytes a line
    void appendEnc(const char* text, const char* charset);  // the text's bytes are in that charset
    void appendRandom(int numBytes, const char* encoding);  // random bytes, encoded
    void appendCurrentDateRfc822();                         // Tue, 02 Jan 2024 03:04:05 +0100
    void appendDateRfc822(const SYSTEMTIME& localTime);
    void appendDateRfc822Gmt(const SYSTEMTIME& gmt);
    void prepend(const char* text);
    void prependW(const wchar_t* text);

    // ---- Reading ----
    const char* getString() const;  // as Utf8 says
    operator const char*() const { return getString(); }
    const char* getAnsi() const;
    const char* getUtf8() const;
    const uint16_t* getUtf16() const;
    const wchar_t* getUnicode() const;
    operator const wchar_t*() const { return getUnicode(); }
    // The text's bytes in a charset, valid until the next call of these two.
    const char* getEnc(const char* charset) const;
    const char* getEncW(const wchar_t* charset) const;
    int getSizeAnsi() const;  // in bytes, as the next two
    int getSizeUtf8() const;
    int getSizeUnicode() const;  // of the UTF-16 form
    int getNumChars() const;     // in UTF-16 units; in characters after getUnicode
    bool isEmpty() const;
    char charAt(int index) const;  // of the ANSI form; 0 outside the text, as for the next two
    wchar_t charAtU(int index) const;
    char lastChar() const;
    int countCharOccurances(char ansi) const;
    int intValue() const;
    double doubleValue() const;
    bool isInternalPtr(const char* text) const;  // whether it points to this string's text

    // ---- Comparing and searching ----
    bool equals(const char* text) const;
    bool equalsW(const wchar_t* text) const;
    bool equalsStr(const ZvString& other) const;
    bool equalsIgnoreCase(const char* text) const;
    bool equalsIgnoreCaseW(const wchar_t* text) const;
    bool equalsIgnoreCaseStr(const ZvString& other) const;
    int compareStr(const ZvString& other) const;  // by code point: negative, 0 or positive
    bool beginsWith(const char* text) const;      // false for null, as the next two
    bool beginsWithW(const wchar_t* text) const;
    bool beginsWithStr(const ZvString& other) const;
    bool endsWith(const char* text) const;
    bool endsWithW(const wchar_t* text) const;
    bool endsWithStr(const ZvString& other) const;
    int indexOf(const char* text) const;  // -1 when absent
    int indexOfW(const wchar_t* text) const;
    int indexOfStr(const ZvString& other) const;
    bool containsSubstring(const char* text) const;
    bool containsSubstringW(const wchar_t* text) const;
    bool containsSubstringNoCase(const char* text) const;
    bool containsSubstringNoCaseW(const wchar_t* text) const;
    bool containsAnyOf(const char* chars) const;
    bool matches(const char* pattern) const;
    bool matchesW(const wchar_t* pattern) const;
    bool matchesStr(const ZvString& pattern) const;
    bool matchesNoCase(const char* pattern) const;
    bool matchesNoCaseW(const wchar_t* pattern) const;

    // ---- Extracting ----
    ZvString* substring(int start, int count) const;  // a negative count: to the end
    ZvString* getChar(int index) const;
    // What stands before end, after the first find and the next begin. Null when one of them is absent; each may be
    // empty.
    ZvString* getDelimited(const char* find, const char* begin, const char* end) const;
    ZvString* getDelimitedW(const wchar_t* find, const wchar_t* begin, const wchar_t* end) const;

    // ---- Changing ----
    void trim();   // blanks and tabs at both ends
    void trim2();  // line ends too
    void trimInsideSpaces();
    void toCRLF();
    void toLF();
    void toLowerCase();
    void toUpperCase();
    void shorten(int count);
    void chopAtStr(const char* text);  // drops it and what follows
    void chopAtStr(const ZvString& text);
    void chopAtFirstChar(char ansi);
    void removeChunk(int start, int count);
    void removeCharOccurances(char ansi);
    void removeCharOccurancesU(wchar_t c);
    void eliminateChar(char ansi, int /*any*/);
    void replaceChar(char from, char to);
    void replaceCharU(wchar_t from, wchar_t to);
    // These answer the number of replacements, or whether there was one.
    int replaceAll(const ZvString& from, const ZvString& to);
    bool replaceFirst(const ZvString& from, const ZvString& to);
    int removeAll(const ZvString& text);
    bool removeFirst(const ZvString& text);
    int replaceAllOccurances(const char* from, const char* to);
    int replaceAllOccurancesW(const wchar_t* from, const wchar_t* to);
    int replaceAllOccurancesNoCase(const char* from, const char* to);
    bool replaceFirstOccurance(const char* from, const char* to);
    bool replaceFirstOccuranceW(const wchar_t* from, const wchar_t* to);
    bool replaceFirstOccuranceNoCase(const char* from, const char* to);
    // Only between a begin and the next end. These two answer the number of such stretches.
    int replaceAllOccurancesBetween(const char* begin, const char* end, const char* from, const char* to);
    int replaceAllOccurancesBetweenW(const wchar_t* begin, const wchar_t* end, const wchar_t* from, const wchar_t* to);
    void removeDelimited(const char* begin, const char* end, bool caseSensitive);  // the markers go, too

    // ---- Encodings: of the text's bytes in a charset, the ANSI code page when it is null or unknown. A text with a
    // character that the charset lacks is encoded in UTF-8 ----
    void base64Encode(const char* charset);
    void base64EncodeW(const wchar_t* charset);
    void base64Decode(const char* charset);
    void base64DecodeW(const wchar_t* charset);
    void qpEncode(const char* charset);  // quoted-printable
    void qpEncodeW(const wchar_t* charset);
    void qpDecode(const char* charset);
    void qpDecodeW(const wchar_t* charset);
    void hexEncode(const char* charset);
    void hexEncodeW(const wchar_t* charset);
    void hexDecode(const char* charset);
    void hexDecodeW(const wchar_t* charset);
    void urlEncode(const char* charset);
    void urlEncodeW(const wchar_t* charset);
    void urlDecode(const char* charset);
    void urlDecodeW(const wchar_t* charset);
    void qbDecode();      // the encoded words of mail headers
    void entityEncode();  // <, >, &, quotes and letters beyond ASCII, for HTML
    void entityDecode();
    void encodeXMLSpecial();
    void decodeXMLSpecial();
    void punyEncode();
    void punyDecode();
    void obfuscate();  // against casual reading only
    void unobfuscate();

    // ---- Files ----
    // A byte-order mark in the file goes before the charset. Only ZvStringBuilderU::LoadFile tells of bytes that are no
    // text in it. False, with the text as it was, for an unknown charset.
    bool loadFile(const char* path, const char* charset);
    bool loadFileW(const wchar_t* path, const wchar_t* charset);
    // "bom-utf-8" writes a byte-order mark first.
    bool saveToFile(const char* path, const char* charset) const;
    bool saveToFileW(const wchar_t* path, const wchar_t* charset) const;

    // ---- How many characters are of a script ----
    int get_NumAscii() const;
    int get_NumLatin() const;
    int get_NumCentralEuro() const;
    int get_NumGreek() const;
    int get_NumCyrillic() const;
    int get_NumHebrew() const;
    int get_NumArabic() const;
    int get_NumThai() const;
    int get_NumChinese() const;
    int get_NumJapanese() const;
    int get_NumKorean() const;

    // ---- Splitting: a new array of the parts ----
    // quotes: nothing splits between double quotes. escapes: nothing splits behind a backslash. Both stay in the parts.
    ZvStringArray* split(char c, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArray* split2(const char* chars, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArray* split2W(const wchar_t* chars, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArray* splitAtWS() const;
    // At white space, and each character of punctuation is a part of its own.
    ZvStringArray* tokenize(const char* punctuation) const;
    ZvStringArray* tokenizeW(const wchar_t* punctuation) const;
    ZvStringArrayW* w_split(char c, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArrayW* w_split2(const char* chars, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArrayW* w_split2W(const wchar_t* chars, bool quotes, bool escapes, bool keepEmpty) const;
    ZvStringArrayW* w_splitAtWS() const;
    ZvStringArrayW* w_tokenize(const char* punctuation) const;
    ZvStringArrayW* w_tokenizeW(const wchar_t* punctuation) const;

    // For the library itself: the text, to be changed; null when there was no memory for it.
    XString* getImpl() {
        changed();
        return m_str;
    }

  private:
    void changed() {
        if (m_unicodeReady) dropUnicode();
    }
    void dropUnicode();

    XString* m_str;  // owned, as the next two
    bool m_utf8;
    mutable bool m_unicodeReady = false;
    mutable DataBuffer* m_unicode = nullptr;  // the last result of getUnicode
    mutable DataBuffer* m_encBuf = nullptr;   // that of getEnc
};
