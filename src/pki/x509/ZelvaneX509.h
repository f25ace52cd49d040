#pragma once

#include "asn1/BerSlice.h"
#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"

class _zvPublicKey;
class Asn1;
class ClsXml;
class ExtPtrArraySb;
class LogBase;
class StringBuffer;
class SystemCerts;
class XString;
class ZelvaneSysTime;

// One X.509 certificate: its DER, and where the fields lie in it. A field is read when somebody asks for it.
//
// - It is loaded once, before it is shared. Nothing changes afterwards, so any number of threads read it without a
//   lock.
// - Results tell whether the item is there. Outputs are replaced, unless a comment says that they are appended to.
// - Slices point into the certificate and are good as long as it lives; they are none for what it lacks.
class ZelvaneX509 : public RefCountedObject {
  public:
    static ZelvaneX509* createNewX509();  // with a count of 0; null when memory is short

    // ---- Loading. After a failure it is empty. ----
    // A certificate, or a PKCS #7 list of them. Of a list it takes the first, and adds all to the repository if there
    // is one.
    bool loadX509DerAlt(const unsigned char* data, unsigned int n, SystemCerts* repository, LogBase& log);
    bool loadX509Der(const DataBuffer& der, LogBase& log);

    // ---- The certificate as it came ----
    const DataBuffer& der() const { return m_der; }
    bool getCertDer(DataBuffer& out) const { return !m_der.empty() && out.append(m_der); }  // appends
    unsigned int getCertDerSize() const { return m_der.getSize(); }
    bool getXml(XString& out) const;  // in the XML form of Der
    bool saveXml(const char* path, LogBase& log) const;
    bool get_Sha1Thumbprint(DataBuffer& out) const;
    bool get_Sha1ThumbprintX(XString& out) const;                       // appends it in hexadecimal
    bool getCertHash(int hashId, DataBuffer& out, LogBase& log) const;  // of the part that is signed
    const BerSlice& serialNumber() const { return m_fields.serial; }
    const BerSlice& issuerName() const { return m_fields.issuer; }
    const BerSlice& subjectName() const { return m_fields.subject; }
    const BerSlice& publicKeyInfo() const { return m_fields.keyInfo; }

    // ---- Fields ----
    enum Bound { kFrom, kTo };             // of the time in which it is valid
    bool get_Version(XString& out) const;  // "3"; false for the first version, which doesn't say it
    // In hexadecimal, with the sign octet where there is one. The first appends.
    bool get_SerialNumber(XString& out) const;
    bool get_SubjectSerial(XString& out) const;
    bool get_Signature(XString& out) const;           // the algorithm's identifier inside the signed part,
    bool get_SignatureAlgorithm(XString& out) const;  // and beside the signature
    bool get_SignatureValue(DataBuffer& out) const;
    bool get_Valid_To_or_From_UTC(Bound bound, ZelvaneSysTime& out, LogBase& log) const;
    bool isCertExpired(LogBase& log) const;  // also before its time, and when that can't be read

    // ---- The public key ----
    bool get_PublicKeyAlgorithm(XString& out) const;
    bool get_PublicKeyXml(XString& out) const;
    // RSA: the RSAPublicKey. DSA and EC: the SubjectPublicKeyInfo. Others, such as Ed25519: the bare bits.
    bool get_PublicKey(DataBuffer& out, LogBase& log) const;
    bool getPublicKeyBits(DataBuffer& out) const;               // the bare bits of any key, which OCSP hashes
    bool loadPublicKey(_zvPublicKey& out, LogBase& log) const;  // of every kind that the container knows
    bool hasSameKey(const ZelvaneX509& other) const;
    bool isKeyOf(const _zvPublicKey& key, LogBase& log) const;  // by its numbers; the key may be a private one
    bool getZelvaneKeyId64(StringBuffer& out, LogBase& log) const;
    // The hash of the SubjectPublicKeyInfo; appends.
    bool getSpkiFingerprint(const char* hashName, const char* encoding, XString& out, LogBase& log) const;
    // "sha256, base64, pin, pin, …"
    bool matchesPinSet(const XString& pinSet, LogBase& log) const;

    // ---- Names. The modes and options are those of DistinguishedName. ----
    enum Whose { kSubject, kIssuer };
    enum NameForm { kLabelled, kValuesOnly };  // "C=DE, CN=Jo", or "DE, Jo", by which certificates are looked up
    bool getDN(Whose whose, NameForm form, XString& out, LogBase& log, int mode = 0) const;
    bool getDN_reverseOrder(Whose whose, NameForm form, int mode, XString& out, LogBase& log) const;
    bool getDnJson(Whose whose, StringBuffer& out, LogBase& log) const;  // appends members, no braces
    Asn1* getDnAsn(Whose whose, LogBase& log) const;                     // the caller releases it
    // The first attribute with that dotted identifier.
    bool get_IssuerValue(const char* oid, XString& out, LogBase& log) const;
    bool get_SubjectValue(const char* oid, XString& out, LogBase& log) const;
    bool get_IssuerC(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.6", out, log); }
    bool get_IssuerS(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.8", out, log); }
    bool get_IssuerL(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.7", out, log); }
    bool get_IssuerO(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.10", out, log); }
    bool get_IssuerOU(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.11", out, log); }
    bool get_IssuerCN(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.3", out, log); }
    bool get_IssuerE(XString& out, LogBase& log) const { return get_IssuerValue("1.2.840.113549.1.9.1", out, log); }
    bool get_SubjectC(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.6", out, log); }
    bool get_SubjectS(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.8", out, log); }
    bool get_SubjectL(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.7", out, log); }
    bool get_SubjectO(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.10", out, log); }
    bool get_SubjectOU(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.11", out, log); }
    bool get_SubjectCN(XString& out, LogBase& log) const { return get_SubjectValue("2.5.4.3", out, log); }
    bool get_SubjectE(XString& out, LogBase& log) const { return get_SubjectValue("1.2.840.113549.1.9.1", out, log); }
    bool get_IssuerSerial(XString& out, LogBase& log) const { return get_IssuerValue("2.5.4.5", out, log); }

    // ---- Extensions, by their dotted identifiers ----
    // The OCTET STRING of one in a SEQUENCE of extensions, such as revocation lists and OCSP replies have too.
    static BerSlice findExtension(const BerSlice& extensions, const char* oid);
    BerSlice extension(const char* oid) const { return extensionOctets(oid).encapsulated(); }
    bool hasExtension(const char* oid) const { return bool(extensionOctets(oid)); }
    bool hasCriticalExtensionBeside(const char* const* knownOids) const;  // the list ends with null
    bool hasRepeatedExtension() const;  // which is forbidden, since readers would differ in which one they believe
    bool getExtensionDerDataByOid(const char* oid, DataBuffer& out) const;
    bool getExtensionAsnXmlByOid(const char* oid, StringBuffer& out, LogBase& log) const;
    bool getExtensionTextByOid(const char* oid, StringBuffer& out) const;  // appends the octets
    // In base64.
    bool getSubjectKeyIdentifier(StringBuffer& out, LogBase& log) const;
    bool getAuthorityKeyIdentifier(StringBuffer& out, LogBase& log) const;
    BerSlice authorityKeyId() const;
    int keyUsage() const;  // the first octet of the bits; -1 without the extension
    bool hasExtendedKeyUsage(const char* oid) const;

    // ---- Alternative names ----
    bool getSubjectAlternativeNameXml(XString& out, LogBase& log) const;
    bool getRfc822Name(XString& out, LogBase& log) const;    // joined by commas
    bool getEmailAddress(XString& out, LogBase& log) const;  // the subject's; without one, getRfc822Name
    // These append new strings to the list, which should own them. The first gives what getEmailAddress joins.
    bool getEmailAddresses(ExtPtrArraySb& addresses, LogBase& log) const;
    // The host names, and the IP addresses as "192.0.2.1" or as eight groups, "2001:db8:0:0:0:0:0:1".
    bool getDnsNames(ExtPtrArraySb& names) const;
    // The same apart, for whoever mustn't take a host name that reads like an address for one.
    bool getDnsNames(ExtPtrArraySb& hosts, ExtPtrArraySb& addresses) const;
    // One of those addresses, from its entry in a list of alternative names.
    static bool appendIpAddress(const BerSlice& name, StringBuffer& text);

    // ---- Relations. The first four go by names and identifiers, and prove nothing. ----
    bool isIssuerSelf(LogBase& log) const;
    // The same, unless it is a link between two keys of one authority, which signs the new one with the old.
    bool isRoot(LogBase& log) const;
    bool isIssuedBy(const ZelvaneX509& candidate, LogBase& log) const;
    bool matchesIssuerCnAndSerial(const char* issuerCN, const char* serialHex, LogBase& log) const;
    bool mayIssueCertificates(LogBase& log) const;
    bool isSignedBy(const ZelvaneX509& issuer, LogBase& log) const;  // the signature, and nothing else
    // The signature is the issuer's, and he may issue certificates. A self-issued certificate needs no issuer, and must
    // pass TrustedRoots, which any does while the application has activated none.
    bool verifyCertSignature(const ZelvaneX509* issuer, LogBase& log) const;

    // Adds what a vault keeps of a certificate as children of the element.
    bool toXmlInfo(ClsXml& node, LogBase& log) const;

  private:
    struct Fields {
        BerSlice signedPart, version, serial, innerAlgorithm, issuer, validity, subject, keyInfo, extensions;
        BerSlice algorithm, signature;
    };

    ZelvaneX509() = default;
    bool take(const BerSlice& certificate, LogBase& log);
    bool takeFirstOfList(const BerSlice& contentInfo, SystemCerts* repository, LogBase& log);
    const BerSlice& name(Whose whose) const { return whose == kSubject ? m_fields.subject : m_fields.issuer; }
    BerSlice extensionOctets(const char* oid) const { return findExtension(m_fields.extensions, oid); }
    bool passesAsRoot(const char* subjectDN, LogBase& log) const;

    DataBuffer m_der;
    Fields m_fields;
};
