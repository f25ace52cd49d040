#pragma once

class AsnItem;
class ClsJsonObject;
class DataBuffer;
class ExtPtrArray;
class ExtPtrArrayRc;
class LogBase;
class StringBuffer;
class TreeNode;
class ZelvaneX509;

// DER to and from trees of AsnItem, and the XML form of ASN.1 in which certificates, messages and key stores are read:
//
//   <sequence><int>05</int><oid>1.2.840.113549.1.1.1</oid><octets>QUJD</octets></sequence>
//
// Integers and bits are hexadecimal, other octets base64. Readers search the text literally, so it has no white space
// between elements. Decoding stops at damage and then answers what came before it; nothing nests deeper than
// Asn1::kMostLevels.
class Der {
  public:
    // ---- Items ----
    // The first element; the caller deletes it. Null when there is none.
    static AsnItem* DecodeAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log);
    // Appends. False for items that signatures and digest infos don't have: other classes, strings in pieces.
    static bool EncodeAsn(const AsnItem& item, DataBuffer& out);
    static bool encode_sequence(const ExtPtrArray& items, DataBuffer& out);
    static bool encode_set(const ExtPtrArray& items, DataBuffer& out);  // in the order given
    static bool encode_sequence_ex(const ExtPtrArray& items, unsigned char identifier, DataBuffer& out);
    // A SET OF, sorted as DER wants it. All items must have the same tag.
    static bool encode_setof(const ExtPtrArray& items, DataBuffer& out);
    // Makes an element of what `out` has from `start` on: puts the identifier octet and the length in front of it.
    static bool insertHeader(DataBuffer& out, unsigned int start, unsigned char identifier);

    // ---- What RSA signatures sign: the hash with its algorithm ----
    // Appends. False for a hash without an identifier.
    static bool encodeDigestInfo(int hashId, bool withNull, const unsigned char* hash, unsigned int n, DataBuffer& out);
    // True only for exactly what encodeDigestInfo writes for some hash, which is then appended to `digest`: a reader
    // that overlooks a single bit lets signatures be forged.
    static bool readDigestInfo(const unsigned char* data, unsigned int n, int& hashId, DataBuffer& digest);

    // ---- The XML form ----
    // Replaces `out`. firstOnly: what follows the first element when that is constructed doesn't matter;
    // failOnBadHeader: false when an element's header is broken. Several elements become the parts of one sequence.
    // Contents above 256 octets go to extData as new DataBuffers, unless that is null.
    static bool der_to_xml(const DataBuffer& der, bool failOnBadHeader, bool firstOnly, StringBuffer& out,
                           ExtPtrArray* extData, LogBase& log);
    // The way back; `out` is replaced.
    static bool xml_to_der(const TreeNode& element, DataBuffer& out, LogBase& log);
    static bool xmlStrToDer(const StringBuffer& xml, DataBuffer& out, LogBase& log);
    // The text of a BMPString element; replaces `out`. False for any other element.
    static bool getBmpString(const TreeNode& element, StringBuffer& out);
    // Shows the structure of DER that can't be used, without its contents.
    static bool logDerAsXml(const DataBuffer& der, LogBase& log);

    // ---- OCSP ----
    // A responder's reply as JSON: "responseStatus", and for each certificate "response.cert[i].status" (0 good, 1
    // revoked, 2 unknown) with hashes, serial number and times. Answers the response status, 0 when all went well, or
    // -1 for what can't be read. The signature isn't checked.
    static int parseOcspReply(const DataBuffer& reply, ClsJsonObject& json, LogBase& log);
    // The same, and appends a ZelvaneX509 for each certificate that the responder has sent along.
    static int parseOcspReply(const DataBuffer& reply, ClsJsonObject& json, ExtPtrArrayRc* certs, LogBase& log);
    // Whether a reply may be believed: the issuer, or a responder whom he has named, has signed it, it is about that
    // serial number, has no other nonce than ours (if we sent one), and isn't out of date. A bare refusal, which says
    // nothing about a certificate, passes too.
    static bool verifyOcspReply(const DataBuffer& reply, const ZelvaneX509& issuer, const char* serialHex,
                                const DataBuffer& nonce, LogBase& log);

  private:
    static bool encodeItem(const AsnItem& item, DataBuffer& out, int level);
    static bool encodeParts(const ExtPtrArray& items, unsigned char identifier, DataBuffer& out, int level);
    static bool encodeSorted(const ExtPtrArray& items, DataBuffer& out, int level);
};
