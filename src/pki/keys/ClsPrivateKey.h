#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "publickey/_zvPublicKey.h"

class ClsBinData;
class ClsPublicKey;
class ClsStringBuilder;

// One private key of any algorithm, or none, as applications and other objects pass it around.
//
// - The loaders recognise every form, whatever their names say, and a public key loads too. One that fails leaves the
//   object empty, unless its comment says otherwise.
// - "PKCS #1" stands for the traditional form of each algorithm. Outputs are replaced, and wiped when they go.
// - A new file with a key that isn't encrypted is its owner's alone.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsPrivateKey : public ClsBase {
  public:
    // What the caller of loadAnything expects. PEM, XML and JWK are never bare private values.
    enum Mode { kAny = 0, kJwk = 1, kPkcs1 = 2, kPkcs8 = 3, kPem = 4, kXml = 5, kAnyBytes = 6, kPvk = 7 };

    ClsPrivateKey();
    static ClsPrivateKey* createNewCls();

    void get_KeyType(XString& out) const;
    int get_BitLength() const;
    bool get_IsLoaded() const;
    void get_Pkcs8EncryptAlg(XString& out) const;
    void put_Pkcs8EncryptAlg(const XString& name);
    void Clear();

    // ---- Loading. In these three, a short text that names a file stands for that file. ----
    bool LoadPem(const XString& pem) { return loadTextOrPath("LoadPem", pem, XString(), kPem); }
    bool LoadEncryptedPem(const XString& pem, const XString& password) {
        return loadTextOrPath("LoadEncryptedPem", pem, password, kPem);
    }
    bool LoadXml(const XString& xml) { return loadTextOrPath("LoadXml", xml, XString(), kXml); }

    bool LoadJwk(const XString& jwk);
    bool LoadRsaDer(const DataBuffer& der) { return loadBytes("LoadRsaDer", der, XString(), kPkcs1); }
    bool LoadPkcs1(const DataBuffer& der) { return loadBytes("LoadPkcs1", der, XString(), kPkcs1); }
    bool LoadPkcs8(const DataBuffer& der) { return loadBytes("LoadPkcs8", der, XString(), kPkcs8); }
    bool LoadPkcs8Encrypted(const DataBuffer& der, const XString& password) {
        return loadBytes("LoadPkcs8Encrypted", der, password, kPkcs8);
    }
    bool LoadAnyFormat(const ClsBinData& data, const XString& password);
    // In hexadecimal; the public half may be empty. A refused text leaves the key as it was.
    bool LoadEd25519(const XString& privateKey, const XString& publicKey);

    bool LoadPemFile(const XString& path) { return loadFile("LoadPemFile", path, XString(), kPem); }
    bool LoadXmlFile(const XString& path) { return loadFile("LoadXmlFile", path, XString(), kXml); }
    bool LoadPkcs8EncryptedFile(const XString& path, const XString& password) {
        return loadFile("LoadPkcs8EncryptedFile", path, password, kPkcs8);
    }
    bool LoadAnyFormatFile(const XString& path, const XString& password) {
        return loadFile("LoadAnyFormatFile", path, password, kAny);
    }
    bool LoadEncryptedPemFile(const XString& path, const XString& password);  // keeps the key when there is no file
    bool LoadRsaDerFile(const XString& path) { return loadPlainFile("LoadRsaDerFile", path); }
    bool LoadPkcs1File(const XString& path) { return loadPlainFile("LoadPkcs1File", path); }
    bool LoadPkcs8File(const XString& path) { return loadPlainFile("LoadPkcs8File", path); }
    // Windows only.
    bool LoadPvk(const DataBuffer& data, const XString& password);
    bool LoadPvkFile(const XString& path, const XString& password);

    // ---- Writing ----
    bool GetPkcs1(DataBuffer& out) { return getDer("GetPkcs1", kTraditional, out); }
    bool GetRsaDer(DataBuffer& out) { return getDer("GetRsaDer", kTraditional, out); }
    bool GetPkcs8(DataBuffer& out) { return getDer("GetPkcs8", kKeyInfo, out); }
    bool GetPkcs1ENC(const XString& encoding, XString& out) {
        return getEncoded("GetPkcs1ENC", kTraditional, encoding, out);
    }
    bool GetPkcs8ENC(const XString& encoding, XString& out) {
        return getEncoded("GetPkcs8ENC", kKeyInfo, encoding, out);
    }
    bool GetRsaPem(XString& out) { return getPem("GetRsaPem", kTraditional, out); }
    bool GetPkcs1Pem(XString& out) { return getPem("GetPkcs1Pem", kTraditional, out); }
    bool GetPkcs8Pem(XString& out) { return getPem("GetPkcs8Pem", kKeyInfo, out); }
    bool GetPkcs8Encrypted(const XString& password, DataBuffer& out);
    bool GetPkcs8EncryptedENC(const XString& encoding, const XString& password, XString& out);
    bool GetPkcs8EncryptedPem(const XString& password, XString& out);
    bool GetXml(XString& out);
    bool GetJwk(XString& out);
    bool GetJwkThumbprint(const XString& hashName, XString& out);
    bool GetRawHex(ClsStringBuilder& outPublic, XString& out);
    ClsPublicKey* GetPublicKey();

    bool SavePkcs1File(const XString& path) { return saveDer("SavePkcs1File", kTraditional, path); }
    bool SaveRsaDerFile(const XString& path) { return saveDer("SaveRsaDerFile", kTraditional, path); }
    bool SavePkcs8File(const XString& path) { return saveDer("SavePkcs8File", kKeyInfo, path); }
    // These two write PKCS #8, whatever the second one's name suggests.
    bool SavePemFile(const XString& path) { return savePem("SavePemFile", kKeyInfo, path); }
    bool SaveRsaPemFile(const XString& path) { return savePem("SaveRsaPemFile", kKeyInfo, path); }
    bool SavePkcs8PemFile(const XString& path) { return savePem("SavePkcs8PemFile", kKeyInfo, path); }
    bool SaveXmlFile(const XString& path);
    bool SavePkcs8EncryptedFile(const XString& password, const XString& path);
    bool SavePkcs8EncryptedPemFile(const XString& password, const XString& path);

    // ---- For the rest of the library: the key ----
    // These two copy it without its attributes, and fail unless it is a private key.
    static ClsPrivateKey* createFromKey(const _zvPublicKey& key, LogBase& log);
    bool setFromPrivateKey(const _zvPublicKey& key, LogBase& log);
    ClsPrivateKey* clonePrivateKey() const;
    // These two copy what there is, also nothing.
    bool toPrivateKey(_zvPublicKey& target) const;
    bool copyToPubKey(_zvPublicKey& target, LogBase& log) const;
    bool matchesPubKey(const _zvPublicKey& publicKey, LogBase& log) const;
    bool getKeyZelvaneId64(StringBuffer& out, LogBase& log) const;

    // ---- Its forms. No text is taken for a path here. ----
    bool loadAnything(const DataBuffer& bytes, const XString& password, int mode, LogBase& log);
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadPem(const StringBuffer& pem, LogBase& log);
    bool loadEncryptedPem(const XString& pem, const XString& password, LogBase& log);
    bool loadPkcs8Encrypted(const DataBuffer& der, const XString& password, LogBase& log);
    bool loadXml(const XString& xml, LogBase& log);
    bool loadJwk(const XString& jwk, LogBase& log);
    bool getPrivateKeyDer(DataBuffer& out, LogBase& log) const;  // traditional
    bool getPublicKeyDer(bool pkcs1, DataBuffer& out, LogBase& log) const;
    bool getPkcs8(DataBuffer& out, LogBase& log) const;
    bool getPkcs8Encrypted(const XString& password, DataBuffer& out, LogBase& log) const;
    bool toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const;
    bool getXml(XString& out, LogBase& log) const;
    bool getJwk(XString& out, LogBase& log) const;
    bool setKeyAttributes(const char* text, LogBase& log);
    bool exportPemAttributes(StringBuffer& out, LogBase& log) const;

    // "aes128", "aes192", "aes256" or "3des", as an empty name is. The id is one of _zvCrypt. False, with a sentence in
    // the log, for another name.
    static bool parseEncryptAlg(const XString& name, int& cipherId, int& keyBits, LogBase& log);

  private:
    enum Form { kTraditional, kKeyInfo };

    // Whole public methods, by their names.
    bool loadTextOrPath(const char* method, const XString& text, const XString& password, Mode mode);
    bool loadBytes(const char* method, const DataBuffer& bytes, const XString& password, Mode mode);
    bool loadFile(const char* method, const XString& path, const XString& password, Mode mode);
    bool loadPlainFile(const char* method, const XString& path);
    bool getDer(const char* method, Form form, DataBuffer& out);
    bool getEncoded(const char* method, Form form, const XString& encoding, XString& out);
    bool getPem(const char* method, Form form, XString& out);
    bool saveDer(const char* method, Form form, const XString& path);
    bool savePem(const char* method, Form form, const XString& path);

    bool loadText(const char* context, const StringBuffer& text, const XString& password, Mode mode, LogBase& log);
    bool loadPvk(const DataBuffer& bytes, const XString& password, LogBase& log);  // false but on Windows
    bool readKeyFile(const XString& path, DataBuffer& out);
    bool getPkcs8EncryptedPem(const XString& password, StringBuffer& out);

    XString m_pkcs8EncryptAlg{"3des"};
    _zvPublicKey m_key;
};
