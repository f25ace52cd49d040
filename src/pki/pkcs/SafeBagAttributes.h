#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

class Asn1;
class LogBase;
class XString;

// What travels with a certificate or a private key in a PKCS #12 file: its name, the id that pairs the two, and any
// other attribute. It is read and written as DER, as the "Bag Attributes" lines before a PEM block, and by name.
// The owner's lock covers it.
class SafeBagAttributes : public ZelvaneObject {
  public:
    static constexpr char kFriendlyNameOid[] = "1.2.840.113549.1.9.20";
    static constexpr char kLocalKeyIdOid[] = "1.2.840.113549.1.9.21";
    static constexpr char kStorageProviderOid[] = "1.3.6.1.4.1.311.17.1";
    static constexpr char kLocalKeySetOid[] = "1.3.6.1.4.1.311.17.2";
    static constexpr char kEnhancedKeyUsageOid[] = "1.3.6.1.4.1.311.17.3.9";

    SafeBagAttributes() { otherAttrs.m_ownsObjects = true; }
    static SafeBagAttributes* createNewObject();  // null when memory is short

    void clearBagAttrs();
    bool copySafeBagAttrsFrom(const SafeBagAttributes& other);
    bool hasSafeBagAttrs() const;
    void logSafeBagAttrs(LogBase& log) const;

    // ---- By name, in any case ----
    // "friendlyName" (also "keyContainerName" and "keyName"), "storageProvider", and "localKeyId" as a decimal number.
    bool getSafeBagAttribute(const XString& name, XString& value, LogBase& log) const;
    // The same, with "localKeyId" in the encoding; and "enhancedKeyUsage", names or OIDs between commas.
    bool setSafeBagAttribute(const XString& name, const XString& value, const XString& encoding, LogBase& log);

    // ---- Other attributes ----
    bool addMiscAttrOctets(const char* oid, const DataBuffer& value, LogBase& log);
    // An empty text and "<No Values>" give an attribute without values.
    bool addPemOidHexOctets(const char* oid, const StringBuffer& hexValue, LogBase& log);
    void removeMiscAttr(const char* oid);
    // Without it, Java sees no trusted certificate in a PKCS #12 file, but one of some key's chain.
    bool trustInJava(LogBase& log);
    // Appends a StringPair for each usage in the DER: its OID, and its name or the OID again.
    static bool decodedEnhancedKeyUsage(const DataBuffer& der, ExtPtrArray& pairs, LogBase& log);

    // ---- DER: these append to the SET of a bag ----
    bool addSafeBagAttrsToAsn(Asn1* attrSet, LogBase& log) const;
    static bool addBmpStrAttr(Asn1* attrSet, const char* oid, const StringBuffer& text);

    // ---- PEM ----
    // Adds what the text says from its line "Bag Attributes" up to the next block. Null is nothing to add.
    bool setBagAttributes(const char* text, LogBase& log);
    bool addPemNameValue(const StringBuffer& name, const StringBuffer& value, LogBase& log);
    // Appends the lines, if there are any. The storage provider isn't among them.
    bool exportPemBagAttributes(StringBuffer& out, LogBase& log) const;

    StringBuffer friendlyName;  // UTF-8, as the next
    StringBuffer storageProvider;
    DataBuffer localKeyId;
    // Each a whole attribute in the XML form of Der: "<sequence><oid>1.2.3</oid><set>…</set></sequence>".
    ExtPtrArraySb otherAttrs;

  private:
    bool setEnhancedKeyUsage(const StringBuffer& usages, LogBase& log);
    bool addMiscAttr(const char* oid, const char* setXml, LogBase& log);
};
