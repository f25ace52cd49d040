/*
 * Refuses every operation, so a derived generator that leaves a method out reports failure for it,
 * and a refused export hands back an empty text.
 */
#include "crypto/random/_zvPrng.h"

#include "core/strings/StringBuffer.h"

bool _zvPrng::prng_start(LogBase&) { return false; }
bool _zvPrng::prng_addEntropy(const unsigned char*, unsigned int, LogBase&) { return false; }
bool _zvPrng::prng_ready(LogBase&) { return false; }
bool _zvPrng::prng_read(unsigned int, DataBuffer&, LogBase&) { return false; }
bool _zvPrng::prng_importEntropy(const StringBuffer&, LogBase&) { return false; }

bool _zvPrng::prng_exportEntropy(StringBuffer& text, LogBase&) {
    text.clear();
    return false;
}
