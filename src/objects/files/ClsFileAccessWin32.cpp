#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "objects/files/ClsFileAccess.h"
// The system's header comes last.
#include "core/platform/Win32.h"

// Takes over what was opened, or tells why nothing was.
static bool adopt(FILE* stream, const XString& path, ZelvaneHandle& file, int& code, LogBase& log) {
    if (stream) {
        file.takeFp(stream);
        file.useLargeBuffer();
        return true;
    }
    const DWORD error = GetLastError();
    code = error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ? FileSys::kNotFound
           : error == ERROR_ACCESS_DENIED                                 ? FileSys::kNotPermitted
           : error == ERROR_TOO_MANY_OPEN_FILES                           ? FileSys::kTooManyOpen
                                                                          : FileSys::kOther;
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
    // No mode of fopen both keeps a file and creates a missing one for writing anywhere in it.
    const char* const mode = open == FileSys::OpenForRead3     ? "r"
                             : open == FileSys::OpenForWrite3  ? "w"
                             : open == FileSys::OpenForAppend3 ? "a+"
                                                               : nullptr;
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
