/*
 * Finds an archive's end record by searching backwards from the end of its bytes, follows it to
 * the central directory and turns that into entries. openFile or openCopyOf comes first, then
 * readDirectory; copyStub, isUnchanged and loadLocalFileHeader build on the state it leaves. Where
 * other data stand in front of the archive, m_numAhead corrects the offsets of the directory and
 * the entries, so that they count from the start of the file. loadLocalFileHeader then checks an
 * entry's bounds before its data are used.
 */
#include "archive/zip/format/ZipArchive.h"

#include <algorithm>

#include "codec/KnownFormat.h"
#include "core/log/LogNull.h"
#include "core/streams/MemDataObjSource.h"

using namespace Zip;

// What records begin with.
static constexpr std::string_view kLocalHeader = "PK\3\4", kDirectoryRecord = "PK\1\2", kZip64End = "PK\6\6";
static constexpr std::string_view kSplitMark = "PK\7\10";  // in front of the first entry

bool ZipArchive::openCopyOf(const void* data, unsigned int n, LogBase& log) {
    if (!m_copy.append(data, n)) return failWith(log, "Failed to copy zip in-memory zip image.");
    // m_bytes only points into m_copy, which must therefore stay unchanged while the archive is in
    // use.
    m_bytes.setDataFromMemory2(m_copy.getData2(), n);
    m_bytes.setOwnership2(false);
    return true;
}

bool ZipArchive::mayBeRead() {
    LogNull quiet;
    const long long size = m_bytes.getSize64();
    return size <= 0 || m_bytes.getMemData64(size - 1, 1, quiet);
}

bool ZipArchive::read(uint64_t offset, uint64_t n, DataBuffer& out, LogBase& log) {
    constexpr uint64_t kPiece = 256 << 10;
    const uint64_t size = m_bytes.getSize64();
    // The offset is compared first, so that size - offset can't wrap.
    if (offset > size || n > size - offset || n >= kAllOnes32) return false;
    // 600 KiB come in pieces of 256, 256 and 88. When a later piece fails, out keeps the earlier
    // ones.
    for (unsigned int piece; n > 0; offset += piece, n -= piece) {
        piece = std::min(n, kPiece);
        const unsigned char* const data = m_bytes.getMemData64(offset, piece, log);
        if (!data || !out.append(data, piece)) return false;
    }
    return true;
}

// ---- The end records ----

bool ZipArchive::fits(const ZVZ_EndOfDir2& end, uint64_t endOffset) {
    // Subtracts instead of adding, since the sum of two large values from the file could overflow
    // and seem to fit.
    return end.directoryOffset <= endOffset && end.directorySize <= endOffset - end.directoryOffset;
}

bool ZipArchive::readEnd(uint64_t offset, const unsigned char* record, LogBase& log) {
    m_end = {};
    m_end.UnpackFromMemory(record);
    m_endOffset = offset;
    DataBuffer locator, zip64;
    if (offset <= 2 * m_end.kLocatorSize) return true;
    if (!read(offset - m_end.kLocatorSize, m_end.kLocatorSize, locator, log))
        return failWith(log, "Failed to check for Zip64 end-of-central-dir-locator.");
    if (number(locator.getData2(), 4) != m_end.kLocatorSignature) return true;
    log.LogInfo("Found Zip64 end-of-central-dir-locator.");
    m_end.isZip64 = true;
    uint64_t at = number(locator.getData2() + 8, 8);
    // With other data in front of the archive it is elsewhere, but still in front of its locator.
    const uint64_t usual = offset - std::min<uint64_t>(offset, m_end.kLocatorSize + m_end.kZip64Size);
    if (!isAt(at, kZip64End) && isAt(usual, kZip64End)) at = usual;
    if (!read(at, m_end.kZip64Size, zip64, log))
        return failWith(log, "Failed to read the Zip64 end-of-central-dir-record.");
    // Without that record the values of the ordinary one stay in force.
    if (number(zip64.getData2(), 4) != m_end.kZip64Signature) return true;
    log.LogInfo("Found Zip64 end-of-central-dir-record.");
    m_end.takeZip64(zip64.getData2());
    // The directory ends in front of the zip64 record, so locateDirectory must measure from there.
    m_endOffset = at;
    return true;
}

// For a file without the record that ends every archive.
void ZipArchive::logWhatItIs(LogBase& log) {
    constexpr uint64_t kTelling = 512;
    DataBuffer start;
    if (!read(0, std::min<uint64_t>(std::max(m_bytes.getSize64(), 0LL), kTelling), start, log)) return;
    if (beginsWithEntry()) {
        log.LogError(
            "The end of the archive is missing. The file is cut off, still being written, or the first of several "
            "parts.");
        return;
    }
    log.LogError("The data don't begin like a ZIP archive.");
    logKnownFormat(start.getData2(), start.getSize(), log);
}

// Whether the end records that were read are the archive's own. An archive that lies stored in it has some, too, and
// comes to the end where a file is cut off: then an entry stands in front, and no program.
bool ZipArchive::locateDirectory() {
    m_numAhead = 0;
    if (!fits(m_end, m_endOffset)) return false;
    // The directory stands in front of the end records. Where its offset says less, other data came in front of all.
    const uint64_t ahead = m_endOffset - m_end.directoryOffset - m_end.directorySize;
    // With end records at 1500 and 300 bytes of directory recorded at 1000, ahead is 200. A
    // directory record at 1200 then means that 200 bytes came in front of the archive; one only at
    // 1000 means that the offset is right and the gap lies behind the directory.
    if (ahead == 0) return true;
    if (!isAt(m_end.directoryOffset + ahead, kDirectoryRecord)) return isAt(m_end.directoryOffset, kDirectoryRecord);
    m_numAhead = ahead;
    // m_numAhead stays set when this is false, which tells findEnd that a directory was found all
    // the same.
    return !beginsWithEntry();
}

// A comment may hold the signature too, so the last record counts that can be true; else the last of all. -1 for none.
int ZipArchive::findEnd(const DataBuffer& tail, uint64_t tailOffset) {
    LogNull quiet;
    int last = -1;
    // The casts make the start negative for a tail shorter than the record, so the loop doesn't
    // run.
    for (int at = static_cast<int>(tail.getSize()) - static_cast<int>(m_end.kSize); at >= 0; --at) {
        const unsigned char* const record = tail.getData2() + at;
        if (number(record, 4) != m_end.kSignature) continue;
        // A directory found in a file that begins with an entry ends the search, too;
        // getCentralDirLocations then refuses the file instead of trying records further in front.
        if (readEnd(tailOffset + at, record, quiet) && (locateDirectory() || m_numAhead > 0)) return at;
        if (last < 0) last = at;
    }
    return last;
}

bool ZipArchive::getCentralDirLocations(LogBase& log) {
    // A comment has at most 65,535 bytes and the end record 22, together 65,557; the window has
    // 66,560.
    constexpr uint64_t kSmallest = 16, kWindow = 65 << 10;
    const uint64_t size = std::max(m_bytes.getSize64(), 0LL), start = size - std::min(size, kWindow);
    if (size < kSmallest) {
        logWhatItIs(log);
        return failWith(log, "Zip to small to be an actual .zip archive.");
    }
    DataBuffer window;
    if (!read(start, size - start, window, log)) return failWith(log, "Failed to read end chunk.");
    const unsigned char* const tail = window.getData2();
    const int found = findEnd(window, start);
    if (found < 0) {
        logWhatItIs(log);
        return failWith(log, "Failed to find end-of-central-directory-record.");
    }
    // findEnd may have read other records after this one, so m_end is filled again, this time with
    // the real log.
    if (!readEnd(start + found, tail + found, log)) return false;
    if (!locateDirectory() && fits(m_end, m_endOffset) && beginsWithEntry()) {
        logWhatItIs(log);
        return false;
    }
    const unsigned int commentAt = found + m_end.kSize, left = window.getSize() - commentAt;
    if (m_end.commentLength > left) log.LogData("warning", "The end of the archive's comment is missing.");
    // Of a comment of 50 bytes with only 30 left, those 30 are kept.
    m_comment.assign(reinterpret_cast<const char*>(tail) + commentAt,
                     std::min<unsigned int>(m_end.commentLength, left));
    log.LogDataInt64("numCentralDirEntries", m_end.numEntries);
    log.LogDataInt64("szCentralDir", m_end.directorySize);
    log.LogDataInt64("posCentralDir", m_end.directoryOffset);
    return true;
}

// ---- The entries ----

bool ZipArchive::isAt(uint64_t offset, std::string_view signature) {
    LogNull quiet;
    DataBuffer found;
    return read(offset, signature.size(), found, quiet) && found.equals2(signature.data(), signature.size());
}

bool ZipArchive::isUnchanged() {
    LogNull quiet;
    ZipArchive now;
    DataBuffer directory;
    // The path is opened anew in a separate object. Only the size and the directory's bytes are
    // compared, not the entries' data.
    return now.openFile(m_bytes.getFilenameUtf8(), quiet) && now.m_bytes.getSize64() == m_size &&
           now.read(m_end.directoryOffset, m_records.size(), directory, quiet) &&
           directory.equals2(m_records.data(), m_records.size());
}

bool ZipArchive::beginsWithEntry() { return isAt(0, kLocalHeader) || isAt(0, kSplitMark); }

bool ZipArchive::readDirectory(LogBase& log) {
    m_size = m_bytes.getSize64();
    // Set before the first step that can fail, so an early return leaves it true unless the file
    // is empty.
    m_hasUnread = m_size > 0;
    if (!getCentralDirLocations(log)) return failWith(log, "Failed to get central dir locations.");
    // Must wait until locateDirectory is through, which needs the offset as recorded.
    m_end.directoryOffset += m_numAhead;
    // Runs before isSplit, which looks for the local headers of these entries.
    const bool isRead = readEntries(log);
    if (!isSplit()) {
        m_hasUnread = !isRead;
        return isRead;
    }
    return failWith(log,
                    "The archive is split into several files, and the others are needed. Split archives aren't read.");
}

// Whether entries are in other files. Some archives that are whole claim to be a later part.
bool ZipArchive::isSplit() {
    return m_end.part != 0 && m_end.part != kAllOnes16 &&
           (m_entries.empty() || std::any_of(m_entries.begin(), m_entries.end(), [this](const ZipEntryInfo& entry) {
                return !isAt(entry.record.localHeaderOffset, kLocalHeader);
            }));
}

bool ZipArchive::copyStub(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    uint64_t size = isAt(0, "PK") ? 0 : m_end.directoryOffset;  // an entry that some program has removed is none
    // The stub ends at the foremost entry: with entries at 5000 and 8000 it has 5000 bytes. A
    // single unsound entry makes it 0, since its offset can't be relied on.
    for (const ZipEntryInfo& entry : m_entries)
        size = std::min(size, entry.isSound ? entry.record.localHeaderOffset : 0);
    MemDataObjSource source;
    source.setSource64(m_bytes, 0, size);
    return size == 0 || source.copyNToOutput(output, size, params, 0, log);
}

// Writers without zip64 let the count wrap, so the walk goes on while there are records.
bool ZipArchive::readEntries(LogBase& log) {
    if (!read(m_end.directoryOffset, m_end.directorySize, m_directory, log)) {
        log.LogError("The beginning of the archive is missing, as in the last of several parts.");
        return failWith(log, "Failed to access Nth central directory header.");
    }
    // This view, and m_records cut from it, point into m_directory, which must not change
    // afterwards.
    const std::string_view all(reinterpret_cast<const char*>(m_directory.getData2()), m_directory.getSize());
    std::string_view rest = all;
    // Each call moves rest past the record it has read, so what remains in the end gives the
    // length of m_records.
    for (ZipEntryInfo entry; entry.loadCentralDirInfo(rest); entry = {}) {
        entry.record.localHeaderOffset += m_numAhead;
        m_entries.push_back(entry);
    }
    m_records = all.substr(0, all.size() - rest.size());
    // 70,000 entries appear as 4,464 in a 16-bit count, so finding more than promised is no error.
    // Finding fewer is, but those found stay in m_entries.
    if (m_entries.size() >= m_end.numEntries) return true;
    log.LogInfo("Did not find central file header signature.");
    log.LogDataInt64("index", m_entries.size());
    log.LogDataInt64("filePos", m_end.directoryOffset + m_records.size());
    return false;
}

// Where the next thing begins; 0 when two entries have this offset.
uint64_t ZipArchive::limitOf(uint64_t offset) {
    // Sorted on the first call and kept, so m_entries must be complete by then.
    if (m_sortedOffsets.empty()) {
        for (const ZipEntryInfo& entry : m_entries)
            if (entry.isSound) m_sortedOffsets.push_back(entry.record.localHeaderOffset);
        std::sort(m_sortedOffsets.begin(), m_sortedOffsets.end());
    }
    const auto [first, next] = std::equal_range(m_sortedOffsets.begin(), m_sortedOffsets.end(), offset);
    // With a limit of 0 the check in loadLocalFileHeader fails for both entries.
    if (next - first > 1) return 0;
    // With entries at 500 and 900 and the directory at 1400, the limits are 900 and 1400.
    return next == m_sortedOffsets.end() ? m_end.directoryOffset : std::min(*next, m_end.directoryOffset);
}

bool ZipArchive::loadLocalFileHeader(const ZipEntryInfo& entry, LocalHeader& header, LogBase& log) {
    if (!entry.isSound) return failWith(log, "The entry's zip64 values are missing or impossible.");
    const uint64_t offset = entry.record.localHeaderOffset, limit = limitOf(offset);
    const unsigned char* const fixed = m_bytes.getMemData64(offset, ZVZ_FileHeader2::kSize, log);
    if (!fixed) {
        log.LogDataInt64("filePosition", offset);
        return failWith(log, "Failed to access local file header");
    }
    header.fields.UnpackFromMemory(fixed);
    // The lengths are the local header's own, since its extra field may differ from the central
    // one.
    header.dataOffset = offset + ZVZ_FileHeader2::kSize + header.fields.nameLength + header.fields.extraLength;
    // An entry at 500 with 30 fixed bytes and a name of 10 has its data at 540, so under a limit
    // of 900 it may have 360 bytes. The first test keeps the subtraction from wrapping. The
    // compressed size is the directory's, as a local header may leave it to a descriptor behind
    // the data.
    return (header.dataOffset <= limit && entry.record.compressedSize <= limit - header.dataOffset) ||
           failWith(log, "The entry overlaps another one, or the central directory.");
}
