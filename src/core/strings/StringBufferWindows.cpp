#ifdef _WIN32

#include <windows.h>

#include "core/strings/StringBuffer.h"

// Nothing is appended when the system knows no text for the code.
void StringBuffer::appendWindowsErrorText(unsigned int errorCode) {
    char message[1024];
    DWORD flags = FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
    DWORD n = FormatMessageA(flags, nullptr, errorCode, 0, message, sizeof message, nullptr);
    StringBuffer text;
    text.appendN(message, n);
    text.trim2();
    append(text);
}

void StringBuffer::appendLastOsErrorText() { appendWindowsErrorText(GetLastError()); }

#endif
