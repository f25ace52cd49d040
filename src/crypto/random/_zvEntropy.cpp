/*
 * Passes requests for random bytes and for the fork count on to the platform layer, and logs the
 * system's error when no bytes come.
 */
#include "crypto/random/_zvEntropy.h"

#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"

bool _zvEntropy::getEntropy(int n, unsigned char* out, LogBase& log) {
    // Must precede the cast, which would turn −1 into 4294967295.
    if (n < 0) return false;
    if (Psdk::getRandomBytes(out, static_cast<unsigned int>(n))) return true;
    log.LogError("The system gives no random bytes.");
    log.LogLastErrorOS();
    return false;
}

unsigned int _zvEntropy::numForks() { return Psdk::numForks(); }
