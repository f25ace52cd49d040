#pragma once

#include "archive/zip/entries/ZipEntryBase.h"
#include "codec/deflate/ZelvaneDeflate.h"

class _zvDataSource;
struct ZipSettings;

// What both records of an entry are made from. Lengths and zip64 blocks are added when they are packed.
struct ZipWriteInfo {
    // False when a text is too long for its field.
    bool packLocalHeader(std::string& out) const;
    bool packCentralRecord(std::string& out) const;
    void addUnicodePath(const std::string& path);  // for names beyond ASCII, to both records

    ZVZ_DirectoryEntry2 record;
    std::string name, extra, localExtra, comment;
    bool hasLocalZip64 = false;
};

// Writes the entries of one archive to an output that can seek, and collects their central directory.
class ZipEntryWriter {
  public:
    ZipEntryWriter(const ZipSettings& settings, bool forceZip64, _zvOutput& output, _zvIoParams& params, LogBase& log)
        : m_settings(settings), m_forceZip64(forceZip64), m_output(output), m_params(params), m_log(log) {}

    // `size` is what the source is expected to have; the records get what it had.
    bool zipSourceEntry64(const ZipEntryBase& entry, _zvDataSource& source, uint64_t size);
    // The local header is made anew unless its bytes are given.
    bool copyEntry(ZipWriteInfo& info, std::string_view localHeader, _zvDataSource& data);
    bool write(std::string_view bytes);

    const std::string& directory() const { return m_directory; }
    const ZVZ_EndOfDir2& totals() const { return m_totals; }  // the number of entries, and the version
    uint64_t lastCompressedSize() const { return m_lastCompressedSize; }

  private:
    struct Job;
    void describe(const ZipEntryBase& entry, Job& job) const;
    bool writeLocalHeader(const ZipWriteInfo& info);
    bool addToDirectory(const ZipWriteInfo& info);
    bool writeData(Job& job, _zvOutput& output);
    bool writeTraditional(Job& job, _zvOutput& output);
    bool writeAes(Job& job, _zvOutput& output);
    bool compress(Job& job, _zvOutput& output);

    const ZipSettings& m_settings;
    const bool m_forceZip64;
    _zvOutput& m_output;
    _zvIoParams& m_params;
    LogBase& m_log;
    ZelvaneDeflate m_deflate;
    std::string m_directory;
    ZVZ_EndOfDir2 m_totals;
    uint64_t m_lastCompressedSize = 0;
};
