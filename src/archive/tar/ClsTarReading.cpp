/*
 * Unpacks, checks and lists archives. From plain ones a reader pulls the data and calls beginEntry
 * and endEntry for the entries. Compressed ones are pushed instead: the codec writes into this
 * object, whose _writeBytes hands the bytes to the extractor in m_stream. That one lives from
 * BeginStreamingUntar to FinishStreamingUntar, so the second call must follow the first even when
 * the codec failed. Both ways use the same settings and filter and can record a listing in
 * m_xmlListing.
 */
#include <new>

#include "archive/tar/ClsTar.h"
#include "codec/BufferToBuffer.h"
#include "codec/gzip/GzipReader.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "codec/ZelvaneBzip2.h"
#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/strings/names/FilePattern.h"
#include "objects/ClsBinData.h"

static const char kListingStart[] = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<tar>\r\n";
static const char kListingEnd[] = "</tar>\r\n";

// Starts a new listing, to which the reader appends. The caller has to add the end tag when
// reading is over. While capturing is off, the previous listing stays.
void ClsTar::beginListing(TarReader& reader) {
    if (!m_captureXmlListing) return;
    m_xmlListing.setString(kListingStart);
    reader.m_listing = &m_xmlListing;
}

// ---- Archives as they are ----

int ClsTar::untar(_zvDataSource& source, bool extract, ProgressMonitorPtr& monitor, ProgressEvent* event) {
    TarExtractor extractor(m_reading, m_filter, event);
    // This only switches extraction off, so SuppressOutput still holds when extract is true.
    if (!extract) extractor.m_extracts = false;
    extractor.m_maxCount = m_untarMaxCount;
    beginListing(extractor);
    // Progress follows the bytes read from the archive, which is why the callers give the monitor
    // the archive's size as its total.
    source.m_consumeProgress = true;
    _zvIoParams params(monitor.getPm());
    m_log.LogDataX("UntarFromDir", m_reading.untarFromDir);
    if (extractor.m_extracts && !m_filter.m_mustMatch.isEmpty()) m_log.LogDataX("matchPattern", m_filter.m_mustMatch);
    const unsigned int start = Psdk::getTickCount();
    const bool ok = extractor.readSource(source, params, m_log);
    m_log.LogElapsedMs("untar", start);
    // Added after a failure too, so the listing gets its end tag in any case.
    if (extractor.m_listing) m_xmlListing.append(kListingEnd);
    if (!ok) return -1;
    // Reading may stop before the end of the source, for example at the maximum count, so the rest
    // of the progress is made up here.
    monitor.consumeRemaining(m_log);
    m_log.LogDataLong("untarCount", extractor.m_count);
    return extractor.m_count;
}

int ClsTar::untarFile(const XString& path, bool extract, ProgressEvent* event) {
    m_log.LogDataX("filepath", path);
    m_reading.source.copyFromX(path);
    _zvFileDataSource source;
    if (!source.openDataSourceFile(path, m_log)) return -1;
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
    return untar(source, extract, monitor, event);
}

int ClsTar::Untar(const XString& path, ProgressEvent* event) {
    MethodCall call(*this, "Untar");
    const int count = untarFile(path, true, event);
    // A count of 0 is a success, as when no entry matches the patterns; only -1 is a failure.
    logSuccessFailure(count >= 0);
    return count;
}

// Goes the same way as Untar but writes nothing. The patterns change only the count, which is
// dropped here, and the maximum count doesn't cut the check short.
bool ClsTar::VerifyTar(const XString& path, ProgressEvent* event) {
    MethodCall call(*this, "VerifyTar");
    return call.ends(untarFile(path, false, event) >= 0);
}

int ClsTar::UntarFromMemory(const DataBuffer& data, ProgressEvent* event) {
    MethodCall call(*this, "UntarFromMemory");
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, data.getSize());
    const int count = untar(source, true, monitor, event);
    logSuccessFailure(count >= 0);
    return count;
}

// ---- The first entry that matches ----

namespace {

// Puts the content of the first matching entry into a buffer and then ends the reading. The
// pattern is the caller's own; MustMatch and MustNotMatch play no part. m_found is set anew for
// each entry and stays true after a match because endEntry stops the reader.
class FirstMatch : public TarReader {
  public:
    FirstMatch(const TarExtractor::Settings& settings, const XString& pattern, bool caseSensitive, DataBuffer& out)
        : TarReader(settings.charset.getUtf8()),
          m_settings(settings),
          m_pattern(pattern),
          m_caseSensitive(caseSensitive),
          m_output(&out) {}

    bool m_found = false;

  private:
    bool beginEntry(const TarHeader& header, _zvOutput*& sink, LogBase& log) override {
        XString path;
        getPath(header.fullPath, path);
        // An entry stored as "a\b" is compared as "a/b" on Windows.
        if (kIsWindows) path.getUtf8Sb_rw().replaceCharAnsi('\\', '/');
        if (m_settings.noAbsolutePaths) _zvFilePath::AbsoluteToRelative(path);
        if (m_settings.debugLog) log.LogDataX("entry", path);
        // An empty pattern takes the very first entry.
        m_found =
            m_pattern.isEmpty() || path.matchesUtf8(filePatternHere(m_pattern.getUtf8()).getString(), m_caseSensitive);
        if (!m_found) return true;
        log.LogDataX("extractingFilename", path);
        // Success would leave the buffer as it is after an empty file. m_found is already true, so
        // the caller doesn't also complain of a missing match.
        if (header.isLinkOrDevice() && header.size == 0) {
            log.LogError("The entry has no data of its own.");
            log.LogDataSb("linkTarget", header.linkname);
            return false;
        }
        if (header.isSparse) return leaveOutSparse(log);
        sink = &m_output;
        return true;
    }
    bool endEntry(const TarHeader&, LogBase&) override {
        // The content is complete only here; stopping in beginEntry would come before any of it
        // was read.
        if (m_found) stop();
        return true;
    }

    // Settings and pattern are kept by reference and must outlive the reader.
    const TarExtractor::Settings& m_settings;
    const XString& m_pattern;
    const bool m_caseSensitive;
    OutputDataBuffer m_output;
};

}  // namespace

bool ClsTar::untarFirstMatching(_zvDataSource& source, const XString& pattern, DataBuffer& out) {
    m_log.LogDataX("matchPattern", pattern);
    FirstMatch reader(m_reading, pattern, m_filter.m_caseSensitive, out);
    _zvIoParams params;
    const bool ok = reader.readSource(source, params, m_log);
    if (!reader.m_found) m_log.LogError("No match found to extract.");
    // Both are needed: a match may break off amid its data, and an archive may be read without
    // fault and hold no match.
    return ok && reader.m_found;
}

bool ClsTar::UntarFirstMatchingToMemory(const DataBuffer& data, const XString& pattern, DataBuffer& out) {
    MethodCall call(*this, "UntarFirstMatchingToMemory");
    BufferToBuffer ends(data, out);
    return call.ends(untarFirstMatching(ends.m_source, pattern, out));
}

bool ClsTar::UntarFirstMatchingToBd(const XString& path, const XString& pattern, ClsBinData& out) {
    MethodCall call(*this, "UntarFirstMatchingToBd");
    // The target is an object with a lock of its own, held here while its buffer is appended to.
    CritSecExitor outLock(&out);
    m_log.LogDataX("path", path);
    _zvFileDataSource source;
    return call.ends(source.openDataSourceFile(path, m_log) && untarFirstMatching(source, pattern, out.m_data));
}

// ---- Archives that arrive in pieces ----

bool ClsTar::BeginStreamingUntar(LogBase& log) {
    // Drops the extractor of a stream that was never finished.
    delete m_stream;
    // With no event handler, entries aren't announced one by one, and none can be skipped that
    // way.
    m_stream = new (std::nothrow) TarExtractor(m_reading, m_filter, nullptr);
    if (!m_stream) return failWith(log, "Out of memory for untar.");
    beginListing(*m_stream);
    m_stream->m_listed = TarReader::kExtensionsToo;
    return true;
}

bool ClsTar::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    // Outside of Begin and Finish there is no extractor, and the write fails.
    return m_stream && m_stream->take(data, n, params, log);
}

bool ClsTar::FinishStreamingUntar(LogBase& log) {
    const bool ok = m_stream && m_stream->finish(log);
    if (m_stream && m_stream->m_listing) m_xmlListing.append(kListingEnd);
    // Deleted after a failure too, since untarCompressed refuses to start while m_stream is set.
    delete m_stream;
    m_stream = nullptr;
    return ok;
}

bool ClsTar::inflateMembers(_zvDataSource& source, GzipHeader& header, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kTimeoutMs = 30000;
    GzipReader reader(source, kTimeoutMs, params, log);
    // The caller gets the header of the first member; those of later ones go into next and are
    // dropped.
    if (!reader.readHeader(header)) return false;
    log.LogInfo("GZip header OK.");
    // Some compressors divide the data into many members.
    for (GzipHeader next; reader.readBody(*this);) {
        const GzipReader::Search search = reader.findHeader(next);
        // All bodies flow into the same extractor, so an entry may begin in one member and end in
        // the next. The end of the source after a body is the regular end. Any other result
        // without a header is a failure, though the entries up to there are already unpacked.
        if (search != GzipReader::kFound) return search == GzipReader::kEnd;
    }
    // Reached when a body can't be inflated or the extractor didn't take its data.
    return failWith(log, "unTarGz inflate failed (2)");
}

bool ClsTar::unTarGz(_zvDataSource& source, GzipHeader& header, _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "unTarGz");
    if (!BeginStreamingUntar(log)) return false;
    const bool ok = inflateMembers(source, header, params, log);
    // Runs whatever the inflating gave, as it also closes the listing and frees the extractor.
    if (FinishStreamingUntar(log)) return ok;
    return failWith(log, "unTarGz failed.");
}

// The common frame of the calls for compressed archives. A function pointer can't carry a captured
// object, so unpack gets this one as an argument.
bool ClsTar::untarCompressed(const char* methodName, Unpacker unpack, const XString& path, ProgressEvent* event) {
    MethodCall call(*this, methodName);
    m_log.LogDataX("path", path);
    m_reading.source.copyFromX(path);
    _zvFileDataSource source;
    // A handler that the application has for the events of one call may make another.
    if (m_stream) m_log.LogError("Another archive is being unpacked.");
    // While a stream is running, nothing is opened or unpacked: BeginStreamingUntar would delete
    // the extractor that is still at work further up the call stack.
    bool ok = !m_stream && source.openDataSourceFile(path, m_log);
    if (ok) {
        ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
        source.m_consumeProgress = true;
        _zvIoParams params(monitor.getPm());
        ok = unpack(*this, source, params, m_log);
        if (ok) monitor.consumeRemaining(m_log);
    }
    return call.ends(ok);
}

bool ClsTar::UntarGz(const XString& path, ProgressEvent* event) {
    auto unpack = [](ClsTar& tar, _zvDataSource& source, _zvIoParams& params, LogBase& log) {
        GzipHeader header;
        return tar.unTarGz(source, header, params, log);
    };
    return untarCompressed("UntarGz", unpack, path, event);
}

bool ClsTar::UntarBz2(const XString& path, ProgressEvent* event) {
    auto unpack = [](ClsTar& tar, _zvDataSource& source, _zvIoParams& params, LogBase& log) {
        ZelvaneBzip2 codec;
        if (!tar.BeginStreamingUntar(log)) return false;
        const bool ok =
            codec.BeginDecompressStream(source, tar, log, params.m_progressMonitor) && codec.EndDecompressStream(log);
        // FinishStreamingUntar stands first so that it runs even when the codec failed. With ok in
        // front, && would skip it, m_stream would stay set and the next call would be refused.
        return tar.FinishStreamingUntar(log) && ok;
    };
    return untarCompressed("UntarBz2", unpack, path, event);
}

bool ClsTar::untarLzw(_zvDataSource& source, const char* complaint, _zvIoParams& params, LogBase& log) {
    if (!BeginStreamingUntar(log)) return false;
    const bool ok = ZelvaneLzw::decompressLzwSource64(source, *this, true, params, log);
    if (!ok) log.LogError(complaint);
    if (FinishStreamingUntar(log)) return ok;
    // The .Z format has no checksum, so damage may show only when the unpacked bytes make no sense
    // as an archive. That is why the message names the .Z file although the decompression may have
    // succeeded.
    return failWith(log, "Untar failed, possible corrupt .Z file.");
}

bool ClsTar::UntarZ(const XString& path, ProgressEvent* event) {
    auto unpack = [](ClsTar& tar, _zvDataSource& source, _zvIoParams& params, LogBase& log) {
        return tar.untarLzw(source, "Invalid compressed data (D)", params, log);
    };
    return untarCompressed("UntarZ", unpack, path, event);
}

// ---- The listing ----

bool ClsTar::ListXml(const XString& path, XString& out, ProgressEvent* event) {
    // Accepts all entries without setting a sink, so they are listed and their content is passed
    // over. The patterns don't apply here.
    struct Lister : TarReader {
        using TarReader::TarReader;
        bool beginEntry(const TarHeader&, _zvOutput*&, LogBase&) override { return true; }
    };
    MethodCall call(*this, "ListXml");
    out.clear();
    m_log.LogDataX("tarPath", path);
    _zvFileDataSource source;
    bool ok = source.openDataSourceFile(path, m_log);
    if (ok) {
        ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
        source.m_consumeProgress = true;
        _zvIoParams params(monitor.getPm());
        // A separate text, so that the XmlListing property keeps what it had.
        StringBuffer xml(kListingStart);
        Lister lister(m_reading.charset.getUtf8());
        lister.m_listing = &xml;
        lister.m_listed = TarReader::kAsTheyStand;
        ok = lister.readSource(source, params, m_log);
        // The append stands before ok, so the end tag is added after a failure too. The caller
        // then gets the entries up to that point, but an empty text when the file couldn't be
        // opened.
        ok = xml.append(kListingEnd) && ok;
        out.takeFromUtf8Sb(xml);
        if (ok) monitor.consumeRemaining(m_log);
    }
    return call.ends(ok);
}
