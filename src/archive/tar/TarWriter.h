#pragma once

#include <cstdint>

#include "archive/tar/TarBlock.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// Writes the entries of one archive: for each its header, then the data of a file, and at last the end.
//
// A header has room for 100 bytes of a path, in UTF-8. The formats differ in what becomes of longer ones.
class TarWriter {
  public:
    struct Settings {
        enum Format { kGnu, kPax, kUstar };
        Format format = kGnu;
        int dirMode = 0755;
        int fileMode = 0644;
        int scriptFileMode = 0755;
        int userId = 1000;
        int groupId = 1000;
        XString userName;
        XString groupName;
    };

    TarWriter(const Settings& settings, _zvOutput& output, _zvIoParams& params)
        : m_settings(settings), m_output(output), m_params(params) {}

    bool writeHeader(const char* pathInTar, bool isDirectory, int64_t size, int64_t mtime, LogBase& log);
    // As many bytes as the header said. A file that has become shorter since is a failure.
    bool writeData(_zvDataSource& source, int64_t size, LogBase& log);
    bool writeEnd(LogBase& log);

  private:
    void setNumbers(TarBlock& block, int mode, int64_t size, int64_t mtime) const;
    void setOwner(TarBlock& block) const;
    bool writeLongFilename(const StringBuffer& path, LogBase& log);
    bool writePaxHeader(const StringBuffer& path, bool isDirectory, int64_t mtime, LogBase& log);
    bool writeExtension(TarBlock& block, DataBuffer& data, LogBase& log);

    const Settings& m_settings;
    _zvOutput& m_output;
    _zvIoParams& m_params;
    DataBuffer m_piece;
};
