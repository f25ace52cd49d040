// Loads and frees the DLL more often than a process has thread-local slots. Then ends while a task holds its object, and
// cleans up when Windows has stopped that thread.
#include <zelvane/c/ZvCrypt2U.h>
#include <zelvane/c/ZvGlobalU.h>
#include <zelvane/c/ZvTaskU.h>

#include "library.h"

#define DLL L"zelvaneMono-9_5_0.dll"

static HANDLE taskRuns;
static ZvCrypt2U* crypt;
static ZvTaskU* task;

static void stay(int percent, int* abort) {
    (void)percent, (void)abort;
    SetEvent(taskRuns);
    Sleep(INFINITE);
}

static void cleanUp(void) {
    const int completed = ZV(ZvTaskU_WaitW)(task, 0);
    const wchar_t* log = ZV(ZvCrypt2U_lastErrorTextW)(crypt);
    ZV(ZvCrypt2U_DisposeW)(crypt);
    ZvGlobalU* global = ZV(ZvGlobalU_CreateW)();
    const int ended = ZV(ZvGlobalU_FinalizeThreadPoolW)(global);
    ZV(ZvGlobalU_DisposeW)(global);
    printf("cleaned up: %d %d %d\n", completed, log != NULL, ended);
    fflush(stdout);
}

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

    library = LoadLibraryW(DLL);
    HMODULE end = LoadLibraryW(L"atend.dll");
    ((void (*)(void (*)(void)))(void*)GetProcAddress(end, "atEnd"))(cleanUp);
    taskRuns = CreateEventW(NULL, FALSE, FALSE, NULL);
    crypt = ZV(ZvCrypt2U_Create2W)(1);
    ZV(ZvCrypt2U_setFnPercentDoneW)(crypt, stay);
    task = ZV(ZvCrypt2U_HashFileENCAsyncW)(crypt, DLL);
    ZV(ZvTaskU_RunW)(task);
    WaitForSingleObject(taskRuns, INFINITE);
    return 0;
}
