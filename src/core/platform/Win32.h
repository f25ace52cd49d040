#pragma once

// What the sources for Windows share. It comes behind our other headers: the system's makes macros of common words.

#ifndef NOMINMAX
#define NOMINMAX
#endif
#ifndef WIN32_LEAN_AND_MEAN
#define WIN32_LEAN_AND_MEAN
#endif
#include <windows.h>

#include <cstdio>
#include <string>

class StringBuffer;
struct FileStatus;

namespace Win32 {

// ---- Failures

// Passes a call's success on. After a failure errno says the same as the thread's last error, for the shared code.
bool check(BOOL succeeded);
// Sets both, and answers false.
bool fail(DWORD error);

// ---- Texts

// Empty for what isn't UTF-8.
std::wstring toWide(const char* utf8);
bool appendUtf8(const std::wstring& text, StringBuffer& out);

// What a function gives that fills a buffer and answers the length, or else the size that it needs. Empty: failure.
template <typename Get>
std::wstring textFrom(Get get) {
    std::wstring text(MAX_PATH, 0);
    for (;;) {
        const DWORD n = get(text.data(), static_cast<DWORD>(text.size()));
        const bool fits = n < text.size();
        text.resize(fits ? n : n + 1);
        if (fits) return text;
    }
}

// ---- Paths

// A UTF-8 path as the system's calls take it: absolute, and in the long form where it needs that. What can't be a path
// becomes empty, and so names nothing.
std::wstring systemPath(const char* path);
std::wstring longForm(const std::wstring& absolutePath);
// The way back: without the long form's prefix, and with '/'.
bool appendPath(std::wstring path, StringBuffer& out);
// Of the program that is running, in the same form.
bool appendProgramPath(StringBuffer& out);

// ---- Files

// A file's handle, closed at the end of the scope. The last error outlives it.
class File {
  public:
    static constexpr DWORD kShareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

    File(const std::wstring& path, DWORD access, DWORD disposition, DWORD flags, DWORD sharing = kShareAll);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    bool isOpen() const { return m_handle != INVALID_HANDLE_VALUE; }
    HANDLE handle() const { return m_handle; }
    // Hands the file over to a binary stream; null when it isn't open.
    FILE* toStream(bool appends = false);

  private:
    HANDLE m_handle;
    DWORD m_access;
};

// With the modes of fopen. Programs that the application starts don't inherit it.
FILE* openStream(const char* path, const char* mode, DWORD sharing);
HANDLE handleOf(FILE* stream);
bool statusOf(HANDLE file, FileStatus& status);
// Of the name itself, if it is a link.
bool statusOfName(const std::wstring& path, FileStatus& status);
// A symbolic link or a junction; other reparse points, such as files in a cloud, are what they seem to be.
bool isLink(DWORD attributes, DWORD reparseTag);

// Virus scanners, indexers and backups hold each fresh file for a moment: these two try for half a second. They don't
// wait for folders.

// A file, a link or an empty directory.
bool removeName(const std::wstring& path, bool waits = true);
// With the flags of MoveFileExW. Who doesn't wait for the target still waits for the file itself.
bool moveFile(const std::wstring& from, const std::wstring& to, DWORD flags, bool waitsForTarget = true);

bool setTimes(HANDLE file, long long accessed, long long modified, const long long* created);

// ---- Times, as seconds since 1970

long long toSeconds(const FILETIME& time);
FILETIME toFileTime(long long seconds);

// ---- The library itself

// From now on it stays until the process ends: for code that the system will call when the application no longer does.
void pinLibrary();

}  // namespace Win32
