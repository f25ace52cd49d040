#pragma once

#include "core/strings/XString.h"
#include "pki/store/SystemCertsHolder.h"
#include "xmlsig/_clsXmlDSigBase.h"

class ClsBinData;
class ClsJsonObject;
class ClsPublicKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXml;
class ClsXmlCertVault;
class KeyInfoReader;
struct DSigReference;
struct SignatureValue;

// Verifies the XML signatures of a document, and adds time stamps to them. Most members mean the selected signature.
//
// What "true" says, and what it doesn't:
// - Once a public key is set for the signature, or an HMAC key, only these count. Without them, true means no more than
//   "signed by the key that the document names". GetCerts and GetPublicKey give that one first. No chain and no date is
//   checked, nor who made a time stamp; a vault adds certificates and restricts nothing.
// - Which elements are signed is told by ReferenceUri. ClsXml applies neither the attribute defaults of a DTD nor
//   entities that hold elements, and signatures do: read signed data from what CanonicalizeFragment or CanonicalizeXml
//   give.
//
// Keys and the data of external references outlive a load. No URL is ever fetched for a reference.
class ClsXmlDSig : public _clsXmlDSigBase, public SystemCertsHolder {
  public:
    ClsXmlDSig();
    ~ClsXmlDSig() override;
    static ClsXmlDSig* createNewCls();

    // ---- Loading; true also for a document without signatures. These are numbered level by level. ----
    bool LoadSignature(const XString& xml);
    bool LoadSignatureSb(const ClsStringBuilder& xml);
    bool LoadSignatureBd(const ClsBinData& bytes);
    int get_NumSignatures() const;
    int get_Selector() const { return m_selector; }
    void put_Selector(int index);  // the nearest that there is

    bool VerifySignature(bool verifyReferenceDigests);

    // ---- References ----
    int get_NumReferences();
    bool ReferenceUri(int index, XString& out);
    bool IsReferenceExternal(int index);
    bool VerifyReferenceDigest(int index);
    int get_RefFailReason() const { return m_refFailReason; }  // a SignedText::Reason

    // ---- Data outside the document, for the references 0 to 100: as it is, or in canonical form already. ----
    bool SetRefDataFile(int index, const XString& path);
    bool SetRefDataBd(int index, const ClsBinData& data);
    bool SetRefDataSb(int index, const ClsStringBuilder& text, const XString& charset);
    void get_ExternalRefDirs(XString& out) const;
    void put_ExternalRefDirs(const XString& dirs);
    bool get_IgnoreExternalRefs() const { return m_ignoreExternalRefs; }
    void put_IgnoreExternalRefs(bool ignore) { m_ignoreExternalRefs = ignore; }

    // ---- Keys ----
    bool SetPublicKey(ClsPublicKey& key);
    bool UseCertVault(ClsXmlCertVault& vault);
    ClsXml* GetKeyInfo();
    ClsPublicKey* GetPublicKey();
    bool GetCerts(ClsStringArray& out);  // appends

    // ---- XAdES time stamps. VerifySignature checks one under the option "VerifyEncapsulatedTimeStamp". ----
    bool HasEncapsulatedTimeStamp();
    bool AddEncapsulatedTimeStamp(ClsJsonObject& options, ClsStringBuilder& out);  // the loaded document gets none

    // ---- Any XML ----
    bool CanonicalizeXml(const XString& xml, const XString& method, bool withComments, XString& out);
    bool CanonicalizeFragment(const XString& xml, const XString& id, const XString& method, const XString& prefixList,
                              bool withComments, XString& out);
    bool get_WithComments() const { return m_withComments; }  // has no effect
    void put_WithComments(bool on) { m_withComments = on; }

    // ---- For the generator ----
    bool load(StringBuffer& text, LogBase& log);  // takes the text over
    bool selectSignatureAt(unsigned int offset);
    bool addEncapsulatedTimeStamp(ClsJsonObject& options, StringBuffer& out, LogBase& log);

  private:
    struct State;
    struct SignedInfo;
    class Call;

    bool loadText(const StringBuffer& xml);
    int selected() const;  // its element
    bool checkDocument(LogBase& log) const;
    bool canonicalizeSignedInfo(bool formerForm, StringBuffer& out, LogBase& log) const;
    const SignedInfo& signedInfo(LogBase& log);
    bool verifySignature(bool verifyReferenceDigests);
    bool readSignatureValue(SignatureValue& signature, LogBase& log);
    bool verifySignatureValue(const SignatureValue& signature);
    bool readKeyInfoForCaller(KeyInfoReader& keys);

    const DSigReference* getReference(int index);
    bool verifyAllReferences();
    bool verifyReferenceDigest(int index, bool& externalMissing);
    int verifyReferenceDigest2(int index, bool& externalMissing);
    bool retryReferenceDigest(int index);
    int digestExternal(int index, const DSigReference& reference, const StringBuffer& uri, StringBuffer& out,
                       bool& missing);
    bool setExternalData(int index, const DataBuffer* bytes, const XString* path);

    bool hasEncapsulatedTimeStamp();
    bool verifyEncapsulatedTimeStamp();
    bool giveSignatureValueAnId(LogBase& log);

    State* m_state;  // owned; null when memory was short, and then there is no object
    int m_selector = 0;
    int m_refFailReason = 0;
    bool m_withComments = false;
    bool m_ignoreExternalRefs = false;
    XString m_externalRefDirs;
};
