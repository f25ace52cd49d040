// Whole files from the server.
#include <algorithm>

#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/PartOutput.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/files/LocalPaths.h"
#include "ssh/sftp/ClsSFtpOperation.h"
#include "ssh/sftp/SFtpDownload.h"
#include "ssh/sftp/SFtpMeter.h"
#include "ssh/sftp/SFtpServerTraits.h"

// Whether the end of the file was met is left in the params, as the end of their stream.
bool ClsSFtp::sftpDownloadLoop(const XString& handle, Range range, _zvOutput& sink, int64_t& numWritten, SFtpIo io) {
    const SFtpServerTraits traits = serverTraits();
    // A handle that isn't in m_handleInfo gives null here without a log entry. DownloadFile can
    // bring such a handle, and the null is passed on to offsetsCount instead of ending the
    // download.
    const SftpLastRead* const record = findHandle(handle, nullptr);
    SFtpDownload::Plan plan;
    // Handles go through the class as hex text, made by adoptHandle, while the plan holds the raw
    // bytes.
    handle.getUtf8Sb().hexStringToBinary(plan.handle);
    plan.offset = range.offset;
    // For the rest of a file, 0 means that the size is unknown, so the plan reads until the end is
    // met. With 600 bytes known, it does that only if the server's traits ask for it or offsets
    // don't count.
    plan.numBytes = range.numBytes;
    plan.offsetsCount = offsetsCount(record);
    // A read of so many bytes never brings more, whatever the server.
    plan.readsToEnd = range.isRestOfFile && (range.numBytes == 0 || traits.readsFilesToEnd || !plan.offsetsCount);
    plan.readSize = traits.readSize;
    plan.firstReads = traits.firstReads;
    plan.mostReads = traits.mostReads;

    SFtpMeter meter(m_downloadPerf, m_xferByteCount, io);
    SFtpDownload download(m_channel, plan, sink, meter, io);
    const bool ok = download.run();
    // Taken also after a failed run, because readFileBytesToDb moves the read position by the
    // bytes that did arrive.
    numWritten = download.numWritten();
    // readFileBytesToDb copies this into the eof of the handle's record, by which Eof and the next
    // read go.
    io.params.m_sshChannelEof = download.metEnd();
    return ok;
}

// ---- The steps of a download ----

// The path may have another file by now than the one that is open, but some servers know the size by path only.
bool ClsSFtp::describeDownload(Download& download, SFtpIo io) {
    const OpenedFile& file = download.file;
    // The trait counts only when the file was opened by path. DownloadFile leaves the path empty,
    // so its handle is asked about unless the option forbids it. Without attributes the size stays
    // unset, and runDownload then reads to the end.
    if (io.log.hasOption("NoFetchFileAttributes") || (!file.path.isEmpty() && serverTraits().tellsNoAttrs)) {
        io.info("Choosing not to fetch file attributes.  Will download until the EOF is received.");
        return true;
    }
    SFtpFileAttr& attrs = download.attrs;
    Answer answer = fetchAttributes({file.handle, true}, kFresh, attrs, io);
    // Only a refusal is worth a second question. After kNoAnswer the path isn't tried, and a
    // download by handle has no path to try.
    if (answer == kRefused && !file.path.isEmpty()) answer = fetchAttributes({file.path}, kFresh, attrs, io);
    if (answer != kAnswered) {
        // Whatever a failed fetch left is dropped, since downloadToFile takes the version and the
        // file times from these attributes. The download still goes on after a plain refusal or a
        // timeout, and stops on other errors.
        attrs = {};
        io.info("Remote file size is unknown because attributes could not be retrieved.");
        return !io.params.hasNonTimeoutError();
    }
    if (attrs.m_type == SFtpFileAttr::kDirectory) return failWith(io.log, "The remote path is a directory.");
    const bool isFile = attrs.m_type == SFtpFileAttr::kRegular || attrs.m_type == SFtpFileAttr::kNoType;
    // The size of something that is neither a regular file nor untyped isn't used as the length to
    // read. It stays in attrs, where downloadToFile can still use it for the version.
    if (attrs.hasSize() && isFile && !io.log.hasOption("IgnoreRemoteFileSize")) download.size = attrs.m_size;
    if (!io.quiet && download.size) io.log.LogDataInt64("remoteFileSize", download.size);
    return true;
}

bool ClsSFtp::openForDownload(const XString& remotePath, Download& download, SFtpIo io) {
    // closeAfter returns false when given false, so a failed description closes the new handle and
    // makes the whole expression false. A failed open has no handle to close.
    return openRemoteSFtpFile(remotePath, "readOnly", "openExisting", XString(), download.file, io) &&
           (describeDownload(download, io) || closeAfter(false, download.file.handle, io));
}

bool ClsSFtp::runDownload(const Download& download, int64_t offset, _zvOutput& sink, SFtpIo io) {
    // What is left after the part that is already here: size 1000 with offset 400 gives 600, asked
    // for as the range {400, 600, true}. An expected 0 stands for an unknown size, and an empty
    // file is treated the same way.
    const int64_t expected = download.size ? download.size - offset : 0;
    if (!expected) io.info("Reading until end of file..");
    if (io.isAborted()) return false;
    ProgressMonitor* const monitor = io.params.m_progressMonitor;
    sink.m_consumeProgress = !io.quiet;
    if (monitor && !io.quiet) monitor->progressReset(expected, io.log);
    int64_t numWritten = 0;
    if (!sftpDownloadLoop(download.file.handle, {offset, expected, true}, sink, numWritten, io)) return false;
    // A count that differs is accepted unless the option is set, as the file can change on the
    // server while it is read. With an unknown size there is nothing to compare.
    if (!expected || numWritten == expected || !io.log.hasOption("ValidateExpectedSFtpSize")) return true;
    io.log.LogError("Num bytes sent to output was not equal to the expected number.");
    io.log.LogDataInt64("numBytesExpected", expected);
    io.log.LogDataInt64("numBytesSentToOutput", numWritten);
    return false;
}

// Times that are missing are that of the last change.
static void setLocalTimes(const SFtpFileAttr& attrs, const XString& localPath, LogBase& log) {
    // Without a time of change there is nothing to fall back on, so the local file keeps the times
    // it has.
    if (attrs.m_mtime.unixTime() == 0) return;
    const auto fileTime = [&](const SFtpFileAttr::Time& time) {
        ZelvaneFileTime result;
        result.fromUnixTime64(time.unixTime() ? time.unixTime() : attrs.m_mtime.unixTime());
        return result;
    };
    FileSys::setFileTimeGmt_3(localPath, fileTime(attrs.m_createTime), fileTime(attrs.m_atime), fileTime(attrs.m_mtime),
                              &log);
}

bool ClsSFtp::downloadToFile(const Download& download, const XString& localPath, bool resume, SFtpIo io) {
    if (!mayHoldFile(localPath, io.log)) return false;
    const SftpLastRead* const record = findHandle(download.file.handle, nullptr);
    const SshTransportRef connection = transport();
    StringBuffer source("sftp://"), version;
    // Names where the bytes come from, for PartOutput. A lost connection or an unknown handle
    // leaves its part of the text empty.
    source.append3(connection ? connection->getHostname().getString() : "", "/", record ? record->path.c_str() : "");
    // The version ties a partial file to one state of the remote file by its size and time of
    // change. It stays empty if the size is unknown or offsets don't count for this handle.
    if (download.attrs.hasSize() && offsetsCount(record))
        version = PartOutput::versionOf(download.attrs.m_size, download.attrs.m_mtime.unixTime());
    PartOutput file(localPath, source.getString());
    // The offset is how much of the file is already here: negative is a failure, and 0 means
    // starting anew, which is also what a download without resume does. Only a start at 0 calls
    // begin; a resumed file goes on from what resume set up.
    const int64_t offset = resume ? file.resume(version.getString(), io.log) : 0;
    if (offset < 0) return failWith(io.log, "Failed to get local file size for resuming download.");
    if (resume) io.log.LogDataInt64("startingLocalFileSize", offset);
    if (offset == 0 && !file.begin(version, io.log))
        return failWith(io.log, "Failed to create output file on local filesystem.");
    // Nothing is left to fetch, so no read is sent. With size 1000, an offset of 1000 finishes
    // well; an offset of 1200 does too, unless ValidateExpectedSFtpSize is set.
    if (download.size && offset >= download.size) {
        io.log.LogInfo("Local file size is already equal or greater than remote file size");
        const bool isAsExpected = offset == download.size || !io.log.hasOption("ValidateExpectedSFtpSize");
        return file.finish(isAsExpected || failWith(io.log, "Local file size not equal to the expected size!"), io.log);
    }
    // finish gets the result of the transfer, good or bad, so it runs on both ways out and has the
    // last word on success.
    if (!file.finish(runDownload(download, offset, file, io), io.log)) return false;
    // Set after the last write, which would move the time of change again.
    if (m_preserveDate) setLocalTimes(download.attrs, localPath, io.log);
    return true;
}

// With all its bytes here, the file is good whatever the server says to the close.
bool ClsSFtp::endDownload(bool ok, const Download& download, SFtpIo io) {
    // The result of the close is dropped on purpose. After a good download closeAfter waits for
    // the reply, and after a failed one it only sends the request.
    closeAfter(ok, download.file.handle, io);
    return ok;
}

// ---- The members ----

bool ClsSFtp::downloadFileByName(Operation& call, const XString& remotePath, const XString& localPath, bool resume) {
    LogContextExitor context(call.log, "downloadFileByName");
    call.log.LogDataX("fromFilePath", remotePath);
    call.log.LogDataX("toFilePath", localPath);
    Download download;
    if (call.beginsTransfer() && openForDownload(remotePath, download, call.io()))
        return endDownload(downloadToFile(download, localPath, resume, call.io()), download, call.io());
    // Reached only if the transfer couldn't begin or the file couldn't be opened. No error in the
    // params and a channel that is still open mean that the server answered with a refusal. For
    // other failures the local path gets a note of the early end, but not when resuming.
    const bool wasRefused = !call.params.hasAnyError() && m_channel.isOpen();
    if (!resume && !wasRefused) PartOutput(localPath, "").noteEarlyEnd();
    return false;
}

bool ClsSFtp::DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "DownloadFileByName", event);
    return call.endsTransfer(downloadFileByName(call, remotePath, localPath, false));
}

bool ClsSFtp::ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "ResumeDownloadFileByName", event);
    return call.endsTransfer(downloadFileByName(call, remotePath, localPath, true));
}

bool ClsSFtp::DownloadFile(const XString& handle, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "DownloadFile", event);
    call.log.LogDataX("toFilename", localPath);
    Download download;
    // Only the handle is filled in. The empty path keeps describeDownload from asking by path.
    XString& trimmed = download.file.handle;
    trimmed.copyFromX(handle);
    trimmed.trim2();
    if (trimmed.isEmpty()) return call.ends(failWith(call.log, "Handle argument is a zero-length string."));
    // Catches a file name passed by mistake: "report.txt" has letters that aren't hex digits.
    if (!trimmed.isHexidecimal()) {
        return call.ends(failWith(call.log,
                                  "IMPORTANT: The DownloadFile method expects a handle, not a filename.  The handle "
                                  "must have been obtained from a previous call to OpenFile."));
    }
    // The handle is left open, as it belongs to the caller, who closes it with CloseHandle.
    return call.endsTransfer(call.beginsTransfer() && describeDownload(download, call.io()) &&
                             downloadToFile(download, localPath, false, call.io()));
}

bool ClsSFtp::downloadToDb(Operation& call, const XString& remotePath, DataBuffer& out) {
    constexpr int64_t kMostOnTrust = 64 << 20;
    LogContextExitor context(call.log, "downloadToDb");
    Download download;
    if (!call.beginsTransfer() || !openForDownload(remotePath, download, call.io())) return false;
    // The size is only what the server claims, so at most 64 << 20 = 67108864 bytes are asked for
    // ahead. A claimed 5 GB asks for those 64 MB, and the buffer grows with the bytes that really
    // come. The limit also keeps the cast from cutting the number.
    out.getAppendPtr(static_cast<unsigned int>(std::min(download.size, kMostOnTrust)));
    OutputDataBuffer sink(&out);
    return endDownload(runDownload(download, 0, sink, call.io()), download, call.io());
}

bool ClsSFtp::DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event) {
    Operation call(*this, "DownloadBd", event);
    // The object isn't emptied first, so what it already holds stays in front of the file.
    return call.endsTransfer(downloadToDb(call, remotePath, out.m_data));
}

bool ClsSFtp::DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out,
                         ProgressEvent* event) {
    Operation call(*this, "DownloadSb", event);
    // The bytes are gathered apart from the caller's object, so a download that fails leaves its
    // text as it was.
    DataBuffer bytes;
    if (!downloadToDb(call, remotePath, bytes)) return call.ends(false);
    // An empty file is a success without a look at the charset.
    if (bytes.empty() || out.m_str.appendFromEncodingDb(bytes, charset.getUtf8(), &call.log))
        return call.endsTransfer(true);
    call.log.LogInfo("The file was successfully downloaded, but...");
    call.log.LogError("Failed to append from the specified charset.");
    call.log.LogDataX("charset", charset);
    return call.ends(false);
}
