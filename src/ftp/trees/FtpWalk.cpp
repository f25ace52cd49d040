// What the walks share, and the deleting of a tree.

#include "ftp/trees/FtpWalk.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>

#include "core/containers/FileMatchingSpec.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/streams/EnclosedOutput.h"
#include "core/time/ZelvaneSysTime.h"

FtpWalk::FtpWalk(_zvFtp2& ftp, const FtpIo& io, ProgressEvent* event, FileMatchingSpec& spec, StringBuffer& syncedFiles)
    : m_ftp(ftp), m_io(io.quietly()), m_log(io.log), m_event(event), m_spec(spec), m_syncedFiles(syncedFiles) {
    m_spec.rebuildMustMatchArrays();
    m_ftp.resetPerformanceMon(m_log);
    m_ftp.logFtpServerInfo(m_log);
}

bool FtpWalk::goesOn() const { return !m_io.isAborted() || failWith(m_log, "Aborted by application"); }

bool FtpWalk::wasOnlyRefused() const { return !m_io.params.hasAnyError() && m_ftp.isConnected(m_log); }

void FtpWalk::passOver(const char* reason, const char* name) {
    m_log.LogError(reason);
    const auto isControl = [](unsigned char c) { return c < ' ' || c == 0x7F; };
    if (std::any_of(name, name + strlen(name), isControl))
        m_log.LogDataQP("failedPath", name);
    else
        m_log.LogData("failedPath", name);
    m_isComplete = false;
}

bool FtpWalk::passOverDir(const char* reason, const StringBuffer& path, int level) {
    passOver(reason, path.getString());
    return level > 0 && wasOnlyRefused();
}

bool FtpWalk::isUsableName(const char* name) {
    if (isSingleEntryName(name)) return true;
    if (!isDotName(name)) passOver("This name cannot be used in a directory tree.", name);
    return false;
}

void FtpWalk::logPatterns() const {
    const std::pair<const char*, const XString&> patterns[] = {{"syncMustMatch", m_spec.m_mustMatch},
                                                               {"syncMustNotMatch", m_spec.m_mustNotMatch},
                                                               {"syncMustMatchDir", m_spec.m_mustMatchDir},
                                                               {"syncMustNotMatchDir", m_spec.m_mustNotMatchDir}};
    for (const auto& [name, text] : patterns)
        if (!text.isEmpty()) m_log.LogDataX(name, text);
}

void FtpWalk::noteSynced(const char* path) {
    m_syncedFiles.append(path);
    m_syncedFiles.appendLineEnding();
}

void FtpWalk::expectBytes(int64_t total) const {
    if (m_io.monitor() && !m_io.isAborted()) m_io.monitor()->progressReset(total, m_log);
}

void FtpWalk::reportCompletion() const {
    if (m_io.monitor()) m_io.monitor()->consumeRemaining(m_log);
}

static bool isGone(const char* localPath) {
    bool unableToCheck = false;
    return !FileSys::fileExistsUtf8(localPath, nullptr, &unableToCheck) && !unableToCheck;
}

FtpWalk::Outcome FtpWalk::uploadFile(const char* localPath, const char* remoteName) {
    constexpr unsigned int kRetryAfterMs = 200;
    const int64_t before = m_ftp.m_sent.bytes;
    FtpUpload upload{remoteName};
    bool ok = m_ftp.uploadFromLocalFile(upload, localPath, m_io);
    if (!ok && upload.peerReset && m_io.pause(kRetryAfterMs) && m_ftp.isConnected(m_log)) {
        LogContextExitor context(m_log, "retry_upload");
        m_ftp.m_sent.bytes = before;
        ok = m_ftp.uploadFromLocalFile(upload, localPath, m_io);
    }
    if (ok) {
        tellDone(m_event, &ProgressEvent::pevFtpEndUpload, localPath, m_ftp.m_sent.bytes - before);
        return kDone;
    }
    passOver("Failed to upload file", localPath);
    if (upload.sourceFailed) return isGone(localPath) ? kRefused : kMissed;
    const int code = upload.finalCode;
    if (code == 450 || code == 551 || code == 553) return kMissed;  // the others may fare better
    return code == 550 || m_ftp.changesNewName(remoteName) ? kRefused : kFailed;
}

// `parent` is asked for while it is empty.
FtpWalk::Outcome FtpWalk::enterSubdirectory(const char* name, StringBuffer& parent, int level, bool* throughLink) {
    const auto fail = [&](const char* reason) {
        m_log.LogError(reason);
        return kFailed;
    };
    if (level >= kMostTreeLevels) return fail("The directory tree is too deep.");
    if (parent.getSize() == 0 && !m_ftp.pwd(parent, m_io)) return fail("Failed to get current remote directory");
    if (level == 0) m_startDir.setString(parent);
    if (!m_ftp.changeWorkingDirUtf8(name, m_io)) {
        passOver("Failed to set remote directory", name);
        return wasOnlyRefused() ? kRefused : kFailed;
    }
    if (!throughLink) return kDone;
    StringBuffer reached, expected(parent);
    if (!m_ftp.pwd(reached, m_io)) return kFailed;
    if (reached.endsWith("/")) reached.shorten(1);
    expected.append2(parent.endsWith("/") ? "" : "/", name);
    *throughLink = parent.beginsWith("/") && !reached.equals(expected);
    return kDone;
}

// Also after an abort, of which neither these parameters nor this log know.
void FtpWalk::returnToStart() {
    constexpr int kAfterAbortMs = 3000;
    if (m_startDir.getSize() == 0) return;
    std::optional<Temporarily<int, std::atomic<int>>> brief;
    if (m_io.isAborted()) brief.emplace(m_ftp.m_idleTimeoutMs, kAfterAbortMs);
    SocketParams unwatched(nullptr);
    LogNull quiet;
    m_ftp.changeWorkingDirUtf8(m_startDir.getString(), {m_io.options, unwatched, quiet, true}, _zvFtp2::kExactly);
}

// ---- Times ----

bool FtpWalk::askForTime(const char* name, const FtpEntry& entry, int64_t& time) {
    const MutedLog muted(m_log, true);
    ZelvaneSysTime utc;
    if (entry.isExact() || !m_ftp.m_supportsMdtm || !m_ftp.getMdtm(name, utc, m_io)) return false;
    time = utc.toUnixTime_gmt64();
    return true;
}

bool FtpWalk::timeBeside(int64_t other, const char* name, const FtpEntry& entry, int64_t& time) {
    constexpr int64_t kHour = 3600, kMostZoneError = 26 * kHour, kWithoutTimeOfDay = kMostZoneError + 24 * kHour;
    time = entry.lastModified.toUnixTime64();
    const int64_t mostError = entry.lastModified.m_timeOfDayKnown ? kMostZoneError : kWithoutTimeOfDay;
    if (entry.isExact() || std::abs(time - other) > mostError) return true;
    if (askForTime(name, entry, time)) return true;
    if (!m_hasWarnedOfZone)
        m_log.LogData("warning",
                      "This server doesn't tell in which zone its times are, so newer files may be missing. The modes "
                      "that compare sizes find more.");
    m_hasWarnedOfZone = true;
    return false;
}

bool FtpWalk::isNewer(Side side, const char* name, const FtpEntry& entry, const FileStatus& local) {
    constexpr int64_t kMinute = 60, kDay = 24 * 60 * kMinute;
    if (!entry.hasTime) return side == kHere;
    int64_t there;
    const bool isExact = timeBeside(local.modified, name, entry, there);
    if (side == kOnServer) return there > local.modified;
    int64_t leastLead = entry.lastModified.m_timeOfDayKnown ? kMinute : kDay;  // what the listing has left out
    if (isExact) leastLead = 1;
    return local.modified >= there + leastLead;
}

// ---- Deleting ----

bool FtpWalk::deleteTree() {
    bool isEmpty = false;
    if (deleteDir("/", 0, isEmpty)) return m_isComplete;
    returnToStart();
    return false;
}

bool FtpWalk::deleteDir(const StringBuffer& prefix, int level, bool& isEmpty) {
    FtpListing listing;
    isEmpty = false;
    if (!m_ftp.takeDirListing("*", listing, m_io))
        return passOverDir("Failed to get directory contents", prefix, level);
    isEmpty = true;
    for (const bool directories : {false, true}) {
        for (int i = 0; i < listing.size(); ++i) {
            const char* const name = listing.name(i);
            if (listing.entry(i)->isDirectory != directories || isDotName(name)) continue;
            if (!goesOn()) return false;
            StringBuffer path(prefix);
            path.append(name);
            const auto ask =
                directories ? &ProgressEvent::pevFtpVerifyDeleteDir : &ProgressEvent::pevFtpVerifyDeleteFile;
            bool isGone = isUsableName(name) && !skips(ask, path);
            if (isGone && directories) {
                if (!deleteSubdirectory(name, path, level, isGone)) return false;
            } else if (isGone && !m_ftp.deleteFileUtf8(name, m_io)) {
                passOver("Failed to delete file", path.getString());
                if (!wasOnlyRefused()) return false;
                isGone = false;
            }
            isEmpty = isEmpty && isGone;
        }
    }
    return true;
}

bool FtpWalk::deleteSubdirectory(const char* name, const StringBuffer& path, int level, bool& isGone) {
    StringBuffer parent, prefix(path);
    bool isLink = false;
    if (!prefix.append("/")) return false;
    const Outcome entered = enterSubdirectory(name, parent, level, &isLink);
    isGone = entered == kDone;
    if (!isGone) return entered == kRefused;
    if ((!isLink && !deleteDir(prefix, level + 1, isGone)) || !m_ftp.returnToDir(parent, m_io)) return false;
    if (!isGone) return true;
    isGone = isLink ? m_ftp.deleteFileUtf8(name, m_io) : m_ftp.removeRemoteDirUtf8(name, m_io);
    if (!isGone) passOver("Failed to remove directory", path.getString());
    return true;
}
