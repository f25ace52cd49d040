#pragma once

class DataBuffer;
class LogBase;
class XString;
struct HashAlgorithm;

// Keys from passwords as PKCS #12 derives them (RFC 7292, appendix B), and encryption under them. Outputs are replaced.
// More iterations than InputLimits allows are refused.
//
// - truncateLongPassword: only the first 32 characters count, as in the files that we have always written.
// - An absent password gives other keys than an empty one.
class Pkcs12Pbe {
  public:
    enum Purpose : unsigned char { kKey = 1, kIv = 2, kMacKey = 3 };

    // passwordAbsent counts for an empty password alone. Hashes go by the names that _zvHash reads.
    static bool deriveKey_pfx(const XString& password, bool truncateLongPassword, bool passwordAbsent,
                              const DataBuffer& salt, unsigned char purpose, int iterations, const char* hashName,
                              int n, DataBuffer& out, LogBase& log);
    static bool deriveKey_pfx(const XString& password, bool truncateLongPassword, bool passwordAbsent,
                              const DataBuffer& salt, unsigned char purpose, int iterations, const HashAlgorithm& hash,
                              int n, DataBuffer& out, LogBase& log);

    // The password is UTF-8, or null when it is absent; the cipher an id of _zvCrypt. A wrong password shows as
    // garbage, not as a failure.
    static bool encryptPkcs12(const char* password, bool truncateLongPassword, const char* hashName, int cipher,
                              int keyBits, const DataBuffer& salt, int iterations, const DataBuffer& in,
                              DataBuffer& out, LogBase& log);
    static bool decryptPkcs12(const char* password, bool truncateLongPassword, const char* hashName, int cipher,
                              int keyBits, const DataBuffer& salt, int iterations, const DataBuffer& in,
                              DataBuffer& out, LogBase& log);
};
