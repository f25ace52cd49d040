#pragma once

#include "core/strings/StringBuffer.h"

class DataBuffer;
class ExtIntArray;
class ExtPtrArray;
class LogBase;

// Uuencoding: blocks of "begin MODE NAME", data lines and "end". Everything is appended to the outputs.
class Uu {
  public:
    virtual ~Uu() = default;

    // An empty mode is written as 644, an empty name as file.dat. No data gives no block.
    static void uu_encode(const DataBuffer& data, const char* mode, const char* name, StringBuffer& out);

    // One block. Without findBegin, text that doesn't start with a "begin" line is taken as data lines.
    bool uu_decode(const StringBuffer& text, DataBuffer& out);
    bool uu_decode2(const char* text, bool findBegin, DataBuffer& out);
    // The name in the block that was decoded last.
    const char* uu_getFilename() const { return m_filename.getString(); }

    // The first block that has a "begin" line, with its mode and name, which replace what the strings hold.
    static bool uu_decode2aa(const char* text, DataBuffer& out, StringBuffer& mode, StringBuffer& name);
    // Every block: a new DataBuffer and a new StringBuffer each, the caller's to delete. Answers how many.
    static int uu_decodeMultiple(const char* text, ExtPtrArray& datas, ExtPtrArray& names);
    static int uu_decodeMultipleDb(DataBuffer& text, ExtPtrArray& datas, ExtPtrArray& names);

    // The line at p, without its CRs and LF, replaces `line`. Answers where the next one starts; null when p is at the
    // end of the text.
    static const char* getLine(const char* p, StringBuffer& line);
    // Behind the first line that begins with "begin ", in any case; null when there is none.
    static const char* getBegin(const char* p, StringBuffer& line);
    // The offsets of the lines that begin with "begin ".
    static int getBeginPoints(const char* text, ExtIntArray& offsets);

  private:
    StringBuffer m_filename;
};
