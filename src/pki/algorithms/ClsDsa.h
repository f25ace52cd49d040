#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/dsa/dsa_key.h"

// One DSA key, with a hash to sign or verify and its signature in DER.
//
// - The From… members take a key of any algorithm; what needs one of DSA fails later.
// - Whatever makes or loads a key leaves none when it fails, unless it is a file that can't be read.
// - Encodings go by the names of _clsEncode; an unknown one is base64. Outputs are replaced.
class ClsDsa : public ClsBase {
  public:
    static ClsDsa* createNewCls();

    int get_GroupSize() const { return m_groupSize; }  // the bits of new private values
    void put_GroupSize(int bits) { m_groupSize = bits; }
    void get_HexP(XString& out) const { getHex(&dsa_key::p, out); }
    void get_HexQ(XString& out) const { getHex(&dsa_key::q, out); }
    void get_HexG(XString& out) const { getHex(&dsa_key::g, out); }
    void get_HexY(XString& out) const { getHex(&dsa_key::y, out); }
    void get_HexX(XString& out) const { getHex(&dsa_key::x, out); }

    // ---- Making keys. Numbers are hexadecimal. ----
    bool GenKey(int numBits);
    bool GenKey2(int numBits, int numBitsQ);
    bool GenKeyFromPQG(const XString& p, const XString& q, const XString& g);
    bool GenKeyFromParamsDer(const DataBuffer& der);  // these four don't check the parameters
    bool GenKeyFromParamsDerFile(const XString& path);
    bool GenKeyFromParamsPem(const XString& pem);
    bool GenKeyFromParamsPemFile(const XString& path);
    bool SetKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& x);
    bool SetPubKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& y);
    bool VerifyKey();

    // ---- Loading. Of a PEM text the first public key is taken, or else the first private one. ----
    bool FromPem(const XString& pem) { return fromPem("FromPem", XString(), pem); }
    bool FromPublicPem(const XString& pem) { return fromPem("FromPublicPem", XString(), pem); }
    bool FromEncryptedPem(const XString& password, const XString& pem) {
        return fromPem("FromEncryptedPem", password, pem);
    }
    bool FromDer(const DataBuffer& der) { return fromDer("FromDer", der); }
    bool FromPublicDer(const DataBuffer& der) { return fromDer("FromPublicDer", der); }
    bool FromDerFile(const XString& path) { return fromDerFile("FromDerFile", path); }
    bool FromPublicDerFile(const XString& path) { return fromDerFile("FromPublicDerFile", path); }
    bool FromXml(const XString& xml);

    // ---- Writing: the private key in its traditional form, if there is one ----
    bool ToPem(XString& out);
    bool ToPublicPem(XString& out);
    bool ToEncryptedPem(const XString& password, XString& out);
    bool ToDer(DataBuffer& out);
    bool ToPublicDer(DataBuffer& out);
    bool ToDerFile(const XString& path);
    bool ToPublicDerFile(const XString& path);
    bool ToXml(bool publicOnly, XString& out);

    // ---- Hash and signature ----
    void get_Hash(DataBuffer& out) const { copyBytes(m_hash, out); }
    void put_Hash(const DataBuffer& hash) { copyBytes(hash, m_hash); }
    void get_Signature(DataBuffer& out) const { copyBytes(m_signature, out); }
    void put_Signature(const DataBuffer& signature) { copyBytes(signature, m_signature); }
    bool SetEncodedHash(const XString& encoding, const XString& text) {
        return setEncoded("SetEncodedHash", encoding, text, m_hash);
    }
    bool GetEncodedHash(const XString& encoding, XString& out) {
        return getEncoded("GetEncodedHash", encoding, m_hash, out);
    }
    bool SetEncodedSignature(const XString& encoding, const XString& text) {
        return setEncoded("SetEncodedSignature", encoding, text, m_signature);
    }
    bool GetEncodedSignature(const XString& encoding, XString& out) {
        return getEncoded("GetEncodedSignature", encoding, m_signature, out);
    }
    bool SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s);
    bool SignHash();
    bool Verify();

    // ---- Text files in the ANSI code page ----
    bool LoadText(const XString& path, XString& out);
    bool SaveText(const XString& text, const XString& path);

  private:
    // Whole public methods, by their names.
    bool fromPem(const char* method, const XString& password, const XString& pem);
    bool fromDer(const char* method, const DataBuffer& der);
    bool fromDerFile(const char* method, const XString& path);
    bool setEncoded(const char* method, const XString& encoding, const XString& text, DataBuffer& bytes);
    bool getEncoded(const char* method, const XString& encoding, const DataBuffer& bytes, XString& out);

    void getHex(mp_int dsa_key::*number, XString& out) const;
    void copyBytes(const DataBuffer& from, DataBuffer& to) const;
    unsigned int groupBytes() const;
    dsa_key* beginKey();  // an empty one; null when memory is short
    bool keepKeyIf(bool made);
    bool verifyNewKey();
    bool generate(int numBits, unsigned int qBytes);
    bool generateFromParams(const DataBuffer& der);
    const dsa_key* keyOrLog();
    bool fail(const char* message);

    _zvPublicKey m_key;
    DataBuffer m_hash;
    DataBuffer m_signature;
    std::atomic<int> m_groupSize{160};
};
