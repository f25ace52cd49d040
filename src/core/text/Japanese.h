#pragma once

class DataBuffer;
class LogBase;

// The Japanese encodings that differ by arithmetic and shift states only: Shift-JIS, EUC-JP and ISO-2022-JP. Nothing is
// rejected: what can't be converted passes through. Output is appended; false for no input.
class Japanese {
  public:
    virtual ~Japanese() {}

    // Half-width katakana become full-width, which is what mail programs expect.
    bool ShiftJisToIso2022(const unsigned char* data, unsigned int n, DataBuffer& out);
    // False also when a character lacks its second byte, or the text ends in an escape sequence. They are dropped.
    bool Iso2022ToShiftJis(const unsigned char* data, unsigned int n, DataBuffer& out);

    // With toFullWidth, half-width katakana become full-width.
    bool ShiftJisToEuc(const unsigned char* data, unsigned int n, DataBuffer& out, bool toFullWidth);
    bool EucToShiftJis(const unsigned char* data, unsigned int n, DataBuffer& out, bool toFullWidth);

    enum InputKind { kEuc = 4, kShiftJis = 5 };
    // The full-width Shift-JIS pair of the half-width katakana in `first`, voiced when a sound mark follows. Answers
    // how many of the n bytes behind it belong to the character.
    unsigned int HanToZen(const unsigned char* following, unsigned int n, unsigned char& first, unsigned char& second,
                          int inputKind);

    // Where one of two ASCII characters stands first in ISO-2022-JP text, outside of quotes and double-byte runs. Null
    // when there is none.
    const unsigned char* findAsciiCharInIso2022(char c1, char c2, const unsigned char* data, unsigned int n);
};
