#pragma once

#include <cstdint>
#include <cstring>

#include "core/base/NonRefCountedObj.h"

class DataBuffer;
class ExtPtrArray;
class ExtPtrArraySb;
class FieldPlaces;
class FieldQuotes;
class LogBase;
class XString;
class _zvHashMap;

// The 8-bit string that everything passes around: growable, always terminated by a zero byte, of whatever character set
// its owner says. Short texts live inside the object.
//
// - Results of type bool are true on success; what fails for want of memory leaves the text as it was.
// - Getters with an `out` argument append to it, unless their comment says that they replace its text.
// - What is set, appended or inserted as it stands may lie in the string's own text; of several pieces, only the first.
// - A secure string wipes every block of memory that it leaves.
// - Searches stop at the first zero byte; so binary data belongs in a DataBuffer.
// - Threads: one at a time; _tsStringBuffer is the locked variant.
class StringBuffer : public NonRefCountedObj {
  public:
    StringBuffer() : m_text(m_inline) { m_inline[0] = 0; }
    StringBuffer(const char* s) : StringBuffer() { append(s); }
    StringBuffer(const StringBuffer& other);
    ~StringBuffer() override;

    // Null when memory is short. The copy's block is exactly as large as its text.
    static StringBuffer* createNewSB();
    static StringBuffer* createNewSB(const char* s);
    static StringBuffer* createNewSB(const StringBuffer& other);
    static StringBuffer* createNewSB(unsigned int extendSize);
    static StringBuffer* createNewSB_exact(const char* p, unsigned int n);
    static void deleteSb(StringBuffer* sb);

    bool isValidObject() const { return m_validity == kValid; }
    void checkValidity() const {}

    // ---- Clearing and storage ----
    void clear();
    void strongClear() { clear(); }
    void secureClear();  // wipes the text whether the string is secure or not
    void weakClear() {   // keeps the memory and wipes nothing
        m_length = 0;
        m_text[0] = 0;
        m_extendSize = kDefaultExtendSize;
        m_incomplete = false;
    }
    // An append has failed since the text was last cleared or replaced. For those who look once, at the end.
    bool isIncomplete() const { return m_incomplete; }
    void setSecureBuf(bool on) { m_secure = on; }
    bool getSecureBuf() const { return m_secure; }

    bool expectNumBytes(unsigned int n);  // makes room for n more bytes
    // To write up to n bytes in place, behind the text: they go to the address returned and are then counted by
    // addToSize. Null when memory is short.
    char* getAppendPtr(unsigned int n) { return hasRoom(n) || makeRoom(n) ? m_text + m_length : nullptr; }
    // The same, but null also when the text would have to get more memory.
    char* getSpareRoom(unsigned int n) { return hasRoom(n) ? m_text + m_length : nullptr; }
    void endAt(char* end) {  // within that room
        *end = 0;
        m_length = static_cast<unsigned int>(end - m_text);
    }
    void addToSize(unsigned int n) {
        if (hasRoom(n)) m_length += n;
        m_text[m_length] = 0;
    }
    static char* allocBuffer(unsigned int n);
    void releaseBuffer();  // the text goes with it
    unsigned int getExtendSize() const { return m_extendSize; }
    void setExtendSize(unsigned int n) { m_extendSize = n; }
    void minimizeMemoryUsage();
    int heapUsage() override { return static_cast<int>(heapSize()); }
    unsigned int memoryUsage() const { return heapSize() + static_cast<unsigned int>(sizeof(*this)); }
    void logSbMemUsage(LogBase& log) const;

    // Moves the other string's text here and leaves the other empty.
    void takeSb(StringBuffer& other);
    // Hands the text over as a block that the caller releases with delete[]; the string is empty then. Null when memory
    // is short.
    char* extractString(unsigned int* outLen);
    char* extractString2(unsigned int& outLen, unsigned int& outCapacity);
    // Adopts the buffer's block as the text and leaves the buffer empty.
    bool takeFromDb(DataBuffer& db);

    // ---- Reading ----
    const char* getString() const { return m_text; }
    unsigned int getSize() const { return m_length; }
    const char* pCharAt(unsigned int i) const { return i <= m_length ? m_text + i : nullptr; }
    char* pCharAt(unsigned int i) { return i <= m_length ? m_text + i : nullptr; }
    char charAt(unsigned int i) const { return i < m_length ? m_text[i] : '\0'; }
    char lastChar() const { return m_length ? m_text[m_length - 1] : '\0'; }
    bool isNonTerminated() const { return m_text[m_length] != 0; }
    // New blocks that the caller releases with delete[]; null when memory is short.
    char* createCopy() const;
    char* copyString(unsigned int* outLen) const;
    unsigned int copyToBuffer(char* dst, unsigned int size) const;

    // ---- Setting and appending ----
    bool setString(const char* s);
    bool setString(const StringBuffer& other);
    // Without spare room for appends.
    bool setMinSize(const char* p, unsigned int n) {
        while (n && !p[n - 1]) --n;
        if (m_text != m_inline || n >= kInlineSize || n == 0) return setInNewSize(p, n);
        memmove(m_inline, p, n);
        m_inline[n] = 0;
        m_length = n;
        m_extendSize = kDefaultExtendSize;
        m_incomplete = false;
        return true;
    }
    StringBuffer& operator=(const StringBuffer& other);

    bool append(const char* s) { return !s || !*s || appendBytes(s, strlen(s)); }
    bool append(const StringBuffer& other);  // false for the string itself
    bool append(const DataBuffer& db);
    bool append(int v);
    bool append(unsigned int v);
    bool append(char) = delete;  // appendChar, or a number?
    bool append2(const char* a, const char* b) { return append(a) && append(b); }
    bool append3(const char* a, const char* b, const char* c) { return append(a) && append(b) && append(c); }
    // Zero bytes at the end of the text are dropped.
    bool appendN(const char* p, unsigned int n) {
        if (!p || n == 0) return true;
        if (!appendBytes(p, n)) return false;
        if (m_text[m_length - 1] == 0) dropTrailingNulls();
        return true;
    }
    // As append, without spare room for further appends.
    bool appendMinSize(const char* s);
    bool appendMinSize(const StringBuffer& other);
    bool appendChar(char c) {
        if (!hasRoom(1) && !makeRoom(1)) return false;
        char* end = m_text + m_length++;
        end[0] = c;
        end[1] = 0;
        return true;
    }
    bool appendUChar(unsigned char c) { return appendChar(static_cast<char>(c)); }
    bool appendChar2(char a, char b) {
        const char bytes[] = {a, b};
        return appendBytes(bytes, sizeof bytes);
    }
    bool appendChar3(char a, char b, char c) {
        const char bytes[] = {a, b, c};
        return appendBytes(bytes, sizeof bytes);
    }
    bool appendCharN(char c, unsigned int n);  // more than 12,582,912 are taken for a mistake: true, nothing appended
    bool appendLineEnding() { return appendChar('\n'); }
    bool prepend(const char* s);
    bool insertCharAt(char c, unsigned int pos);
    bool insertAt(const StringBuffer& other, unsigned int pos);

    // ---- Removing ----
    void shorten(unsigned int n);
    void rollback(unsigned int length);
    void chopAt(unsigned int pos) { rollback(pos); }
    void removeChunk(unsigned int start, unsigned int n);

    // ---- Comparing (IgnoreCase: ASCII letters only) ----
    bool equals(const char* s) const { return s ? *m_text == *s && strcmp(m_text, s) == 0 : m_length == 0; }
    bool equals(const StringBuffer& other) const;
    bool equalsIgnoreCase(const char* s) const;
    bool equalsIgnoreCase(const StringBuffer& other) const;
    bool equalsIgnoreCase2(const char* s, unsigned int n) const;
    int compare(const char* s) const;
    int compareNoCase(const char* s) const;
    bool beginsWith(const char* s) const;
    bool beginsWithN(const char* s, unsigned int n) const;
    bool beginsWithIgnoreCase(const char* s) const;
    bool beginsWithIgnoreCaseN(const char* s, unsigned int n) const;
    bool endsWith(const char* s) const;
    bool endsWithIgnoreCase(const char* s) const;
    bool matches(const char* pattern, bool caseSensitive) const;  // "*" stands for any run of bytes

    // ---- Searching (NoCase: Latin-1 letters too) ----
    bool containsSubstring(const char* s) const;
    bool containsSubstringNoCase(const char* s) const;
    int indexOf(const char* s) const;  // -1 when absent
    int indexOfNoCase(const char* s) const;
    const char* findSubstr(const char* s) const;
    const char* findFirstChar(char c) const;
    const char* findLastChar(char c) const;
    bool containsChar(char c) const;
    bool containsAnyOf(const char* set) const;
    bool containsCharInRange(char lo, char hi) const;
    unsigned int countCharOccurances(char c) const;

    // ---- Extracting relative to a marker ----
    // Without the marker, the whole text is appended (and removed) and the result is false.
    bool getBefore(const char* marker, bool remove, StringBuffer& out);
    bool getAfterFinal(const char* marker, bool remove, StringBuffer& out);
    bool getBetween(const char* begin, const char* end, StringBuffer& out) const;
    bool getDelimited(const char* begin, const char* end, bool includeMarkers, StringBuffer& out) const;
    bool getNamedValue(const char* name, StringBuffer& out) const;  // of "name=value; …"; replaces `out`
    bool separate(char c, StringBuffer& before, StringBuffer& after) const;
    bool pop(char c, StringBuffer& out);  // moves what follows the last c to `out`, and drops that c
    // `offset` is the pattern's place relative to `start`.
    bool copyUntil(const char* pattern, unsigned int start, unsigned int& offset, StringBuffer& out) const;
    bool chopAtSubstr(const char* s, bool keepSubstr);
    bool chopAtFirstChar(char c);
    bool chopAtLastChar(char c);
    bool trimBefore(char c, bool dropChar);  // up to the first c
    void trimAfter(char c, bool dropChar);   // from the last c on
    bool removeBefore(const char* marker, bool inclusive);

    // ---- Replacing ----
    bool replaceFirstOccurance(const char* find, const char* repl, bool ignoreCase);
    bool replaceLastOccurance(const char* find, const char* repl);
    bool replaceAfterFinal(const char* find, const char* repl);
    // Each answers the number of replacements.
    unsigned int replaceAllOccurances(const char* find, const char* repl);
    unsigned int replaceAllOccurancesNoCase(const char* find, const char* repl);
    unsigned int replaceAllWithUchar(const char* find, unsigned int byteValue);
    unsigned int replaceAllWithUcharUtf8(const char* find, unsigned int code);  // code: a Windows-1252 byte
    unsigned int replaceCharAnsi(char from, char to);
    // Characters of the process's ANSI code page, in UTF-8 text.
    void replaceCharUtf8(char from, char to);
    // Every byte of the set, which has at least that many, becomes `to`.
    void replaceChar5(const char* set, char to);
    void replaceChar10(const char* set, char to);
    void replaceChar20(const char* set, char to);
    unsigned int replaceCharInOccurances(const char* pattern, char from, char to);
    void replaceModBase64Chars();
    bool replaceAllBetween(const char* begin, const char* end, const char* repl, bool dropMarkers);
    unsigned int replaceAllOccurancesBetween(const char* begin, const char* end, const char* find, const char* repl);
    bool removeDelimited(const char* begin, const char* end, bool caseSensitive);
    unsigned int toLF();

    // Whole words. `cidMode` takes the characters of a content-id for word characters; the integer has no effect.
    static const char* findWordOnly(const char* text, const char* word, bool caseSensitive, bool cidMode);
    static bool isAlphaNumeric(char c);
    static bool isCidChar(char c);
    bool replaceFirstWordOccurance(const char* word, const char* repl, bool cidMode);
    unsigned int replaceAllWordOccurances(const char* word, const char* repl, bool cidMode);
    unsigned int replaceAllWordOccurancesNoCase(const char* word, const char* repl);

    // ---- Splitting ----
    // `quotes`: nothing splits between double quotes. `escapes`: a backslash makes the next byte literal. Both stay in
    // the pieces. New elements are added to `out`; when memory runs out, those made so far stay.
    bool split(ExtPtrArraySb& out, char delim, bool quotes, bool escapes) const;
    bool splitAndTrim(ExtPtrArraySb& out, char delim, bool quotes, bool escapes) const;
    bool splitUpToN(ExtPtrArraySb& out, int maxParts, char delim, bool quotes, bool escapes) const;
    bool split2(ExtPtrArraySb& out, const char* delims, bool quotes, bool escapes) const;
    bool splitByLineEndings(ExtPtrArraySb& out, bool quotes, bool escapes) const;
    bool splitIntoLines(ExtPtrArraySb& out) const;
    bool splitUsingBoundary(const StringBuffer& boundary, ExtPtrArraySb& out, int maxCount) const;
    // Each letter of `delims` is a token of its own.
    bool tokenize(ExtPtrArray& out, const char* delims) const;
    bool tokenizeCPP(ExtPtrArray& out) const;
    unsigned int tokenCount(const char* delims) const;
    void splitAttrValue(StringBuffer& name, StringBuffer& value, bool unquote) const;  // replaces both

    // ---- One field of a delimited record, numbered from 0. FieldQuotes tells what `quotes` and `escapes` mean. ----
    unsigned int countColumns(char delim, bool quotes, bool escapes) const;
    // Replaces `out` by the field without its quoting.
    bool getNthDelimited(unsigned int n, char delim, bool quotes, bool escapes, StringBuffer& out) const;
    // The same of a field that was found already; it mustn't lie in this string.
    bool appendFieldValue(const char* field, unsigned int n, FieldQuotes reader);
    bool setNthDelimited(unsigned int n, char delim, bool quotes, bool escapes, const StringBuffer& value);
    // The first two with a delimiter of one character, which may have several bytes, and with quotes that count
    // wherever they stand. They use and learn places; setting a field forgets those behind it.
    bool getNthDelimited(unsigned int n, const StringBuffer& delim, bool quotes, bool escapes, FieldPlaces& places,
                         StringBuffer& out) const;
    bool setNthDelimited(unsigned int n, const StringBuffer& delim, bool quotes, bool escapes, FieldPlaces& places,
                         const StringBuffer& value);
    bool insertNthDelimited(unsigned int n, char delim, bool quotes, bool escapes);
    bool removeNthDelimited(unsigned int n, char delim, bool quotes, bool escapes);
    bool changeDelimiter(char from, char to, bool quotes, bool escapes);

    // ---- Appending the leading run of a class of bytes; the result is its length ----
    unsigned int captureDecimal(const char* src);
    unsigned int captureHex(const char* src);
    unsigned int captureWS(const char* src);
    unsigned int captureNonWS(const char* src);
    unsigned int captureIdentifier(const char* src);
    unsigned int captureAlpha(const char* src);
    unsigned int captureAlphaNum(const char* src);
    unsigned int captureLine(const char* src, bool trim, bool toLower);  // replaces the text

    // ---- Trimming; each answers the number of bytes removed ----
    unsigned int trim();   // spaces and tabs
    unsigned int trim2();  // white space: line ends too
    unsigned int trim3();  // quotes and - @ / *
    unsigned int trimRight2();
    unsigned int trimTrailingCRLFs();
    unsigned int trimInsideSpaces();

    // ---- Case: ASCII and Latin-1; harms other UTF-8 text ----
    void toLowerCase();
    void toUpperCase();
    void toLowerFirstChar();
    void toProperCase();
    bool isAllCaps() const;
    void pluralize();
    void unpluralize();
    void unpluralizeFrozen1() { unpluralize(); }

    // ---- Filters ----
    unsigned int removeCharOccurances(char c);
    void eliminateChar(char c, unsigned int start);
    unsigned int removeCtrl();
    unsigned int removeFws();  // all white space; answers the new length
    void drop8bitChars();
    void dropNonNumeric();  // keeps digits and spaces
    void replaceNullsWithSpaces();
    unsigned int removeInvalidXmlTagChars();    // answers the new length
    unsigned int removeInvalidFilenameChars();  // answers the previous length
    unsigned int toAlphaNumUsAscii();
    void stripDirectory();
    void unescape();
    unsigned int toCRLF();
    unsigned int countLoneLineEnds() const;  // those that toCRLF changes
    void indent(char c, unsigned int n);
    void envReplace();  // %NAME% by the environment variable

    // ---- Tests; n = 0 means all bytes ----
    bool allWhitespace() const;
    bool is7bit(unsigned int n) const;
    bool is7bitAlpha(unsigned int n) const;
    bool isIpAddr() const;
    bool isDecimalNumber(bool allowDot) const;
    bool isHexidecimal() const;
    bool isBase64() const;
    bool isValidUtf8() const;
    void countImprobableAnsiChars(unsigned int& high, unsigned int& improbable) const;

    // ---- Numbers ----
    int intValue() const;
    unsigned int uintValue() const;
    long long int64Value() const;
    long long toInt64() const { return int64Value(); }
    double doubleValue() const;
    static unsigned int hexValueUint32(const char* s);
    bool appendInt64(long long v);
    // Exactly 8, 4 or 2 digits for these widths, else as many as needed.
    bool appendHex(unsigned int v, bool lowerCase, unsigned int width);
    bool appendNameIntValue(const char* name, int v);           // name=v
    bool appendNameValue(const char* name, const char* value);  // name="value"
    bool append_d(const char* fmt, int v);                      // the first %d of fmt
    bool append_s(const char* fmt, const char* s);              // the first %s of fmt

    // ---- Hex and other encodings of bytes ----
    bool hexStringToBinary(DataBuffer& out) const;
    static bool hexStringToBinary2(const char* s, unsigned int n, DataBuffer& out);
    void canonicalizeHexString();                                // makes the number of digits even
    bool appendHexData(const unsigned char* p, unsigned int n);  // a dump: 16 bytes a line
    bool appendHexDataNoWS(const unsigned char* p, unsigned int n, bool spaced);
    void appendSmallDataAsSpacedHexString(const unsigned char* p, unsigned int n);
    bool appendBase64(const unsigned char* p, unsigned int n);
    bool decode(const char* encodingName, DataBuffer& out, LogBase& log) const;
    bool qbDecode(LogBase& log);  // MIME encoded words to UTF-8

    // ---- XML and HTML ----
    unsigned int encodeXMLSpecial();  // < > and every & that starts no entity; answers the number of replacements
    void encodeAllXmlSpecial();       // Windows-1252 text to named entities
    bool encodePreDefinedXmlEntities(unsigned int start);
    unsigned int replaceXMLSpecial();
    unsigned int replaceHTMLSpecial();
    unsigned int decodeXMLSpecial();  // &lt; &gt; &amp;
    unsigned int decodePreDefinedXmlEntities(unsigned int start);
    void decodeAllXmlSpecialIso();   // to Windows-1252 bytes
    void decodeAllXmlSpecialUtf8();  // to UTF-8
    bool appendAndXmlEntityEncode(const char* s, unsigned int n);
    void appendXml(const char* text);  // as CDATA when it has tabs or line ends
    bool appendXmlNoCdata(const char* text);
    void appendXmlNoCdataN(const char* text, unsigned int n);
    // `attrs` holds StringPairs.
    bool appendXml(const char* tag, const ExtPtrArray& attrs, const char* content);
    bool appendXmlOpenTag(const char* tag, const ExtPtrArray* attrs);
    bool appendXmlCloseTag(const char* tag);
    bool simpleXml(const char* tag, const char* content, int n, const char** names, const char** values);
    void autoLinkUrls();
    static void autoLinkUrls2(StringBuffer& segment);

    // ---- JSON, and URLs as request signers want them ----
    bool jsonEscape();
    static bool jsonDecode(const char* p, unsigned int n, StringBuffer& out);
    bool appendJsonMember(bool comma, const char* name, const char* value);
    bool awsNormalizeUriUtf8();
    bool nonAwsNormalizePath();
    bool awsNormalizeQueryParams();
    bool mwsNormalizeQueryParams();
    bool nonAwsNormalizeAllQueryParams();
    bool nonAwsNormalizeQueryParamValue();
    // {$name} by its value, JSON-escaped in mode 22 and URL-encoded in mode 4. The result is always false.
    bool variableSubstitute(_zvHashMap& vars, int mode);

    // ---- Files; the log may be null ----
    bool loadFromFile(const XString& path, LogBase* log);  // appends; UTF-16 with a byte-order mark becomes UTF-8
    bool loadFromFileAnsi(const char* path, LogBase* log);
    static StringBuffer* createFromFile(const XString& path, LogBase* log);
    static StringBuffer* createFromFileUtf8(const char* path, LogBase* log);
    bool saveToFileUtf8(const char* path, LogBase* log) const;
    bool appendToFileUtf8(const char* path, LogBase* log) const;
    bool equalsFileContents(const char* path) const;

    // ---- Code pages ----
    bool cvAnsiToUtf8();
    bool cvUtf8ToAnsi();
    bool convertToAnsi(int codePage);
    bool convertFromAnsi(int codePage);
    bool convertToOem(int codePage);
    bool convertFromOem(int codePage);
    bool convertEncoding(int fromCodePage, int toCodePage, LogBase& log);
    // To UTF-16LE; they replace `out`.
    bool cvAnsiToUnicode(DataBuffer& out) const;
    bool cvUtf8ToUnicode(DataBuffer& out) const;
    bool appendNullTerminatedUnicodeAsUtf8(const unsigned short* w);
    // Keep the escape-delimited runs of ISO-2022-JP text safe while the rest is edited.
    void iso2022Replace(ExtPtrArraySb& runs);
    void iso2022Restore(const ExtPtrArraySb& runs);

    // ---- Scrambling: hides text from casual reading, no more ----
    void scramble();
    void unscramble();
    void obfus();
    void unobfus();
    bool appendObfus(const char* s);
    bool containsObfuscated(const char* s) const;

    // ---- Messages of the Windows build ----
    void appendWindowsErrorText(unsigned int errorCode);
    void appendLastOsErrorText();

  private:
    static constexpr uint8_t kValid = 0xAA;
    static constexpr unsigned int kInlineSize = 82;
    static constexpr unsigned int kDefaultExtendSize = 202;

    bool hasRoom(size_t n) const { return n < m_capacity - m_length; }
    // The memory block of a text that isn't inline. Its address stands at the end of the inline buffer.
    char* blockStart() const {
        char* start;
        memcpy(&start, m_inline + kInlineSize - sizeof start, sizeof start);
        return start;
    }
    void adoptBlock(char* start, unsigned int size) {
        memcpy(m_inline + kInlineSize - sizeof start, &start, sizeof start);
        m_text = start;
        m_capacity = size;
    }
    unsigned int removedInFront() const { return static_cast<unsigned int>(m_text - blockStart()); }
    unsigned int heapSize() const { return m_text == m_inline ? 0 : m_capacity + removedInFront(); }
    void moveToFront();
    bool appendBytes(const char* p, size_t n) {
        if (!hasRoom(n)) return appendGrowing(p, n);
        char* end = m_text + m_length;
        m_length += static_cast<unsigned int>(n);
        memcpy(end, p, n);
        end[n] = 0;
        return true;
    }
    bool fail();  // notes that the text lacks something
    bool makeRoom(unsigned int n);
    bool appendGrowing(const char* p, size_t n);
    bool replaceText(const char* p, size_t n);
    bool setInNewSize(const char* p, unsigned int n);
    char* newBlock(size_t n, unsigned int& size) const;
    void moveTo(char* block, unsigned int size);
    void forgetBlock();
    // Puts n bytes in the place of `count` bytes at pos.
    bool splice(unsigned int pos, unsigned int count, const char* p, size_t n);
    bool putField(unsigned int start, unsigned int end, unsigned int missing, const StringBuffer& delim,
                  const StringBuffer& value);
    // Makes `out` a string of the same secrecy with room for a rewritten text of exactly that length.
    bool prepareRewrite(StringBuffer& out, uint64_t length) const;
    using Finder = const char* (*)(const char* text, const char* from, const char* what);
    unsigned int replaceAll(Finder next, const char* find, const char* repl);
    void replaceAnyOf(const char* set, unsigned int setSize, char to);
    // The last occurrence, each search starting behind the one before. Null also for an empty s.
    const char* findFinal(const char* s) const;
    unsigned int offsetOf(const char* p) const { return static_cast<unsigned int>(p - m_text); }
    void dropTrailingNulls();
    bool isOwnText(const char* p) const { return p >= m_text && p <= m_text + m_length; }

    volatile uint8_t m_validity = kValid;
    bool m_secure = false;
    bool m_incomplete = false;
    char* m_text;  // in the inline buffer, or in a block of ours
    char m_inline[kInlineSize];
    unsigned int m_capacity = kInlineSize;  // from the text on, its terminator included
    unsigned int m_length = 0;
    unsigned int m_extendSize = kDefaultExtendSize;  // spare room of the next block
};

// Appends x, cut after that many decimals (4 at most). |x| is below 2^31.
void zv_ftoa(double x, int decimals, StringBuffer& out);
