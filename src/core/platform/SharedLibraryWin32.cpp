#include <cstring>

#include "core/log/ErrnoKeeper.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

static void* loadModule(const std::wstring& name, DWORD flags, StringBuffer& reason) {
    DWORD oldMode = 0;
    SetThreadErrorMode(SEM_FAILCRITICALERRORS, &oldMode);  // no dialog about a file that isn't a library
    const HMODULE module = LoadLibraryExW(name.c_str(), nullptr, flags);
    ErrnoKeeper keeper;
    reason.clear();
    if (!module) reason.appendLastOsErrorText();
    SetThreadErrorMode(oldMode, nullptr);
    return module;
}

bool SharedLibrary::load(const char* path, StringBuffer& reason) {
    unload();
    // What a library with a path needs is looked for beside it first.
    m_handle = path && strpbrk(path, "/\\") ? loadModule(Win32::systemPath(path), LOAD_WITH_ALTERED_SEARCH_PATH, reason)
                                            : loadModule(Win32::toWide(path), 0, reason);
    return isLoaded();
}

bool SharedLibrary::loadFromSystem(const char* name, StringBuffer& reason) {
    unload();
    m_handle = loadModule(Win32::toWide(name), LOAD_LIBRARY_SEARCH_SYSTEM32, reason);
    return isLoaded();
}

void SharedLibrary::unload() {
    if (m_handle) FreeLibrary(static_cast<HMODULE>(m_handle));
    m_handle = nullptr;
}

void* SharedLibrary::find(const char* name) const {
    return m_handle && name ? reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(m_handle), name)) : nullptr;
}
