#pragma once

#include <vector>

#include "core/strings/StringBuffer.h"
#include "xml/text/XmlCanon.h"

class DataBuffer;
class LogBase;
struct HashAlgorithm;

// The algorithms of XML signatures and their URIs. Hashes go by their ids in _zvHash.
namespace xmlsig {

constexpr char kNamespace[] = "http://www.w3.org/2000/09/xmldsig#";
constexpr char kEnveloped[] = "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
constexpr char kBase64[] = "http://www.w3.org/2000/09/xmldsig#base64";
constexpr char kExclusive[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
constexpr char kEbicsFragment[] = "xpointer(//*[@authenticate='true'])";
constexpr char kSortingBugNotice[] = "Will duplicate the XML canonicalization attribute sorting bug...";

enum class KeyKind { kRsa, kRsaPss, kDsa, kEcdsa, kHmac, kUnknown };

// Null for a hash that has none.
const char* digestUri(int hashId);
const char* signatureUri(KeyKind kind, int hashId);
bool refuseDigestMethod(const StringBuffer& name, LogBase& log);  // false
int hashOfDigestUri(const StringBuffer& uri);                     // 0 for what it doesn't know
int hashOfSignatureUri(const StringBuffer& uri);                  // likewise
KeyKind kindOfSignatureUri(const StringBuffer& uri);

const HashAlgorithm& algorithmOf(int hashId);  // of an id that a URI has given

// All replace `out`.
bool digest64(const void* data, unsigned int n, int hashId, StringBuffer& out);
bool digest64OfFile(const XString& path, int hashId, StringBuffer& out, bool& opened, LogBase& log);
bool hmac(const StringBuffer& text, const DataBuffer& key, int hashId, DataBuffer& out);
bool decodeBase64(const StringBuffer& text, DataBuffer& out);

// A canonicalisation with its settings.
struct Canonicalization {
    XmlCanon::Method method = XmlCanon::kInclusive;
    bool withComments = false;
    bool formerForm = false;
    bool attrSortingBug = false;
    bool emitNsDecls = true;
    StringBuffer prefixList;

    // False, with the reason in the log, for what isn't known.
    bool setUri(const StringBuffer& uri, LogBase& log);
    bool setName(const StringBuffer& name, LogBase& log);  // "EXCL_C14N", "C14N_11_WithComments"; an empty one: "C14N"
    bool isExclusive() const { return method == XmlCanon::kExclusive; }
    const char* uri() const;
    // Appends the element with that id, else the one at the offset, else the whole text.
    bool apply(const StringBuffer& text, const char* id, unsigned int offset, StringBuffer& out, LogBase& log,
               const std::vector<XmlCanon::Extent>& leftOut = {}, XmlCanon::Drain* drain = nullptr) const;
};

}  // namespace xmlsig
