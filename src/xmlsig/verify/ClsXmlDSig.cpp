/*
 * Loads XML, finds the signatures in it, and verifies the selected one or hands out its keys and
 * certificates. Each way of loading ends in load(), which replaces the text and its map and drops
 * what was cached from the former document. The selector counts signatures, while selected() turns
 * it into the element index that the map works with. Verifying goes from the shape of the document
 * to the canonical SignedInfo, the reference digests if wanted, and last the signature value. Two
 * helpers at the end canonicalize XML that has nothing to do with the loaded document.
 */
#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/text/_zvUtf.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/ZelvaneX509.h"
#include "xmlsig/verify/ClsXmlDSigState.h"
#include "xmlsig/verify/KeyInfoReader.h"
#include "xmlsig/verify/SignatureValue.h"

using xmlsig::Canonicalization;
static constexpr int kNone = XmlSigMap::kNone;
static constexpr char kAmbiguousCharset[] = "The XML reads differently in UTF-8 and in the encoding that it declares.";

// The allocation may fail without an exception. createNewCls tests m_state for that, which is why
// the other methods use it untested.
ClsXmlDSig::ClsXmlDSig() : m_state(new (std::nothrow) State(*this)) {}
ClsXmlDSig::~ClsXmlDSig() { delete m_state; }

ClsXmlDSig* ClsXmlDSig::createNewCls() {
    auto* object = new (std::nothrow) ClsXmlDSig;
    return keptIf(object && object->m_state, object);
}

// ---- Loading ----

bool ClsXmlDSig::load(StringBuffer& text, LogBase& log) {
    // A text that lost a part when memory ran short is loaded as an empty one: the former document
    // goes away, no signature is found, and the result is false.
    const bool isComplete = !text.isIncomplete();
    if (!isComplete) text.clear();
    // All three belong to the former text. The cached SignedInfo is recognized by its element
    // index, which a new document may well use again. Keys from SetPublicKey stay, under their
    // selector index.
    m_selector = 0;
    m_state->tree.reset();
    m_state->signedInfo = SignedInfo();
    m_state->text.takeSb(text);
    detectSpecial(m_state->text, log);
    m_state->document.load(m_state->text, log);
    log.LogDataLong("numSignaturesFound", get_NumSignatures());
    return isComplete;
}

// In UTF-7 and its like, plain letters may stand for markup: a comment to one reader is elements to the other.
static bool declaresShiftingCharset(const char* text, size_t size) {
    const char* begin = stristrN(text, size, "<?xml");
    const char* end = begin ? static_cast<const char*>(memchr(begin, '>', text + size - begin)) : nullptr;
    if (!end) return false;
    const auto declarationSize = static_cast<unsigned int>(end + 1 - begin);
    // These characters are put behind the declaration and converted as it says. Where they are
    // plain text, as in UTF-8, they come out unchanged and the answer is false; a charset that
    // shifts on them gives another ending.
    constexpr char kShifts[] = "+ADw-~{ab~}";
    DataBuffer sample;
    StringBuffer read;
    LogNull quiet;
    // A sample that can't be built or converted counts as shifting, so that doubt leads to
    // refusal.
    if (!sample.append(begin, declarationSize) || !sample.appendStr(kShifts) || !sample.convertXmlToUtf8(quiet) ||
        !read.append(sample))
        return true;
    return read.beginsWithIgnoreCase("<?xml") && !read.endsWith(kShifts);
}

// What is valid as UTF-8 is taken for that by some readers, ClsXml among them, and for what it declares by others.
static bool convertIfUnambiguous(const DataBuffer& bytes, DataBuffer& utf8, LogBase& log) {
    const auto* text = reinterpret_cast<const char*>(bytes.getData2());
    const unsigned int size = bytes.getSize();
    if (!utf8.append(bytes) || !utf8.convertXmlToUtf8(log)) return false;
    constexpr char kEscape = 0x1B;  // of ISO 2022
    // The bytes C3 A9 under a declared ISO-8859-1 are one letter to a UTF-8 reader and two to the
    // other; conversion changes them, so they are refused. A lone E9 isn't valid UTF-8 and passes.
    // A byte order mark settles the question, and zero or escape bytes point to encodings that
    // aren't mistaken for UTF-8.
    const bool isAmbiguous = !bytes.beginsWith("\xEF\xBB\xBF", 3) && !utf8.equals(bytes) && !memchr(text, 0, size) &&
                             !memchr(text, kEscape, size) && _zvUtf::isValidUtf8(bytes.getData2(), size, size);
    return !(isAmbiguous || declaresShiftingCharset(text, size)) || failWith(log, kAmbiguousCharset);
}

bool ClsXmlDSig::loadText(const StringBuffer& xml) {
    StringBuffer text;
    const bool ok = !declaresShiftingCharset(xml.getString(), xml.getSize()) || failWith(m_log, kAmbiguousCharset);
    if (ok) text.append(xml);
    // load() has to come first in this expression. Refused text is then loaded as empty, and a
    // later VerifySignature can't report on the document from before.
    return load(text, m_log) && ok;
}

bool ClsXmlDSig::LoadSignature(const XString& xml) {
    Call call(*this, "LoadSignature");
    return call.ends(loadText(xml.getUtf8Sb()));
}

bool ClsXmlDSig::LoadSignatureSb(const ClsStringBuilder& xml) {
    Call call(*this, "LoadSignatureSb");
    return call.ends(loadText(xml.m_str.getUtf8Sb()));
}

bool ClsXmlDSig::LoadSignatureBd(const ClsBinData& data) {
    Call call(*this, "LoadSignatureBd");
    DataBuffer utf8;
    StringBuffer text;
    // No data at all is accepted as a document without signatures. If the conversion is refused,
    // text is still empty when it gets loaded.
    const bool ok = data.m_data.empty() || (convertIfUnambiguous(data.m_data, utf8, m_log) && text.takeFromDb(utf8));
    return call.ends(load(text, m_log) && ok);
}

int ClsXmlDSig::get_NumSignatures() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_state->document.map().signatures().size());
}

void ClsXmlDSig::put_Selector(int index) {
    CritSecExitor lock(this);
    // The lower bound must be applied last: without signatures the upper one is -1, and the result
    // has to be 0. With three signatures, 5 becomes 2 and -4 becomes 0.
    m_selector = std::max(0, std::min(index, get_NumSignatures() - 1));
}

int ClsXmlDSig::selected() const {
    // The index needs no check of its own, as load() sets it to 0 and put_Selector keeps it below
    // the number of signatures.
    return get_NumSignatures() ? m_state->document.map().signatures()[m_selector] : kNone;
}

bool ClsXmlDSig::selectSignatureAt(unsigned int offset) {
    const XmlSigMap& map = m_state->document.map();
    // The element at the offset must itself be a listed Signature. If it isn't, the selection
    // stays as it was.
    const auto found = std::find(map.signatures().begin(), map.signatures().end(), map.elementAt(offset));
    if (found == map.signatures().end()) return false;
    m_selector = static_cast<int>(found - map.signatures().begin());
    return true;
}

// ---- Verifying ----

bool ClsXmlDSig::checkDocument(LogBase& log) const {
    const XmlSigMap& map = m_state->document.map();
    if (!map.isOneDocument()) return failWith(log, "The XML is not one well-formed document.");
    // With two of them, the one verified here might not be the one that another reader takes its
    // references from.
    return map.nextNamed(map.child(selected(), "SignedInfo"), "SignedInfo") == kNone ||
           failWith(log, "The Signature has more than one SignedInfo.");
}

bool ClsXmlDSig::canonicalizeSignedInfo(bool formerForm, StringBuffer& out, LogBase& log) const {
    const SignedText& document = m_state->document;
    const XmlSigMap& map = document.map();
    const int info = map.child(selected(), "SignedInfo"), methodElement = map.child(info, "CanonicalizationMethod");
    if (methodElement == kNone) return failWith(log, "Unable to get SignedInfo CanonicalizationMethod.");
    StringBuffer uri;
    map.attribute(methodElement, "Algorithm", uri);
    Canonicalization method;
    if (!method.setUri(uri, log)) return failWith(log, "Unrecognized canonicalization method.");
    method.formerForm = formerForm;
    map.attribute(map.child(methodElement, "InclusiveNamespaces"), "PrefixList", method.prefixList);
    method.attrSortingBug = sortsByName();
    method.emitNsDecls = !m_skXmlSignedDoc;
    return document.canonicalize(info, document.topAround(info), method, out, log) ||
           failWith(log, "Failed to canonicalize SignedInfo fragment.");
}

// The quirks that may change between this reading and the check of the signature touch only namespace declarations, the
// order of attributes and white space.
const ClsXmlDSig::SignedInfo& ClsXmlDSig::signedInfo(LogBase& log) {
    // SignatureMethod and the references are read from the canonical form, the very bytes that the
    // signature covers, and not from the loaded text. The result is kept for the selected element;
    // a failed attempt is repeated at the next call, and so logs its cause again.
    SignedInfo& info = m_state->signedInfo;
    if (info.signature == selected() && (info.isCanonical || selected() == kNone)) return info;
    info = SignedInfo();
    info.signature = selected();
    StringBuffer canonical;
    XmlSigMap map;
    info.isCanonical = selected() != kNone && canonicalizeSignedInfo(false, canonical, log) && map.scan(canonical, log);
    if (!info.isCanonical) return info;
    map.attribute(map.child(0, "SignatureMethod"), "Algorithm", info.signatureMethod);
    for (int element = map.child(0, "Reference"); element != kNone; element = map.nextNamed(element, "Reference"))
        info.references.emplace_back().parseReference(map, element, log);
    return info;
}

bool ClsXmlDSig::readSignatureValue(SignatureValue& signature, LogBase& log) {
    if (!canonicalizeSignedInfo(false, signature.signedInfo, log)) return false;
    LogNull quiet;
    // The second form is optional, so its failure is neither logged nor returned. It is kept just
    // where it differs: a non-empty formerSignedInfo means that there are two candidates for what
    // was signed.
    const bool hasFormer = canonicalizeSignedInfo(true, signature.formerSignedInfo, quiet);
    if (!hasFormer || signature.formerSignedInfo.equals(signature.signedInfo)) signature.formerSignedInfo.clear();
    if (log.m_verboseLogging) log.LogDataSb("canonicalizedSignedInfo", signature.signedInfo);
    const XmlSigMap& map = m_state->document.map();
    StringBuffer text;
    if (!map.content(map.child(selected(), "SignatureValue"), text))
        return failWith(log, "Unable to find the SignatureValue element.");
    if (!ContentCoding::decodeExactBase64(text.getString(), text.getSize(), signature.value))
        return failWith(log, "Failed to decode base64 SignatureValue.");
    return signature.setMethod(signedInfo(log).signatureMethod, log);
}

bool ClsXmlDSig::verifySignatureValue(const SignatureValue& signature) {
    // This comes before any key is gathered: a document that names an HMAC method is measured
    // against the application's secret alone, and a public key can't be used as one.
    if (signature.kind == xmlsig::KeyKind::kHmac) return signature.isMacWith(m_hmacKey, m_log);
    // Whoever changes the document also chooses its method and its KeyInfo.
    const auto own = m_state->explicitKeys.find(m_selector);
    const bool hasOwn = own != m_state->explicitKeys.end();
    // The list below holds plain pointers into ownKey and reader, so both must outlive it.
    _zvPublicKey ownKey;
    KeyInfoReader reader(m_state->document.map(), getSystemCertsPtr(), m_log);
    std::vector<const _zvPublicKey*> keys;
    // A key from SetPublicKey shuts out those in KeyInfo, even when copying it fails. An
    // application that wants HMAC gets no KeyInfo keys either, so a document that switches to RSA
    // with a key of its own ends at the empty list.
    if (hasOwn) {
        if (own->second->copyTo(ownKey, m_log)) keys.push_back(&ownKey);
    } else if (!m_wantsHmac) {
        reader.read(selected());
        for (const KeyInfoReader::Entry& entry : reader.entries()) keys.push_back(entry.key.get());
    }
    if (keys.empty())
        return failWith(m_log, "No public key available to verify signature.",
                        "The signature comes without its key. SetPublicKey or UseCertVault gives one.");
    using xmlsig::KeyKind;
    m_log.LogDataInt64(signature.kind == KeyKind::kDsa     ? "numDsaKeys"
                       : signature.kind == KeyKind::kEcdsa ? "numEcdsaKeys"
                                                           : "numRsaKeys",
                       static_cast<int64_t>(keys.size()));
    // One fitting key is enough, as KeyInfo may list a whole chain of certificates of which one
    // has signed.
    for (const _zvPublicKey* key : keys) {
        if (signature.isMadeWith(*key, m_log)) return true;
    }
    // Reached when no key fits. An empty key among them is then reported as the cause, in place of
    // the details from logFailure.
    if (std::any_of(keys.begin(), keys.end(), [](const _zvPublicKey* key) { return key->isEmpty(); })) {
        m_log.LogData("cause", hasOwn ? "The key from SetPublicKey is empty."
                                      : "The signer's key is of a kind, or on a curve, that isn't supported.");
        return false;
    }
    signature.logFailure(m_log);
    return false;
}

bool ClsXmlDSig::verifySignature(bool verifyReferenceDigests) {
    if (selected() == kNone) return failWith(m_log, "There are no signatures.");
    const XmlSigMap& map = m_state->document.map();
    StringBuffer text;
    map.attribute(selected(), "Id", text);
    m_log.LogDataSb("SignatureId", text);
    if (!checkDocument(m_log) || !signedInfo(m_log).isCanonical) return false;
    // Such a signature would cover its own SignedInfo and nothing of the document, so it fails
    // even if its value is right.
    if (signedInfo(m_log).references.empty()) return failWith(m_log, "There are no references.");
    // Without this step, success says that SignedInfo is signed, but not that the content it
    // refers to is unchanged.
    if (verifyReferenceDigests && !verifyAllReferences()) return false;
    if (m_log.hasOption("VerifyEncapsulatedTimeStamp") && !verifyEncapsulatedTimeStamp())
        return failWith(m_log, "Verification of encapsulated timestamp failed.");
    text.clear();
    // The text as it stands in the document, for the log; the signature is checked over the
    // canonical form.
    map.whole(map.child(selected(), "SignedInfo")).appendTo(text);
    m_log.LogDataSb("signedInfo", text);
    SignatureValue signature;
    return readSignatureValue(signature, m_log) && verifySignatureValue(signature);
}

bool ClsXmlDSig::VerifySignature(bool verifyReferenceDigests) {
    Call call(*this, "VerifySignature");
    m_log.LogDataLong("verifyReferenceDigests", verifyReferenceDigests);
    m_log.LogDataLong("selector", m_selector);
    return call.ends(verifySignature(verifyReferenceDigests));
}

// ---- Keys ----

bool ClsXmlDSig::SetPublicKey(ClsPublicKey& key) {
    constexpr int kMaxSelector = 199;
    Call call(*this, "SetPublicKey");
    if (m_selector > kMaxSelector) {
        m_log.LogError("Selector index is not sane.");
        m_log.LogDataLong("m_selector", m_selector);
        return false;
    }
    // Filed under the current selector, so the signature has to be selected first; a second key
    // for the same one replaces the first. The key's content is copied at the time of verifying.
    m_state->explicitKeys[m_selector] = ClsRef<ClsPublicKey>::sharing(&key);
    return true;
}

bool ClsXmlDSig::UseCertVault(ClsXmlCertVault& vault) {
    Call call(*this, "UseCertVault");
    return call.ends(addVault(vault.getCertMgr(), m_log));
}

static constexpr char kNoSignature[] = "No document with a signature has been loaded.";

ClsXml* ClsXmlDSig::GetKeyInfo() {
    Call call(*this, "GetKeyInfo");
    m_log.LogDataLong("numSignatures", get_NumSignatures());
    m_log.LogDataLong("selector", m_selector);
    if (selected() == kNone) m_log.LogError(kNoSignature);
    if (selected() == kNone) return nullptr;
    ClsRef<ClsXml>& tree = m_state->tree;
    // Parsed on first use and kept until the next load. A tree whose parsing failed is dropped, so
    // that the next call starts afresh.
    if (!tree) {
        tree.reset(ClsXml::createNewCls());
        if (tree && !tree->loadXml(m_state->text, true)) tree.reset();
    }
    ExtPtrArrayRc signatures;
    if (!tree || !tree->findSignatures(signatures, m_log)) return nullptr;
    // m_selector was set by the map's count but is used on the tree's list here. If the map has
    // two signatures and the tree three, index 1 could mean different elements.
    if (signatures.getSize() != get_NumSignatures()) {
        m_log.LogError("The parsed document has other signatures than its text.");
        return nullptr;
    }
    ClsXml* keyInfo = static_cast<ClsXml*>(signatures.elementAt(m_selector))->findChild("*:KeyInfo");
    if (!keyInfo) m_log.LogError("No KeyInfo child.");
    return keyInfo;
}

// The caller will look at the first entry, so that must be the one that has signed.
bool ClsXmlDSig::readKeyInfoForCaller(KeyInfoReader& keys) {
    const bool ok = keys.read(selected());
    SignatureValue signature;
    LogNull quiet(m_log);
    // A single entry needs no sorting. If the signature can't be read, the entries keep their
    // order and the result is still that of reading KeyInfo. Nothing here says that the signature
    // is valid.
    if (keys.entries().size() > 1 && readSignatureValue(signature, quiet)) keys.putSignerFirst(signature);
    return ok;
}

ClsPublicKey* ClsXmlDSig::GetPublicKey() {
    Call call(*this, "GetPublicKey");
    KeyInfoReader keys(m_state->document.map(), getSystemCertsPtr(), m_log);
    // The result is ignored on purpose of the return value: one usable entry suffices, even if
    // others couldn't be read.
    readKeyInfoForCaller(keys);
    if (keys.entries().empty()) m_log.LogError(selected() == kNone ? kNoSignature : "The signature holds no key.");
    return keys.entries().empty() ? nullptr : ClsPublicKey::createFromKey(*keys.entries()[0].key, m_log);
}

bool ClsXmlDSig::GetCerts(ClsStringArray& out) {
    Call call(*this, "GetCert");
    KeyInfoReader keys(m_state->document.map(), getSystemCertsPtr(), m_log);
    bool ok = readKeyInfoForCaller(keys);
    // Entries that are a bare key are passed over. A certificate that can't be encoded or added
    // makes the result false, but those after it are still delivered, behind what the array
    // already held.
    for (const KeyInfoReader::Entry& entry : keys.entries()) {
        StringBuffer base64;
        if (entry.cert && !(entry.cert->x509().der().encodeDB("base64", base64) && out.appendUtf8(base64.getString())))
            ok = false;
    }
    return call.ends(ok);
}

// ---- Any XML ----

static bool canonicalize(const XString& xml, const char* id, const XString& methodName, const char* prefixList,
                         bool withComments, XString& out, LogBase& log) {
    StringBuffer canonical;
    Canonicalization method;
    // An unknown name gives a warning and not a failure; the method then keeps its default.
    if (!method.setName(methodName.getUtf8Sb(), log)) log.LogData("warning", "So it is C14N.");
    bool ok = method.prefixList.append(prefixList);
    // The flag can add comments but not take them away: a method whose name already asks for them
    // keeps them when withComments is false.
    method.withComments |= withComments;
    ok = ok && method.apply(xml.getUtf8Sb(), id, 0, canonical, log);
    // Cleared after the input has been used, so the caller may pass one string as both xml and
    // out. On failure it is left empty.
    out.clear();
    return ok && out.takeFromUtf8Sb(canonical);
}

bool ClsXmlDSig::CanonicalizeXml(const XString& xml, const XString& method, bool withComments, XString& out) {
    Call call(*this, "CanonicalizeXml");
    // A null id stands for the whole document, where CanonicalizeFragment passes the id of one
    // element.
    return canonicalize(xml, nullptr, method, "", withComments, out, m_log);
}

bool ClsXmlDSig::CanonicalizeFragment(const XString& xml, const XString& id, const XString& methodName,
                                      const XString& prefixList, bool withComments, XString& out) {
    Call call(*this, "CanonicalizeFragment");
    m_log.LogDataX("fragmentId", id);
    m_log.LogDataX("canonicalization", methodName);
    m_log.LogDataX("prefixList", prefixList);
    return canonicalize(xml, id.getUtf8(), methodName, prefixList.getUtf8(), withComments, out, m_log);
}
