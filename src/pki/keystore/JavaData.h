#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Texts and byte arrays as Java's data streams have them: a big-endian length of 16 or 32 bits, then the bytes. Readers
// append to `out`, move `pos` on, and allocate nothing for a length that the data doesn't have.
class JavaData {
  public:
    // Java writes a character above U+FFFF as two of three bytes each; this reads the usual form too.
    static bool parseUtf8(const DataBuffer& data, unsigned int& pos, StringBuffer& out, LogBase& log);
    static bool appendUtf8(const StringBuffer& text, DataBuffer& out);  // false above 65,535 bytes

    static bool parseArray(const DataBuffer& data, unsigned int& pos, DataBuffer& out);
    static bool appendArray(const DataBuffer& bytes, DataBuffer& out);
};
