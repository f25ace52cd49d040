#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class XString;
class _zvPublicKey;

// Readers of the forms in which SSH programs keep keys. Each replaces the key and the comment, and leaves the key empty
// when it fails. Passwords count as UTF-8. A private key must be that of the public one which its file shows.
class SshKeyFormats {
  public:
    // ---- Public keys ----
    // As SSH sends them, with nothing behind it.
    static bool loadPublicBlob(const DataBuffer& blob, _zvPublicKey& key, LogBase& log);
    // "ssh-rsa AAAA… comment". What stands before the name, such as the options of authorized_keys, is passed over.
    static bool loadOpenSshLine(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log);
    // "---- BEGIN SSH2 PUBLIC KEY ----"
    static bool loadRfc4716(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log);

    // ---- Private keys ----
    // The bytes of an "OPENSSH PRIVATE KEY" block.
    static bool isOpenSshKeyV1(const DataBuffer& bytes);
    static bool loadOpenSshKeyV1(const DataBuffer& bytes, const XString& password, _zvPublicKey& key,
                                 StringBuffer& comment, LogBase& log);
    // A .ppk file of version 2 or 3.
    static constexpr char kPuttyMarker[] = "PuTTY-User-Key-File";
    static bool loadPutty(const char* text, const XString& password, _zvPublicKey& key, StringBuffer& comment,
                          LogBase& log);
};
