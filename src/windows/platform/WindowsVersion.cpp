#include "windows/platform/WindowsVersion.h"

#include "core/platform/Win32.h"

WindowsVersion::WindowsVersion() {
    OSVERSIONINFOW version{};
    version.dwOSVersionInfoSize = sizeof version;
    GetVersionExW(&version);
    m_major = version.dwMajorVersion;
    m_minor = version.dwMinorVersion;
}
