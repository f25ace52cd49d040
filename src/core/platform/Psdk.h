#pragma once

// The platform layer: what the rest of the library asks of the operating system.
class Psdk {
  public:
    // Every object whose validity marker is wrong is reported here before the operation returns its failure value.
    // They take no action; a debugger's breakpoint on them finds the caller.
    static void badObjectFound(const char* where);
    static void corruptObjectFound(const char* where);
    static void assertInRange(int value, int low, int high);
};
