#include <iterator>

#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

// Nothing is appended when the system knows no text for the code.
void StringBuffer::appendWindowsErrorText(unsigned int errorCode) {
    constexpr DWORD kFlags = FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
    wchar_t message[1024];
    const DWORD n = FormatMessageW(kFlags, nullptr, errorCode, 0, message, std::size(message), nullptr);
    StringBuffer text;
    Win32::appendUtf8({message, n}, text);
    text.trim2();
    append(text);
}

void StringBuffer::appendLastOsErrorText() { appendWindowsErrorText(GetLastError()); }
