#pragma once

#include <cstdint>
#include <cstring>

#include "core/base/MemoryWatch.h"
#include "core/base/ZelvaneObject.h"

class DataBufferView;
class LogBase;
class StringBuffer;
class XString;

// The library's byte type: a growable array of at most 4 GiB for every binary value, and the output of every codec.
//
// It owns its block, or it borrows memory that somebody else keeps alive; a borrowed block is replaced by an owned one
// as soon as the buffer has to grow. Ownership moves between buffers without copying. Failure (memory, 32-bit sizes) is
// false or null with the contents as they were. Sources may lie inside the buffer itself. No lock: the owner's holds.
//
// Blocks come from new unsigned char[] and are released with delete[].
class DataBuffer : public ZelvaneObject {
  public:
    DataBuffer() = default;
    // An owned copy, secure when the source is; empty when memory is short.
    DataBuffer(const DataBuffer& src);
    ~DataBuffer() override;
    DataBuffer& operator=(const DataBuffer&) = delete;
    static DataBuffer* createNewObject();

    // Set by whoever stores a secret here: then no block goes back to the heap before it is zeroed.
    bool m_secure = false;

    // ---- Access ----
    unsigned int getSize() const { return m_size; }
    unsigned int size() const { return m_size; }
    unsigned int getBufSize() const { return m_capacity; }
    bool empty() const { return m_size == 0; }
    // An append has failed since the buffer last got new contents or was cleared. For those who look once, at the end.
    bool isIncomplete() const { return m_incomplete; }
    // Says so of bytes that didn't get as far as an append. Answers false.
    bool fail();
    // Null while there is no block; valid until the buffer changes.
    const unsigned char* getData2() const { return m_data; }
    unsigned char* getData2() { return m_data; }
    // Never null unless memory is short: an empty buffer answers with four zero bytes.
    const unsigned char* getDataSafe4() const;
    unsigned char* getDataSafe4();
    // Null from the length on; getBufAt from the capacity on.
    const unsigned char* getDataAt2(unsigned int i) const { return m_data && i < m_size ? m_data + i : nullptr; }
    unsigned char* getDataAt2(unsigned int i) { return m_data && i < m_size ? m_data + i : nullptr; }
    const unsigned char* getBufAt(unsigned int i) const { return m_data && i < m_capacity ? m_data + i : nullptr; }
    unsigned char* getBufAt(unsigned int i) { return m_data && i < m_capacity ? m_data + i : nullptr; }
    // 0 outside the data.
    unsigned char byteAt(unsigned int i) const { return i < m_size ? m_data[i] : 0; }
    unsigned char firstByte() const { return m_size ? m_data[0] : 0; }
    unsigned char lastByte() const { return m_size ? m_data[m_size - 1] : 0; }
    // How many bytes a range really has: n, or what is left from start when n is 0 or reaches past the end.
    unsigned int calcSegmentSize(unsigned int start, unsigned int n) const;
    int heapUsage() override;
    unsigned int memoryUsage() const;
    bool checkValidityDb() const;
    void dumpObject(const char*) const {}

    // ---- Reserving ----
    // Room for n bytes in all.
    bool ensureBuffer(unsigned int n) { return n <= m_capacity || MemoryWatch::noted(alive() && reallocate(n)); }
    // Room for n more bytes and a good deal beyond.
    bool expandBuffer(unsigned int n);
    // A block of exactly n bytes; refused when the data wouldn't fit.
    bool reallocate(unsigned int n);
    // To write up to n bytes in place: they go to the address returned and are then counted by addToSize.
    unsigned char* getAppendPtr(unsigned int n);
    void addToSize(unsigned int n) {
        if (n <= m_capacity - m_size) m_size += n;
    }
    // For bytes written through the data pointer into reserved room; at most the capacity.
    void setDataSize_CAUTION(unsigned int n) { m_size = n < m_capacity ? n : m_capacity; }
    bool minimizeMemoryUsage() { return minimizeMemoryUsage2(4); }
    // Leaves the block alone when at most `slack` bytes are spare.
    bool minimizeMemoryUsage2(unsigned int slack);

    // ---- Clearing ----
    // Keeps an owned block for reuse, its bytes unwiped; lets go of a borrowed one.
    void clear();
    void secureClear();
    void clearWithDeallocate();
    void secureClearWithDeallocate();
    // Zeroes the whole block and keeps the length.
    void clearBuffer();
    // Forgets the block, which the caller has taken over.
    void dropData();
    // Hands the block to the caller, who frees it with delete[]. Of borrowed data that is a copy.
    unsigned char* removeData();

    // ---- Taking, lending and copying ----
    bool isBorrowed() const { return m_borrowed; }
    // Bytes of this buffer's own block can't be borrowed, so they are copied.
    void borrowData(const void* p, unsigned int n);
    void takeData(void* p, unsigned int n) { takeData2(p, n, n); }  // owns the block now, frees it with delete[]
    void setData(void* p, unsigned int n) { takeData2(p, n, n); }
    void takeData2(void* p, unsigned int length, unsigned int capacity);
    void takeString(StringBuffer& sb);
    // The source is left without a block; an empty source clears this buffer, and both keep their blocks.
    void takeData(DataBuffer& src);
    void takeBinaryData(DataBuffer& src) { takeData(src); }
    void takeDataPtr(DataBuffer* src);  // null clears this buffer
    // As takeData, but the source gets this buffer's old block, emptied, for reuse.
    void takeData_kb(DataBuffer& src);
    void swapData(DataBuffer& other);
    // Both leave the buffer empty when memory is short.
    void copy(const DataBuffer& src);
    void copyData(const void* p, unsigned int n);

    // ---- Appending ----
    // Null or no bytes: true.
    bool append(const void* p, unsigned int n) {
        if (p && n <= m_capacity - m_size && n && m_marker == kAlive) {
            memcpy(m_data + m_size, p, n);
            m_size += n;
            return true;
        }
        return appendGrowing(p, n);
    }
    bool append(const DataBuffer& src) { return append(src.m_data, src.m_size); }
    bool append(const StringBuffer& src);
    bool appendStr(const char* text);
    bool appendView(DataBufferView& view);
    // At most n bytes from pos; false when pos is past the end. appendRange2 insists on n bytes.
    bool appendRange(const DataBuffer& src, unsigned int pos, unsigned int n);
    bool appendRange2(const DataBuffer& src, unsigned int pos, unsigned int n);
    bool appendChar(unsigned char b) {
        if (m_size < m_capacity && m_marker == kAlive) {
            m_data[m_size++] = b;
            return true;
        }
        return appendCharGrowing(b);
    }
    bool push_back(unsigned char b) { return appendChar(b); }
    bool appendChar2(unsigned char b1, unsigned char b2);
    bool appendCharN(unsigned char b, unsigned int count);
    // With `reverse`, last byte first.
    bool appendReverse(const void* p, unsigned int n, bool reverse);
    bool appendSkipNulls(const void* p, unsigned int n);
    bool appendUtf16_le(const void* p, unsigned int n) { return append(p, n); }
    // Units in the machine's byte order, with the terminating zero unit.
    bool appendNullTerminatedUtf16_xe(const void* text);
    bool appendNullTerminatedUtf32_xe(const void* text);
    bool appendUint16_le(unsigned int v);
    bool appendUint16_be(unsigned int v);
    bool appendUint32_le(unsigned int v);
    bool appendUint32_be(unsigned int v);
    bool appendInt64_le(int64_t v);
    bool appendInt64_be(int64_t v);
    bool appendDouble_le(double v);
    // Bytes written as decimal numbers, separated by commas and white space; false at a number above 255.
    bool appendDecList(const char* text);

    // ---- Inserting and removing ----
    bool prepend(const void* p, unsigned int n);
    // From the length on, it appends.
    bool insertAt(unsigned int pos, const void* p, unsigned int n);
    // Ends the data with exactly one zero byte, so that a string can adopt the block.
    bool prepForSbTake();
    // Cuts, or fills up with zero bytes.
    bool resize(unsigned int n);
    // Drops the last n bytes and answers what is left.
    unsigned int shorten(unsigned int n);
    bool removeChunk(int64_t start, int64_t n);
    void removeHead(unsigned int n);
    // Keeps the last n bytes only.
    void slideTailToFront(unsigned int n);

    // ---- Comparing and searching ----
    bool equals(const DataBuffer& other) const { return equals2(other.m_data, other.m_size); }
    bool equals2(const void* p, unsigned int n) const {
        return n == m_size && (n == 0 || (p && !memcmp(m_data, p, n)));
    }
    bool beginsWith(const void* p, int n) const;
    bool endsWithStr(const char* text) const;
    bool containsChar(unsigned char c) const { return findByte(c) != nullptr; }
    const unsigned char* findByte(unsigned char b) const;
    const unsigned char* findBytes(const void* p, unsigned int n) const;
    unsigned int findBytesIdx(const void* p, unsigned int n, bool& found, unsigned int start) const;
    static const unsigned char* findBytes2(const void* hay, unsigned int hayLen, const void* needle,
                                           unsigned int needleLen);
    // Within the first `span` bytes; 0 means all.
    bool containsSubstring(const char* text, unsigned int span = 0) const;
    bool containsSubstring2(const char* text, unsigned int start, unsigned int span, unsigned int& at) const;

    // ---- Reading records: pos moves past what was read, and stays where it was on failure ----
    bool parseByte(unsigned int& pos, unsigned char& out) const;
    bool expectByte(unsigned int& pos, unsigned char b) const;
    bool parseUint16(unsigned int& pos, bool littleEndian, unsigned short& out) const;
    bool parseUint32(unsigned int& pos, bool littleEndian, unsigned int& out) const;
    bool parseInt64(unsigned int& pos, bool littleEndian, int64_t& out) const;
    // These append to out.
    bool parseString(unsigned int& pos, unsigned int n, StringBuffer& out) const;
    bool parseData(unsigned int& pos, unsigned int n, DataBuffer& out) const;
    // A stored little-endian field of at most 40 bytes, in the machine's order.
    bool getLittleEndian40(bool hostIsLittleEndian, unsigned int offset, unsigned int n, void* dst) const;

    // ---- Editing bytes ----
    // The replace operations answer how many occurrences they replaced.
    int replaceAllOccurances(const void* from, unsigned int fromLen, const void* to, unsigned int toLen);
    int replaceUnicodeString(const XString& find, const XString& replacement);
    int replaceAllOccurancesUtf16NoCase(const XString& find, const XString& replacement);
    void replaceChar(unsigned char from, unsigned char to);
    void removeByteValue(unsigned char b);
    // Becomes a XOR b; false when their lengths differ.
    bool exclusiveOr(const DataBuffer& a, const DataBuffer& b);
    void applyMask(const void* mask, unsigned int n);
    void reverseBytes();
    // Swap the bytes of each 2-byte or 4-byte group.
    void byteSwap21();
    void byteSwap4321();

    // ---- Text forms ----
    // Hexadecimal, in upper case unless told otherwise; toHexLines ends each line with CRLF.
    static bool toHexString2(const void* p, unsigned int n, bool colons, StringBuffer& out, bool lowerCase = false);
    void toHexString(StringBuffer& out) const;
    void toHexLines(StringBuffer& out, unsigned int perLine) const;
    // By the name of an encoding ("base64", "hex", "qp", "url" …). An unknown name clears the output and fails.
    static bool encodeDB2(const char* encodingName, const void* p, unsigned int n, StringBuffer& out);
    bool encodeDB(const char* encodingName, StringBuffer& out) const;
    bool encodeDB(const char* encodingName, StringBuffer& out, LogBase& log) const;  // the same, and says why not
    bool getEncodedRange(const char* encodingName, unsigned int start, unsigned int n, StringBuffer& out) const;
    bool parseDataEnc(unsigned int& pos, unsigned int n, const char* encodingName, StringBuffer& out) const;
    // Appends the bytes that the text encodes. A name that is no encoding may be a character set to convert to; another
    // one fails, and an empty one takes the text as it is.
    bool appendEncoded(const char* text, const char* encodingName);
    bool appendEncoded(const char* text, const char* encodingName, LogBase& log);  // the same, and says why not
    bool appendEncodedById(const char* text, int id);

    // ---- Character sets ----
    // By a byte-order mark, or the zero bytes of UTF-16; -1 when the bytes show no code page. `named` is that which the
    // caller gives them, or 0.
    int detectObviousCodePage(int named = 0) const;
    // Whether bytes declared as `codePage` look like UTF-8 and don't convert from that code page.
    bool isReallyUtf8(int codePage) const;
    // By byte-order mark, zero bytes or the XML declaration; else from UTF-8 or Windows-1252. False only without data.
    bool convertXmlToUtf8(LogBase& log);
    bool getXmlCharset(StringBuffer& out) const;
    static bool getXmlCharset2(const char* text, StringBuffer& out);
    void cvUnicodeToUtf8(StringBuffer& out) const;
    bool cvUnicodeToUtf8_db(DataBuffer& out) const;
    void toXString(const char* charsetName, XString& out) const;
    // Composes Latin letters with their combining marks.
    void consumeUtf8CombiningMarks();
    void stripTerminalColorCodes();
    bool containsBareCRLF() const;
    bool is7bit(unsigned int limit) const;
    void drop_non_usascii();
    // Keeps the bytes at even positions: what remains of UTF-16LE text in ASCII.
    void dropNullBytes();
    bool altBytesNull() const;

    // ---- 16-bit units in the machine's byte order ----
    void replaceCharW(unsigned short from, unsigned short to);
    void removeCharOccurancesW(unsigned short unit);
    // End the text at the unit, which becomes its terminating zero.
    bool chopAtFirstCharW(unsigned short unit);
    bool chopAtLastCharW(unsigned short unit);
    void toUppercaseW();
    void toLowercaseW();

    // ---- Files: a load replaces the contents; a null log discards the messages ----
    bool loadFileX(const XString& path, LogBase& log);
    bool loadFileUtf8(const char* path, LogBase* log);
    bool loadFileChunk(const char* path, int64_t offset, unsigned int maxBytes, LogBase& log);
    // Files that begin with the size of their header.
    bool loadFileWithHeaderUtf8(const char* path, DataBuffer& header, unsigned int maxHeader, LogBase* log);
    bool loadCacheHeaderUtf8(const char* path, unsigned int maxHeader, LogBase* log);
    bool saveToFileUtf8(const char* path, LogBase* log) const;

    // ---- Block-cipher padding: 0 PKCS#7, 1 FIPS 81, 2 random, 3 zeros, 4 spaces; blocks of 8 or 16 bytes ----
    // Answers the number of bytes appended.
    int padForEncryption(int scheme, unsigned int blockSize);
    void copyAndPadForEncryption(const DataBuffer& src, int scheme, unsigned int blockSize);
    // Wrong padding leaves the data as it is, and is not a failure.
    bool unpadAfterDecryption(int scheme, unsigned int blockSize);
    // Takes the same time wherever the padding is wrong.
    bool verifyTlsPadding(LogBase& log) const;

  private:
    bool alive() const;
    bool contains(const void* p) const;
    bool makeRoom(unsigned int n, const unsigned char*& source);
    bool insertBytes(unsigned int pos, const void* p, unsigned int n);
    bool appendGrowing(const void* p, unsigned int n);
    bool appendCharGrowing(unsigned char b);
    bool growSmallStep(unsigned int n);
    void releaseBlock();
    void cutTo(unsigned int n);
    bool parseInteger(unsigned int& pos, unsigned int width, bool littleEndian, uint64_t& out) const;

    static constexpr unsigned char kAlive = 0xDB;

    unsigned int m_size = 0;
    unsigned int m_capacity = 0;
    volatile unsigned char m_marker = kAlive;
    bool m_borrowed = false;
    bool m_incomplete = false;
    unsigned char* m_data = nullptr;
};
