#pragma once

#include "archive/zip/format/ZipArchive.h"

class _zvDataSource;
class _zvIoParams;
class _zvOutput;
struct ZipSettings;

// Decrypts and decompresses one entry of an opened archive. True means that size, CRC and authentication code were
// those of its record; no more bytes than that size are ever written.
class ZipEntryReader {
  public:
    ZipEntryReader(ZipArchive& archive, const ZipEntryInfo& info, LogBase& log)
        : m_archive(archive), m_info(info), m_log(log) {}

    bool read(const ZipSettings& settings, _zvOutput& output, _zvIoParams& params);
    bool verifyPassword(const ZipSettings& settings);

  private:
    enum Result { kDone, kWrongPassword, kFailed };
    bool locate();
    // Without an output these only check the password.
    Result decrypt(const DataBuffer& password, _zvOutput* output, _zvIoParams& params);
    Result decryptTraditional(const DataBuffer& password, _zvOutput* output, _zvIoParams& params);
    Result decryptAes(const DataBuffer& password, _zvOutput* output, _zvIoParams& params);
    bool decodeChecked(_zvDataSource& source, _zvOutput& output, _zvIoParams& params);
    bool decode(_zvDataSource& source, _zvOutput& output, _zvIoParams& params);
    bool decodeOldMethod(_zvDataSource& source, _zvOutput& output, _zvIoParams& params);

    ZipArchive& m_archive;
    const ZipEntryInfo& m_info;
    LogBase& m_log;
    uint64_t m_offset = 0;
};
