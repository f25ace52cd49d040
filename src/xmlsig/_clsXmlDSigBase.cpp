/*
 * Keeps what signing and verifying both need: the HMAC key, random IDs, and the quirks that
 * detectSpecial derives from marker strings in a document. Those flags steer later work, so
 * detection has to run before the code that reads them.
 */
#include "xmlsig/_clsXmlDSigBase.h"

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/text/CharsetNaming.h"
#include "crypto/random/ZelvaneRand.h"
#include "xmlsig/XmlSigAlgorithms.h"
#include "xmlsig/XmlSigHosts.h"

void _clsXmlDSigBase::SetHttpObj(ClsBase& http) {
    MethodCall call(*this, "SetHttpObj");
    setTsaHttpObj(http);
}

// To text, less than three letters are the ANSI code page. Here they mean base64, as all names do that mean nothing.
static bool isCharset(const XString& encoding) {
    StringBuffer name(encoding.getUtf8());
    return !_clsEncode::parseEncodingName(encoding.getUtf8()) && CharsetNaming::GetCodePage(name) && name.getSize() > 2;
}

bool _clsXmlDSigBase::SetHmacKey(const XString& key, const XString& encoding) {
    MethodCall call(*this, "SetHmacKey");
    m_hmacKey.secureClear();
    m_wantsHmac = !key.isEmpty();
    const bool decoded = isCharset(encoding) ? _clsEncode::decodeKey(secret(key), encoding, m_hmacKey, m_log)
                                             : _clsEncode(encoding).decodeExactly(secret(key), m_hmacKey, m_log);
    // Without the second test, a key text that decodes to no bytes would count as success and
    // leave an empty key.
    if (decoded && !(m_wantsHmac && m_hmacKey.empty())) return true;
    m_hmacKey.secureClear();
    return failWith(m_log, "The HMAC key cannot be decoded with that encoding.");
}

void _clsXmlDSigBase::genRandomId(StringBuffer& out) {
    for (int group = 0; group < 4; ++group) {
        if (group) out.appendChar('-');
        out.append(ZelvaneRand::randomInt(1000, 9998));
    }
}

void _clsXmlDSigBase::detectSpecial(const StringBuffer& text, LogBase& log) {
    const XmlSigHosts& hosts = XmlSigHosts::table();
    const auto has = [&](const char* marker) { return mentions(text, marker); };
    // Starts from no quirks, so nothing carries over from an earlier document. m_certDnFormat lies
    // outside XmlSigQuirks and keeps its value here unless the Peru case sets it.
    static_cast<XmlSigQuirks&>(*this) = {};
    // The first marker found decides: a text with both the Chilean and the Peruvian marker gets
    // m_dtePreprocess alone. The SignedDoc test below stands apart and can add to each case.
    if (has(hosts.chileTax)) {
        m_dtePreprocess = true;
    } else if (has("urn:sunat:names:specification:ubl:peru")) {
        m_peruUblDocument = true;
        m_certDnFormat = 3;
    } else if (has(hosts.polishFinanceApplications) || has(hosts.polishFinance) || has("urn:hl7-org:") ||
               has(hosts.italianHealthRecords) || has(hosts.polishRegistry)) {
        m_attrSortingBug = true;
    } else if (has(hosts.polishHealthInformation)) {
        m_attrSortingBug = m_attrSortingBugAlways = true;
    } else if (has("urn:cma:stp:xsd:stp")) {
        m_cmaStpDocument = true;
    } else {
        m_dodaFragment = has(hosts.mexicoTax) && has("<doda>");
    }
    if (m_attrSortingBug) log.LogInfo(xmlsig::kSortingBugNotice);
    m_skXmlSignedDoc = has("<SignedDoc ") && has("SK-XML");
}
