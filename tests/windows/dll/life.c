// Loads and frees the DLL more often than a process has thread-local slots.
#include <zelvane/c/ZvCrypt2U.h>

#include "library.h"

#define DLL L"zelvaneMono-9_5_0.dll"

int main(void) {
    library = LoadLibraryW(DLL);
    find("ZvCrypt2U_CreateW");
    FreeLibrary(library);
    puts(GetModuleHandleW(DLL) ? "still loaded" : "unloaded");

    for (int round = 0; round < 1200; round++) {
        library = LoadLibraryW(DLL);
        ZvCrypt2U* object = ZV(ZvCrypt2U_CreateW)();
        ZV(ZvCrypt2U_lastErrorTextW)(object);
        ZV(ZvCrypt2U_DisposeW)(object);
        FreeLibrary(library);
    }
    puts("loaded often");
    return 0;
}
