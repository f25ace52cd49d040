#include "core/files/_zvFindFile.h"

#include <sys/stat.h>

#include <new>

#include "core/files/_zvFileIterator.h"
#include "core/files/DirEntryType.h"
#include "core/files/zvFileInfo.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"

void joinPath(const char* dir, const char* name, StringBuffer& out) {
    out.setString(dir);
    if (out.lastChar() != '/') out.appendChar('/');
    out.append(name);
}

DirEntryType dirEntryType(const dirent& entry, const char* dir) {
    if (entry.d_type == DT_DIR) return DirEntryType::kDirectory;
    if (entry.d_type == DT_REG) return DirEntryType::kFile;
    if (entry.d_type != DT_UNKNOWN) return DirEntryType::kOther;
    StringBuffer path;
    joinPath(dir, entry.d_name, path);
    struct stat st;
    if (lstat(path.getString(), &st) != 0) return DirEntryType::kOther;
    return S_ISDIR(st.st_mode)   ? DirEntryType::kDirectory
           : S_ISREG(st.st_mode) ? DirEntryType::kFile
                                 : DirEntryType::kOther;
}

static void logPassedOver(const char* dir, const char* name, LogBase& log) {
    StringBuffer path;
    joinPath(dir, name, path);
    log.LogDataSb("skippedLinkOrDevice", path);
}

_zvFindFile::~_zvFindFile() { ffCloseDir2(); }

void _zvFindFile::ffCloseDir2() {
    if (m_stream) closedir(m_stream);
    m_stream = nullptr;
    m_entry = nullptr;
    m_hasEntry = false;
}

bool _zvFindFile::ffOpenDir2(const XString& dir, LogBase& log) {
    ffCloseDir2();
    m_dir.copyFromX(dir);
    m_stream = opendir(dir.getUtf8());
    if (!m_stream) {
        log.LogLastErrorOS();
        log.LogError("Failed to opendir");
        log.LogDataX("path", dir);
        return false;
    }
    readUsableEntry(log);
    return true;
}

bool _zvFindFile::readUsableEntry(LogBase& log) {
    m_hasEntry = false;
    while ((m_entry = readdir(m_stream)) != nullptr) {
        DirEntryType type = dirEntryType(*m_entry, m_dir.getUtf8());
        if (type == DirEntryType::kOther) {
            if (m_logsPassedOver) logPassedOver(m_dir.getUtf8(), m_entry->d_name, log);
            continue;
        }
        m_isDirectory = type == DirEntryType::kDirectory;
        m_hasEntry = true;
        break;
    }
    return m_hasEntry;
}

bool _zvFindFile::ffNextDirEntry2(LogBase& log) {
    m_hasEntry = false;
    if (m_stream) return readUsableEntry(log);
    log.LogError("No directory stream open for readdir.");
    return false;
}

void _zvFindFile::getFfFilename(XString& out, LogBase&) const {
    out.clear();
    // As it is: without a byte-order mark in front it would be another file's.
    if (m_hasEntry) out.getUtf8Sb_rw().setString(m_entry->d_name);
}

unsigned int _zvFindFile::getAttributes() const { return isDirectory() ? zvFileInfo::kDirectory : 0; }

bool _zvFindFile::statEntry(struct stat& st) const {
    if (!m_hasEntry) return false;
    StringBuffer path;
    joinPath(m_dir.getUtf8(), m_entry->d_name, path);
    return stat(path.getString(), &st) == 0;
}

long long _zvFindFile::getFileSize64() const {
    struct stat st;
    return statEntry(st) ? st.st_size : 0;
}

void _zvFindFile::getLastWriteTime(ZelvaneFileTime& out) const {
    struct stat st;
    if (statEntry(st)) out.fromUnixTime64(st.st_mtime);
}

_zvFileIterator* _zvFileIterator::createNewObject() { return new (std::nothrow) _zvFileIterator; }

bool _zvFileIterator::openDirectory(const XString& dir, LogBase& log) {
    XString path;
    path.copyFromX(dir);
    if (!path.endsWithUtf8("/", false) && !path.endsWithUtf8("\\", false)) path.appendUtf8("/");
    return ffOpenDir2(path, log);
}
