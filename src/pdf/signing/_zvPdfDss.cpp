/*
 * Reads and extends the store of certificates and OCSP replies that the catalog names under /DSS.
 * Extending is the work of a StoreUpdate that lives for one call: it reads what is stored, makes
 * sure that the signatures verify, sees to /VRI, adds the chains with their replies, and last the
 * certificates of the responders. New streams become updates at once, while the changed store and
 * its arrays are handed to the document at the end. m_certs and m_answers remember what the store
 * holds, so that it isn't stored again. The JSON output walks over the same streams and changes
 * nothing.
 */
#include "pdf/signing/_zvPdfDss.h"

#include <set>
#include <string>

#include "asn1/Der.h"
#include "core/base/_clsOwner.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"
#include "pdf/document/PdfJson.h"
#include "pdf/signing/PdfRevocation.h"
#include "pdf/signing/PdfSignatures.h"
#include "pdf/syntax/PdfSyntax.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

// ---- Reading ----

// The data of each stream in one of the store's arrays, until visit(data) is false. What can't be read is passed over.
template <class Visit>
void forEachStream(_zvPdf& doc, const _zvPdfDict& store, const char* key, LogBase& log, Visit visit) {
    constexpr uint64_t kLeastBudget = 16 << 20, kTimesTheFile = 4;  // DER doesn't shrink much
    // One budget serves the whole array, not each stream. A file of 1 MiB gets the least, 16 MiB;
    // one of 10 MiB gets 40 MiB.
    uint64_t budget = std::max<uint64_t>(kLeastBudget, kTimesTheFile * doc.image().size());
    PdfList<PdfId> ids;
    PdfMarks seen;
    if (store.hasDictKey(key) && !store.getDictArrayRefValues(doc, key, _zvPdfDict::kSkipOthers, ids, log))
        pdfParseError(18332, log);
    for (const PdfId id : ids) {
        // An array may list the same object repeatedly; it is visited once.
        if (!seen.isFirstVisit(id.objNum)) continue;
        const PdfObject stream = doc.fetchPdfObject(id, log);
        PdfStreamData data;
        if (!stream || stream->m_objType != PdfKind::kStream) {
            pdfParseError(stream ? 18334 : 18333, log);
        } else if (!stream->getDecodedStreamData(doc, budget, data, log)) {
            pdfParseError(18335, log);
        } else if (!visit(data.bytes)) {
            return;
        }
    }
}

// Unlike a stream that can't be read, one that isn't a certificate ends the walk, because the
// visitor's result is then false.
template <class Visit>
void forEachCertificate(_zvPdf& doc, const _zvPdfDict& store, LogBase& log, Visit visit) {
    forEachStream(doc, store, "/Certs", log, [&](PdfText der) {
        const PdfRef<Certificate> cert = Certificate::createFromDer2(bytesOf(der), sizeOf(der), nullptr, log);
        if (cert) visit(*cert);
        return cert || pdfParseError(18337, log);
    });
}

// The certificates that came with the replies are added to `responders`, which may be null.
template <class Visit>
void forEachOcspReply(_zvPdf& doc, const _zvPdfDict& store, ExtPtrArrayRc* responders, LogBase& log, Visit visit) {
    LogNull quiet;
    forEachStream(doc, store, "/OCSPs", log, [&](PdfText der) {
        DataBuffer reply;
        // The bytes are borrowed from the decoded stream, so `reply` must not be used after this
        // call.
        reply.borrowData(der.data(), sizeOf(der));
        ClsJsonObject json;
        Der::parseOcspReply(reply, json, responders, log.m_verboseLogging ? log : quiet);
        visit(json);
        return true;
    });
}

void writeCertificatesJson(_zvPdf& doc, const _zvPdfDict& store, StringBuffer& out, LogBase& log) {
    const char* comma = "";
    forEachCertificate(doc, store, log, [&](const Certificate& cert) {
        // The exchange gives "" the first time and "," from then on, so commas stand only between
        // the objects.
        out.append2(std::exchange(comma, ","), "{");
        cert.appendDescriptiveJson(out, log);
        StringBuffer base64;
        if (!log.hasOption("NoDssCertDer") && cert.x509().der().encodeDB("base64", base64))
            out.append3(",\"der\":\"", base64.getString(), "\"");
        out.append("}\n");
    });
}

void writeOcspRepliesJson(_zvPdf& doc, const _zvPdfDict& store, StringBuffer& out, LogBase& log) {
    const char* comma = "";
    // No responders are collected here, since only the JSON is wanted.
    forEachOcspReply(doc, store, nullptr, log, [&](ClsJsonObject& json) {
        out.append(std::exchange(comma, ","));
        json.emitToSb(out, log);
    });
}

// ---- Extending ----

class StoreUpdate {
  public:
    StoreUpdate(_zvPdf& doc, PdfSignatures& signatures, PdfRevocation* revocation, SystemCerts& repository,
                LogBase& log)
        : m_doc(doc), m_signatures(signatures), m_revocation(revocation), m_repository(repository), m_log(log) {
        // The holders in the list are freed together with this object.
        m_storedCerts.m_ownsObjects = true;
    }

    bool run(const _zvPdfDict& catalog, uint32_t& newDssObjNum);

  private:
    // One of the store's arrays. `updated` stays null until the first stream is added to it, and
    // an array that is still null at the end isn't written.
    struct Array {
        const char* key;
        int failureCode;
        PdfOwnedObject updated;
    };

    bool open(const _zvPdfDict& catalog);
    _zvPdfDict* editStore();
    bool addVri();
    bool addStream(Array& array, const DataBuffer& der);
    void readStored();
    bool verifySignatures();
    void addValidationData(_clsLastSignerCerts& signers);
    void addChain(const ClsCertChain& chain);
    void addCertToDss(Certificate& cert);
    void checkAddOcsp(Certificate& cert);
    bool addResponders();
    bool certHasOcspResponseInDss(const Certificate& cert, const XString& serial) const;
    // Not a mere question: it also records the certificate, so a second call for the same DER is
    // false. Whoever gets true has to store the certificate, unless it was read from the store.
    bool isNew(const ZelvaneX509& cert) { return m_certs.emplace(textOf(cert.der())).second; }
    void noteFailure(const char* what, const Certificate* cert);

    _zvPdf& m_doc;
    PdfSignatures& m_signatures;
    PdfRevocation* const m_revocation;
    SystemCerts& m_repository;
    LogBase& m_log;

    // Null when the catalog has no /DSS.
    PdfObject m_dssObj;
    // The store as it was read. Edits go to m_newDss and don't show here.
    _zvPdfDict m_stored;
    PdfOwnedObject m_newDss;
    Array m_newCerts = {"/Certs", 26463, {}}, m_newOcsps = {"/OCSPs", 26402, {}};
    ExtPtrArray m_storedCerts;        // of CertificateHolder
    // Filled from the stored replies and from those that are fetched; addResponders stores the
    // ones that are still missing.
    ExtPtrArrayRc m_responders;       // of ZelvaneX509
    std::set<std::string> m_certs;    // their DER
    std::set<std::string> m_answers;  // serial number, ".", hash of the issuer's name
    PdfList<int> m_distinct;          // the signatures, without those that share the dictionary of another
    // One line for each certificate that had trouble. They are gathered, so that one run reports
    // them all, and make run() fail at the end.
    StringBuffer m_failures;
};

// The order matters. The stored certificates must be known before the signatures are verified,
// since they go to the repository that verification uses, and before a chain is added, since
// isNew() would take them for new ones.
bool StoreUpdate::run(const _zvPdfDict& catalog, uint32_t& newDssObjNum) {
    if (!open(catalog)) return pdfParseError(51202, m_log);
    readStored();
    if (!verifySignatures() || !addVri()) return false;
    // Certificates that are stored already may have no reply yet. They need this pass of their
    // own, because addCertToDss returns early for them.
    if (m_revocation && m_storedCerts.getSize()) {
        LogContextExitor context(m_log, "certsAlreadyInDss");
        for (int i = 0; i < m_storedCerts.getSize(); ++i)
            checkAddOcsp(*CertificateHolder::getNthCert(m_storedCerts, i, m_log));
    }
    for (const int index : m_distinct) addValidationData(*m_signatures.signersOf(index));
    if (!addResponders()) return false;
    // The failures so far didn't stop the work, but the changed store and arrays don't reach the
    // document when there were any.
    m_failures.trim2();
    if (m_failures.getSize()) return failWith(m_log, m_failures.getString());

    for (const PdfOwnedObject* changed : {&m_newDss, &m_newCerts.updated, &m_newOcsps.updated}) {
        if (*changed && !m_doc.addPdfObjectToUpdates(*changed)) return false;
    }
    // A store that was missing, or stood directly in the catalog, now is an object with a number
    // that the catalog doesn't know. One that had its own number is still found by the old
    // reference.
    if (m_newDss && !(m_dssObj && m_dssObj->id().objNum)) newDssObjNum = m_newDss->id().objNum;
    return true;
}

// A missing store is begun as an empty one. One that is there but can't be read is an error, as a
// new store in its place would lose what it holds.
bool StoreUpdate::open(const _zvPdfDict& catalog) {
    m_dssObj = catalog.getKeyObj(m_doc, "/DSS", m_log);
    if (m_dssObj) return m_dssObj->m_objType == PdfKind::kDictionary && m_stored.parsePdfDict(m_dssObj->token(), m_log);
    return !m_doc.isUnreadable(catalog.getDictRawData("/DSS"), m_log) && editStore();
}

// The first call makes the new version, later ones go on editing the same one. Call it only when
// something changes, because a store with a new version gets written.
_zvPdfDict* StoreUpdate::editStore() {
    if (!m_newDss) m_newDss = m_dssObj ? m_doc.newVersionOf(*m_dssObj, m_log) : m_doc.newPdfDataObject("<<>>", m_log);
    return m_newDss ? m_newDss->editDict(m_log) : nullptr;
}

void StoreUpdate::readStored() {
    forEachCertificate(m_doc, m_stored, m_log, [&](Certificate& cert) {
        if (!isNew(cert.x509())) return;
        m_repository.addReceivedCert(&cert, m_log);
        CertificateHolder::appendNewCertHolder(&cert, m_storedCerts, m_log);
    });
    // The stored replies matter only to checkAddOcsp, which runs only with a revocation source.
    if (!m_revocation) return;
    LogNull quiet;
    forEachOcspReply(m_doc, m_stored, &m_responders, m_log, [&](ClsJsonObject& json) {
        for (int i = 0, count = json.sizeOfArray("response.cert", quiet); i < count; ++i) {
            StringBuffer key;
            // This is the number that the i in the paths below stands for.
            json.put_I(i);
            // The key is built in one buffer: the serial number, a dot, then the hash appended
            // behind it. certHasOcspResponseInDss must put its key together in the same way, or no
            // stored reply is ever found.
            if (json.sbOfPathUtf8("response.cert[i].serialNumber", key, quiet) && key.appendChar('.') &&
                json.sbOfPathUtf8_inOut("response.cert[i].issuerNameHash", key, quiet))
                m_answers.emplace(key.getString());
        }
    });
}

bool StoreUpdate::verifySignatures() {
    PdfMarks seen;
    for (int i = 0; i < m_signatures.numSignatures(); ++i) {
        const PdfObject signature = m_signatures.getSignatureObject(i, m_log);
        // Several fields may share one signature dictionary, and only the first of them goes on.
        // An object without a number can't be recognized again, so it is always verified.
        if (signature && signature->id().objNum && !seen.isFirstVisit(signature->id().objNum)) continue;
        StringBuffer unusedJson;
        // A signature that has been verified before isn't verified again; its signers are still at
        // hand for addValidationData.
        if (!m_signatures.hasVerified(i) && !m_signatures.verifySignature(i, unusedJson, m_repository, m_log)) {
            m_log.LogError("Invalid signature");
            m_log.LogDataLong("signatureIndex", i);
            m_log.LogInfo("A document is signed again only when all signatures that it has are valid.");
            return false;
        }
        if (!m_distinct.append(i)) return false;
    }
    return true;
}

// The first signature gets an entry, which lists nothing: validators then search the whole store.
bool StoreUpdate::addVri() {
    StringBuffer key;
    if (!m_signatures.getVriKey(0, key, m_log)) return pdfParseError(51232, m_log);
    if (m_stored.hasDictKey("/VRI")) {
        // A /VRI that exists stays as it is. Whether it names the first signature is only logged.
        const PdfText vri = m_doc.resolve(m_stored.getDictRawData("/VRI"), m_log);
        m_log.LogDataBool("vriKeyExists", !PdfElements::findValue(vri, key.getString()).empty());
        return true;
    }
    // The entry comes first, because the /VRI dictionary refers to it by its number, and the store
    // in turn refers to that dictionary.
    const PdfOwnedObject entry = m_doc.newPdfDataObject("<<>>", m_log);
    if (!m_doc.addPdfObjectToUpdates(entry)) return pdfParseError(51231, m_log);
    const PdfOwnedObject vri = m_doc.newPdfDataObject(PdfSyntax("<<", key, ' ', entry->id(), ">>"), m_log);
    if (!m_doc.addPdfObjectToUpdates(vri)) return pdfParseError(51231, m_log);
    return (editStore() && editStore()->addOrUpdateRef("/VRI", vri->id())) || pdfParseError(51233, m_log);
}

bool StoreUpdate::addStream(Array& array, const DataBuffer& der) {
    // The array is prepared when its first stream comes. If it is there but can't be read,
    // `updated` stays null and the call fails below, instead of beginning an empty array that
    // would drop the stored references.
    if (!array.updated && !m_doc.isUnreadable(m_stored.getDictRawData(array.key), m_log)) {
        const PdfObject stored = m_stored.getKeyObj(m_doc, array.key, m_log);
        array.updated = stored ? m_doc.newVersionOf(*stored, m_log) : m_doc.newPdfDataObject("[]", m_log);
        // An array that was missing, or stood directly in the store, is now an object of its own,
        // and the store has to refer to it. If that can't be done, the array is given up, so that
        // the call fails.
        const bool hasMoved = array.updated && !(stored && stored->id().objNum);
        if (hasMoved && !(editStore() && editStore()->addOrUpdateRef(array.key, array.updated->id())))
            array.updated = {};
    }
    const PdfOwnedObject stream = m_doc.newStreamObject(textOf(der), _zvPdf::kFlate, "", m_log);
    return (array.updated && m_doc.addPdfObjectToUpdates(stream) &&
            array.updated->addRefToArray(stream->id(), m_log)) ||
           pdfParseError(array.failureCode, m_log);
}

// A chain that can't be built is logged and passed over. Of a time stamp only the authority's own
// certificate is added, not its chain.
void StoreUpdate::addValidationData(_clsLastSignerCerts& signers) {
    for (int i = 0; i < signers.get_NumSignerCerts(); ++i) {
        _clsOwner owner;
        ClsCertChain* chain = signers.getSignerCertChain(i, m_repository, m_log);
        // The owner releases the chain at the end of each round, so nothing may keep a pointer to
        // it.
        owner.m_object = chain;
        if (chain) addChain(*chain);
        if (!chain) pdfParseError(51212, m_log);
    }
    for (int i = 0; i < signers.get_NumTimestampTokenCerts(); ++i) {
        if (Certificate* authority = signers.getTimestampCertificate(i, m_log)) addCertToDss(*authority);
    }
}

// Both checks only note their failure, and the certificates are added all the same; run() then
// fails because of the note. The subject in the note is that of the first certificate, the
// signer's.
void StoreUpdate::addChain(const ClsCertChain& chain) {
    const Certificate* signer = chain.getCert_doNotDelete(0, m_log);
    if (!m_log.hasOption("NO_VERIFY_CERT_SIGNATURES") && !chain.verifyCertSignatures(false, m_log)) {
        m_log.LogError("One or more certificate signatures in the chain could not be verified.");
        m_log.LogInfo(
            "The keyword \"NO_VERIFY_CERT_SIGNATURES\" in the PDF object's UncommonOptions avoids this error.");
        noteFailure("Certificate signature verification failed", signer);
    }
    if (m_log.hasOption("REQUIRE_EXPLICITLY_TRUSTED_ROOTS") && !chain.isRootTrusted(m_log)) {
        m_log.LogError("Certificate chain root is not trusted.");
        noteFailure("Certificate chain root not trusted", signer);
    }
    for (int i = 0; i < chain.get_NumCerts(); ++i) {
        if (Certificate* cert = chain.getCert_doNotDelete(i, m_log)) addCertToDss(*cert);
    }
}

void StoreUpdate::addCertToDss(Certificate& cert) {
    // Signatures often share issuers. The first chain that brings one stores it and sees to its
    // reply, and later chains stop here.
    if (!isNew(cert.x509())) return;
    LogContextExitor context(m_log, "addCertToDss");
    if (!addStream(m_newCerts, cert.x509().der())) return noteFailure("Storing the cert failed", &cert);
    if (m_revocation) checkAddOcsp(cert);
}

// A reply names the issuer by a hash of its name, and the key in m_answers doesn't tell which
// algorithm made it. So the name is hashed with each of the five in turn. False when the name
// can't be read, which leads to a new reply being fetched.
bool StoreUpdate::certHasOcspResponseInDss(const Certificate& cert, const XString& serial) const {
    DataBuffer issuer;
    if (!cert.getPartDer(Certificate::kIssuerName, issuer, m_log)) return false;
    for (const int hashId :
         {_zvHash::idSha1, _zvHash::idSha256, _zvHash::idMd5, _zvHash::idSha384, _zvHash::idSha512}) {
        DataBuffer digest;
        StringBuffer base64;
        _zvHash::doHash(issuer.getData2(), issuer.getSize(), hashId, digest);
        digest.encodeDB("base64", base64);
        if (m_answers.count(std::string(serial.getUtf8()) + '.' + base64.getString())) return true;
    }
    return false;
}

// Needs m_revocation, which both callers check. A certificate without an OCSP URL, as root
// certificates commonly are, is no failure.
void StoreUpdate::checkAddOcsp(Certificate& cert) {
    LogContextExitor context(m_log, "checkAddOcsp");
    XString serial;
    StringBuffer url;
    cert.getSerialNumber(serial, m_log);
    m_log.LogDataX("certSerial", serial);
    if (!cert.getOcspUrl(url, m_log)) {
        m_log.LogInfo("No OCSP URL for this certificate.");
        return;
    }
    m_log.LogDataSb("OCSP_url", url);
    const bool isStored = certHasOcspResponseInDss(cert, serial);
    m_log.LogInfo(isStored ? "This cert has an OCSP response stored in the DSS"
                           : "No OCSP response for this cert in DSS (1)");
    DataBuffer reply;
    // The fetch is also given m_responders, which is why addResponders may run only after the last
    // call of this method.
    if (!isStored && !(m_revocation->fetchGoodOcspReply(cert, url.getString(), reply, &m_responders) &&
                       addStream(m_newOcsps, reply)))
        noteFailure("OCSP check for cert", &cert);
}

// Without them nobody could check the replies later. They come last, since a responder that is an issuer, too, needs a
// reply of its own.
bool StoreUpdate::addResponders() {
    for (int i = 0; i < m_responders.getSize(); ++i) {
        const auto& cert = *static_cast<const ZelvaneX509*>(m_responders.elementAt(i));
        // Stored by addStream and not by addCertToDss, which would ask for a reply for each
        // responder and so could bring in further ones.
        if (isNew(cert) && !addStream(m_newCerts, cert.der())) return false;
    }
    return true;
}

void StoreUpdate::noteFailure(const char* what, const Certificate* cert) {
    XString subject;
    if (cert) cert->getSubjectDN(subject, m_log);
    // Gives a line such as "OCSP check for cert (subject)"; the parentheses are empty without a
    // certificate.
    PdfSyntax(what, " (", subject.getUtf8(), ")\r\n").appendTo(m_failures);
}

}  // namespace

bool _zvPdfDss::addUpdateDss(_zvPdf& doc, PdfSignatures& signatures, PdfRevocation* revocation, SystemCerts& repository,
                             const _zvPdfDict& catalog, uint32_t& newDssObjNum, LogBase& log) {
    LogContextExitor context(log, "addUpdateDss");
    newDssObjNum = 0;
    if (!signatures.findSignatures(log)) pdfParseError(51200, log);
    // Without signatures there is nothing to add: the result is true, and newDssObjNum stays 0.
    return signatures.numSignatures() == 0 ||
           StoreUpdate(doc, signatures, revocation, repository, log).run(catalog, newDssObjNum);
}

bool _zvPdfDss::getDssJson(_zvPdf& doc, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getDssJson");
    _zvPdfDict catalog, store;
    if (!doc.getTrailerDictionary("/Root", catalog, log)) return pdfParseError(14500, log);
    // The result isn't checked: without a /DSS the store stays empty, and the JSON is "{}".
    catalog.getSubDictionary(doc, "/DSS", store, log);
    PdfJson json(doc, PdfJson::kAllReferences, out, log);
    const char* comma = "";
    // Writes the comma, the key and the opening only for a key that the store has. False therefore
    // also stands for a member that is simply skipped.
    auto beginMember = [&](const char* key, const char* opening) {
        return store.hasDictKey(key) && PdfSyntax(std::exchange(comma, ","), '"', key, "\":", opening).appendTo(out);
    };
    out.appendChar('{');
    if (beginMember("/VRI", "") && !json.toJson(store.getDictRawData("/VRI"))) return false;
    if (beginMember("/Certs", "[")) {
        writeCertificatesJson(doc, store, out, log);
        out.appendChar(']');
    }
    if (beginMember("/OCSPs", "[")) {
        writeOcspRepliesJson(doc, store, out, log);
        out.appendChar(']');
    }
    if (beginMember("/CRLs", "") && !json.toJson(store.getDictRawData("/CRLs"))) return false;
    // Appends aren't checked one by one; the buffer remembers a failed one, and that is asked
    // here. After false, `out` may hold a part of the JSON.
    return out.appendChar('}') && !out.isIncomplete();
}
