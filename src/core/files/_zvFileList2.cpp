#include "core/files/_zvFileList2.h"

#include <cerrno>

#include "core/containers/ExtPtrArrayXs.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFilePath.h"
#include "core/files/_zvFindFile.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/DirectoryReader.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

_zvFileList2::_zvFileList2() {
    m_entries.m_ownsObjects = true;
    FileSys::getCurrentDir(m_baseDir);
}

void _zvFileList2::setBaseDir(const XString& dir) {
    m_baseDir.copyFromX(dir);
    m_baseDirSet = true;
}

void _zvFileList2::clearFileList() {
    m_entries.removeAllSbs();
    m_position = 0;
}

bool _zvFileList2::isDirExcluded(const ExtPtrArrayXs& excludedDirs, const XString& dirPath) {
    StringBuffer name(dirPath.getUtf8());
    name.stripDirectory();
    for (int i = 0; i < excludedDirs.getSize(); ++i) {
        auto* excluded = static_cast<const XString*>(excludedDirs.elementAt(i));
        if (excluded && excluded->equalsIgnoreCaseUtf8(name.getString())) return true;
    }
    return false;
}

bool _zvFileList2::addFiles(FileMatchingSpec& spec, ExtPtrArrayXs& excludedDirs, LogBase& log) {
    LogContextExitor context(log, "addFilesMax"), listing(log, "addDirNonRecursive2");
    if (m_pattern.isEmpty()) m_pattern.setFromUtf8("*.*");
    if (!m_baseDirSet) FileSys::getCurrentDir(m_baseDir);

    ExtPtrArraySb pending;  // oldest first; what is found is listed level by level
    pending.m_ownsObjects = true;
    if (!pending.appendString(m_baseDir.getUtf8())) return false;
    for (int i = 0; i < pending.getSize(); ++i) {
        const StringBuffer& dir = *pending.sbAt(i);
        if (isDirExcluded(excludedDirs, XString(dir.getString()))) continue;
        if (!addDirectory(dir.getString(), spec, pending, log)) return false;
    }
    return true;
}

bool _zvFileList2::addDirectory(const char* dir, FileMatchingSpec& spec, ExtPtrArraySb& subdirectories, LogBase& log) {
    DirectoryReader entry;
    if (!entry.open(dir)) {
        bool isRefused = false;
        FileSys::openErrorCode(errno, &isRefused);
        if (isRefused && m_ignoreAccessDenied && !m_baseDir.equalsUtf8(dir)) {
            StringBuffer warning("What is in a folder that may not be read is left out: ");
            warning.append(dir);
            log.LogDataSb("warning", warning);
            return true;
        }
        SystemFiles::logFailure("Failed to opendir", "path", XString(dir), log);
        return false;
    }
    bool ok = true;
    while (ok && entry.next()) {
        const char* const name = entry.name();
        if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0) continue;
        if ((entry.isHidden() && !m_includeHidden) || (entry.isSystem() && !m_includeSystem)) continue;
        const bool isDir = entry.type() == FileStatus::kDirectory;
        if (!isDir && entry.isArchived() && m_archiveOnly) continue;
        if (m_directoriesOnly ? !isDir : isDir && !m_recurse) continue;
        if (isDir && spec.skipDirectory(StringBuffer(name))) continue;
        if (!isDir && (!wildcardMatch(name, m_pattern.getUtf8(), false) || spec.skipFile(StringBuffer(name)))) continue;
        if (!isDir && entry.type() != FileStatus::kFile) {
            _zvFindFile::logPassedOver(dir, name, log);
            continue;
        }

        StringBuffer path, item(isDir ? "d" : "r");
        _zvFilePath::join(dir, name, path);
        item.append(path);
        ok = m_entries.appendString(item.getString()) &&
             (!isDir || !m_recurse || subdirectories.appendString(path.getString()));
    }
    return ok;
}

const char* _zvFileList2::currentPath() const {
    const char* item = m_entries.strAt(m_position);
    return item ? item + 1 : nullptr;
}

bool _zvFileList2::isDirectory() const {
    const char* item = m_entries.strAt(m_position);
    return item && *item == 'd';
}

void _zvFileList2::getFullFilenameUtf8(XString& out) const {
    out.clear();
    if (const char* path = currentPath()) out.setFromUtf8(path);
}

void _zvFileList2::getFilenameUtf8(XString& out) const {
    out.clear();
    if (const char* path = currentPath()) FileSys::getFinalFilenamePartLinuxSb(path, out.getUtf8Sb_rw());
}

void _zvFileList2::getRelativeFilenameUtf8(XString& out) const {
    out.clear();
    const char* path = currentPath();
    if (!path) return;
    const StringBuffer& base = m_baseDir.getUtf8Sb();
    if (m_baseDirSet && strncmp(path, base.getString(), base.getSize()) == 0) {
        path += base.getSize();
        if (*path == '/') ++path;
    }
    out.getUtf8Sb_rw().setString(path);
}

long long _zvFileList2::getFileSize64() const {
    bool ok = false;
    const char* path = currentPath();
    return path ? FileSys::fileSizeUtf8_64(path, nullptr, ok) : 0;
}

bool _zvFileList2::listOneKind(bool directories, const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                               ExtPtrArraySb& out, LogBase& log) {
    _zvFileList2 list;
    list.setBaseDir(dir);
    list.setPattern(pattern);
    list.m_directoriesOnly = directories;
    ExtPtrArrayXs noneExcluded;
    if (!list.addFiles(spec, noneExcluded, log)) return false;
    for (; list.hasMoreFiles(); list.advanceFileListPosition())
        if (!out.appendString(list.currentPath())) return false;
    out.sortSb(true);
    return true;
}

bool _zvFileList2::getFilesInDirectory(const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                                       ExtPtrArraySb& out, LogBase& log) {
    LogContextExitor context(log, "getFilesInDirectory");
    if (listOneKind(false, dir, pattern, spec, out, log)) return true;
    return failWith(log, "Failed to add files.");
}

bool _zvFileList2::getDirsInDirectory(const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                                      ExtPtrArraySb& out, LogBase& log) {
    LogContextExitor context(log, "getDirsInDirectory");
    return listOneKind(true, dir, pattern, spec, out, log);
}
