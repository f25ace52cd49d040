// Loading, trailers and changes.

#include "pdf/document/_zvPdf.h"

#include <algorithm>

#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

static constexpr char kTooLarge[] = "PDF files of 2 GB and more are not supported.";
static constexpr uint64_t kTimesTheFile = 20;  // what compressed data may yield

// The lists own a reference on each object, so each one is given back as it is popped. The version
// becomes 1.7, which stands if the next header can't be read; the budgets are set anew by
// finishLoad().
void _zvPdf::clearPdf() {
    while (!m_updatedObjs.empty()) m_updatedObjs.pop()->decRefCount();
    while (!m_trailers.empty()) m_trailers.pop()->decRefCount();
    clearCache();
    m_cmaps.hashClear();
    m_xref.clear();
    m_fileData.clearWithDeallocate();
    m_fileId1.clear();
    m_fileId2.clear();
    m_inputEncrypt.clear();
    m_versionText.clear();
    m_pdfMajorVersion = 1;
    m_pdfMinorVersion = 7;
    m_xrefType = kXrefTable;
    m_xrefIsWhole = true;
    m_sectionOffset = m_linearizedObjNum = m_nextObjNum = m_encryptObjNum = 0;
}

uint64_t _zvPdf::maxDecodedSize() const {
    // Small files get the fixed minimum, larger ones 20 times their size.
    return std::max(InputLimits::kPdfStreams, kTimesTheFile * m_fileData.getSize());
}

bool _zvPdf::hasKey(LogBase& log) const {
    return !m_inputEncrypt.isLocked() || failWith(log, "The PDF is encrypted, and its key is not known.");
}

// ---- Loading ----

bool _zvPdf::initFromFile(const char* path, LogBase& log) {
    LogContextExitor context(log, "initFromFile");
    clearPdf();
    bool hasSize = false;
    // Asked before loading, so that a file that is too large isn't read into memory first. If the
    // size can't be told, loading goes on, and initialParse() checks what has arrived.
    if (FileSys::fileSizeUtf8_64(path, nullptr, hasSize) > kMaxFileSize && hasSize) return failWith(log, kTooLarge);
    if (m_fileData.loadFileUtf8(path, &log)) return finishLoad(log);
    clearPdf();
    return failWith(log, "Failed to load PDF file.");
}

bool _zvPdf::initFromBuffer(const DataBuffer& bytes, LogBase& log) {
    clearPdf();
    if (bytes.empty()) return failWith(log, "Empty PDF");
    return m_fileData.ensureBuffer(bytes.getSize()) && m_fileData.append(bytes) && finishLoad(log);
}

bool _zvPdf::finishLoad(LogBase& log) {
    constexpr uint64_t kScansOfTheFile = 4, kSpareScanning = 1 << 20;
    constexpr uint64_t kLeastForMembers = 8 << 20;
    // The limits must stand before initialParse(), which already draws on them. A file of 1 MiB
    // may have 5 MiB scanned, 4 for the file and 1 to spare, and gets 20 MiB for members.
    m_xref.setFileSize(m_fileData.getSize());
    m_decodeBudget = maxDecodedSize();
    m_memberBudget = std::max(kLeastForMembers, kTimesTheFile * m_fileData.getSize());
    m_scanBudget = kScansOfTheFile * m_fileData.getSize() + kSpareScanning;
    if (initialParse(log)) {
        // The identifiers come before the encryption, since the key may depend on them.
        initFileIds(log);
        if (initEncrypt(log)) {
            clearCache();  // it was filled before all entries, and the key, were known
            if (endsInUpdate())
                log.LogData("warning", "The file's last update is cut off: the document is as it was before that.");
            return true;
        }
        log.LogError("Failed to initialize encryption params.");
    }
    clearPdf();
    return false;
}

bool _zvPdf::initialParse(LogBase& log) {
    LogContextExitor context(log, "initialParse");
    if (m_fileData.empty()) return failWith(log, "Empty PDF.");
    if (m_fileData.getSize() > kMaxFileSize) return failWith(log, kTooLarge);
    PdfScanner scanner(image());
    if (!scanner.skip("%PDF-")) return failWith(log, "PDF does not begin with %PDF-");
    // This moves the scanner past the version, and checkLinearized() goes on from there with a
    // copy of its own.
    readVersion(scanner, log);
    checkLinearized(scanner, log);
    if (!readXref(log))
        return failWith(log, "The PDF is damaged or incomplete: its cross-reference data cannot be read.");
    const int64_t declaredSize = PdfScanner::integerOf(getTrailerEntryRawData("/Size"));
    m_nextObjNum = m_xref.size();
    // /Size can only raise the counter, and only within the highest number allowed. If the highest
    // listed object is 9, the counter is 10; a /Size of 12 makes it 12, and the first new object
    // gets 13.
    if (declaredSize > m_nextObjNum && declaredSize <= PdfId::kMaxObjNum) m_nextObjNum = uint32_t(declaredSize);
    return true;
}

void _zvPdf::readVersion(PdfScanner& scanner, LogBase& log) {
    constexpr size_t kLongest = 11;
    const PdfText token = scanner.rest().substr(0, scanner.rest().find_first_of("\t\n\r "));
    scanner.advance(token.size());
    // Without white space nearby the token would be a large part of the file. It is then not kept
    // as the version's text, and the default numbers stay.
    if (token.size() > kLongest) return;
    m_versionText.appendN(token.data(), sizeOf(token));
    PdfScanner digits(token);
    uint32_t major, minor;
    // Both numbers are set or neither, so a version that is half readable doesn't mix with the
    // default.
    if (!digits.scanDecimalDigits(major) || !digits.skip(".") || !digits.scanDecimalDigits(minor)) return;
    m_pdfMajorVersion = major;
    m_pdfMinorVersion = minor;
    log.LogDataUint32("m_pdfMajorVersion", major);
    log.LogDataUint32("m_pdfMinorVersion", minor);
}

void _zvPdf::checkLinearized(PdfScanner scanner, LogBase& log) {
    LogContextExitor context(log, "checkLinearized");
    PdfId id;
    scanner.skipWs();
    // Only the first object after the header can tell that the file is linearized. Anything else
    // there is no error, and m_linearizedObjNum stays 0.
    if (!scanner.scanTwoDecimalNumbers(id.objNum, id.genNum) || !scanner.skipWs_Only() || !scanner.skip("obj")) return;
    log.LogDataUint32("firstObjNum", id.objNum);
    scanner.skipWs();
    if (PdfElements::findValue(scanner.rest(), "/Linearized").empty()) return;
    m_linearizedObjNum = id.objNum;
    log.LogDataUint32("LinearizedDictObjNum", id.objNum);
}

// Only decryption needs them, and tells when it can't do without.
void _zvPdf::initFileIds(LogBase& log) {
    LogContextExitor context(log, "initFileIds");
    // The array may be an object of its own, so a reference is followed first.
    const PdfText value = resolve(getTrailerEntryRawData("/ID"), log);
    if (value.empty()) {
        log.LogInfo("No /ID in trailer (OK if PDF verison is < 2.0 and the PDF is not encrypted).");
        return;
    }
    PdfElements elements(value);
    PdfText first, second;
    if (!beginsWith(value, "[") || !elements.next(first) || !unescapePdfString(first, m_fileId1, log) ||
        !elements.next(second) || !unescapePdfString(second, m_fileId2, log)) {
        // Reported only: the load goes on with the identifiers it has.
        log.LogError("trailer /ID contains unexpected value.");
        logRawPdfBytesQP("value", value, 200, log);
    } else if (log.m_verboseLogging) {
        log.LogDataHexDb("ID_1", m_fileId1);
        log.LogDataHexDb("ID_2", m_fileId2);
    }
}

bool _zvPdf::initEncrypt(LogBase& log) {
    LogContextExitor context(log, "initEncrypt");
    const PdfText value = getTrailerEntryRawData("/Encrypt");
    // An entry that is null counts as absent, as everywhere in PDF.
    if (value.empty() || value == "null") {
        log.LogInfo("No /Encrypt dictionary.  This PDF is not encrypted.");
        return true;
    }
    PdfId id;
    // A dictionary that stands directly in the trailer has no number, and this stays 0.
    if (PdfScanner::readReference(value, id)) m_encryptObjNum = id.objNum;
    _zvPdfDict dict;
    if (!getTrailerDictionary("/Encrypt", dict, log)) return pdfParseError(25190, log);
    return m_inputEncrypt.load(*this, dict, log);
}

// ---- Trailers ----

PdfText _zvPdf::getTrailerEntryRawData(PdfText key) const {
    LogNull quiet;
    // The first trailer that has the key ends the search, so an update's value hides older ones.
    // The value comes as it is written: a reference such as "12 0 R" isn't followed.
    for (_zvPdfIndirectObj* trailer : m_trailers) {
        const PdfText value = trailer->checkCacheDict(quiet)->getDictRawData(key);
        if (!value.empty()) return value;
    }
    return {};
}

PdfObject _zvPdf::getTrailerIndirectObject(PdfText key, LogBase& log) {
    PdfId id;
    // Null also for a value that stands directly in the trailer; getTrailerDictionary() takes both
    // kinds.
    return PdfScanner::readReference(getTrailerEntryRawData(key), id) ? fetchPdfObject(id, log) : PdfObject();
}

bool _zvPdf::getTrailerDictionary(PdfText key, _zvPdfDict& out, LogBase& log) {
    const PdfText token = resolve(getTrailerEntryRawData(key), log);
    return !token.empty() && (out.parsePdfDict(token, log) || pdfParseError(3224, log));
}

// ---- Changes ----

bool _zvPdf::takeNextNumber(PdfId& id, LogBase& log) {
    // One is kept for a cross-reference stream.
    if (m_nextObjNum + 1 >= PdfId::kMaxObjNum) return failWith(log, "The PDF has no object numbers left.");
    // Counted up first, so the new number lies above all that the file lists or declares. A number
    // isn't given back if creating its object fails.
    id = {++m_nextObjNum, 0};
    return true;
}

PdfOwnedObject _zvPdf::newPdfDataObject(PdfText token, LogBase& log) {
    PdfId id;
    // The object isn't yet among the changes. It is written only after addPdfObjectToUpdates().
    const PdfOwnedObject object = takeNextNumber(id, log) ? _zvPdfIndirectObj3::create(id, token) : PdfOwnedObject();
    return object ? object : pdfNoResult<PdfOwnedObject>(19370, log);
}

PdfOwnedObject _zvPdf::newStreamObject(PdfText data, Compression compression, PdfText entries, LogBase& log) {
    // `entries` land inside the brackets, so they must be bare pairs of key and value.
    const PdfSyntax dictionary("<<", compression == kFlate ? "/Filter/FlateDecode" : "", "/Length 0", entries, ">>");
    PdfId id;
    PdfOwnedObject stream;
    if (takeNextNumber(id, log)) stream = _zvPdfIndirectObj3::createStream(id, dictionary, data);
    return stream ? stream : pdfNoResult<PdfOwnedObject>(19390, log);
}

PdfOwnedObject _zvPdf::newVersionOf(_zvPdfIndirectObj& object, LogBase& log) {
    // Number 0 marks a direct value, which has no place of its own in the file that a new version
    // could replace.
    return object.id().objNum ? object.makePdfObjectCopy(*this, log) : newPdfDataObject(object.token(), log);
}

bool _zvPdf::addPdfObjectToUpdates(const PdfOwnedObject& object) {
    // The list's own reference is taken only once the object is in it, so a failure leaves the
    // count alone. Duplicates aren't noticed here, but PdfWriter::list() refuses to write a number
    // twice.
    if (!object || !m_updatedObjs.append(object.get())) return false;
    object->incRefCount();
    return true;
}

_zvPdf::UpdateScope::~UpdateScope() {
    while (m_doc.m_updatedObjs.size() > m_count) m_doc.m_updatedObjs.pop()->decRefCount();
    // The numbers given out in the scope will be used again, so its objects must not be added to
    // the changes afterwards.
    m_doc.m_nextObjNum = m_counter;
}
