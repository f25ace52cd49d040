#include "http/auth/ClsAuthAzureSAS.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "http/Pieces.h"
#include "http/signing/SigningText.h"

// A value that looks encoded already goes in as it is, as far as it can't end the parameter or the header line.
static void appendTokenValue(const StringBuffer& value, StringBuffer& out) {
    if (!value.containsSubstring("%3A") && !value.containsSubstring("%2F"))
        return _zvUrlEncode::urlEncodeRfc3986(value.getString(), value.getSize(), out);
    for (const char* p = value.getString(); *p; ++p) {
        const auto c = static_cast<unsigned char>(*p);
        if (c == '&' || c < ' ' || c == 127) {
            _zvUrlEncode::urlEncodeRfc3986(p, 1, out);
        } else {
            out.appendChar(*p);
        }
    }
}

static StringBuffer trimmed(const XString& text) {
    StringBuffer copy(text.getUtf8());
    copy.trim2();
    return copy;
}

ClsAuthAzureSAS* ClsAuthAzureSAS::createNewCls() { return new (std::nothrow) ClsAuthAzureSAS; }

void ClsAuthAzureSAS::get_AccessKey(XString& out) const {
    out.setSecureX(true);
    copyText(m_accessKey, out);
}

bool ClsAuthAzureSAS::setParam(const XString& name, const XString& value) {
    const StringBuffer key = trimmed(name);
    return (m_values.hashContainsSb(key) || m_names.addParam(key.getString(), "", true)) &&
           m_values.hashInsertString(key.getString(), value.getUtf8());
}

bool ClsAuthAzureSAS::SetTokenParam(const XString& name, const XString& tokenName, const XString& value) {
    MethodCall call(*this, "SetTokenParam");
    return setParam(name, value) && m_tokenNames.hashInsertString(trimmed(name).getString(), tokenName.getUtf8());
}

bool ClsAuthAzureSAS::SetNonTokenParam(const XString& name, const XString& value) {
    MethodCall call(*this, "SetNonTokenParam");
    return setParam(name, value);
}

void ClsAuthAzureSAS::Clear() {
    MethodCall call(*this, "Clear");
    m_names.clearAllParams();
    m_tokenNames.hashClear();
    m_values.hashClear();
}

// Of a name that the format has twice, the second line stays empty.
void ClsAuthAzureSAS::buildStringToSign(StringBuffer& out) const {
    _zvHashMap written;
    for (const char* element = m_stringToSign.getUtf8();; ++element) {
        const auto length = static_cast<unsigned int>(strcspn(element, ","));
        StringBuffer name, value;
        name.appendN(element, length);
        name.removeFws();
        if (!written.hashContainsSb(name) && m_values.hashLookupString(name.getString(), value)) out.append(value);
        written.hashAddKey(name.getString());
        element += length;
        if (!*element) return;
        out.appendChar('\n');
    }
}

void ClsAuthAzureSAS::appendTokenParams(StringBuffer& out, LogBase& log) const {
    for (int i = 0; i < m_names.getNumParams(); ++i) {
        StringBuffer name, tokenName, value;
        m_names.getParamByIndex(i, name, value);
        log.LogDataSb("name", name);
        if (!m_tokenNames.hashLookupString(name.getString(), tokenName)) continue;
        m_values.hashLookupString(name.getString(), value);
        out.append3(out.getSize() > 0 ? "&" : "", tokenName.getString(), "=");
        appendTokenValue(value, out);
    }
}

bool ClsAuthAzureSAS::useDecodedKey() const {
    StringBuffer resource;
    return !m_values.hashLookupString("resourceURI", resource) || !resource.containsSubstringNoCase("servicebus");
}

bool ClsAuthAzureSAS::generateSasToken(XString& out, LogBase& log) {
    CritSecExitor lock(this);
    StringBuffer text, signature;
    StringBuffer& token = emptiedText(out);
    buildStringToSign(text);
    appendTokenParams(token, log);
    if (text.isIncomplete()) return failWith(log, "Failed to build string-to-sign.");
    log.LogDataSb("finalStringToSign", text);
    log.LogDataSb("intermediateSasToken", token);
    log.LogDataQP_sb("stringToSign_in_qp_encoding", text);

    SecretBytes key, mac;
    if (useDecodedKey()) {
        key.appendEncoded(m_accessKey.getUtf8(), "base64");
    } else {
        key.append(m_accessKey.getUtf8Sb());
    }
    if (key.empty()) log.LogError("Warning: the AccessKey property has no key.");
    if (!Hmac::doHMAC(text.getString(), text.getSize(), key.getData2(), key.getSize(), _zvHash::idSha256, mac, log))
        return failWith(log, "HMAC-SHA256 failed.");
    appendPlainBase64(mac, signature);
    log.LogDataSize("signature_in_base64", signature.getSize());
    _zvUrlEncode::urlEncodeSb(signature);
    log.LogDataSize("signature_after_url_encoded", signature.getSize());
    token.append(token.getSize() > 0 ? "&sig=" : "sig=");
    log.LogDataSb("finalSasToken", token);
    return token.append(signature);
}

bool ClsAuthAzureSAS::GenerateToken(XString& out) {
    MethodCall call(*this, "GenerateToken");
    return call.ends(generateSasToken(out, m_log));
}
