#pragma once

// What MemoryWatch.h knows of a thread. To find it takes longer than to look at it, so the exported layer, where short
// calls count, keeps the reference for a call.
struct MemoryState {
    enum Value : char { kUnwatched, kWhole, kLost };

    static MemoryState& ofThread();

    Value value = kUnwatched;
};
