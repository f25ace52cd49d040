// Whole files to the server.
#include <algorithm>

#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/text/_zvCharset.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "ssh/sftp/ClsSFtpOperation.h"
#include "ssh/sftp/SFtpMeter.h"
#include "ssh/sftp/SFtpServerTraits.h"
#include "ssh/sftp/SFtpUpload.h"

// What it lowers stays so for the life of the object.
void ClsSFtp::adaptWrites(const SFtpServerTraits& traits, SFtpIo io) {
    if (traits.wantsFewWrites) {
        io.info("Special settings for CrushFTPSSHD...");
        m_maxWritesAhead = 4;
        m_uploadChunkSize = std::min<int>(m_uploadChunkSize, 12288);
    }
    if (traits.wantsSingleWrites) {
        io.info("Treading lightly...");
        m_maxWritesAhead = 1;
        m_uploadChunkSize = std::min<int>(m_uploadChunkSize, 8192);
    }
}

// Sends what the source yields to the open remote file, from offset on, and leaves the outcome in
// the handle's record, on failure too, for closeUpload and UploadFile to take up.
bool ClsSFtp::writeDataSource(const XString& handle, int64_t offset, _zvDataSource& source, SFtpIo io) {
    LogContextExitor context(io.log, "writeDataSource", !io.quiet);
    // Has to come before the plan is filled, which copies the two limits that may be lowered here.
    // With both traits set the stricter one runs last and wins: one write ahead and at most 8192
    // bytes a chunk, while a chunk size of 4096 stays 4096.
    adaptWrites(serverTraits(), io);
    SFtpUpload::Plan plan;
    // Handles are passed around as hex text, but a request carries the raw bytes: "0a1f" becomes
    // 0x0a and 0x1f.
    handle.getUtf8Sb().hexStringToBinary(plan.handle);
    plan.offset = offset;
    plan.chunkSize = m_uploadChunkSize;
    plan.mostWrites = hasDirective("NoUploadPreSend") ? 1 : m_maxWritesAhead;

    source.m_consumeProgress = true;
    SFtpMeter meter(m_uploadPerf, m_xferByteCount, io);
    SFtpUpload upload(m_channel, plan, source, meter, io);
    const bool ok = upload.run();
    if (SftpLastRead* const record = findHandle(handle, nullptr)) {
        // An upload from 1000 with 500 bytes confirmed gives 1500. The min keeps the sum from
        // passing INT64_MAX, as signed overflow would be undefined.
        record->nextWriteOffset = offset + std::min(upload.numConfirmed(), INT64_MAX - offset);
        // After an upload this flag stands for a failed write; closeUpload reads it to decide
        // whether the remote file has to be cut.
        record->lastReadFailed = !ok;
    }
    if (!ok) checkUserAbortedAndDisconnect(io);
    return ok;
}

// To begin anew would make the monitor forget an abort.
static void expect(int64_t total, int64_t done, SFtpIo io) {
    ProgressMonitor* const monitor = io.params.m_progressMonitor;
    if (!monitor || io.quiet || io.isAborted()) return;
    monitor->progressReset(total, io.log);
    // Bytes that are there already count at once, so resuming a 1000-byte file with 400 on the
    // server starts at 400, not at zero.
    if (done) monitor->consumeProgressNoAbort(done, io.log);
}

bool ClsSFtp::writeMemory(const XString& handle, int64_t offset, const DataBuffer& data, SFtpIo io) {
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    expect(data.getSize(), 0, io);
    return writeDataSource(handle, offset, source, io);
}

// ---- From a file ----

bool ClsSFtp::openLocalFile(const XString& localPath, _zvFileDataSource& source, SFtpIo io) {
    io.note("localFilePath", localPath);
    bool failed = false;
    if (FileSys::IsExistingDirectory(localPath, failed, nullptr))
        io.log.LogError("It is a directory.");
    else if (source.openDataSourceFile(localPath, io.log))
        return true;
    return failWith(io.log, "The local file to be uploaded could not be opened.");
}

// The first numThere bytes of the local file are on the server already; the rest goes to the offset.
bool ClsSFtp::uploadFileSftp(const XString& handle, int64_t offset, int64_t numThere, _zvFileDataSource& source,
                             SFtpIo io) {
    const int64_t size = source.getFileSize64(&io.log);
    if (size < 0) return false;
    if (!io.quiet) io.log.LogDataInt64("localFileSize", size);
    if (numThere > size)
        return failWith(io.log, "The remote file is larger, and so can't be the beginning of this one.");
    // An empty local file with nothing on the server doesn't end here but goes on through
    // writeDataSource, which updates the handle's record.
    if (numThere > 0 && numThere == size) {
        io.log.LogInfo("Local file size already equal or larger than remote file size.");
        return true;
    }
    // The source has to stand at the first byte the server lacks: with 400 of 1000 there, 600 are
    // sent.
    if (numThere > 0 && !source.fseekAbsolute64(numThere, io.log))
        return failWith(io.log, "Failed to seek ahead on local file.");
    expect(size, numThere, io);
    if (!writeDataSource(handle, offset, source, io)) return failWith(io.log, "Failed to upload file.");
    // Successful writes prove only that what was read has arrived, so the source is also checked
    // against the size measured at the start.
    return !source.isCutFrom(size) || failWith(io.log, "The local file has become shorter while it was uploaded.");
}

// Empties an existing file, so callers get their local data ready first. On success the caller
// holds an open handle and has to pass it to closeUpload.
bool ClsSFtp::createRemoteFile(const XString& remotePath, const XString& localPath, OpenedFile& file, SFtpIo io) {
    const char* const access = serverTraits().wantsReadAccess ? "readWrite" : "writeOnly";
    return openRemoteSFtpFile(remotePath, access, "createTruncate", localPath, file, io) ||
           failWith(io.log, "Failed to open remote file.");
}

void ClsSFtp::tidyUp(SFtpIo io) {
    if (io.params.hasAnyError()) return m_channel.sendAndForget();
    // readReply overwrites m_lastStatus with the answer to the clean-up request, so the status of
    // the failed write is kept and put back.
    const SFtpChannel::Status failure = m_channel.m_lastStatus;
    Reply reply;
    if (m_channel.sendRequests(io)) m_channel.readReply(m_requestId, reply, io);
    m_channel.m_lastStatus = failure;
}

// Writes behind one that was refused may have succeeded, and who resumes by the size would keep the hole.
bool ClsSFtp::closeUpload(bool ok, const XString& handle, SFtpIo io) {
    const SftpLastRead* const record = findHandle(handle, nullptr);
    // Cuts only if the upload failed and the server's last status was an error. If that status is
    // OK, the trouble lay elsewhere and the file keeps its length.
    if (record && record->lastReadFailed && m_channel.m_lastStatus.code != SFtpChannel::kOk) {
        SFtpFileAttr attrs;
        attrs.m_type = SFtpFileAttr::kUnknown;
        attrs.m_validFlags = SFtpFileAttr::kSize;
        // If 12288 bytes from the start were confirmed and a later write was stored behind the
        // refused one, the file is cut to 12288. This has to happen before the close, since the
        // request names the file by its handle.
        attrs.m_size = record->nextWriteOffset;
        attrs.packFileAttr(m_protocolVersion, beginRequest(SFtpChannel::kFsetStat, {handle, true}));
        tidyUp(io);
    }
    return closeAfter(ok, handle, io);
}

// Many servers store a file only when it is closed, so the close counts.
bool ClsSFtp::uploadFileByName(const XString& remotePath, const XString& localPath, SFtpIo io) {
    LogContextExitor context(io.log, "uploadFileByName");
    _zvFileDataSource source;
    OpenedFile file;
    // The local file is opened first; otherwise a mistyped local path would empty the remote file.
    if (!openLocalFile(localPath, source, io) || !createRemoteFile(remotePath, localPath, file, io)) return false;
    ZelvaneFileTime created, accessed, modified;
    bool owesTime = m_preserveDate && source.getFileTime(created, accessed, modified);
    const bool isWritten = uploadFileSftp(file.handle, 0, 0, source, io);
    if (isWritten && owesTime) {
        owesTime = !changeTime(kModified, {file.handle, true}, modified.toUnixTime64(), io);
        if (owesTime)
            io.log.LogError(
                "Failed to preserve the last-mod date/time for the uploaded file.  Will retry after closing the "
                "handle.");
    }
    if (!closeUpload(isWritten, file.handle, io)) return false;
    // The handle is closed by now, so the second attempt goes by path. If it fails too, that is
    // only logged, and the upload still counts as done.
    if (owesTime && !changeTime(kModified, {file.path}, modified.toUnixTime64(), io))
        io.log.LogError("Unable to preserve the last-mod date/time for the uploaded file.");
    return true;
}

bool ClsSFtp::UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "UploadFileByName", event);
    return call.endsTransfer(call.beginsTransfer() && uploadFileByName(remotePath, localPath, call.io()));
}

bool ClsSFtp::resumeUpload(const XString& remotePath, const XString& localPath, SFtpIo io) {
    _zvFileDataSource source;
    SFtpFileAttr attrs;
    // Only a missing answer ends the attempt here. A refusal goes on, since the remote file may
    // simply not exist yet.
    if (!openLocalFile(localPath, source, io) || fetchAttributes({remotePath}, kSizeOnly, attrs, io) == kNoAnswer)
        return false;
    OpenedFile file;
    // -1 stands for no known size and leads to a new, truncated file below; 0 is an existing empty
    // file, which is opened without truncation.
    int64_t numThere = attrs.hasSize() ? attrs.m_size : -1;
    if (numThere >= 0) {
        if (!openRemoteSFtpFile(remotePath, "readWrite", "openOrCreate", localPath, file, io)) {
            if (m_channel.m_lastStatus.code != SFtpChannel::kNoSuchFile) return false;
            io.log.LogInfo("Remote file does not exist. Retrying with writeOnly instead of readWrite...");
            numThere = -1;
        } else if (!file.path.equalsX(remotePath)) {
            // The size was another file's.
            if (fetchAttributes({file.handle, true}, kSizeOnly, attrs, io) != kAnswered)
                return closeAfter(false, file.handle, io);
            numThere = attrs.hasSize() ? attrs.m_size : 0;
        }
    }
    if (numThere < 0 && !createRemoteFile(remotePath, localPath, file, io)) return false;
    numThere = std::max<int64_t>(numThere, 0);
    io.log.LogDataInt64("existingRemoteFileSize", numThere);
    // Offset and numThere are equal here, so the remote file goes on at its end with the local
    // byte of the same position.
    return closeUpload(uploadFileSftp(file.handle, numThere, numThere, source, io), file.handle, io);
}

bool ClsSFtp::ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "ResumeUploadFileByName", event);
    return call.endsTransfer(call.beginsTransfer() && resumeUpload(remotePath, localPath, call.io()));
}

// The handle is the caller's and stays open. Each call goes on at nextWriteOffset, so on a handle
// that starts at 0, files of 1000 and 500 bytes land one behind the other in bytes 0 to 1499.
bool ClsSFtp::UploadFile(const XString& handle, const XString& localPath, ProgressEvent* event) {
    Operation call(*this, "UploadFile", event);
    if (!call.checkEmptyHandle(handle)) return call.ends(false);
    if (localPath.isEmpty()) return call.ends(failWith(call.log, "The local filepath you passed in is empty!"));
    if (!call.beginsTransfer()) return call.ends(false);
    const SftpLastRead* const record = findHandle(handle, &call.log);
    if (!record) {
        return call.ends(failWith(call.log,
                                  "Note: The handle argument must be the handle string returned from the previous "
                                  "call to sftp.OpenFile."));
    }
    _zvFileDataSource source;
    if (!openLocalFile(localPath, source, call.io()))
        return call.endsTransfer(failWith(call.log, "Failed to create data source"));
    return call.endsTransfer(uploadFileSftp(handle, record->nextWriteOffset, 0, source, call.io()));
}

// ---- From memory ----

bool ClsSFtp::uploadFileFromDb(const XString& remotePath, const DataBuffer& data, SFtpIo io) {
    LogContextExitor context(io.log, "uploadFileFromDb");
    OpenedFile file;
    // A failed write still passes through closeUpload, so the handle isn't left open. The local
    // path is empty, as the data comes from memory.
    return createRemoteFile(remotePath, XString(), file, io) &&
           closeUpload(writeMemory(file.handle, 0, data, io), file.handle, io);
}

bool ClsSFtp::UploadBd(const ClsBinData& data, const XString& remotePath, ProgressEvent* event) {
    Operation call(*this, "UploadBd", event);
    return call.endsTransfer(call.beginsTransfer() && uploadFileFromDb(remotePath, data.m_data, call.io()));
}

bool ClsSFtp::UploadSb(const ClsStringBuilder& text, const XString& remotePath, const XString& charsetName,
                       bool emitBom, ProgressEvent* event) {
    Operation call(*this, "UploadSb", event);
    if (!call.beginsTransfer()) return call.ends(false);
    _zvCharset charset;
    // An unknown charset ends the call before the remote file is opened, so an existing one keeps
    // its content.
    if (!charset.setByName(charsetName.getUtf8())) {
        call.log.LogDataX("invalidCharset", charsetName);
        return call.ends(false);
    }
    DataBuffer bytes;
    // Here the text's own UTF-8 bytes are lent to the buffer, with no conversion; they have to
    // last until the upload ends, which the caller's text does. A BOM needs the conversion even
    // for UTF-8.
    if (charset.getCodePage() == kUtf8 && !emitBom) {
        bytes.borrowData(text.m_str.getUtf8(), text.m_str.getSizeUtf8());
    } else if (!xstringToDb_cp(charset.getCodePage(), emitBom, text.m_str, bytes, call.log)) {
        call.log.LogDataX("charset", charsetName);
        return call.ends(failWith(call.log, "Failed to get StringBuilder contents in specified charset."));
    }
    return call.endsTransfer(uploadFileFromDb(remotePath, bytes, call.io()));
}
