#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// AES in CBC mode in one call, for secrets that stay with their owner: keyed by a text or, when that is null, by bytes.
// Stored data depend on the form: no salt, an IV of zeros, nothing but the cipher text. So the same input always gives
// the same output, and a wrong key shows as garbage and not as a failure.
class EasyAes {
  public:
    virtual ~EasyAes() = default;

    static bool encryptData(int keyBits, const char* keyText, const DataBuffer& key, const unsigned char* data,
                            unsigned int n, DataBuffer& out, LogBase& log);
    static bool decryptData(int keyBits, const char* keyText, const DataBuffer& key, const unsigned char* data,
                            unsigned int n, DataBuffer& out, LogBase& log);
    // In place, from and to base64. The text is empty after a failure.
    static bool aesEncryptString(int keyBits, const char* keyText, StringBuffer& text, LogBase& log);
    static bool aesDecryptString(int keyBits, const char* keyText, StringBuffer& text, LogBase& log);
};
