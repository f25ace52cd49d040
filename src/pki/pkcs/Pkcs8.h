#pragma once

class AlgorithmIdentifier;
class Asn1;
class DataBuffer;
class LogBase;
class StringBuffer;
class XString;
class _zvPublicKey;

// Private keys under a password: the EncryptedPrivateKeyInfo of PKCS #8, and the protection that Java's key stores give
// them. Ciphers go by their ids of _zvCrypt. Outputs are replaced, and wiped after a failure.
class Pkcs8 {
  public:
    // ---- Writing ----
    // PBES2 with a fresh salt and IV: AES of 128, 192 or 256 bits, and triple DES for anything else.
    static bool getPkcs8Encrypted2(const DataBuffer& keyDer, const XString& password, int cipherId, int keyBits,
                                   DataBuffer& out, LogBase& log);
    // The same from the password's bytes. The IV has a block's length at least.
    static bool encapsulatePbes2(const DataBuffer& keyDer, const char* password, int cipherId, int keyBits,
                                 const DataBuffer& iv, const DataBuffer& salt, int iterations, DataBuffer& out,
                                 LogBase& log);
    // The bare ciphertext for an identifier that setPbes2Algorithm has made.
    static bool encryptPbes2(const AlgorithmIdentifier& algorithm, const XString& password, const DataBuffer& in,
                             DataBuffer& out, LogBase& log);
    static bool encapsulateJks(const DataBuffer& keyDer, const XString& password, DataBuffer& out, LogBase& log);

    // ---- Java's key protector alone: salt, masked key, digest ----
    static bool jksEncrypt(const XString& password, const DataBuffer& keyDer, DataBuffer& out, LogBase& log);
    static bool jksDecrypt(const XString& password, const DataBuffer& protectedKey, DataBuffer& out, LogBase& log);

    // ---- Reading ----
    // An EncryptedPrivateKeyInfo, or the EncryptedContentInfo of CMS, which has a content type in front.
    static bool isEncrypted(const Asn1& top, LogBase& log);
    // Decrypts either of the two, under any scheme of PbeSchemes.h; the password may be kAbsentPassword. True only when
    // the plaintext is one whole SEQUENCE and, if a key is given, loads into it. A key that isn't encrypted just loads.
    // The names are those of PBES2, and empty for other schemes.
    static bool pkcs8_decrypt2(const Asn1& top, const XString& password, bool truncateLongPassword, DataBuffer& out,
                               _zvPublicKey* key, StringBuffer& prfName, StringBuffer& cipherName, LogBase& log);
    static bool pkcs8_decrypt(const Asn1& top, const XString& password, bool truncateLongPassword, DataBuffer& out,
                              _zvPublicKey* key, LogBase& log);
    static bool derToKey(const DataBuffer& der, const XString& password, _zvPublicKey& key, LogBase& log);
    // What tells plaintext from the garbage that a wrong password gives.
    static bool isOneSequence(const DataBuffer& plaintext);
};
