#pragma once

#include <cstdint>

// The Diffie-Hellman function of RFC 7748 on Curve25519: out = scalar·u, all 32 bytes. The scalar's fixed bits are set
// inside. The time and the memory accesses are the same for all scalars. False when the result is zero, as a peer's
// point of small order makes it.
bool x25519(uint8_t* out32, const uint8_t* scalar32, const uint8_t* u32);

// Sets the fixed bits of a secret scalar, for X25519 and Ed25519: it is a multiple of 8, and its highest bit is 2^254.
inline void setFixedBits(uint8_t* scalar32) {
    scalar32[0] &= 0xF8;
    scalar32[31] = static_cast<uint8_t>((scalar32[31] & 0x7F) | 0x40);
}
