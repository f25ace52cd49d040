#include "http/auth/ClsAuthGoogle.h"

#include <algorithm>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/containers/_zvParamSet.h"
#include "core/platform/Psdk.h"
#include "http/auth/ServiceAccountToken.h"
#include "http/ServiceHosts.h"
#include "http/signing/RsaWithDer.h"
#include "json/ClsJsonObject.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsPfx.h"

ClsAuthGoogle* ClsAuthGoogle::createNewCls() { return new (std::nothrow) ClsAuthGoogle; }

void ClsAuthGoogle::put_ExpireNumSeconds(int seconds) { m_expireNumSeconds = std::clamp(seconds, 1, kLongestLifetime); }

bool ClsAuthGoogle::SetP12(ClsPfx& pfx) {
    MethodCall call(*this, "SetP12");
    m_p12.holdReference(&pfx);
    return true;
}

ClsPfx* ClsAuthGoogle::GetP12() {
    MethodCall call(*this, "GetP12");
    auto* const pfx = static_cast<ClsPfx*>(m_p12.getClsBasePtr());
    if (pfx) pfx->incRefCount();
    if (!pfx) m_log.LogError("No PFX has been set.");
    return pfx;
}

ClsPrivateKey* ClsAuthGoogle::getAuthPrivateKey(XString& clientEmail, LogBase& log) {
    if (m_jsonKey.isEmpty()) {
        const auto* const pfx = static_cast<ClsPfx*>(m_p12.getClsBasePtr());
        if (!pfx) log.LogError("Neither the JSON nor P12 key was set.");
        LogContextExitor context(log, "usingP12", pfx != nullptr);
        return pfx ? pfx->getPrivateKey(0, log) : nullptr;
    }
    LogContextExitor context(log, "usingJsonKey");
    ClsJsonObject json;
    SecretBytes text;
    StringBuffer pem;
    pem.setSecureBuf(true);
    if (!text.append(m_jsonKey.getUtf8Sb()) || !json.loadJson(text, log) ||
        !json.sbOfPathUtf8_nonEmpty("private_key", pem, log)) {
        log.LogError("Did not find private_key in JSON key.");
        return nullptr;
    }
    json.sbOfPathUtf8("client_email", clientEmail.getUtf8Sb_rw(), log);
    ClsPrivateKey* const key = ClsPrivateKey::createNewCls();
    return keptIf(key && key->loadPem(pem, log), key);
}

bool ClsAuthGoogle::makeAssertion(const StringBuffer& audience, StringBuffer& out) {
    XString issuer, scope, subject;
    const ClsRef<ClsPrivateKey> key(getAuthPrivateKey(issuer, m_log));
    if (!key) return false;
    SecretBytes der;
    RsaWithDer rsa;
    if (!key->getPrivateKeyDer(der, m_log) || !rsa.load(der, m_log))
        return failWith(m_log, "Failed to use private key.");

    if (issuer.isEmpty()) issuer.copyFromX(m_emailAddress);
    issuer.trim2();
    copyTrimmed(m_scope, scope);
    copyTrimmed(m_subEmailAddress, subject);
    bool ok = true;
    if (issuer.isEmpty()) ok = failWith(m_log, "Missing client email address");
    if (scope.isEmpty()) ok = failWith(m_log, "Missing scope");
    if (!ok) return failWith(m_log, "Missing one or more required property settings.");
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("iss", issuer);
        m_log.LogDataX("scope", scope);
        m_log.LogDataX("sub", subject);
        m_log.LogDataSb("aud", audience);
    }
    const int64_t issuedAt = m_iat != 0 ? m_iat.load() : Psdk::getCurrentUnixTime();
    const JwtClaims claims{issuer.getUtf8(),  scope.getUtf8(), audience.getString(),
                           subject.getUtf8(), issuedAt,        m_expireNumSeconds};
    return appendJwtAssertion(claims, rsa, m_log.m_verboseLogging, out, m_log);
}

bool ClsAuthGoogle::obtainAccessToken(ClsSocket& socket, ProgressEvent* progress) {
    constexpr char kPath[] = "/oauth2/v4/token";
    forgetToken();
    StringBuffer host, audience, assertion;
    ServiceHosts::getFirst(ServiceHosts::kGoogleApis, host);
    audience.append3("https://", host.getString(), kPath);
    if (!makeAssertion(audience, assertion)) return false;
    _zvParamSet form;
    form.addParam("grant_type", kJwtBearerGrant, true);
    form.addParam("assertion", assertion.getString(), true);
    if (!requestToken(socket, {host.getString(), kPath, form, "access token"}, progress)) return false;
    // The service pads tokens with dots.
    while (m_accessToken.getUtf8Sb().lastChar() == '.') m_accessToken.shortenNumUtf8Bytes(1);
    return true;
}

bool ClsAuthGoogle::ObtainAccessToken(ClsSocket& socket, ProgressEvent* progress) {
    MethodCall call(*this, "ObtainAccessToken");
    return call.ends(obtainAccessToken(socket, progress));
}
