#include <new>

#include "core/log/LogNull.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/XString.h"
// With the system's header, which comes last.
#include "windows/capi/SystemDll.h"

bool SystemDll::load(LogBase& log) {
    std::call_once(m_once, [&] {
        auto* library = new (std::nothrow) SharedLibrary;
        StringBuffer reason;
        if (library && library->loadFromSystem(m_name, reason)) {
            m_library = library;
            return;
        }
        failWithOsError(log, (std::string("Failed to load ") + m_name).c_str());
        delete library;
    });
    return m_library;
}

void* SystemDll::find(const char* name) {
    LogNull quiet;
    return load(quiet) ? m_library->find(name) : nullptr;
}

bool failWithOsError(LogBase& log, const char* message) {
    const DWORD error = GetLastError();
    log.LogLastErrorOS();
    if (message) log.LogError(message);
    SetLastError(error);
    return false;
}

std::string utf8Of(const wchar_t* text) {
    StringBuffer utf8;
    if (text) Win32::appendUtf8(text, utf8);
    return utf8.getString();
}

std::string utf8OfAnsi(const char* text) {
    XString converted;
    converted.setFromAnsi(text);
    return converted.getUtf8();
}

std::string trimmed(const char* text) {
    StringBuffer copy(text ? text : "");
    copy.trim2();
    return copy.getString();
}
