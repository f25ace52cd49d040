#pragma once

#include <cstddef>
#include <cstdint>

#include "core/base/ZelvaneCritSec.h"
#include "core/base/ZelvaneObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class _zvCharset;
class _zvHashMap;
class LogBase;
class ZelvaneSysTime;

// The text type of everything above the byte level. One text in up to three forms: bytes in the process's ANSI code
// page, UTF-8, and wide (UTF-16 or UTF-32 units in the machine's byte order). A form is made when somebody first asks
// for it and kept until the text changes; a change is made in one form and leaves the others stale.
//
// - Reading converts and caches, so one thread at a time may use a string, also for reading.
// - Pointers and buffers that it returns stay valid until the next call that changes or converts the text.
// - Names ending in _xe take or give units in the machine's byte order, _le and _be in a fixed one. On Linux a wchar_t
//   is a UTF-32 unit, on Windows a UTF-16 one.
// - UTF-8 arguments may begin with a byte-order mark; it is skipped. A null text counts as none, unless a comment says
//   otherwise.
// - Results of type bool are true on success, also when there was nothing to do; conversion faults stay silent.
// - Copies are made with copyFromX or cloneX.
// Aligned so that a short text lies in whole 16-byte blocks, which the conversions copy.
class alignas(16) XString : public ZelvaneObject {
  public:
    XString();
    explicit XString(const char* utf8);
    ~XString() override;

    static XString* createNewObject();  // null when memory is short, as for cloneX
    XString* cloneX() const;
    bool copyFromX(const XString& src);  // doesn't copy the secure flag
    bool isValidObject() const;

    // Secure: the text is wiped before its storage is released.
    void setSecureX(bool secure);
    bool getSecureX() const { return m_secure; }

    void weakClear();    // keeps the storage
    void strongClear();  // keeps the wide form's storage
    void clear();
    void secureClear();  // wipes, whether the string is secure or not
    void minimizeMemory();

    // ---- Setting: each replaces the text ------------------------------------------------------------------------
    bool setFromUtf8(const char* s);
    bool setFromUtf8N(const char* s, int n);
    bool setFromSbUtf8(const StringBuffer& s);
    bool setFromAnsi(const char* s);
    bool setFromAnsiN(const char* s, int n);
    bool setFromDual(const char* s, bool isUtf8);
    bool setFromUtf16_xe(const unsigned char* p);
    bool setFromUtf16N_xe(const unsigned char* p, int units);
    bool setFromUtf32_xe(const unsigned char* p);
    bool setFromWideStr(const wchar_t* p);
    // These take the source's bytes over and leave it empty.
    bool takeFromUtf8Sb(StringBuffer& s);
    bool takeFromUtf8Db(DataBuffer& bytes);

    // ---- Appending ----------------------------------------------------------------------------------------------
    bool appendUtf8(const char* s);
    bool appendUtf8N(const char* s, unsigned int n);
    bool appendSbUtf8(const StringBuffer& s);
    bool appendAnsi(const char* s);
    bool appendAnsiN(const char* s, unsigned int n);
    bool appendUsAscii(const char* s);  // 7-bit text only
    bool appendX(const XString& other);
    bool appendUtf16_xe(const unsigned char* p);
    bool appendUtf16N_xe(const unsigned char* p, unsigned int units);
    // The same for ASCII text that can go straight into the UTF-8 form. False, with nothing done, when it isn't that.
    bool appendPlainUtf16(const unsigned char* p);
    bool appendUtf16_le(const unsigned char* p);
    bool appendUtf16N_le(const unsigned char* p, unsigned int units);
    bool appendUtf32_xe(const unsigned char* p);
    bool appendUtf32N_xe(const unsigned char* p, unsigned int units);
    bool appendWideStr(const wchar_t* p);
    bool appendWideStrN(const wchar_t* p, unsigned int units);
    bool appendInt(int n);
    bool appendUint32(unsigned int n);
    bool appendInt64(long long n);
    bool appendHexData(const void* data, int n);      // upper case, in groups, 16 bytes a line
    bool appendHexDataNoWS(const void* data, int n);  // upper case, nothing between
    bool appendMemoryAddress(const void* p);
    bool prependUtf8(const char* s);
    bool prependAnsi(const char* s);

    // ---- Reading ------------------------------------------------------------------------------------------------
    const char* getUtf8() const {  // never null
        if (!m_utf8Valid) makeUtf8();
        return m_utf8.getString();
    }
    const char* getAnsi() const;
    const unsigned char* getUtf16_xe() const;  // never null; ends with a zero unit
    const uint16_t* getUtf16i_xe() const;      // the same
    const unsigned char* getUtf32_xe() const;
    const wchar_t* getWideStr() const;  // never null
    // Rewrites the UTF-8 form, so that characters outside the Basic Multilingual Plane stand as two surrogate halves of
    // three bytes each; later calls of getUtf8 give the same bytes.
    const char* getModifiedUtf8();

    const StringBuffer& getUtf8Sb() const;
    StringBuffer& getUtf8Sb_rw();  // to change in place: the other forms are dropped
    const StringBuffer& getAnsiSb() const;
    // For 7-bit text, without a conversion where one can be spared.
    const StringBuffer& getUsAsciiSb() const;
    const char* getUsAscii() const;
    const char* getUsAscii(unsigned int& len) const;

    const DataBuffer& getUtf16Buffer_xe() const;  // includes the zero unit
    // These replace what out holds.
    bool getUtf16_xe(bool withTerminator, DataBuffer& out) const;
    bool getUtf16_le(bool withTerminator, DataBuffer& out) const;
    bool getUtf16_be(bool withTerminator, DataBuffer& out) const;

    bool getUtf8Ready() const { return m_utf8Valid; }
    bool getAnsiReady() const { return m_ansiValid; }
    bool getUtf16Ready() const { return m_wideValid; }  // of either wide kind

    // Sizes are in bytes and leave out terminators.
    unsigned int getSizeUtf8() const;
    unsigned int getSizeAnsi() const;
    unsigned int getSizeUtf16() const;
    unsigned int getSizeWideChar() const;
    unsigned int getSizeAny() const;  // of whichever form is there, without a conversion
    bool isEmpty() const { return getSizeAny() == 0; }
    unsigned int getNumChars() const;  // UTF-16 units, or UTF-32 units while that form is held
    // Whether anything but appending happened to the text since somebody last asked; for one who remembers places in
    // it.
    bool wasEdited() const {
        const bool edited = m_edited;
        m_edited = false;
        return edited;
    }

    int utf16CharAt(int i) const;  // 0 outside the text, as for the next four
    int utf32CharAt(int i) const;
    int wideCharAt(int i) const;
    int lastWideChar() const;
    char ansiCharAt(int i) const;

    int intValue() const;
    double doubleValue() const;
    bool isValidUtf8() const;
    bool isHexidecimal() const;
    bool is7bit() const;

    // ---- Comparing and searching --------------------------------------------------------------------------------
    bool equalsX(const XString& other) const;
    bool equalsUtf8(const char* s) const;
    bool equalsAnsi(const char* s) const;
    bool equalsIgnoreCaseX(const XString& other) const;
    bool equalsIgnoreCaseUtf8(const char* s) const;
    bool equalsIgnoreCaseAnsi(const char* s) const;
    bool equalsIgnoreCaseUsAscii(const char* s) const;  // false once the text has a character beyond 7 bits
    bool equalsIgnoreCaseUtf16_xe(const unsigned char* p) const;
    int compareX(const XString& other) const;  // by code point; negative, 0 or positive

    // The only wildcard is "*".
    bool matchesUtf8(const char* pattern, bool caseSensitive) const;
    bool matchesAnsi(const char* pattern, bool caseSensitive) const;

    bool beginsWithUtf8(const char* s, bool ignoreCase) const;
    bool beginsWithAnsi(const char* s, bool ignoreCase) const;
    bool endsWithUtf8(const char* s, bool ignoreCase) const;
    bool tailEqualsUtf8(const char* s) const;

    bool containsSubstringUtf8(const char* s) const;
    bool containsSubstringNoCaseUtf8(const char* s) const;
    bool containsSubstringNoCaseAnsi(const char* s) const;
    bool containsAnyOf(const XString& chars) const;
    bool containsWord(const XString& word, bool caseSensitive, int codePage) const;
    int indexOfUtf8(const char* s) const;        // in code points; -1 when absent
    const char* findLastCharUtf8(char c) const;  // into the UTF-8 form; null when absent

    // Into out: what stands between the first before that follows after1 and then after2. Each may be null or empty.
    bool getDelimited(const char* after1, const char* after2, const char* before, XString& out) const;

    // ---- Changing -----------------------------------------------------------------------------------------------
    int replaceAllOccurancesUtf8(const char* from, const char* to, bool ignoreCase);
    bool replaceFirstOccuranceUtf8(const char* from, const char* to, bool ignoreCase);
    bool replaceLastOccuranceUtf8(const char* from, const char* to);
    bool replaceAfterFinalUtf8(const char* marker, const char* text);
    bool replaceAllBetweenUtf8(const char* begin, const char* end, const char* text, bool dropMarkers);
    int replaceAllOccurancesBetweenUtf8(const char* begin, const char* end, const char* from, const char* to);
    int replaceAllWordOccurances(const char* from, const char* to, int codePage);
    bool chopAtSubstrUtf8(const char* s, bool keepSubstr);
    void shortenNumUtf8Bytes(int n);
    bool variableSubstitute(_zvHashMap& vars, int mode);

    int trim();   // spaces and tabs at both ends
    int trim2();  // line ends too
    int trimInsideSpaces();
    int toCRLF();  // -1 when memory is short
    int toLF();
    bool toLowerCase();
    bool toUpperCase();

    void removeCharOccurances(char c);
    void replaceChar(char from, char to);
    bool chopAtFirstChar(char c);
    bool chopAtLastChar(char c);
    void removeWideCharOccurances(wchar_t c);
    void replaceWideChar(wchar_t from, wchar_t to);
    bool chopAtFirstWideChar(wchar_t c);
    static void replaceEuroAccented(wchar_t* text);  // European letters lose their accents, in place

    // Positions and counts are UTF-16 units.
    bool getSubstring(int index, int count, XString& out) const;  // a negative count: to the end
    bool removeChunk(int index, int count);
    bool extractChunk(int index, int count, XString& out);  // moves the range to the end of out
    bool delSubstring(int index, int count);
    bool shortenNumChars(int n);

    int encodeXMLSpecial();
    int decodeXMLSpecial();
    void entityEncode_A();
    bool entityDecode();
    void autoLinkUrls();
    void canonicalizeHexString();  // an odd number of digits gets a leading 0
    int toMemoryAddress() const;

    // ---- Charsets: names as _zvCharset::setByName takes them ----------------------------------------------------
    bool setFromDb(const char* charsetName, const DataBuffer& bytes, LogBase* log = nullptr);
    bool setFromDb_cp(int codePage, const DataBuffer& bytes, LogBase* log = nullptr);
    bool takeFromEncodingDb(DataBuffer& bytes, const char* charsetName, LogBase* log = nullptr);
    bool appendFromEncoding(const char* text, const char* charsetName);
    bool appendFromEncodingDb(const DataBuffer& bytes, const char* charsetName, LogBase* log = nullptr);
    bool appendFromEncodingN(const unsigned char* data, unsigned int n, const char* charsetName,
                             LogBase* log = nullptr);
    static int charsetToCodePage(const XString& charsetName);

    // These append to out. Code pages 1 to 99 are the numbers of binary encodings: the text is decoded from them.
    bool getConverted(const char* charsetName, DataBuffer& out) const;
    bool getConverted(const _zvCharset& charset, DataBuffer& out) const;
    bool getConverted_cp(int codePage, DataBuffer& out) const;
    bool getConvertedWithPreamble(const char* charsetName, DataBuffer& out) const;
    bool getConvertedWithPreamble(const _zvCharset& charset, DataBuffer& out) const;
    bool getConvertedWithPreamble_cp(int codePage, DataBuffer& out) const;
    bool toStringBytes(const char* charsetName, bool withPreamble, DataBuffer& out) const;

    bool extractToDb(const char* charsetName, DataBuffer& out);  // replaces out and empties the string

    // ---- Codings of the text's bytes in a charset; in UTF-8 when that lacks a character -------------------------
    bool urlEncode(const char* charsetName);
    bool urlDecode(const char* charsetName);
    bool base64Encode(const char* charsetName);
    bool base64Decode(const char* charsetName);
    bool qpEncode(const char* charsetName);
    bool qpDecode(const char* charsetName);
    bool hexEncode(const char* charsetName);
    bool hexDecode(const char* charsetName);
    bool qbDecode();  // encoded words of mail headers
    bool reencode(const char* fromEncoding, const char* toEncoding);
    void obfus();
    void unobfus();

    // ---- Files and dates ----------------------------------------------------------------------------------------
    // A charset name that ends in "-verify" refuses bytes that aren't valid in it. A byte-order mark in the file goes
    // before a name under which some of the bytes would be lost.
    bool readFile(const char* pathUtf8, const char* charsetName, LogBase* log);
    bool loadFileUtf8(const char* pathUtf8, const char* charsetName, LogBase* log);
    bool writeToFile(const XString& path, const XString& charsetName, LogBase* log) const;
    bool saveToFile(const char* pathUtf8, const char* charsetName) const;
    bool saveToFile2(const char* pathUtf8, const char* charsetName, bool withPreamble) const;
    bool saveIfModified(const char* pathUtf8, const char* charsetName, bool withPreamble) const;

    bool getSystemTime(ZelvaneSysTime& out) const;  // the text is an RFC 3339 date
    bool loadSystemTime(ZelvaneSysTime& t);         // turns t into UTC

    static void preProcessPath() {}
    // These replace out; no terminator is written.
    static void ansiToUtf8Db(const char* s, DataBuffer& out);
    static void ansiToUtf8DbN(const char* s, unsigned int n, DataBuffer& out);

  private:
    static constexpr uint32_t kAlive = 0xC8E20FF6;

    // Each makes its form current, converting when that must be. False when memory is short or the form would be too
    // long: it is empty then, and the text stays in the form that it has.
    bool makeUtf8() const;
    bool makeAnsi() const;  // false also when the code page lacks a character
    bool makeWide(bool isUtf16) const;
    bool makePlainUtf16() const;
    bool convertToWide(bool isUtf16) const;
    bool makeForm(StringBuffer& form, int codePage, const void* text, unsigned int n, int textCodePage,
                  bool& exact) const;
    // The UTF-8 form or else the ANSI form, whichever is current; or the other way round.
    StringBuffer& utf8First() const;
    StringBuffer& ansiFirst() const;
    bool isCurrent(const StringBuffer& form) const { return &form == &m_ansi ? m_ansiValid : m_utf8Valid; }
    // After a change in one form: the others are stale.
    void changedUtf8();
    void appendedUtf8();
    void changedAnsi();
    void changedWide(bool isUtf16);
    void changed(const StringBuffer& form) { &form == &m_ansi ? changedAnsi() : changedUtf8(); }
    int changed(const StringBuffer& form, unsigned int changes) {  // answers how many there were
        if (changes) changed(form);
        return static_cast<int>(changes);
    }
    // The 8-bit form in which a byte of ANSI text stands for itself; null when only UTF-16 will do.
    StringBuffer* formWithByte(char c);
    void removeUnit(unsigned short unit);
    void replaceUnit(unsigned short from, unsigned short to);
    bool chopAtUnit(unsigned short unit, bool last);
    bool replaceFirstNoCase(const XString& from, const XString& to);
    static const char* findWord(const char* text, const char* from, const char* word, int codePage);
    // Makes the UTF-16 form current and cuts a range to it; false when nothing is left.
    bool cutRange(int& index, int& count) const;
    // Where the UTF-8 form has a range, for who works his way through a text from its start: nothing is converted.
    // False when it isn't near the start, or cuts a character, or isn't to be found in that form. The count becomes
    // that of the units which are there.
    bool findInUtf8(int index, int& count, unsigned int& start, unsigned int& size) const;

    void setEmpty();
    void dropWide();
    unsigned int wideTextSize() const;  // in bytes, without the zero unit
    unsigned int countUtf8() const;

    bool setUtf8(const char* s, unsigned int n);
    bool setAnsi(const char* s, unsigned int n);
    bool setWide(const unsigned char* p, size_t units, bool isUtf16);
    bool appendWide(const unsigned char* p, size_t units, bool isUtf16);
    __attribute__((noinline)) bool appendLongPlainUtf16(const unsigned char* p);
    bool convertTo(int codePage, bool withPreamble, DataBuffer& out) const;
    bool extractForCoding(const char* charsetName, DataBuffer& out);
    bool fileBytes(const char* charsetName, bool withPreamble, DataBuffer& out) const;

    volatile uint32_t m_marker = kAlive;
    // A form whose flag is set holds the current text.
    mutable bool m_wideValid = false;
    mutable bool m_ansiValid = true;
    mutable bool m_utf8Valid = true;
    mutable bool m_wideIsUtf16 = true;
    bool m_secure = false;
    mutable bool m_edited = true;
    // So many bytes at the start of the UTF-8 form were counted, and are so many UTF-16 units.
    mutable unsigned int m_countedBytes = 0;
    mutable unsigned int m_countedUnits = 0;
    mutable DataBuffer m_wide;  // ends with a zero unit whenever it is valid
    mutable StringBuffer m_ansi;
    mutable StringBuffer m_utf8;
};

// A string whose text is wiped before its storage is released.
class XBurnAfterUsing : public XString {
  public:
    XBurnAfterUsing() { setSecureX(true); }
};

// A string with a lock beside it, for owners that lock around their own use.
class _tsXString : public ZelvaneCritSec, public ZelvaneObject {
  public:
    ~_tsXString() override;

  private:
    XString m_text;
};
