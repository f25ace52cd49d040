#pragma once

#include <cstddef>
#include <cstdint>

// The compression functions of FIPS 180-4 over whole blocks, by the fastest code that the processor has.
void sha1Blocks(uint32_t state[5], const unsigned char* blocks, size_t count);
void sha256Blocks(uint32_t state[8], const unsigned char* blocks, size_t count);
void sha512Blocks(uint64_t state[8], const unsigned char* blocks, size_t count);

// Variants for processors with the SHA instructions.
void sha1BlocksNi(uint32_t state[5], const unsigned char* blocks, size_t count);
void sha256BlocksNi(uint32_t state[8], const unsigned char* blocks, size_t count);
void sha256BlocksArm(uint32_t state[8], const unsigned char* blocks, size_t count);
// Variants for AVX2 with BMI2, and for AVX-512.
void sha512BlocksAvx2(uint64_t state[8], const unsigned char* blocks, size_t count);
void sha512BlocksAvx512(uint64_t state[8], const unsigned char* blocks, size_t count);

// The first 64 bits behind the points of the cube roots of the first 80 primes, and of the square roots of the first 8.
// SHA-256 has the upper halves of the first 64, and of the 8.
struct ShaConstants {
    alignas(64) uint64_t k512[80];
    alignas(64) uint32_t k256[64];
};
extern const ShaConstants kShaConstants;
