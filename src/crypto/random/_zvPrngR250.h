/*
 * Lets code written for _zvPrng draw from the shared generator; added entropy stays in the object
 * and doesn't touch that generator until prng_ready, while reads, imports and exports go to it
 * directly.
 */
#pragma once

#include "core/buffers/DataBuffer.h"
#include "crypto/random/_zvPrng.h"

// Passes on to the process's generator, ZelvaneRand.
class _zvPrngR250 : public _zvPrng {
  public:
    static _zvPrngR250* createNewObject();

    bool prng_start(LogBase& log) override;
    bool prng_addEntropy(const unsigned char* data, unsigned int n, LogBase& log) override;
    bool prng_ready(LogBase& log) override;
    bool prng_read(unsigned int n, DataBuffer& out, LogBase& log) override;
    bool prng_importEntropy(const StringBuffer& text, LogBase& log) override;
    bool prng_exportEntropy(StringBuffer& text, LogBase& log) override;

  private:
    DataBuffer m_pendingSeed;  // for the next prng_ready
};
