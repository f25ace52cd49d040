#pragma once

#include <cstddef>
#include <cstdint>

// The Blowfish block cipher: blocks of 8 bytes, keys of up to 72 (56 by its design). What derives from the key is wiped
// with the object.
class Blowfish {
  public:
    static constexpr unsigned int kBlockSize = 8;

    ~Blowfish();

    // The key repeats until it fills 72 bytes; what is longer is cut. False for an empty one.
    bool setKey(const unsigned char* key, size_t length);

    // `in` and `out` may be the same.
    void encryptBlocks(const unsigned char* in, unsigned char* out, size_t count) const;
    void decryptBlocks(const unsigned char* in, unsigned char* out, size_t count) const;

    // ---- The costly key schedule of bcrypt ----
    void start();  // the state without a key
    // Mixes in a key of 72 bytes and, where there is one, a salt of a multiple of 8 bytes.
    void mixKey(const uint32_t key[18]);
    void mixKeyAndSalt(const uint32_t key[18], const uint32_t* salt, unsigned int saltWords);
    // mixKey for two ciphers. It takes no longer than for one, which waits for its tables half of the time.
    static void mixKeys(Blowfish (&ciphers)[2], const uint32_t* const (&keys)[2]);
    // Words of the repeated bytes, as the functions above take them.
    static void repeatKey(const unsigned char* key, size_t length, uint32_t words[18]);

  private:
    uint32_t m_p[18];
    uint32_t m_s[4][256];
};
