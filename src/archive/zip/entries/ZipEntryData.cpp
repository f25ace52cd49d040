#include "archive/zip/entries/ZipEntryData.h"

#include <algorithm>

#include "archive/zip/entries/ZipEntryWriter.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/_zvOutput.h"

ZipEntryData::ZipEntryData(ZipSystem& system, const char* name, DataBuffer& data) : ZipEntryBase(system, kData) {
    m_name = Zip::withSlashes(name);
    m_data.takeData(data);
    if (m_data.empty()) m_method = Zip::kDeflated;
}

bool ZipEntryData::_inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    return output.writeDb(m_data, params, log);
}

ZipEntryBase::Outcome ZipEntryData::_zipFileHeaderAndData(ZipEntryWriter& writer, LogBase&) {
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(m_data.getData2()), m_data.getSize());
    return writer.zipSourceEntry64(*this, source, m_data.getSize()) ? kWritten : kFailed;
}
