// The walk through a local tree, to upload it or to write that down as a plan; and the carrying out of a plan.

#include <cstring>

#include "core/containers/ExtPtrArraySb.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/strings/names/FilePattern.h"
#include "ftp/trees/FtpWalk.h"
#include "objects/files/_zvFileList.h"
#include "objects/files/LocalPaths.h"

namespace {

struct OwnedTexts : ExtPtrArraySb {
    OwnedTexts() { m_ownsObjects = true; }
};

StringBuffer replaced(StringBuffer text, const char* from, const char* to) {
    text.replaceAllOccurances(from, to);
    return text;
}

// Keeps the control connection alive while a large tree is sized.
class KeepAlive : public _zvTreeSizeCb {
  public:
    KeepAlive(_zvFtp2& ftp, const FtpIo& io) : m_ftp(ftp), m_io(io) {}
    bool _treeSize_cb(LogBase&) override {
        constexpr unsigned int kIntervalMs = 60000;
        if (Psdk::getTickCount() - m_lastTick < kIntervalMs) return true;
        m_lastTick = Psdk::getTickCount();
        return m_ftp.noop(m_io);
    }

  private:
    _zvFtp2& m_ftp;
    const FtpIo& m_io;
    unsigned int m_lastTick = Psdk::getTickCount();
};

void logMode(int mode, bool binary, LogBase& log) {
    static constexpr const char* kLines[] = {
        "mode 0: Upload all files.",
        "mode 1: Upload only missing files.",
        "mode 2: Upload missing and newer files.",
        "mode 3: Upload only newer (already existing) files.",
        "mode 4: Upload missing or files with size differences.",
        "mode 5: Upload missing, newer, or files with size differences.",
    };
    if (mode < FtpWalk::kUpAll || mode > FtpWalk::kUpAnyDifference) return;
    log.LogInfo(kLines[mode]);
    if (binary || mode < FtpWalk::kUpMissingOrOtherSize) return;
    log.LogInfo("Warning: The current transfer mode is ASCII.");
    log.LogInfo(
        "Synchronized files may still be different in size because of possible line-ending changes caused by this "
        "transfer mode.");
}

}  // namespace

// A directory is known by its path below the root, which ends in '/'; the root's is empty. Those paths are texts, and
// lead to the local files by localPath.
class FtpWalk::Upward {
  public:
    Upward(FtpWalk& walk, const Upload& upload)
        : w(walk), m_upload(upload), m_isRelative(walk.m_ftp.hasQuirk(kWantsRelativePaths)) {
        OwnedTexts patterns;
        walk.m_spec.m_mustNotMatchDir.getUtf8Sb().splitAndTrim(patterns, ';', true, true);
        for (int i = 0; i < patterns.getSize(); ++i)
            if (filePatternHere(patterns.strAt(i)).containsChar('/')) m_excludedPaths.appendString(patterns.strAt(i));
    }

    bool sizeTree(const XString& root);
    bool run(const XString& root);

  private:
    StringBuffer localPath(const StringBuffer& below) const;
    StringBuffer remotePath(const StringBuffer& dir) const;
    bool addToPlan(const char* step, const StringBuffer& first, const char* second = nullptr);
    bool visit(const StringBuffer& dir);
    bool visitEntry(const StringBuffer& dir, const char* name, bool isDirectory, FtpListing& remote);
    bool openRemote(const StringBuffer& dir, FtpListing& listing);
    bool enter(const StringBuffer& dir);
    bool putFile(const StringBuffer& below, const char* name, FtpListing& remote);
    int findRemote(const StringBuffer& below, const char* name, FtpListing& remote) const;
    StringBuffer remoteDir(const StringBuffer& dir) const;
    bool isWanted(const StringBuffer& path, const FtpListing& remote, int known) const;
    bool makeDirectory(const StringBuffer& parent, const StringBuffer& dir, const char* name, FtpListing& remote);

    FtpWalk& w;
    const Upload& m_upload;
    const bool m_isRelative;
    StringBuffer m_localRoot;   // ends in '/'
    StringBuffer m_remoteBase;  // as PWD has said
    StringBuffer m_current;     // the directory that the connection is in
    OwnedTexts m_pending;
    OwnedTexts m_excludedPaths;  // patterns
    _zvHashMap m_remoteDirs;     // of directories, where the server writes their paths otherwise
};

bool FtpWalk::putTree2(const XString& localRoot, const Upload& upload) {
    LogContextExitor context(m_log, "putTree2");
    m_log.LogDataX("localRootDir", localRoot);
    logMode(upload.mode, m_ftp.m_binaryMode, m_log);
    logPatterns();
    Upward walk(*this, upload);
    if (m_event && m_sizesFirst && !walk.sizeTree(localRoot)) return false;
    if (!walk.run(localRoot) || !m_isComplete) return false;
    reportCompletion();
    return true;
}

bool FtpWalk::Upward::sizeTree(const XString& root) {
    KeepAlive keepAlive(w.m_ftp, w.m_io);
    TreeSize size;
    if (!_zvFileList::treeSize(root, m_upload.recurse, w.m_spec, size, &keepAlive, w.m_io.monitor(), w.m_log))
        w.m_log.LogError("Failed to get summed size of directory tree.");
    w.m_log.LogDataUint32("FileCount", size.numFiles);
    w.m_log.LogDataUint32("DirCount", size.numDirs);
    w.m_log.LogDataInt64("TotalSizeInBytes", size.numBytes);
    w.expectBytes(size.numBytes);
    return w.goesOn();
}

bool FtpWalk::Upward::run(const XString& root) {
    m_localRoot = replaced(root.getUtf8Sb(), "\\", "/");
    m_localRoot.trim2();
    if (!isLocalTree(XString(m_localRoot.getString()), w.m_log))
        return failWith(w.m_log, "Directory not accessible. Check to make sure the local directory exists.");
    if (!m_localRoot.endsWith("/")) m_localRoot.append("/");
    if (!w.m_ftp.pwd(m_remoteBase, w.m_io)) return false;
    w.m_log.LogDataSb("remoteBaseDir", m_remoteBase);
    m_remoteBase.replaceCharAnsi('\\', '/');
    if (m_isRelative) w.m_log.LogInfo("Detected WS_FTP server, using relative paths..");

    bool ok = visit(StringBuffer());
    for (XString dir; ok && m_pending.popX(dir); dir.clear()) ok = visit(dir.getUtf8Sb());
    if (!m_isRelative) w.m_startDir.setString(m_remoteBase);
    w.returnToStart();
    return ok;
}

StringBuffer FtpWalk::Upward::localPath(const StringBuffer& below) const {
    StringBuffer path(m_localRoot);
    path.append(localNameOf(below.getString()));
    return path;
}

StringBuffer FtpWalk::Upward::remotePath(const StringBuffer& dir) const {
    StringBuffer path(m_remoteBase);
    path.append2(path.endsWith("/") ? "" : "/", remoteDir(dir).getString());
    if (path.getSize() > 1) path.shorten(1);
    return path;
}

StringBuffer FtpWalk::Upward::remoteDir(const StringBuffer& dir) const {
    StringBuffer remote;
    return m_remoteDirs.hashLookupString(dir.getString(), remote) ? remote : dir;
}

bool FtpWalk::Upward::addToPlan(const char* step, const StringBuffer& first, const char* second) {
    if (first.containsAnyOf("\r\n")) return failWith(w.m_log, "A path in a plan cannot contain a line break.");
    StringBuffer& plan = *m_upload.plan;
    return plan.append2(step, first.getString()) && (!second || plan.append2(",", second)) && plan.append("\r\n");
}

bool FtpWalk::Upward::visit(const StringBuffer& dir) {
    if (!w.goesOn()) return false;
    StringBuffer local = localPath(dir);
    if (w.skips(&ProgressEvent::pevFtpVerifyUploadDir, m_upload.plan ? local : remotePath(dir))) return true;
    FtpListing remote;
    if (m_upload.plan && !addToPlan("c,", remotePath(dir))) return false;
    if (!m_upload.plan && !openRemote(dir, remote)) {
        if (dir.getSize() == 0 || !w.wasOnlyRefused()) return false;
        w.passOver("Nothing of this directory is uploaded.", local.getString());
        return true;
    }

    if (local.getSize() > _zvFilePath::rootLength(local.getString())) local.shorten(1);  // its last part is its name
    const XString place(local.getString()), all("*");
    OwnedTexts files, subdirectories;
    if (LogNull quiet;
        !_zvFileList2::getFilesInDirectory(place, all, w.m_spec, files, quiet) ||
        (m_upload.recurse && !_zvFileList2::getDirsInDirectory(place, all, w.m_spec, subdirectories, quiet)))
        w.passOver("Failed to read local directory.", place.getUtf8());

    logSkippedLinks(place.getUtf8(), w.m_log);
    for (const bool areDirectories : {false, true}) {
        const OwnedTexts& paths = areDirectories ? subdirectories : files;
        for (int i = 0; i < paths.getSize(); ++i) {
            if (areDirectories && matchesAnyFilePattern(*paths.sbAt(i), m_excludedPaths)) continue;
            const StringBuffer name = textOfLocalName(_zvFilePath::finalPart(paths.strAt(i)));
            if (!visitEntry(dir, name.getString(), areDirectories, remote)) return false;
        }
    }
    return true;
}

bool FtpWalk::Upward::visitEntry(const StringBuffer& dir, const char* name, bool isDirectory, FtpListing& remote) {
    if (!w.isUsableName(name) || (!isDirectory && EnclosedDir::isDraft(name))) return true;
    if (!w.goesOn()) return false;
    StringBuffer below(dir);
    below.append2(name, isDirectory ? "/" : "");
    return isDirectory ? makeDirectory(dir, below, name, remote) : putFile(below, name, remote);
}

bool FtpWalk::Upward::openRemote(const StringBuffer& dir, FtpListing& listing) {
    const bool lists = m_upload.mode != kUpAll;
    if (m_upload.preview && !lists) return true;
    // A preview makes no directories. In one that isn't there, everything is missing.
    const bool mayLack = m_upload.preview && dir.getSize() > 0;
    bool isThere;
    {
        const MutedLog muted(w.m_log, mayLack);
        isThere = enter(dir);
    }
    if (!isThere) return mayLack && w.wasOnlyRefused();
    return !lists || w.m_ftp.takeWholeDir(listing, w.m_io);
}

bool FtpWalk::Upward::enter(const StringBuffer& local) {
    const StringBuffer dir = remoteDir(local);
    if (dir.equals(m_current)) return true;
    const auto fail = [&](const char* error) {
        w.m_log.LogError(error);
        w.m_log.LogDataSb("dir", remotePath(local));
        return false;
    };
    const auto enters = [&](const StringBuffer& way) {
        return w.m_ftp.changeWorkingDirUtf8(way.getString(), w.m_io, _zvFtp2::kExactly);
    };
    if (m_isRelative && !dir.beginsWith(m_current.getString())) {
        if (!enters(m_remoteBase)) return fail("ChangeRemoteDir failed (1)");
        m_current.clear();
    }
    const bool isBelow = dir.beginsWith(m_current.getString());
    const StringBuffer path = remotePath(local);
    StringBuffer below(dir.getString() + (isBelow ? m_current.getSize() : 0));
    below.shorten(1);
    const bool isEntered = (!m_isRelative && enters(path)) || (isBelow && enters(below));
    if (!isEntered) {
        if (m_upload.preview) return false;
        // For the log: the server says again why it doesn't make it, which makeDirectory had to leave out.
        w.m_ftp.createRemoteDirUtf8((m_isRelative ? below : path).getString(), w.m_io, _zvFtp2::kExactly);
        return fail("ChangeRemoteDir failed (2)");
    }
    return m_current.setString(dir);
}

bool FtpWalk::Upward::makeDirectory(const StringBuffer& parent, const StringBuffer& dir, const char* name,
                                    FtpListing& listing) {
    if (!m_pending.appendString(dir.getString())) return false;
    const int known = findRemote(dir, name, listing);
    StringBuffer theirs = remoteDir(parent);
    theirs.append2(known < 0 ? name : listing.name(known), "/");
    if (!theirs.equals(dir) && !m_remoteDirs.hashInsertString(dir.getString(), theirs.getString())) return false;

    const StringBuffer remote = remotePath(dir);
    if (w.skips(&ProgressEvent::pevFtpVerifyUploadDir, m_upload.plan ? localPath(dir) : remote)) return true;
    if (m_upload.plan) return addToPlan("d,", remote);
    if (known >= 0 || m_upload.preview) return true;
    // It may be there already. If not, entering it will fail.
    const MutedLog muted(w.m_log, true);
    if (m_isRelative || !w.m_ftp.createRemoteDirUtf8(remote.getString(), w.m_io, _zvFtp2::kExactly))
        w.m_ftp.createRemoteDirUtf8(name, w.m_io);
    return true;
}

bool FtpWalk::Upward::putFile(const StringBuffer& below, const char* name, FtpListing& remote) {
    const StringBuffer path = localPath(below);
    if (m_upload.plan) {
        const StringBuffer escaped = replaced(textOfLocalName(path.getString()), ",", "\\,");
        return w.skips(&ProgressEvent::pevFtpBeginUpload, escaped) ||
               addToPlan("p,", escaped, replaced(name, ",", "\\,").getString());
    }
    const int known = findRemote(below, name, remote);
    if (!isWanted(path, remote, known) || w.skips(&ProgressEvent::pevFtpBeginUpload, path)) return true;
    if (m_upload.preview) {
        tellDone(w.m_event, &ProgressEvent::pevFtpEndUpload, path.getString(), 0);
        return m_upload.preview->append2(textOfLocalName(path.getString()).getString(), "\r\n");
    }
    const Outcome outcome = w.uploadFile(path.getString(), known < 0 ? name : remote.name(known));
    if (outcome == kDone) w.noteSynced(below.getString());
    return outcome != kFailed;
}

// The index of what the file or directory has become on the server, or -1.
int FtpWalk::Upward::findRemote(const StringBuffer& below, const char* name, FtpListing& remote) const {
    const bool directory = below.endsWith("/");
    const int index = remote.findFilenameUtf8(w.m_ftp.shownAs(name).getString(), directory);
    if (index < 0 || strcmp(remote.name(index), name) == 0) return index;
    // Written otherwise, it may be that of another one here.
    StringBuffer other(below);
    other.shorten(static_cast<unsigned int>(strlen(name)) + (directory ? 1 : 0));
    other.append(remote.name(index));
    other = localPath(other);
    FileStatus status;
    return Psdk::zv_stat(other.getString(), &status) == 0 ? -1 : index;
}

bool FtpWalk::Upward::isWanted(const StringBuffer& path, const FtpListing& remote, int known) const {
    const int mode = m_upload.mode;
    const FtpEntry* const entry = remote.entry(known);
    if (mode <= kUpAll || mode > kUpAnyDifference) return true;
    if (!entry) return w.decide(mode != kUpNewer, "remote file does not yet exist.");
    if (mode == kUpMissing) return false;
    FileStatus local;
    if (Psdk::zv_stat(path.getString(), &local) != 0) return true;  // the upload will say what is wrong
    if (mode >= kUpMissingOrOtherSize && local.size != entry->size)
        return w.decide(true, "remote file has a different size.");
    if (mode == kUpMissingOrOtherSize) return false;
    if (!w.isNewer(kHere, remote.name(known), *entry, local))
        return w.decide(false, "File is older and will not upload.");
    return local.modified >= w.m_oldestDate || w.decide(false, "File is tool old to upload.");
}

// ---- Plans ----

FtpWalk::Outcome FtpWalk::carryOut(const StringBuffer& line) {
    const char* const path = line.getString() + strlen("c,");
    if (line.beginsWith("c,")) return m_ftp.changeWorkingDirUtf8(path, m_io, _zvFtp2::kExactly) ? kDone : kFailed;
    if (line.beginsWith("d,")) {
        const bool isMade = m_ftp.createRemoteDirUtf8(path, m_io, _zvFtp2::kExactly);
        return isMade || wasOnlyRefused() ? kDone : kFailed;  // it may be there already
    }
    OwnedTexts fields;
    if (!line.split(fields, ',', false, true)) return kFailed;
    if (fields.getSize() < 3) return kDone;
    const StringBuffer localPath = replaced(*fields.sbAt(1), "\\,", ",");
    if (skips(&ProgressEvent::pevFtpBeginUpload, localPath)) return kDone;
    m_ftp.m_sent.bytes = 0;
    return uploadFile(localNameOf(localPath.getString()).getString(),
                      replaced(*fields.sbAt(2), "\\,", ",").getString());
}

static void readDoneLines(const XString& path, _zvHashMap& done) {
    StringBuffer text;
    OwnedTexts lines;
    if (!text.loadFromFile(path, nullptr)) return;
    if (text.beginsWith("\xEF\xBB\xBF")) text.removeChunk(0, 3);
    text.removeCharOccurances('\r');
    text.replaceCharAnsi('\\', '/');
    text.split(lines, '\n', false, false);
    for (int i = 0; i < lines.getSize(); ++i) done.hashInsertString(lines.strAt(i), "");
}

static void recordStep(ZelvaneHandle& doneFile, StringBuffer& line, LogBase& log) {
    if (!doneFile.isHandleOpen() || !line.append("\r\n")) return;
    if (doneFile.writeFile64(line.getString(), line.getSize(), nullptr, &log)) doneFile.flushHandle(&log);
}

bool FtpWalk::putPlan(const StringBuffer& plan, const XString& donePath) {
    _zvHashMap done;
    ZelvaneHandle doneFile;
    if (!donePath.isEmpty()) {
        readDoneLines(donePath, done);
        if (int code = 0; !FileSys::OpenForAppend3(doneFile, donePath, code, &m_log))
            m_log.LogError("Finished steps cannot be recorded.");
    }
    OwnedTexts lines;
    if (plan.getSize() > 0 && !replaced(plan, "\r", "").split(lines, '\n', false, false)) return false;
    expectBytes(lines.getSize());

    const UncountedTraffic uncounted(m_io.monitor());
    bool ok = true;
    for (int i = 0; ok && i < lines.getSize(); ++i) {
        const StringBuffer& line = *lines.sbAt(i);
        StringBuffer recorded = replaced(line, "\\", "/");
        // A run that goes on with an earlier one has to enter the same directories.
        const bool enters = line.beginsWith("c,"), changes = line.beginsWith("d,") || line.beginsWith("p,");
        if (enters && m_startDir.getSize() == 0) m_ftp.pwd(m_startDir, m_io);
        if (enters || (changes && !done.hashContainsSb(recorded))) {
            const Outcome outcome = carryOut(line);
            ok = outcome != kFailed;
            if (outcome == kDone) recordStep(doneFile, recorded, m_log);
        }
        if (ok && m_io.monitor()) m_io.monitor()->consumeProgressA(1, m_log);
        ok = ok && goesOn();
    }
    returnToStart();
    return ok && m_isComplete;
}
