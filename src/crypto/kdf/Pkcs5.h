#pragma once

class DataBuffer;
class LogBase;

// Keys from passwords (RFC 8018). Hashes go by the names that _zvHash reads. Outputs are replaced.
class Pkcs5 {
  public:
    // At most one digest long, whatever the length asked for.
    static bool Pbkdf1(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                       DataBuffer& out);
    static bool Pbkdf2(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                       DataBuffer& out, LogBase& log);
    static bool Pbkdf2_bin(const DataBuffer& password, const char* hashName, const DataBuffer& salt, int iterations,
                           int length, DataBuffer& out, LogBase& log);
};
