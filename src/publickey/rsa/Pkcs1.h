#pragma once

class DataBuffer;
class LogBase;

// The paddings of RSA (RFC 8017). Hashes go by their ids in _zvHash. What encodes or decodes appends.
class Pkcs1 {
  public:
    // ---- Version 1.5. Blocks are as long as the modulus. ----
    enum BlockType { kSignature = 1, kEncryption = 2 };
    static bool v1_5_encode(const unsigned char* data, unsigned int n, int blockType, unsigned int modulusBits,
                            DataBuffer& out, LogBase& log);
    // Strict to the last byte: a lax reader accepts forged signatures. Of encryption it takes the same time wherever
    // the padding is wrong.
    static bool v1_5_decode(const unsigned char* block, unsigned int n, int blockType, DataBuffer& out, LogBase& log);

    // ---- PSS ----
    // A negative salt length means the hash's; each is cut to what fits. An mgfHash of 0 is hashId.
    static bool pss_encode(const unsigned char* hash, unsigned int n, int hashId, int saltLen, unsigned int modulusBits,
                           DataBuffer& out, LogBase& log, int mgfHash = 0);
    // The salt length that pss_encode uses for a negative one.
    static unsigned int pss_selectSaltLen(int hashId, unsigned int modulusBits);
    // False when the block isn't of this padding. The salt length is taken from the block.
    static bool pss_decode(const unsigned char* block, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                           int hashId, int mgfHash, unsigned int modulusBits, bool& valid);

    // ---- OAEP ----
    static bool oaep_encode(const unsigned char* data, unsigned int n, const unsigned char* label,
                            unsigned int labelLen, int hashId, int mgfHash, unsigned int modulusBits, DataBuffer& out,
                            LogBase& log);
    // Takes the same time wherever the padding is wrong, and says nothing about it.
    static bool oaep_decode(const unsigned char* block, unsigned int n, const unsigned char* label,
                            unsigned int labelLen, int hashId, int mgfHash, DataBuffer& out);
};
