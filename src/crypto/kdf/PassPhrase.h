#pragma once

class DataBuffer;
class XString;

// The old way from a pass phrase to 32 key bytes: MD5 of its bytes, then MD5 of their base64. It has no salt and takes
// no time; stored data depend on it. Each replaces the output, which is wiped when it goes.
class PassPhrase {
  public:
    static void str2Key(const char* text, DataBuffer& out);
    static void db2Key(const DataBuffer& bytes, DataBuffer& out);
    static void x2Key(const XString& text, const char* charset, DataBuffer& out);  // of the text in that charset
};
