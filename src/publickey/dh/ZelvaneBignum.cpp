/*
 * Turns one mp_int into big-endian bytes or SSH-1's counted form and back; ZelvaneMp does the
 * conversions, and the bounds are checked here.
 */
#include "publickey/dh/ZelvaneBignum.h"

#include "core/buffers/DataBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"

bool ZelvaneBignum::bignum_from_bytes(const unsigned char* data, unsigned int n) {
    return n <= INT32_MAX && ZelvaneMp::mpint_from_bytes(m_number, data, static_cast<int>(n));
}

bool ZelvaneBignum::bignum_to_bytes(DataBuffer& out) const { return ZelvaneMp::mpint_to_db(m_number, out); }

unsigned int ZelvaneBignum::bignum_to_uint32() const { return ZelvaneMp::mp_get_int(m_number); }

bool ZelvaneBignum::ssh1_read_bignum(const unsigned char* data, unsigned int n) {
    if (!data || n < 2) return false;
    // The count is in bits: 00 09 means that two bytes follow, since (9 + 7) / 8 is 2.
    const unsigned int bits = static_cast<unsigned int>(data[0]) << 8 | data[1], bytes = (bits + 7) / 8;
    return bytes <= n - 2 && bignum_from_bytes(data + 2, bytes);
}

bool ZelvaneBignum::ssh1_write_bignum(DataBuffer& out) const {
    // Zero has no bits but is written as 00 01 00, a count of one and one byte.
    const int bits = m_number.isZero() ? 1 : m_number.bitLength();
    return bits <= 0xFFFF && out.appendUint16_be(static_cast<unsigned int>(bits)) &&
           ZelvaneMp::mpint_to_db_fixed(m_number, static_cast<unsigned int>(bits + 7) / 8, out);
}
