/*
 * Writes the object's entries as a ZIP archive to a file, to memory or behind the entries of an
 * existing archive. A Writing object serves one such write: prepare() checks comment, permission
 * and encryption before the target is touched, writeZipToOutput() puts out the entries and then
 * the directory, and the target's own method commits or undoes. A file that is replaced gets its
 * successor under another name first; appending overwrites the old directory and keeps a copy in
 * memory to restore it. Files left out without permission clear m_allIncluded, which makes the
 * result false.
 */
#include <algorithm>

#include "archive/zip/ClsZip.h"
#include "archive/zip/crypt/ZipCiphers.h"
#include "archive/zip/entries/ZipEntryWriter.h"
#include "archive/zip/format/ZipArchive.h"
#include "archive/zip/ZipEvents.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/platform/SystemFiles.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/ReplacingOutput.h"
#include "core/text/AnsiText.h"
#include "objects/ClsBinData.h"

// One write of an archive. Its methods are true when that has all it should have; otherwise the target is as it was.
class ClsZip::Writing {
  public:
    Writing(ClsZip& zip, ProgressEvent* event, LogBase& log)
        : m_zip(zip),
          m_system(*zip.m_system),
          m_log(log),
          m_event(event),
          m_monitor(event, zip.m_heartbeatMs, zip.m_percentDoneScale, 0),
          m_params(&m_monitor) {}
    ~Writing() {
        // Runs after success and failure alike, so a borrowed password doesn't stay for the next
        // write.
        if (m_tookDecryptPassword) m_system.encryptPassword.clear();
    }
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;

    bool toFile(const XString& path);
    bool toMemory(DataBuffer& out);
    bool appendTo(const XString& path);

  private:
    // What ends the archive, beside the records of the entries that are written.
    struct Ending {
        // The directory records of the archive that is appended to, taken over byte for byte. They
        // stay empty for the other targets, as numOlderEntries stays 0.
        std::string olderRecords, comment;
        uint64_t numOlderEntries = 0;
        bool forceZip64 = false;
        bool isReplacing = true;  // a file, which stays when an entry is missing
    };
    bool hasOldEntryInTheClear() const;
    bool checkEncryption();
    bool takeDecryptPassword();
    bool prepare(Ending& ending);
    bool writeZipToOutput(_zvOutput& output, const Ending& ending);
    bool writeWithEvents(_zvOutput& output, const Ending& ending);
    bool writeEntry(ZipEntryBase& entry, ZipEntryWriter& writer, _zvOutput& output);
    void noteFailure(ZipEntryBase::Outcome outcome, const char* name);
    bool cutBehindEnd(OutputFile& file);
    bool hasAllFiles() { return m_allIncluded || failWith(m_log, m_lacksFiles); }
    bool readOldEnd(const XString& path, Ending& ending, uint64_t& start, DataBuffer& oldEnd);
    bool createSuccessor(const XString& path, bool isRead, ReplacingOutput& file, XString& temp);

    ClsZip& m_zip;
    ZipSystem& m_system;
    LogBase& m_log;
    ProgressEvent* const m_event;
    // Stays before m_params, whose constructor gets its address: members are built in the order of
    // declaration.
    ProgressMonitor m_monitor;
    _zvIoParams m_params;
    // Turns false when a file is left out without the option that allows it, and doesn't turn back
    // during the write.
    bool m_allIncluded = true;
    const char* m_lacksFiles = "Some files could not be included in the zip archive...";
    bool m_tookDecryptPassword = false;
    const char* m_growingFile = nullptr;  // the archive, while it is written under its own name
};

// ---- Before anything is written ----

bool ClsZip::Writing::hasOldEntryInTheClear() const {
    for (unsigned int i = 0; const ZipEntryBase* entry = m_system.zipEntryAt(i); ++i)
        if (entry->info() && entry->info()->record.size > 0 && entry->info()->protection().kind == Zip::kNoEncryption)
            return true;
    return false;
}

bool ClsZip::Writing::checkEncryption() {
    m_log.LogDataLong("encryption", m_zip.get_Encryption());
    m_log.LogDataLong("passwordProtected", m_zip.get_PasswordProtect());
    if (m_system.encryption == Zip::kNoEncryption && !m_system.encryptPassword.isEmpty())
        m_log.LogData("warning", "A password is set, but Encryption is 0: new entries are NOT encrypted.");
    // The object's own setting comes first. If that is no encryption, the first protected entry
    // decides, so an archive that was opened with encrypted entries needs a password even then.
    Zip::Protection wanted{m_system.encryption, m_system.keyLength};
    for (unsigned int i = 0; wanted.kind == Zip::kNoEncryption && i < m_system.numZipEntries(); ++i)
        wanted = m_system.zipEntryAt(i)->protection();
    if (wanted.kind == Zip::kNoEncryption) return true;
    if (m_system.isEncryptionChosen && hasOldEntryInTheClear())
        m_log.LogData("warning", "Entries that the archive had in the clear stay so: only new ones are encrypted.");
    if (wanted.kind != Zip::kAes && wanted.kind != Zip::kTraditional)
        return failWith(m_log, "This encryption kind cannot be written.");
    const int bits = wanted.keyLength;
    if (wanted.kind == Zip::kAes && bits != 0 && bits != 128 && bits != 192 && bits != 256)
        return failWith(m_log, "AES has keys of 128, 192 or 256 bits. EncryptKeyLength is something else.");
    if (m_system.encryptPassword.isEmpty() && !takeDecryptPassword()) return false;
    DataBuffer password;
    m_system.getPasswordForWriting(wanted.kind, password);
    return wanted.kind != Zip::kAes || password.getSize() <= ZipAesCipher::kLongestPassword ||
           failWith(m_log, "Password too long");
}

bool ClsZip::Writing::takeDecryptPassword() {
    if (m_system.decryptPassword.isEmpty()) return failWith(m_log, "Cannot create encrypted zip without a password.");
    m_log.LogInfo("No encrypt password, using decrypt password for encryption.");
    m_tookDecryptPassword = true;  // for this write: the next archive may have another one
    return m_system.encryptPassword.copyFromX(m_system.decryptPassword);
}

bool ClsZip::Writing::prepare(Ending& ending) {
    ending.forceZip64 =
        m_zip.m_sawZip64 || StringBuffer(m_zip.m_log.uncommonOptions()).containsSubstringNoCase("ForceZip64");
    m_log.LogDataLong("forceZip64", ending.forceZip64);
    const std::string& stored = m_zip.m_storedComment;
    const XString& comment = m_zip.m_comment;
    // A comment that still equals what was read is written back byte for byte, since the ANSI
    // conversion could change it: stored as UTF-8, an e with acute is C3 A9, but in Windows-1252
    // it would become E9.
    const bool isAsRead = !comment.isEmpty() && comment.equalsUtf8(stored.c_str());
    DataBuffer bytes;
    if (!toAnsi(comment.getUtf8Sb(), bytes)) return false;
    ending.comment = isAsRead ? stored : std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
    if (ending.comment.size() > Zip::kAllOnes16) return failWith(m_log, "The comment is too long.");
    return m_system.mayChange(m_log) && checkEncryption();
}

// ---- Entries and directory ----

static void warnOfMissing(const char* what, const char* name, LogBase& log) {
    StringBuffer warning(what);
    warning.append(name);
    log.LogDataSb("warning", warning);
}

void ClsZip::Writing::noteFailure(ZipEntryBase::Outcome outcome, const char* name) {
    if (outcome != ZipEntryBase::kFailed) m_log.LogData("skippedFile", name);
    if (outcome == ZipEntryBase::kAccessDenied) {
        // An excused file leaves m_allIncluded as it is, so the write can still succeed without
        // it. kFailed is only logged in this method, because writeEntry() ends the write for it.
        m_allIncluded &= m_system.ignoreAccessDenied;
        warnOfMissing("A file that may not be read is left out: ", name, m_log);
        raiseInfo(m_event, "fileAccessDenied", name);
    } else if (outcome == ZipEntryBase::kNotFound) {
        m_allIncluded &= strstr(m_zip.m_log.uncommonOptions(), "ZipAllowFileNotFound") != nullptr;
        warnOfMissing("A file that has vanished is left out: ", name, m_log);
        raiseInfo(m_event, "fileNotFound", name);
    } else {
        m_log.LogData("failedEntry", name);
    }
}

// False ends the write.
bool ClsZip::Writing::writeEntry(ZipEntryBase& entry, ZipEntryWriter& writer, _zvOutput& output) {
    const std::string name = entry._get_FileNameUtf8();
    if (m_growingFile && entry.isReadFrom(m_growingFile)) {  // reading it would never come to an end
        m_log.LogData("leftOutTheArchiveItself", name.c_str());
        return true;
    }
    ProgressEvent* const event = entry._get_IsDirectory() ? nullptr : m_event;
    bool skip = m_system.discardPaths && entry._get_IsDirectory(), abort = false;
    raiseEvent(event,
               [&](ProgressEvent& e) { e.pevToBeZipped(name.c_str(), entry._get_UncompressedLength64(), skip); });
    if (skip) return true;

    const long long start = output.ftell64();
    const ZipEntryBase::Outcome outcome = entry._zipFileHeaderAndData(writer, m_log);
    // Tested before the outcome, so an abort or a broken output isn't taken for a file that may be
    // left out.
    if (m_monitor.get_Aborted(m_log)) return false;
    if (output.m_failed) return failWith(m_log, "Output failed.");
    // What a left-out file has already written is undone by going back: begun at 1000 and given up
    // at 1300, the output returns to 1000, where the next entry or the directory follows.
    // cutBehindEnd() or toMemory() drops what still lies behind the archive's end.
    if (outcome != ZipEntryBase::kWritten) {
        noteFailure(outcome, name.c_str());
        // Only files that are gone or may not be read are left out. An entry of an opened archive may be the only copy
        // of its data: no archive without it replaces that one.
        return outcome != ZipEntryBase::kFailed && entry.kind() != ZipEntryBase::kMapped &&
               (output.ftell64() == start || output.fseekAbsolute64(start, m_log));
    }
    raiseEvent(event, [&](ProgressEvent& e) {
        e.pevFileZipped(name.c_str(), entry._get_UncompressedLength64(), writer.lastCompressedSize(), abort);
    });
    if (!abort) raiseInfo(event, "fileZipped", name.c_str());
    return !abort;
}

// The output's position is the archive's end afterwards. What is thrown ends here, since an old archive may have to be
// restored.
bool ClsZip::Writing::writeZipToOutput(_zvOutput& output, const Ending& ending) try {
    LogContextExitor context(m_log, "writeZipToOutput");
    // appendTo() comes here without a Pass; through writeWithEvents() this one is nested in
    // another.
    ZipSystem::Pass pass(m_system);
    // Events may add entries, which wait for the next write.
    const unsigned int numEntries = m_system.numZipEntries();
    uint64_t total = 0;
    for (unsigned int i = 0; i < numEntries; ++i)
        total = std::min<uint64_t>(total + m_system.zipEntryAt(i)->_get_UncompressedLength64(), INT64_MAX);
    m_log.LogDataInt64("totalSize64", total);
    m_monitor.progressReset(total, m_log);

    ZipEntryWriter writer(m_system, ending.forceZip64, output, m_params, m_log);
    for (unsigned int i = 0; i < numEntries; ++i)
        if (!writeEntry(*m_system.zipEntryAt(i), writer, output)) return false;
    // When an existing file is replaced or extended, a missing file ends the write here. Memory
    // and a new file get the finished archive, and the caller learns of the gap afterwards from
    // hasAllFiles().
    if (ending.isReplacing && !hasAllFiles()) return false;

    ZVZ_EndOfDir2 end = writer.totals();
    // New records come first, then the older ones. With entries ending at 5000, 200 bytes of new
    // records and 300 of older ones, the directory has offset 5000 and size 500.
    end.numEntries += ending.numOlderEntries;
    end.directoryOffset = output.ftell64();
    end.directorySize = writer.directory().size() + ending.olderRecords.size();
    end.isZip64 = ending.forceZip64;
    m_log.LogDataInt64("szCentralDir", end.directorySize);
    m_log.LogDataInt64("numCentralDirRecords", end.numEntries);
    std::string endRecords;
    end.PackToDb(endRecords, ending.comment);
    if (!writer.write(writer.directory()) || !writer.write(ending.olderRecords) || !writer.write(endRecords))
        return failWith(m_log, "Output error.");
    // The entries just written need this password when they are read again, as after WriteZip(),
    // which reopens the archive.
    if (!m_system.encryptPassword.isEmpty()) m_system.decryptPassword.copyFromX(m_system.encryptPassword);
    m_monitor.consumeRemaining(m_log);
    return true;
} catch (const std::exception&) {
    return failWith(m_log, "There is not enough memory to write the archive.");
}

bool ClsZip::Writing::writeWithEvents(_zvOutput& output, const Ending& ending) {
    ZipSystem::Pass pass(m_system);
    // The end event follows a failed write as well, so it matches the begin event. appendTo()
    // bypasses this method and raises neither.
    raiseStage(m_event, &ProgressEvent::pevWriteZipBegin, "writeZipBegin");
    const bool ok = writeZipToOutput(output, ending);
    raiseStage(m_event, &ProgressEvent::pevWriteZipEnd, "writeZipEnd");
    return ok;
}

// ---- Targets ----

bool ClsZip::Writing::toMemory(DataBuffer& out) {
    Ending ending;
    // No old archive is at stake, so one that lacks files is finished and stays in `out`, though
    // the result is false.
    ending.isReplacing = false;
    const unsigned int before = out.getSize();
    OutputDataBuffer output(&out);
    const bool ok = prepare(ending) && output.seekToEnd(m_log) && writeWithEvents(output, ending);
    // shorten() takes the number of bytes to cut. If `out` held 100 bytes and now has 560 with the
    // archive ending at 500, 60 are cut on success and 460 on failure, which leaves the first 100.
    out.shorten(out.getSize() - (ok ? output.ftell64() : before));
    return ok && hasAllFiles();
}

// A failed entry may have left bytes behind the archive's end, which is where the output stands.
bool ClsZip::Writing::cutBehindEnd(OutputFile& file) {
    const long long end = file.ftell64();
    return file.seekToEnd(m_log) && (file.ftell64() == end || file.truncate(end, m_log));
}

// What nobody has read, and entries that another program has added since, are nowhere else.
static bool areUnchanged(const std::vector<ZipArchive*>& opened, LogBase& log) {
    for (ZipArchive* archive : opened) {
        if (archive->hasUnread())
            return failWith(
                log, "The file couldn't be read as an archive, so it isn't replaced. Write to another FileName.");
        if (!archive->isUnchanged())
            return failWith(log,
                            "Another program has changed the archive since it was opened, and that would be lost. Open "
                            "it again, or write to another FileName.");
    }
    return true;
}

// A new archive is made beside the old one, unless TempDir names another place, or the old one is read meanwhile and
// its directory takes no new files. `temp` gets the path there.
bool ClsZip::Writing::createSuccessor(const XString& path, bool isRead, ReplacingOutput& file, XString& temp) {
    int code;
    XString dir(m_system.tempDir.getUtf8());
    if (dir.equalsUtf8(".")) dir.clear();
    if (dir.isEmpty() && isRead && StandIn::emptiesInput(path.getUtf8(), path.getUtf8()))
        FileSys::GetTemporaryPath(dir);
    // `temp` stays empty here, which tells toFile() that close() alone puts the file in place.
    // With a path in it, the draft must still be copied to the target.
    if (dir.isEmpty()) return file.create(path.getUtf8(), m_log);
    if (!FileSys::GetTemporaryFilename(dir, XString("zvz"), temp, m_log)) return false;
    const std::unique_ptr<ZelvaneHandle> handle(FileSys::createExclusive(temp, code, &m_log));
    return handle && file.takeFile(temp, *handle);
}

// The checks come before the output is created, and the swap comes last, after the entries are
// written, the end is cut, the data is synced and the opened archives are compared once more.
bool ClsZip::Writing::toFile(const XString& path) {
    m_log.LogDataX("targetZipPath", path);
    Ending ending;
    if (FileSys::isSameFile(path.getUtf8(), m_zip.m_unread.getUtf8()))
        return failWith(m_log,
                        "OpenZip couldn't read the old file, so it isn't replaced. Open it again, or call NewZip.");
    const std::vector<ZipArchive*> opened = m_system.archivesOf(path.getUtf8());
    if (!prepare(ending) || !areUnchanged(opened, m_log)) return false;
    ending.isReplacing = FileSys::filePathType(path, false, m_log) == FileSys::kRegularFile;
    XString temp;
    // Declared before `file`, so it is destroyed after it, when the output no longer uses the
    // draft.
    const DraftRemover remover(temp);
    // What only somebody else may write can still be replaced.
    const bool isOthers = ending.isReplacing && SystemFiles::belongsToOther(path.getUtf8()) &&
                          !StandIn::mayReplace(path, StandIn::kSecret, nullptr);
    ReplacingOutput file(isOthers ? StandIn::kNewFile : StandIn::kSecret);
    const bool isCreated = ending.isReplacing && !isOthers ? createSuccessor(path, !opened.empty(), file, temp)
                                                           : file.create(path.getUtf8(), m_log);
    if (!isCreated) return failWith(m_log, "Failed to create output file.");
    // The draft may lie in a directory whose files are being added, so writeEntry() leaves out an
    // entry that reads it.
    m_growingFile = (temp.isEmpty() ? file.pathMeanwhile() : temp).getUtf8();
    // Must go first, since the directory's offset is the output's position and so counts the stub.
    // With several opened archives, the first one's stub is kept.
    if (!opened.empty() && !opened[0]->copyStub(file, m_params, m_log)) return false;
    if (!writeWithEvents(file, ending) || !cutBehindEnd(file)) return false;
    // The old file is about to go, so the new bytes must be on disk before that: a power cut could
    // otherwise leave neither.
    if (ending.isReplacing && !file.syncToDisk(m_log)) return false;
    // Writing may take long, and another program may have changed the archive meanwhile.
    if (!areUnchanged(opened, m_log)) return false;
    // Windows can't replace a file that is open.
    for (ZipArchive* archive : opened) archive->bytes().reset();
    // After the swap the object's entries would refer to archives that are closed, so they are
    // cleared. A new file that lacks some entries exists by now, but the result is false.
    if (file.close(true, m_log) && (temp.isEmpty() || FileSys::copyFileX(temp, path, false, &m_log)))
        return hasAllFiles() && (opened.empty() || m_system.clearZipSystem(m_log));
    // The archives were closed for the swap; opening them again lets the object's entries be read
    // after the failure.
    for (ZipArchive* archive : opened) archive->openFile(path.getUtf8(), m_log);
    return failWith(m_log, "Failed to move temp zip to target.");
}

// Where the archive's directory begins, and all bytes from there on.
bool ClsZip::Writing::readOldEnd(const XString& path, Ending& ending, uint64_t& start, DataBuffer& oldEnd) {
    ZipArchive old;
    if (!old.openFile(path.getUtf8(), m_log) || !old.readDirectory(m_log)) return false;
    // The old records are copied unchanged and the new entries start at the directory's offset, so
    // both must count from the file's first byte.
    if (!old.isDirectoryInPlace())
        return failWith(m_log, "The archive's offsets are wrong, as with other data in front. WriteZip corrects them.");
    // Overwrites what prepare() set, so the old archive's comment and ZIP64 form are kept, and
    // readOldEnd() has to run after prepare().
    ending.olderRecords = old.directory();
    ending.numOlderEntries = old.entries().size();
    ending.comment = old.comment();
    ending.forceZip64 = old.end().isZip64;
    start = old.end().directoryOffset;
    // For a file of 10000 bytes with the directory at 9000, that is the last 1000 bytes, including
    // the end records behind the directory.
    return old.read(start, old.bytes().getSize64() - start, oldEnd, m_log);
}

// The new entries go over the old directory, which is put back when anything fails.
bool ClsZip::Writing::appendTo(const XString& path) {
    m_log.LogDataX("exitingZipPath", path);
    m_lacksFiles = "Some files could not be appended to the zip archive...";
    Ending ending;
    if (!prepare(ending)) return false;
    // Otherwise entries of this object would be read from a file whose end is being overwritten.
    if (!m_system.archivesOf(path.getUtf8()).empty()) return failWith(m_log, "This object has that archive open.");
    uint64_t start;
    DataBuffer oldEnd;
    if (!readOldEnd(path, ending, start, oldEnd)) return false;
    ZelvaneHandle handle, restoring;  // the second one is open before there may be no memory for it
    const auto openAtStart = [&](ZelvaneHandle& h) {
        int code;
        return FileSys::OpenForReadWrite3(h, path, code, &m_log) && h.setFilePointerAbsolute(start, &m_log);
    };
    // Both stand at `start` from now on, so `restoring` can write without seeking after a failure.
    if (!openAtStart(handle) || !openAtStart(restoring)) return false;
    OutputFile file(path.getUtf8(), handle);
    m_growingFile = path.getUtf8();
    const bool isWritten = writeZipToOutput(file, ending) && cutBehindEnd(file);
    // Closed after a failed write too, so that nothing reaches the file through this handle once
    // the old directory is back.
    const bool isClosed = file.closeHandle(&m_log);
    if (isWritten && isClosed && !file.m_failed && FileSys::checkWhole(&m_log)) return true;
    // With the old directory at 9000 and 1000 bytes saved, these go back to 9000 and the file is
    // cut at 10000, where it ended before.
    const bool isRestored = restoring.writeFile64(oldEnd.getData2(), oldEnd.getSize(), nullptr, &m_log) &&
                            restoring.flushHandle(&m_log) && restoring.truncate(start + oldEnd.getSize(), &m_log) &&
                            restoring.closeHandle();
    return failWith(m_log, isRestored ? "The archive is as it was." : "Failed to restore the archive's directory.");
}

// ---- The object's methods ----

bool ClsZip::writeZip(ProgressEvent* event, LogBase& log) {
    return Writing(*this, event, log).toFile(XString(m_fileName.getUtf8()));
}

bool ClsZip::writeToMemory(DataBuffer& out, ProgressEvent* event, LogBase& log) {
    return Writing(*this, event, log).toMemory(out);
}

bool ClsZip::WriteZip(ProgressEvent* event) {
    Call call(*this, "WriteZip");
    // Reopening the archive may change these settings, so they are noted before the write and put
    // back afterwards, even when it failed.
    const int encryption = m_system->encryption, keyLength = m_system->keyLength;
    const bool isEncryptionChosen = m_system->isEncryptionChosen;
    const bool ok = writeZip(event, m_log) && openZip(m_fileName, false, m_log);
    if (encryption != Zip::kNoEncryption) {  // later entries are encrypted too, whatever the first one is
        m_system->encryption = encryption;
        m_system->keyLength = keyLength;
    }
    m_system->isEncryptionChosen = isEncryptionChosen;
    return call.ends(ok);
}

bool ClsZip::WriteZipAndClose(ProgressEvent* event) {
    Call call(*this, "WriteZipAndClose");
    return call.ends(writeZip(event, m_log) && m_system->clearZipSystem(m_log));
}

bool ClsZip::WriteToMemory(DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "WriteToMemory");
    return call.ends(writeToMemory(out, event, m_log));
}

bool ClsZip::WriteBd(ClsBinData& out, ProgressEvent* event) {
    Call call(*this, "WriteBd");
    return call.ends(writeToMemory(out.m_data, event, m_log));
}

bool ClsZip::QuickAppend(const XString& path, ProgressEvent* event) {
    Call call(*this, "QuickAppend");
    // The object keeps its entries, so a second call appends them again.
    return call.ends(Writing(*this, event, m_log).appendTo(path));
}
