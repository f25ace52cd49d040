/*
 * Translates between hash ids, key kinds or canonicalisation methods and the URIs that name them
 * in XML signatures, and runs the digests, MACs and canonicalisations themselves. Two tables drive
 * it: kHashes, searched by id or by name, and kMethods, searched by a characteristic part of the
 * URI. A URI to be written comes straight from a table, while one that is read is recognised by
 * parts of it. A Canonicalization gets its method from setUri or setName, and apply copies its
 * settings into an XmlCanon that lives for that one call.
 */
#include "xmlsig/XmlSigAlgorithms.h"

#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/strings/names/Spelling.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"

namespace xmlsig {
namespace {

#define W3 "http://www.w3.org/"
#define MORE W3 "2001/04/xmldsig-more#"
#define MORE2 W3 "2007/05/xmldsig-more#"
#define DSIG W3 "2000/09/xmldsig#"
#define DSIG11 W3 "2009/xmldsig11#"

// Those without URIs are only verified.
const struct Hash {
    int id;
    const char* name;
    const HashAlgorithm& algorithm;
    const char* digest;
    // The entries must keep the order of the enumerators, from kRsa to kHmac. Those not given are
    // null, and signatureUri hands that on for a combination without a URI.
    const char* signatures[5];  // by KeyKind
} kHashes[] = {
    {_zvHash::idSha256,
     "sha256",
     kSha256,
     W3 "2001/04/xmlenc#sha256",
     {MORE "rsa-sha256", MORE2 "sha256-rsa-MGF1", DSIG11 "dsa-sha256", MORE "ecdsa-sha256", MORE "hmac-sha256"}},
    {_zvHash::idSha1,
     "sha1",
     kSha1,
     DSIG "sha1",
     {DSIG "rsa-sha1", MORE2 "sha1-rsa-MGF1", DSIG "dsa-sha1", MORE "ecdsa-sha1", DSIG "hmac-sha1"}},
    {_zvHash::idSha384,
     "sha384",
     kSha384,
     MORE "sha384",
     {MORE "rsa-sha384", MORE2 "sha384-rsa-MGF1", nullptr, MORE "ecdsa-sha384", MORE "hmac-sha384"}},
    {_zvHash::idSha512,
     "sha512",
     kSha512,
     W3 "2001/04/xmlenc#sha512",
     {MORE "rsa-sha512", MORE2 "sha512-rsa-MGF1", nullptr, MORE "ecdsa-sha512", MORE "hmac-sha512"}},
    {_zvHash::idRipemd160,
     "ripemd160",
     kRipemd160,
     W3 "2001/04/xmlenc#ripemd160",
     {MORE "rsa-ripemd160", MORE2 "ripemd160-rsa-MGF1", nullptr, MORE2 "ecdsa-ripemd160", MORE "hmac-ripemd160"}},
    {_zvHash::idSha224,
     "sha224",
     kSha224,
     MORE "sha224",
     {MORE "rsa-sha224", MORE2 "sha224-rsa-MGF1", nullptr, MORE "ecdsa-sha224", MORE "hmac-sha224"}},
    {_zvHash::idRipemd128, "ripemd128", kRipemd128, nullptr, {}},
    {_zvHash::idMd5,
     "md5",
     kMd5,
     MORE "md5",
     {MORE "rsa-md5", MORE2 "md5-rsa-MGF1", nullptr, nullptr, MORE "hmac-md5"}},
    {_zvHash::idMd2, "md2", kMd2, nullptr, {}},
};

const Hash* find(int id) {
    for (const Hash& hash : kHashes) {
        if (hash.id == id) return &hash;
    }
    return nullptr;
}

}  // namespace

const char* digestUri(int hashId) { return find(hashId) ? find(hashId)->digest : nullptr; }

const char* signatureUri(KeyKind kind, int hashId) {
    // kUnknown has to be ruled out before the access, as its value 5 lies just behind the last of
    // the five entries.
    return find(hashId) && kind != KeyKind::kUnknown ? find(hashId)->signatures[static_cast<int>(kind)] : nullptr;
}

bool refuseDigestMethod(const StringBuffer& name, LogBase& log) {
    failWithName(log, name.getString(), "digest method of XML signatures");
    log.LogDataSb("digestMethod", name);
    return failWith(log, "Unsupported digest method");
}

int hashOfDigestUri(const StringBuffer& uri) {
    // Only what follows the last '#' is compared, without regard to case or outer blanks. A text
    // without '#' is taken as a bare name, so "SHA256" gives idSha256 too.
    const char* sharp = strrchr(uri.getString(), '#');
    StringBuffer name(sharp ? sharp + 1 : uri.getString());
    name.trim2();
    for (const Hash& hash : kHashes) {
        // Rows without a digest URI are passed over: "md2" gives idNone although the table has
        // that hash.
        if (hash.digest && name.equalsIgnoreCase(hash.name)) return hash.id;
    }
    return _zvHash::idNone;
}

int hashOfSignatureUri(const StringBuffer& uri) {
    for (const Hash& hash : kHashes) {
        // The hash stands behind '-' in "#rsa-sha256" and behind '#' in "#sha256-rsa-MGF1". What
        // follows the name isn't looked at, which works as long as no name in the table is the
        // beginning of another. Rows without signature URIs take part, so "#rsa-md2" gives idMd2.
        for (const char* before : {"-", "#"}) {
            StringBuffer marker(before);
            if (marker.append(hash.name) && uri.containsSubstring(marker.getString())) return hash.id;
        }
    }
    return _zvHash::idNone;
}

KeyKind kindOfSignatureUri(const StringBuffer& uri) {
    const auto has = [&](const char* marker) { return uri.containsSubstring(marker); };
    // The markers include the character before the name. Without the '#', "dsa-" would also be
    // found in "#ecdsa-sha256".
    if (has("#dsa-")) return KeyKind::kDsa;
    if (has("#rsa-") || has("-rsa-") || has("/rsa-")) return has("MGF1") ? KeyKind::kRsaPss : KeyKind::kRsa;
    return has("#hmac-") ? KeyKind::kHmac : has("#ecdsa-") ? KeyKind::kEcdsa : KeyKind::kUnknown;
}

// The id must have a row in kHashes, for the pointer is used without a test. A caller has to sort
// out idNone before.
const HashAlgorithm& algorithmOf(int hashId) { return find(hashId)->algorithm; }

bool digest64(const void* data, unsigned int n, int hashId, StringBuffer& out) {
    Digest digest;
    _zvHash::doHash(data, n, hashId, digest);
    // Cleared only after hashing, so `data` may lie in `out` itself.
    out.clear();
    return ContentCoding::encodeBase64_noCrLf(digest.bytes, _zvHash::hashLen(hashId), out);
}

bool digest64OfFile(const XString& path, int hashId, StringBuffer& out, bool& opened, LogBase& log) {
    _zvFileDataSource file;
    DataBuffer digest;
    out.clear();
    // Tells the two kinds of failure apart: if the result is false and `opened` is true, the file
    // was there but reading, hashing or encoding it failed.
    opened = file.openDataSourceFile(path, log);
    return opened && _zvHash::hashDataSource(file, hashId, nullptr, digest, nullptr, log) &&
           ContentCoding::encodeBase64_noCrLf(digest.getData2(), digest.getSize(), out);
}

bool hmac(const StringBuffer& text, const DataBuffer& key, int hashId, DataBuffer& out) {
    const Hash* hash = find(hashId);
    if (!hash) return false;
    HmacState state(hash->algorithm, key.getData2(), key.getSize());
    state.add(text.getString(), text.getSize());
    Digest mac;
    state.finish(mac);
    out.clear();
    // The MAC is complete before `out` is cleared, so `out` may be the buffer that held the key.
    // Only the first digestSize bytes of `mac` belong to the result.
    return out.append(mac.bytes, hash->algorithm.digestSize);
}

bool decodeBase64(const StringBuffer& text, DataBuffer& out) {
    out.clear();
    return ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), out);
}

// setUri takes the first row whose mark occurs in the URI, so no mark may occur in the URIs of
// another row. The unqualified kExclusive below is the URI from the header, not the method.
static constexpr struct {
    XmlCanon::Method method;
    const char* uri;
    const char* withComments;
    const char* mark;
} kMethods[] = {{XmlCanon::kInclusive, W3 "TR/2001/REC-xml-c14n-20010315",
                 W3 "TR/2001/REC-xml-c14n-20010315#WithComments", "xml-c14n-20010315"},
                {XmlCanon::kInclusive11, W3 "2006/12/xml-c14n11", W3 "2006/12/xml-c14n11#WithComments", "xml-c14n11"},
                {XmlCanon::kExclusive, kExclusive, W3 "2001/10/xml-exc-c14n#WithComments", "xml-exc-c14n"}};

static constexpr Spelling::Word kNames[] = {
    {"", XmlCanon::kInclusive},
    {"c14n", XmlCanon::kInclusive},
    {"c14n 1.0", XmlCanon::kInclusive},
    {"1.0", XmlCanon::kInclusive},
    {"inclusive", XmlCanon::kInclusive},
    {"c14n 1.1", XmlCanon::kInclusive11},
    {"c14n v1.1", XmlCanon::kInclusive11},
    {"xml c14n 1.1", XmlCanon::kInclusive11},
    {"1.1", XmlCanon::kInclusive11},
    {"excl c14n", XmlCanon::kExclusive},
    {"exc c14n", XmlCanon::kExclusive},
    {"exclusive c14n", XmlCanon::kExclusive},
    {"exclusive", XmlCanon::kExclusive},
};

static bool unknownMethod(const StringBuffer& text, LogBase& log) {
    log.LogError("This canonicalization method isn't known. The names are C14N, C14N_11 and EXCL_C14N.");
    log.LogDataSb("canonicalizationMethod", text);
    return false;
}

bool Canonicalization::setUri(const StringBuffer& uri, LogBase& log) {
    for (const auto& known : kMethods) {
        const char* mark = uri.findSubstr(known.mark);
        if (!mark) continue;
        // The rest may be empty, "#" or "#WithComments"; the exclusive URI, for one, ends in "#".
        // With another rest the call fails after `method` has been set, so a failed call can leave
        // the object changed.
        StringBuffer rest(mark + strlen(known.mark));
        rest.trim2();
        method = known.method;
        withComments = rest.equalsIgnoreCase("#WithComments");
        return withComments || !rest.getSize() || rest.equals("#") || unknownMethod(uri, log);
    }
    return unknownMethod(uri, log);
}

bool Canonicalization::setName(const StringBuffer& name, LogBase& log) {
    // A caller may pass a URI in place of a name; "xml-" is what tells them apart.
    if (name.containsSubstringNoCase("xml-")) return setUri(name, log);
    Spelling spelling(name.getString());
    // Taken off first, so that kNames needs no second entry for each name.
    withComments = spelling.take("withcomments");
    // 0 means not found here, so no method listed in kNames may have the value 0.
    const int found = spelling.find(kNames, 0);
    if (!found) return unknownMethod(name, log);
    method = static_cast<XmlCanon::Method>(found);
    return true;
}

const char* Canonicalization::uri() const {
    // The search has no end test: `method` must have a row in kMethods, and a new method needs one
    // before it gets here.
    const auto* known = kMethods;
    while (known->method != method) ++known;
    return withComments ? known->withComments : known->uri;
}

bool Canonicalization::apply(const StringBuffer& text, const char* id, unsigned int offset, StringBuffer& out,
                             LogBase& log, const std::vector<XmlCanon::Extent>& leftOut, XmlCanon::Drain* drain) const {
    constexpr char kBlanks[] = " \t\r\n";
    XmlCanon canon;
    canon.m_method = method;
    canon.m_withComments = withComments;
    canon.m_formerForm = formerForm;
    canon.m_attrSortingBug = attrSortingBug;
    canon.m_emitNsDecls = emitNsDecls;
    // XmlCanon gets bare pointers, so the extents and the drain must live until xmlCanonicalize
    // returns.
    canon.m_leftOut = leftOut.data();
    canon.m_numLeftOut = leftOut.size();
    canon.m_drain = drain;
    if (attrSortingBug) log.LogInfo(kSortingBugNotice);
    // The condition itself steps over blanks and ends the loop at the closing zero. After it, at
    // least one character of a prefix is there, so every turn moves on: "ds  xs" gives "ds", then
    // "xs".
    for (const char* p = prefixList.getString(); *(p += strspn(p, kBlanks));) {
        StringBuffer prefix;
        const auto size = static_cast<unsigned int>(strcspn(p, kBlanks));
        if (!prefix.appendN(p, size) || !canon.m_inclusivePrefixes.appendString(prefix.getString())) return false;
        p += size;
    }
    return canon.xmlCanonicalize(text, id, offset, out, log);
}

}  // namespace xmlsig
