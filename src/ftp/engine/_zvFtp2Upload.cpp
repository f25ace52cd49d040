// Uploads.

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "ftp/engine/FtpDataConnection.h"
#include "ftp/engine/FtpMeter.h"
#include "net/connection/Socket2.h"
#include "net/tcp/ConnectFailReason.h"

namespace {

// Its size doesn't tell: pipes claim to be empty.
bool isExhausted(_zvDataSource& source, const FtpIo& io) {
    char byte;
    unsigned int got = 0;
    bool eof = false;
    return source.endOfStream() || (source._readSource(&byte, 1, got, eof, io.params, 0, io.log) && got == 0);
}

// Moves behind what the server has already.
bool skip(_zvDataSource& source, int64_t n, ZipCRC* crc, const FtpIo& io) {
    if (!crc) return source.discard64(n, io.params, io.log);
    char chunk[16384];
    for (unsigned int got = 0; n > 0; n -= got) {
        bool eof = false;
        const auto most = static_cast<unsigned int>(std::min<int64_t>(n, sizeof chunk));
        if (!source._readSource(chunk, most, got, eof, io.params, 0, io.log) || got == 0 || io.isAborted())
            return false;
        crc->moreData(chunk, got);
    }
    return true;
}

}  // namespace

bool _zvFtp2::sendUploadFileData(Socket2& socket, _zvDataSource& source, Meter& meter, const FtpIo& io) {
    LogContextExitor context(io.log, "sendUploadFileData", io.showsSteps());
    io.logStep(m_modeZActive ? "Sending compressed..." : "Sending uncompressed...");
    const auto chunkSize = static_cast<unsigned int>(m_sendBufferSize);
    const auto send = [&](const void* bytes, unsigned int n) {
        return n == 0 || socket.s2_sendManyBytes(bytes, n, chunkSize, m_idleTimeoutMs, io.log, io.params);
    };
    ZelvaneDeflate deflater;
    DataBuffer room, plain, packed;
    if (m_modeZActive && !deflater.zlibStartCompress(packed)) return false;

    for (bool eof = false; !eof && !source.endOfStream();) {
        unsigned int n = 0;
        const char* chunk = source._takeInPlace(chunkSize, n);
        if (!chunk) {
            char* const buffer = reinterpret_cast<char*>(room.getAppendPtr(chunkSize));
            if (!buffer || !source._readSource(buffer, chunkSize, n, eof, io.params, m_idleTimeoutMs, io.log))
                return false;
            chunk = buffer;
        }
        if (m_modeZActive) {
            plain.borrowData(chunk, n);
            if (n > 0 && !deflater.zlibMoreCompress(plain, false, packed, io.log, nullptr)) return false;
        }
        const bool isSent = m_modeZActive ? send(packed.getData2(), packed.getSize()) : send(chunk, n);
        if (!isSent) return false;
        packed.clear();
        if (!meter.add(chunk, n) || io.isAborted())
            return failWith(io.log, "The FTP upload was aborted in an event callback.");
        if (!keepAlive(io)) return false;
    }
    return !m_modeZActive || (deflater.EndCompress(packed, io.log, nullptr) &&
                              deflater.endCompressZlib(packed, io.log) && send(packed.getData2(), packed.getSize()));
}

// Answers whether all of the source has gone out.
bool _zvFtp2::sendAndClose(FtpUpload& upload, FtpDataConnection& data, _zvDataSource& source, Meter& meter,
                           bool& endedEarly, const FtpIo& io) {
    constexpr unsigned int kShortWaitMs = 5;
    if (data.finalReply.code) return isExhausted(source, io) || failWith(io.log, "The server took no data.");
    if (!convertDataConnToSsl(data, io)) {
        if (io.params.m_connectFailReason != kConnectNoServerHello) return false;
        io.log.LogError(
            "An FTP server might abort the TLS handshake if the upload targets a remote file that cannot be "
            "overwritten because it is in use or permissions prevent overwriting.");
        return isExhausted(source, io);
    }
    const bool sent = sendUploadFileData(*data.socket, source, meter, io);
    upload.peerReset = !sent && io.params.m_socketErrorKind == SocketParams::kReset;
    if (upload.peerReset) io.log.LogError("Peer reset connection.");
    io.tell("PutFile", "Closing data connection.");
    if (!sent) {
        logSession("Failed to send data, closing data connection.\r\n");
        return failWith(io.log, "Failed to upload data.");
    }
    const bool hurries = hasQuirk(kSlowToCloseData) || io.log.hasOption("CloseDataConnQuickly");
    const FtpDataConnection::End end = data.close(hurries ? kShortWaitMs : m_idleTimeoutMs.load(), io);
    endedEarly = end != FtpDataConnection::kOrderly;
    upload.peerReset = end == FtpDataConnection::kBroken;
    return !upload.peerReset || failWith(io.log, "The server broke off the data connection.");
}

// The server may have taken a connection that was cut off for the end of the file. Then its size tells; not always
// otherwise, since some servers count records.
bool _zvFtp2::isStored(const FtpUpload& upload, int64_t size, FtpDataConnection& data, bool endedEarly,
                       const FtpIo& io) {
    const bool mayBeCut = endedEarly || data.wasUnheard(io);
    if (!mayBeCut && saysTransferComplete(upload.finalCode)) return true;
    const int64_t stored = upload.append ? -1 : trustedSize(upload.remotePath, io);
    if (stored < 0) return !mayBeCut || failWith(io.log, "Nothing shows that the server has all of the file.");
    if (stored == size) return true;
    io.log.LogError("The server has another number of bytes than were sent.");
    io.log.LogDataInt64("remoteSize", stored);
    io.log.LogDataInt64("expectedSize", size);
    return false;
}

bool _zvFtp2::beginUpload(const char* command, FtpUpload& upload, FtpDataConnection& data, const FtpIo& io) {
    constexpr unsigned int kRetryAfterMs = 20;
    if (const unsigned int size = m_allocateSize.exchange(0)) {
        StringBuffer digits;
        digits.append(size);
        if (!simpleCommandUtf8("ALLO", digits.getString(), io)) return failWith(io.log, "ALLO command failed");
    }
    if (!checkSendPbszProtp(data.isProtected, io)) return false;
    noteChange(upload.remotePath);
    for (bool mayRetry = io.quiet;; mayRetry = false) {
        data.firstReply = data.finalReply = FtpReply();
        if (!setupDataConnection(data, "Failed to setup data connection for upload.", io)) return false;
        if (!sendCommandUtf8(command, upload.remotePath, io)) return failWith(io.log, "Failed to send upload command.");
        if (completeDataConnection(data, io)) break;
        upload.finalCode = data.finalReply.code;
        if (!mayRetry || upload.finalCode < 400 || !io.pause(kRetryAfterMs))
            return failWith(io.log, "Failed to complete data connection.");
    }
    return readFirstReply(data, io) || failWith(io.log, "Failed to read command response.");
}

bool _zvFtp2::setupResumeUpload(const char* remotePath, int64_t size, int64_t& offset, const FtpIo& io) {
    LogContextExitor context(io.log, "setupResumeUpload", io.log.m_verboseLogging);
    m_restartNext = false;
    offset = ensureCorrectMode(io) ? sizeCmd(remotePath, io) : -1;
    if (offset < 0) {
        io.log.LogInfo("Unable to get remote file size.  Setting resume position to 0.");
        return true;
    }
    if (offset > size)
        return failWith(io.log, "The file on the server is larger than the local one, and so can't be its beginning.");
    return !io.monitor() || !io.monitor()->consumeProgress(offset, io.log) ||
           failWith(io.log, "Aborted by application");
}

// Reads the server's last word on an upload. True when it says that it has the file.
bool _zvFtp2::readUploadResult(FtpUpload& upload, FtpDataConnection& data, const FtpIo& io) {
    io.tell("PutFile", "Reading final reply.");
    bool answered;
    {
        const MutedLog muted(io.log, io.isAborted());  // the server knows only that something is amiss
        answered = readFinalReply(data, io, upload.peerReset);
    }
    upload.finalCode = data.finalReply.code;
    if (!answered && upload.peerReset)
        io.log.LogData("cause",
                       "The server has broken off the upload without a reason, as some do when a disk is full.");
    if (!answered && io.params.hasOnlyTimeout() && !io.isAborted()) {
        io.log.LogError("Closing the control connection...");
        releaseControlSocket();
    }
    if (answered && !data.finalReply.isSuccess()) io.log.LogDataSb("statusReply", data.finalReply.text);
    return answered && data.finalReply.isSuccess();
}

bool _zvFtp2::uploadFromDataSource(FtpUpload& upload, _zvDataSource& source, int64_t size, const FtpIo& io) {
    LogContextExitor context(io.log, "uploadFromDataSource", io.showsSteps());
    upload.finalCode = 0;
    upload.peerReset = false;
    if (!checkConnected(io.log)) return false;
    StringBuffer path(upload.remotePath);
    path.trimTrailingCRLFs();
    if (path.getSize() == 0) return failWith(io.log, "Filename name is empty or NULL");
    const Temporarily<const char*> cleanPath(upload.remotePath, path.getString());
    if (!ensureCorrectMode(io)) return false;

    // The server's checksum is that of the whole file as it has stored it. Of an empty one it may refuse to tell it.
    ZipCRC crc;
    ZipCRC* const checked = m_autoXcrc && m_hasXcrc && m_typeIsBinary && !upload.append && size > 0 ? &crc : nullptr;
    if (checked) io.logStep("XCRC enabled for this upload.");
    int64_t offset = -1;
    if (m_restartNext && !setupResumeUpload(path.getString(), size, offset, io)) return false;
    if (offset == size) return failWith(io.log, "Already at end-of-file");
    if (offset > 0 && !skip(source, offset, checked, io)) return failWith(io.log, "Failed to discard 1st N bytes.");

    const UncountedTraffic uncounted(io.monitor());
    const int64_t before = m_sent.bytes;
    FtpDataConnection data;
    if (!beginUpload(upload.append || offset >= 0 ? "APPE" : "STOR", upload, data, io)) return false;
    bool sent = false, endedEarly = false, accepted;
    {
        Meter meter(*this, m_sent, std::max<int64_t>(offset, 0), size, uncounted.wasCounted(), io);
        meter.crc = checked;
        if (data.latestReply().code < 300) sent = sendAndClose(upload, data, source, meter, endedEarly, io);
        if (!sent) data.reset();
        accepted = readUploadResult(upload, data, io);
    }
    if (!sent || !accepted) return false;
    if (io.showsSteps()) {
        io.log.LogDataLong("uploadRate", m_sent.bytesPerSec);
        io.log.LogDataInt64("cumulativeNumBytesSent", m_sent.bytes);
    }
    if (!isStored(upload, std::max<int64_t>(offset, 0) + m_sent.bytes - before, data, endedEarly, io)) return false;
    return !checked || xcrc(path.getString(), crc.endStream(), io);
}

bool _zvFtp2::uploadFromLocalFile(FtpUpload& upload, const char* localPath, const FtpIo& io) {
    LogContextExitor context(io.log, upload.append ? "appendFromLocalFile" : "uploadFromLocalFile", io.showsSteps());
    _zvFileDataSource file;
    upload.sourceFailed = !file.openDataSourceFileUtf8(localPath, io.log);
    if (upload.sourceFailed) return false;
    const int64_t size = file.getFileSize64(nullptr);
    if (io.showsSteps()) io.log.LogDataInt64("localFileSize", size);
    if (!uploadFromDataSource(upload, file, size, io)) return false;
    upload.sourceFailed = file.isCutFrom(size);
    return !upload.sourceFailed || failWith(io.log, "The local file has become shorter while it was uploaded.");
}

bool _zvFtp2::uploadFromMemory(FtpUpload& upload, const DataBuffer& data, const FtpIo& io) {
    LogContextExitor context(io.log, upload.append ? "appendFromMemory" : "uploadFromMemory", io.showsSteps());
    if (io.showsSteps()) io.log.LogDataUint32("numBytesToUpload", data.getSize());
    _zvMemoryDataSource memory;
    memory.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    return uploadFromDataSource(upload, memory, data.getSize(), io);
}
