#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class LogBase;
class XString;
class _clsEncode;

// Bytes that come in pieces, turned into text so that the pieces of text together are what the whole would have given.
// What can't be turned yet waits for the next piece. All outputs are appended to; after the last piece nothing waits.

// In an encoding such as base64. Only the base64 family is kept together: in the others, each piece stands for itself.
class EncodedPieces {
  public:
    void restart() { m_waiting.clear(); }
    bool encode(const _clsEncode& encoder, const DataBuffer& bytes, bool last, XString& out, LogBase& log);

  private:
    DataBuffer m_waiting;
};

// And back. In the base64 family, the text may be divided anywhere.
class DecodedPieces {
  public:
    void restart() { m_waiting.clear(); }
    bool decode(_clsEncode& encoder, const XString& text, bool last, DataBuffer& out, LogBase& log);

  private:
    StringBuffer m_waiting;
};

// In a code page.
class CharacterPieces {
  public:
    void restart() { m_waiting.clear(); }
    // False when memory is short.
    bool toText(int codePage, const DataBuffer& bytes, bool last, XString& out, LogBase& log);

  private:
    DataBuffer m_waiting;
};
