/*
 * Forwards to ZelvaneRand, so that all instances draw from the same generator. Only added entropy
 * waits in the object: it gathers in m_pendingSeed until prng_ready hands it over in one piece.
 */
#include "crypto/random/_zvPrngR250.h"

#include <new>

#include "crypto/random/ZelvaneRand.h"

_zvPrngR250* _zvPrngR250::createNewObject() { return new (std::nothrow) _zvPrngR250; }

bool _zvPrngR250::prng_start(LogBase&) { return true; }

bool _zvPrngR250::prng_addEntropy(const unsigned char* data, unsigned int n, LogBase&) {
    m_pendingSeed.m_secure = true;
    return m_pendingSeed.append(data, n);
}

bool _zvPrngR250::prng_ready(LogBase&) {
    const bool ok = ZelvaneRand::prngReseed(m_pendingSeed);
    // The seed is cleared after a failed reseed too, so a second try needs fresh entropy.
    m_pendingSeed.secureClear();
    return ok;
}

bool _zvPrngR250::prng_read(unsigned int n, DataBuffer& out, LogBase& log) {
    return ZelvaneRand::randomBytes2(n, out, log);
}

bool _zvPrngR250::prng_importEntropy(const StringBuffer& text, LogBase& log) {
    return ZelvaneRand::prngImportEntropy(text, log);
}

bool _zvPrngR250::prng_exportEntropy(StringBuffer& text, LogBase& log) {
    return ZelvaneRand::prngExportEntropy(text, log);
}
