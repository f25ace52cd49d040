#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class XString;
class _zvPublicKey;

// The forms in which SSH programs keep keys. Each reader replaces the key and the comment, and leaves the key empty
// when it fails; a private key must be that of the public one which its file shows. Each writer replaces `out`, and
// writes line ends in a comment as blanks. Passwords count as UTF-8; a writer encrypts unless the password is empty.
class SshKeyFormats {
  public:
    // "ssh-rsa" and so on. Null, with the reason in the log, without a key and for a curve that SSH doesn't have.
    static const char* keyName(const _zvPublicKey& key, LogBase& log);
    // That name, the number of bits, and the MD5 of the public blob in hex with colons.
    static bool fingerprint(const _zvPublicKey& key, StringBuffer& out, LogBase& log);

    // ---- Public keys ----
    // As SSH sends them, with nothing behind it.
    static bool loadPublicBlob(const DataBuffer& blob, _zvPublicKey& key, LogBase& log);
    // "ssh-rsa AAAA… comment". What stands before the name, such as the options of authorized_keys, is passed over.
    static bool loadOpenSshLine(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log);
    static bool writeOpenSshLine(const _zvPublicKey& key, const char* comment, StringBuffer& out, LogBase& log);
    // "---- BEGIN SSH2 PUBLIC KEY ----"
    static bool loadRfc4716(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log);
    static bool writeRfc4716(const _zvPublicKey& key, const char* comment, StringBuffer& out, LogBase& log);

    // ---- Private keys ----
    // The bytes of an "OPENSSH PRIVATE KEY" block.
    static bool isOpenSshKeyV1(const DataBuffer& bytes);
    static bool loadOpenSshKeyV1(const DataBuffer& bytes, const XString& password, _zvPublicKey& key,
                                 StringBuffer& comment, LogBase& log);
    // The whole block, with bare line feeds.
    static bool writeOpenSshKeyV1(const _zvPublicKey& key, const char* comment, const XString& password,
                                  StringBuffer& out, LogBase& log);
    // A .ppk file of version 2 or 3; version 3 is written.
    static constexpr char kPuttyMarker[] = "PuTTY-User-Key-File";
    static bool loadPutty(const char* text, const XString& password, _zvPublicKey& key, StringBuffer& comment,
                          LogBase& log);
    static bool writePutty(const _zvPublicKey& key, const char* comment, const XString& password, StringBuffer& out,
                           LogBase& log);
};
