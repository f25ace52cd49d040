#pragma once

class LogBase;
class StringBuffer;
class _zvSymSettings;

// What the names of algorithms mean, wherever a setting, an argument or a stored object has one. They are read as
// Spelling says.
//
// A text that names nothing, or something that isn't done under it, gives ~id: the id is what earlier versions took it
// for, and reading, decrypting and verifying go on with that (readAs). What is made needs a name: the questions below
// are false for ~id, and say in the log which names are taken.
class CryptDefs {
  public:
    static int readAs(int id) { return id < 0 ? ~id % kOneName : id; }

    // Ids of _zvHash. An empty name is SHA-1. "SHA2-256", "hmacWithSHA256", "rsa-sha256", an OID and an identifier of
    // XML signatures name a hash, too.
    static int hashAlg_strToInt(const char* name);
    static bool hashAlg_intToStr(int id, StringBuffer& out);  // appends; "sha1", with false, for an id without a name
    static bool isHash(int id, LogBase& log);
    // Whether the name means something else than SHA-1 now, which earlier versions took it for.
    static bool wasSha1(const char* hashName);
    static bool wasSha1AsPrf(const char* hashName);  // the same in HMACs and PBKDF2

    // Ids of _zvCrypt, and some beyond: 1 public-key encryption, 10 and 11 encryption under a password, 13 a retired
    // form of Blowfish. This one is for data that don't name their cipher: -1 for all that earlier versions didn't
    // know.
    static int encryptAlg_strToInt(const char* name);
    // Whether the name says no more and nothing else than what is done: "AES/CBC/PKCS5Padding", "aes-256-cbc".
    static bool isCipher(const char* name, int id, const _zvSymSettings& settings, LogBase& log);

    // The ciphers of CMS messages, which name theirs. "aes128", "aes192" and "aes256" say how long the key is.
    static int cmsCipher_strToInt(const char* name);
    static void cmsCipher_intToStr(int id, StringBuffer& out);
    static bool isCmsCipher(int id, LogBase& log);
    static int cmsCipherOf(int id, int& keyBits);  // the id of _zvCrypt; the length changes when the name has one

    static int cipherMode_strToInt(const char* name);  // ids of _zvSymSettings
    static void cipherMode_intToStr(int id, StringBuffer& out);
    static bool isCipherMode(int id, LogBase& log);

    // 1 HMAC, which an empty name stands for too, 2 Poly1305, 3 UMAC. "hmac-sha256" is HMAC with that hash alone.
    static int macAlg_strToInt(const char* name);
    static void macAlg_intToStr(int id, StringBuffer& out);
    static bool isMac(int id, int hashId, LogBase& log);

    // Kinds of RSA signatures. With "pss" it is that kind, else the older one; "SHA256withRSA" goes with that hash
    // alone.
    enum SigningAlg { kPkcs15 = 0, kPss = 1 };
    static int signingAlg_strToInt(const char* name);
    static void signingAlg_intToStr(int id, StringBuffer& out);
    static bool isSigningAlg(int id, int hashId, LogBase& log);
    static bool isPss(int id);

  private:
    static constexpr int kOneName = 1 << 8;  // of a hash that isn't known, above the id
};
