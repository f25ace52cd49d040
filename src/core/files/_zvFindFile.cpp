#include "core/files/_zvFindFile.h"

#include <new>

#include "core/files/_zvFileIterator.h"
#include "core/files/_zvFilePath.h"
#include "core/files/zvFileInfo.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"

void _zvFindFile::logPassedOver(const char* dir, const char* name, LogBase& log) {
    StringBuffer path;
    _zvFilePath::join(dir, name, path);
    log.LogDataSb("skippedLinkOrDevice", path);
}

_zvFindFile::~_zvFindFile() { ffCloseDir2(); }

void _zvFindFile::ffCloseDir2() {
    m_reader.close();
    m_hasEntry = false;
}

bool _zvFindFile::ffOpenDir2(const XString& dir, LogBase& log) {
    ffCloseDir2();
    m_dir.copyFromX(dir);
    if (!m_reader.open(dir.getUtf8())) {
        SystemFiles::logFailure("Failed to opendir", "path", dir, log);
        return false;
    }
    readUsableEntry(log);
    return true;
}

bool _zvFindFile::readUsableEntry(LogBase& log) {
    m_hasEntry = false;
    while (!m_hasEntry && m_reader.next()) {
        m_hasEntry = m_reader.type() == FileStatus::kFile || m_reader.type() == FileStatus::kDirectory;
        if (!m_hasEntry && m_logsPassedOver) logPassedOver(m_dir.getUtf8(), m_reader.name(), log);
    }
    return m_hasEntry;
}

bool _zvFindFile::ffNextDirEntry2(LogBase& log) {
    m_hasEntry = false;
    if (m_reader.isOpen()) return readUsableEntry(log);
    return failWith(log, "No directory stream open for readdir.");
}

void _zvFindFile::getFfFilename(XString& out) const {
    out.clear();
    // As it is: without a byte-order mark in front it would be another file's.
    if (m_hasEntry) out.getUtf8Sb_rw().setString(m_reader.name());
}

unsigned int _zvFindFile::getAttributes() const { return isDirectory() ? zvFileInfo::kDirectory : 0; }

bool _zvFindFile::statEntry(FileStatus& st) const {
    if (!m_hasEntry) return false;
    StringBuffer path;
    _zvFilePath::join(m_dir.getUtf8(), m_reader.name(), path);
    return Psdk::zv_stat(path.getString(), &st) == 0;
}

long long _zvFindFile::getFileSize64() const {
    FileStatus st;
    return statEntry(st) ? st.size : 0;
}

void _zvFindFile::getLastWriteTime(ZelvaneFileTime& out) const {
    FileStatus st;
    if (statEntry(st)) out.fromUnixTime64(st.modified);
}

void _zvFindFile::getCreateTime(ZelvaneFileTime& out) const {
    FileStatus st;
    if (statEntry(st)) out.fromUnixTime64(st.created);
}

_zvFileIterator* _zvFileIterator::createNewObject() { return new (std::nothrow) _zvFileIterator; }

bool _zvFileIterator::openDirectory(const XString& dir, LogBase& log) {
    XString path;
    path.copyFromX(dir);
    if (!path.endsWithUtf8("/", false) && !path.endsWithUtf8("\\", false)) path.appendUtf8("/");
    return ffOpenDir2(path, log);
}
