#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class XString;

// What stands between the BEGIN and END lines of a PEM block: base64, and before it, in the traditional form of an
// encrypted key, header fields and an empty line. Outputs are replaced.
class PemBody {
  public:
    // False when there is no such field. Its name counts in any case.
    static bool getHeaderField(const StringBuffer& body, const char* name, StringBuffer& value);
    // The two halves of "DEK-Info: DES-EDE3-CBC,0123456789ABCDEF"; false without that field.
    static bool getDekInfo(const StringBuffer& body, StringBuffer& algorithm, DataBuffer& iv);
    // The bytes behind the header fields, if there are any. False when there are no bytes.
    static bool getData(const StringBuffer& body, DataBuffer& out);

    // ---- Traditional encryption: DES, triple DES and AES under a key from one round of MD5 ----
    // A wrong password is false as far as the plaintext shows it, which must begin with a SEQUENCE that fills it.
    static bool decrypt(const StringBuffer& body, const XString& password, DataBuffer& out, LogBase& log);
    // A whole block in triple DES; appends.
    static bool writeEncrypted(const char* label, const DataBuffer& der, const XString& password, StringBuffer& out,
                               LogBase& log);
    // 32 bytes from the password's bytes and the first 8 of the IV.
    static bool openSshPasswordToSecretKey(const char* password, DataBuffer& key, const DataBuffer& iv, LogBase& log);
};
