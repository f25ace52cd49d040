#pragma once

class DataBuffer;

// EUC-KR to the seven-bit ISO-2022-KR and back. Output is appended.
class Korean {
  public:
    virtual ~Korean() {}

    // False when the text has characters that ISO-2022-KR can't express; they are left out.
    bool KscToIso2022(const unsigned char* data, unsigned int n, DataBuffer& out);
    // False when the text ends within a character, which is dropped.
    bool Iso2022ToKsc(const unsigned char* data, unsigned int n, DataBuffer& out);
};
