/*
 * Recomputes the digests of the references in the selected signature, one at a time or all
 * together, and compares them with the stored ones. The URI decides the way: an empty one or one
 * that starts with "#" is digested by the SignedText in the state, the rest by digestExternal,
 * which prefers data from the caller to a search in directories. An attempt yields a
 * SignedText::Reason, and a mismatch inside the document is tried again with other canonical
 * forms. External data is kept by selector and index, so the signature must be selected before its
 * data is set.
 */
#include "core/codings/_zvUrlEncode.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "xmlsig/verify/ClsXmlDSigState.h"

namespace {

// The URI is the sender's, and mustn't lead out of a directory, on any system.
bool staysInside(const StringBuffer& uri) {
    // A leading slash of either kind or a colon anywhere, as in "C:x", would make the name
    // independent of the directory it is appended to.
    if (uri.charAt(0) == '/' || uri.charAt(0) == '\\' || uri.containsChar(':')) return false;
    for (const char* part = uri.getString(); *part; part += strspn(part, "/\\")) {
        const size_t size = strcspn(part, "/\\");
        // A part of two or more characters that has only dots and spaces and starts with a dot is
        // refused. So ".." and ".. " are, while "..a" passes, because only 2 of its 3 characters
        // match. A single "." passes too, since it stays in the same directory.
        if (size >= 2 && part[0] == '.' && strspn(part, ". ") >= size) return false;
        part += size;
    }
    return true;
}

// The first directory that holds a regular file of this name wins, so the order of the list
// matters: "/a;/b" and "x.xml" give "/a/x.xml" before "/b/x.xml". The check of the name is made
// here and not by the callers, so a name that was unescaped first is checked in its decoded form.
bool findInDirs(const XString& dirList, const StringBuffer& uri, XString& out, LogBase& log) {
    if (dirList.isEmpty()) return false;
    log.LogDataSb("externalRefFileName", uri);
    ExtPtrArraySb dirs;
    dirs.m_ownsObjects = true;
    if (!staysInside(uri) || !dirList.getUtf8Sb().split(dirs, ';', true, true)) return false;
    for (int i = 0; i < dirs.getSize(); ++i) {
        StringBuffer path(dirs.strAt(i));
        if (!path.getSize()) continue;
        log.LogDataSb("externalRefDir", path);
        if (!path.append2(path.lastChar() == '/' ? "" : "/", uri.getString())) return false;
        log.LogDataSb("pathToCheck", path);
        FileStatus status;
        if (Psdk::zv_stat(path.getString(), &status) != 0 || status.type != FileStatus::kFile) continue;
        log.LogDataSb("usingFile", path);
        return out.setFromSbUtf8(path);
    }
    return false;
}

// "a%20b.txt" mostly means "a b.txt".
StringBuffer unescaped(const StringBuffer& uri) {
    StringBuffer name(uri);
    // A plus sign is escaped before decoding so that it comes out as a plus again: "a+b%20c" turns
    // into "a%2Bb%20c" and then "a+b c".
    name.replaceAllOccurances("+", "%2B");
    _zvUrlEncode::urlDecodeSb(name);
    return name;
}

}  // namespace

int ClsXmlDSig::get_NumReferences() {
    CritSecExitor lock(this);
    LogNull quiet;
    return static_cast<int>(signedInfo(quiet).references.size());
}

// The pointer leads into the SignedInfo that the state keeps, so don't hold it after another
// signature's SignedInfo is read. Null means that no signature is selected or that the index is
// out of range; the log tells which.
const DSigReference* ClsXmlDSig::getReference(int index) {
    if (selected() == XmlSigMap::kNone) {
        m_log.LogError("No object in dsig array at the current selector index.");
        m_log.LogDataLong("selectorIndex", m_selector);
        return nullptr;
    }
    const std::vector<DSigReference>& references = signedInfo(m_log).references;
    if (index >= 0 && static_cast<size_t>(index) < references.size()) return &references[index];
    m_log.LogError("No Reference element at the requested index.");
    m_log.LogDataLong("index", index);
    return nullptr;
}

bool ClsXmlDSig::ReferenceUri(int index, XString& out) {
    Call call(*this, "ReferenceUri");
    out.clear();
    const DSigReference* reference = getReference(index);
    return reference && out.appendSbUtf8(reference->m_uri);
}

bool ClsXmlDSig::IsReferenceExternal(int index) {
    Call call(*this, "IsReferenceExternal");
    // False is also the answer for an index that doesn't exist, so it doesn't prove that the
    // reference lies inside the document.
    const DSigReference* reference = getReference(index);
    return reference && reference->isExternal();
}

// ---- Data outside the document ----

void ClsXmlDSig::get_ExternalRefDirs(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_externalRefDirs);
}

void ClsXmlDSig::put_ExternalRefDirs(const XString& dirs) {
    CritSecExitor lock(this);
    m_externalRefDirs.copyFromX(dirs);
}

// Exactly one of bytes and path is given, and a path wins. The entry belongs to the signature
// selected now, and a second call for the same index replaces the first. Whether the reference
// exists isn't checked, and a file is only opened when the digest is calculated.
bool ClsXmlDSig::setExternalData(int index, const DataBuffer* bytes, const XString* path) {
    constexpr int kMaxIndex = 100;
    if (index < 0 || index > kMaxIndex) return notFoundAt(m_log, "reference", index);
    DSigRefExternalData& data = m_state->externalData[{m_selector, index}];
    data.isFile = path;
    data.m_data.clear();
    return path ? data.m_filePath.copyFromX(*path) : data.m_data.append(*bytes);
}

bool ClsXmlDSig::SetRefDataFile(int index, const XString& path) {
    Call call(*this, "SetRefDataFile");
    return setExternalData(index, nullptr, &path);
}

bool ClsXmlDSig::SetRefDataBd(int index, const ClsBinData& data) {
    Call call(*this, "SetRefDataBd");
    return setExternalData(index, &data.m_data, nullptr);
}

bool ClsXmlDSig::SetRefDataSb(int index, const ClsStringBuilder& text, const XString& charset) {
    Call call(*this, "SetRefDataSb");
    DataBuffer bytes;
    // A digest covers bytes, so the charset must be the one the signer used: the same text has
    // other bytes in UTF-16 than in UTF-8. When the conversion fails, data set earlier stays.
    return text.m_str.getConverted(charset.getUtf8(), bytes) && setExternalData(index, &bytes, nullptr);
}

// False when a transform doesn't canonicalize, too.
static bool digestCanonicalForm(const DSigReference& reference, const StringBuffer& xml, bool formerForm,
                                StringBuffer& out, LogBase& log) {
    StringBuffer text(xml);
    for (const DSigReference::Transform& transform : reference.m_transforms) {
        xmlsig::Canonicalization method;
        StringBuffer before;
        // The output of one transform is the input of the next, so the text moves to "before" and
        // apply fills it anew. Their order is that of the signature.
        before.takeSb(text);
        method.formerForm = formerForm;
        if (!method.setUri(transform.algorithm, log) || !method.prefixList.append(transform.prefixList) ||
            !method.apply(before, nullptr, 0, text, log))
            return false;
    }
    return xmlsig::digest64(text.getString(), text.getSize(), reference.getHashAlg(), out);
}

int ClsXmlDSig::digestExternal(int index, const DSigReference& reference, const StringBuffer& uri, StringBuffer& out,
                               bool& missing) {
    m_log.LogDataSb("externalUri", uri);
    const auto given = m_state->externalData.find({m_selector, index});
    const DataBuffer* data = nullptr;
    XString path;
    // Data set by the caller rules out the directories, even if it turns out to be unusable.
    // Otherwise the URI is tried as written, and only then unescaped, so a file whose name really
    // contains "%20" is found first.
    if (given != m_state->externalData.end()) {
        if (!given->second.isFile) data = &given->second.m_data;
        path.copyFromX(given->second.m_filePath);
    } else if (!findInDirs(m_externalRefDirs, uri, path, m_log) &&
               !(uri.containsChar('%') && findInDirs(m_externalRefDirs, unescaped(uri), path, m_log))) {
        m_log.LogError("No external data defined for this reference.");
        m_log.LogInfo(
            "Hint 1: Set the IgnoreExternalRefs property to verify without checking digests for external file "
            "references.");
        m_log.LogInfo(
            "Hint 2: Set the ExternalRefDirs property to specify a set of directories to look for the referenced "
            "file.");
        // Only this exit sets the flag that IgnoreExternalRefs forgives. A file that was named but
        // can't be read counts as a failure in spite of that property.
        missing = true;
        return SignedText::kNoExternalData;
    }
    bool opened = true;
    const bool ok = data ? xmlsig::digest64(data->getData2(), data->getSize(), reference.getHashAlg(), out)
                         : xmlsig::digest64OfFile(path, reference.getHashAlg(), out, opened, m_log);
    if (!ok && (data || !opened)) return SignedText::kOtherFailure;
    if (!ok) {
        m_log.LogError("Failed to hash the external file data.");
        return SignedText::kNoExternalData;
    }
    // kOk says here that a digest was calculated, not that it fits; verifyReferenceDigest2 does
    // the comparing. Without transforms the raw bytes are all there is to try.
    if (reference.m_transforms.empty() || out.equals(reference.m_digestValue)) return SignedText::kOk;
    for (const DSigReference::Transform& transform : reference.m_transforms) {
        LogNull quiet;
        // Canonicalization is the one kind of transform that can be repeated on outside data, so
        // another kind ends the attempt before the data is parsed as text.
        if (xmlsig::Canonicalization().setUri(transform.algorithm, quiet)) continue;
        failWithName(m_log, transform.algorithm.getString(), "transform for data outside the document");
        return SignedText::kOtherFailure;
    }
    // It may be the document as it was before the transforms.
    DataBuffer bytes;
    StringBuffer xml, digest;
    if (!(data ? bytes.append(*data) : bytes.loadFileX(path, m_log)) || !bytes.convertXmlToUtf8(m_log) ||
        !xml.takeFromDb(bytes))
        return SignedText::kMismatch;
    // Both canonical forms are tried on the spot, because verifyReferenceDigest makes no second
    // attempt for an external reference.
    for (const bool formerForm : {false, true}) {
        if (digestCanonicalForm(reference, xml, formerForm, digest, m_log) && digest.equals(reference.m_digestValue))
            return out.setString(digest) ? SignedText::kOk : SignedText::kOtherFailure;
    }
    // "out" still has the digest of the raw bytes, which is known not to fit, so the caller logs
    // both values and reports kMismatch.
    return SignedText::kOk;
}

// ---- Digests ----

// One attempt; answers the reason.
int ClsXmlDSig::verifyReferenceDigest2(int index, bool& externalMissing) {
    LogContextExitor context(m_log, "verifyReferenceDigest_inner");
    m_log.LogDataLong("index", index);
    const DSigReference* reference = getReference(index);
    if (!reference) {
        m_log.LogError("No Reference at index");
        return SignedText::kNoReference;
    }
    if (!reference->getHashAlg()) {
        m_log.LogError("This digest method isn't known.");
        m_log.LogDataSb("digestMethod", reference->m_digestMethod);
        return SignedText::kOtherFailure;
    }
    StringBuffer uri(reference->m_uri), digest;
    // Blanks around the URI would otherwise hide a leading "#", or make an empty URI look like the
    // name of a file.
    uri.trim2();
    int reason;
    if (uri.getSize() && uri.charAt(0) != '#') {
        reason = digestExternal(index, *reference, uri, digest, externalMissing);
    } else {
        if (uri.getSize()) m_log.LogData("sameDocumentUri", uri.getString() + 1);
        if (!uri.getSize() && !m_cmaStpDocument) m_log.LogInfo("URI is the entire XML document.");
        SignedText& document = m_state->document;
        reason = document.digest(*reference, {selected(), document.map().parent(selected())}, digest, m_log);
    }
    if (reason != SignedText::kOk) return reason;
    m_log.LogDataSb("calculatedDigest", digest);
    m_log.LogDataSb("storedRefDigest", reference->m_digestValue);
    return digest.equals(reference->m_digestValue) ? SignedText::kOk : SignedText::kMismatch;
}

// Some signers sort attributes by their names as written, this library once had a canonical form of its own, and a
// document may have been signed again. What fits stays for the rest of the document.
bool ClsXmlDSig::retryReferenceDigest(int index) {
    // Each bit in "changes" flips one setting against its first value, and 0 is left out since
    // that combination has just failed. With 5, the form and the following signatures are flipped
    // and the attribute order stays. If neither sorting nor a later signature can matter, only 1
    // is tried; with both possible there are up to seven attempts.
    const XmlSigQuirks first = *this;
    const bool mayResort = !m_attrSortingBugAlways && m_state->document.map().attributeOrdersMayDiffer() &&
                           (!m_dtePreprocess || m_attrSortingBug);
    const bool mayBeSignedAgain = m_state->document.hasFollowing(selected());
    enum { kOtherForm = 1, kOtherOrder = 2, kSignedAgain = 4, kAll = 7 };
    for (int changes = 1; changes <= kAll; ++changes) {
        if ((changes & kOtherOrder && !mayResort) || (changes & kSignedAgain && !mayBeSignedAgain)) continue;
        m_formerForm = first.m_formerForm != !!(changes & kOtherForm);
        m_attrSortingBug = first.m_attrSortingBug != !!(changes & kOtherOrder);
        m_leavesOutFollowing = first.m_leavesOutFollowing != !!(changes & kSignedAgain);
        m_log.LogInfo(m_formerForm ? "Retry with the former canonical form..." : "Retry with the standard form...");
        if (changes & kOtherOrder) m_log.LogDataBool("attributeSortingBug", m_attrSortingBug);
        if (changes & kSignedAgain) m_log.LogDataBool("withoutFollowingSignatures", m_leavesOutFollowing);
        bool externalMissing;
        if (verifyReferenceDigest2(index, externalMissing) != SignedText::kOk) continue;
        if (m_attrSortingBug)
            m_log.LogInfo("This signature was produced by software having the attribute sorting bug.");
        return true;
    }
    // No combination fitted, so the settings go back to what they were; otherwise a changed
    // document would leave its last guess to the references after it.
    static_cast<XmlSigQuirks&>(*this) = first;
    return false;
}

bool ClsXmlDSig::verifyReferenceDigest(int index, bool& externalMissing) {
    LogContextExitor context(m_log, "verifyReferenceDigest");
    externalMissing = false;
    m_refFailReason = verifyReferenceDigest2(index, externalMissing);
    if (m_refFailReason == SignedText::kOk) return true;
    m_log.LogDataLong("invalidDigestReason", m_refFailReason);
    // A retry can only help where a digest was calculated and differed. kMismatch also implies
    // that the reference was found, so the pointer isn't null here. If the retry fails, the reason
    // of the first attempt remains.
    const bool mayFit = m_refFailReason == SignedText::kMismatch && !getReference(index)->isExternal();
    if (!mayFit || !retryReferenceDigest(index)) return false;
    m_refFailReason = SignedText::kOk;
    return true;
}

bool ClsXmlDSig::verifyAllReferences() {
    m_log.LogDataX("externalRefDirs", m_externalRefDirs);
    m_state->document.limitWork();
    int failures = 0, changed = 0;
    // The loop goes on after a failure so that the log names each bad reference. A missing
    // external file is logged even when it's ignored, but then it doesn't count: one such file and
    // one changed element give one failure. Afterwards m_refFailReason is that of the last
    // reference.
    for (int index = 0, count = get_NumReferences(); index < count; ++index) {
        bool externalMissing = false;
        if (verifyReferenceDigest(index, externalMissing)) continue;
        m_log.LogError("Failed to verify reference digest");
        m_log.LogDataLong("referenceIndex", index);
        changed += m_refFailReason == SignedText::kMismatch;
        if (!externalMissing || !m_ignoreExternalRefs) ++failures;
    }
    if (failures) m_log.LogDataLong("refFailureCount", failures);
    if (changed)
        m_log.LogData("cause", "What was signed has been changed: it doesn't have the digest in the signature.");
    return failures == 0;
}

bool ClsXmlDSig::VerifyReferenceDigest(int index) {
    Call call(*this, "VerifyReferenceDigest");
    bool externalMissing = false;
    // Set beforehand, so that there is a reason even when checkDocument fails and no digest is
    // tried.
    m_refFailReason = SignedText::kOtherFailure;
    if (selected() != XmlSigMap::kNone) m_state->document.limitWork();
    // Without a selected signature the document check is skipped and getReference reports the
    // error, which makes the reason kNoReference. IgnoreExternalRefs has no say here: a missing
    // file is a failure when its reference is asked for by index.
    return call.ends(
        ((selected() == XmlSigMap::kNone || checkDocument(m_log)) && verifyReferenceDigest(index, externalMissing)) ||
        failWith(m_log, "Failed to verify reference digest"));
}
