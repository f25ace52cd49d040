#include "archive/zip/entries/ZipEntryFile.h"

#include <algorithm>

#include "archive/zip/entries/ZipEntryWriter.h"
#include "core/files/FileSys.h"
#include "core/files/zvFileInfo.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"

ZipEntryFile::ZipEntryFile(ZipSystem& system, const char* name, const char* path, bool isDirectory)
    : ZipEntryBase(system, kFile), m_path(path) {
    constexpr uint32_t kKept = Zip::kReadOnlyAttribute | Zip::kHiddenAttribute | Zip::kSystemAttribute |
                               Zip::kDirectoryAttribute | Zip::kArchiveAttribute;
    m_name = name;
    zvFileInfo info;
    if (info.loadFileInfoUtf8(path, nullptr)) info.getLocalDOSDateTimeForZip(m_fileTime.date, m_fileTime.time, nullptr);
    m_attributes = (info.m_attributes & kKept) | (isDirectory ? Zip::kDirectoryAttribute : 0);
    if (_get_IsDirectory()) m_attributes &= ~Zip::kReadOnlyAttribute;  // on Windows that only marks a special folder
    m_size = _get_IsDirectory() ? 0 : info.m_size;
    if (info.m_mode != 0 || !_get_IsDirectory()) m_mode = info.m_mode;
}

ZipEntryFile::ZipEntryFile(ZipSystem& system, const char* name)
    : ZipEntryBase(system, kDirectory), m_fileTime(DosTime::now()) {
    m_name = name;
    std::replace(m_name->begin(), m_name->end(), '\\', '/');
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
