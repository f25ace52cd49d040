#pragma once

#include <cstdio>

class LogBase;
class ZelvaneHandle;

// Plain opens and closes for the few engines that work on a raw stream.
class CF {
  public:
    static FILE* cffopen(const char* path, const char* mode, LogBase* log);
    static void cffclose(FILE* stream);
    static void cfCloseHandle(ZelvaneHandle& handle, LogBase* log);
};
