/*
 * Gives each thread a zeroed heap block through a fiber-local slot, whose callback wipes and frees
 * it.
 */
#include "core/platform/ThreadSecret.h"
// The system's header comes last.
#include "core/platform/Win32.h"

static void WINAPI wipeAndFree(void* block) {
    if (!block) return;
    wipeMemory(block, HeapSize(GetProcessHeap(), 0, block));
    HeapFree(GetProcessHeap(), 0, block);
}

ThreadSlot::ThreadSlot() {
    // The slot holds the address of wipeAndFree, so this code must stay loaded for as long as
    // threads may end.
    Win32::pinLibrary();
    m_index = FlsAlloc(wipeAndFree);
}

void* ThreadSlot::block(size_t size) const {
    if (m_index == FLS_OUT_OF_INDEXES) return nullptr;
    if (void* known = FlsGetValue(m_index)) return known;
    void* const block = HeapAlloc(GetProcessHeap(), HEAP_ZERO_MEMORY, size);
    if (block && FlsSetValue(m_index, block)) return block;
    wipeAndFree(block);
    return nullptr;
}
