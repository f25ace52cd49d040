#pragma once

#include "codec/ppmd/PpmdContext.h"
#include "codec/ppmd/PpmdTables.h"

// The heap of a PPMd model, in units of 12 bytes.
//
// From its beginning grows the text; behind that lie blocks of one to 128 units, handed out upwards, and contexts,
// handed out downwards from the end. Freed blocks are kept in a list for each size class and now and then merged with
// their neighbours. When a model runs out of room it starts anew, so that each choice made here shows in the compressed
// data.
class PpmdSubAllocState {
  public:
    using STATE = PpmdContext::STATE;

    static constexpr unsigned int kUnit = 12;

    // When neighbours are merged: before larger blocks are looked for, or after none was found.
    enum Gluing { kBeforeSearch, kAfterSearch };

    explicit PpmdSubAllocState(Gluing gluing) : m_gluing(gluing) {}
    ~PpmdSubAllocState() { stop(); }
    PpmdSubAllocState(const PpmdSubAllocState&) = delete;
    PpmdSubAllocState& operator=(const PpmdSubAllocState&) = delete;

    bool start(unsigned int megabytes);  // keeps a heap of that size
    void stop();
    uint32_t size() const { return m_size; }
    void reset();  // forgets all that was handed out

    PpmdContext* context(uint32_t ref) const { return reinterpret_cast<PpmdContext*>(m_heap + ref); }
    STATE* states(uint32_t ref) const { return reinterpret_cast<STATE*>(m_heap + ref); }
    uint32_t ref(const void* p) const { return static_cast<uint32_t>(static_cast<const unsigned char*>(p) - m_heap); }

    // ---- The text ----
    uint8_t textAt(uint32_t ref) const { return m_heap[ref]; }
    // False when the text meets the blocks.
    bool addText(uint8_t symbol) {
        m_heap[m_text++] = symbol;
        return m_text < m_unitsStart;
    }
    bool isContext(uint32_t successor) const { return successor >= m_unitsStart; }
    uint32_t m_text = 0;  // where the next symbol goes

    // ---- Blocks; 0 when there is no more room ----
    static unsigned int classOf(unsigned int units) { return kPpmdTables.units2Indx[units - 1]; }
    static unsigned int unitsOf(unsigned int sizeClass) { return kPpmdTables.indx2Units[sizeClass]; }
    uint32_t allocContext() {
        if (m_hiUnit != m_loUnit) return m_hiUnit -= kUnit;
        return m_free[0].head ? take(0) : allocUnitsRare(0);
    }
    uint32_t allocUnits(unsigned int sizeClass) {
        if (m_free[sizeClass].head) return take(sizeClass);
        const uint32_t size = unitsOf(sizeClass) * kUnit;
        if (m_hiUnit - m_loUnit < size) return allocUnitsRare(sizeClass);
        m_loUnit += size;
        return m_loUnit - size;
    }
    void free(uint32_t block, unsigned int sizeClass) {
        FreeList& list = m_free[sizeClass];
        *node(block) = {kFreeStamp, list.head, unitsOf(sizeClass)};
        list.head = block;
        ++list.count;
    }
    uint32_t grow(uint32_t block, unsigned int units);  // by one unit
    uint32_t shrink(uint32_t block, unsigned int units, unsigned int newUnits);

    // ---- For models that give up contexts in place of starting anew ----
    uint32_t usedMemory() const;
    void freeUnit(uint32_t block);                        // gives the lowest block to the text
    uint32_t moveUp(uint32_t block, unsigned int units);  // away from the text, if there is a place
    void expandText();                                    // by the free blocks that follow it
    unsigned int freeBlocks(unsigned int sizeClass) const { return m_free[sizeClass].count; }
    void putOffGluing(unsigned int n) { m_glueCount += n; }
    void glueSoon() { m_glueCount = 0; }

  private:
    struct PpmdBlkNode {
        uint32_t stamp;
        uint32_t next;
        uint32_t units;
    };
    struct FreeList {
        uint32_t count;
        uint32_t head;
    };
    static constexpr uint32_t kFreeStamp = 0xFFFFFFFF;  // no context and no state begins like this

    PpmdBlkNode* node(uint32_t ref) const { return reinterpret_cast<PpmdBlkNode*>(m_heap + ref); }
    uint32_t take(unsigned int sizeClass) {
        FreeList& list = m_free[sizeClass];
        const uint32_t block = list.head;
        list.head = node(block)->next;
        --list.count;
        return block;
    }
    void split(uint32_t block, unsigned int sizeClass, unsigned int newClass);
    void freeRun(uint32_t block, unsigned int units);
    uint32_t allocUnitsRare(unsigned int sizeClass);
    void glueFreeBlocks();

    const Gluing m_gluing;
    unsigned char* m_heap = nullptr;
    uint32_t m_size = 0;
    uint32_t m_unitsStart = 0, m_loUnit = 0, m_hiUnit = 0;
    uint32_t m_glueCount = 0, m_glueRounds = 0;
    FreeList m_free[PpmdTables::kClasses];
};
