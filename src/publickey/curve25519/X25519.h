#pragma once

#include <cstdint>

// The Diffie-Hellman function of RFC 7748 on Curve25519: out = scalar·u, all 32 bytes. The scalar's fixed bits are set
// inside. The time and the memory accesses are the same for all scalars. False when the result is zero, as a peer's
// point of small order makes it.
bool x25519(uint8_t* out, const uint8_t* scalar, const uint8_t* u);
