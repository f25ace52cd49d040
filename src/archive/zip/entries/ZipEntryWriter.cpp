/*
 * Compresses, encrypts and writes entries to an output that can seek, while their central
 * directory records gather in memory. zipSourceEntry64 fills a Job through describe, runs the
 * source through writeData and ends with addToDirectory; copyEntry takes data that are already
 * compressed and skips the first two steps. Both records of an entry are packed from one
 * ZipWriteInfo, so its CRC and sizes must be final before the last packing. Nothing here writes
 * directory() to the output; that is left to the caller.
 */
#include "archive/zip/entries/ZipEntryWriter.h"

#include <algorithm>

#include "archive/zip/crypt/ZipCiphers.h"
#include "archive/zip/ZipSettings.h"
#include "codec/ppmd/PpmdI1Platform.h"
#include "codec/ZelvaneBzip2.h"
#include "codec/zip/Lzma.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/CharsetNaming.h"
#include "core/text/NameBytes.h"

using namespace Zip;

bool ZipWriteInfo::packLocalHeader(std::string& out) const {
    std::string blocks, sizes;
    // The standard fixes this order for a local zip64 block: the uncompressed size, then the
    // compressed one, 16 bytes in all.
    append(sizes, record.size, 8);
    append(sizes, record.compressedSize, 8);
    if (hasLocalZip64) appendBlock(blocks, kZip64Block, sizes);
    blocks += localExtra;
    ZVZ_FileHeader2 header = record;
    header.nameLength = name.size();
    header.extraLength = blocks.size();
    header.PackToDb(out);
    out += name + blocks;
    // Checked only after packing, so on false out already has bytes that must not be used;
    // writeLocalHeader drops them.
    return std::max(name.size(), blocks.size()) <= kAllOnes16;
}

bool ZipWriteInfo::packCentralRecord(std::string& out) const {
    std::string blocks;
    record.addZip64(blocks);
    blocks += extra;
    // Checked before anything is appended, since out is the directory of all entries so far and
    // half a record would spoil it.
    if (std::max({name.size(), blocks.size(), comment.size()}) > kAllOnes16) return false;
    ZVZ_DirectoryEntry2 fields = record;
    fields.nameLength = name.size();
    fields.extraLength = blocks.size();
    fields.commentLength = comment.size();
    fields.PackToDb(out);
    out += name + blocks + comment;
    return true;
}

void ZipWriteInfo::addUnicodePath(const std::string& path) {
    if (std::none_of(path.begin(), path.end(), [](char c) { return c & 0x80; })) return;
    std::string block = "\1";
    // The CRC is that of the name as stored, not of path, so the name must be set first. Readers
    // use it to see whether the name was changed without this block.
    append(block, ZipCRC::getCRC(name.data(), name.size()), 4);
    for (std::string* blocks : {&extra, &localExtra}) appendBlock(*blocks, kUnicodePathBlock, block + path);
}

// ---- Records ----

static constexpr char kTooLong[] = "The entry's name, extra field or comment is too long.";

bool ZipEntryWriter::write(std::string_view bytes) {
    return bytes.size() < kAllOnes32 && m_output.writeBytes(bytes.data(), bytes.size(), m_params, m_log);
}

bool ZipEntryWriter::writeLocalHeader(const ZipWriteInfo& info) {
    std::string header;
    return info.packLocalHeader(header) ? write(header) : failWith(m_log, kTooLong);
}

bool ZipEntryWriter::addToDirectory(const ZipWriteInfo& info) {
    if (!info.packCentralRecord(m_directory)) return failWith(m_log, kTooLong);
    ++m_totals.numEntries;
    m_lastCompressedSize = info.record.compressedSize;
    return true;
}

bool ZipEntryWriter::copyEntry(ZipWriteInfo& info, std::string_view localHeader, _zvDataSource& data) {
    const ZVZ_DirectoryEntry2& record = info.record;
    // Taken before the header is written, while the output still stands where the entry begins.
    info.record.localHeaderOffset = m_output.ftell64();
    if (!(localHeader.empty() ? writeLocalHeader(info) : write(localHeader)))
        return failWith(m_log, "Failed to write local file header to output.");
    if (record.compressedSize > 0 && !data.copyNToOutput(m_output, record.compressedSize, m_params, 0, m_log))
        return failWith(m_log, "Failed to write compressed data to output.");
    if (record.flags & kHasDescriptor) {
        std::string descriptor = "PK\7\10";
        append(descriptor, record.crc, 4);
        // The sizes are as wide as the local header announced: the descriptor takes 16 bytes with
        // 4-byte sizes and 24 with 8-byte ones.
        for (uint64_t size : {record.compressedSize, record.size}) append(descriptor, size, info.hasLocalZip64 ? 8 : 4);
        if (!write(descriptor)) return false;
    }
    return addToDirectory(info);
}

// ---- New entries ----

struct ZipEntryWriter::Job : ZipWriteInfo {
    explicit Job(_zvDataSource& from) : source(from) {}
    _zvDataSource& source;
    Protection protection;
    // The real compression method; for AES entries record.method is kAesMethod instead.
    int method = kStored, level = 0;
};

static bool hasTextExtension(const char* name) {
    const StringBuffer text(name);
    return text.endsWithIgnoreCase(".txt") || text.endsWithIgnoreCase(".xml") || text.endsWithIgnoreCase(".html") ||
           text.endsWithIgnoreCase(".htm");
}

static void setName(const std::string& name, int codePage, ZipWriteInfo& info) {
    // Only some programs read the Unicode path, so the name itself has all its letters, too.
    const char* const charset = codePage == kUtf8CodePage ? "" : CharsetNaming::nameOf(codePage);
    StringBuffer bytes;
    // A name that can't be converted to the code page falls through to the UTF-8 case below.
    if (*charset && appendNameBytes(name.c_str(), charset, bytes)) {
        info.name = bytes.getString();
        info.addUnicodePath(name);
        return;
    }
    info.name = name;
    if (!isUtf8(name)) return;  // others would refuse the archive
    info.record.flags |= kUtf8;
    // Of names that weren't made on Unix, unzip believes no flag without an extra field.
    if (!info.record.isMadeOnUnix()) info.addUnicodePath(name);
}

// Of the format, times ten, that a reader must know.
static uint16_t versionFor(int method, bool hasZip64, bool isDirectory) {
    // The order matters: a bzip2 entry that also has zip64 sizes gets 46.
    if (method == kLzma) return 63;
    if (method == kBzip2) return 46;
    if (hasZip64) return kZip64Version;
    return isDirectory ? 10 : 20;
}

void ZipEntryWriter::describe(const ZipEntryBase& entry, Job& job) const {
    constexpr uint64_t kMayOutgrow32Bits = 0xE0000000;
    ZVZ_DirectoryEntry2& record = job.record;
    const bool isDirectory = entry._get_IsDirectory();
    record.versionMadeBy = entry.m_madeBy;
    const ZipEntryBase::Former* const former = entry.m_former.get();
    if (former && !former->owner.empty()) appendBlock(job.extra, kUnixOwnerBlock, former->owner);
    std::string name = entry.rawName();
    // Relies on a name that isn't empty, which zipSourceEntry64 checks first.
    if (isDirectory && name.back() != '/') name += '/';
    if (former && !former->guessedName.empty())
        job.name = former->guessedName;
    else
        setName(name, m_settings.oemCodePage, job);

    const char* const extension = strrchr(name.c_str(), '.');
    // Empty entries and those with a listed extension keep the default, kStored. compress has no
    // case for Deflate64, so such entries become Deflate.
    if (record.size > 0 && !(extension && m_settings.isNoCompressExtension(extension)))
        job.method = entry.m_method == kDeflated64 ? kDeflated : entry.m_method;
    job.level = entry.m_level == ZipSettings::kDefaultLevel ? m_settings.level : entry.m_level;
    if (!isDirectory) job.protection = entry.protection();
    // Decided from the expected size, because the block changes the header's length and can't be
    // added once data follow. Data that don't compress may come out larger than their source, so
    // the block is reserved from 3.5 GiB on.
    job.hasLocalZip64 = m_forceZip64 || record.size >= kMayOutgrow32Bits;
    job.comment = entry._get_Comment();

    record.versionNeeded = versionFor(job.method, job.hasLocalZip64, isDirectory);
    // The standard keeps the system in the high byte and the format's version in the low one:
    // 0x0300 for Unix and version 20 give 0x0314.
    record.versionMadeBy |= record.versionNeeded;
    record.method = job.protection.kind == kAes ? kAesMethod : job.method;
    const ZipEntryBase::DosTime time = entry.dosTime();
    record.date = time.date;
    record.time = time.time;
    record.internalAttributes = hasTextExtension(name.c_str()) || entry.textFlag().value_or(m_settings.textFlag);
    record.externalAttributes = entry.m_attributes;
    record.localHeaderOffset = m_output.ftell64();
    if (job.protection.kind != kNoEncryption) record.flags |= kEncrypted;
    if (job.protection.kind == kAes) {
        // The explicit length keeps the zero byte in the literal. Version 2 of this block goes
        // with the CRC of 0 that writeData stores.
        std::string block("\2\0AE", 4);
        append(block, ZipAesCipher(job.protection.keyLength).strength(), 1);
        append(block, job.method, 2);
        appendBlock(job.extra, kAesBlock, block);
    }
    // Replaces what setName may have put into localExtra by all blocks of extra, so it must follow
    // the last appendBlock.
    job.localExtra = job.extra;
}

bool ZipEntryWriter::zipSourceEntry64(const ZipEntryBase& entry, _zvDataSource& source, uint64_t size) {
    constexpr uint64_t kMostInMemory = 256 << 10;  // going back to a header would cost more than a small file
    if (entry.rawName().empty()) return failWith(m_log, "Zip entry has null filename.");
    Job job(source);
    job.record.size = size;
    describe(entry, job);
    // An event may have changed the settings since the write began.
    if (job.protection.kind != kNoEncryption &&
        ((job.protection.kind != kAes && job.protection.kind != kTraditional) || m_settings.encryptPassword.isEmpty()))
        return failWith(m_log, "This encryption kind cannot be written, or has no password.");
    m_totals.version = std::max(m_totals.version, job.record.versionNeeded);
    // Small entries are packed in memory first, so their header is written once with its final
    // values. The offset that describe took still holds, since the output hasn't moved.
    if (size <= kMostInMemory) {
        DataBuffer packed;
        OutputDataBuffer memory(&packed);
        return writeData(job, memory) && writeLocalHeader(job) && m_output.writeDb(packed, m_params, m_log) &&
               addToDirectory(job);
    }
    // Larger entries get a header with provisional values, then their data, and then the final
    // header over the first. Both must have the same length, so the name, localExtra and
    // hasLocalZip64 must not change in between.
    if (!writeLocalHeader(job) || !writeData(job, m_output)) return false;
    const long long end = m_output.ftell64();
    return m_output.fseekAbsolute64(job.record.localHeaderOffset, m_log) && writeLocalHeader(job) &&
           m_output.fseekAbsolute64(end, m_log) && addToDirectory(job);
}

bool ZipEntryWriter::writeData(Job& job, _zvOutput& output) {
    const long long start = output.ftell64();
    bool ok;
    if (job.protection.kind == kAes)
        ok = writeAes(job, output);
    else if (job.protection.kind == kTraditional)
        ok = writeTraditional(job, output);
    else
        ok = compress(job, output);
    if (!ok) return false;
    job.record.crc = job.protection.kind == kAes ? 0 : job.source.getFinalCrc();  // AES has a code of its own
    // The bytes that were really read replace the expected size.
    job.record.size = job.source.getByteCount64();
    // As a difference this works for the memory buffer and the archive alike. It includes what
    // encryption adds: 100 stored bytes with the traditional 12-byte header give 112.
    job.record.compressedSize = output.ftell64() - start;
    // Without the zip64 block there is no room for larger sizes, and adding it now would lengthen
    // a header that may already be written.
    return job.hasLocalZip64 || !job.record.needsZip64() ||
           failWith(m_log, "The file grew beyond 4 GB while it was read.");
}

bool ZipEntryWriter::writeTraditional(Job& job, _zvOutput& output) {
    unsigned int crc;
    long long size;
    // The header in front of the data is made from the CRC, so the source is read twice and must
    // be able to rewind.
    if (!job.source.scanForCrc(crc, size, m_params.m_progressMonitor, m_log) || m_params.iop_wasAborted(m_log))
        return failWith(m_log, "Failed to scan for source's CRC.");
    job.source.rewindDataSource();
    DataBuffer password, header;
    m_settings.getPasswordForWriting(kTraditional, password);
    ZipTraditionalCipher cipher(password);
    if (!cipher.makeHeader(crc, header, m_log) || !output.writeDb(header, m_params, m_log))
        return failWith(m_log, "Failed to write password protection 12-byte header.");
    // Set after the header is out, so that only compressed data pass through the encoder.
    output.setEncoder(&cipher);
    const bool ok = compress(job, output);
    // The output holds a pointer to a local cipher, so it is dropped even when compress failed.
    output.dropEncoder();
    // The header was made from the first CRC, so data with another one wouldn't match it.
    return ok && (crc == job.source.getFinalCrc() || failWith(m_log, "The file changed while it was read."));
}

bool ZipEntryWriter::writeAes(Job& job, _zvOutput& output) {
    DataBuffer password, header;
    m_settings.getPasswordForWriting(kAes, password);
    ZipAesCipher cipher(job.protection.keyLength);
    // Written before the encoder is set, since a reader needs the salt as it is to derive the key.
    if (!cipher.makeHeader(password, header, m_log) || !output.writeDb(header, m_params, m_log))
        return failWith(m_log, "Failed to write WZ AES salt and pwd verification value.");
    output.setEncoder(&cipher);
    const bool ok = compress(job, output);
    output.dropEncoder();
    unsigned char code[ZipAesCipher::kCodeSize];
    // The code depends on all encrypted bytes, so it is taken after compress; with the encoder
    // dropped it goes out unencrypted.
    cipher.finish(code);
    return ok &&
           (output.writeUBytes(code, sizeof code, m_params, m_log) || failWith(m_log, "Failed to write WZ AES MAC."));
}

bool ZipEntryWriter::compress(Job& job, _zvOutput& output) {
    constexpr int kPpmdOrder = 8, kPpmdMegabytes = 16;
    _zvDataSource& source = job.source;
    // writeData asks the source for this CRC after the compression.
    source.m_computeCrc = source.m_consumeProgress = true;
    long long copied;
    switch (job.method) {
        case kStored:
            return source.copyToOutput(output, copied, m_params, 0, m_log) ||
                   failWith(m_log, "Failed to copy uncompressed file data to zip.");
        case kDeflated:
            return m_deflate.deflateNext(false, source, output, job.level, m_params, m_log) ||
                   failWith(m_log, "Deflate source to output failed.");
        case kPpmd:
            // The parameter word has the order less 1 in its low 4 bits and the megabytes less 1
            // in the next 8: 15 << 4 | 7 is 247, or 0x00F7.
            return (output.writeLittleEndianUInt16((kPpmdMegabytes - 1) << 4 | (kPpmdOrder - 1), m_params, m_log) &&
                    PpmdI1Platform::EncodeSourceToOutput(0, kPpmdOrder, kPpmdMegabytes, source, output, m_params,
                                                         m_log)) ||
                   failWith(m_log, "Failed to PPMD compress to output.");
        case kLzma:  // a version and the size of the properties come first
            // The properties' size is 5, low byte first; its high byte is zero, so the length is
            // given. record.size is still the expected size here, as writeData corrects it later.
            return (output.writeBytes("\x17\1\5\0", 4, m_params, m_log) &&
                    _zvLzmaEncode(source, output, job.record.size, m_params, m_log)) ||
                   failWith(m_log, "Failed to write LZMA compressed data.");
        case kBzip2:
            return ZelvaneBzip2::CompressStream(source, output, m_log, m_params.m_progressMonitor) ||
                   failWith(m_log, "Failed to write BZIP2 compressed data.");
    }
    m_log.LogDataLong("compressionMethod", job.method);
    return failWith(m_log, "Invalid compression method.");
}
