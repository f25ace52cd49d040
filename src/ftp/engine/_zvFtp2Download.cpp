// Downloads.

#include "codec/deflate/InflateState.h"
#include "core/files/FileSys.h"
#include "core/streams/OutputPipeCrlf.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/engine/FtpDataConnection.h"
#include "ftp/engine/FtpDownloadTarget.h"
#include "ftp/engine/FtpMeter.h"
#include "net/connection/Socket2.h"

// One download, over all its attempts.
struct _zvFtp2::Retrieval {
    FtpDownload& download;
    StringBuffer path;
    int64_t offset = -1;  // for REST
    bool countsProgress = false;

    bool addressInUse = false;
    bool hasAskedSize = false;
    int64_t size = -1;      // as SIZE has said, before the file could change
    int64_t expected = -1;  // what must come at least; -1 when that isn't known for sure
    int64_t total = 0;      // of the whole file, by the best guess
};

// ---- Receiving ----

static const char* readFailure(const SocketParams& params) {
    if (params.m_aborted) return "Data read aborted by application";
    return params.m_timedOut ? "Timeout while receiving data to output." : "Data read fatal error.";
}

void _zvFtp2::receiveData(FtpDataConnection& data, _zvOutput& output, Reception& reception, const FtpIo& io) {
    CountedOutput counter(output, reception);
    InflateState inflater(InflateDecoder::kZlib);
    inflater.m_checksum = InflateState::kAdler32;

    SocketParams& params = io.params;
    bool anyCame = false, notified = false;
    for (DataBuffer chunk; !notified; chunk.clear()) {
        bool received;
        {
            const MutedLog muted(io.log, !io.log.m_verboseLogging);  // the end of the data is no error
            received = data.socket->receiveSome(chunk, ZelvaneSocket::kBulkChunk, m_receiveTimeoutMs, params, io.log);
        }
        notified = data.isProtected && params.m_tlsCloseNotifyReceived && !params.m_fatalError && !params.m_aborted;
        if (!received && params.m_connectionClosed && !params.m_fatalError) break;
        if (!received) {
            io.log.LogError(readFailure(params));
            return params.logSocketResults("ftpReceiveToOutput", io.log);
        }
        anyCame = true;
        unsigned int bytesLeft = 0;
        const bool isTaken =
            m_modeZActive ? inflater.inflateBlock(chunk.getData2(), chunk.getSize(), bytesLeft, counter, params, io.log)
                          : counter.writeDb(chunk, params, io.log);
        if (!isTaken) {
            reception.stoppedHere = true;
            io.log.LogError(io.isAborted() ? "Data read aborted by application"
                                           : "Failed to send received data to output.");
            return;
        }
        if (!keepAlive(io)) return;
    }
    params.initFlags();
    // For an empty file some servers send no compressed stream at all.
    reception.ended = !m_modeZActive || !anyCame || inflater.isAdlerRight() ||
                      failWith(io.log, "The MODE Z data is incomplete or damaged.");
    reception.endIsSure = m_modeZActive ? anyCame : notified || !data.isProtected;
}

// A server that has announced 0 bytes may never close the connection, or may send some after all.
bool _zvFtp2::staysEmpty(FtpDataConnection& data, const FtpIo& io) {
    constexpr unsigned int kLongestMs = 360000, kGraceMs = 500;
    if (m_repliesDue > 0) {
        const unsigned int waitMs = m_receiveTimeoutMs ? m_receiveTimeoutMs.load() : kLongestMs;
        bool dataIsReady = false;
        if (!waitBesideControl(*data.socket, waitMs, dataIsReady, io) || dataIsReady) return false;
        if (!readFinalReply(data, io)) return false;
    }
    const MutedLog muted(io.log, true);
    return !data.socket->waitForDataHB(kGraceMs, io.params, io.log) && io.params.hasOnlyTimeout();
}

bool _zvFtp2::hasAllBytes(const Retrieval& retrieval, const Reception& reception, int finalCode, const FtpIo& io) {
    int64_t expected = retrieval.expected;
    if (expected < 0 && reception.numBytes == retrieval.download.sizeHint) return true;
    if (expected < 0 && !retrieval.hasAskedSize) {
        const int64_t size = trustedSize(retrieval.path.getString(), io);
        if (size >= 0) expected = size - std::max<int64_t>(retrieval.offset, 0);
    }
    if (expected < 0 && !reception.endIsSure && !saysTransferComplete(finalCode))
        return failWith(io.log, "Nothing shows that the download is complete.");
    if (reception.numBytes >= expected) return true;
    io.log.LogError("Downloaded byte count less than expected byte count.");
    io.log.LogDataInt64("downloadedByteCount", reception.numBytes);
    io.log.LogDataInt64("expectedByteCount", expected);
    return false;
}

bool _zvFtp2::receiveFile(Retrieval& retrieval, FtpDataConnection& data, _zvOutput& output, const FtpIo& io) {
    constexpr unsigned int kCloseWaitMs = 1000;
    OutputPipeCrlf lineEnds;
    lineEnds.m_downstream = &output;
    lineEnds.m_mode = m_crlfMode;
    Reception reception;
    if (retrieval.expected == 0 && !hasQuirk(kAnnouncesWrongZero) && staysEmpty(data, io)) {
        reception.ended = true;
    } else {
        Meter meter(*this, m_received, std::max<int64_t>(retrieval.offset, 0), retrieval.total,
                    retrieval.countsProgress, io);
        reception.meter = &meter;
        receiveData(data, !m_typeIsBinary && lineEnds.m_mode ? lineEnds : output, reception, io);
        reception.meter = nullptr;
    }
    retrieval.download.bytesReceived = reception.numBytes;
    if (io.showsSteps()) {
        io.log.LogDataLong("downloadRate", m_received.bytesPerSec);
        io.log.LogDataInt64("totalNumBytesReceived", reception.numBytes);
    }
    if (reception.ended) {
        data.close(kCloseWaitMs, io);
    } else {
        data.reset();
        io.log.LogInfo(
            "Note: The final response from the FTP server may indicate success, but this download was aborted and "
            "likely did not actually receive the entire file.");
    }

    {
        // Its complaint that we have broken off would be taken for the cause.
        const MutedLog muted(io.log, reception.stoppedHere || io.isAborted());
        if (!readFinalReply(data, io)) return failWith(io.log, "No final status reply.");
    }
    if (reception.stoppedHere) return false;
    if (!data.finalReply.isSuccess()) {
        io.log.LogError("Reply status code indicates an error.");
        io.log.LogDataSb("statusReply", data.finalReply.text);
        return false;
    }
    return reception.ended && hasAllBytes(retrieval, reception, data.finalReply.code, io);
}

// ---- The commands ----

bool _zvFtp2::beginRetrieval(Retrieval& retrieval, FtpDataConnection& data, const FtpIo& io) {
    if (!ensureCorrectMode(io)) return false;
    // Most servers tell the size with each file. Then nobody has to ask for it.
    const int64_t hint = retrieval.download.sizeHint;
    if (!retrieval.hasAskedSize && (hint == FtpDownload::kAskServer || (hint < 0 && !m_tellsSizes))) {
        retrieval.size = trustedSize(retrieval.path.getString(), io);
        retrieval.hasAskedSize = true;
    }
    if (!checkSendPbszProtp(data.isProtected, io) ||
        !setupDataConnection(data, "Failed to setup data connection for download.", io))
        return false;
    m_restartNext = false;
    m_nextDownloadStartLoc = -1;
    if (retrieval.offset >= 0) {
        StringBuffer position;
        position.appendInt64(retrieval.offset);
        io.log.LogDataSb("RestartPosition", position);
        FtpReply reply;
        if (!exchange("REST", position.getString(), reply, io) || !reply.wantsMore()) return false;
    }
    if (!sendCommandUtf8("RETR", retrieval.path.getString(), io)) return false;
    if (!completeDataConnection(data, io)) return failWith(io.log, "Failed to complete data connection.");
    if (!readFirstReply(data, io)) return failWith(io.log, "Failed to read RETR intermediate reply");
    if (data.latestReply().code < 300) return true;
    io.log.LogError("Failed due to status code.");
    io.log.LogDataLong("statusCode", data.latestReply().code);
    io.log.LogDataSb("statusReply", data.latestReply().text);
    return false;
}

void _zvFtp2::initDownloadProgress(Retrieval& retrieval, const FtpReply& reply, const FtpIo& io) {
    const FtpDownload& download = retrieval.download;
    const int64_t offset = std::max<int64_t>(retrieval.offset, 0);
    AnnouncedSize size;
    StringBuffer path;  // as the reply has it
    appendPathForServer(retrieval.path, path);
    if (!hasQuirk(kAnnouncesWrongSizes) && !m_modeZActive)
        size = parseIntermediateRetrReply(reply.text, path.getString());
    if (size.bytes >= 0 && hasQuirk(kAnnouncesRemainder)) size.bytes += offset;
    // Less than the offset is either the remainder, or the size of a file that ours can't be the beginning of.
    const auto rest = [offset](int64_t bytes) { return bytes >= offset ? bytes - offset : bytes; };
    m_tellsSizes = size.bytes >= 0 && size.isExact && m_typeIsBinary && m_listingFormat != FtpListing::kOpenVms;
    retrieval.expected = std::max(m_tellsSizes ? rest(size.bytes) : -1, rest(retrieval.size));

    if (size.bytes > 0)
        retrieval.total = size.bytes;
    else if (retrieval.size >= 0)
        retrieval.total = retrieval.size;
    else if (download.sizeHint >= 0)
        retrieval.total = download.sizeHint;
    else
        retrieval.total = m_progressMonSize;
    if (retrieval.total <= 0 && size.bytes < 0 && io.log.m_verboseLogging) {
        LogContextExitor context(io.log, "NoPercentCompleteEventsPossible");
        io.log.LogInfo("The remote file size is not known.");
        io.log.LogInfo("If percent progress monitoring events are needed,");
        io.log.LogInfo("set the AutoGetSizeForProgress property = true");
        io.log.LogInfo("or explicitly set the ProgressMonSize property");
    }
    // A reset would forget a request to stop.
    if (!download.resetsProgress || !io.monitor() || io.isAborted()) return;
    io.monitor()->progressReset(retrieval.total, io.log);
    if (offset > 0) io.monitor()->consumeProgressA(offset, io.log);
}

bool _zvFtp2::downloadToOutput2(Retrieval& retrieval, const FtpIo& io) {
    LogContextExitor context(io.log, "downloadToOutput2", io.showsSteps());
    FtpDownload& download = retrieval.download;
    FtpDataConnection data;
    if (!beginRetrieval(retrieval, data, io)) {
        const FtpReply& reply = data.latestReply();
        retrieval.addressInUse = reply.code == 425 && reply.says("Address already in use");
        download.wasRefused = reply.code >= 500;
        download.accessDenied = data.portRefused || reply.code == 450 || reply.code >= 550;
        return false;
    }
    retrieval.addressInUse = false;
    initDownloadProgress(retrieval, data.firstReply, io);
    _zvOutput* output = nullptr;
    if (convertDataConnToSsl(data, io)) output = download.target.open(retrieval.expected, io.log);
    if (!output) {
        data.reset();
        return false;
    }
    const bool received = receiveFile(retrieval, data, *output, io);
    const bool complete = download.target.close(received, io.log);
    m_partialTransfer = !complete;
    return complete;
}

bool _zvFtp2::downloadToOutput(FtpDownload& download, const FtpIo& io) {
    constexpr unsigned int kOnlyRetryAfterMs = 50, kRetryAfterMs = 5000;
    const unsigned int pauseMs = download.mostAttempts == 2 ? kOnlyRetryAfterMs : kRetryAfterMs;
    m_partialTransfer = false;
    if (!checkConnected(io.log)) return false;
    Retrieval retrieval{download, download.remotePath};
    retrieval.path.trimTrailingCRLFs();
    if (retrieval.path.getSize() == 0) return failWith(io.log, "Filename name is empty or NULL");
    // Before REST, whose offset the server would keep for another file.
    if (retrieval.path.containsAnyOf("\r\n")) return failWith(io.log, "An FTP command cannot contain a line break.");
    if (m_restartNext) retrieval.offset = download.target.resumeAt(io.log);
    if (retrieval.offset < 0) retrieval.offset = m_nextDownloadStartLoc;

    const UncountedTraffic uncounted(io.monitor());
    retrieval.countsProgress = uncounted.wasCounted();
    for (int attempt = 1; !downloadToOutput2(retrieval, io); ++attempt) {
        if (!retrieval.addressInUse || attempt >= download.mostAttempts || !io.pause(pauseMs)) return false;
        io.log.LogInfo("Retrying because problem may be temporary.");
    }
    noteDownload(retrieval.path.getString());
    return true;
}

bool _zvFtp2::downloadToFile(const char* remotePath, const XString& localPath, int64_t sizeHint, int64_t& bytesReceived,
                             const FtpIo& io) {
    LogContextExitor context(io.log, "downloadToFile");
    io.log.LogDataX("localFilePath", localPath);
    StringBuffer source("ftp://");
    source.append3(m_username.copy().getString(), "@", m_hostname.copy().getString());
    source.append_d(":%d/", m_port);
    source.append(remotePath);
    FtpFileTarget target(localPath, source.getString());
    FtpDownload download{remotePath, target};
    download.sizeHint = sizeHint;
    if (!target.hasPlace(io.log)) return false;
    const bool resumes = m_restartNext,
               keepsTime = !io.log.hasOption("NO_SET_LOCAL_FILE_TIME") && !io.log.hasOption("NoPreserveFileTime");
    // Asked before, since size and time are the version of what a failure leaves.
    ZelvaneSysTime utc;
    bool ok = !io.params.hasAnyError() && checkConnected(io.log);
    const bool hasTime = ok && keepsTime && m_supportsMdtm && getMdtm(remotePath, utc, io);
    if (hasTime) target.modified = utc.toUnixTime_gmt64();
    if (ok && resumes && ensureCorrectMode(io)) target.size = trustedSize(remotePath, io);
    ok = ok && downloadToOutput(download, io);
    if (!ok && !resumes && !download.wasRefused) target.noteEarlyEnd();
    bytesReceived = download.bytesReceived;
    if (!ok || !keepsTime) return ok;

    if (!m_supportsMdtm) {
        io.log.LogInfo("MDTM is not supported by this FTP server.");
        io.log.LogInfo("Cannot maintain the last-modified date/time automatically.");
    } else if (hasTime) {
        ZelvaneFileTime time;
        utc.toFileTime_gmt(time);
        if (!FileSys::setFileTimeGmt(localPath, time, &io.log)) io.log.LogError("Unable to set file date/time");
    }
    return true;
}

void _zvFtp2::resetPerformanceMon(LogBase& log) {
    m_received.events.resetPerformanceMon(log);
    m_sent.events.resetPerformanceMon(log);
}

void _zvFtp2::beginCounting(FtpProgress& direction, LogBase& log) {
    resetPerformanceMon(log);
    direction.bytes = 0;
    direction.bytesPerSec = m_percentDone = 0;
}
