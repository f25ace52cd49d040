#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class XString;
class rsa_key;

// RSA with its paddings (1 PKCS #1 v1.5, 2 OAEP, 3 PSS). Hashes go by their ids in _zvHash; keyUse is 0 for the public
// exponent and 1 for the private one. Blocks and signatures are big-endian and as long as the modulus. What produces
// bytes appends them.
class Rsa2 {
  public:
    enum Padding { kPkcs15 = 1, kOaep = 2, kPss = 3 };

    // ---- Keys ----
    // A modulus of exactly so many bytes, with its first bit set.
    static bool make_key(unsigned int modulusBytes, unsigned int exponent, rsa_key& key, LogBase& log);
    // Whether the numbers of a private key are what they should be. There is nothing to check in a public one.
    static bool verify_key(const rsa_key& key, LogBase& log);
    // The key in a strong-name file (.snk) as RSAKeyValue; replaces `out`.
    static bool snkToXml(const XString& path, StringBuffer& out, LogBase& log);

    // ---- Encryption, one block at a time ----
    // When not bigEndian, the bytes of every group of four are reversed, those of a shorter last group too.
    static bool padAndEncrypt(const unsigned char* data, unsigned int n, const unsigned char* label,
                              unsigned int labelLen, int oaepHash, int mgfHash, int padding, const rsa_key& key,
                              int keyUse, bool bigEndian, DataBuffer& out, LogBase& log);
    // With noUnpad, the bare number. OAEP also tries other usual hashes than those given.
    static bool decryptAndUnpad(const unsigned char* data, unsigned int n, const unsigned char* label,
                                unsigned int labelLen, int oaepHash, int mgfHash, int padding, bool noUnpad,
                                const rsa_key& key, int keyUse, bool bigEndian, DataBuffer& out, LogBase& log);

    // A short message at once, with a key in any DER form. An encrypted one has an empty label.
    static bool simpleRsaEncrypt(const DataBuffer& publicDer, int oaepHash, int mgfHash, bool useV15,
                                 const DataBuffer& in, DataBuffer& out, LogBase& log);
    static bool simpleRsaDecrypt(const DataBuffer& privateDer, bool oaep, int oaepHash, int mgfHash,
                                 const unsigned char* label, unsigned int labelLen, const DataBuffer& in,
                                 DataBuffer& out, LogBase& log);

    // ---- Signatures of hashes ----
    // The hash is taken as it is, whatever length its id would have. A negative salt length means the hash's.
    static bool padAndSignHash(const unsigned char* hash, unsigned int n, int padding, int hashId, int saltLen,
                               const rsa_key& key, int keyUse, DataBuffer& sig, LogBase& log);
    static bool signPss(const unsigned char* hash, unsigned int n, const rsa_key& key, int hashId, int saltLen,
                        DataBuffer& sig, LogBase& log);
    // What went through other programs as a number may lack leading zeros, or have more of them.
    enum SignatureText { kExact, kNumber };
    // False when the signature can't be of this padding, so that another one may be tried. A wrong signature is true
    // with valid false. Signatures in reverse byte order are taken too.
    static bool verifyHash(const unsigned char* sig, unsigned int sigLen, const unsigned char* hash,
                           unsigned int hashLen, int hashId, int padding, int mgfHash, bool& valid, const rsa_key& key,
                           int keyUse, LogBase& log, SignatureText text = kExact);
    // Also tells whether the signature can't come from this key at all.
    static bool verifyHashExt(const unsigned char* sig, unsigned int sigLen, const unsigned char* hash,
                              unsigned int hashLen, int hashId, int padding, int mgfHash, bool& valid,
                              const rsa_key& key, int keyUse, bool& wrongKey, LogBase& log,
                              SignatureText text = kExact);
    static bool verifyRsaPss(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                             int hashId, int mgfHash, const rsa_key& key, LogBase& log);

    // ---- Signatures of bare data, without the name of a hash ----
    static bool signSslSig(const unsigned char* data, unsigned int n, const rsa_key& key, DataBuffer& sig,
                           LogBase& log);
    static bool openSslPadAndSignHash(const unsigned char* data, unsigned int n, const rsa_key& key, int keyUse,
                                      DataBuffer& sig, LogBase& log);
    // Padding 1: the data goes to `out`. Any other: whether it is a PSS signature of the hash.
    static bool unsignSslSig(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                             const rsa_key& key, int padding, int hashId, DataBuffer& out, LogBase& log);
    // True when it decodes; valid when the data is what was expected.
    static bool verifySslSig(const unsigned char* sig, unsigned int n, const unsigned char* expected,
                             unsigned int expectedLen, bool& valid, const rsa_key& key, LogBase& log);
    // The data; also of signatures in reverse byte order, and as numbers.
    static bool openSslUnsign(const unsigned char* sig, unsigned int n, DataBuffer& out, const rsa_key& key, int keyUse,
                              LogBase& log);
};
