/*
 * Finds the signature fields of a document's form, sorts them into signed and unsigned ones, and
 * verifies or describes them. findSignatures walks the tree of fields and fills both lists; an
 * index is a position in m_signed, so it has no meaning before that walk or after
 * clearFoundSignatures. The lists hold ids, and the field's object is fetched again when it is
 * needed. verifySignature leaves its result and the signers' certificates in the field's record.
 */
#include "pdf/signing/PdfSignatures.h"

#include <new>

#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"
#include "pdf/document/PdfJson.h"
#include "pdf/syntax/PdfSyntax.h"
#include "pki/cms/_clsLastSignerCerts.h"

// ---- Finding ----

struct PdfSignatures::Candidate {
    PdfId id;
    // isKid tells a field under /Kids from one in /Fields. The other two pass down what the fields
    // above have: the type /Sig, which counts unless the kid has its own /FT, and a signature as
    // the value.
    bool isKid, inheritsSigType, inheritsValue;
};

// The records own their `signers` through bare pointers, so these are deleted before the list is
// emptied. With the flag reset, findSignatures walks the form again.
void PdfSignatures::clearFoundSignatures() {
    for (const SignedField& signature : m_signed) delete signature.signers;
    m_signed.clear();
    m_unsigned.clear();
    m_sigsFound = false;
}

bool PdfSignatures::findSignatures(LogBase& log) {
    LogContextExitor context(log, "findPdfSignatures");
    if (m_sigsFound) return true;
    // Set before the walk, so that the form is searched once, whatever comes of it, until
    // clearFoundSignatures.
    m_sigsFound = true;
    const PdfObject root = m_doc.getTrailerIndirectObject("/Root", log);
    if (!root) return failWith(log, "/Root not found.");
    const _zvPdfDict* catalog = root->checkCacheDict(log);
    if (!catalog) return failWith(log, "/Root not a dictionary.");

    _zvPdfDict form;
    PdfList<Candidate> waiting;
    PdfMarks seen;
    const bool hasForm = catalog->getSubDictionary(m_doc, "/AcroForm", form, log);
    bool ok = addKids(form, "/Fields", {}, waiting, seen, log);
    if (waiting.empty()) log.LogInfo(hasForm ? "This PDF is not signed.." : "This PDF is not signed.");
    // examineField appends kids to this same list. So the loop goes by index and passes a copy, as
    // an append may move the elements. A failure in one field doesn't keep the others from being
    // examined.
    for (uint32_t i = 0; i < waiting.size(); ++i) ok &= examineField(Candidate(waiting[i]), waiting, seen, log);
    log.LogDataLong("numSignatures", numSignatures());
    return ok;
}

// Without a found signature, the bytes of the file are searched for the key. That also finds it
// where it belongs to no signature, so true is only a hint.
bool PdfSignatures::mayBeSigned() const {
    constexpr PdfText kMark = "/ByteRange";
    return numSignatures() ||
           DataBuffer::findBytes2(m_doc.image().data(), sizeOf(m_doc.image()), kMark.data(), sizeOf(kMark));
}

// Each object once, an array that fields share too. False when memory is short.
bool PdfSignatures::addKids(const _zvPdfDict& parent, const char* key, Candidate kid, PdfList<Candidate>& waiting,
                            PdfMarks& seen, LogBase& log) {
    const PdfObject array = m_doc.followRefRecursive(parent.getDictIndirectObjRef(m_doc, key, log), log);
    // Neither a wrong type nor an array that was visited before is an error: there is just nothing
    // to add.
    if (array && (array->m_objType != PdfKind::kArray || !seen.isFirstVisit(array->id().objNum))) return true;
    PdfList<PdfId> ids;
    parent.getDictArrayRefValues(m_doc, key, _zvPdfDict::kSkipOthers, ids, log);
    for (const PdfId id : ids) {
        kid.id = id;
        if (!m_doc.xref().exists(id)) {
            log.LogInfo("Indirect object reference to non-existent PDF object.");
        } else if (seen.isFirstVisit(id.objNum) && !waiting.append(kid)) {
            return false;
        }
    }
    return true;
}

bool PdfSignatures::examineField(const Candidate& candidate, PdfList<Candidate>& waiting, PdfMarks& seen,
                                 LogBase& log) {
    LogContextExitor context(log, "Field", log.m_verboseLogging);
    const PdfObject object = m_doc.fetchPdfObject(candidate.id, log);
    if (!object || object->m_objType != PdfKind::kDictionary) return true;
    const _zvPdfDict* field = object->checkCacheDict(log);
    if (!field) return pdfParseError(8691, log);

    // The field's own /FT goes before an inherited one, even if it names another type.
    const bool isSig = field->hasDictKey("/FT") ? field->dictKeyValueEquals("/FT", "/Sig") : candidate.inheritsSigType;
    // A kid without /T is no field of its own, just a place where its parent is shown.
    const bool isWidget = candidate.isKid && !field->hasDictKey("/T");
    const PdfObject value = isSig ? field->getKeyObj(m_doc, "/V", log) : PdfObject();
    const bool isSigned = value && (value->id().objNum || value->hasDictionary());
    PdfId page;
    // If field 10 has /V and its kid 11 has no /T, 10 is added here and 11 is passed over, so that
    // one signature isn't counted twice. A kid with both /T and /V counts as a signature of its
    // own.
    if (isSigned && !(isWidget && candidate.inheritsValue)) {
        if (!m_signed.append({candidate.id, nullptr, false, false})) return false;
    } else if (isSig && !isWidget && !candidate.inheritsValue && field->getDictIndirectObjRefNums("/P", page)) {
        // Reached only by fields with a reference in /P, as the record has to name the page.
        if (!m_unsigned.append({candidate.id, page})) return false;
    }
    // Once a field is signed, all below it inherit that, at any depth, and none of them can be
    // listed as unsigned.
    return addKids(*field, "/Kids", {{}, true, isSig, isSigned || candidate.inheritsValue}, waiting, seen, log);
}

bool PdfSignatures::isIndex(int index, const char* complaint, LogBase& log) const {
    if (index >= 0 && index < numSignatures()) return true;
    log.LogError(complaint);
    log.LogDataLong("index", index);
    log.LogDataLong("numSignatures", numSignatures());
    return false;
}

PdfObject PdfSignatures::getSignatureObject(int index, LogBase& log) {
    LogContextExitor context(log, "getSignatureObject");
    if (!isIndex(index, "index out of range.", log)) return {};
    const PdfObject field = m_doc.fetchPdfObject(m_signed[static_cast<uint32_t>(index)].field, log);
    const _zvPdfDict* dict = field ? field->checkCacheDict(log) : nullptr;
    if (!dict) return pdfNoResult<PdfObject>(86091, log);
    // A signature dictionary that lies directly in the field has no object number. It gets the
    // field's, because strings may be encrypted under the number of the object that contains them.
    // For the same reason its text is taken as it stands in the file.
    PdfObjectPlace direct;
    direct.id = field->id();
    direct.token = PdfElements::findValue(field->tokenInFile(), "/V");
    const PdfObject value = beginsWith(direct.token, "<<")
                                ? _zvPdfObject2::create(m_doc, direct, _zvPdfObject2::kAsDocument, log)
                                : dict->getKeyObj(m_doc, "/V", log);
    return value ? value : pdfNoResult<PdfObject>(86093, log);
}

// ---- Verifying ----

bool PdfSignatures::verifySignature(int index, StringBuffer& dictionaryJson, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "verifySignature");
    log.LogDataLong("sigIndex", index);
    if (!isIndex(index, "sigIndex out of range.", log)) return false;
    SignedField& record = m_signed[static_cast<uint32_t>(index)];
    // Made at the first verification and used again by later ones. It is emptied each time, so
    // that signers of an earlier run don't remain.
    if (!record.signers) record.signers = new (std::nothrow) _clsLastSignerCerts;
    if (record.signers) record.signers->clearLastSigningCertInfo(log);

    const PdfObject signature = getSignatureObject(index, log);
    if (!signature) log.LogError("No pSigObj!");
    // The dictionary is written as JSON before the signature is verified, so a caller can have it
    // for a bad signature too. If the JSON fails, nothing is verified and the record counts as not
    // good.
    record.isGood =
        signature && record.signers &&
        PdfJson(m_doc, PdfJson::kNoReferences, dictionaryJson, log).toJson(signature->token(), PdfJson::kWrapped) &&
        verifyPdfSignature(m_doc, *signature, repository, *record.signers, record.coversAll, log);
    log.LogDataBool("signatureValid", record.isGood);
    return record.isGood;
}

// ---- Describing ----

bool PdfSignatures::getVriKey(int index, StringBuffer& out, LogBase& log) {
    const PdfObject signature = getSignatureObject(index, log);
    const _zvPdfDict* dict = signature ? signature->checkCacheDict(log) : nullptr;
    DataBuffer contents, digest;
    if (!dict || !dict->getDecodedDictStringBytes("/Contents", contents, log)) return false;
    // Of the whole string, with what fills it up behind the signature: other programs look for that.
    _zvHash::doHash(contents.getData2(), contents.getSize(), _zvHash::idSha1, digest);
    // SHA-1 gives 20 bytes, which make 40 hex digits behind the slash. If /Contents can't be read,
    // `out` keeps its old text.
    out.clear();
    if (!PdfSyntax('/', PdfSyntax::Hex{textOf(digest)}).appendTo(out)) return false;
    log.LogDataSb("contents_sha1_hash", out);
    return true;
}

// Takes names as well as strings: the value of /SubFilter is a name and is copied as it is, that
// of /Reason is a string and needs decoding. This runs findSignatures itself, which
// getSignatureObject doesn't.
bool PdfSignatures::getSignatureDictString(int index, const char* key, StringBuffer& out, LogBase& log) {
    out.clear();
    const PdfObject signature = findSignatures(log) ? getSignatureObject(index, log) : PdfObject();
    const _zvPdfDict* dict = signature ? signature->checkCacheDict(log) : nullptr;
    if (!dict) return false;
    const PdfText name = dict->getDictNameValue(key);
    return name.empty() ? dict->getDecodedDictString(key, out, log) : out.appendN(name.data(), sizeOf(name));
}

bool PdfSignatures::getSignaturesJson(StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getSignaturesJson");
    if (!findSignatures(log)) return false;
    PdfJson json(m_doc, PdfJson::kFieldValues, out, log);
    const char* comma = "";
    out.append("{ \"signatures\": [");
    for (const SignedField& signature : m_signed) {
        const PdfObject field = m_doc.fetchPdfObject(signature.field, log);
        if (!field) continue;
        // The first round gets an empty string, later ones a comma. This has to follow the test
        // above, so that a field that can't be fetched leaves no stray comma.
        out.append(std::exchange(comma, ","));
        if (!json.toJson(field->token())) return false;
    }
    // The single appends aren't checked, so isIncomplete has to answer for all of them at the end.
    return out.append("]}") && !out.isIncomplete();
}

// Gives only the field's own part of its name. Without a /T it is false.
bool PdfSignatures::getFieldName(PdfId field, StringBuffer& utf8, LogBase& log) {
    utf8.clear();
    const PdfObject object = m_doc.fetchPdfObject(field, log);
    const _zvPdfDict* dict = object ? object->checkCacheDict(log) : nullptr;
    return dict && dict->getDecodedDictString("/T", utf8, log);
}

// Climbs by /Parent and puts each name in front: c, then b.c, then a.b.c. Levels without a /T add
// nothing, not even a dot, and `seen` ends a circle of parents.
StringBuffer PdfSignatures::getFullName(PdfId field, LogBase& log) {
    StringBuffer full, name;
    PdfMarks seen;
    while (field.objNum && seen.isFirstVisit(field.objNum)) {
        if (getFieldName(field, name, log)) {
            if (full.getSize()) name.appendChar('.');
            full.prepend(name.getString());
        }
        const PdfObject object = m_doc.fetchPdfObject(field, log);
        const _zvPdfDict* dict = object ? object->checkCacheDict(log) : nullptr;
        if (!dict || !dict->getDictIndirectObjRefNums("/Parent", field)) break;
    }
    return full;
}

// An empty name asks for the first field. The result points into m_unsigned, so it is good only
// until that list changes.
const PdfSignatures::UnsignedField* PdfSignatures::findUnsigned(const StringBuffer& wanted, LogBase& log) {
    LogContextExitor context(log, "unsignedSignatureFields");
    log.LogDataUint32("numUnsignedSignatureFields", m_unsigned.size());
    if (!wanted.getSize() && !m_unsigned.empty()) return &m_unsigned[0];
    const UnsignedField* found = nullptr;
    StringBuffer name, sentence("There is no unsigned signature field ");
    // The loop goes on after a match, so that the log shows every field with a name. If several
    // match, the last one is taken.
    for (const UnsignedField& candidate : m_unsigned) {
        if (!getFieldName(candidate.field, name, log)) continue;
        const bool isWanted = name.equals(wanted) || getFullName(candidate.field, log).equals(wanted);
        log.LogDataSb(isWanted ? "matched" : "unmatched", name);
        if (isWanted) found = &candidate;
    }
    if (found) return found;
    sentence.append3("\"", wanted.getString(), "\" in this document.");
    log.LogError(wanted.getSize() ? sentence.getString() : "Failed to find unsigned signature field.");
    return nullptr;
}

// Gives the fields' own names, not the full ones, from the list that findSignatures has left. A
// field without a readable /T is left out, and having none to report is no failure.
bool PdfSignatures::getUnsignedSigFields(ClsJsonObject& out, LogBase& log) {
    LogContextExitor context(log, "getUnsignedSigFields");
    log.LogDataUint32("numUnsignedSignatureFields", m_unsigned.size());
    StringBuffer name;
    for (const UnsignedField& unsignedField : m_unsigned) {
        if (getFieldName(unsignedField.field, name, log)) out.updateString("unsignedSigField[]", name.getString(), log);
    }
    return true;
}
