#pragma once

// The library's own reference to itself, so that a program which unloads it doesn't take the code from threads that
// still run or wait for work.
struct LibraryHold {
    static void take();     // before a thread is started, on Windows with the first lock; several are no more than one
    static void release();  // when all of them have ended. On Windows it is for good.
};
