#pragma once

#include "core/base/ClsBase.h"
#include "publickey/_zvPublicKey.h"

class ClsBinData;

// One public key of any algorithm, or none, as applications and other objects pass it around.
//
// - A private key loads too; all that is written is its public part.
// - preferPkcs1 is the flag of _zvPublicKey::toPubKeyDer. For EC keys only true gives what most programs read.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsPublicKey : public ClsBase {
  public:
    ClsPublicKey();
    static ClsPublicKey* createNewCls();

    void get_KeyType(XString& out) const;
    int get_KeySize();  // in bits, rounded up to whole bytes
    bool get_Empty() const;

    // ---- Loading a text of any form ----
    bool LoadFromString(const XString& text) { return loadText("LoadFromString", text); }
    bool LoadBase64(const XString& text) { return loadText("LoadBase64", text); }
    bool LoadOpenSslPem(const XString& text) { return loadText("LoadOpenSslPem", text); }
    bool LoadPkcs1Pem(const XString& text) { return loadText("LoadPkcs1Pem", text); }
    bool LoadXml(const XString& text) { return loadText("LoadXml", text); }
    bool LoadOpenSslPemFile(const XString& path) { return loadTextFile("LoadOpenSslPemFile", path); }
    bool LoadXmlFile(const XString& path) { return loadTextFile("LoadXmlFile", path); }

    // ---- Loading bytes of any form ----
    bool LoadFromFile(const XString& path) { return loadFile("LoadFromFile", path); }
    bool LoadRsaDerFile(const XString& path) { return loadFile("LoadRsaDerFile", path); }
    bool LoadOpenSslDerFile(const XString& path) { return loadFile("LoadOpenSslDerFile", path); }
    bool LoadBd(const ClsBinData& data);

    // ---- Loading DER, and bare numbers in hexadecimal ----
    bool LoadFromBinary(const DataBuffer& der) { return loadDer("LoadFromBinary", der); }
    bool LoadRsaDer(const DataBuffer& der) { return loadDer("LoadRsaDer", der); }
    bool LoadOpenSslDer(const DataBuffer& der) { return loadDer("LoadOpenSslDer", der); }
    bool LoadEcdsa(const XString& curve, const XString& x, const XString& y);
    bool LoadEd25519(const XString& publicKey);  // a refused text leaves the key as it was

    // ---- Writing ----
    bool GetDer(bool preferPkcs1, DataBuffer& out) { return getDer("GetDer", preferPkcs1, out); }
    bool GetRsaDer(DataBuffer& out) { return getDer("GetRsaDer", true, out); }
    bool GetOpenSslDer(DataBuffer& out) { return getDer("GetOpenSslDer", false, out); }
    bool GetEncoded(bool preferPkcs1, const XString& encoding, XString& out) {
        return getEncoded("GetEncoded", preferPkcs1, encoding, out);
    }
    bool GetPkcs1ENC(const XString& encoding, XString& out) { return getEncoded("GetPkcs1ENC", true, encoding, out); }
    bool GetPkcs8ENC(const XString& encoding, XString& out) { return getEncoded("GetPkcs8ENC", false, encoding, out); }
    bool GetPem(bool preferPkcs1, XString& out) { return getPem("GetPem", preferPkcs1, out); }
    bool GetOpenSslPem(XString& out) { return getPem("GetOpenSslPem", false, out); }
    bool GetXml(XString& out);
    bool GetJwk(XString& out);
    bool GetJwkThumbprint(const XString& hashName, XString& out);
    bool SaveDerFile(bool preferPkcs1, const XString& path) { return saveDer("SaveDerFile", preferPkcs1, path); }
    bool SaveRsaDerFile(const XString& path) { return saveDer("SaveRsaDerFile", true, path); }
    bool SaveOpenSslDerFile(const XString& path) { return saveDer("SaveOpenSslDerFile", false, path); }
    bool SavePemFile(bool preferPkcs1, const XString& path) { return savePem("SavePemFile", preferPkcs1, path); }
    bool SaveOpenSslPemFile(const XString& path) { return savePem("SaveOpenSslPemFile", false, path); }
    bool SaveXmlFile(const XString& path);

    // ---- For the rest of the library. PEM is appended; other outputs are replaced. ----
    // A new object with the public part of the key; null when there is none.
    static ClsPublicKey* createFromKey(const _zvPublicKey& key, LogBase& log);
    ClsPublicKey* clonePublicKey() const;
    bool copyFrom(const _zvPublicKey& publicKey);
    bool copyTo(_zvPublicKey& target, LogBase& log) const;  // true also when there is no key
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadXml(const XString& text, LogBase& log);  // or a text of any other form
    bool loadEccPublicRaw(const DataBuffer& point, LogBase& log);
    bool getPkcs1Der(DataBuffer& out, LogBase& log) const;
    bool getPkcs8Der(DataBuffer& out, LogBase& log) const;
    bool getPkcs1Pem(StringBuffer& out, LogBase& log) const;
    bool getPkcs8Pem(StringBuffer& out, LogBase& log) const;
    bool getXml(XString& out, LogBase& log) const;
    bool getJwk(XString& out, LogBase& log) const;

    // The 32 bytes of an Ed25519 key, or a line in the log.
    static bool checkEd25519Size(const DataBuffer& publicKey, LogBase& log);

  private:
    // Whole public methods, by their names.
    bool loadText(const char* method, const XString& text);
    bool loadTextFile(const char* method, const XString& path);
    bool loadFile(const char* method, const XString& path);
    bool loadDer(const char* method, const DataBuffer& der);
    bool getDer(const char* method, bool pkcs1, DataBuffer& out);
    bool getEncoded(const char* method, bool pkcs1, const XString& encoding, XString& out);
    bool getPem(const char* method, bool pkcs1, XString& out);
    bool saveDer(const char* method, bool pkcs1, const XString& path);
    bool savePem(const char* method, bool pkcs1, const XString& path);

    _zvPublicKey m_key;
};
