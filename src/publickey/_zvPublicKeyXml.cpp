/*
 * Reads keys from XML, both the elements of XML signatures and some with roots of their own, and
 * writes them as one line. loadAnyXml parses the text and owns the tree, and readXml chooses a
 * reader by the root's local name. Values pass through readBytes, which wipes an element's text
 * after decoding, so presence has to be tested before a value is read. Writing goes through
 * KeyXmlWriter or, for EC keys, through writeEcc, which adds a curve attribute.
 */
#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/rsa_key.h"
#include "xml/tree/TreeInfo.h"
#include "xml/tree/TreeNode.h"

// ---- Reading: names count without their prefix, since signatures put keys into any namespace ----

static const char* localName(const TreeNode& element) {
    // "ds:Modulus" gives "Modulus". The result points into the element's own tag, so it is good
    // only while the tree lives.
    const char* colon = strchr(element.getTag(), ':');
    return colon ? colon + 1 : element.getTag();
}

static const TreeNode* childOf(const TreeNode& element, const char* name) {
    // Looks at direct children, not deeper, and takes the first match. Case counts.
    for (const TreeNode* child = element.getFirstChild(); child; child = child->getNextSibling())
        if (!strcmp(localName(*child), name)) return child;
    return nullptr;
}

// The document is ours and goes after this: nothing of a private key may stay in its memory.
static bool readBytes(const TreeNode* element, DataBuffer& out) {
    out.m_secure = true;
    out.secureClear();
    // A null element is allowed, so the result of childOf can be passed straight in.
    if (!element || !element->hasContent()) return false;
    const bool ok = element->decodeContentBase64(out);
    // The text is overwritten in place, also when decoding has failed. An element can therefore be
    // read only once.
    wipeMemory(const_cast<char*>(element->getContentPtr()), element->getContentSize());
    return ok && !out.empty();
}

static bool readNumber(const TreeNode& parent, const char* name, mp_int& out) {
    DataBuffer bytes;
    return readBytes(childOf(parent, name), bytes) &&
           ZelvaneMp::mpint_from_bytes(out, bytes.getData2(), static_cast<int>(bytes.getSize()));
}

// One that is there but can't be read counts: a private key mustn't pass for a public one.
static bool hasNumber(const TreeNode& parent, const char* name) {
    // This looks without decoding, as decoding through readBytes would wipe the text that
    // readNumber needs next.
    const TreeNode* element = childOf(parent, name);
    return element && element->hasContent();
}

static bool readRsa(const TreeNode& root, rsa_key& key, LogBase& log) {
    if (!readNumber(root, "Modulus", key.n) || !readNumber(root, "Exponent", key.e)) return false;
    // Must come before "D" is read. If D is there but isn't base64, the next read fails and the
    // key is refused.
    key.isPrivate = hasNumber(root, "D");
    if (!key.isPrivate) return true;
    if (!readNumber(root, "D", key.d)) return false;
    // The primes may be missing, and the results of the three reads below are ignored.
    // completePrivateKey decides whether the key is usable.
    if (readNumber(root, "P", key.p) && readNumber(root, "Q", key.q)) {
        readNumber(root, "DP", key.dP);
        readNumber(root, "DQ", key.dQ);
        readNumber(root, "InverseQ", key.qInv);
    }
    return key.completePrivateKey(log);
}

static bool readDsa(const TreeNode& root, dsa_key& key) {
    // Presence of X makes the key private, and X must then be readable.
    key.isPrivate = hasNumber(root, "X");
    if (key.isPrivate && !readNumber(root, "X", key.x)) return false;
    return readNumber(root, "P", key.p) && readNumber(root, "Q", key.q) && readNumber(root, "G", key.g) &&
           readNumber(root, "Y", key.y);
}

// <ECKeyValue><NamedCurve URI="urn:oid:…"/><PublicKey>…</PublicKey></ECKeyValue>
static bool readSignatureEccKey(const TreeNode& root, _zvEccKey& key, LogBase& log) {
    static const char kPrefix[] = "urn:oid:";
    const TreeNode* name = childOf(root, "NamedCurve");
    const char* uri = name ? name->attributeValue("URI") : nullptr;
    DataBuffer point;
    // uri is tested before strncmp uses it. The size less one leaves out the final zero, so 8
    // characters are compared.
    if (!uri || strncmp(uri, kPrefix, sizeof kPrefix - 1) != 0 || !readBytes(childOf(root, "PublicKey"), point))
        return false;
    // For P-256, "urn:oid:1.2.840.10045.3.1.7" leaves "1.2.840.10045.3.1.7" for the lookup.
    const EcCurve* curve = EcCurve::byOid(uri + sizeof kPrefix - 1);
    return curve && key.loadPublicPoint(*curve, point.getData2(), point.getSize(), log);
}

bool _zvPublicKey::readXml(const TreeNode& root, LogBase& log) {
    const char* name = localName(root);
    auto is = [name](const char* expected) { return !strcmp(name, expected); };
    DataBuffer bytes;
    // Both roots share a reader, so it is the D element and not the root's name that makes the key
    // private.
    if (is("RSAKeyValue") || is("RSAPublicKey")) return initNewKey(kRsa) && readRsa(root, *m_rsa, log);
    if (is("DSAKeyValue") || is("DSAPublicKey")) return initNewKey(kDsa) && readDsa(root, *m_dsa);
    if (is("ECKeyValue")) return initNewKey(kEcc) && readSignatureEccKey(root, *m_ecc, log);
    // The content is DER, and loadAnyDer takes other kinds of key as well, hence the check at the
    // end. If it fails, loadAnyXml clears what was loaded.
    if (is("ECCKeyValue")) return readBytes(&root, bytes) && loadAnyDer(bytes, log) && isEcc();
    if (is("ECCPublicKey")) {
        const char* curve = root.attributeValue("curve");
        // The content is the bare point, so the curve has to come from the attribute.
        return readBytes(&root, bytes) && curve && initNewKey(kEcc) && m_ecc->loadSshPubKey(curve, bytes, log);
    }
    if (is("Ed25519PublicKey"))
        return readBytes(&root, bytes) && bytes.getSize() == 32 && loadEd25519Public(bytes.getData2());
    // The 64 bytes are the seed and then the public key. loadEd25519 wants the public key first,
    // hence the offset of 32 in the first argument.
    if (is("Ed25519KeyValue"))
        return readBytes(&root, bytes) && bytes.getSize() == 64 && loadEd25519(bytes.getData2() + 32, bytes.getData2());
    return failWith(log, "Unrecognized key XML.");
}

bool _zvPublicKey::loadAnyXml(const StringBuffer& xml, LogBase& log) {
    clearPublicKey();
    TreeNode::ParseOptions options;
    // Text that ends too early is refused as a whole, so no key is read from half a document.
    options.refusesCutOff = true;
    TreeNode* root = TreeNode::customParseString(xml, options);
    // Holds the tree until the function returns, after readXml has copied and wiped the values.
    const TreeOwner owner(root);
    if (!root) log.LogError("There is no XML, or it is cut off.");
    if (root && readXml(*root, log)) return true;
    if (root) log.LogError("The XML has no whole key: a number is missing, or isn't in base64.");
    // Reached without a root as well as after a reader that stopped halfway.
    clearPublicKey();
    return false;
}

// ---- Writing: one line without white space ----

namespace {

// Once a step has failed, m_ok stops the later ones from adding text, and finish reports it. The
// root name is kept as a pointer, so it must outlive the writer.
class KeyXmlWriter {
  public:
    KeyXmlWriter(StringBuffer& out, const char* root) : m_out(out), m_root(root) {
        m_out.clear();
        m_ok = m_out.append3("<", root, ">");
    }
    void bytes(const DataBuffer& value) {
        // Without line breaks, so that the document stays on one line.
        m_ok = m_ok && ContentCoding::encodeBase64_noCrLf(value.getData2(), value.getSize(), m_out);
    }
    // With zeros in front up to a length, which some readers insist on.
    void number(const char* name, const mp_int& value, unsigned int length = 0) {
        DataBuffer octets;
        octets.m_secure = true;
        // The greater of the two lengths is used, so a short length can't cut a number. An
        // exponent of 65537 without a length gives 3 bytes, and a prime of 127 bytes with a length
        // of 128 gets one zero.
        const auto own = static_cast<unsigned int>(value.byteLength());
        m_ok = m_ok && m_out.append3("<", name, ">") &&
               ZelvaneMp::mpint_to_db_fixed(value, own > length ? own : length, octets);
        bytes(octets);
        m_ok = m_ok && m_out.append3("</", name, ">");
    }
    bool finish() { return m_ok && m_out.append3("</", m_root, ">"); }

  private:
    StringBuffer& m_out;
    const char* m_root;
    bool m_ok;
};

}  // namespace

static bool writeRsaPublic(const rsa_key& key, const char* root, StringBuffer& out) {
    // The root is a parameter because a public key has a different one when toPubKeyXml writes it.
    KeyXmlWriter xml(out, root);
    xml.number("Modulus", key.n);
    xml.number("Exponent", key.e);
    return xml.finish();
}

bool rsa_key::toRsaPublicKeyXml(StringBuffer& out) const { return writeRsaPublic(*this, "RSAKeyValue", out); }

bool rsa_key::toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const {
    out.setSecureBuf(true);
    if (!isPrivate) {
        // The writer below would clear out, but this return comes before it exists.
        out.clear();
        return failWith(log, "No private key.");
    }
    // Rounded up for a modulus with an odd number of bytes: 256 gives 128, and 129 gives 65. The
    // numbers that belong to one prime get half the length, and D gets the whole.
    const unsigned int length = getModulusByteLen(), half = (length + 1) / 2;
    KeyXmlWriter xml(out, "RSAKeyValue");
    xml.number("Modulus", n);
    xml.number("Exponent", e);
    xml.number("P", p, half);
    xml.number("Q", q, half);
    xml.number("DP", dP, half);
    xml.number("DQ", dQ, half);
    xml.number("InverseQ", qInv, half);
    xml.number("D", d, length);
    return xml.finish();
}

// <ECCPublicKey curve="secp256r1">…</ECCPublicKey>
static bool writeEcc(const _zvEccKey& key, const char* root, const DataBuffer& value, StringBuffer& out) {
    StringBuffer oid;
    key.getCurveOid(oid);
    // The key gives an OID, while the attribute needs the name from the curve's parameters.
    const EcCurve* curve = EcCurve::byOid(oid.getString());
    // Cleared before the curve is tested, so an unknown curve leaves no old text behind.
    out.clear();
    return curve && out.append2("<", root) && out.append3(" curve=\"", curve->parameters->name, "\">") &&
           ContentCoding::encodeBase64_noCrLf(value.getData2(), value.getSize(), out) && out.append3("</", root, ">");
}

bool _zvPublicKey::toPubKeyXml(StringBuffer& out, LogBase& log) const {
    out.clear();
    // The end of this function takes m_ed25519 without a test and depends on this check.
    if (!isPublicOrLog(log)) return false;
    // These roots aren't those of XML signatures: applications have stored public keys so.
    if (m_rsa) return writeRsaPublic(*m_rsa, "RSAPublicKey", out);
    if (m_dsa) {
        KeyXmlWriter xml(out, "DSAPublicKey");
        xml.number("P", m_dsa->p);
        xml.number("Q", m_dsa->q);
        xml.number("G", m_dsa->g);
        xml.number("Y", m_dsa->y);
        return xml.finish();
    }
    DataBuffer point;
    if (m_ecc) return m_ecc->exportEccPoint(point, log) && writeEcc(*m_ecc, "ECCPublicKey", point, out);
    KeyXmlWriter xml(out, "Ed25519PublicKey");
    xml.bytes(m_ed25519->m_public);
    return xml.finish();
}

bool _zvPublicKey::toPrivKeyXml(StringBuffer& out, LogBase& log) const {
    // Marked before any private text is written.
    out.setSecureBuf(true);
    out.clear();
    if (!isPrivateOrLog(log)) return false;
    if (m_rsa) return m_rsa->toRsaPrivateKeyXml(out, log);
    if (m_dsa) return _zvDsa::keyToXml(*m_dsa, false, out);
    DataBuffer secret;
    secret.m_secure = true;
    // This DER has to name its curve, because loadAnyDer hands a bare EC key to readEccPrivate
    // without outer parameters.
    if (m_ecc) return m_ecc->toEccPkcs1PrivateKeyDer(secret, log) && writeEcc(*m_ecc, "ECCKeyValue", secret, out);
    KeyXmlWriter xml(out, "Ed25519KeyValue");
    // Seed first, then public key: the order in which readXml splits the 64 bytes.
    secret.append(m_ed25519->m_private);
    secret.append(m_ed25519->m_public);
    xml.bytes(secret);
    return xml.finish();
}

bool _zvPublicKey::toXml(StringBuffer& out, LogBase& log) const {
    // A key with a private part is written with it, so a caller who wants just the public half
    // must call toPubKeyXml.
    return isPrivateKey() ? toPrivKeyXml(out, log) : toPubKeyXml(out, log);
}
