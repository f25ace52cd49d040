#pragma once

#include "core/base/InputLimits.h"
#include "pdf/syntax/PdfTypes.h"

struct PdfXrefEntry {
    enum Type : uint8_t { kFree, kInUse, kCompressed };

    uint32_t value;  // the next free number, the offset in the file, or the number of the object stream
    uint16_t gen;    // of a compressed object, its index in the stream
    Type type;

    uint32_t genNum() const { return type == kCompressed ? 0 : gen; }
    char letter() const { return "fnc"[type]; }
};

// A run of consecutive numbers in one section.
struct _zvPdfXrefSubSection {
    uint32_t m_firstObjNum, m_count;
    uint32_t m_firstEntry;  // among those of the whole document
};

// The entries of all cross-reference sections, from the newest to the oldest. For each number the newest one decides.
class PdfXref {
  public:
    void clear();
    // To be told before reading.
    void setFileSize(uint32_t size) { m_most = InputLimits::kPdfObjects + size; }

    // ---- Reading. False beyond the limits, and when memory is short. ----
    void beginSubSection(uint32_t firstObjNum) { m_open = {firstObjNum, 0, m_entries.size()}; }
    // It also takes the place of a free entry among those from `overridesFreeFrom` on: a hybrid section's table lists
    // as free what its stream has.
    bool append(const PdfXrefEntry& entry, uint32_t overridesFreeFrom = UINT32_MAX);

    // ---- Looking up ----
    uint32_t size() const { return m_newest.size(); }  // the highest number and one
    uint32_t totalNumXrefObjects() const { return m_entries.size(); }
    const PdfXrefEntry* find(uint32_t objNum) const {
        return objNum < size() && m_newest[objNum] ? &m_entries[m_newest[objNum] - 1] : nullptr;
    }
    bool exists(PdfId id) const {
        const PdfXrefEntry* entry = find(id.objNum);
        return entry && entry->type != PdfXrefEntry::kFree && entry->genNum() == id.genNum;
    }

    const PdfList<_zvPdfXrefSubSection>& subSections() const { return m_xrefSubSections; }
    const PdfXrefEntry& entryAt(const _zvPdfXrefSubSection& run, uint32_t i) const {
        return m_entries[run.m_firstEntry + i];
    }
    // All of them, superseded ones too, until visit(id, entry) is false.
    template <class Visit>
    bool forEach(Visit visit) const {
        for (const _zvPdfXrefSubSection& run : m_xrefSubSections) {
            for (uint32_t i = 0; i < run.m_count; ++i) {
                const PdfXrefEntry& entry = entryAt(run, i);
                if (!visit(PdfId{run.m_firstObjNum + i, entry.genNum()}, entry)) return false;
            }
        }
        return true;
    }

  private:
    PdfList<PdfXrefEntry> m_entries;
    PdfList<_zvPdfXrefSubSection> m_xrefSubSections;  // none is empty
    PdfList<uint32_t> m_newest;                       // by number: the index of its entry and one
    _zvPdfXrefSubSection m_open = {};
    uint32_t m_most = InputLimits::kPdfObjects;  // entries, and the highest number
};
