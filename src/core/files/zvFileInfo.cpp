#include "core/files/zvFileInfo.h"

#include <cerrno>
#include <new>

#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneSysTime.h"

zvFileInfo* zvFileInfo::createNewObject() { return new (std::nothrow) zvFileInfo; }

void zvFileInfo::clearFileInfo() {
    m_notFound = m_notAccessible = m_isDirectory = m_isSymlink = false;
    m_lastModified.clear();
    m_created.clear();
    m_lastAccess.clear();
    m_attributes = m_mode = 0;
    m_filename.clear();
}

void zvFileInfo::setIsDirectoryAttr() {
    m_isDirectory = true;
    m_attributes |= kDirectory;
    m_typeKnown = false;
}

bool zvFileInfo::loadFileInfoUtf8(const char* path, LogBase* log) {
    clearFileInfo();
    return path && loadFileInfoX(XString(path), log);
}

bool zvFileInfo::loadFileInfoAnsi(const char* path, LogBase* log) {
    clearFileInfo();
    XString name;
    return path && name.setFromAnsi(path) && loadFileInfoX(name, log);
}

bool zvFileInfo::loadFileInfoX(const XString& path, LogBase* log) {
    clearFileInfo();
    FileStatus st;
    if (Psdk::zv_stat(path.getUtf8(), &st) != 0) {
        m_notFound = errno == ENOENT;
        if (log) {
            SystemFiles::logFailure("Failed to get file information (stat)", "path", path, *log);
            log->LogDataQP("pathQP", path.getUtf8());
        }
        return false;
    }
    m_isDirectory = st.type == FileStatus::kDirectory;
    m_attributes = st.attributes | (m_isDirectory ? kDirectory : 0);
    m_mode = st.mode;
    m_filename.setString(path.getUtf8());

    ZelvaneHandle handle;
    int code = 0;
    bool refused = false;
    if (!(m_isDirectory ? FileSys::OpenDirForRead3 : FileSys::OpenForRead3)(handle, path, code, log, &refused)) {
        m_notAccessible = refused || code == FileSys::kIsDirectory;
        return false;
    }
    if (!handle.getFileTime(m_created, m_lastAccess, m_lastModified)) return false;
    m_size = m_isDirectory ? 0 : handle.fileSize64(log);
    return true;
}

void zvFileInfo::getLocalDOSDateTimeForZip(unsigned short& date, unsigned short& time) const {
    ZelvaneSysTime t;
    (m_isDirectory ? m_created : m_lastModified).toSystemTime_gmt(t);
    t.toDosDateTime(true, date, time);
}
