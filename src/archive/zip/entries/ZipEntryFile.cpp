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

static constexpr uint32_t kNewDirectory = Zip::kUnixDirectory | 0755;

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
    const uint32_t dos = status.attributes & kKept;
    if (isDirectory) {  // which on Windows is read-only only to mark a special folder
        m_attributes = attributes((dos & ~Zip::kReadOnlyAttribute) | Zip::kDirectoryAttribute,
                                  status.mode ? status.mode : kNewDirectory);
    } else {
        m_attributes = attributes(dos, status.mode);
    }
    m_size = isDirectory ? 0 : status.size;
}

ZipEntryFile::ZipEntryFile(ZipSystem& system, const char* name)
    : ZipEntryBase(system, kDirectory), m_fileTime(DosTime::now()) {
    m_name = Zip::withSlashes(name);
    m_attributes = attributes(Zip::kDirectoryAttribute, kNewDirectory);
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
    if (!file.openDataSourceFileUtf8(m_path.c_str(), log)) {
        if (file.m_openRefused) return kAccessDenied;
        return file.m_openError == FileSys::kNotFound ? kNotFound : kFailed;
    }
    m_size = std::max(file.getFileSize64(&log), 0LL);
    return writer.zipSourceEntry64(*this, file, m_size) ? kWritten : kFailed;
}
