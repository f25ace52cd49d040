// The attributes of a key container. Those of the bag belong to PKCS #12, a floor above.

#include "core/base/Lasting.h"
#include "core/log/LogContextExitor.h"
#include "pki/pkcs/SafeBagAttributes.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/PemAttributeLines.h"

const SafeBagAttributes& _zvPublicKey::getBagAttrs() const {
    return m_bagAttrs ? *m_bagAttrs : lasting<SafeBagAttributes>();
}

SafeBagAttributes* _zvPublicKey::editBagAttrs() {
    if (!m_bagAttrs) m_bagAttrs = SafeBagAttributes::createNewObject();
    return m_bagAttrs;
}

bool _zvPublicKey::setBagAttrs(const SafeBagAttributes& attributes) {
    if (!m_bagAttrs && !attributes.hasSafeBagAttrs()) return true;
    return editBagAttrs() && m_bagAttrs->copySafeBagAttrsFrom(attributes);
}

void _zvPublicKey::clearAttributes() {
    deleteObject(m_bagAttrs);
    m_bagAttrs = nullptr;
    m_keyUsage = kNoKeyUsage;
}

bool _zvPublicKey::copyAttributes(const _zvPublicKey& other) {
    m_keyUsage = other.m_keyUsage;
    return !other.m_bagAttrs || setBagAttrs(*other.m_bagAttrs);
}

bool _zvPublicKey::setKeyAttributes(const char* text, LogBase& log) {
    if (!text) return true;
    LogContextExitor context(log, "setKeyAttributes");
    PemAttributeLines lines;
    if (!lines.open(text, "Key Attributes")) return false;
    for (StringBuffer name, value; lines.next(name, value);) {
        if (!name.equals("X509v3 Key Usage")) {
            log.LogError("Unrecognized PEM key attribute");
            log.LogDataSb("keyAttrName", name);
        } else if (value.getSize() && value.getSize() <= 2 && value.isHexidecimal()) {
            m_keyUsage = static_cast<int>(StringBuffer::hexValueUint32(value.getString()));
        }
    }
    return true;
}

bool _zvPublicKey::exportPemKeyAttributes(StringBuffer& out) const {
    if (m_keyUsage == kNoKeyUsage) return true;
    return out.append("Key Attributes\r\n    X509v3 Key Usage: ") &&
           out.appendHex(static_cast<unsigned int>(m_keyUsage), false, 2) && out.append("\r\n");
}
