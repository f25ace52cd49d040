#pragma once

#include "zelvane/ZvObject.h"

class DataBuffer;
class ZvString;

// Bytes. Applications pass one to members that take binary data or return it.
//
// - Paths are UTF-8 while Utf8 is set, else in the process's ANSI code page.
// - Pointers into the bytes are valid until the bytes change. Returned texts are valid until the next call that returns
//   one.
// - Encodings are "base64", "base64url", "base32", "base58", "hex" with capital letters, "hex_lower", "url", "qp",
//   "ascii85", "declist" and a few more.
// - Ranges are cut at the end of the data; what lies outside reads as 0, null or nothing.
class ZV_API ZvByteData : public ZvObject {
  public:
    ZvByteData();
    ZvByteData(const ZvByteData& other);
    ~ZvByteData() override;
    ZvByteData& operator=(const ZvByteData& other);
    static ZvByteData* createNew();

    bool get_Utf8() const { return m_utf8; }
    void put_Utf8(bool utf8) { m_utf8 = utf8; }
    // Wipes the bytes before their memory is released.
    bool get_SecureClear() const { return m_secureClear; }
    void put_SecureClear(bool secure);

    // ---- Reading ----
    uint32_t getSize() const;
    const unsigned char* getData() const;  // never null, as getBytes
    const unsigned char* getBytes() const { return getData(); }
    const unsigned char* getDataAt(uint32_t index) const;
    unsigned char getByte(uint32_t index) const;
    char getChar(uint32_t index) const;
    // Little-endian numbers.
    int getInt(uint32_t index) const;
    uint32_t getUInt(uint32_t index) const;
    short getShort(uint32_t index) const;
    unsigned short getUShort(uint32_t index) const;
    bool is7bit() const;

    // ---- Setting and appending ----
    void clear();
    bool preAllocate(uint32_t size);
    bool ensureBuffer(uint32_t size);
    void append(const ZvByteData& other);
    void append2(const void* data, uint32_t size);
    void appendStr(const char* text);  // its bytes as they are
    void appendStrW(const wchar_t* text, const wchar_t* charset);
    void appendChar(char c);
    void appendCharN(char c, int count);
    void appendInt(int value, bool littleEndian);
    void appendShort(short value, bool littleEndian);
    void appendRange(const ZvByteData& other, uint32_t start, uint32_t size);
    void appendRandom(int count);
    // Decodes the text. Instead of an encoding, the name may be that of a charset to write UTF-8 text in.
    bool appendEncoded(const char* text, const char* encoding);
    bool appendEncodedW(const wchar_t* text, const wchar_t* encoding);
    // Moves the other's bytes here.
    void takeByteData(ZvByteData& other);
    // Uses the caller's bytes without copying them. They must stay as they are until this object has others.
    void borrowData(const void* data, uint32_t size);
    // Hands the bytes over, to be released with delete[].
    unsigned char* removeData();

    // ---- Comparing and searching ----
    bool equals(const ZvByteData& other) const;
    bool equals2(const void* data, uint32_t size) const;
    bool beginsWith(const ZvByteData& other) const;
    bool beginsWith2(const void* data, uint32_t size) const;
    int findBytes(const ZvByteData& other) const;  // -1 when absent
    int findBytes2(const void* data, uint32_t size) const;

    // ---- Changing ----
    void removeChunk(uint32_t start, uint32_t size);
    void shorten(uint32_t size);
    void replaceChar(unsigned char from, unsigned char to);
    void byteSwap4321();  // of each group of four
    // Padding for blocks of 8 or 16 bytes: 0 PKCS#7, 1 FIPS 81, 2 random, 3 zeros, 4 blanks. unpad knows the first two.
    void pad(int blockSize, int scheme);
    void unpad(int blockSize, int scheme);

    // ---- As text ----
    const char* to_s() const;
    const char* getRange(uint32_t start, uint32_t size) const;
    const char* getRangeStr(uint32_t start, uint32_t size) const { return getRange(start, size); }
    // The bytes are text in that charset; the result is UTF-16LE.
    const uint16_t* to_ws(const char* charset) const;
    void encode(const char* encoding, ZvString& out) const;  // appends
    void encodeW(const wchar_t* encoding, ZvString& out) const;
    const char* getEncoded(const char* encoding) const;
    const wchar_t* getEncodedW(const wchar_t* encoding) const;
    const char* getEncodedRange(const char* encoding, uint32_t start, uint32_t size) const;
    const char* computeHash(const char* hashAlg, const char* encoding) const;  // null for an unknown algorithm
    const char* getXmlCharset() const;                                         // "ansi" when none is declared

    // ---- Files ----
    bool loadFile(const char* path);  // leaves nothing here when the file can't be read
    bool loadFileW(const wchar_t* path);
    bool saveFile(const char* path) const;
    bool saveFileW(const wchar_t* path) const;
    bool appendFile(const char* path) const;  // to the end of that file
    bool appendFileW(const wchar_t* path) const;

    // ---- For the library itself; null when there was no memory for it ----
    DataBuffer* getImpl() const { return m_data; }
    void setImpl(DataBuffer* data);  // takes it over

  private:
    DataBuffer* forAppending();
    DataBuffer* forEditing();
    DataBuffer* emptyResult() const;
    const char* endResult() const;

    DataBuffer* m_data;  // owned
    bool m_utf8;
    bool m_secureClear = false;
    mutable DataBuffer* m_resultBuf = nullptr;  // owned: the last text returned
};
