#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "objects/files/ClsFileAccess.h"
// The system's header comes last.
#include "core/platform/Win32.h"

static int openErrorOf(DWORD error) {
    switch (error) {
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
            return FileSys::kNotFound;
        case ERROR_ACCESS_DENIED:
            return FileSys::kNotPermitted;
        case ERROR_TOO_MANY_OPEN_FILES:
            return FileSys::kTooManyOpen;
        default:
            return FileSys::kOther;
    }
}

// Takes over what was opened, or tells why nothing was.
static bool adopt(FILE* stream, const XString& path, ZelvaneHandle& file, int& code, LogBase& log) {
    if (stream) {
        file.takeFp(stream);
        file.useLargeBuffer();
        return true;
    }
    const DWORD error = GetLastError();
    code = openErrorOf(error);
    log.LogLastErrorOS();
    log.LogDataUint32("dwLastError", error);
    log.LogError("Failed to open file.");
    log.LogDataX("path", path);
    return false;
}

static FILE* openStreamUnshared(const char* path, const char* mode) {
    constexpr DWORD kUnshared = 0;
    if (mode) return Win32::openStream(path, mode, kUnshared);
    return Win32::File(Win32::systemPath(path), GENERIC_READ | GENERIC_WRITE, OPEN_ALWAYS, 0, kUnshared).toStream();
}

bool ClsFileAccess::openUnshared(const XString& path, Open open) {
    const char* mode = nullptr;  // no mode of fopen both keeps a file and creates a missing one for writing anywhere
    if (open == FileSys::OpenForRead3) mode = "r";
    if (open == FileSys::OpenForWrite3) mode = "w";
    if (open == FileSys::OpenForAppend3) mode = "a+";
    return adopt(openStreamUnshared(path.getUtf8(), mode), path, m_file, m_openError, m_log);
}

bool ClsFileAccess::FileOpen(const XString& path, unsigned int access, unsigned int shareMode, unsigned int disposition,
                             unsigned int attributes) {
    MethodCall call(*this, "FileOpen");
    forgetFile();
    FILE* const stream =
        Win32::File(Win32::systemPath(path.getUtf8()), access, disposition, attributes, shareMode).toStream();
    return endOpening(adopt(stream, path, m_file, m_openError, m_log));
}
