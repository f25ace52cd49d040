#pragma once

class Asn1;
class DataBuffer;
class LogBase;
class StringBuffer;
class TreeNode;

// X.500 names given as text, "CN=Test, O=Example Org, C=US": names and values between commas. A comma between double
// quotes or behind a backslash belongs to its value; quotes around a value are dropped, backslashes stay. Components
// that can't be used are left out; syntax never makes an operation fail.
class DistinguishedName {
  public:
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
};
