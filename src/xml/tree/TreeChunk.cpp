/*
 * Allocates chunks, frees whole lists of them, and counts down the nodes of shared ones.
 */
#include "xml/tree/TreeChunk.h"

#include <cstdlib>
#include <new>

#include "core/base/MemoryWatch.h"

TreeChunk* TreeChunk::create(size_t size) {
    void* memory = malloc(sizeof(TreeChunk) + size);
    return MemoryWatch::noted(memory) ? new (memory) TreeChunk : nullptr;
}

void TreeChunk::destroyAll(TreeChunk* first) {
    while (first) {
        TreeChunk* next = first->next;
        free(first);
        first = next;
    }
}

// Documents on other threads may have nodes in here.
void TreeChunk::releaseNodes(uint32_t count) {
    // fetch_sub gives the count from before, so equality means that these were the last nodes.
    if (numNodes.fetch_sub(count, std::memory_order_acq_rel) == count) free(this);
}
