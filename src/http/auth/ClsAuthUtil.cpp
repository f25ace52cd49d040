#include "http/auth/ClsAuthUtil.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/signing/RsaWithDer.h"
#include "pki/keys/ClsPrivateKey.h"

ClsAuthUtil* ClsAuthUtil::createNewCls() { return new (std::nothrow) ClsAuthUtil; }

bool ClsAuthUtil::WalmartSignature(const XString& url, const XString& consumerId, const XString& privateKey,
                                   const XString& verb, XString& out) {
    MethodCall call(*this, "WalmartSignature");
    out.clear();
    StringBuffer timestamp, text;
    timestamp.appendInt64(Psdk::getCurrentUnixTime() * 1000);
    for (const char* given : {consumerId.getUtf8(), url.getUtf8(), verb.getUtf8(), timestamp.getString()}) {
        StringBuffer line(given);
        line.trim2();
        text.append2(line.getString(), "\n");
    }

    ClsPrivateKey key;
    SecretBytes der;
    RsaWithDer rsa;
    StringBuffer signature, correlationId;
    if (!key.loadPem(secret(privateKey).getUtf8Sb(), m_log) || !key.getPrivateKeyDer(der, m_log))
        return failWith(m_log, "Invalid private key.");
    if (!rsa.load(der, m_log)) return failWith(m_log, "Failed to import private key.");
    if (!rsa.sign(text, _zvHash::idSha256, Rsa2::kPkcs15, -1, signature, m_log))
        return failWith(m_log, "Failed to RSA sign the string.");
    if (!ZelvaneRand::randomEncoded(8, "hex", correlationId)) return false;

    StringBuffer& json = out.getUtf8Sb_rw();
    return json.append3("{ \"signature\": \"", signature.getString(), "\", ") &&
           json.append3("\"timestamp\": \"", timestamp.getString(), "\", ") &&
           json.append3("\"correlation_id\": \"", correlationId.getString(), "\" }");
}
