/*
 * Reads and writes the content type of plain bytes: load copies the octets of an OCTET STRING into
 * m_content, while createPkcs7Data works in place and leaves the finished ContentInfo in the
 * buffer that held the raw bytes.
 */
#include "pki/cms/Pkcs7_Data.h"

#include <zelvane/ZvSettings.h>

#include "asn1/Asn1.h"
#include "asn1/BerSlice.h"
#include "core/log/LogBase.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"

bool Pkcs7_Data::load(const BerSlice& octets, LogBase& log) {
    m_content.m_secure = true;  // in a PFX it may hold plain keys
    if (octets.asnClass() != Asn1::kUniversal || octets.tag() != Asn1::kOctetString || !octets.getOctets(m_content))
        return failWith(log, "PKCS7 Data -- contextSpecific child should be octets");
    log.LogInfo("PKCS7 Data");
    log.LogDataUint32("dataSize", m_content.getSize());
    return true;
}

bool Pkcs7_Data::createPkcs7Data(DataBuffer& bytes) {
    return DerFrame(bytes).wrapOctets(ZvSettings::m_usePkcsConstructedEncoding).wrapContentInfo(CmsOid::kData).finish();
}
