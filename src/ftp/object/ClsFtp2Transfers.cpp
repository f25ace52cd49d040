// Single files.

#include <algorithm>

#include "core/files/FileSys.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/FileText.h"
#include "core/text/_zvCharset.h"
#include "core/text/AnsiText.h"
#include "core/text/CodePages.h"
#include "ftp/engine/FtpDownloadTarget.h"
#include "ftp/object/ClsFtp2Call.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"
#include "objects/stream/OutputStream.h"

namespace {

int codePageOf(const XString& name) {
    _zvCharset charset;
    return charset.setByName(name.getUtf8()) ? charset.getCodePage() : 0;
}

bool toBytes(const XString& text, const XString& charset, DataBuffer& out, LogBase& log) {
    log.LogDataX("charset", charset);
    return textForFile(text, charset.getUtf8(), false, out, &log);
}

bool hasRemotePath(const XString& path, LogBase& log) {
    return !path.isEmpty() || failWith(log, "Remote filename argument is an empty string!");
}

bool mayUpload(ProgressEvent* event, const XString& path, LogBase& log) {
    return !askToSkip(event, &ProgressEvent::pevFtpBeginUpload, path.getUtf8()) ||
           failWith(log, "Application chose to skip via the BeginUpload callback.");
}

int64_t sizeForProgress(const char* localPath, LogBase& log) {
    bool measured = false;
    const int64_t size = FileSys::fileSizeUtf8_64(localPath, &log, measured);
    if (measured) return size;
    log.LogError("Failed to get local file size.");
    log.LogData("localFilePath", localPath);
    return 0;
}

}  // namespace

// ---- Downloads ----

int64_t ClsFtp2::autoGetSizeForProgress(const char* remotePath, const FtpIo& io) {
    if (!m_autoGetSizeForProgress || m_ftp.m_restartNext) return -1;
    if (m_ftp.m_supportsSize) return FtpDownload::kAskServer;
    LogContextExitor context(io.log, "autoGetSizeForProgress");
    const int64_t size = getSize64ByName(remotePath, io);
    if (size < 0) io.log.LogError("Could not get size by name.");
    return size;
}

bool ClsFtp2::GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    TransferCall call(*this, "GetFile", event);
    if (!call.mayRun()) return false;
    call.log.LogDataX("remotePath", remotePath);
    if (askToSkip(event, &ProgressEvent::pevFtpBeginDownload, localPath.getUtf8())) return call.finish(false);
    m_ftp.beginCounting(m_ftp.m_received, call.log);
    const int64_t size = autoGetSizeForProgress(remotePath.getUtf8(), call.io);
    int64_t numBytes = 0;
    const bool ok = m_ftp.downloadToFile(remotePath.getUtf8(), localPath, size, numBytes, call.io);
    if (ok) tellDone(event, &ProgressEvent::pevFtpEndDownload, localPath.getUtf8(), numBytes);
    return call.finish(call.completeIf(ok));
}

bool ClsFtp2::download(Call& call, const XString& remotePath, _zvOutput& output, DataBuffer* reserveIn) {
    if (!call.mayRun()) return false;
    LogContextExitor context(call.log, "downloadToOutput");
    call.log.LogDataX("remotePath", remotePath);
    FtpOutputTarget target(output, reserveIn);
    FtpDownload job{remotePath.getUtf8(), target};
    job.mostAttempts = 2;
    job.sizeHint = autoGetSizeForProgress(job.remotePath, call.io);
    if (call.io.params.hasAnyError() || askToSkip(call.event, &ProgressEvent::pevFtpBeginDownload, job.remotePath))
        return false;
    m_ftp.beginCounting(m_ftp.m_received, call.log);
    if (!call.completeIf(m_ftp.downloadToOutput(job, call.io))) return false;
    tellDone(call.event, &ProgressEvent::pevFtpEndDownload, job.remotePath, job.bytesReceived);
    return true;
}

bool ClsFtp2::download(Call& call, const XString& remotePath, DataBuffer& out) {
    OutputDataBuffer output(&out);
    return download(call, remotePath, output, out.empty() ? &out : nullptr);
}

bool ClsFtp2::GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& out, ProgressEvent* event) {
    TransferCall call(*this, "GetRemoteFileBinaryData", event);
    out.clear();
    return call.finish(download(call, remotePath, out));
}

bool ClsFtp2::GetFileBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event) {
    TransferCall call(*this, "GetFileBd", event);
    return call.finish(download(call, remotePath, out.m_data));
}

bool ClsFtp2::GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out,
                        ProgressEvent* event) {
    TransferCall call(*this, "GetFileSb", event);
    DataBuffer bytes;
    if (!download(call, remotePath, bytes)) return call.finish(false);
    if (out.m_str.appendFromEncodingDb(bytes, charset.getUtf8(), &call.log)) return call.finish(true);
    call.log.LogError("The file downloaded successfully, but..");
    call.log.LogError("Failed to convert downloaded file from specified charset.");
    call.log.LogDataX("charset", charset);
    return call.finish(false);
}

bool ClsFtp2::GetRemoteFileTextData(const XString& remotePath, XString& out, ProgressEvent* event) {
    TransferCall call(*this, "GetRemoteFileTextData", event);
    out.clear();
    DataBuffer bytes;
    return call.finish(download(call, remotePath, bytes) &&
                       (bytes.empty() || (setUnnamed(bytes, out) && !out.isEmpty())));
}

bool ClsFtp2::GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& out,
                                 ProgressEvent* event) {
    constexpr unsigned int kLongestMark = 3;
    TransferCall call(*this, "GetRemoteFileTextC", event);
    out.clear();
    call.log.LogDataX("charset", charset);
    DataBuffer bytes;
    if (!download(call, remotePath, bytes)) return call.finish(false);
    if (codeUnitSize(codePageOf(charset)) == 1) bytes.replaceChar(0, ' ');  // a zero would end the text
    if (out.appendFromEncodingDb(bytes, charset.getUtf8(), &call.log) &&
        (!out.isEmpty() || bytes.getSize() <= kLongestMark))
        return call.finish(true);
    call.log.LogError("Failed to append/convert from charset.");
    call.log.LogError("May be out of memory if the downloaded file is large.");
    return call.finish(false);
}

bool ClsFtp2::GetFileToStream(const XString& remotePath, ClsStream& stream, ProgressEvent* event) {
    TransferCall call(*this, "GetFileToStream", event);
    if (!stream.setupForOutputDriven(true, call.log)) return call.finish(false);
    OutputStream output(&stream);
    return call.finish(stream.finalizeOutputDriven(download(call, remotePath, output), call.log));
}

// ---- Uploads from files ----

bool ClsFtp2::PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* event) {
    TransferCall call(*this, "PutFile", event);
    if (!call.mayRun()) return false;
    if (localPath.isEmpty()) return failWith(call.log, "Local filename argument is an empty string!");
    call.log.LogDataX("remoteFilename", remotePath);
    call.log.LogDataX("localFilename", localPath);
    if (!hasRemotePath(remotePath, call.log) || !mayUpload(event, localPath, call.log)) return false;
    const int64_t size = sizeForProgress(localPath.getUtf8(), call.log);
    call.expect(size);
    m_ftp.beginCounting(m_ftp.m_sent, call.log);
    FtpUpload job{remotePath.getUtf8()};
    const bool ok = call.completeIf(m_ftp.uploadFromLocalFile(job, localPath.getUtf8(), call.io));
    if (ok) tellDone(event, &ProgressEvent::pevFtpEndUpload, localPath.getUtf8(), size);
    return call.finish(ok);
}

bool ClsFtp2::AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* event) {
    TransferCall call(*this, "AppendFile", event);
    if (!call.mayRun()) return false;
    const StringBuffer local = trimmedUtf8(localPath);
    call.expect(sizeForProgress(local.getString(), call.log));
    m_ftp.beginCounting(m_ftp.m_sent, call.log);
    FtpUpload job{remotePath.getUtf8(), true};
    return call.finish(call.completeIf(m_ftp.uploadFromLocalFile(job, local.getString(), call.io)));
}

bool ClsFtp2::uploadChunks(Call& call, const XString& localPath, const XString& remotePath, int64_t size,
                           int chunkSize) {
    int64_t offset = -1;
    if (m_ftp.m_restartNext && !m_ftp.setupResumeUpload(remotePath.getUtf8(), size, offset, call.io))
        return failWith(call.log, "Unable to resume upload.");
    if (size > 0 && offset == size) return true;
    DataBuffer chunk;
    if (!chunk.ensureBuffer(static_cast<unsigned int>(chunkSize)))
        return failWith(call.log, "Failed to allocate memory for the temporary buffer.");
    _zvFileDataSource file;
    if (!file.openDataSourceFile(localPath, call.log)) return failWith(call.log, "Unable to open the local file.");
    if (offset > 0 && !file.discard64(offset, call.io.params, call.log))
        return failWith(call.log, "Failed to discard 1st N bytes.");

    FtpUpload job{remotePath.getUtf8(), offset > 0};
    for (bool eof = false; !eof; job.append = true) {
        unsigned int n = 0;
        if (!file._readSource(reinterpret_cast<char*>(chunk.getBufAt(0)), static_cast<unsigned int>(chunkSize), n, eof,
                              call.io.params, 0, call.log))
            return failWith(call.log, "Unable to read the local file.");
        chunk.setDataSize_CAUTION(n);
        // An empty file still replaces the one on the server.
        if ((n > 0 || !job.append) && !m_ftp.uploadFromMemory(job, chunk, call.io.quietly())) return false;
        if (call.io.isAborted()) return failWith(call.log, "Large file upload aborted by application.");
    }
    return !file.isCutFrom(size) || failWith(call.log, "The local file has become shorter while it was uploaded.");
}

bool ClsFtp2::LargeFileUpload(const XString& localPath, const XString& remotePath, int chunkSize,
                              ProgressEvent* event) {
    TransferCall call(*this, "LargeFileUpload", event);
    if (!call.mayRun()) return false;
    if (localPath.isEmpty()) return failWith(call.log, "Local path argument is an empty string!");
    if (remotePath.isEmpty()) return failWith(call.log, "Remote path argument is an empty string!");
    call.log.LogDataX("localPath", localPath);
    call.log.LogDataX("remotePath", remotePath);
    call.log.LogDataLong("chunkSize", chunkSize);
    if (chunkSize <= 0) return failWith(call.log, "Chunk size cannot be <= 0.");
    askToSkip(event, &ProgressEvent::pevFtpBeginUpload, localPath.getUtf8());  // the answer doesn't count here
    bool measured = false;
    const int64_t size = FileSys::fileSizeX_64(localPath, &call.log, measured);
    if (!measured) return failWith(call.log, "Failed to get local file size.");

    call.expect(size);
    m_ftp.beginCounting(m_ftp.m_sent, call.log);
    const bool ok = call.completeIf(uploadChunks(call, localPath, remotePath, size, chunkSize));
    call.log.LogDataInt64("totalNumBytesSent", m_ftp.m_sent.bytes);
    tellDone(event, &ProgressEvent::pevFtpEndUpload, localPath.getUtf8(), size);
    return call.finish(ok);
}

// ---- Uploads from memory ----

bool ClsFtp2::upload(Call& call, const XString& remotePath, const DataBuffer& data, bool append) {
    if (!call.mayRun() || !hasRemotePath(remotePath, call.log)) return false;
    if (!append && !mayUpload(call.event, remotePath, call.log)) return false;
    call.expect(data.getSize());
    m_ftp.beginCounting(m_ftp.m_sent, call.log);
    FtpUpload job{remotePath.getUtf8(), append};
    const bool ok = call.completeIf(m_ftp.uploadFromMemory(job, data, call.io));
    if (ok && !append) tellDone(call.event, &ProgressEvent::pevFtpEndUpload, remotePath.getUtf8(), data.getSize());
    return call.finish(ok);
}

bool ClsFtp2::PutFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* event) {
    TransferCall call(*this, "PutFileFromBinaryData", event);
    return upload(call, remotePath, data, false);
}

bool ClsFtp2::PutFileBd(ClsBinData& data, const XString& remotePath, ProgressEvent* event) {
    TransferCall call(*this, "PutFileBd", event);
    return upload(call, remotePath, data.m_data, false);
}

bool ClsFtp2::PutFileSb(ClsStringBuilder& text, const XString& charset, bool includeBom, const XString& remotePath,
                        ProgressEvent* event) {
    TransferCall call(*this, "PutFileSb", event);
    if (codePageOf(charset) == 0) {
        call.log.LogDataX("invalidCharset", charset);
        return false;
    }
    DataBuffer bytes;
    if (!textForFile(text.m_str, charset.getUtf8(), includeBom, bytes, &call.log))
        return failWith(call.log, "Failed to convert StringBuilder string to the specified charset.");
    return upload(call, remotePath, bytes, false);
}

bool ClsFtp2::PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                  ProgressEvent* event) {
    TransferCall call(*this, "PutFileFromTextData", event);
    DataBuffer bytes;
    return toBytes(text, charset, bytes, call.log) && upload(call, remotePath, bytes, false);
}

bool ClsFtp2::AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* event) {
    TransferCall call(*this, "AppendFileFromBinaryData", event);
    return upload(call, remotePath, data, true);
}

bool ClsFtp2::AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                     ProgressEvent* event) {
    TransferCall call(*this, "AppendFileFromTextData", event);
    DataBuffer bytes;
    return toBytes(text, charset, bytes, call.log) && upload(call, remotePath, bytes, true);
}
