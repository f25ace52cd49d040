#pragma once

#include "core/base/ClsBase.h"
#include "jose/JoseTable.h"

class _zvEccKey;
class ClsBinData;
class ClsStringBuilder;
namespace jose {
struct JweContent;
}

// JSON Web Encryption (RFC 7516, with the algorithms of RFC 7518) for up to 1,001 recipients, each under an index.
//
// - Headers and keys are copied. A load replaces the headers and the additional data; the keys stay.
// - Encrypting writes "epk" and "tag" into the headers, where they stay.
// - "iv", "p2s" and "p2c" are the caller's to put into a header. "iv" must be new for each encryption.
// - Builders and bytes are appended to, and stay as they were after a failure.
class ClsJwe : public ClsBase {
  public:
    ClsJwe();
    ~ClsJwe() override;
    static ClsJwe* createNewCls();

    bool get_PreferCompact() const { return m_preferCompact; }
    void put_PreferCompact(bool prefer) { m_preferCompact = prefer; }
    bool get_PreferFlattened() const { return m_preferFlattened; }
    void put_PreferFlattened(bool prefer) { m_preferFlattened = prefer; }
    int get_NumRecipients() const;

    // ---- Headers and additional data ----
    bool SetProtectedHeader(ClsJsonObject& header);
    bool SetUnprotectedHeader(ClsJsonObject& header);
    bool SetRecipientHeader(int index, ClsJsonObject& header);
    bool SetAad(const XString& text, const XString& charset);
    bool SetAadBd(const ClsBinData& data);
    bool GetProtectedHeader(ClsJsonObject& out);
    bool GetHeader(ClsJsonObject& out);  // the whole loaded JWE
    int FindRecipient(const XString& name, const XString& value, bool caseSensitive);

    // ---- Keys ----
    bool SetWrappingKey(int index, const XString& encoded, const XString& encoding);
    bool SetPassword(int index, const XString& password);
    bool SetPublicKey(int index, const ClsPublicKey& key);
    bool SetPrivateKey(int index, const ClsPrivateKey& key);

    bool Encrypt(const XString& text, const XString& charset, XString& out);
    bool EncryptSb(const ClsStringBuilder& text, const XString& charset, ClsStringBuilder& out);
    bool EncryptBd(const ClsBinData& data, ClsStringBuilder& out);

    bool LoadJwe(const XString& jwe);
    bool LoadJweSb(const ClsStringBuilder& jwe);
    bool Decrypt(int index, const XString& charset, XString& out);
    bool DecryptSb(int index, const XString& charset, ClsStringBuilder& out);
    bool DecryptBd(int index, ClsBinData& out);

  private:
    enum class Form { kCompact, kFlattened, kGeneral };
    struct Recipient {
        int index;
        StringBuffer alg;
    };
    // One encryption, while it is put together.
    struct Draft {
        Form form;
        DataBuffer cek;  // the content's key
        jose::Table<jose::Secret> encryptedKeys;
        jose::Key ephemeralKey;
        StringBuffer protectedHeader;  // encoded
    };

    bool getRecipientHeaderParam(int index, const char* name, StringBuffer& out) const;
    bool getSharedHeaderParam(const char* name, StringBuffer& out) const;
    bool getHeaderParam2(int index, const char* name, StringBuffer& out) const;
    bool readEnc(StringBuffer& enc);
    bool isZipped() const;
    bool copyJson(ClsJsonObject* from, ClsJsonObject& out);
    int numRecipientsForCreating() const;

    Form chooseForm() const;
    bool encryptText(const XString& text, const XString& charset, XString& out);
    bool createJwe(const DataBuffer& content, StringBuffer& out);
    bool buildAad(const StringBuffer& protectedHeader, bool withOwn, DataBuffer& out) const;
    bool assembleCompact(const Draft& draft, const jose::JweContent& content, StringBuffer& out);
    bool assembleJson(const Draft& draft, const jose::JweContent& content, StringBuffer& out);
    bool appendRecipient(const Draft& draft, int index, StringBuffer& out);

    void preloadClear();
    bool loadJwe(const StringBuffer& jwe);
    jose::Header loadCompactJwe(std::string_view jwe);
    bool setHeadersAfterLoading();
    bool getLoadedBase64UrlParam(const char* name, DataBuffer& out);
    bool decryptText(int index, const XString& charset, XString& out);
    bool decryptJwe(int index, DataBuffer& out);

    // ---- Key management: ClsJweKeys.cpp. The content's key is the "CEK"; each recipient gets it encrypted. ----
    enum class Direction { kEncrypt, kDecrypt };
    bool readAlg(Recipient& recipient);
    const DataBuffer* wrappingKeyOf(const Recipient& recipient, Direction direction);  // null after a failure
    bool getGcmIv(int index, DataBuffer& iv);
    bool derivePbes2Key(const Recipient& recipient, DataBuffer& key);

    // Encrypting. The first does it all, the others one recipient each.
    bool getEncryptedCEKs(const StringBuffer& enc, Draft& draft);
    bool chooseCek(const StringBuffer& enc, DataBuffer& cek);
    bool encryptCek(const Recipient& recipient, Draft& draft, DataBuffer& out);
    bool getRsaEncryptedCEK(const Recipient& recipient, const DataBuffer& cek, DataBuffer& out);
    bool getGcmWrappedEncryptedCEK(const Recipient& recipient, const Draft& draft, DataBuffer& out);
    bool addRecipientHeaderParam(int index, const char* name, const char* value);
    bool getEcdhEsEncryptedCEK(const Recipient& recipient, Draft& draft, DataBuffer& out);
    bool writeEphemeralKey(const _zvEccKey& key);

    // Decrypting. Of a token that an earlier version may have made, `otherCek` gets the key that it would have.
    bool decryptContentEncryptionKey(int index, const StringBuffer& enc, DataBuffer& cek, DataBuffer& otherCek);
    bool getEncryptedCEK(int index, DataBuffer& out);  // as the loaded token has it
    bool hasNoEncryptedCEK(int index);
    bool decryptRsaCEK(const Recipient& recipient, const StringBuffer& enc, const DataBuffer& encrypted,
                       DataBuffer& cek);
    bool unwrapGcmCEK(const Recipient& recipient, const DataBuffer& encrypted, DataBuffer& cek);
    bool decryptEcdhEsCEK(const Recipient& recipient, const DataBuffer& encrypted, DataBuffer& cek,
                          DataBuffer& otherCek);

    // Key agreement, as the standard has it and as earlier versions did.
    enum class Derivation { kStandard, kFormer };
    bool agreeOnKey(const Recipient& recipient, const _zvEccKey& own, const _zvEccKey& peer, Derivation derivation,
                    DataBuffer& key);
    bool concatKdfOtherInfo(const Recipient& recipient, Derivation derivation, unsigned int keySize, DataBuffer& out);

    bool m_preferCompact = true;
    bool m_preferFlattened = true;
    jose::Header m_protectedHeader, m_unprotectedHeader;
    jose::Table<jose::Header> m_recipientHeaders;
    DataBuffer m_aad;
    jose::Table<jose::Secret> m_wrappingKeys, m_passwords;
    jose::Table<jose::Key> m_publicKeys, m_privateKeys;
    jose::Table<jose::Secret> m_lastGcmIvs;

    jose::Header m_loaded;  // in the JSON form
    int m_numLoadedRecipients = 0;
    StringBuffer m_loadedProtectedHeader;  // in base64url, as it came
};
