#pragma once

// What this processor can do, asked once. Every place that has a faster variant for some processors chooses by these.
struct CpuFeatures {
    bool ssse3 = false;
    bool sse41 = false;
    bool pclmul = false;
    bool aes = false;
    bool sha = false;
    bool avx2 = false;
    bool bmi2 = false;
    bool adx = false;
    bool avx512 = false;  // foundation with the byte and word, and the vector length extensions
    bool ifma = false;    // 52-bit multiplication, with the above
    bool vbmi = false;    // permutations and selections of bytes, with the above
    bool vaes = false;    // with the matching carry-less multiplication

    // All false while the portable code is forced; without AVX-512 while that is left out.
    static const CpuFeatures& get();

    // For the tests: makes every later get() answer that the processor can do nothing special.
    static void forcePortable(bool on);
    static void leaveOutAvx512(bool on);  // as on older processors, which have code of their own
};
