#pragma once

#include "archive/zip/entries/ZipEntryBase.h"

// A file or directory that is to be added. The file is read when the archive is written.
class ZipEntryFile : public ZipEntryBase {
  public:
    ZipEntryFile(ZipSystem& system, const char* name, const char* path, bool isDirectory);
    ZipEntryFile(ZipSystem& system, const char* name);  // a directory that is nowhere on the disk

    bool isReadFrom(const char* path) const override;
    const char* localPath() const { return m_path.c_str(); }
    bool _get_IsDirectory() const override { return m_attributes & Zip::kDirectoryAttribute; }
    uint64_t _get_UncompressedLength64() const override { return m_size; }
    bool _inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) override;
    Outcome _zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) override;

  private:
    DosTime ownTime() const override { return m_fileTime; }

    std::string m_path;
    uint64_t m_size = 0;
    DosTime m_fileTime;
};
