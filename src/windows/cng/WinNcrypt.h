#pragma once

#include "windows/capi/WinCrypt32.h"
// It needs the system's main header.
#include <ncrypt.h>

// The functions of ncrypt.dll, which is not linked. They answer 0 for success, so none is called unless load was true.
namespace WinNcrypt {

inline SystemDll dll("ncrypt.dll");

SYSTEM_FUNCTION(NCryptDecrypt);
SYSTEM_FUNCTION(NCryptEnumKeys);
SYSTEM_FUNCTION(NCryptEnumStorageProviders);
SYSTEM_FUNCTION(NCryptExportKey);
SYSTEM_FUNCTION(NCryptFinalizeKey);
SYSTEM_FUNCTION(NCryptFreeBuffer);
SYSTEM_FUNCTION(NCryptFreeObject);
SYSTEM_FUNCTION(NCryptGetProperty);
SYSTEM_FUNCTION(NCryptImportKey);
SYSTEM_FUNCTION(NCryptOpenKey);
SYSTEM_FUNCTION(NCryptOpenStorageProvider);
SYSTEM_FUNCTION(NCryptSetProperty);
SYSTEM_FUNCTION(NCryptSignHash);

// Whether they are all there. The answer is final, and a failure is logged once.
bool load(LogBase& log);

// True for 0; otherwise it logs the message and the status.
bool succeeded(SECURITY_STATUS status, const char* message, LogBase& log);

inline void releaseObject(ULONG_PTR handle) { NCryptFreeObject(handle); }

}  // namespace WinNcrypt

using NcryptHandle = OwnedHandle<WinNcrypt::releaseObject>;
