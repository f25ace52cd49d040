/*
 * Turns a loaded document into the bytes of a PDF. Both ways begin by emptying the output and the
 * lists in begin(), put down objects, and end in finish(), which sorts the collected entries and
 * writes the cross-reference section and the trailer from them. In between, list() takes one entry
 * for each object number and refuses a second. Offsets come from the current size of the output,
 * so an object must be listed right before its bytes are appended.
 */
#include "pdf/document/PdfWriter.h"

#include <cstdio>
#include <tuple>

#include "core/log/LogContextExitor.h"
#include "crypto/random/ZelvaneRand.h"
#include "pdf/syntax/PdfSyntax.h"

// ---- The two ways ----

bool PdfWriter::writeOriginalWithUpdates() {
    LogContextExitor context(m_log, "writeOriginalWithUpdates");
    begin(kIncremental);
    const PdfText original = m_doc.image();
    if (original.size() <= 9) return failWith(m_log, "Original PDF too small to be valid PDF.");
    m_out.appendStored(original);
    // The first change has to begin on a line of its own, also when the file ends right after
    // %%EOF.
    if (original.back() != '\n' && original.back() != '\r') m_out.newBytes().appendChar('\r');
    return writeUpdates() && finish(m_doc.m_xrefType);
}

bool PdfWriter::writeWithConsolidatedXref(_zvPdf::XrefType type) {
    LogContextExitor context(m_log, "writeWithConsolidatedXref");
    begin(kConsolidated);
    writeHeader();
    // The changes go first: their numbers are then listed, and copyObjects() passes over the
    // stored versions that they replace.
    return writeUpdates() && copyObjects() && finish(type);
}

bool PdfWriter::writeOptimizedWithConsolidatedXref(_zvPdf::XrefType type) {
    LogContextExitor context(m_log, "writeOptimizedWithConsolidatedXref");
    begin(kConsolidated);
    writeHeader();
    return (copyObjects() || failWith(m_log, "Failed to fetch PDF object when writing optimized..")) && finish(type);
}

PdfOutput::Position PdfWriter::positionOf(const _zvPdfIndirectObj3& update) const {
    // The positions run parallel to the document's changes, so the answer holds only while that
    // list is as it was at the last write. For an object that isn't found there it is the end of
    // the output.
    for (uint32_t i = 0; i < m_updatePositions.size(); ++i) {
        if (m_doc.updates()[i] == &update) return m_updatePositions[i];
    }
    return m_out.position();
}

void PdfWriter::getOutputVersion(const _zvPdf& doc, uint32_t& major, uint32_t& minor) {
    const auto header = std::make_pair(doc.m_pdfMajorVersion, doc.m_pdfMinorVersion);
    // Pairs compare by the major number first: 1.4 becomes 1.6, while 1.7 and 2.0 stay.
    std::tie(major, minor) = std::max(header, std::make_pair(uint32_t{1}, uint32_t{6}));
}

// ---- Objects ----

void PdfWriter::begin(Mode mode) {
    m_mode = mode;
    m_out.clear();
    m_entries.clear();
    m_listed.clear();
    m_updatePositions.clear();
    m_numCopied = 0;
}

bool PdfWriter::list(uint32_t objNum, const PdfXrefEntry& entry) {
    // The visit marks the number as taken, which is what copyObjects() looks at later. Two changes
    // with the same number make the whole write fail here.
    if (m_listed.isFirstVisit(objNum) && m_entries.append({objNum, entry})) return true;
    m_log.LogError("The object cannot be listed, or is to be written twice.");
    m_log.LogDataUint32("objectId", objNum);
    return false;
}

bool PdfWriter::listHere(PdfId id) {
    // The cast may cut off a size beyond 32 bits, but finish() then refuses the output for its
    // size.
    return list(id.objNum,
                {static_cast<uint32_t>(m_out.size()), static_cast<uint16_t>(id.genNum), PdfXrefEntry::kInUse});
}

bool PdfWriter::writeUpdates() {
    for (_zvPdfIndirectObj3* object : m_doc.updates()) {
        // Position and offset are both taken before writeToDb() makes the output grow.
        if (!m_updatePositions.append(m_out.position()) || !listHere(object->id()) ||
            !object->writeToDb(m_doc, m_out.newBytes(), m_log))
            return pdfParseError(m_mode == kIncremental ? 18001 : 185101, m_log);
    }
    return true;
}

void PdfWriter::writeHeader() {
    uint32_t major, minor;
    getOutputVersion(m_doc, major, minor);
    // The comment line with four bytes above 127 marks the file as binary for programs that would
    // otherwise treat it as text.
    PdfSyntax("%PDF-", major, '.', minor, "\r%\xE2\xE3\xCF\xD3\r\n").appendTo(m_out.newBytes());
}

bool PdfWriter::copyObjects() {
    // Objects that only the lost part of a section lists would be missing from the copy without
    // notice.
    if (!m_doc.m_xrefIsWhole) return failWith(m_log, "A cross reference section is cut off.");
    PdfMarks xrefStreams;
    for (uint32_t i = 0; i < m_doc.numTrailers(); ++i) {
        if (m_doc.trailerAt(i).m_objType == PdfKind::kStream) xrefStreams.set(m_doc.trailerAt(i).id().objNum, 1);
    }
    const PdfXref& xref = m_doc.xref();
    return xref.forEach([&](PdfId id, const PdfXrefEntry& entry) {
        // forEach() also brings superseded entries. Comparing addresses lets only the one through
        // that find() gives for this number, and listed numbers already have a newer version in
        // the output.
        if (m_listed.get(id.objNum) || xref.find(id.objNum) != &entry) return true;
        if (entry.type == PdfXrefEntry::kInUse) return copyObject(id.objNum, entry, xrefStreams);
        // A compressed object needs no copying of its own: its entry names the object stream,
        // which is copied under its old number, and the index in it. If that stream doesn't exist,
        // the entry is dropped. Free entries are taken over as they are.
        return (entry.type == PdfXrefEntry::kCompressed && !xref.exists({entry.value, 0})) || list(id.objNum, entry);
    });
}

bool PdfWriter::copyObject(uint32_t objNum, const PdfXrefEntry& entry, const PdfMarks& xrefStreams) {
    // No object can begin at offset 0, where the load has found %PDF-, so such an entry is listed
    // as free.
    if (entry.value == 0) return list(objNum, {0, entry.gen, PdfXrefEntry::kFree});
    PdfObjectPlace place;
    const bool isInside = entry.value < m_doc.image().size();
    if (!isInside || !m_doc.parseIndirectObject(entry.value, place, m_log) || place.id.objNum != objNum) {
        m_log.LogError(isInside ? "Failed to find endobj" : "PDF object offset out of range");
        m_log.LogDataUint32("objectId", objNum);
        m_log.LogHex("object_location_hex", entry.value);
        m_log.LogDataUint32("object_location_decimal", entry.value);
        return false;
    }
    PdfScanner start(m_doc.image(), entry.value);
    // The offset may point at white space before the object. With offset 100, the number at 102
    // and the end at 150, the 48 bytes from 102 on are copied.
    start.skipWs_Only();
    m_numCopied += place.end - entry.value;
    // Entries can point at objects that lie inside each other, and the sum of the copies could
    // then grow far beyond the file. For a file of 1000 bytes it ends at 2000.
    if (m_numCopied > 2 * uint64_t{m_doc.image().size()}) return failWith(m_log, "The objects of this PDF overlap.");
    // Old cross-reference streams are left out, as finish() writes a new section. The number alone
    // doesn't decide: a later object may have taken it over, and that one has another /Type.
    if (xrefStreams.get(objNum) && PdfElements::findValue(place.token, "/Type") == "/XRef") return true;
    if (!listHere({objNum, entry.gen})) return false;
    m_out.appendStored(start.rest().substr(0, place.end - start.position()));
    return m_out.newBytes().appendChar('\r');
}

// ---- The cross-reference section ----

bool PdfWriter::finish(_zvPdf::XrefType type) {
    // This has to come before the stream lists itself, or a document without objects would pass.
    // An incremental update without changes ends here too.
    if (m_entries.empty()) return failWith(m_log, "No object entries");
    const auto offset = static_cast<uint32_t>(m_out.size());
    // takeNextNumber() keeps this number free. The counter isn't advanced, so writing again uses
    // the same one.
    const PdfId stream{m_doc.m_nextObjNum + 1, 0};
    // The stream has an entry for itself, with the same offset that startxref gives.
    if (type == _zvPdf::kXrefStream && !listHere(stream)) return false;
    // Changes and copies come in mixed order, but forEachSubSection() and the /Size in
    // makeTrailer() rely on ascending numbers.
    std::sort(m_entries.begin(), m_entries.end(), [](const auto& a, const auto& b) { return a.m_objNum < b.m_objNum; });
    if (type == _zvPdf::kXrefStream && !writeXrefStmObj(stream))
        return failWith(m_log, "Failed to write consolidated xref stream object.");
    if (type == _zvPdf::kXrefTable && !writeXrefStandard())
        return failWith(m_log, "Failed to write consolidated standard xref.");
    PdfSyntax("startxref\r\n", offset, "\r\n%%EOF\r\n").appendTo(m_out.newBytes());
    if (!m_out.isComplete()) return pdfParseError(18012, m_log);
    return m_out.size() <= _zvPdf::kMaxFileSize || failWith(m_log, "The PDF would have 2 GB or more.");
}

// visit(index of the first entry, count) for each run of consecutive numbers.
template <class Visit>
void PdfWriter::forEachSubSection(Visit visit) const {
    // The numbers 3, 4, 5 and 9 give visit(0, 3) and visit(3, 1).
    for (uint32_t first = 0, end = 1; first < m_entries.size(); first = end++) {
        while (end < m_entries.size() && m_entries[end].m_objNum == m_entries[end - 1].m_objNum + 1) ++end;
        visit(first, end - first);
    }
}

bool PdfWriter::makeTrailer(_zvPdfDict& trailer) {
    if (!m_doc.numTrailers()) return failWith(m_log, "No trailer");
    if (!trailer.parsePdfDict(m_doc.trailerAt(0).token(), m_log)) return pdfParseError(17601, m_log);
    // The newest trailer may lack keys that an older one has, and the new trailer must do without
    // the older ones when there is no /Prev.
    for (const char* key : {"/Root", "/Info", "/Encrypt", "/ID"}) {
        const PdfText value = m_doc.getTrailerEntryRawData(key);
        if (!value.empty()) trailer.addIfNotExistKeyValueStr(key, value);
    }
    // These describe the old section: its place in the chain, its rows and its stream data. An old
    // /Prev or /XRefStm would lead to offsets that mean nothing in a new file.
    for (const char* key : {"/XRefStm", "/Prev", "/Type", "/Index", "/W", "/Filter", "/DecodeParms", "/Length", "/DL"})
        trailer.removeKey(key);
    const uint32_t size = m_entries.last().m_objNum + 1;
    // An update lists only the changes, but /Size counts for the whole document: with 40 in the
    // document and 12 as the highest changed number it stays 40. A consolidated file gets 13.
    trailer.addOrUpdateKeyValueUint32("/Size", m_mode == kIncremental ? std::max(size, m_doc.xref().size()) : size);
    return m_mode == kConsolidated || trailer.addOrUpdateKeyValueUint32("/Prev", m_doc.m_sectionOffset);
}

// The second identifier tells the versions of a document apart. The first goes into the key of an encrypted one.
static bool renewFileId(_zvPdfDict& trailer) {
    const PdfText id = trailer.getDictRawData("/ID");
    PdfElements elements(id);
    PdfText first, second;
    // An /ID that is no array of two strings, or whose second one isn't in hexadecimal, stays as
    // it is, and that is no failure.
    if (!beginsWith(id, "[") || !elements.next(first) || !elements.next(second) || second[0] != '<') return true;
    DataBuffer random;
    // Without its two brackets, the string has two digits for each byte: 34 characters make 16
    // random bytes, so the length is kept.
    return ZelvaneRand::randomBytes((sizeOf(second) - 2) / 2, random) &&
           trailer.addOrUpdateKeyValue("/ID", PdfSyntax('[', first, '<', PdfSyntax::Hex{textOf(random)}, ">]"));
}

bool PdfWriter::writeXrefStandard() {
    LogContextExitor context(m_log, "writeXrefStandard");
    auto isCompressed = [](const auto& listed) { return listed.m_entry.type == PdfXrefEntry::kCompressed; };
    if (std::any_of(m_entries.begin(), m_entries.end(), isCompressed))
        return failWith(m_log, "Invalid entry type in standard cross reference section.");
    DataBuffer& out = m_out.newBytes();
    out.appendStr("xref\r");
    if (m_mode == kIncremental && m_log.hasOption("AddXRefFreeEntry")) out.appendStr("0 1\r0000000000 65535 f\r\n");
    forEachSubSection([&](uint32_t first, uint32_t count) {
        PdfSyntax(m_entries[first].m_objNum, ' ', count, '\r').appendTo(out);
        for (uint32_t i = first; i < first + count; ++i) {
            const PdfXrefEntry& entry = m_entries[i].m_entry;
            char line[24];
            // Readers find entries by counting, so each line must have exactly 20 bytes: 10
            // digits, a space, 5 digits, a space, the letter and the line end. Offset 1234 gives
            // "0000001234 00000 n".
            snprintf(line, sizeof line, "%010u %05u %c\r\n", entry.value, unsigned{entry.gen}, entry.letter());
            out.appendStr(line);
        }
    });
    _zvPdfDict trailer;
    if (!makeTrailer(trailer) || !renewFileId(trailer)) return false;
    return (out.appendStr("trailer\r") && trailer.writeToDb(out, m_log) && out.appendChar('\n')) ||
           pdfParseError(17605, m_log);
}

// The number of bytes that the value needs, at least one: 0 takes 1 and 70000 takes 3.
static uint32_t widthOf(uint32_t value) {
    uint32_t numBytes = 1;
    while (value >>= 8) ++numBytes;
    return numBytes;
}

static void uintToBytes(uint32_t value, uint32_t width, DataBuffer& out) {
    while (width--) out.appendChar(static_cast<unsigned char>(value >> 8 * width));
}

bool PdfWriter::writeXrefStmObj(PdfId id) {
    LogContextExitor context(m_log, "writeXrefStmObj");
    uint32_t valueWidth = 2, genWidth = 1;
    // All rows share the same widths, so the largest values must be known before the first row is
    // written.
    for (const _zvXrefRewriteEntry& listed : m_entries) {
        valueWidth = std::max(valueWidth, widthOf(listed.m_entry.value));
        genWidth = std::max(genWidth, widthOf(listed.m_entry.gen));
    }
    DataBuffer rows, dictionary;
    for (const _zvXrefRewriteEntry& listed : m_entries) {
        // The type goes out as its number in the enum, 0, 1 or 2, which is what the format
        // expects; the enum's order can't change. With widths 3 and 1, an object in use at offset
        // 70000 becomes the bytes 01, 01 11 70, 00.
        rows.appendChar(listed.m_entry.type);
        uintToBytes(listed.m_entry.value, valueWidth, rows);
        uintToBytes(listed.m_entry.gen, genWidth, rows);
    }
    PdfSyntax index('[');
    // Pairs of first number and count: 3, 4, 5 and 9 give [3 3 9 1].
    forEachSubSection(
        [&](uint32_t first, uint32_t count) { index.add(first ? " " : "", m_entries[first].m_objNum, ' ', count); });

    _zvPdfDict trailer;
    if (!makeTrailer(trailer)) return false;
    trailer.addOrUpdateKeyValue("/Type", "/XRef");
    trailer.addOrUpdateKeyValue("/Index", index.add(']'));
    trailer.addOrUpdateKeyValue("/W", PdfSyntax("[1 ", valueWidth, ' ', genWidth, ']'));
    trailer.addOrUpdateKeyValue("/Filter", "/FlateDecode");
    // One missing byte would shift all rows behind it, so the rows are checked before they are
    // used.
    if (rows.isIncomplete() || !trailer.writeToDb(dictionary, m_log)) return pdfParseError(17722, m_log);
    const PdfOwnedObject stream = _zvPdfIndirectObj3::createStream(id, textOf(dictionary), textOf(rows));
    // A reader needs this stream to find /Encrypt in the first place, so it must be readable
    // without the key.
    if (stream) stream->m_encryptOnOutput = false;
    return (stream && stream->writeToDb(m_doc, m_out.newBytes(), m_log)) || pdfParseError(17723, m_log);
}
