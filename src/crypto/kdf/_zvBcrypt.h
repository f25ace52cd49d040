#pragma once

#include <cstddef>

class LogBase;
class StringBuffer;

// bcrypt password hashes ("$2a$10$" and 53 characters), and the key derivation of OpenSSH key files, which is built on
// the same costly cipher. Of a password count the first 72 bytes.
class _zvBcrypt {
  public:
    bool m_version2b = false;  // new hashes begin with "$2b$" instead of "$2a$"; they are computed alike

    // With a fresh salt. The cost, 4 to 31, is the binary logarithm of the number of steps.
    bool bcrypt(const char* password, int cost, StringBuffer& out, LogBase& log) const;
    // With the version, cost and salt of a hash, or of its beginning. The password is right when the same hash comes
    // out.
    static bool bcrypt2(const char* password, const char* saltOrHash, StringBuffer& out, LogBase& log);

    // The derivation of OpenSSH key files: fills `out`. False for an empty password, salt or output, and for a number
    // of rounds that is 0 or above InputLimits::kBcryptRounds: 100 take a third of a second or so.
    static bool pbkdf(const void* password, size_t passwordLength, const void* salt, size_t saltLength,
                      unsigned int rounds, unsigned char* out, size_t length);
};
