#pragma once

class Asn1;
class BerSlice;
class DataBuffer;
class LogBase;
class StringBuffer;
class TreeNode;

// An X.500 name in the XML form of Der, which may be part of a larger document, such as a certificate request; and what
// is done with names as text.
class DistinguishedName {
  public:
    DistinguishedName() : DistinguishedName(nullptr) {}  // an empty name
    // Keeps the element's document alive. Null: an empty name.
    explicit DistinguishedName(TreeNode* name);
    ~DistinguishedName();
    DistinguishedName(const DistinguishedName&) = delete;
    DistinguishedName& operator=(const DistinguishedName&) = delete;

    // Replaces the name, which is empty after a failure.
    bool loadDnDer(const DataBuffer& der, LogBase& log);
    bool toDnXml(StringBuffer& out) const;                   // appends
    void toDnString(StringBuffer& out, LogBase& log) const;  // appends it as certificates show it, 101 RDNs at most

    // ---- Fields, by the dotted identifier of their attribute; the first one counts ----
    // The element with the value; null when there is none.
    TreeNode* getDnFieldXml(const char* oid, LogBase& log) const;
    bool getDnField(const char* oid, StringBuffer& out, LogBase& log) const;  // replaces `out`
    // `type` is the element's name, such as "printable"; null means "utf8". A new field goes to the end. An empty value
    // removes the field.
    bool setDnField(const char* oid, const char* type, const char* value, LogBase& log);
    bool removeDnField(const char* oid, LogBase& log);  // true when there is none

    // ---- Names as text, "CN=Test, O=Example Org, C=US" ----
    // A comma between double quotes or behind a backslash belongs to its value; quotes around a value are dropped,
    // backslashes stay. Components that can't be used are left out; syntax never makes an operation fail.

    // The RDNSequence, one RDN for each component in the order of the text. The node has one reference, the caller's.
    static Asn1* stringToAsn(const char* text, LogBase& log);
    static bool stringToDer(const char* text, DataBuffer& out, LogBase& log);  // replaces `out`
    // The value of the first component with exactly that name; replaces `out`.
    static bool getDnPart(const char* text, const char* name, StringBuffer& out);
    // CN, O, OU, L, ST and C in this order, as far as they are there: names that only differ in order, spacing or other
    // components have the same key. Replaces `out`; false when it is empty.
    static bool toZvCanonHashKey(const char* text, StringBuffer& out);
    // The text without the first "CN=", the first "ST=" and so on. Replaces `out`.
    static void removeDnTags(const char* text, StringBuffer& out);

    // ---- One RDN of a name in the XML form of Der, of which the first attribute is taken ----
    // Modes of labelling: 0 as usual; 1 and 2 write e-mail, serial number and title in hexadecimal, under their
    // identifiers; 3 writes title as "T". The log's options "DN_Lowercase" and "DN_NoSpaceAfterComma" count for text.
    // Appends; false, with a message, for what is no RDN.
    static bool appendToDN(const TreeNode& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log);
    // As a member of a JSON object, the one with that index.
    static bool appendToDnJson(const TreeNode& rdn, int index, int mode, StringBuffer& out, LogBase& log);
    // The text of an attribute's value.
    static void appendText(const TreeNode& value, StringBuffer& out);

    // ---- The same of DER ----
    static bool appendToDN(const BerSlice& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log);
    static bool appendToDnJson(const BerSlice& rdn, int index, int mode, StringBuffer& out, LogBase& log);
    // A whole Name; they replace `out`. Without tags it is the text that certificates are indexed by.
    static void nameToText(const BerSlice& name, bool withTags, int mode, StringBuffer& out, LogBase& log);
    static void nameToReversedText(const BerSlice& name, bool withTags, int mode, StringBuffer& out, LogBase& log);
    static void appendNameJson(const BerSlice& name, int mode, StringBuffer& out, LogBase& log);  // last RDN first
    // The text of the first attribute with that dotted identifier; replaces `out`.
    static bool getNameValue(const BerSlice& name, const char* oid, StringBuffer& out);

  private:
    void hold(TreeNode* name);

    TreeNode* m_name = nullptr;  // with a handle of ours; null when memory is short
};
