/*
 * Unpacks gzip data member by member into one output, and hands .tar.gz files to the tar class.
 * For each member, readHeader finds the signature and reads the header into m_header, then
 * readBody inflates the data and reads the trailer; unGzip repeats this as long as the outcome is
 * kGoodAndMore. Reader and decoder take turns on one source, so each must leave the position just
 * behind what it used. kBad ends the loop but keeps the members before it as a success, while
 * kBroken fails the whole call.
 */
#include "archive/tar/ClsTar.h"
#include "codec/BufferToBuffer.h"
#include "codec/ClsGzip.h"
#include "codec/Gzip.h"
#include "codec/InflateState.h"
#include "codec/SourceReader.h"
#include "codec/ZelvaneDeflate.h"
#include "core/base/_clsOwner.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputFile.h"

// One gzip member after the other.

static constexpr unsigned int kTimeoutMs = 30000;

enum class Signature { kFound, kNone, kZip };

// Moves the source behind the next two bytes that can begin a member.
static Signature findSignature(_zvDataSource& source, SourceReader& reader, unsigned char signature[2], LogBase& log) {
    constexpr unsigned char kFirst = 0x1F;
    constexpr unsigned char kSecond = 0x8B;
    unsigned char block[1024];
    bool atStart = true;
    // Carried from block to block, so a signature is found even when 1F ends one block and 8B
    // begins the next.
    unsigned char last = 0;
    for (;;) {
        const unsigned int n = reader.read(block, sizeof block);
        if (n == 0) return Signature::kNone;
        if (atStart && n >= 2 && block[0] == 'P' && block[1] == 'K') return Signature::kZip;
        atStart = false;
        for (unsigned int i = 0; i < n; ++i) {
            // The old form 1F 9B stops the search, too, and is then refused.
            if (last == kFirst && (block[i] & ~0x10) == kSecond) {
                signature[0] = last;
                signature[1] = block[i];
                // The block was read ahead, so the rest goes back: with 1024 bytes read and the
                // second signature byte at index 9, that is 1014 bytes, and the source stands 10
                // bytes into the block.
                if (i + 1 < n) source.fseekRelative64(-static_cast<long long>(n - i - 1), log);
                return Signature::kFound;
            }
            last = block[i];
        }
    }
}

const char* ClsGzip::textOf(GzipHeader::Problem problem) {
    // Indexed by the problem's value, so the order must follow the enum. kNone has no text; ask
    // after a failure.
    static const char* const texts[GzipHeader::kNumProblems] = {nullptr,
                                                                "Failed to get gzip signature",
                                                                "Invalid GZip ID",
                                                                "Invalid GZip compression method",
                                                                "Failed to get extra length",
                                                                "Failed to get extra data",
                                                                "Failed to get filename",
                                                                "Failed to get comment",
                                                                "Failed to get CRC"};
    return texts[problem];
}

ClsGzip::Outcome ClsGzip::readHeader(_zvDataSource& source, SourceReader& reader, bool first, LogBase& log) {
    switch (findSignature(source, reader, m_header.m_fixed, log)) {
        case Signature::kZip:
            log.LogError("This is a zip archive, not a GZIP.");
            return kBad;
        case Signature::kNone:
            // Behind the first member, finding no further one just ends the data, so it is not
            // logged.
            if (first) log.LogError("Failed to get 1st gzip signature bytes");
            return kBad;
        case Signature::kFound:
            break;
    }
    // findSignature has put the first two bytes into m_fixed already; read goes on from there.
    const GzipHeader::Problem problem = m_header.read(reader, 2);
    if (problem != GzipHeader::kNone) {
        if (first || problem != GzipHeader::kNoFixedPart) log.LogError(textOf(problem));
        if (problem == GzipHeader::kBadId) log.LogDataHex("initialBytes", m_header.m_fixed, 8);
        if (problem == GzipHeader::kBadMethod) log.LogDataLong("compressionMethod", m_header.m_fixed[2]);
        return kBad;
    }
    if (!m_header.filename.isEmpty()) log.LogDataX("Filename", m_header.filename);
    if (!m_header.comment.isEmpty()) log.LogDataX("Comment", m_header.comment);
    if (m_header.m_hasCrc) log.LogHex("storedCrc", m_header.m_crc);
    return kGood;
}

// A name in the header never chooses a directory.
bool ClsGzip::createNamedOutput(OutputFile& output, LogBase& log) {
    XString path;
    _zvFilePath::GetFinalFilenamePart(m_header.filename, path);
    if (path.isEmpty()) {
        // Without a name in the header, the output lies beside the input: dir/a.txt.gz gives
        // dir/a.txt. Other endings, .Gz among them, give ungzip.dat, which is also noted as the
        // header's name.
        path.copyFromX(m_lastInputPath);
        StringBuffer& text = path.getUtf8Sb_rw();
        if (text.endsWith(".gz") || text.endsWith(".GZ")) {
            text.shorten(3);
        } else {
            path.setFromUtf8("ungzip.dat");
            m_header.filename.copyFromX(path);
        }
    }
    m_lastOutputPath.copyFromX(path);
    // Creating the output would empty the very file that is being read.
    const bool isInput = FileSys::isSameFile(path.getUtf8(), m_lastInputPath.getUtf8());
    if (!isInput && output.createFileUtf8_CAREFUL(path.getUtf8(), log)) return true;
    log.LogError("Failed to open output file.");
    return false;
}

ClsGzip::Outcome ClsGzip::readBody(_zvDataSource& source, SourceReader& reader, _zvOutput& output, _zvIoParams& params,
                                   LogBase& log) {
    // The header has been read, so bare deflate data follow. The CRC is taken while inflating, for
    // the comparison with the trailer.
    InflateState decoder(InflateDecoder::kRaw);
    decoder.m_checksum = InflateState::kCrc32;
    if (!ZelvaneDeflate::inflateFromSource(decoder, source, output, params, kTimeoutMs, log)) {
        log.LogError("Failed to inflate");
        // Damaged data spoil this member alone; after any other failure the whole call fails.
        return decoder.isDamaged() ? kBad : kBroken;
    }
    unsigned char trailer[Gzip::kTrailerSize];
    const unsigned int n = reader.read(trailer, sizeof trailer);
    // A trailer that is missing altogether is accepted, a partial one is not.
    if (n == 0) {
        log.LogInfo("End of stream encountered prior to CRC32 and ISIZE.");
        return kGood;
    }
    if (n < sizeof trailer) {
        log.LogDataUint32("nReceived", n);
        log.LogError("Failed to get CRC32 and ISIZE");
        return kBad;
    }
    Gzip::compareTrailer(trailer, decoder.crc32(), decoder.size(), log);
    // Bytes behind the trailer may be another member; the next readHeader finds out.
    if (source.endOfStream()) return kGood;
    log.LogDataInt64("numBytesProcessed", source._getCurIdx64());
    return kGoodAndMore;
}

bool ClsGzip::unGzip(_zvDataSource& source, _zvOutput* output, unsigned int& mtime, bool headerOnly,
                     _zvIoParams& params, LogBase& log) {
    SourceReader reader(source, kTimeoutMs, params, log);
    OutputFile ownOutput;
    bool anyRead = false;
    Outcome outcome = kGoodAndMore;
    for (bool first = true; outcome == kGoodAndMore; first = false) {
        outcome = readHeader(source, reader, first, log);
        // With headerOnly the outcome stays kGood, which ends the loop after one header.
        if (outcome == kGood && !headerOnly) {
            if (!output && !createNamedOutput(ownOutput, log)) return false;
            // Later members are written to the same file, whatever names their headers give.
            if (!output) output = &ownOutput;
            outcome = readBody(source, reader, *output, params, log);
        }
        anyRead = anyRead || outcome == kGood || outcome == kGoodAndMore;
    }
    mtime = anyRead ? m_header.mtime : 0;
    if (anyRead)
        m_lastMod.fromUnixTime32(mtime);
    else
        m_lastMod.getCurrentGmt();
    // Closing comes first, so it happens whatever the outcome, and a failure to close counts. Two
    // members followed by zeros end in kBad with anyRead set, which is a success.
    return ownOutput.closeHandle(&log) && anyRead && outcome != kBroken && !reader.hasFailed();
}

// ---- Archives ----

bool ClsGzip::UnTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event) {
    CritSecExitor lock(this);
    LogContextExitor context(*this, "UnTarGz");
    m_log.LogDataX("filename", path);
    m_log.LogDataX("untarDir", untarDir);
    m_log.LogDataBool("noAbsolute", noAbsolutePaths);
    m_lastInputPath.copyFromX(path);
    const bool ok = unTarGz(path, untarDir, noAbsolutePaths, event);
    logSuccessFailure(ok);
    return ok;
}

bool ClsGzip::unTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event) {
    _zvFileDataSource source;
    if (!source.openDataSourceFile(path, m_log)) {
        m_log.LogError("Failed to open file");
        return false;
    }
    if (!DirAutoCreate::ensureDirUtf8(untarDir.getUtf8(), m_log)) {
        m_log.LogError("Failed to set or create directory to untar root");
        m_log.LogDataX("untarRoot", untarDir);
        return false;
    }
    ClsTar* const tar = ClsTar::createNewCls();
    _clsOwner owner;
    // Owned from here on, so the returns below need no release of their own.
    owner.m_object = tar;
    if (!tar) return false;
    tar->put_UntarFromDir(untarDir);
    tar->put_NoAbsolutePaths(noAbsolutePaths);

    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
    // The monitor's total is the size of the .gz file, so progress has to count the bytes as the
    // source reads them, not the unpacked ones.
    source.m_consumeProgress = true;
    _zvIoParams params(monitor.getPm());
    if (!tar->unTarGz(source, m_header, params, m_log)) {
        m_log.LogError("Untar failed, possible corrupt .gz file.");
        return false;
    }
    monitor.consumeRemaining(m_log);
    return true;
}
