#pragma once

#include <cstdint>

#include "crypto/cipher/aes/Aes.h"
#include "crypto/random/_zvPrng.h"

class _zvSha2;

// A Fortuna generator: events of entropy go round 32 SHA-256 pools, pool i takes part in every 2^i-th reseed, and AES
// in counter mode makes the output, with a new key after every read. Threads may share one.
//
// It differs from the published design where exported entropy and its readers rely on it: single SHA-256, at most 32
// bytes an event, pools that go on from their own digest, and a reseed at every tenth read. A generator that nobody
// seeded seeds itself from the system before it gives anything, and so does one in a forked child, lest it repeat its
// parent's.
class _zvPrngFortuna : public _zvPrng {
  public:
    _zvPrngFortuna() = default;
    ~_zvPrngFortuna() override;
    static _zvPrngFortuna* createNewObject();

    bool prng_start(LogBase& log) override;
    bool prng_addEntropy(const unsigned char* data, unsigned int n, LogBase& log) override;
    bool prng_ready(LogBase& log) override;
    bool prng_read(unsigned int n, DataBuffer& out, LogBase& log) override;
    bool prng_importEntropy(const StringBuffer& text, LogBase& log) override;
    // 32 bytes for each pool that has received something.
    bool prng_exportEntropy(StringBuffer& text, LogBase& log) override;

  private:
    static constexpr unsigned int kNumPools = 32;

    void deletePools();
    void keyCipher();
    bool addToPool(unsigned int i, const unsigned char* data, unsigned int n);
    bool addSystemEntropy(LogBase& log);
    bool reseed(LogBase& log);
    void countUp();
    void nextBlocks(unsigned char* out, unsigned int count);

    _zvSha2* m_pools[kNumPools] = {};  // owned; null until the pool receives something
    const AesCode* m_aes = nullptr;    // that expanded the key
    AesKey m_expandedKey = {};
    unsigned char m_key[32] = {};
    uint64_t m_counter[2] = {};     // low word first
    unsigned int m_nextPool = 0;    // that receives the next event
    unsigned int m_pool0Bytes = 0;  // since the last reseed
    unsigned int m_readsSinceReseed = 0;
    unsigned int m_forks = 0;  // at the last reseed
    uint64_t m_reseedCount = 0;
};
