#pragma once

class DataBuffer;
class LogBase;
class _zvCrypt;
class _zvSymSettings;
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

    // ---- Encryption. Ciphers go by their ids of _zvCrypt, and work in CBC mode. ----
    // PBES1 and PBES2 as a cipher, which is the caller's and null after a failure; key and IV are in the settings.
    //
    // Earlier versions made keys with SHA-1 under many names of hashes. Decrypting takes such a key when the padding
    // fits it better, so `ending` is the message's (_zvCrypt::endingOf); for encrypting it is null. No padding at all
    // means a wrong password.

    // DES, or else RC2 with 64 bits. Key and IV come from PBKDF1.
    static _zvCrypt* newPbes1Cipher(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                                    int iterations, const DataBuffer* ending, _zvSymSettings& settings, LogBase& log);
    static bool Pbes1Decrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                             int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log);
    // Any cipher under a key from PBKDF2.
    static _zvCrypt* newPbes2Cipher(const char* password, const char* prfHashName, int cipherId, int keyBits,
                                    int rc2EffectiveBits, const DataBuffer& salt, int iterations, const DataBuffer& iv,
                                    const DataBuffer* ending, _zvSymSettings& settings, LogBase& log);
    // The Java platform's own scheme, for its key stores. The salt has 8 bytes, and wrong padding is a failure.
    static bool PBEWithMD5AndTripleDES_crypt(bool encrypt, const char* password, const DataBuffer& salt, int iterations,
                                             const DataBuffer& in, DataBuffer& out, LogBase& log);
};
