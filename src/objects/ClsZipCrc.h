#pragma once

#include "core/base/ClsBase.h"
#include "core/streams/ZipCRC.h"

class ClsBinData;
class ClsStringBuilder;
class ProgressEvent;

// The CRC-32 of ZIP, gzip and PNG, for applications. Data that comes in pieces goes through BeginStream, MoreData and
// EndStream.
class ClsZipCrc : public ClsBase {
  public:
    ClsZipCrc() { m_clsType = 29; }
    static ClsZipCrc* createNewCls();
    void dotNetDispose() override;

    void BeginStream();
    void MoreData(const DataBuffer& data);
    // May be asked at any time; more data may follow.
    unsigned int EndStream() const;

    unsigned int CalculateCrc(const DataBuffer& data);
    unsigned int CrcBd(const ClsBinData& data);
    // Of the text's bytes in a charset, without a byte-order mark; an unknown one counts as utf-8.
    unsigned int CrcString(const XString& text, const XString& charset);
    unsigned int CrcSb(const ClsStringBuilder& text, const XString& charset);
    // 0 when the file can't be read, which only the log tells from an empty one.
    unsigned int FileCrc(const XString& path, ProgressEvent* progress, bool* succeeded = nullptr);

    // Appends eight digits.
    static bool ToHex(unsigned int crc, XString& out);

  private:
    unsigned int crcOfText(const XString& text, const XString& charset);

    ZipCRC m_crc;
};
