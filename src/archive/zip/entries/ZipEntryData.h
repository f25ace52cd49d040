#pragma once

#include "archive/zip/entries/ZipEntryBase.h"
#include "core/buffers/DataBuffer.h"

// An entry whose content is in memory.
class ZipEntryData : public ZipEntryBase {
  public:
    ZipEntryData(ZipSystem& system, const char* name, DataBuffer& data);  // takes the bytes over

    DataBuffer* getEntryDataBuffer() override { return &m_data; }
    uint64_t _get_UncompressedLength64() const override { return m_data.getSize(); }
    bool _inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) override;
    Outcome _zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) override;

  private:
    DataBuffer m_data;
};
