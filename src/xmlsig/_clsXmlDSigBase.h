#pragma once

#include "core/base/ClsBase.h"
#include "core/buffers/DataBuffer.h"
#include "pki/cms/_clsCades.h"

// What the documents of certain authorities and banks need to be treated differently in.
struct XmlSigQuirks {
    bool m_dtePreprocess = false;   // Chile: a signed Documento counts as if its DTE stood alone
    bool m_dodaFragment = false;    // Mexico: likewise the doda element
    bool m_cmaStpDocument = false;  // "the whole document" is its Document element
    bool m_peruUblDocument = false;
    bool m_skXmlSignedDoc = false;  // SignedInfo is canonicalised without namespace declarations
    bool m_attrSortingBug = false;  // attributes are sorted by their names as written
    bool m_attrSortingBugAlways = false;
    bool m_formerForm = false;  // signed when this library had a canonical form of its own
    // The next signatures came later, and the enveloped-signature transform, which should take away only its own, takes
    // them away, too.
    bool m_leavesOutFollowing = false;

    bool sortsByName() const { return m_attrSortingBug || m_attrSortingBugAlways; }
};

// What the verifier and the generator of XML signatures share.
class _clsXmlDSigBase : public ClsBase, public _clsCades, protected XmlSigQuirks {
  public:
    // The ClsHttp that fetches time stamps and revocation data.
    void SetHttpObj(ClsBase& http);
    bool SetHmacKey(const XString& key, const XString& encoding);  // an empty one takes the key away

    static void genRandomId(StringBuffer& out);  // appends "1234-5678-1234-5678"

  protected:
    _clsXmlDSigBase() { m_hmacKey.m_secure = true; }
    void detectSpecial(const StringBuffer& text, LogBase& log);

    int m_certDnFormat = 0;  // a mode of DistinguishedName
    DataBuffer m_hmacKey;
    bool m_wantsHmac = false;  // the caller has given a key, even if it didn't decode
};
