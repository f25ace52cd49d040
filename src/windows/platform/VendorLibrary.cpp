#include "windows/platform/VendorLibrary.h"

#include <sstream>

#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

static std::wstring systemDirectory() { return Win32::textFrom(GetSystemDirectoryW); }

static std::wstring placesToSearch() {
    StringBuffer program;
    Win32::appendProgramPath(program);
    const std::wstring path = Win32::systemPath(program.getString());
    std::wstring places = path.substr(0, path.rfind('\\')) + L';' + systemDirectory();
    std::wistringstream list(
        Win32::textFrom([](wchar_t* text, DWORD size) { return GetEnvironmentVariableW(L"PATH", text, size); }));
    for (std::wstring place; std::getline(list, place, L';');)
        if (place.find(L":\\") == 1 || place.find(L":/") == 1 || place.find(L"\\\\") == 0) places += L';' + place;
    return places;
}

bool appendSystemPath(const char* fileName, StringBuffer& out) {
    const std::wstring directory = systemDirectory();
    return !directory.empty() && Win32::appendUtf8(directory, out) && out.append2("\\", fileName);
}

bool findVendorLibrary(StringBuffer& name) {
    if (name.containsAnyOf("/\\")) return true;
    const std::wstring places = placesToSearch(), wideName = Win32::toWide(name.getString());
    const std::wstring found = Win32::textFrom([&](wchar_t* text, DWORD size) {
        return SearchPathW(places.c_str(), wideName.c_str(), L".dll", size, text, nullptr);
    });
    name.clear();
    return !found.empty() && Win32::appendUtf8(found, name);
}

bool loadVendorLibrary(SharedLibrary& library, const char* name, StringBuffer& reason) {
    StringBuffer path(name);
    return findVendorLibrary(path) ? library.load(path.getString(), reason) : library.loadFromSystem(name, reason);
}
