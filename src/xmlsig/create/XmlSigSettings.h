#pragma once

#include <deque>

#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

class _zvPublicKey;
class ClsCert;
class ClsPrivateKey;

// Something that a signature is to cover.
struct _xmlSigReference {
    enum Kind { kSameDocument, kEbics, kObject, kExternalFile, kExternalBytes, kExternalXml };
    bool isExternal() const { return m_kind >= kExternalFile; }

    Kind m_kind = kSameDocument;
    StringBuffer m_uri;  // an id without "#", empty for the whole document; or the URI of what is outside
    bool m_uriOmitted = false;
    StringBuffer m_id, m_refType;
    StringBuffer m_digestMethod, m_canonMethod, m_prefixList;
    StringBuffer m_transformsXml;  // the caller's own
    DataBuffer m_binaryData;
    StringBuffer m_textContent;  // XML, or the path of a file
};

struct _xmlSigObject {
    StringBuffer m_objectId, m_mimeType, m_encoding, m_content;
};

// What the application has asked of a ClsXmlDSigGen.
struct XmlSigSettings {
    enum LocationMod { kLastChild = 0, kBehind = 1, kBefore = 2 };
    struct Namespace {
        StringBuffer prefix, uri;
    };

    XmlSigSettings();
    ~XmlSigSettings();
    bool behaves(const char* keyword) const { return behaviors.containsSubstringNoCase(keyword); }
    bool usesPss() const { return signingAlg.containsSubstringNoCase("PSS"); }

    StringBuffer sigLocation;
    int sigLocationMod = kLastChild;
    StringBuffer sigId, sigValueId, signedInfoId, keyInfoId;
    StringBuffer sigNamespacePrefix{"ds"}, sigNamespaceUri{"http://www.w3.org/2000/09/xmldsig#"};
    StringBuffer incNamespacePrefix{"ec"}, incNamespaceUri{"http://www.w3.org/2001/10/xml-exc-c14n#"};
    StringBuffer signedInfoCanonAlg{"EXCL_C14N"}, signedInfoPrefixList;
    StringBuffer signedInfoDigestMethod{"sha256"}, signingAlg{"PKCS1-v1_5"};
    StringBuffer keyInfoType{"KeyValue"}, keyInfoKeyName, x509Type{"Certificate"}, customKeyInfoXml;
    StringBuffer behaviors;

    std::deque<_xmlSigReference> references;
    std::deque<_xmlSigObject> objects;
    std::deque<Namespace> extraNamespaces;
    ClsRef<ClsPrivateKey> privateKey;
    ClsRef<ClsCert> cert;
    bool compactRegistry = false;  // an object has named a registry that takes no white space
};

// What the receiver of one document expects, by the document itself and the behaviors.
struct XmlSigProfile {
    enum SerialForm { kDecimal, kHexUpper, kHexLower };

    bool colombian = false;
    bool basque = false;
    bool polishEHealth = false;
    bool localSigningTime = false;
    bool encodedNameOrder = false;  // the first RDN first
    int certDnFormat = 0;
    SerialForm serialForm = kDecimal;
};
