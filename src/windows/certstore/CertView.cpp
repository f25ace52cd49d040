#include "windows/certstore/CertView.h"

#include "asn1/DistinguishedName.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

// ---- Names ----

std::string CertView::textOf(CERT_NAME_BLOB name) {
    auto convert = [&name](wchar_t* to, DWORD room) {
        return WinCrypt32::CertNameToStrW(WinCrypt32::kEncoding, &name, CERT_X500_NAME_STR, to, room);
    };
    std::wstring wide(convert(nullptr, 0) + 1, 0);
    convert(wide.data(), DWORD(wide.size()));
    std::string text = utf8Of(wide.c_str());
    const size_t state = text.find(", S=");
    return state == text.npos ? text : text.replace(state, 4, ", ST=");
}

static const char* oidOfPart(const char* part) {
    static const std::pair<const char*, const char*> kParts[] = {{"CN", szOID_COMMON_NAME},
                                                                 {"E", szOID_RSA_emailAddr},
                                                                 {"O", szOID_ORGANIZATION_NAME},
                                                                 {"OU", szOID_ORGANIZATIONAL_UNIT_NAME},
                                                                 {"L", szOID_LOCALITY_NAME},
                                                                 {"ST", szOID_STATE_OR_PROVINCE_NAME},
                                                                 {"S", szOID_STATE_OR_PROVINCE_NAME},
                                                                 {"C", szOID_COUNTRY_NAME},
                                                                 {"SERIALNUMBER", szOID_DEVICE_SERIAL_NUMBER}};
    for (const auto& [name, oid] : kParts) {
        if (!strcmp(name, part)) return oid;
    }
    return part;
}

bool CertView::hasPart(const BerSlice& name, const char* part, const char* value) {
    const char* oid = oidOfPart(part);
    for (const BerSlice& rdn : name) {
        for (const BerSlice& attribute : rdn) {
            StringBuffer text;
            if (!attribute.first().isOid(oid) || !attribute.part(1).getText(text)) continue;
            if (!value || (strcmp(part, "E") ? text.equals(value) : text.equalsIgnoreCase(value))) return true;
        }
    }
    return false;
}

bool CertView::readsWithoutTags(const BerSlice& name, const char* text) {
    LogNull quiet;
    StringBuffer own;
    DistinguishedName::nameToText(name, false, 0, own, quiet);
    return own.equals(text);
}

// ---- Fields ----

std::string CertView::serialHex() const {
    std::string hex;
    for (DWORD i = info().SerialNumber.cbData; i--;) {
        const BYTE octet = info().SerialNumber.pbData[i];
        for (const int digit : {octet >> 4, octet & 15}) hex += "0123456789abcdef"[digit];
    }
    return hex;
}

bool CertView::hasSerial(const char* hex) const {
    auto withoutSign = [](const char* digits) { return strncmp(digits, "00", 2) || !digits[2] ? digits : digits + 2; };
    return StringBuffer(withoutSign(hex)).equalsIgnoreCase(withoutSign(serialHex().c_str()));
}

bool CertView::isCurrent() const {
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    return CompareFileTime(&info().NotBefore, &now) <= 0 && CompareFileTime(&now, &info().NotAfter) <= 0;
}

bool CertView::getProperty(DWORD id, DataBuffer& out) const {
    return fetchSized(out, [&](BYTE* to, DWORD* size) {
        return WinCrypt32::CertGetCertificateContextProperty(m_context, id, to, size);
    });
}

// ---- Extensions ----

BerSlice CertView::extension(const char* oid) const {
    for (DWORD i = 0; i < info().cExtension; ++i) {
        if (!strcmp(info().rgExtension[i].pszObjId, oid)) return sliceOf(info().rgExtension[i].Value);
    }
    return {};
}

BerSlice CertView::subjectKeyId() const { return extension(szOID_SUBJECT_KEY_IDENTIFIER).as(BerSlice::kOctetString); }

BerSlice CertView::authorityKeyId() const {
    return extension(szOID_AUTHORITY_KEY_IDENTIFIER2).find(BerSlice::primitiveTag(0));
}

std::string CertView::rfc822Name() const {
    StringBuffer address;
    extension(szOID_SUBJECT_ALT_NAME2).find(BerSlice::primitiveTag(1)).getText(address);
    return trimmed(address.getString());
}

bool CertView::allowsEmail() const {
    const BerSlice usages = extension(szOID_ENHANCED_KEY_USAGE);
    for (const BerSlice& usage : usages) {
        if (usage.isOid(szOID_PKIX_KP_EMAIL_PROTECTION)) return true;
    }
    return !usages;
}

bool CertView::hasPolicy(const char* oid) const {
    for (const BerSlice& policy : extension(szOID_CERT_POLICIES)) {
        if (policy.first().isOid(oid)) return true;
    }
    return false;
}
