#pragma once

#include "archive/zip/entries/ZipEntryBase.h"
#include "archive/zip/format/ZipArchive.h"

// An entry of an opened archive. It goes into a new archive as it is stored, also when the encryption is another now.
class ZipEntryMapped : public ZipEntryBase {
  public:
    ZipEntryMapped(ZipSystem& system, ZipArchive& archive, const ZipEntryInfo& info)
        : ZipEntryBase(system, kMapped), m_archive(archive), m_info(info) {
        m_madeBy = info.record.versionMadeBy & 0xFF00;
        m_attributes = info.record.externalAttributes;
    }

    const ZipEntryInfo* info() const override { return &m_info; }
    std::string rawName() const override { return std::string(m_info.rawName); }
    std::string _get_Comment() const override;
    bool _get_IsDirectory() const override;
    uint64_t _get_UncompressedLength64() const override { return m_info.record.size; }
    bool _inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) override;
    Outcome _zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) override;

    bool copyCompressed(DataBuffer& out, LogBase& log);
    bool verifyPassword(LogBase& log);  // of an encrypted entry, by its one or two check bytes

  private:
    std::string path() const override;
    DosTime ownTime() const override { return {m_info.record.date, m_info.record.time}; }

    ZipArchive& m_archive;  // the system keeps it, and so its records, longer than the entry
    const ZipEntryInfo& m_info;
};
