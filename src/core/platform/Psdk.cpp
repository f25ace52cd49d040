/*
 * Holds the parts of Psdk that need no system call of their own: empty reporting hooks, a sleep
 * that can be aborted, and a reader for SSH strings.
 */
#include "core/platform/Psdk.h"

#include "core/progress/ProgressMonitor.h"

// For a debugger's breakpoints.
void Psdk::badObjectFound(const char*) {}
void Psdk::corruptObjectFound(const char*) {}
void Psdk::assertInRange(int, int, int) {}

void Psdk::sleepMsPm(int ms, ProgressMonitor* monitor, LogBase& log) {
    constexpr int kSliceMs = 50;
    if (!monitor) {
        sleepMs(ms);
        return;
    }
    // 120 ms pass as 50, 50 and 20, each followed by an abort check, so an abort waits about one
    // slice at most.
    for (; ms > 0; ms -= kSliceMs) {
        sleepMs(ms < kSliceMs ? ms : kSliceMs);
        if (monitor->abortCheck(log)) return;
    }
}

void Psdk::getSshString(const unsigned char** cursor, unsigned int* remaining, const unsigned char** out,
                        unsigned int* outLen) {
    constexpr unsigned int kLengthBytes = 4;
    *out = nullptr;
    if (*remaining < kLengthBytes) return;
    const unsigned char* p = *cursor;
    *outLen = static_cast<unsigned int>(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3];
    *cursor += kLengthBytes;
    *remaining -= kLengthBytes;
    // The cursor already stands behind the length here, and outLen is set although out stays null.
    if (*remaining < *outLen) return;
    *out = *cursor;
    *cursor += *outLen;
    *remaining -= *outLen;
}
