#include "core/platform/ProcessEnd.h"
// The system's header comes last.
#include "core/platform/Win32.h"

// Found when the library is loaded: later it could mean waiting for a thread that loads another one.
static const auto isShuttingDown = reinterpret_cast<BOOLEAN(NTAPI*)()>(
    reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(L"ntdll.dll"), "RtlDllShutdownInProgress")));

bool isProcessEnding() { return isShuttingDown && isShuttingDown(); }
