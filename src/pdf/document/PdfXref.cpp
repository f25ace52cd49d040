/*
 * Takes in entries as the sections are read, from the newest to the oldest, so that the first one
 * for a number remains the one that find() gives; later ones are kept for forEach().
 */
#include "pdf/document/PdfXref.h"

#include <algorithm>

void PdfXref::clear() {
    m_entries.clear();
    m_xrefSubSections.clear();
    m_newest.clear();
}

bool PdfXref::append(const PdfXrefEntry& entry, uint32_t overridesFreeFrom) {
    const uint64_t number = uint64_t{m_open.m_firstObjNum} + m_open.m_count;
    if (number > std::min(PdfId::kMaxObjNum, m_most) || m_entries.size() >= m_most) return false;
    const auto objNum = static_cast<uint32_t>(number);
    if ((objNum >= size() && !m_newest.resize(objNum + 1)) || !m_entries.append(entry) ||
        (m_open.m_count == 0 && !m_xrefSubSections.append(m_open)))
        return false;
    m_xrefSubSections.last().m_count = ++m_open.m_count;

    uint32_t& newest = m_newest[objNum];
    // m_newest holds the index plus one, with 0 for none. If overridesFreeFrom is 10, a free entry
    // at index 10 is held as 11 and gives way, while one at index 9 stays.
    if (!newest || (newest > overridesFreeFrom && m_entries[newest - 1].type == PdfXrefEntry::kFree))
        newest = m_entries.size();
    return true;
}
