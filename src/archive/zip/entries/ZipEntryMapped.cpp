#include "archive/zip/entries/ZipEntryMapped.h"

#include "archive/zip/entries/ZipEntryReader.h"
#include "archive/zip/entries/ZipEntryWriter.h"
#include "archive/zip/ZipSystem.h"
#include "core/log/LogBase.h"
#include "core/streams/MemDataObjSource.h"

using namespace Zip;

// On Unix '\\' is a letter like others. Programs in Go on Windows say that they are there, too, but give everybody the
// same rights, and write '/' only behind directories.
static bool isPathOfGo(const ZVZ_DirectoryEntry2& record, const std::string& path) {
    const uint32_t rights = record.unixRights();
    return rights == (rights & 7) * 0111 && !record.isLink() && path.find('/') >= path.size() - 1;
}

std::string ZipEntryMapped::path() const {
    if (m_name) return *m_name;
    const std::string path = m_archive.getPathUtf8(m_info, m_system.oemCodePage, m_system.isOemCodePageSet);
    return m_info.record.isMadeOnUnix() && !isPathOfGo(m_info.record, path) ? path : withSlashes(path);
}

std::string ZipEntryMapped::_get_Comment() const {
    return m_comment ? *m_comment
                     : m_archive.toUtf8(m_info, m_info.comment, m_system.oemCodePage, m_system.isOemCodePageSet);
}

bool ZipEntryMapped::_get_IsDirectory() const {
    if (m_attributes & kDirectoryAttribute) return true;
    if (m_info.record.size != 0) return false;
    const std::string name = _get_FileNameUtf8();
    return !name.empty() && name.back() == '/';
}

bool ZipEntryMapped::_inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    return ZipEntryReader(m_archive, m_info, log).read(m_system, output, params);
}

bool ZipEntryMapped::verifyPassword(LogBase& log) {
    return ZipEntryReader(m_archive, m_info, log).verifyPassword(m_system);
}

bool ZipEntryMapped::copyCompressed(DataBuffer& out, LogBase& log) {
    ZipArchive::LocalHeader local;
    return m_archive.loadLocalFileHeader(m_info, local, log) &&
           m_archive.read(local.dataOffset, m_info.record.compressedSize, out, log);
}

ZipEntryBase::Outcome ZipEntryMapped::_zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) {
    ZipArchive::LocalHeader local;
    DataBuffer header;
    const uint64_t offset = m_info.record.localHeaderOffset;
    if (!m_archive.loadLocalFileHeader(m_info, local, log) ||
        !m_archive.read(offset, local.dataOffset - offset, header, log)) {
        log.LogError("Failed to ensure the local file header is loaded.");
        return kFailed;
    }
    const std::string_view asRead(reinterpret_cast<const char*>(header.getData2()), header.getSize());
    const std::string_view localExtra = asRead.substr(asRead.size() - local.fields.extraLength);

    ZipWriteInfo copy;
    copy.record = m_info.record;
    copy.name = m_name ? *m_name : rawName();
    copy.comment = m_comment || m_name ? _get_Comment() : std::string(m_info.comment);
    copy.extra = withoutBlock(m_info.extra, kZip64Block);
    copy.localExtra = withoutBlock(localExtra, kZip64Block);
    copy.hasLocalZip64 = copy.record.needsZip64();
    // With traditional encryption the descriptor's flag says that the time checks the password, so both must stay.
    const bool checksByTime = m_info.isTraditional() && (copy.record.flags & kHasDescriptor);
    if (!checksByTime) copy.record.flags &= ~kHasDescriptor;
    if (m_textFlag) copy.record.internalAttributes = (copy.record.internalAttributes & ~kText) | *m_textFlag;
    if (m_time) copy.record.date = m_time->date;
    if (m_time && !checksByTime) copy.record.time = m_time->time;
    // Readers would prefer what these blocks say.
    const auto drop = [&copy](uint16_t block) {
        copy.extra = withoutBlock(copy.extra, block);
        copy.localExtra = withoutBlock(copy.localExtra, block);
    };
    if (m_time)
        for (const uint16_t block : {kUtcBlock, kNtfsBlock, kOldUnixBlock}) drop(block);
    if (m_name) {
        copy.record.flags |= kUtf8;
        drop(kUnicodePathBlock);
        copy.addUnicodePath(copy.name);
    }
    // Then the local header is copied as it is: every setting that changes it has to be asked here.
    const bool isUnchanged = !m_name && !m_time && !((local.fields.flags | m_info.record.flags) & kHasDescriptor);
    MemDataObjSource data;
    data.setSource64(m_archive.bytes(), local.dataOffset, m_info.record.compressedSize);
    return writer.copyEntry(copy, isUnchanged ? asRead : "", data) ? kWritten : kFailed;
}
