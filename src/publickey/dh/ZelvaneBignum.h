#pragma once

#include "crypto/bigint/mp_int.h"

class DataBuffer;

// An unsigned number in the forms that Diffie-Hellman peers exchange.
class ZelvaneBignum {
  public:
    // Big-endian, without leading zeros when written. What writes appends.
    bool bignum_from_bytes(const unsigned char* data, unsigned int n);
    bool bignum_to_bytes(DataBuffer& out) const;
    unsigned int bignum_to_uint32() const;  // the low 32 bits

    // SSH-1's form: a 16-bit count of bits, then the bytes. Zero counts one bit. Bytes behind the number don't matter;
    // false when there are too few.
    bool ssh1_read_bignum(const unsigned char* data, unsigned int n);
    bool ssh1_write_bignum(DataBuffer& out) const;

    mp_int m_number;
};
