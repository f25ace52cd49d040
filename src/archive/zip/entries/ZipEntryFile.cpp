#include "archive/zip/entries/ZipEntryFile.h"

#include <algorithm>

#include "archive/zip/entries/ZipEntryWriter.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/time/ZelvaneSysTime.h"

ZipEntryFile::ZipEntryFile(ZipSystem& system, const char* name, const char* path, bool isDirectory)
    : ZipEntryBase(system, kFile), m_path(path) {
    constexpr uint32_t kKept = Zip::kReadOnlyAttribute | Zip::kHiddenAttribute | Zip::kSystemAttribute |
                               Zip::kDirectoryAttribute | Zip::kArchiveAttribute;
    m_name = kIsWindows ? Zip::withSlashes(fromWindowsPath(name)) : name;
    FileStatus status;
    if (Psdk::zv_stat(path, &status) == 0) {
        const bool isNow = status.type == FileStatus::kDirectory;
        ZelvaneSysTime time;
        time.fromUnixTime(false, isNow ? status.created : status.modified);
        time.toDosDateTime(true, m_fileTime.date, m_fileTime.time);
        isDirectory |= isNow;
    }
    m_attributes = (status.attributes & kKept) | (isDirectory ? Zip::kDirectoryAttribute : 0);
    if (isDirectory) m_attributes &= ~Zip::kReadOnlyAttribute;  // on Windows that only marks a special folder
    m_size = isDirectory ? 0 : status.size;
    if (status.mode != 0 || !isDirectory) m_mode = status.mode;
}

ZipEntryFile::ZipEntryFile(ZipSystem& system, const char* name)
    : ZipEntryBase(system, kDirectory), m_fileTime(DosTime::now()) {
    m_name = Zip::withSlashes(name);
}

bool ZipEntryFile::isReadFrom(const char* path) const { return FileSys::isSameFile(m_path.c_str(), path); }

bool ZipEntryFile::_inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    _zvFileDataSource file;
    long long copied;
    return file.openDataSourceFileUtf8(m_path.c_str(), log) && file.copyToOutput(output, copied, params, 0, log);
}

ZipEntryBase::Outcome ZipEntryFile::_zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) {
    if (_get_IsDirectory()) {
        _zvMemoryDataSource nothing;
        return writer.zipSourceEntry64(*this, nothing, 0) ? kWritten : kFailed;
    }
    _zvFileDataSource file;
    if (!file.openDataSourceFileUtf8(m_path.c_str(), log))
        return file.m_openRefused ? kAccessDenied : file.m_openError == FileSys::kNotFound ? kNotFound : kFailed;
    m_size = std::max(file.getFileSize64(&log), 0LL);
    return writer.zipSourceEntry64(*this, file, m_size) ? kWritten : kFailed;
}
