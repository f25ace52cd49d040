#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/base/ZelvaneObject.h"

class DataBuffer;
class LogBase;
class StringBuffer;

// A random generator that is passed to whoever draws from it, such as the making of keys and signatures.
class _zvPrng : public ZelvaneCritSec, public ZelvaneObject {
  public:
    // The order of use: start, add entropy, ready, and then any number of reads, with more entropy between them.
    virtual bool prng_start(LogBase& log);
    virtual bool prng_addEntropy(const unsigned char* data, unsigned int n, LogBase& log);
    virtual bool prng_ready(LogBase& log);
    // Appends n bytes.
    virtual bool prng_read(unsigned int n, DataBuffer& out, LogBase& log);
    // What one generator exports in base64, another one can take as entropy.
    virtual bool prng_importEntropy(const StringBuffer& text, LogBase& log);
    virtual bool prng_exportEntropy(StringBuffer& text, LogBase& log);
};
