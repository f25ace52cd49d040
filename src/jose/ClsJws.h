#pragma once

#include "core/base/ClsBase.h"
#include "jose/JoseTable.h"
#include "jose/SigningInput.h"

class ClsBinData;
class ClsStringBuilder;

// JSON Web Signatures (RFC 7515): one payload and up to 1,001 signatures, each with its headers and key under an index.
//
// - Headers and keys are copied. A load replaces payload and headers; the keys stay.
// - Validate works on what was loaded, never on what was created.
// - An "alg" that isn't known neither signs nor validates. With "crit" in a header the verdict is "can't tell".
class ClsJws : public ClsBase {
  public:
    ClsJws();
    ~ClsJws() override;
    static ClsJws* createNewCls();

    bool get_PreferCompact() const { return m_preferCompact; }
    void put_PreferCompact(bool prefer) { m_preferCompact = prefer; }
    bool get_PreferFlattened() const { return m_preferFlattened; }
    void put_PreferFlattened(bool prefer) { m_preferFlattened = prefer; }
    int get_NumSignatures() const;

    // ---- The payload. Builders and bytes are appended to. ----
    bool SetPayload(const XString& text, const XString& charset, bool emitBom);
    bool SetPayloadSb(const ClsStringBuilder& text, const XString& charset, bool emitBom);
    bool SetPayloadBd(const ClsBinData& data);
    bool GetPayload(const XString& charset, XString& out);
    bool GetPayloadSb(const XString& charset, ClsStringBuilder& out);
    bool GetPayloadBd(ClsBinData& out);

    // ---- Headers and keys ----
    bool SetProtectedHeader(int index, ClsJsonObject& header);
    bool SetUnprotectedHeader(int index, ClsJsonObject& header);
    ClsJsonObject* GetProtectedHeader(int index);
    ClsJsonObject* GetUnprotectedHeader(int index);
    bool SetMacKey(int index, const XString& encoded, const XString& encoding);
    bool SetMacKeyBd(int index, const ClsBinData& key);
    bool SetPrivateKey(int index, const ClsPrivateKey& key);
    bool SetPublicKey(int index, const ClsPublicKey& key);

    bool CreateJws(XString& out);
    bool CreateJwsSb(ClsStringBuilder& out);  // appends, and always the general form

    bool LoadJws(const XString& jws);
    bool LoadJwsSb(const ClsStringBuilder& jws);
    int Validate(int index);  // 1 valid, 0 not, -1 when that can't be told

  private:
    enum class Form { kCompact, kFlattened, kGeneral };
    struct LoadedSignature {
        StringBuffer header, signature;  // in base64url, as they came
    };

    bool setPayload(const XString& text, const XString& charset, bool emitBom);
    bool setHeader(jose::Table<jose::Header>& headers, int index, ClsJsonObject& header);
    ClsJsonObject* copyOfHeader(const jose::Table<jose::Header>& headers, int index);
    bool readAlg(int index, StringBuffer& alg);

    bool createJws(Form form, StringBuffer& out);
    bool createJwsCompact(const StringBuffer& payload, StringBuffer& out);
    bool createJwsFlattened(const StringBuffer& payload, StringBuffer& out);
    bool createJwsJson(const StringBuffer& payload, StringBuffer& out);
    bool appendNonCompactSig(int index, const StringBuffer& payload, StringBuffer& out);
    bool sign(int index, const StringBuffer& header, const StringBuffer& payload, DataBuffer& signature);
    const jose::SignatureAlgorithm* algorithmOf(const StringBuffer& alg);

    bool loadJws(const StringBuffer& jws);
    bool decodePayload();
    bool loadCompactJws(std::string_view jws);
    bool loadJwsJson(ClsJsonObject& jws);
    bool setLoadedSignature(int index, ClsJsonObject& members);
    int validate(int index);

    bool m_preferCompact = true;
    bool m_preferFlattened = true;
    DataBuffer m_payload;
    jose::Table<jose::Header> m_protectedHeaders, m_unprotectedHeaders;
    jose::Table<jose::Secret> m_macKeys;
    jose::Table<jose::Key> m_privateKeys, m_publicKeys;

    StringBuffer m_loadedPayload;  // in base64url, as it came
    jose::Table<std::unique_ptr<LoadedSignature>> m_loaded;
};
