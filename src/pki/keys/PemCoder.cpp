#include "pki/keys/PemCoder.h"

#include "core/base/MethodCall.h"
#include "publickey/formats/PemBody.h"

static const char* findEither(const char* text, const char* preferred, const char* other) {
    const char* found = strstr(text, preferred);
    return found ? found : strstr(text, other);
}

bool PemCoder::loadPemSb(const StringBuffer& text, LogBase& log) {
    LogContextExitor context(log, "loadPemSb");
    auto fail = [&log](const char* message) { return failWith(log, message); };
    const char* begin = findEither(text.getString(), "-----BEGIN", "---- BEGIN");
    if (!begin) return fail("Invalid encapsulation boundary (1)");
    const char* end = findEither(text.getString(), "-----END", "---- END");
    if (!end) return fail("Invalid encapsulation boundary (3)");
    const char* label = begin + strlen("-----BEGIN");
    const char* labelEnd = *label ? findEither(++label, "-----", "----") : nullptr;
    if (!labelEnd) return fail("Invalid encapsulation boundary (2)");
    m_label.clear();
    m_label.appendN(label, static_cast<unsigned int>(labelEnd - label));
    m_label.trim2();
    const char* body = labelEnd + strcspn(labelEnd, "\r\n");
    if (!*body) return fail("Invalid encapsulation boundary (4)");
    body += strspn(body, "\r\n");
    if (end < body) return fail("Invalid PEM format. (5)");
    m_body.secureClear();
    const bool ok = m_body.appendN(body, static_cast<unsigned int>(end - body));
    m_body.trim2();
    return ok;
}

bool PemCoder::loadPemString(const XString& text, LogBase& log) {
    LogContextExitor context(log, "loadPemString");
    return loadPemSb(secret(text).getUtf8Sb(), log);
}

bool PemCoder::loadPemFile(const XString& path, LogBase& log) {
    LogContextExitor context(log, "loadPemFile");
    StringBuffer text;
    text.setSecureBuf(true);
    return text.loadFromFile(path, &log) && loadPemSb(text, log);
}

void PemCoder::get_EncapsulationBoundaryMsg(XString& out) const { out.setFromSbUtf8(m_label); }

bool PemCoder::getPemBody(DataBuffer& out) const { return PemBody::getData(m_body, out); }

bool PemCoder::isOpenSshEncrypted() const {
    StringBuffer type;
    return PemBody::getHeaderField(m_body, "Proc-Type", type) && type.containsSubstringNoCase("ENCRYPTED");
}

void PemCoder::get_EncryptAlgorithm(XString& out) const {
    DataBuffer iv;
    PemBody::getDekInfo(m_body, emptiedText(out), iv);
}

void PemCoder::get_IV(DataBuffer& out) const {
    StringBuffer algorithm;
    PemBody::getDekInfo(m_body, algorithm, out);
}
