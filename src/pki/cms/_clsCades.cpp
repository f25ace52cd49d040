/*
 * Stores the signing options and answers what they mean. SigningAttributes is kept as the text
 * that was put and parsed on first use into a document that is shared until the next put;
 * CmsOptions is parsed when it is put, and only the document is kept. The texts and documents are
 * reached under m_optionsLock. An object that leaves has a reference added under that lock, so a
 * put on another thread can't free it while the caller still uses it.
 */
#include "pki/cms/_clsCades.h"

#include <utility>

#include "core/base/CritSecExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/cms/Pkcs7.h"

namespace {

// No valid JSON, but callers have copied it and added to it: the name without a value means 1.
const char kDefaultAttributes[] = R"({ "contentType": 1, "signingTime", "messageDigest": 1 })";
const char kBareName[] = R"("signingTime",)", kWithValue[] = R"("signingTime": 1,)";
const char kIcpBrasil[] = "icpbrasil";

// Whatever the lenient reader makes of the text.
ClsJsonObject* parse(const StringBuffer& text) {
    // Null comes back only when no object could be made. The result of loadJson is ignored, so a
    // text that can't be read still gives a document, possibly an empty one.
    ClsJsonObject* json = ClsJsonObject::createNewCls();
    LogNull silent;
    DataBuffer bytes;
    // The copy takes over the secure mark of the text, which may hold a password.
    bytes.m_secure = text.getSecureBuf();
    if (json && bytes.append(text)) json->loadJson(bytes, silent);
    return json;
}

void release(ClsBase* object) {
    if (object) object->decRefCount();
}

// The repair is made on a copy, so get_SigningAttributes still returns the text as it was put. The
// bare name followed by a comma becomes "signingTime": 1, and a text without that exact sequence
// is parsed unchanged.
ClsJsonObject* parseAttributes(const StringBuffer& text) {
    StringBuffer complete(text);
    complete.setSecureBuf(true);
    complete.replaceFirstOccurance(kBareName, kWithValue, false);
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
    // The lock is held over both steps, so no reader finds the new text beside the document of the
    // old one. put() takes the same lock again, so one thread must be able to hold it twice.
    put(m_signingAttributes, json);
    release(std::exchange(m_parsedAttributes, nullptr));
}

ClsJsonObject* _clsCades::referenceSigningAttributes(LogBase& log) const {
    CritSecExitor lock(&m_optionsLock);
    if (!m_parsedAttributes) m_parsedAttributes = parseAttributes(m_signingAttributes);
    if (!m_parsedAttributes) return nullptr;
    // A text with a colon that gives no members wasn't understood. An empty object, {}, has no
    // colon and passes without the warning.
    const bool isUnread = m_parsedAttributes->get_Size() == 0 && m_signingAttributes.containsChar(':');
    if (isUnread || m_parsedAttributes->hasLosses() ||
        jsonSettings::findUnknown(*m_parsedAttributes, {{"", kAttributeNames, " icpbrasil "}, Pkcs7::kTimestampNames})
            .getSize())
        log.LogData("warning", "SigningAttributes has settings that aren't known or can't be read: they are off.");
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
    // Blank text gives null, which switches all these options off and reads back as empty. Parsing
    // is done before the lock is taken, so other threads wait only for the exchange of pointers.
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

bool _clsCades::get_CadesEpesEnabled() const {
    CritSecExitor lock(&m_optionsLock);
    return m_cadesEnabled && m_policyUri.getSize() && m_policyId.getSize();
}

void _clsCades::setTsaHttpObj(ClsBase& http) {
    // The new reference is taken before the old one is given up, so that putting the same object
    // again can't destroy it in between.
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
    // Either place can switch the NULL off: an option of the log or a true in CmsOptions.
    return !log.hasOption("OmitAlgorithmIdNull") && !cmsOption("OmitAlgorithmIdNull");
}
