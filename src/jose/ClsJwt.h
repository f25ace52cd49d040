#pragma once

#include "core/base/ClsBase.h"
#include "core/base/ClsRef.h"

class ClsJsonObject;
class ClsPrivateKey;
class ClsPublicKey;

// JSON Web Tokens (RFC 7519) in the compact form: makes them, verifies them, and reads them.
//
// - A header is JSON, or one of "HS256" to "ES512" for a header with that algorithm.
// - The Verify members test the signature alone, IsTimeValid the time alone, and the Get members nothing.
// - Outputs are replaced, and empty after a failure.
class ClsJwt : public ClsBase {
  public:
    ClsJwt();
    ~ClsJwt() override;
    static ClsJwt* createNewCls();

    bool get_AutoCompact() const { return m_autoCompact; }
    void put_AutoCompact(bool compact) { m_autoCompact = compact; }

    bool CreateJwt(const XString& header, const XString& claims, const XString& secret, XString& out);
    bool CreateJwtPk(const XString& header, const XString& claims, const ClsPrivateKey& key, XString& out);

    // The secret is tried as it stands, then as hexadecimal. An empty one accepts nothing.
    bool VerifyJwt(const XString& token, const XString& secret);
    bool VerifyJwtPk(const XString& token, const ClsPublicKey& key);

    bool GetHeader(const XString& token, XString& out) { return getPart("GetHeader", token, 0, out); }
    bool GetPayload(const XString& token, XString& out) { return getPart("GetPayload", token, 1, out); }

    bool IsTimeValid(const XString& token, int leewaySeconds);
    int GenNumericDate(int secondsFromNow);  // at most 2,147,483,647

  private:
    struct Draft;
    struct Received;

    bool getPart(const char* method, const XString& token, int part, XString& out);
    bool decodePart(const XString& token, int part, DataBuffer& out);
    bool loadJson(DataBuffer& text);
    bool jsonToDb(const StringBuffer& text, StringBuffer* alg, StringBuffer& encoded);
    bool prepare(const XString& header, const XString& claims, Draft& draft);
    bool receive(const XString& token, Received& received);
    bool verifyMac(const Received& token, const XString& secret);
    bool verifySignature(const Received& token, const ClsPublicKey& key);
    bool readDate(const char* claim, int64_t& seconds);

    bool m_autoCompact = true;
    ClsRef<ClsJsonObject> m_json;  // the header or claims last read
};
