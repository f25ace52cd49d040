#include "http/auth/ClsOAuth1.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/containers/_zvParamSet.h"
#include "core/strings/StringPair.h"
#include "pki/keys/ClsPrivateKey.h"

ClsOAuth1::ClsOAuth1() {
    m_params.OauthMethod.setString("GET");
    m_params.OauthVersion.setString("1.0");
    m_params.SignatureMethod.setString("HMAC-SHA1");
}

ClsOAuth1* ClsOAuth1::createNewCls() { return new (std::nothrow) ClsOAuth1; }

void ClsOAuth1::getField(const StringBuffer& field, XString& out) {
    const PropertyRead read(*this);
    out.setFromSbUtf8(field);
}

void ClsOAuth1::putField(const char* accessor, const XString& text, StringBuffer& field) {
    MethodCall call(*this, accessor);
    field.setString(text.getUtf8());
}

void ClsOAuth1::get_Realm(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_params.Realm);
}

void ClsOAuth1::put_Realm(const XString& realm) {
    CritSecExitor lock(this);
    m_params.Realm.setString(realm.getUtf8());
}

bool ClsOAuth1::addParam(const char* name, const char* value) {
    CritSecExitor lock(this);
    return name && m_extraParams.hashInsertString(name, value);
}

void ClsOAuth1::clearAllParams() {
    CritSecExitor lock(this);
    m_extraParams.hashClear();
}

bool ClsOAuth1::AddParam(const XString& name, const XString& value) {
    MethodCall call(*this, "AddParam");
    return call.ends(addParam(name.getUtf8(), value.getUtf8()));
}

bool ClsOAuth1::RemoveParam(const XString& name) {
    MethodCall call(*this, "RemoveParam");
    return call.ends(m_extraParams.hashDelete(name.getUtf8()) || notFound(m_log, "parameter", name.getUtf8()));
}

bool ClsOAuth1::GenNonce(int numBytes) {
    MethodCall call(*this, "GenNonce");
    return m_params.genNonce(numBytes) || (numBytes <= 0 && failWith(m_log, "A nonce has at least one byte."));
}

bool ClsOAuth1::regenNonce(LogBase&) {
    constexpr int kUsualSize = 32;
    CritSecExitor lock(this);
    const auto numBytes = static_cast<int>(m_params.Nonce.getSize() / 2);
    return m_params.genNonce(numBytes > 0 ? numBytes : kUsualSize);
}

bool ClsOAuth1::GenTimestamp() {
    MethodCall call(*this, "GenTimestamp");
    m_params.genTimestamp();
    return true;
}

bool ClsOAuth1::SetRsaKey(ClsPrivateKey& key) {
    MethodCall call(*this, "SetRsaKey");
    m_params.rsaKeyDer.secureClear();
    return call.ends(key.getPrivateKeyDer(m_params.rsaKeyDer, m_log));
}

bool ClsOAuth1::generate(LogBase& log) {
    m_params.extraParams.removeAllObjects();
    return m_extraParams.toStringPairArray(m_params.extraParams) && m_params.oauth1_generate(log);
}

bool ClsOAuth1::Generate() {
    MethodCall call(*this, "Generate");
    return call.ends(generate(m_log));
}

bool ClsOAuth1::generateOauth1Signature(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "oauth1_generate");
    return generate(log);
}

bool ClsOAuth1::signRequest(const char* verb, const char* baseUri, const _zvParamSet& pairs, LogBase& log) {
    CritSecExitor lock(this);
    m_params.OauthMethod.setString(verb);
    m_params.OauthUrl.setString(baseUri);
    m_params.genTimestamp();
    ExtPtrArray own;
    own.m_ownsObjects = true;
    if (!regenNonce(log) || !m_extraParams.toStringPairArray(own)) return false;
    m_params.extraParams.removeAllObjects();
    for (int i = 0; i < own.getSize(); ++i) {
        const auto& pair = *static_cast<const StringPair*>(own.elementAt(i));
        if (StringBuffer(pair.getKey()).beginsWith("oauth_") && pairs.hasParam(pair.getKey()) < 0)
            m_params.addField(pair.getKey(), pair.getValue());
    }
    for (int i = 0; i < pairs.getNumParams(); ++i) {
        StringBuffer name, value;
        pairs.getParamByIndex(i, name, value);
        m_params.addField(name.getString(), value.getString());
    }
    return m_params.oauth1_generate(log, OAuth1Params::kOfRequest);
}
