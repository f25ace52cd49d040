#pragma once

class DataBuffer;
class LogBase;
struct HashAlgorithm;

// Keys from passwords, and encryption under them (RFC 8018). Hashes go by the names that CryptDefs reads; for another
// one the result is false, with a sentence in the log. Outputs are replaced.
class Pkcs5 {
  public:
    // At most one digest long, whatever the length asked for.
    static bool Pbkdf1(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                       DataBuffer& out, LogBase& log);
    // The same with digests of SHA-1, cut or filled up with zeros to digestSize.
    static bool Pbkdf1Sha1(const char* password, unsigned int digestSize, const DataBuffer& salt, int iterations,
                           int length, DataBuffer& out);
    static bool Pbkdf2(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                       DataBuffer& out, LogBase& log);
    static bool Pbkdf2(const char* password, const HashAlgorithm& prf, const DataBuffer& salt, int iterations,
                       int length, DataBuffer& out);
    static bool Pbkdf2_bin(const DataBuffer& password, const char* hashName, const DataBuffer& salt, int iterations,
                           int length, DataBuffer& out, LogBase& log);

    // ---- Encryption. Ciphers go by their ids of _zvCrypt. A wrong password shows as garbage, not as a failure. ----
    // Earlier versions made keys with SHA-1 under many names of hashes. Decrypting tries that, too, when the key of the
    // named hash doesn't fit, and takes any name.
    // DES, or else RC2 with 64 bits. Key and IV come from PBKDF1.
    static bool Pbes1Encrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                             int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log);
    static bool Pbes1Decrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                             int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log);
    // Any cipher in CBC mode under a key from PBKDF2.
    static constexpr int kAesKeyWrap = 333;  // one more id: the input is a key to wrap, and the IV doesn't count
    static bool Pbes2Encrypt(const char* password, const char* prfHashName, int cipherId, int keyBits,
                             int rc2EffectiveBits, const DataBuffer& salt, int iterations, const DataBuffer& iv,
                             const DataBuffer& in, DataBuffer& out, LogBase& log);
    static bool Pbes2Decrypt(const char* password, const char* prfHashName, int cipherId, int keyBits,
                             int rc2EffectiveBits, const DataBuffer& salt, int iterations, const DataBuffer& iv,
                             const DataBuffer& in, DataBuffer& out, LogBase& log);
    // The Java platform's own scheme, for its key stores. The salt has 8 bytes, and wrong padding is a failure.
    static bool PBEWithMD5AndTripleDES_crypt(bool encrypt, const char* password, const DataBuffer& salt, int iterations,
                                             const DataBuffer& in, DataBuffer& out, LogBase& log);
};
