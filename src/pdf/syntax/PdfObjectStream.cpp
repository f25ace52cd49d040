#include "pdf/syntax/PdfObjectStream.h"

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfStrings.h"

bool PdfObjectStream::load(_zvPdf& doc, _zvPdfIndirectObj& stream, LogBase& log) {
    constexpr uint32_t kMostMembers = 65535;
    LogContextExitor context(log, "cacheObjectStream", log.m_verboseLogging);
    const _zvPdfDict* dict = stream.checkCacheDict(log);
    if (!dict) return pdfParseError(6834, log);
    if (!dict->dictKeyValueEquals("/Type", "/ObjStm")) {
        if (!dict->hasDictKey("/Type")) log.LogError("Has no /Type dictionary entry.");
        if (dict->hasDictKey("/Type")) logRawPdfBytesQP("sbType", dict->getDictRawData("/Type"), 64, log);
        return pdfParseError(6830, log);
    }
    uint32_t first, count;
    if (!dict->getDictUint32(doc, "/First", first, log)) return pdfParseError(5813, log);
    if (!dict->getDictUint32(doc, "/N", count, log)) return pdfParseError(5819, log);
    if (count < 1 || count > kMostMembers) return pdfParseError(5820, log);
    if (!stream.getDecodedStreamData(doc, doc.m_decodeBudget, m_data, log)) return pdfParseError(6831, log);
    if (!m_data.storage.empty() && m_data.storage.minimizeMemoryUsage()) m_data.bytes = textOf(m_data.storage);
    return readHeader(first, count, log);
}

// Offsets rise, so that no byte belongs to two members.
bool PdfObjectStream::readHeader(uint32_t first, uint32_t count, LogBase& log) {
    PdfScanner header(m_data.bytes.substr(0, first));
    while (m_members.size() < count) {
        header.skipWs();
        if (header.atEnd()) return pdfParseError(3739, log);
        Member member;
        if (!header.scanTwoDecimalNumbers(member.objNum, member.offset)) break;
        if (uint64_t{first} + member.offset >= m_data.bytes.size()) break;  // cut off
        member.offset += first;
        if (!m_members.empty() && member.offset <= m_members.last().offset) return pdfParseError(3740, log);
        if (!m_members.append(member)) return pdfParseError(5818, log);
    }
    return true;
}

PdfObject PdfObjectStream::getCompressedObject(uint32_t index, uint32_t objNum, uint64_t& budget, LogBase& log) const {
    if (index >= m_members.size() || m_members[index].objNum != objNum) {
        log.LogDataUint32("objIdx", index);
        log.LogDataUint32("szObjectStream", m_members.size());
        return pdfNoResult<PdfObject>(3773, log);
    }
    const size_t end = index + 1 < m_members.size() ? m_members[index + 1].offset : m_data.bytes.size();
    PdfScanner scanner(m_data.bytes.substr(0, end), m_members[index].offset);
    scanner.skipWs();
    PdfText token;
    if (!scanner.parseDirectObject(token, log)) return pdfNoResult<PdfObject>(3746, log);
    if (token.size() > budget) {
        log.LogError("The compressed objects are too large for a PDF of this size.");
        return {};
    }
    budget -= token.size();
    return _zvPdfIndirectObj3::create({objNum, 0}, token);
}
