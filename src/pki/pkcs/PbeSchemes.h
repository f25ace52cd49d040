#pragma once

class Asn1;
class DataBuffer;
class LogBase;
struct HashAlgorithm;

// What the OIDs of password-based encryption stand for. Each lookup answers null for an OID that we don't have.

constexpr char kPbes2Oid[] = "1.2.840.113549.1.5.13";
constexpr char kPbkdf2Oid[] = "1.2.840.113549.1.5.12";
constexpr char kPkcs12PbeOidPrefix[] = "1.2.840.113549.1.12.1";
constexpr char kJksProtectorOid[] = "1.3.6.1.4.1.42.2.17.1.1";
constexpr char kHmacSha1Oid[] = "1.2.840.113549.2.7";
constexpr char kAes128CbcOid[] = "2.16.840.1.101.3.4.1.2";
constexpr char kAes192CbcOid[] = "2.16.840.1.101.3.4.1.22";
constexpr char kAes256CbcOid[] = "2.16.840.1.101.3.4.1.42";
constexpr char kDesCbcOid[] = "1.3.14.3.2.7";
constexpr char kTripleDesCbcOid[] = "1.2.840.113549.3.7";
constexpr char kRc2CbcOid[] = "1.2.840.113549.3.2";

// The shortest of the three keys that has so many bits, or else the longest.
const char* aesCbcOidOf(int keyBits);

// Where a password travels as text, this one says that there is none, which PKCS #12 tells from an empty one.
constexpr char kAbsentPassword[] = "..S.X.O.R..";
// Files name their own counts, and could hold a thread for many minutes.
bool checkPbeIterations(int iterations, LogBase& log);
// An INTEGER of the parameters. What is too large for an int becomes the largest one.
int pbeNumberOf(const Asn1* node, int whenAbsent);

// The pseudo-random function of PBKDF2.
struct Pbes2Prf {
    const char* oid;
    const char* name;      // "hmacWithSha256"
    const char* hashName;  // "sha256"
    const HashAlgorithm* hash;

    static const Pbes2Prf* byOid(const char* oid);
};

// A cipher of PBES2, in CBC mode.
struct Pbes2Cipher {
    const char* oid;
    const char* name;  // "aes128-cbc"
    int cipherId;      // of _zvCrypt
    int keySize;       // in bytes, as the next
    unsigned int ivSize;

    static const Pbes2Cipher* byOid(const char* oid);
};

// PBES2 with all that its parameters say. The password is given as bytes; `out` is replaced.
struct Pbes2 {
    const Pbes2Prf& prf;
    const Pbes2Cipher& cipher;
    const DataBuffer& salt;
    int iterations;
    const DataBuffer& iv;
    int keySize = 0;  // 0: the cipher's own
    int rc2EffectiveBits = 0;

    bool encrypt(const char* password, const DataBuffer& in, DataBuffer& out, LogBase& log) const;
    bool decrypt(const char* password, const DataBuffer& in, DataBuffer& out, LogBase& log) const;
};

// A scheme whose OID says it all, and whose parameters are a salt and a count.
struct PbeScheme {
    enum Family { kPbes1, kPkcs12, kJavaTripleDes, kJavaKeyStore };

    const char* oid;
    Family family;
    const char* hashName;
    int cipherId;
    int keyBits;

    static const PbeScheme* byOid(const char* oid);
};

// RC2's parameters name the effective key bits by a version number (RFC 2268). 0 for a number that stands for none.
int rc2BitsOfVersion(int version);
// Lengths below 256 bits that have no number here get that of 128.
int rc2VersionOfBits(int bits);
