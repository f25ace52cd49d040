/*
 * Declares the assembly field products for x86-64 and wraps them so that they fit a table of
 * ordinary function pointers. On other processors it leaves EC_ADX undefined, which users must
 * test.
 */
#pragma once

#include <cstdint>

#if defined(__x86_64__)
#define EC_ADX 1

class EcField;

// EcFieldAdx.S
extern "C" {
// The assembly takes its arguments by the System V convention, on Windows too.
#define EC_SYSV __attribute__((sysv_abi))
EC_SYSV void ecMulP256Adx(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f);
EC_SYSV void ecSqrP256Adx(uint64_t* r, const uint64_t* a, const EcField* f);
EC_SYSV void ecMulP521Adx(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f);
EC_SYSV void ecSqrP521Adx(uint64_t* r, const uint64_t* a, const EcField* f);
EC_SYSV void ecMul4Adx(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f);
EC_SYSV void ecMul6Adx(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f);
EC_SYSV void ecMul25519Adx(uint64_t* r, const uint64_t* a, const uint64_t* b);
EC_SYSV void ecSqr25519Adx(uint64_t* r, const uint64_t* a);
}

// One of them as an ordinary function, for a table of operations.
#ifdef _WIN32
template <auto function, typename... Arguments>
void ecNative(Arguments... arguments) {
    function(arguments...);
}
#else
// Here System V is the ordinary convention already, so the function needs no wrapper.
template <auto function>
constexpr auto ecNative = function;
#endif

#endif
