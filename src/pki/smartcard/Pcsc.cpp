#include "pki/smartcard/Pcsc.h"

#include <atomic>
#include <initializer_list>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"

namespace pcsc {
namespace {

const ReturnCode kReturnCodes[] = {
    {0, "SCARD_S_SUCCESS", nullptr},
#include "pki/smartcard/ReturnCodes.inc"
};

Functions functions;
std::atomic<bool> isLoaded{false};

#ifdef _WIN32
bool openLibrary(SharedLibrary& library, const char*, LogBase& log) {
    StringBuffer reason;
    return library.loadFromSystem("winscard.dll", reason) || failWith(log, "Failed to load winscard.dll");
}
#else
bool checkLoadSoPath(SharedLibrary& library, const char* path, LogBase& log) {
    if (!*path || !FileSys::fileExistsUtf8(path, nullptr, nullptr)) return false;
    StringBuffer reason;
    if (library.load(path, reason)) return true;
    log.LogError("Failed to load PCSC-lite shared library.");
    log.LogDataSb("dlerror", reason);
    return false;
}

bool openLibrary(SharedLibrary& library, const char* wanted, LogBase& log) {
    for (const char* path : {wanted, "/usr/lib/i386-linux-gnu/libpcsclite.so", "/lib/i386-linux-gnu/libpcsclite.so",
                             "/usr/lib/libpcsclite.so", "/lib/libpcsclite.so"})
        if (checkLoadSoPath(library, path, log)) return true;
    StringBuffer reason;
    return library.loadFromSystem("libpcsclite.so.1", reason) ||
           failWith(log, "Failed to load the PCSC shared library.");
}
#endif

// Windows has those that take a text with an "A" behind the name.
template <typename Entry>
void bindOne(const SharedLibrary& library, Entry& function) {
    StringBuffer narrow(function.name);
    narrow.appendChar('A');
    if (!library.bind(function.name, function.call)) library.bind(narrow.getString(), function.call);
}

}  // namespace

bool load(const char* path, LogBase& log) {
    const std::lock_guard<std::mutex> lock(lasting<ProcessLock, Functions>());
    if (isLoaded) return true;
    SharedLibrary library;
    if (!openLibrary(library, path, log)) return failWith(log, "Failed to load SCard PCSC DLL/shared lib.");
    Functions& f = functions;
    const auto bind = [&](auto&... each) { (bindOne(library, each), ...); };
    bind(f.establishContext, f.releaseContext, f.listReaders, f.listReaderGroups, f.freeMemory, f.connect, f.reconnect,
         f.disconnect, f.beginTransaction, f.endTransaction, f.status, f.getStatusChange, f.cancel, f.transmit,
         f.control, f.getAttrib);
    library.abandon();
    isLoaded = true;
    return true;
}

const Functions* loaded() { return isLoaded ? &functions : nullptr; }

const ReturnCode* findReturnCode(uint32_t value) {
    for (const ReturnCode& code : kReturnCodes)
        if (code.value == value) return &code;
    return nullptr;
}

}  // namespace pcsc
