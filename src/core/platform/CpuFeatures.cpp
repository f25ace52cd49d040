/*
 * Asks the processor once for its abilities and hands out one of three fixed answers: everything
 * found, the same without AVX-512, or nothing. Two atomic switches choose among them at each
 * get(), so a change reaches later calls but not a reference that somebody already holds.
 */
#include "core/platform/CpuFeatures.h"

#include <atomic>

#include "core/base/Lasting.h"

#if defined(__aarch64__)
#include <sys/auxv.h>
#endif

static CpuFeatures detect() {
    CpuFeatures f;
#if defined(__x86_64__)
    __builtin_cpu_init();
    f.ssse3 = __builtin_cpu_supports("ssse3");
    f.sse41 = __builtin_cpu_supports("sse4.1");
    f.pclmul = __builtin_cpu_supports("pclmul");
    f.avx2 = __builtin_cpu_supports("avx2");
    f.bmi2 = __builtin_cpu_supports("bmi2");
    f.avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
               __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512dq");
    // This and ifma depend on avx512, so that whoever sees one of them may use the basic set, too.
    f.vbmi = f.avx512 && __builtin_cpu_supports("avx512vbmi") && __builtin_cpu_supports("avx512vbmi2");
    f.ifma = f.avx512 && __builtin_cpu_supports("avx512ifma");

    // What the compiler's query has no names for.
    unsigned int a = 1, b = 0, c = 0, d = 0;
    asm volatile("cpuid" : "+a"(a), "=b"(b), "+c"(c), "=d"(d));
    f.aes = c >> 25 & 1;
    // Leaf 0 answers the highest leaf there is; leaf 7 may only be asked when that is at least 7.
    // Its subleaf goes in through c, hence the 0.
    a = 0;
    asm volatile("cpuid" : "+a"(a), "=b"(b), "+c"(c), "=d"(d));
    if (a >= 7) {
        a = 7;
        c = 0;
        asm volatile("cpuid" : "+a"(a), "=b"(b), "+c"(c), "=d"(d));
        f.adx = b >> 19 & 1;
        f.sha = (b >> 29 & 1) && f.sse41;
        f.vaes = (c >> 9 & 1) && (c >> 10 & 1) && f.avx2 && f.aes && f.pclmul;
    }
#elif defined(__aarch64__)
    const unsigned long can = getauxval(AT_HWCAP);
    f.aes = can & HWCAP_AES;
    f.pclmul = can & HWCAP_PMULL;
    f.sha = can & HWCAP_SHA2;
#endif
    return f;
}

struct Found {
    const CpuFeatures all = detect();
    // Copies all, which must therefore be declared first: members are initialized in the order of
    // their declaration.
    CpuFeatures withoutAvx512 = all;
    Found() { withoutAvx512.avx512 = withoutAvx512.vbmi = withoutAvx512.ifma = false; }
};

static std::atomic<bool> portable{false}, older{false};

const CpuFeatures& CpuFeatures::get() {
    static const CpuFeatures none;
    // Checked first, so that it wins when both switches are on.
    if (portable.load(std::memory_order_relaxed)) return none;
    const Found& found = lasting<Found>();
    return older.load(std::memory_order_relaxed) ? found.withoutAvx512 : found.all;
}

void CpuFeatures::forcePortable(bool on) { portable.store(on, std::memory_order_relaxed); }
void CpuFeatures::leaveOutAvx512(bool on) { older.store(on, std::memory_order_relaxed); }
