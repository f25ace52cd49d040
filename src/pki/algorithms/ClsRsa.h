#pragma once

#include "core/base/ClsBase.h"
#include "core/codings/_clsEncode.h"
#include "core/text/_zvCharset.h"
#include "pki/token/ClsPkcs11.h"
#include "publickey/rsa/rsa_key.h"

class _zvPublicKey;
class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsPublicKey;

// One RSA key, or none, with which applications encrypt, decrypt, sign and verify.
//
// - Texts become bytes in Charset. Where a name ends in ENC, ciphertext, signature and hash are text in EncodingMode.
// - Outputs are replaced, and empty after a failure; bytes that are changed in place then stay as they were.
// - Members that change the key leave it as it was when they fail.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsRsa : public _clsEncode, public ClsBase {
  public:
    ClsRsa();
    ~ClsRsa() override;
    static ClsRsa* createNewCls();

    int get_NumBits() const;
    bool get_OaepPadding() const { return m_oaepPadding; }  // for signatures it means PSS
    void put_OaepPadding(bool on) { m_oaepPadding = on; }
    bool get_NoUnpad() const { return m_noUnpad; }
    void put_NoUnpad(bool on) { m_noUnpad = on; }
    bool get_LittleEndian() const { return m_littleEndian; }
    void put_LittleEndian(bool on) { m_littleEndian = on; }
    int get_PssSaltLen() const { return m_pssSaltLen; }
    void put_PssSaltLen(int length) { m_pssSaltLen = length; }
    void get_OaepHash(XString& out) const;
    void put_OaepHash(const XString& name);
    void get_OaepMgfHash(XString& out) const;
    void put_OaepMgfHash(const XString& name);
    void get_Charset(XString& out) const;
    void put_Charset(const XString& name);
    void get_EncodingMode(XString& out) const;
    void put_EncodingMode(const XString& name);

    // ---- The key ----
    bool GenerateKey(int numBits);
    bool ImportPublicKey(const XString& text);
    bool ImportPrivateKey(const XString& text);
    bool ImportPublicKeyObj(ClsPublicKey& key);
    bool ImportPrivateKeyObj(ClsPrivateKey& key);
    // A private key that can't leave its token signs there, until the next key comes.
    bool SetX509Cert(ClsCert& cert, bool usePrivateKey);
    bool ExportPublicKey(XString& out);
    bool ExportPrivateKey(XString& out);
    ClsPublicKey* ExportPublicKeyObj();
    ClsPrivateKey* ExportPrivateKeyObj();
    // These two leave the object's key alone.
    bool VerifyPrivateKey(const XString& text);
    bool SnkToXml(const XString& path, XString& out);

    // ---- Encryption, of any length: the input is cut into blocks ----
    bool EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
    bool EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out);
    bool EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out);
    bool EncryptStringENC(const XString& text, bool usePrivateKey, XString& out);
    bool EncryptBd(ClsBinData& data, bool usePrivateKey);
    bool DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
    bool DecryptBytesENC(const XString& encoded, bool usePrivateKey, DataBuffer& out);
    bool DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out);
    bool DecryptStringENC(const XString& encoded, bool usePrivateKey, XString& out);
    bool DecryptBd(ClsBinData& data, bool usePrivateKey);

    // ---- Signatures of hashes ----
    bool SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out);
    bool SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out);
    bool SignString(const XString& text, const XString& hashName, DataBuffer& out);
    bool SignStringENC(const XString& text, const XString& hashName, XString& out);
    bool SignBd(const ClsBinData& data, const XString& hashName, ClsBinData& out);
    bool SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out);
    bool SignHashENC(const XString& hash, const XString& hashName, XString& out);
    // Either padding and either byte order is taken. Over data, so are SHA-1 and SHA-2 whatever hash is named.
    bool VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature);
    bool VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature);
    bool VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature);
    bool VerifyStringENC(const XString& text, const XString& hashName, const XString& signature);
    bool VerifyBd(const ClsBinData& data, const XString& hashName, const ClsBinData& signature);
    bool VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature);
    bool VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature);

    // ---- Signatures of short data itself, which verifying takes out again ----
    bool OpenSslSignBytes(const DataBuffer& data, DataBuffer& out);
    bool OpenSslSignBytesENC(const DataBuffer& data, XString& out);
    bool OpenSslSignString(const XString& text, DataBuffer& out);
    bool OpenSslSignStringENC(const XString& text, XString& out);
    bool OpenSslSignBd(ClsBinData& data);
    bool OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out);
    bool OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out);
    bool OpenSslVerifyString(const DataBuffer& signature, XString& out);
    bool OpenSslVerifyStringENC(const XString& signature, XString& out);
    bool OpenSslVerifyBd(ClsBinData& data);

    // ---- For the rest of the library. The output is not the input. ----
    bool importPublicKey(const XString& text, LogBase& log);
    bool importPrivateKey(const XString& text, LogBase& log);
    bool rsaEncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log);
    bool rsaDecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log);
    bool hashAndSign(const char* hashName, const DataBuffer& data, DataBuffer& out, LogBase& log);
    bool signHash(const char* hashName, const DataBuffer& hash, DataBuffer& out, LogBase& log);
    bool verifyBytes(const char* hashName, const DataBuffer& data, const DataBuffer& signature, LogBase& log);
    bool verifyHash(const char* hashName, const DataBuffer& hash, const DataBuffer& signature, LogBase& log);
    bool openSslPadAndSign(const DataBuffer& data, DataBuffer& out, LogBase& log);
    bool openSslUnsignBytes(const DataBuffer& signature, DataBuffer& out, LogBase& log);

  private:
    class Call;  // how members take their input and hand out their result; in ClsRsaCall.h
    struct Blocks;
    static constexpr char kNoKey[] = "No RSA key has been imported.";

    enum Part { kWholeKey, kPublicPart };
    bool takeKey(const _zvPublicKey& key, Part part, LogBase& log);
    bool copyKeyTo(_zvPublicKey& out) const;
    bool takePrivateKeyOfCert(ClsCert& cert, LogBase& log);
    void releaseSigningCert();
    bool bulkEncrypt(const Blocks& blocks, const DataBuffer& data, DataBuffer& out, LogBase& log) const;
    bool bulkDecrypt(const Blocks& blocks, const DataBuffer& data, DataBuffer& out, LogBase& log) const;
    bool rsa_sign(int hashId, const DataBuffer& hash, DataBuffer& out, LogBase& log);
    bool hasSignatureKey(LogBase& log) const;
    bool signOnToken(const DataBuffer& digest, int hashId, ClsPkcs11::Padding padding, DataBuffer& out, LogBase& log);
    bool decryptOnToken(const unsigned char* block, unsigned int n, DataBuffer& out, LogBase& log) const;  // appends
    bool verifyBytesInner(int hashId, const DataBuffer& data, const DataBuffer& signature, LogBase& log) const;
    bool verifyWithEitherPadding(int hashId, const DataBuffer& hash, const DataBuffer& signature, const char* retryWord,
                                 LogBase& log) const;

    std::atomic<bool> m_oaepPadding{false};
    std::atomic<bool> m_noUnpad{false};
    std::atomic<bool> m_littleEndian{false};
    std::atomic<int> m_pssSaltLen{-1};
    int m_oaepHash;
    int m_oaepMgfHash;
    _zvCharset m_charset;
    rsa_key m_key;
    ClsBase* m_signingCert = nullptr;  // a ClsCert whose private key is on a token; one reference
};
