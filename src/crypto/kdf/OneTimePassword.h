#pragma once

class StringBuffer;

// One-time passwords of RFC 2289, as FTP servers may ask for.
class OneTimePassword {
  public:
    // Writes 16 hexadecimal digits. The hash is "md4", "md5", or else SHA-1.
    static void calculateOtp(const char* password, const char* seed, int count, const char* hashName,
                             StringBuffer& out);
};
