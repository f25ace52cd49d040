// Whole files, and files and directories by their paths.
#include <algorithm>
#include <cstring>

#include "core/base/MethodCall.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/platform/Portable.h"
#include "core/platform/SystemFiles.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/ClsDateTime.h"
#include "objects/files/_zvShortcutInfo.h"
#include "objects/files/ClsFileAccess.h"

// ---- Whole files ----

bool ClsFileAccess::ReadEntireFile(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "ReadEntireFile");
    return out.loadFileX(path, m_log);
}

bool ClsFileAccess::WriteEntireFile(const XString& path, const DataBuffer& bytes) {
    MethodCall call(*this, "WriteEntireFile");
    return FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log);
}

bool ClsFileAccess::ReadEntireTextFile(const XString& path, const XString& charset, XString& out) {
    MethodCall call(*this, "ReadEntireTextFile");
    return call.ends(out.readFile(path.getUtf8(), charset.getUtf8(), &m_log));
}

bool ClsFileAccess::WriteEntireTextFile(const XString& path, const XString& text, const XString& charset,
                                        bool includePreamble) {
    MethodCall call(*this, "WriteEntireTextFile");
    m_log.LogDataX("filename", path);
    m_log.LogDataX("charset", charset);
    m_log.LogDataBool("includePreamble", includePreamble);
    DataBuffer bytes;
    const bool isConverted = convert(text, charset.getUtf8(), includePreamble, bytes);
    m_log.LogDataUint32("numOutputBytes", bytes.getSize());
    // A text of which the charset has nothing doesn't cost the file that is there.
    return call.ends(isConverted && FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log));
}

bool ClsFileAccess::ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out) {
    MethodCall call(*this, "ReadBinaryToEncoded");
    DataBuffer bytes;
    StringBuffer text;
    bool ok = bytes.loadFileX(path, m_log);
    if (ok) {
        m_log.LogDataUint32("fileSize", bytes.getSize());
        ok = bytes.encodeDB(encoding.getUtf8(), text, m_log);
        if (!ok) {
            m_log.LogDataX("encoding", encoding);
            m_log.LogError("Unknown encoding.");
        }
    }
    ok = out.takeFromUtf8Sb(text) && ok;
    return call.ends(ok);
}

static const char* findDifference(ZelvaneHandle& a, ZelvaneHandle& b, bool& equal, LogBase& log) {
    constexpr unsigned int kPiece = 65536;
    DataBuffer pieceA, pieceB;
    equal = false;
    do {
        if (!FileSys::ReadBytes(a, kPiece, pieceA, log)) return "Failed to read more from file 1 source.";
        if (!FileSys::ReadBytes(b, kPiece, pieceB, log)) return "Failed to read more from file 2 source.";
        if (pieceA.getSize() != pieceB.getSize()) return "Failed to read equal amounts from each file.";
        equal = pieceA.equals(pieceB);
    } while (equal && pieceA.getSize() == kPiece);
    return nullptr;
}

bool ClsFileAccess::FileContentsEqual(const XString& path1, const XString& path2) {
    MethodCall call(*this, "FileContentsEqual");
    m_log.LogDataX("path1", path1);
    m_log.LogDataX("path2", path2);
    bool known1 = false, known2 = false;
    const long long size1 = FileSys::fileSizeX_64(path1, &m_log, known1);
    const long long size2 = FileSys::fileSizeX_64(path2, &m_log, known2);
    if (!known1 || !known2) return false;
    if (size1 != size2 && size1 != 0 && size2 != 0) {  // a pipe says 0
        m_log.LogInfo("File sizes are different.");
        return false;
    }
    ZelvaneHandle a, b;
    int code = 0;
    bool equal = false;
    if (!FileSys::OpenForRead3(a, path1, code, &m_log) || !FileSys::OpenForRead3(b, path2, code, &m_log)) return false;
    if (const char* problem = findDifference(a, b, equal, m_log)) m_log.LogError(problem);
    return equal;
}

// ---- Files by path ----

bool ClsFileAccess::FileCopy(const XString& from, const XString& to, bool failIfExists) {
    MethodCall call(*this, "FileCopy");
    m_log.LogDataX("FromFile", from);
    m_log.LogDataX("ToFile", to);
    return FileSys::copyFileX(from, to, failIfExists, &m_log);
}

bool ClsFileAccess::FileRename(const XString& from, const XString& to) {
    MethodCall call(*this, "FileRename");
    return FileSys::moveFileX(from, to, &m_log);
}

bool ClsFileAccess::FileDelete(const XString& path) {
    MethodCall call(*this, "FileDelete");
    return FileSys::deleteFileX(path, &m_log);
}

bool ClsFileAccess::FileExists(const XString& path) {
    MethodCall call(*this, "FileExists");
    bool unable = false;
    const bool exists = FileSys::fileExistsX(path, unable, &m_log);
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("path", path);
        m_log.LogDataBool("retval", exists);
        m_log.LogDataBool("unableToCheck", unable);
    }
    return exists;
}

int ClsFileAccess::FileExists3(const XString& path) {
    MethodCall call(*this, "FileExists3");
    bool unable = false;
    const bool exists = FileSys::fileExistsX(path, unable, &m_log);
    const int answer = unable ? -1 : exists;
    m_log.LogDataX("path", path);
    m_log.LogDataLong("retval", answer);
    return answer;
}

static long long sizeOf(const XString& path, bool* succeeded, LogBase& log) {
    bool ok = false;
    const long long size = FileSys::fileSizeX_64(path, &log, ok);
    if (succeeded) *succeeded = ok;
    return size;
}

int ClsFileAccess::FileSize(const XString& path, bool* succeeded) {
    MethodCall call(*this, "FileSize");
    return static_cast<int>(sizeOf(path, succeeded, m_log));
}

long long ClsFileAccess::FileSize64(const XString& path, bool* succeeded) {
    MethodCall call(*this, "FileSize64");
    return sizeOf(path, succeeded, m_log);
}

bool ClsFileAccess::FileSizeStr(const XString& path, XString& out) {
    MethodCall call(*this, "FileSizeStr");
    bool ok = false;
    const long long size = FileSys::fileSizeX_64(path, &m_log, ok);
    out.clear();
    return ok && out.appendInt64(size);
}

// On Windows a shortcut counts as a link, also when it is named without its extension.
static int pathType(const XString& path, bool noFollow, LogBase& log) {
    const int type = FileSys::filePathType(path, noFollow, log);
    const bool isNamedSo = path.endsWithUtf8(".lnk", true);
    const bool mayBeShortcut = kIsWindows && type == (isNamedSo ? FileSys::kRegularFile : FileSys::kMissing);
    if (!mayBeShortcut || !_zvShortcutInfo::parseableShortcut(path, log)) return type;
    if (!isNamedSo) log.LogInfo("Found shortcut by adding .lnk to path");
    return FileSys::kShortcut;
}

static bool shortcutTarget(const XString& path, XString& out, LogBase& log) {
    _zvShortcutInfo shortcut;
    out.clear();
    if (!shortcut.readShortcut(path, log)) return false;
    log.LogDataX("shortcutRelPath", shortcut.m_relativePath);
    log.LogDataX("shortcutWorkingDir", shortcut.m_workingDir);
    if (!shortcut.m_target.isEmpty()) return out.copyFromX(shortcut.m_target);
    if (shortcut.m_relativePath.isEmpty()) return failWith(log, "The shortcut leads to no file.");
    XString dir;
    dir.copyFromX(path);
    _zvFilePath::RemoveFilenamePart(dir);
    _zvFilePath::CombineDirAndFilepath(dir, shortcut.m_relativePath, out);
    _zvFilePath::GetFullPathname(out, out);
    return !out.isEmpty();
}

int ClsFileAccess::FileType(const XString& path) {
    MethodCall call(*this, "FileType");
    return pathType(path, kIsWindows, m_log);
}

bool ClsFileAccess::SymlinkCreate(const XString& target, const XString& linkPath) {
    MethodCall call(*this, "SymlinkCreate");
    return FileSys::symlinkCreate(target, linkPath, m_log);
}

bool ClsFileAccess::SymlinkTarget(const XString& linkPath, XString& out) {
    MethodCall call(*this, "SymlinkTarget");
    const int type = pathType(linkPath, true, m_log);
    if (type == FileSys::kSymbolicLink) return FileSys::symlinkTarget(linkPath, out, m_log);
    if (type == FileSys::kShortcut) return shortcutTarget(linkPath, out, m_log);
    out.clear();
    m_log.LogError("Not a symbolic link");
    m_log.LogDataX("linkPath", linkPath);
    return false;
}

ClsDateTime* ClsFileAccess::fileTime(const char* method, const XString& path, int which) {
    MethodCall call(*this, method);
    constexpr int kLastAccess = 1, kCreation = 2;
    auto read = FileSys::GetFileLastModTimeGmt;
    if (which == kLastAccess) read = FileSys::GetFileLastAccessGmt;
    if (which == kCreation) read = FileSys::GetFileCreateTimeGmt;
    ZelvaneFileTime time;
    ClsDateTime* date = read(path, time, &m_log) ? ClsDateTime::createNewCls() : nullptr;
    if (date) time.toSystemTime_gmt(*date->getZelvaneSysTime());
    return call.ends(date);
}

ClsDateTime* ClsFileAccess::GetFileTime(const XString& path, int which) { return fileTime("GetFileTime", path, which); }
ClsDateTime* ClsFileAccess::GetLastModified(const XString& path) { return fileTime("GetLastModified", path, 0); }

bool ClsFileAccess::SetFileTimes(const XString& path, const ClsDateTime& create, const ClsDateTime& lastAccess,
                                 const ClsDateTime& lastModified) {
    MethodCall call(*this, "SetFileTimes");
    ZelvaneFileTime created, accessed, modified;
    create.toZelvaneFileTimeUtc(created);
    lastAccess.toZelvaneFileTimeUtc(accessed);
    lastModified.toZelvaneFileTimeUtc(modified);
    m_log.LogFileTime("createTime", created);
    m_log.LogFileTime("lastAccessTime", accessed);
    m_log.LogFileTime("lastModTime", modified);
    return call.ends(FileSys::setFileTimeGmt_3(path, created, accessed, modified, &m_log));
}

bool ClsFileAccess::SetLastModified(const XString& path, const ClsDateTime& date) {
    MethodCall call(*this, "SetLastModified");
    ZelvaneFileTime time;
    date.toZelvaneFileTimeUtc(time);
    m_log.LogFileTime("lastModifiedTime", time);
    return call.ends(FileSys::setFileTimeGmt(path, time, &m_log));
}

bool ClsFileAccess::GetTempFilename(const XString& dir, const XString& prefix, XString& out) {
    MethodCall call(*this, "GetTempFilename");
    return FileSys::GetTempFilename3(prefix, dir, out, m_log);
}

// ---- Directories ----

void ClsFileAccess::get_CurrentDir(XString& out) const {
    FileSys::getCurrentDir(out);
    if (kIsWindows) out.getUtf8Sb_rw().replaceCharAnsi('/', kNativeSeparator);
}

bool ClsFileAccess::SetCurrentDir(const XString& path) {
    if (FileSys::setCurrentDir(path)) return true;
    MethodCall call(*this, "SetCurrentDir");
    SystemFiles::logFailure("Failed to change to the directory.", "path", path, m_log);
    return false;
}

bool ClsFileAccess::DirCreate(const XString& path) {
    MethodCall call(*this, "DirCreate");
    return FileSys::createDir(path, &m_log);
}

bool ClsFileAccess::DirDelete(const XString& path) {
    MethodCall call(*this, "DirDelete");
    return FileSys::deleteDir(path, &m_log);
}

bool ClsFileAccess::DirEnsureExists(const XString& path) {
    MethodCall call(*this, "DirEnsureExists");
    if (m_log.m_verboseLogging) m_log.LogDataX("dirPath", path);
    return call.ends(::DirAutoCreate::ensureDirUtf8(path.getUtf8(), m_log));
}

bool ClsFileAccess::DirAutoCreate(const XString& filePath) {
    MethodCall call(*this, "DirAutoCreate");
    StringBuffer dir;
    return call.ends(::DirAutoCreate::ensureFileUtf8(filePath.getUtf8(), dir, m_log));
}

bool ClsFileAccess::TreeDelete(const XString& path) {
    MethodCall call(*this, "TreeDelete");
    FileMatchingSpec everything;
    return call.ends(FileSys::deleteTreeUtf8(path.getUtf8(), everything, m_log));
}

// ---- Parts of a path ----

bool ClsFileAccess::GetFileName(const XString& path, XString& out) {
    MethodCall call(*this, "GetFileName");
    _zvFilePath::GetFinalFilenamePart(path, out);
    return true;
}

bool ClsFileAccess::GetDirectoryName(const XString& path, XString& out) {
    MethodCall call(*this, "GetDirectoryName");
    out.copyFromX(path);
    _zvFilePath::RemoveFilenamePart(out);
    return true;
}

bool ClsFileAccess::GetExtension(const XString& path, XString& out) {
    MethodCall call(*this, "GetExtension");
    XString name;
    _zvFilePath::GetFinalFilenamePart(path, name);
    const char* dot = name.findLastCharUtf8('.');
    out.setFromUtf8(dot ? dot : name.getUtf8());
    return true;
}

bool ClsFileAccess::GetFileNameWithoutExtension(const XString& path, XString& out) {
    MethodCall call(*this, "GetFileNameWithoutExtension");
    _zvFilePath::GetFinalFilenamePart(path, out);
    out.chopAtLastChar('.');
    return true;
}
