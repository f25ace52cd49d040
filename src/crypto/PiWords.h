#pragma once

#include <cstdint>

// The first 33,344 bits behind the point of pi: the constants of Blowfish, and its first 136 words those of HAVAL.
extern const uint32_t kPiWords[1042];
