#include "windows/cng/WinNcrypt.h"

namespace WinNcrypt {

template <typename... Functions>
static bool areThere(LogBase& log, Functions&... functions) {
    return ((functions.isThere() || failWith(log, (std::string(functions.name()) + " function not found.").c_str())) &&
            ...);
}

bool load(LogBase& log) {
    static const bool loaded =
        dll.load(log) &&
        areThere(log, NCryptDecrypt, NCryptOpenKey, NCryptImportKey, NCryptFinalizeKey, NCryptExportKey, NCryptEnumKeys,
                 NCryptFreeBuffer, NCryptEnumStorageProviders, NCryptOpenStorageProvider, NCryptSignHash,
                 NCryptFreeObject, NCryptSetProperty, NCryptGetProperty);
    return loaded;
}

bool succeeded(SECURITY_STATUS status, const char* message, LogBase& log) {
    if (status == ERROR_SUCCESS) return true;
    static const std::pair<SECURITY_STATUS, const char*> kReasons[] = {
        {NTE_FAIL, "NTE_FAIL - If this is a smartcard, check to see if it is expired."},
        {NTE_NOT_SUPPORTED, "NTE_NOT_SUPPORTED - The requested operation is not supported."},
        {NTE_SILENT_CONTEXT,
         "NTE_SILENT_CONTEXT - Provider could not perform the action since the context was acquired as silent."}};
    log.LogError(message);
    for (const auto& [known, reason] : kReasons) {
        if (known == status) log.LogError(reason);
    }
    log.LogHex("secStatus", status);
    return false;
}

}  // namespace WinNcrypt
