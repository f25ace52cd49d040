/*
 * Fills a document's cross-reference list, beginning at the offset behind the last startxref and
 * going back by way of /Prev. Each section's entries go into m_xref and its dictionary into
 * m_trailers, so both lists run from new to old. Tables and streams differ in how their rows are
 * read, but end in the same append. A missing trailer, missing rows or a bad hybrid stream only
 * clear m_xrefIsWhole, while other damage fails with a numbered error. What was added before a
 * failure stays in the document.
 */
#include <algorithm>
#include <set>

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"

// Follows the chain of cross-reference sections, tables and streams alike, from the newest to the oldest.
class _zvPdf::XrefReader {
  public:
    XrefReader(_zvPdf& doc, LogBase& log) : m_doc(doc), m_log(log) {}

    bool read();

  private:
    // The bytes that each field takes in a stream's row, from /W. readLayout lets none exceed 8,
    // so the sum is at most 24.
    struct Widths {
        int32_t type, value, gen;
        size_t sum() const { return static_cast<size_t>(type + value + gen); }
    };

    bool findStart(uint32_t& offset) const;
    bool parseXref(uint32_t offset, const _zvPdfDict*& trailer);
    bool readTable(PdfScanner& scanner, const _zvPdfDict*& trailer);
    bool readTableEntries(PdfScanner& scanner, uint32_t count);
    void readHybridStream(const _zvPdfDict& trailer, uint32_t firstTableEntry);
    bool readStream(size_t offset, uint32_t overridesFreeFrom, const _zvPdfDict*& trailer);
    bool readLayout(const _zvPdfDict& dict, Widths& widths, PdfList<int32_t>& index) const;
    bool refuseEntry();
    bool readRows(PdfText& rows, const Widths& widths, uint32_t count, uint32_t overridesFreeFrom);
    PdfObject keepTrailer(const PdfObjectPlace& place);

    _zvPdf& m_doc;
    LogBase& m_log;
    // The offsets of hybrid streams go in here as well, so a /Prev that leads to any section
    // already tried ends the chain.
    std::set<uint32_t> m_offsetsSeen;
};

bool _zvPdf::readXref(LogBase& log) { return XrefReader(*this, log).read(); }

// The last one that stands between white space. 0 when there is none.
static size_t searchBackForToken(PdfText image, PdfText token) {
    // A token at offset 0 or at the very end has no neighbour on one side and doesn't count, which
    // leaves 0 free to mean none. Each further search begins one byte before the last hit.
    for (size_t at = image.rfind(token); at != PdfText::npos && at > 0; at = image.rfind(token, at - 1)) {
        const size_t end = at + token.size();
        if (end < image.size() && PdfScanner::isWhiteSpace(image[at - 1]) && PdfScanner::isWhiteSpace(image[end]))
            return at;
    }
    return 0;
}

static constexpr PdfText kStart = "startxref";

// Looks for the header of an object of generation 0 behind the last startxref. Without that token
// the search begins at 0, so such a header counts wherever it is.
bool _zvPdf::endsInUpdate() const {
    return image().find(" 0 obj", searchBackForToken(image(), kStart)) != PdfText::npos;
}

bool _zvPdf::XrefReader::findStart(uint32_t& offset) const {
    const size_t at = searchBackForToken(m_doc.image(), kStart);
    if (!at) return pdfParseError(100, m_log);
    PdfScanner scanner(m_doc.image(), at + kStart.size());
    scanner.skipWs_Only();
    if (!scanner.scanDecimalDigits(offset)) return pdfParseError(103, m_log);
    return offset < m_doc.image().size() || pdfParseError(104, m_log);
}

bool _zvPdf::XrefReader::read() {
    uint32_t offset = 0;
    if (!findStart(offset)) return false;
    m_log.LogInfo("-- Parsing xref --");
    // insert gives false for an offset seen before. If the section at 9000 has /Prev 5000 and that
    // one has /Prev 9000, the loop ends after two rounds, and the result is still true.
    for (bool isNewest = true; m_offsetsSeen.insert(offset).second; isNewest = false) {
        const _zvPdfDict* trailer = nullptr;
        if (!parseXref(offset, trailer)) return pdfParseError(isNewest ? 107 : 109, m_log);
        // The next offset is written into the variable that the loop tests. A null trailer comes
        // from a table that broke off, and ends the chain just as a missing /Prev does.
        if (!trailer || !trailer->getDictUint32(m_doc, "/Prev", offset, m_log)) {
            m_log.LogInfo("No /Prev. This was the final trailer.");
            break;
        }
        if (m_log.m_verboseLogging) m_log.LogDataUint32("prevTrailerIdx", offset);
        if (offset >= m_doc.image().size()) return pdfParseError(108, m_log);
    }
    m_log.LogInfo("-- Done parsing xref --");
    return true;
}

bool _zvPdf::XrefReader::parseXref(uint32_t offset, const _zvPdfDict*& trailer) {
    LogContextExitor context(m_log, "parseXref", m_log.m_verboseLogging);
    PdfScanner scanner(m_doc.image(), offset);
    scanner.skipWs();
    const size_t start = scanner.position();
    const bool isTable = scanner.skip("xref");
    // True for the newest section alone: read puts its offset in before the call, and a hybrid
    // stream's offset is added later than this. The offset that is kept is the one behind any
    // white space.
    if (m_offsetsSeen.size() == 1) {
        m_doc.m_xrefType = isTable ? kXrefTable : kXrefStream;
        m_doc.m_sectionOffset = static_cast<uint32_t>(start);
    }
    if (m_log.m_verboseLogging)
        m_log.LogInfo(isTable ? "This xref section is a standard cross reference section..."
                              : "This xref section is a cross reference stream object...");
    if (!isTable) return m_doc.chargeScanning(start - offset, m_log) && readStream(start, UINT32_MAX, trailer);

    // Taken before the table adds its rows. It tells the hybrid stream which free entries it may
    // override: those from this table on, not those of newer sections.
    const uint32_t firstEntry = m_doc.m_xref.totalNumXrefObjects();
    if (!readTable(scanner, trailer) || !m_doc.chargeScanning(scanner.position() - offset, m_log)) return false;
    if (trailer) readHybridStream(*trailer, firstEntry);
    return true;
}

PdfObject _zvPdf::XrefReader::keepTrailer(const PdfObjectPlace& place) {
    // The sections are read as plain text even where the rest of the document is encrypted.
    const PdfObject trailer = _zvPdfObject2::create(m_doc, place, _zvPdfObject2::kNeverEncrypted, m_log);
    if (!trailer || !trailer->checkCacheDict(m_log) || !m_doc.m_trailers.append(trailer.get())) return {};
    // The list holds a bare pointer and needs a reference of its own, which is counted only once
    // the append has succeeded. It also keeps the dictionary alive for callers who use it after
    // their PdfObject is gone.
    trailer->incRefCount();
    return trailer;
}

// ---- Tables ----

bool _zvPdf::XrefReader::readTable(PdfScanner& scanner, const _zvPdfDict*& trailer) {
    bool hasSubSection = false;
    for (scanner.skipWs(); !scanner.skip("trailer"); scanner.skipWs()) {
        uint32_t first, count;
        // Anything but two numbers or the word trailer breaks the table off. After at least one
        // subsection this is borne: the entries stay and `trailer` remains null. Without one it is
        // an error.
        if (!scanner.scanTwoDecimalNumbers(first, count)) {
            m_doc.m_xrefIsWhole = false;
            return hasSubSection || pdfParseError(201, m_log);
        }
        LogContextExitor context(m_log, "subsection", m_log.m_verboseLogging);
        if (m_log.m_verboseLogging) {
            m_log.LogDataUint32("firstObjNum", first);
            m_log.LogDataUint32("numObjects", count);
        }
        m_doc.m_xref.beginSubSection(first);
        if (!readTableEntries(scanner, count)) return false;
        hasSubSection = true;
    }
    scanner.skipWs();
    PdfObjectPlace place;
    if (!scanner.parseDirectObject(place.token, m_log)) return pdfParseError(106, m_log);
    const PdfObject object = keepTrailer(place);
    if (!object) return pdfParseError(176, m_log);
    trailer = object->checkCacheDict(m_log);
    return true;
}

bool _zvPdf::XrefReader::readTableEntries(PdfScanner& scanner, uint32_t count) {
    constexpr uint32_t kLastGeneration = 65535;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t value, gen;
        scanner.skipWs();
        if (!scanner.scanTwoDecimalNumbers(value, gen)) return pdfParseError(203, m_log);
        scanner.skipWs();
        bool inUse = scanner.skip("n");
        if (!inUse && !scanner.skip("f")) return pdfParseError(205, m_log);
        // The entry "0000000000 65536 n" becomes a free one of generation 65535. Otherwise the
        // cast to 16 bits would turn 65536 into 0 and leave an object in use at offset 0.
        if (value == 0 && gen == kLastGeneration + 1) {  // as some writers begin their tables
            inUse = false;
            gen = kLastGeneration;
        }
        if (!m_doc.m_xref.append(
                {value, static_cast<uint16_t>(gen), inUse ? PdfXrefEntry::kInUse : PdfXrefEntry::kFree}))
            return refuseEntry();
    }
    return true;
}

// The table is meant to do without it.
void _zvPdf::XrefReader::readHybridStream(const _zvPdfDict& trailer, uint32_t firstTableEntry) {
    uint32_t offset;
    // The stream's own /Prev isn't followed, since its dictionary ends up here: the chain goes on
    // from the table's trailer. If the stream can't be read, the table's entries still stand.
    const _zvPdfDict* unused;
    if (!trailer.getDictUint32(m_doc, "/XRefStm", offset, m_log) || !m_offsetsSeen.insert(offset).second) return;
    if (offset >= m_doc.image().size() || !readStream(offset, firstTableEntry, unused)) m_doc.m_xrefIsWhole = false;
}

// ---- Streams ----

bool _zvPdf::XrefReader::readStream(size_t offset, uint32_t overridesFreeFrom, const _zvPdfDict*& trailer) {
    PdfObjectPlace place;
    // How much there is to charge is known only after the parse. The call with 0 lets a refusal
    // stop the work before it, and the later one leaves out the stream's data.
    if (!m_doc.chargeScanning(0, m_log)) return false;
    const bool parsed = m_doc.parseIndirectObject(offset, place, m_log);
    m_doc.chargeScanning(place.end - offset - place.streamData.size(), m_log);
    if (!parsed) return pdfParseError(place.id.objNum ? 2840 : 2857, m_log);
    if (!place.isStream) return pdfParseError(2843, m_log);
    const PdfText type = PdfElements::findValue(place.token, "/Type");
    if (type != "/XRef") return pdfParseError(beginsWith(type, "/") ? 2846 : 2845, m_log);
    const PdfObject stream = keepTrailer(place);
    if (!stream) return pdfParseError(2843, m_log);
    trailer = stream->checkCacheDict(m_log);

    Widths widths;
    PdfList<int32_t> index;
    PdfStreamData data;
    if (!readLayout(*trailer, widths, index)) return false;
    if (!stream->getDecodedStreamData(m_doc, m_doc.m_decodeBudget, data, m_log)) return pdfParseError(2854, m_log);
    // Pairs of a first number and a count; a single number left over at the end is ignored.
    // readRows shortens data.bytes, so each pair goes on where the last one stopped: [0 1 20 2]
    // makes the first row object 0 and the next two 20 and 21.
    for (uint32_t i = 0; i + 1 < index.size(); i += 2) {
        if (index[i] < 0 || index[i + 1] < 0) return pdfParseError(9117, m_log);
        m_doc.m_xref.beginSubSection(static_cast<uint32_t>(index[i]));
        if (!readRows(data.bytes, widths, static_cast<uint32_t>(index[i + 1]), overridesFreeFrom)) return false;
    }
    return true;
}

// Checks what readRows relies on. Eight bytes are as much as its 64-bit value holds, and with a
// sum of 0 it would add `count` rows without using up a byte. Without /Index there is one
// subsection, from 0, with /Size entries.
bool _zvPdf::XrefReader::readLayout(const _zvPdfDict& dict, Widths& widths, PdfList<int32_t>& index) const {
    PdfList<int32_t> w;
    if (!dict.getDictArrayIntValues("/W", w, m_log) || w.size() != 3 ||
        !std::all_of(w.begin(), w.end(), [](int32_t width) { return width >= 0 && width <= 8; }))
        return pdfParseError(2847, m_log);
    widths = {w[0], w[1], w[2]};
    if (widths.sum() == 0) return pdfParseError(2847, m_log);
    uint32_t size;
    if (!dict.getDictUint32(m_doc, "/Size", size, m_log)) return pdfParseError(2853, m_log);
    if (dict.hasDictKey("/Index")) return dict.getDictArrayIntValues("/Index", index, m_log);
    return index.append(0) && index.append(static_cast<int32_t>(std::min<uint32_t>(size, INT32_MAX)));
}

// Takes a big-endian field off the front. What doesn't fit is UINT32_MAX.
static uint32_t uintFromBytes(PdfText& rows, int32_t width) {
    // The bytes 01 F4 give 1 * 256 + 244 = 500, and a width of 0 gives 0. The cast keeps bytes
    // from 80 upwards from turning negative. The caller must make sure that `width` bytes are
    // left, as remove_prefix doesn't check.
    uint64_t value = 0;
    for (const char byte : rows.substr(0, static_cast<size_t>(width))) value = value << 8 | static_cast<uint8_t>(byte);
    rows.remove_prefix(static_cast<size_t>(width));
    return static_cast<uint32_t>(std::min<uint64_t>(value, UINT32_MAX));
}

bool _zvPdf::XrefReader::refuseEntry() {
    m_log.LogError("There are more cross-reference entries, or higher object numbers, than an honest file has.");
    return pdfParseError(9117, m_log);
}

bool _zvPdf::XrefReader::readRows(PdfText& rows, const Widths& widths, uint32_t count, uint32_t overridesFreeFrom) {
    // Under /W [1 2 1] the row 01 01 F4 00 has type 1, value 500 and generation 0. The fields have
    // to be taken off in this order, and a type field of no width means that the objects are in
    // use.
    for (; count && rows.size() >= widths.sum(); --count) {
        const uint32_t type = widths.type ? uintFromBytes(rows, widths.type) : uint32_t{PdfXrefEntry::kInUse};
        if (type > PdfXrefEntry::kCompressed) {
            m_log.LogDataUint32("entryType", type);
            return pdfParseError(9118, m_log);
        }
        const uint32_t value = uintFromBytes(rows, widths.value), gen = uintFromBytes(rows, widths.gen);
        if (!m_doc.m_xref.append({value, static_cast<uint16_t>(gen), PdfXrefEntry::Type(type)}, overridesFreeFrom))
            return refuseEntry();
    }
    // If ten rows of 4 bytes are announced and 30 bytes are there, seven are added, `count` ends
    // at 3 and 2 bytes stay unused.
    if (count) m_doc.m_xrefIsWhole = false;
    return true;
}
