#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// A block of memory in which the parser lays nodes and their texts side by side. A node's texts lie in its own chunk,
// so a chunk is free once its last node is. As long as all memory of a document lies in chunks that no other document
// shares, it lists them and frees them without looking at the nodes.
struct TreeChunk {
    static constexpr size_t kAlign = 8;

    static TreeChunk* create(size_t size);  // with that many bytes behind the header; null when memory is short
    static void destroyAll(TreeChunk* first);
    void releaseNodes(uint32_t count);  // the chunk goes with the last one

    char* begin() { return reinterpret_cast<char*>(this + 1); }

    TreeChunk* next = nullptr;  // of the same document
    std::atomic<uint32_t> numNodes{0};
};
