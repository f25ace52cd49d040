#pragma once

#include "core/base/ClsBase.h"
#include "core/buffers/DataBuffer.h"

class ClsStringBuilder;
class _zvCharset;

// Bytes as an object that applications pass around.
//
// Other objects read and fill m_data directly, under their own lock and without this object's: an application mustn't
// change an object that another one is working with. Who fills one clears it first, unless he is said to append.
//
// Charsets and encodings are given by name. An unknown encoding counts as base64. Members that fail leave the bytes as
// they were, apart from the loads.
class ClsBinData : public ClsBase {
  public:
    static ClsBinData* createNewCls();
    bool _toString(XString& out) const override;  // in base64

    DataBuffer m_data;

    int get_NumBytes();
    // Null when there are none; valid until the bytes change.
    const unsigned char* GetBytesPtr() const { return m_data.empty() ? nullptr : m_data.getData2(); }

    // ---- The whole ----
    bool Clear();
    bool SecureClear();
    bool GetBinary(DataBuffer& out);
    bool LoadBinary(const DataBuffer& bytes);
    bool LoadBinary2(const DataBuffer& bytes) { return LoadBinary(bytes); }
    bool GetEncoded(const XString& encoding, XString& out);
    bool GetEncodedSb(const XString& encoding, ClsStringBuilder& out);  // appends
    bool LoadEncoded(const XString& text, const XString& encoding);
    bool GetString(const XString& charset, XString& out);
    bool ContentsEqual(const ClsBinData& other);
    bool LoadFile(const XString& path);
    bool WriteFile(const XString& path);

    // ---- Appending ----
    bool AppendBd(const ClsBinData& other);
    bool AppendBinary(const DataBuffer& bytes);
    bool AppendBinary2(const DataBuffer& bytes) { return AppendBinary(bytes); }
    bool AppendByte(int value);  // outside 0 to 255: 255
    bool AppendInt2(int value, bool littleEndian);
    bool AppendInt4(int value, bool littleEndian);
    bool AppendEncoded(const XString& text, const XString& encoding);
    bool AppendEncodedSb(const ClsStringBuilder& text, const XString& encoding);
    bool AppendString(const XString& text, const XString& charset);
    bool AppendSb(const ClsStringBuilder& text, const XString& charset);
    bool AppendBom(const XString& charset);  // nothing for a charset without one
    // A field of exactly fieldLen bytes. A text that doesn't fit is refused.
    bool AppendPadded(const XString& text, const XString& charset, bool padWithSpace, int fieldLen);

    // ---- Reading ranges ----
    // 0 outside the data.
    int GetInt2(int index, bool littleEndian) const;
    int GetInt4(int index, bool littleEndian) const;
    unsigned int GetUInt2(int index, bool littleEndian) const;
    unsigned int GetUInt4(int index, bool littleEndian) const;
    // What is there from offset on, at most numBytes; all of it for a negative numBytes.
    bool GetBinaryChunk(int offset, int numBytes, DataBuffer& out);
    bool GetEncodedChunk(int offset, int numBytes, const XString& encoding, XString& out);
    // All numBytes must be there.
    bool GetTextChunk(int startIdx, int numBytes, const XString& charset, XString& out);
    int FindString(const XString& text, int startIdx, const XString& charset);  // -1 when absent

    // ---- Removing ----
    void RemoveByteVal(int value);
    bool RemoveChunk(int offset, int numBytes);  // false for a negative offset alone

  private:
    // False when nothing is left at the offset.
    bool clampChunk(int offset, int& numBytes);
    unsigned int uintAt(int index, unsigned int width, bool littleEndian) const;
    bool findCharset(const XString& name, _zvCharset& charset);  // logs a name that is none
    bool appendText(const XString& text, const XString& charset);
    bool appendDecoded(const XString& text, const XString& encoding, bool append);
};
