#include <cerrno>
#include <cstring>

#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/StringBuffer.h"

namespace {
struct Removal {
    bool isOfTree;      // with what Windows has marked read-only, such as Git's files
    bool waits = true;  // for others who hold a file: until it was in vain, since the rest had the same time by then
    bool waitsForEmpty = kIsWindows;  // where a removed file keeps its name while somebody reads it: the same
};
}  // namespace

static bool removeDirectory(const char* path, Removal& how) {
    constexpr int kMostTries = 10, kPause = 50;
    bool isRemoved = SystemFiles::removeDirectory(path);
    for (int i = 0; !isRemoved && errno == ENOTEMPTY && how.waitsForEmpty && i < kMostTries; ++i) {
        Psdk::sleepMs(kPause);
        isRemoved = SystemFiles::removeDirectory(path);
    }
    how.waitsForEmpty &= isRemoved || errno != ENOTEMPTY;
    return isRemoved;
}

// What was listed goes by that very name. The other calls let '\\' stand for '/', with which a name could lead out of
// the tree.
static bool removeListed(const char* path, bool isDir, Removal& how, LogBase& log) {
    if (isDir ? removeDirectory(path, how) : SystemFiles::remove(path, how.waits)) return true;
    if (how.isOfTree && errno == EPERM && SystemFiles::removeReadOnly(path)) return true;
    how.waits &= errno != EBUSY;
    SystemFiles::logFailure(isDir ? "Failed to remove directory." : "Failed to remove file", "path", XString(path),
                            log);
    return false;
}

// Deletes the files below a resolved directory and then the directories, the deepest first; without recursion, since a
// tree may be deeper than the stack.
static bool deleteBelow(const XString& top, FileMatchingSpec& spec, LogBase& log) {
    const XString all("*");
    ExtPtrArraySb dirs;
    dirs.m_ownsObjects = true;
    dirs.appendString(top.getUtf8());
    Removal how{true};
    bool ok = true;
    for (int i = 0; i < dirs.getSize(); ++i) {
        const XString dir(dirs.strAt(i));
        ExtPtrArraySb files;
        files.m_ownsObjects = true;
        ExtPtrArraySb subdirectories;
        subdirectories.m_ownsObjects = true;
        if (!_zvFileList2::getDirsInDirectory(dir, all, spec, subdirectories, log) ||
            !_zvFileList2::getFilesInDirectory(dir, all, spec, files, log)) {
            ok = false;
            continue;
        }
        for (int j = 0; j < subdirectories.getSize(); ++j) dirs.appendString(subdirectories.strAt(j));
        for (int j = 0; j < files.getSize(); ++j) ok &= removeListed(files.strAt(j), false, how, log);
    }
    for (int i = dirs.getSize() - 1; i >= 0; --i) ok &= removeListed(dirs.strAt(i), true, how, log);
    return ok;
}

bool FileSys::deleteTreeUtf8(const char* dir, FileMatchingSpec& spec, LogBase& log) {
    if (!dir || strchr(dir, '*')) return failWith(log, "Cannot use wildcards when deleting a directory tree.");
    XString full;
    _zvFilePath::GetFullPathname(XString(dir), full);
    bool failed = false;
    if (!IsExistingDirectory(full, failed, &log)) {
        log.LogError("Directory does not exist.");
        log.LogDataX("dirPath", full);
        return false;
    }
    return deleteBelow(full, spec, log);
}

void FileSys::deleteMatchingUtf8(const char* pathOrPattern, bool listOnly, LogBase& log) {
    if (listOnly) return;
    XString full, dir, pattern;
    _zvFilePath::GetFullPathname(XString(pathOrPattern), full);
    bool failed = false;
    if (full.containsSubstringUtf8("*")) {
        _zvFilePath::GetFinalFilenamePart(full, pattern);
        dir.copyFromX(full);
        _zvFilePath::RemoveFilenamePart(dir);
        if (dir.isEmpty()) getCurrentDir(dir);
    } else if (IsExistingDirectory(full, failed, &log)) {
        dir.copyFromX(full);
        pattern.setFromUtf8("*");
    } else {
        if (fileExistsUtf8(full.getUtf8(), &log, nullptr)) {
            log.LogDataX("DeleteExactFile", full);
            deleteFileX(full, &log);
        }
        return;
    }
    ExtPtrArraySb files;
    files.m_ownsObjects = true;
    FileMatchingSpec everything;
    _zvFileList2::getFilesInDirectory(dir, pattern, everything, files, log);
    Removal how{false};
    for (int i = 0; i < files.getSize(); ++i) {
        log.LogData("DeleteMatchingFile", files.strAt(i));
        removeListed(files.strAt(i), false, how, log);
    }
}
