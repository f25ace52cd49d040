#pragma once

// The checksum of the zlib format.
class Adler32 {
  public:
    // A stream starts with 1.
    static unsigned int update_adler32(unsigned int adler, const unsigned char* data, unsigned int n);
};
