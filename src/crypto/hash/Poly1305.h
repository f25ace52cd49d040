#pragma once

#include <cstddef>
#include <cstdint>

// The one-time MAC Poly1305 (RFC 8439). A key of 32 bytes serves for one message only. The running state is wiped with
// the object.
class Poly1305 {
  public:
    static constexpr unsigned int kKeySize = 32;
    static constexpr unsigned int kTagSize = 16;

    explicit Poly1305(const unsigned char* key);
    ~Poly1305();

    void add(const void* data, size_t n);
    // Fills up with zeros to a multiple of 16 bytes, as ChaCha20-Poly1305 does behind each of its parts.
    void padToBlock();
    void finish(unsigned char* tag);

    // The sum so far and the key's multiplier, for the block functions below.
    struct Accumulator {
        uint64_t h[3];          // modulo 2^130 - 5, nearly reduced
        uint64_t r[2];          // the top four bits of each half, and the lowest two of the second, are 0
        uint64_t powers[8][3];  // r, r^2 and so on, as many as numPowers says
        unsigned int numPowers;

        void computePowers(unsigned int count);
        // Takes a sum that has grown beyond 130 bits.
        void setSum(uint64_t low, unsigned __int128 high);
    };

  private:
    void addBlocks(const unsigned char* blocks, size_t count);

    Accumulator m_sum;
    uint64_t m_pad[2];  // added at the end
    unsigned int m_fill = 0;
    unsigned char m_block[16];
};

void zv_poly1305(const unsigned char* key, const unsigned char* data, unsigned int n, unsigned char* tag);

// Variants for processors with AVX2 and with 52-bit multiplication. The count is a multiple of 4 and of 8, and as many
// powers are there.
void poly1305BlocksAvx2(Poly1305::Accumulator& sum, const unsigned char* blocks, size_t count);
void poly1305BlocksIfma(Poly1305::Accumulator& sum, const unsigned char* blocks, size_t count);
