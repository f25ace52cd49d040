// Finding, parsing and keeping the objects of a document.

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/syntax/PdfObjectStream.h"
#include "pdf/syntax/PdfStrings.h"

// ---- Parsing ----

bool _zvPdf::chargeScanning(size_t numBytes, LogBase& log) {
    // The subtraction stops at 0 instead of wrapping around. From then on every call fails, even
    // one for 0 bytes.
    m_scanBudget -= std::min<uint64_t>(m_scanBudget, numBytes);
    return m_scanBudget || failWith(log, "The objects of this PDF overlap.");
}

static int failureCodeOf(PdfText start) {
    // Two characters are needed to tell "<<" of a dictionary from "<" of a hexadecimal string.
    switch (PdfScanner::kindOf(start.substr(0, 2))) {
        case PdfKind::kString:
            return start[0] == '(' ? 1550 : 1553;
        case PdfKind::kArray:
            return 1552;
        case PdfKind::kDictionary:
            return 1561;
        case PdfKind::kBoolean:
            return 1558;
        case PdfKind::kNull:
            return 1559;
        default:
            return 1554;
    }
}

bool _zvPdf::parseNextObject(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log) {
    // Kept because parsing moves the scanner, while the failure code depends on how the object
    // began.
    const PdfText start = scanner.rest();
    if (!scanner.parseDirectObject(place.token, log)) return pdfParseError(failureCodeOf(start), log);
    scanner.skipWs();
    // Only a dictionary can be followed by a stream. For other objects the keyword is left where
    // it is, and the caller then misses its "endobj".
    place.isStream = beginsWith(place.token, "<<") && scanner.skip("stream");
    return !place.isStream || parseStream(scanner, place, log);
}

// The length is believed, never searched for.
bool _zvPdf::parseStream(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log) {
    // The length may be a reference, so this can fetch another object in the middle of parsing
    // this one. A length that is given but can't be resolved has a failure code of its own.
    const PdfText given = PdfElements::findValue(place.token, "/Length"), number = resolve(given, log);
    if (number.empty() && !given.empty()) return pdfParseError(6091, log);
    const int64_t length = PdfScanner::integerOf(number);
    if (length < 0 || (!number.empty() && PdfScanner::kindOf(number) != PdfKind::kNumeric))
        return pdfParseError(6092, log);
    scanner.skipStreamLineEnd();
    // Negative lengths are ruled out above, so the cast can't turn one into a huge number. The
    // check keeps the cut below within the file.
    if (static_cast<uint64_t>(length) > scanner.rest().size()) return pdfParseError(1564, log);
    place.streamData = scanner.rest().substr(0, static_cast<size_t>(length));
    scanner.advance(place.streamData.size());
    scanner.skipWs();
    // This is what confirms the length: apart from white space, the keyword must come right behind
    // the data.
    if (!scanner.skip("endstream")) return pdfParseError(1010, log);
    scanner.skipWs();
    return true;
}

// Reads "12 0 obj", the object and "endobj". Each missing piece has its own code, and a failure
// inside the object adds 9506 to the one already logged.
bool _zvPdf::scanIndirectObject(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log) {
    scanner.skipWs_Only();
    if (!scanner.scanDecimalDigits(place.id.objNum)) {
        logRawPdfBytesQP("sbFragment", scanner.rest(), 20, log);
        return pdfParseError(9500, log);
    }
    if (!scanner.skipWs_Only()) return pdfParseError(9501, log);
    if (!scanner.scanDecimalDigits(place.id.genNum)) return pdfParseError(9502, log);
    if (!scanner.skipWs_Only()) return pdfParseError(9503, log);
    if (!scanner.skip("obj")) return pdfParseError(9504, log);
    scanner.skipWs();
    if (!parseNextObject(scanner, place, log)) return pdfParseError(9506, log);
    return scanner.skip("endobj") || pdfParseError(9514, log);
}

bool _zvPdf::parseIndirectObject(size_t offset, PdfObjectPlace& place, LogBase& log) {
    PdfScanner scanner(image(), offset);
    const bool parsed = scanIndirectObject(scanner, place, log);
    // Set after a failure too, since readFromFile charges for the distance covered either way.
    place.end = scanner.position();
    return parsed;
}

// ---- Fetching ----

void _zvPdf::clearCache() {
    // There may be gaps, as the list grows to the highest number fetched so far. Each object in it
    // holds one reference taken by fetchPdfObject, which is given back here.
    for (_zvPdfIndirectObj* object : m_objCache) {
        if (object) object->decRefCount();
    }
    m_objCache.clear();
    // Without this, objects already tried would count as missing from now on, because they are no
    // longer in the cache.
    m_fetchTried.clear();
}

PdfObject _zvPdf::readFromFile(PdfId id, uint32_t offset, LogBase& log) {
    if (offset >= m_fileData.getSize()) return pdfNoResult<PdfObject>(8840, log);
    if (offset == 0) log.LogError("Object does not exist in this PDF.");
    // Charging nothing just asks whether any budget is left, before work is done.
    if (offset == 0 || !chargeScanning(0, log)) return {};
    PdfObjectPlace place;
    const bool parsed = parseIndirectObject(offset, place, log);
    // Stream data is skipped by its length and not scanned, so it is free. An object of 5000 bytes
    // with 4800 of data costs 200. If that uses up the budget, this object still counts and the
    // next one fails.
    chargeScanning(place.end - offset - place.streamData.size(), log);
    if (!parsed || place.id.objNum != id.objNum) return pdfNoResult<PdfObject>(8841, log);
    // The object number has to match, but a differing generation is accepted and replaced by the
    // one asked for.
    place.id = id;
    // The /Encrypt dictionary and cross-reference streams are stored in the clear even in an
    // encrypted document. Decrypting them would spoil them.
    const bool isClear = id.objNum == m_encryptObjNum || (place.isStream && m_inputEncrypt.m_active &&
                                                          PdfElements::findValue(place.token, "/Type") == "/XRef");
    return _zvPdfObject2::create(*this, place, isClear ? _zvPdfObject2::kNeverEncrypted : _zvPdfObject2::kAsDocument,
                                 log);
}

PdfObject _zvPdf::readFromObjectStream(PdfId id, const PdfXrefEntry& entry, LogBase& log) {
    // For a compressed object the entry gives the number of its stream, whose generation is 0, and
    // in place of a generation the index within it. The stream takes the usual way, so it is
    // cached and counts towards the depth.
    const PdfObject stream = fetchPdfObject({entry.value, 0}, log);
    if (!stream) return pdfNoResult<PdfObject>(8844, log);
    if (stream->m_objType != PdfKind::kStream) return pdfNoResult<PdfObject>(8845, log);
    const PdfObjectStream* members = stream->checkCacheObjectStream(*this, log);
    const PdfObject member =
        members ? members->getCompressedObject(entry.gen, id.objNum, m_memberBudget, log) : PdfObject();
    return member ? member : pdfNoResult<PdfObject>(8846, log);
}

// Each object is tried once, which also ends the fetch of one that is needed to read itself.
PdfObject _zvPdf::fetchPdfObject(PdfId id, LogBase& log) {
    constexpr int kMaxFetchDepth = 32;
    const bool exists = id.objNum && m_xref.exists(id);
    if (exists && id.objNum < m_objCache.size() && m_objCache[id.objNum]) return m_objCache[id.objNum];

    LogContextExitor context(log, "fetchPdfObject", log.m_verboseLogging);
    // The mark is set last. An object refused only because of the depth isn't used up, and can
    // still be fetched later from higher up.
    if (exists && m_fetchDepth < kMaxFetchDepth && m_fetchTried.isFirstVisit(id.objNum)) {
        const PdfXrefEntry entry = *m_xref.find(id.objNum);
        ++m_fetchDepth;
        const PdfObject object = entry.type == PdfXrefEntry::kInUse ? readFromFile(id, entry.value, log)
                                                                    : readFromObjectStream(id, entry, log);
        --m_fetchDepth;
        // The size is looked at after reading, because fetches nested in it may have extended the
        // list.
        if (object && (id.objNum < m_objCache.size() || m_objCache.resize(id.objNum + 1))) {
            object->incRefCount();
            return m_objCache[id.objNum] = object.get();
        }
    }
    log.LogError("Did not find object number in cross reference subsections.");
    id.logNumbers(log);
    return {};
}

PdfObject _zvPdf::followRefRecursive(PdfObject object, LogBase& log) {
    constexpr int kMostHops = 21;
    PdfId id;
    for (int hops = 0; object && object->m_objType == PdfKind::kReference; ++hops) {
        // Follows up to 21 references and gives up at the next, so that a ring of them ends.
        // Objects of other kinds, and null, come back unchanged.
        if (hops == kMostHops || !PdfScanner::readReference(object->token(), id)) return {};
        object = fetchPdfObject(id, log);
    }
    return object;
}

// A token that is no reference is returned as it is. An empty result means that the target
// couldn't be had. The text belongs to the cached object, so it mustn't be used after
// clearCache().
PdfText _zvPdf::resolve(PdfText token, LogBase& log) {
    PdfId id;
    if (!PdfScanner::readReference(token, id)) return token;
    const PdfObject target = followRefRecursive(fetchPdfObject(id, log), log);
    return target ? target->token() : PdfText();  // the cache keeps it
}

// A reference to an object that the cross-reference table doesn't have is not a fault but stands
// for null. Only one that is listed and yields nothing counts.
bool _zvPdf::isUnreadable(PdfText token, LogBase& log) {
    PdfId id;
    if (!PdfScanner::readReference(token, id) || !m_xref.exists(id)) return false;
    return m_xref.find(id.objNum)->value != 0 && resolve(token, log).empty();
}

bool _zvPdf::getPage(PdfId id, _zvPdfPage& page, LogBase& log) {
    LogContextExitor context(log, "getPage");
    const PdfObject object = fetchPdfObject(id, log);
    if (object) return page.takePage(*this, object, log);
    log.LogError("No page object found.");
    id.logNumbers(log);
    return false;
}
