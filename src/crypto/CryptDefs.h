#pragma once

class LogBase;
class StringBuffer;

// What the names of algorithms mean, wherever a setting, an argument or a stored object has one. Case, blanks and the
// marks between the parts of a name don't count.
//
// A text that names nothing here is an id below 0, never another algorithm. A setting keeps that id and reads back as
// it was written; the call that needs the algorithm fails, with a sentence that names the text and what is taken.
class CryptDefs {
  public:
    // Ids of _zvHash. An empty name is SHA-1. "SHA2-256", "hmacWithSHA256", "rsa-sha256", an OID and an identifier of
    // XML signatures name a hash, too.
    static int hashAlg_strToInt(const char* name);
    static bool hashAlg_intToStr(int id, StringBuffer& out);  // appends; "sha1", with false, for an id without a name
    static bool isHash(int id, LogBase& log);
    // Whether the name means something else than SHA-1 now, which earlier versions took it for.
    static bool wasSha1(const char* hashName);
    static bool wasSha1AsPrf(const char* hashName);  // the same in HMACs and PBKDF2

    // Ids of _zvCrypt, and some beyond: 1 public-key encryption, 10 and 11 encryption under a password, 13 a retired
    // form of Blowfish. An empty name is AES. "aes128", "aes192" and "aes256" are AES, whose key must then be so long.
    static int encryptAlg_strToInt(const char* name);
    static void encryptAlg_intToStr(int id, StringBuffer& out);  // an id without a name appends nothing
    static bool isCipher(int id, int keyBits, LogBase& log);
    static int cipherOf(int id);  // without what the name says about the key

    // Ids of _zvSymSettings. No name means none.
    static int cipherMode_strToInt(const char* name);
    static void cipherMode_intToStr(int id, StringBuffer& out);
    static bool isCipherMode(int id, LogBase& log);

    // 1 HMAC, which an empty name stands for too, 2 Poly1305, 3 UMAC.
    static int macAlg_strToInt(const char* name);
    static bool macAlg_intToStr(int id, StringBuffer& out);
    static bool isMac(int id, LogBase& log);

    // Kinds of RSA signatures. An empty name is the older one.
    enum SigningAlg { kPkcs15 = 0, kPss = 1 };
    static int signingAlg_strToInt(const char* name);
    static void signingAlg_intToStr(int id, StringBuffer& out);
    static bool isSigningAlg(int id, LogBase& log);
};
