#include "pki/cms/_clsCades.h"

#include <utility>

#include "core/base/CritSecExitor.h"
#include "core/log/FailWith.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/cms/Pkcs7.h"

namespace {

// No valid JSON, but callers have copied it and added to it: the name without a value means 1.
const char kDefaultAttributes[] = R"({ "contentType": 1, "signingTime", "messageDigest": 1 })";
const char kBareName[] = R"("signingTime",)", kWithValue[] = R"("signingTime": 1,)";
const char kIcpBrasil[] = "icpbrasil";

constexpr std::initializer_list<const char*> kAttributeSwitches = {"contentType",           "signingTime",
                                                                   "messageDigest",         "cmsAlgorithmProtection",
                                                                   "signingCertificate",    "signingCertificateV2",
                                                                   "sMIMECapabilities",     "microsoftRecipientInfo",
                                                                   "encrypKeyPref",         "ltvOcsp",
                                                                   "timestampToken.enabled"};
constexpr char kCmsNames[] =
    " OmitAlgorithmIdNull ValidateTimestampTokens DigestData ConstructedOctets CanonicalizeITIDA ";
constexpr const char* kCmsSwitches[] = {"OmitAlgorithmIdNull", "ValidateTimestampTokens", "DigestData",
                                        "ConstructedOctets", "CanonicalizeITIDA"};

// A text without an object is one that couldn't be read, unless it is empty.
bool load(ClsJsonObject& json, const StringBuffer& text) {
    LogNull silent;
    StringBuffer trimmed(text);
    trimmed.trim2();
    DataBuffer bytes;
    bytes.m_secure = text.getSecureBuf();
    if (!bytes.append(text)) return false;
    if (json.loadJson(bytes, silent)) return true;
    const char* const instead = trimmed.getSize() ? "{?}" : "{}";
    return json.load(instead, zvStrLen(instead), silent);
}

ClsJsonObject* parse(const StringBuffer& text) {
    ClsJsonObject* json = ClsJsonObject::createNewCls();
    if (!json || load(*json, text)) return json;
    json->decRefCount();
    return nullptr;
}

void release(ClsBase* object) {
    if (object) object->decRefCount();
}

ClsJsonObject* parseAttributes(const StringBuffer& text) {
    ClsJsonObject* json = parse(text);
    StringBuffer complete(text);
    complete.setSecureBuf(true);
    if (!json || !json->hasLosses() || !complete.replaceFirstOccurance(kBareName, kWithValue, false)) return json;
    release(json);
    return parse(complete);
}

}  // namespace

_clsCades::_clsCades() : m_signingAttributes(kDefaultAttributes) {
    m_signingAttributes.setSecureBuf(true);
    m_ocspResponses.m_ownsObjects = m_crls.m_ownsObjects = true;
}

_clsCades::~_clsCades() {
    release(m_parsedAttributes);
    release(m_cmsOptions);
    release(m_tsaHttp);
}

void _clsCades::get(const StringBuffer& property, XString& out) const {
    CritSecExitor lock(&m_optionsLock);
    out.setFromSbUtf8(property);
}

void _clsCades::put(StringBuffer& property, const XString& value) {
    CritSecExitor lock(&m_optionsLock);
    property.setString(value.getUtf8());
}

void _clsCades::get_SigningAttributes(XString& out) const { get(m_signingAttributes, out); }

void _clsCades::put_SigningAttributes(const XString& json) {
    CritSecExitor lock(&m_optionsLock);
    put(m_signingAttributes, json);
    release(std::exchange(m_parsedAttributes, nullptr));
}

ClsJsonObject* _clsCades::referenceSigningAttributes(LogBase& log) const {
    CritSecExitor lock(&m_optionsLock);
    if (!m_parsedAttributes) m_parsedAttributes = parseAttributes(m_signingAttributes);
    if (!m_parsedAttributes) return nullptr;
    const LogContextExitor context(log, "SigningAttributes");
    if (!jsonSettings::areReadable(*m_parsedAttributes, kAttributeSwitches, log) ||
        !jsonSettings::areNamesKnown(*m_parsedAttributes,
                                     {{"", kAttributeNames},
                                      {"policyId", " id hash hashAlg uri "},
                                      {"contentHint", " text oid "},
                                      Pkcs7::kTimestampNames},
                                     log))
        return nullptr;
    m_parsedAttributes->incRefCount();
    return m_parsedAttributes;
}

void _clsCades::get_CmsOptions(XString& out) const {
    CritSecExitor lock(&m_optionsLock);
    out.clear();
    LogNull silent;
    if (m_cmsOptions) m_cmsOptions->emitToSb(out.getUtf8Sb_rw(), silent);
}

void _clsCades::put_CmsOptions(const XString& json) {
    StringBuffer text(json.getUtf8());
    text.trim2();
    ClsJsonObject* options = text.getSize() ? parse(text) : nullptr;
    if (options) options->put_EmitCompact(false);
    CritSecExitor lock(&m_optionsLock);
    release(std::exchange(m_cmsOptions, options));
}

bool _clsCades::cmsOption(const char* name) const {
    CritSecExitor lock(&m_optionsLock);
    if (!m_cmsOptions) return false;
    LogNull silent;
    return m_cmsOptions->boolOf(name, silent);
}

bool _clsCades::areCmsOptionsReadable(LogBase& log) const {
    CritSecExitor lock(&m_optionsLock);
    const LogContextExitor context(log, "CmsOptions");
    if (!m_cmsOptions) return true;
    if (!jsonSettings::areNamesKnown(*m_cmsOptions, {{"", kCmsNames}}, log)) return false;
    for (const char* name : kCmsSwitches) {
        if (!jsonSettings::areReadable(*m_cmsOptions, {name}, log)) return false;
        if (jsonSettings::isOn(*m_cmsOptions, name) == cmsOption(name)) continue;
        log.LogData("setting", name);
        return failWith(log, "Here only true switches something on, not 1.");
    }
    return true;
}

bool _clsCades::get_CadesEpesEnabled() const {
    CritSecExitor lock(&m_optionsLock);
    return m_cadesEnabled && m_policyUri.getSize() && m_policyId.getSize();
}

void _clsCades::setTsaHttpObj(ClsBase& http) {
    http.incRefCount();
    ClsBase* old;
    {
        CritSecExitor lock(&m_optionsLock);
        old = std::exchange(m_tsaHttp, &http);
    }
    release(old);  // may close connections, which takes its time
}

ClsBase* _clsCades::referenceTsaHttp() const {
    CritSecExitor lock(&m_optionsLock);
    if (m_tsaHttp) m_tsaHttp->incRefCount();
    return m_tsaHttp;
}

bool _clsCades::isIcpBrasilPolicy() const {
    CritSecExitor lock(&m_optionsLock);
    return m_policyUri.containsSubstring(kIcpBrasil);
}

bool _clsCades::detectUseConstructedOctets() const {
    CritSecExitor lock(&m_optionsLock);
    return m_signingAttributes.containsSubstring(kIcpBrasil);
}

bool _clsCades::emitAlgorithmIdNull(LogBase& log) const {
    return !log.hasOption("OmitAlgorithmIdNull") && !cmsOption("OmitAlgorithmIdNull");
}
