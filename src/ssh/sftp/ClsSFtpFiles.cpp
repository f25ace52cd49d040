// Opening and closing files, and reading and writing through handles.
#include <algorithm>

#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/WholeCharacters.h"
#include "objects/ClsBinData.h"
#include "ssh/sftp/ClsSFtpOperation.h"

using Fxp = SFtpChannel;

// The words of an open, as both kinds of protocol versions number them.
struct ClsSFtp::OpenMode {
    // Before version 5.
    enum PFlag : unsigned int { kRead = 1, kWrite = 2, kAppend = 4, kCreate = 8, kTruncate = 0x10, kExclusive = 0x20 };
    // From then on.
    enum Access : unsigned int { kReadData = 1, kWriteData = 2, kReadAttributes = 0x80, kWriteAttributes = 0x100 };
    // The low three bits of the word hold the disposition as a number, not as flags, so options
    // start at 0x08. createTruncate with appendData is 1 | 0x08 = 9.
    enum Flag : unsigned int { kAppendData = 0x08, kTextMode = 0x20 };  // above a disposition of 0 to 4

    // Takes its texts by value because it may swap them.
    OpenMode(StringBuffer access, StringBuffer disposition, int version, LogBase& log);
    void addDisposition(const StringBuffer& words);
    void addOptions(const StringBuffer& words, int version, LogBase& log);
    // An exact comparison: readOnly together with truncateExisting or appendData adds bits and no
    // longer counts as only reading. openFromHome relies on this before it looks for a file
    // elsewhere.
    bool onlyReads() const { return pflags == kRead; }
    bool creates() const { return pflags & kCreate; }

    // Reading and writing is what remains when the access text has neither readOnly nor writeOnly,
    // as with "readWrite". openFileInner sends pflags before version 5, and desiredAccess with
    // flags from then on, so both forms are kept up to date.
    unsigned int pflags = kRead | kWrite;
    unsigned int desiredAccess = kReadData | kWriteData | kReadAttributes | kWriteAttributes;
    unsigned int flags = 0;
};

ClsSFtp::OpenMode::OpenMode(StringBuffer access, StringBuffer disposition, int version, LogBase& log) {
    // An access word inside the disposition shows that the two were given the wrong way round, so
    // they are swapped and the open goes on.
    if (disposition.containsSubstringNoCase("readOnly") || disposition.containsSubstringNoCase("writeOnly") ||
        disposition.containsSubstringNoCase("readWrite")) {
        log.LogInfo("Looks like the access and disposition args were passed in the wrong order...");
        std::swap(access, disposition);
    }
    if (access.containsSubstringNoCase("readOnly")) {
        // Assigned, not added, to drop the default of both. It has to come before addDisposition,
        // which adds its bits to these.
        pflags = kRead;
        desiredAccess = kReadData | kReadAttributes;
    } else if (access.containsSubstringNoCase("writeOnly")) {
        pflags = kWrite;
        desiredAccess = kWriteData | kWriteAttributes;
    }
    // The disposition goes first because it assigns flags, which would wipe out options that were
    // already added.
    addDisposition(disposition);
    addOptions(disposition, version, log);
}

void ClsSFtp::OpenMode::addDisposition(const StringBuffer& words) {
    // A row's place is its value among the flags.
    static constexpr std::pair<const char*, unsigned int> kDispositions[] = {{"createNew", kCreate | kExclusive},
                                                                             {"createTruncate", kCreate | kTruncate},
                                                                             {"openExisting", 0},
                                                                             {"openOrCreate", kCreate},
                                                                             {"truncateExisting", kTruncate}};
    // The first row that is found wins. "openOrCreate" with reading and writing gives pflags 1 | 2
    // | 8 = 0x0B for old protocols and flags 3 for new ones.
    for (unsigned int i = 0; i < std::size(kDispositions); ++i) {
        if (!words.containsSubstringNoCase(kDispositions[i].first)) continue;
        pflags |= kDispositions[i].second;
        flags = i;
        return;
    }
}

void ClsSFtp::OpenMode::addOptions(const StringBuffer& words, int version, LogBase& log) {
    // Searched for as a whole word, since "appendData" is also the start of "appendDataAtomic",
    // which is an option of its own.
    if (StringBuffer::findWordOnly(words.getString(), "appendData", false, false)) {
        pflags |= kAppend | kWrite;
        flags |= kAppendData;
    }
    unsigned int bit = kAppendData;  // each of these words has the next bit
    for (const char* word :
         {"appendDataAtomic", "textMode", "blockRead", "blockWrite", "blockDelete", "blockAdvisory", "noFollow",
          "deleteOnClose", "accessAuditAlarmInfo", "accessBackup", "backupStream", "overrideOwner"}) {
        // Shifted before the test, so that words that aren't there use up their bit too.
        // appendDataAtomic gets 0x10, textMode 0x20 to match kTextMode, and overrideOwner, the
        // twelfth, 0x8000. A new word in the middle of the list would move those after it.
        bit <<= 1;
        if (!words.containsSubstringNoCase(word)) continue;
        // pflags has no bits for these options, so an older protocol gets a line in the log and
        // the open goes on without them.
        if (version >= 5) {
            flags |= bit;
        } else {
            StringBuffer line(word);
            line.append(" ignored because SFTP protocol version is too old.");
            log.LogInfo(line.getString());
        }
    }
}

// ---- Handles ----

bool ClsSFtp::adoptHandle(const Reply& reply, const XString& path, XString& handle, SFtpIo io) {
    SshBytes bytes;
    // A handle is arbitrary bytes, so it is kept as hex text, which can serve as map key and be
    // given to the caller. Zero bytes are refused because an empty text means "no handle"
    // elsewhere, as in closeHandle.
    if (!SshMessage::Reader(reply.fields).parseBytes(bytes) || bytes.size == 0 ||
        !DataBuffer::toHexString2(bytes.data, bytes.size, false, emptiedText(handle)))
        return failWith(io.log, "Failed to parse HANDLE message.");
    io.note("handle", handle);
    // The whole record is replaced. If the server gives out the same handle again, the positions
    // and the end of the former file don't carry over.
    m_handleInfo[handle.getUtf8()] = {path.getUtf8()};
    return true;
}

ClsSFtp::SftpLastRead* ClsSFtp::findHandle(const XString& handle, LogBase* log) {
    // The result points into m_handleInfo and is good only while the entry exists. Callers
    // therefore look it up again after talking to the server. With a null log a missing handle is
    // passed over silently.
    const auto found = m_handleInfo.find(handle.getUtf8());
    if (found != m_handleInfo.end()) return &found->second;
    if (log) {
        log->LogError("Invalid handle.");
        log->LogDataX("handle", handle);
    }
    return nullptr;
}

// These servers know "C:\rest" as "/C/rest".
static void rewriteDrivePath(const SshTransportRef& transport, XString& path, LogBase& log) {
    // A copy, because emptying the path below would take this text away with it.
    const StringBuffer given(path.getUtf8());
    // Needs at least one character after the drive and its slash, so "C:\" alone stays as it is,
    // as do paths for other servers.
    if (given.getSize() <= 3 || given.charAt(1) != ':' || (given.charAt(2) != '\\' && given.charAt(2) != '/') ||
        !transport || !(transport->isBitvise() || transport->isWeOnlyDo()))
        return;
    StringBuffer& rewritten = emptiedText(path);
    // "C:\docs\a.txt" becomes "/C/" followed by the text from position 3, so "/C/docs\a.txt".
    // Later backslashes aren't changed.
    rewritten.appendChar3('/', given.charAt(0), '/');
    rewritten.append(given.pCharAt(3));
    log.LogDataSb("UpdatedFilename", rewritten);
}

ClsSFtp::Answer ClsSFtp::openFileInner(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io) {
    constexpr char kNoReply[] = "Failed to receive response to FXP_OPEN, disconnecting...";
    // Changes file.path itself, so the retries and the handle's record work with the rewritten
    // path.
    rewriteDrivePath(transport(), file.path, io.log);
    io.note("remotePath", file.path);
    SFtpFileAttr attrs;
    localAttrs(localPath, attrs, io.log);
    DataBuffer& request = beginRequest(Fxp::kOpen, {file.path});
    // The layout depends on the version: path, access, flags and attributes from version 5 on, and
    // path, pflags and attributes before it.
    if (m_protocolVersion >= 5) SshMessage::pack_uint32(mode.desiredAccess, request);
    SshMessage::pack_uint32(m_protocolVersion >= 5 ? mode.flags : mode.pflags, request);
    attrs.packFileAttr(m_protocolVersion, request);

    Reply reply;
    // kNoAnswer, unlike kRefused, keeps the caller from trying other forms of the request.
    if (!exchange(reply, kNoReply, io)) return kNoAnswer;
    // Some servers say one of these before the handle.
    while (reply.type == Fxp::kAttrs || (reply.type == Fxp::kStatus && m_channel.m_lastStatus.code == Fxp::kOk)) {
        if (!exchange(reply, kNoReply, io)) return kNoAnswer;
    }
    // A status here is a real refusal, since the loop above passed over those that say OK. Its
    // code and text stay in m_lastStatus, where the retries look for the reason. Another type of
    // reply counts as no answer.
    if (!isExpected(reply, Fxp::kHandle, "FXP_OPEN", io.log)) return reply.type == Fxp::kStatus ? kRefused : kNoAnswer;
    if (!adoptHandle(reply, file.path, file.handle, io)) return kNoAnswer;
    // Not null, since adoptHandle has just stored the record. The bit can be set only from version
    // 5 on, because addOptions ignores textMode before that.
    findHandle(file.handle, nullptr)->isTextMode = mode.flags & OpenMode::kTextMode;
    return kAnswered;
}

static bool says(const Fxp::Status& refusal, const char* words) {
    return refusal.message.containsSubstringNoCase(words);
}

ClsSFtp::Answer ClsSFtp::openWithoutDotSlash(const OpenMode& mode, const XString& localPath, OpenedFile& file,
                                             SFtpIo io) {
    // Nothing is sent unless all of this fits. Returning kRefused then lets openRemoteSFtpFile go
    // on to its next retry, with m_lastStatus unchanged.
    if (!says(m_channel.m_lastStatus, "Permission denied") || !serverVersion().containsSubstring("CoreFTP") ||
        !file.path.beginsWithUtf8("./", false) || io.log.hasOption("NoHomeAutoFix"))
        return kRefused;
    LogContextExitor retry(io.log, "retryWithoutDotSlash");
    // Copied before file.path is overwritten; it is needed again to restore it.
    const StringBuffer path(file.path.getUtf8());
    // "./data/a.txt" is sent as "data/a.txt".
    file.path.setFromUtf8(path.getString() + strlen("./"));
    const Answer answer = openFileInner(mode, localPath, file, io);
    // Put back whatever the answer. After another refusal openFromHome must see the "./" again, or
    // it would put it back in front and repeat a request that was already refused. After success
    // the handle's record keeps the shorter path.
    file.path.setFromSbUtf8(path);
    return answer;
}

// Some servers don't know a field of the attributes, such as the time of creation.
ClsSFtp::Answer ClsSFtp::openWithoutAttrs(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io) {
    // A reference to the status of the last attempt, so it has to be read before openFileInner
    // puts a new one in its place.
    const Fxp::Status& refusal = m_channel.m_lastStatus;
    // This code is a reason to retry only if the refused request took attributes from a local
    // file. Without a local path, the second request would be the same as the first.
    const bool mindsAttrs = refusal.code == Fxp::kBadMessage && !localPath.isEmpty();
    const bool mayMindThem =
        !m_openRetryFlag && says(refusal, "denied") && serverVersion().containsSubstring("mod_sftp");
    if (!mindsAttrs && !mayMindThem) return kRefused;
    // The empty path stands for no local file to take attributes from.
    const Answer answer = openFileInner(mode, XString(), file, io);
    // Remembered after success, so later opens leave out the attributes at once and save the
    // refused request. Once it is set, neither test above can pass: openRemoteSFtpFile hands over
    // no local path, and the second test asks for the flag to be clear.
    m_openRetryFlag = answer == kAnswered;
    return answer;
}

// The path may be meant from home. A file is created there only when the directory that was given doesn't exist.
ClsSFtp::Answer ClsSFtp::openFromHome(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io) {
    // Copied, not referenced, because the retry overwrites m_lastStatus and the first refusal may
    // have to be restored.
    const Fxp::Status refusal = m_channel.m_lastStatus;
    const bool hasNoDirectory =
        mode.creates() && (refusal.code == Fxp::kNoSuchFile || refusal.code == Fxp::kNoSuchPath);
    // A file that is only read may be looked for elsewhere on any of these texts, since nothing is
    // created or changed by a wrong guess.
    const bool isUnreadable = mode.onlyReads() && (says(refusal, "not found") || says(refusal, "bad message") ||
                                                   says(refusal, "denied") || says(refusal, "No such file"));
    if (!hasNoDirectory && !isUnreadable) return kRefused;
    // A path that already starts with "./" has been tried from home, and a second attempt would
    // repeat it.
    if (file.path.beginsWithUtf8("./", false) || io.log.hasOption("NoHomeAutoFix")) return kRefused;
    // Both "/data/a.txt" and "data/a.txt" become "./data/a.txt". After success file.path keeps
    // this form, so a later request by path reaches the file that was opened.
    file.path.prependUtf8(file.path.beginsWithUtf8("/", false) ? "." : "./");
    io.log.LogDataX("retryFilepath", file.path);
    const Answer answer = openFileInner(mode, localPath, file, io);
    // The caller then sees why the path that was given failed, not why the guess did.
    if (answer == kRefused) m_channel.m_lastStatus = refusal;
    return answer;
}

bool ClsSFtp::openRemoteSFtpFile(const XString& path, const char* access, const char* disposition,
                                 const XString& localPath, OpenedFile& file, SFtpIo io) {
    LogContextExitor context(io.log, "sftpOpenFile", !io.quiet);
    io.log.goOn();
    // One mode serves all the attempts; they differ only in path and attributes.
    const OpenMode mode(access, disposition, m_protocolVersion, io.log);
    const XString noFile;
    // Once a server is known to mind attributes, they are left out from the first attempt on.
    const XString& attrsFrom = m_openRetryFlag ? noFile : localPath;
    // A copy for the retries to change; the caller's path stays as it is.
    file.path.copyFromX(path);
    Answer answer = openFileInner(mode, attrsFrom, file, io);
    // Each step runs only while the answer is still a refusal, and judges by the m_lastStatus of
    // the last request sent. Success or kNoAnswer skips the rest. The order matters: the path is
    // tried from home only after the corrections to the request itself.
    if (answer == kRefused) answer = openWithoutDotSlash(mode, attrsFrom, file, io);
    if (answer == kRefused) answer = openWithoutAttrs(mode, attrsFrom, file, io);
    if (answer == kRefused && says(m_channel.m_lastStatus, "Bad message") && io.log.m_verboseLogging) {
        io.log.LogError(
            "Some SFTP servers, such as Connect:Enterprise, give a misleading error message (\"Bad message\") "
            "when the error is actually an \"access denied\" for the remote directory.");
    }
    if (answer == kRefused) answer = openFromHome(mode, localPath, file, io);
    return answer == kAnswered;
}

bool ClsSFtp::OpenFile(const XString& path, const XString& access, const XString& disposition, XString& handle,
                       ProgressEvent* event) {
    Operation call(*this, "OpenFile", event);
    // Emptied before anything can fail, so a failed open doesn't leave an older handle with the
    // caller.
    handle.clear();
    call.log.LogDataX("access", access);
    call.log.LogDataX("createDisposition", disposition);
    if (!call.isReady()) return call.ends(false);
    resetRates(call.log);
    OpenedFile file;
    // The empty local path means that no attributes of a local file go along with the open.
    if (openRemoteSFtpFile(path, access.getUtf8(), disposition.getUtf8(), XString(), file, call.io()))
        return call.ends(handle.copyFromX(file.handle));
    if (serverVersion().equals("SSH-2.0-2.0") && disposition.equalsIgnoreCaseUtf8("openOrCreate")) {
        call.log.LogError(
            "Note: This particular SSH server version (SSH-2.0-2.0) may have a bug where openOrCreate does not "
            "automatically create the remote file if it does not yet exist.  Try createTruncate instead.");
    }
    return call.ends(false);
}

bool ClsSFtp::closeHandle(const XString& handle, SFtpIo io) {
    LogContextExitor context(io.log, "sftpCloseHandle", !io.quiet);
    if (handle.isEmpty()) return failWith(io.log, "handle is empty.");
    io.note("handle", handle);
    // Forgotten before the request is sent, so the handle counts as closed here whatever the
    // server replies. Eof is true for it from now on.
    m_handleInfo.erase(handle.getUtf8());
    beginRequest(Fxp::kClose, {handle, true});
    Reply reply;
    // A lost reply is a failure, but one without a status, so m_lastStatus isn't looked at in that
    // case.
    if (!exchange(reply, "Failed to receive response to FXP_CLOSE, disconnecting...", io)) return false;
    if (reply.type != Fxp::kStatus) return reply.isUnexpected("Unexpected response to FXP_CLOSE", io.log);
    if (m_channel.m_lastStatus.code == Fxp::kOk) return true;
    m_channel.m_lastStatus.logTo("FXP_CLOSE", io.log);
    return failWith(io.log, "Received a failed status response.");
}

bool ClsSFtp::closeAfter(bool ok, const XString& handle, SFtpIo io) {
    // After success the close is a full exchange and its result is returned. Callers that don't
    // want a good transfer to depend on it, such as endDownload, ignore the result.
    if (ok) return closeHandle(handle, io);
    m_handleInfo.erase(handle.getUtf8());
    beginRequest(Fxp::kClose, {handle, true});
    // The work has failed already, so no reply is waited for. The false lets callers close and
    // fail in one expression.
    m_channel.sendAndForget();
    return false;
}

// True without a connection, since nothing is open then.
bool ClsSFtp::CloseHandle(const XString& handle, ProgressEvent* event) {
    Operation call(*this, "CloseHandle", event);
    return call.ends(call.isOutermost() && (!call.isReady() || closeHandle(handle, call.io())));
}

// True also for a handle that isn't open, or a loop that reads until then would never end.
bool ClsSFtp::Eof(const XString& handle) {
    Call call(*this, "Eof");
    call.log.LogDataX("handle", handle);
    // Sends no request: the answer is what the last read stored in the record.
    const SftpLastRead* const record = findHandle(handle, nullptr);
    if (!record) call.log.LogError("Handle is invalid.");
    return !record || record->eof;
}

bool ClsSFtp::LastReadFailed(const XString& handle) {
    CritSecExitor lock(this);
    // An unknown handle counts as a failed read, while LastReadNumBytes gives 0 for it.
    const SftpLastRead* const record = findHandle(handle, nullptr);
    return !record || record->lastReadFailed;
}

int ClsSFtp::LastReadNumBytes(const XString& handle) {
    CritSecExitor lock(this);
    const SftpLastRead* const record = findHandle(handle, nullptr);
    return record ? static_cast<int>(record->lastReadNumBytes) : 0;
}

bool ClsSFtp::Add64(const XString& a, const XString& b, XString& out) {
    Call call(*this, "Add64");
    // Added as unsigned numbers, because overflow of signed ones is undefined in C++. Negative
    // values still come out right, as -5 and 3 give -2, and a sum past the largest value wraps
    // round.
    const uint64_t sum =
        static_cast<uint64_t>(a.getUtf8Sb().int64Value()) + static_cast<uint64_t>(b.getUtf8Sb().int64Value());
    return call.ends(out.appendInt64(static_cast<int64_t>(sum)));
}

// ---- Reading ----

bool ClsSFtp::readFileBytesToDb(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes,
                                DataBuffer& out) {
    LogContextExitor context(call.log, "readFileBytesToDb");
    SftpLastRead* record = findHandle(handle, &call.log);
    if (!record) return false;
    // The known end stops only a read from the next position. A read at an offset of its own may
    // go back to bytes before the end, so it is still sent. Stopping is a success with 0 bytes,
    // not a failure.
    if (record->eof && offset < 0) {
        call.log.LogError("Already at end-of-file.");
        record->lastReadNumBytes = 0;
        record->lastReadFailed = false;
        return true;
    }
    OutputDataBuffer sink(&out);
    sink.m_consumeProgress = true;
    call.monitor.progressReset(numBytes, call.log);
    int64_t numRead = 0;
    // A negative offset means going on from where the record says; other values are taken as they
    // are.
    const Range range{offset < 0 ? record->nextReadOffset : offset, numBytes};
    const bool ok = sftpDownloadLoop(handle, range, sink, numRead, call.io());
    record = findHandle(handle, nullptr);  // a connection that was lost has none
    if (record) {
        // The count is stored after a failure too, so the bytes that arrived are known and the
        // position moves past them.
        record->lastReadNumBytes = numRead;
        record->lastReadFailed = !ok;
        // With the next position at 100, a read of 50 bytes at offset 1000 leaves it at 150, not
        // at 1050.
        record->nextReadOffset += numRead;  // from the old place, also after a read at an offset: callers mix both
        record->eof = call.params.m_sshChannelEof;
    }
    // Comes after the record is updated, since a disconnect can take the records away.
    if (!ok) checkUserAbortedAndDisconnect(call.io());
    return ok;
}

bool ClsSFtp::readBytes(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes,
                        DataBuffer& out) {
    // Emptied even if the checks below fail, so old bytes can't be taken for the result.
    // ReadFileBd doesn't come through here and adds to what its object holds.
    out.clear();
    return call.checkEmptyHandle(handle) && call.beginsTransfer(true) &&
           readFileBytesToDb(call, handle, offset, numBytes, out);
}

// A character that is cut belongs to the next read. One that is all there is, or that can't be asked for again, is read
// to its end.
bool ClsSFtp::completeText(Operation& call, const XString& handle, int64_t offset, const XString& charset,
                           DataBuffer& bytes) {
    constexpr unsigned int kLongestCharacter = 4;
    const int codePage = XString::charsetToCodePage(charset);
    for (;;) {
        // Looked up anew in each round, because the read at the end of the loop can lose the
        // connection and its records.
        SftpLastRead* record = findHandle(handle, nullptr);
        // If "ab" is followed by the first of the two UTF-8 bytes of "é", whole is 2 and rest is
        // 1.
        const unsigned int whole = wholeCharacters(bytes.getData2(), bytes.getSize(), codePage),
                           rest = bytes.getSize() - whole;
        // At the end of the file no more bytes will come, so a cut character is left for the
        // conversion to deal with. This also ends the loop if the file stops while a character is
        // being completed.
        if (rest == 0 || !record || record->eof) return true;
        if (whole > 0 && offsetsCount(record)) {
            // Gives the cut bytes back: in the example the next position moves back by 1 and the
            // count becomes 2. This needs a server that honours offsets, or the next read would go
            // on after the lost byte.
            record->nextReadOffset -= rest;
            record->lastReadNumBytes = whole;
            bytes.shorten(rest);
            return true;
        }
        // Four bytes without a whole character aren't a cut character, so reading on wouldn't
        // help. This limits the extra reads to three when the text starts with a single byte.
        if (rest >= kLongestCharacter) return true;
        // One byte at a time, so as not to read into the next character. With an offset of 1000
        // and one byte here, the next comes from 1001; without an offset the record has already
        // moved on.
        if (!readFileBytesToDb(call, handle, offset < 0 ? kNextPosition : offset + bytes.getSize(), 1, bytes))
            return false;
        record = findHandle(handle, nullptr);
        // The one-byte read has set the count to its own 1 or 0. The caller should see the bytes
        // of the whole result, such as 3 for a "€" in UTF-8 that was asked for as 1 byte.
        if (record) record->lastReadNumBytes = bytes.getSize();
    }
}

bool ClsSFtp::readText(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes,
                       const XString& charset, XString& out) {
    out.clear();
    DataBuffer bytes;
    // The bytes are completed before they are converted, since a character cut in two would be
    // damaged in both reads.
    return readBytes(call, handle, offset, numBytes, bytes) && completeText(call, handle, offset, charset, bytes) &&
           dbToXStringLossy(charset, bytes, out, call.log);
}

bool ClsSFtp::ReadFileBd(const XString& handle, int numBytes, ClsBinData& out, ProgressEvent* event) {
    Operation call(*this, "ReadFileBd", event);
    return call.endsTransfer(call.checkEmptyHandle(handle) && call.beginsTransfer(true) &&
                             readFileBytesToDb(call, handle, kNextPosition, numBytes, out.m_data));
}

int ClsSFtp::AccumulateBytes(const XString& handle, int numBytes, ProgressEvent* event) {
    Operation call(*this, "AccumulateBytes", event);
    // The buffer keeps what earlier calls gathered, so the result is the growth of this call.
    const unsigned int sizeBefore = m_accumulateBuffer.getSize();
    const bool ok = call.isReady() && readFileBytesToDb(call, handle, kNextPosition, numBytes, m_accumulateBuffer);
    // 0 is a success, as at the end of the file, and -1 a failure. Bytes that came before a
    // failure aren't taken out of the buffer here.
    return call.endsTransfer(ok) ? static_cast<int>(m_accumulateBuffer.getSize() - sizeBefore) : -1;
}

void ClsSFtp::get_AccumulateBuffer(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.copy(m_accumulateBuffer);
}

void ClsSFtp::ClearAccumulateBuffer() {
    CritSecExitor lock(this);
    m_accumulateBuffer.clear();
}

// ---- Writing ----

bool ClsSFtp::writeFileBytes(Operation& call, const XString& handle, int64_t offset, const DataBuffer& data) {
    if (!call.checkEmptyHandle(handle) || !call.beginsTransfer(true)) return false;
    LogContextExitor context(call.log, "writeFileBytes");
    // Only a write without an offset needs the handle's record. With an offset the data goes
    // straight to writeMemory.
    if (offset < 0) {
        const SftpLastRead* const record = findHandle(handle, &call.log);
        if (!record) return false;
        offset = record->nextWriteOffset;
        SFtpFileAttr attrs;
        // A position of 0 may just mean that nothing was written yet, so the server is asked how
        // long the file is. A file of 500 bytes is then continued at 500 instead of being
        // overwritten. A refusal leaves the offset at 0; only a missing answer fails.
        if (offset == 0 && fetchAttributes({handle, true}, kSizeOnly, attrs, call.io()) == kNoAnswer) return false;
        // If the server wasn't asked, attrs has no size and the record's position stands.
        if (attrs.hasSize()) offset = attrs.m_size;
        call.log.LogDataInt64("currentRemoteFilePosition", offset);
    }
    return writeMemory(handle, offset, data, call.io());
}

bool ClsSFtp::writeText(Operation& call, const XString& handle, int64_t offset, const XString& charset,
                        const XString& text) {
    DataBuffer bytes;
    // Converted first, so text that can't be prepared in the charset sends nothing to the server.
    return prepInputString2(charset, text, bytes, true, false, call.log) && writeFileBytes(call, handle, offset, bytes);
}

bool ClsSFtp::WriteFileBd(const XString& handle, const ClsBinData& data, ProgressEvent* event) {
    Operation call(*this, "WriteFileBd", event);
    return call.endsTransfer(writeFileBytes(call, handle, kNextPosition, data.m_data));
}

// ---- The forms of both ----

bool ClsSFtp::ReadFileBytes(const XString& handle, unsigned int numBytes, DataBuffer& out, ProgressEvent* event) {
    Operation call(*this, "ReadFileBytes", event);
    return call.endsTransfer(readBytes(call, handle, kNextPosition, numBytes, out));
}

bool ClsSFtp::ReadFileBytes32(const XString& handle, unsigned int offset, unsigned int numBytes, DataBuffer& out,
                              ProgressEvent* event) {
    Operation call(*this, "ReadFileBytes32", event);
    // An unsigned offset can't be negative once widened, so 0 really means the start of the file
    // and not the next position.
    return call.endsTransfer(readBytes(call, handle, offset, numBytes, out));
}

bool ClsSFtp::ReadFileBytes64(const XString& handle, int64_t offset, unsigned int numBytes, DataBuffer& out,
                              ProgressEvent* event) {
    Operation call(*this, "ReadFileBytes64", event);
    // A negative offset reads from the next position, just as ReadFileBytes does.
    return call.endsTransfer(readBytes(call, handle, offset, numBytes, out));
}

bool ClsSFtp::ReadFileBytes64s(const XString& handle, const XString& offset, unsigned int numBytes, DataBuffer& out,
                               ProgressEvent* event) {
    Operation call(*this, "ReadFileBytes64s", event);
    return call.endsTransfer(readBytes(call, handle, offset.getUtf8Sb().int64Value(), numBytes, out));
}

bool ClsSFtp::ReadFileText(const XString& handle, unsigned int numBytes, const XString& charset, XString& out,
                           ProgressEvent* event) {
    Operation call(*this, "ReadFileText", event);
    // numBytes counts bytes, not characters. The text may end a little earlier, at the last whole
    // character, or take a few bytes more if the first one would be cut.
    return call.endsTransfer(readText(call, handle, kNextPosition, numBytes, charset, out));
}

bool ClsSFtp::ReadFileText32(const XString& handle, unsigned int offset, unsigned int numBytes, const XString& charset,
                             XString& out, ProgressEvent* event) {
    Operation call(*this, "ReadFileText32", event);
    return call.endsTransfer(readText(call, handle, offset, numBytes, charset, out));
}

bool ClsSFtp::ReadFileText64(const XString& handle, int64_t offset, unsigned int numBytes, const XString& charset,
                             XString& out, ProgressEvent* event) {
    Operation call(*this, "ReadFileText64", event);
    return call.endsTransfer(readText(call, handle, offset, numBytes, charset, out));
}

bool ClsSFtp::ReadFileText64s(const XString& handle, const XString& offset, unsigned int numBytes,
                              const XString& charset, XString& out, ProgressEvent* event) {
    Operation call(*this, "ReadFileText64s", event);
    // A text that gives a negative number reads from the next position.
    return call.endsTransfer(readText(call, handle, offset.getUtf8Sb().int64Value(), numBytes, charset, out));
}

bool ClsSFtp::WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* event) {
    Operation call(*this, "WriteFileBytes", event);
    // Goes on at the end of what is known to be written, or at the end of the existing file for a
    // first write.
    return call.endsTransfer(writeFileBytes(call, handle, kNextPosition, data));
}

bool ClsSFtp::WriteFileBytes32(const XString& handle, unsigned int offset, const DataBuffer& data,
                               ProgressEvent* event) {
    Operation call(*this, "WriteFileBytes32", event);
    // Offset 0 overwrites from the start of the file, without the question for its size that
    // WriteFileBytes may ask.
    return call.endsTransfer(writeFileBytes(call, handle, offset, data));
}

bool ClsSFtp::WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* event) {
    Operation call(*this, "WriteFileBytes64", event);
    return call.endsTransfer(writeFileBytes(call, handle, offset, data));
}

bool ClsSFtp::WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data,
                                ProgressEvent* event) {
    Operation call(*this, "WriteFileBytes64s", event);
    return call.endsTransfer(writeFileBytes(call, handle, offset.getUtf8Sb().int64Value(), data));
}

bool ClsSFtp::WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* event) {
    Operation call(*this, "WriteFileText", event);
    return call.endsTransfer(writeText(call, handle, kNextPosition, charset, text));
}

bool ClsSFtp::WriteFileText32(const XString& handle, unsigned int offset, const XString& charset, const XString& text,
                              ProgressEvent* event) {
    Operation call(*this, "WriteFileText32", event);
    return call.endsTransfer(writeText(call, handle, offset, charset, text));
}

bool ClsSFtp::WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                              ProgressEvent* event) {
    Operation call(*this, "WriteFileText64", event);
    // The offset counts bytes in the file. "é" takes two of them in UTF-8, so a caller who goes by
    // the number of characters would overwrite part of the text before.
    return call.endsTransfer(writeText(call, handle, offset, charset, text));
}

bool ClsSFtp::WriteFileText64s(const XString& handle, const XString& offset, const XString& charset,
                               const XString& text, ProgressEvent* event) {
    Operation call(*this, "WriteFileText64s", event);
    return call.endsTransfer(writeText(call, handle, offset.getUtf8Sb().int64Value(), charset, text));
}
