// A DLL that calls back when the process ends and its other threads are gone already.
#include <windows.h>

static void (*callback)(void);

__declspec(dllexport) void atEnd(void (*function)(void)) { callback = function; }

BOOL WINAPI DllMain(HINSTANCE self, DWORD reason, void* processEnds) {
    (void)self;
    if (reason == DLL_PROCESS_DETACH && processEnds && callback) callback();
    return TRUE;
}
