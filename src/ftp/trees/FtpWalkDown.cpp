// The walk through the server's tree: to download it, to delete in it what the local one lacks, or to describe it.

#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/text/Accents.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/engine/FtpDownloadTarget.h"
#include "ftp/listing/ListingXml.h"
#include "ftp/trees/FtpWalk.h"
#include "objects/files/LocalPaths.h"

namespace {

// Under which names the local directory has the server's files. A Mac writes accents in another way than we do, and a
// download mustn't leave a second file beside the one that it should renew.
class LocalNames {
  public:
    LocalNames(_zvFtp2& ftp, const char* root, const StringBuffer& prefix) : m_ftp(ftp), m_dir(root) {
        m_dir.append(localNameOf(prefix.getString()));
    }

    StringBuffer nameFor(const char* name, FtpListing& listing) {
        StringBuffer found(name);
        if (found.is7bit(0) || exists(name)) return found;
        if (!m_isRead) read();
        if (!m_names.hashLookupString(comparableName(name).getString(), found)) return name;
        // That may be another one of the server's files.
        const int other = listing.dirHashLookup(found.getString());
        return other >= 0 && found.equals(listing.name(other)) ? StringBuffer(name) : found;
    }

  private:
    bool exists(const char* name) const {
        FileStatus status;
        StringBuffer path(m_dir);
        return path.append(localNameOf(name)) && Psdk::zv_stat(path.getString(), &status) == 0;
    }
    void read() {
        LogNull quiet;
        FileMatchingSpec everything;
        ExtPtrArraySb paths;
        paths.m_ownsObjects = m_isRead = true;
        const XString place(m_dir.getString()), all("*");
        _zvFileList2::getFilesInDirectory(place, all, everything, paths, quiet);
        _zvFileList2::getDirsInDirectory(place, all, everything, paths, quiet);
        for (int i = 0; i < paths.getSize(); ++i) {
            const StringBuffer name = textOfLocalName(_zvFilePath::finalPart(paths.strAt(i)));
            m_names.hashInsertString(comparableName(m_ftp.shownAs(name.getString()).getString()).getString(),
                                     name.getString());
        }
    }

    _zvFtp2& m_ftp;
    StringBuffer m_dir;
    bool m_isRead = false;
    _zvHashMap m_names;
};

}  // namespace

// Paths are those below the root, with a '/' in front. They are texts; localNameOf leads to the files.
class FtpWalk::Downward {
  public:
    Downward(FtpWalk& walk, const char* localRoot, int mode, bool recurse, StringBuffer* xml)
        : w(walk), m_localRoot(localRoot), m_mode(mode), m_recurse(recurse), m_xml(xml) {}

    bool run() {
        if (openRoot() && downloadDir("/", 0)) return w.m_isComplete;
        w.returnToStart();
        return false;
    }

  private:
    bool writesFiles() const { return m_mode != kDownNothing && m_mode != kDeleteWhatIsMissing; }
    StringBuffer localName(const StringBuffer& path) {
        return writesFiles() ? m_localNames.nameFor(path.getString()) : localNameOf(path.getString());
    }
    bool openRoot();
    bool downloadDir(const StringBuffer& prefix, int level);
    bool takesPart(const FtpListing& listing, int index, bool directory);
    bool visitFile(const char* name, const StringBuffer& path, const FtpEntry& entry);
    // `parent` is the current directory, once somebody had to ask for it. False ends the walk.
    bool visitDirectory(const char* name, const StringBuffer& path, const FtpEntry& entry, StringBuffer& parent,
                        int level);
    bool descend(const char* name, const StringBuffer& path, const FtpEntry& entry, StringBuffer& parent, int level);
    void describeFile(const char* name, const FtpEntry& entry);
    bool isWanted(const char* name, const StringBuffer& path, const FtpEntry& entry);
    bool isRecent(const char* name, const FtpEntry& entry);
    bool getFile2(const char* name, const StringBuffer& path, const FtpEntry& entry);
    void keepTime(const char* name, const StringBuffer& local, const FtpEntry& entry);

    FtpWalk& w;
    const char* m_localRoot;
    const int m_mode;
    const bool m_recurse;
    StringBuffer* m_xml;
    EnclosedDir m_root;
    LocalNamesOfTree m_localNames;
};

bool FtpWalk::syncLocalTree(const char* localRoot, int mode, bool recurse) {
    m_log.LogData("localDirPath", localRoot);
    m_log.LogDataLong("mode", mode);
    logPatterns();
    return Downward(*this, localRoot, mode, recurse, nullptr).run();
}

bool FtpWalk::dirTreeXml(StringBuffer& out) {
    out.setString("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<dirTree>");
    return Downward(*this, "", kDownNothing, true, &out).run() && out.append("</dirTree>") && !out.isIncomplete();
}

bool FtpWalk::Downward::openRoot() {
    if (m_xml) return true;
    // A mistyped or unmounted directory lacks everything.
    if (m_mode == kDeleteWhatIsMissing) return isLocalTree(XString(m_localRoot), w.m_log);
    if (m_root.open(m_localRoot, w.m_log)) return true;
    w.m_log.LogError("Failed to create local root");
    w.m_log.LogData("localRoot", m_localRoot);
    return false;
}

bool FtpWalk::Downward::downloadDir(const StringBuffer& prefix, int level) {
    LogContextExitor context(w.m_log, "downloadDir", level == 0 || w.m_log.m_verboseLogging);
    FtpListing listing;
    // What a server hides from a plain listing may be its own settings, and isn't deleted for being missing here.
    const bool isListed = m_mode == kDeleteWhatIsMissing ? w.m_ftp.takeDirListing("*", listing, w.m_io)
                                                         : w.m_ftp.takeWholeDir(listing, w.m_io);
    if (!isListed) return w.passOverDir("Failed to download directory listing", prefix, level);
    StringBuffer here;
    LocalNames localNames(w.m_ftp, m_localRoot, prefix);
    for (const bool directories : {false, true}) {
        for (int i = 0; i < listing.size() && (m_recurse || !directories); ++i) {
            if (!takesPart(listing, i, directories)) continue;
            const char* const name = listing.name(i);
            StringBuffer path(prefix);
            if (!path.append(m_mode == kDownNothing ? name : localNames.nameFor(name, listing).getString()) ||
                !w.goesOn())
                return false;
            const FtpEntry& entry = *listing.entry(i);
            const bool goesOn =
                directories ? visitDirectory(name, path, entry, here, level) : visitFile(name, path, entry);
            if (!goesOn) return false;
        }
    }
    return true;
}

bool FtpWalk::Downward::takesPart(const FtpListing& listing, int index, bool directory) {
    const FtpEntry& entry = *listing.entry(index);
    if (entry.isDirectory != directory || entry.isSymlink) return false;
    const StringBuffer name(listing.name(index));
    if (!directory && EnclosedDir::isDraft(name.getString())) return false;
    const bool deletes = m_mode == kDeleteWhatIsMissing;
    if (directory ? w.m_spec.skipDirectory(name, deletes) : w.m_spec.skipFile(name, deletes)) return false;
    return m_mode == kDownNothing ? !isDotName(name.getString()) : w.isUsableName(name.getString());
}

bool FtpWalk::Downward::visitDirectory(const char* name, const StringBuffer& path, const FtpEntry& entry,
                                       StringBuffer& parent, int level) {
    if (m_xml) {
        m_xml->append("<dir name=\"");
        appendNameAsXml(name, true, *m_xml);
        m_xml->append("\">");
    }
    const bool isWanted = isSingleEntryName(name) && !w.skips(&ProgressEvent::pevFtpVerifyDownloadDir, path) &&
                          !path.containsSubstring("lost+found");
    if (isWanted && !descend(name, path, entry, parent, level)) return false;
    return !m_xml || m_xml->append("</dir>");
}

bool FtpWalk::Downward::descend(const char* name, const StringBuffer& path, const FtpEntry& entry, StringBuffer& parent,
                                int level) {
    if (writesFiles() && w.m_spec.m_createAllLocalDirs && !m_root.createDir(localName(path).getString(), w.m_log)) {
        w.passOver("Failed to create directory", path.getString());
        return false;
    }
    StringBuffer prefix(path);
    if (!prefix.append("/")) return false;
    bool isLink = false;
    const Outcome entered =
        w.enterSubdirectory(name, parent, level, m_mode == kDeleteWhatIsMissing ? &isLink : nullptr);
    if (entered == kFailed) return false;
    if (entered == kDone) {
        if (!isLink && !downloadDir(prefix, level + 1)) return false;
        if (!w.m_ftp.returnToDir(parent, w.m_io)) return false;
    }
    if (!writesFiles()) return true;
    // Only now, since each new file changes it.
    const MutedLog muted(w.m_log, true);
    const StringBuffer local = localName(path);
    FileStatus status;
    if (m_root.getStatus(local.getString(), status, w.m_log)) keepTime(name, local, entry);
    return true;
}

void FtpWalk::Downward::describeFile(const char* name, const FtpEntry& entry) {
    m_xml->append("<file sz=\"");
    m_xml->appendInt64(entry.size);
    if (entry.hasTime) {
        ZelvaneSysTime time;
        entry.lastModified.toSystemTime_gmt(time);
        time.toLocalSysTime();
        StringBuffer text;
        time.getRfc822String(text);
        m_xml->append2("\" dt=\"", text.getString());
    }
    m_xml->append("\">");
    appendNameAsXml(name, false, *m_xml);
    m_xml->append("</file>");
}

bool FtpWalk::Downward::visitFile(const char* name, const StringBuffer& path, const FtpEntry& entry) {
    if (m_xml) describeFile(name, entry);
    if (m_mode == kDownNothing || !isWanted(name, path, entry)) return true;
    if (writesFiles()) return w.skips(&ProgressEvent::pevFtpBeginDownload, path) || getFile2(name, path, entry);

    if (w.skips(&ProgressEvent::pevFtpVerifyDeleteFile, path)) return true;
    w.m_log.LogData("deleting", name);
    if (!w.m_ftp.deleteFileUtf8(name, w.m_io)) {
        w.passOver("Failed to delete file", path.getString());
        return w.wasOnlyRefused();
    }
    w.noteSynced(path.getString() + 1);
    return true;
}

bool FtpWalk::Downward::isWanted(const char* name, const StringBuffer& path, const FtpEntry& entry) {
    LogContextExitor context(w.m_log, "decisionLogic", w.m_log.m_verboseLogging);
    if (w.m_log.m_verboseLogging) w.m_log.LogDataSb("remoteFilename", path);
    StringBuffer localPath(m_localRoot);
    localPath.append(localName(path));
    if (m_mode == kDeleteWhatIsMissing) {
        bool unableToCheck = false;
        if (FileSys::fileExistsUtf8(localPath.getString(), nullptr, &unableToCheck) || unableToCheck)
            return w.decide(false, "Not deleting because file exists locally.");
        return isRecent(name, entry);
    }
    FileStatus local;
    const bool isHere =
        m_mode > kDownAll && Psdk::zv_stat(localPath.getString(), &local) == 0 && local.type != FileStatus::kDirectory;
    if (!isHere) {
        if (m_mode == kDownNewer) return w.decide(false, "Skipping because file does not exist locally.");
        return isRecent(name, entry);
    }
    const bool bySize = m_mode == kDownMissingOrOtherSize || m_mode == kDownAnyDifference;
    const bool byTime = m_mode == kDownMissingOrNewer || m_mode == kDownNewer || m_mode == kDownAnyDifference;
    if (bySize && local.size != entry.size) return w.decide(true, "File sizes are different.");
    if (m_mode == kDownMissing || m_mode == kDownMissingOrOtherSize)
        return w.decide(false, "Skipping because file exists locally.");
    if (byTime && !w.isNewer(kOnServer, name, entry, local))
        return w.decide(false, "Skipping because file on server is not newer.");
    if (byTime) w.m_io.logStep("Must download because file on server is newer.");
    return isRecent(name, entry);
}

// By SetOldestDate.
bool FtpWalk::Downward::isRecent(const char* name, const FtpEntry& entry) {
    int64_t time = INT64_MIN;
    if (w.m_oldestDate != INT64_MIN && entry.hasTime) w.timeBeside(w.m_oldestDate, name, entry, time);
    return time >= w.m_oldestDate ||
           w.decide(false, "Skipping because remote file on server is too old according to SetOldestDate.");
}

bool FtpWalk::Downward::getFile2(const char* name, const StringBuffer& path, const FtpEntry& entry) {
    const StringBuffer local = localName(path);
    FtpEnclosedTarget target(m_root, local.getString());
    FtpDownload download{name, target};
    if (w.m_sizesFirst || entry.isExact()) download.sizeHint = entry.size;
    if (w.m_ftp.downloadToOutput(download, w.m_io)) {
        w.noteSynced(path.getString() + 1);
        keepTime(name, local, entry);
    } else {
        w.passOver("Failed to download file", path.getString());
        if (!download.accessDenied && !target.wasRefused()) return false;
        w.m_log.LogError("Check access permissions for this file");
    }
    tellDone(w.m_event, &ProgressEvent::pevFtpEndDownload, path.getString(), download.bytesReceived);
    return true;
}

void FtpWalk::Downward::keepTime(const char* name, const StringBuffer& local, const FtpEntry& entry) {
    int64_t seconds = entry.lastModified.toUnixTime64();
    if (!entry.hasTime) return;
    if (!entry.isDirectory) w.askForTime(name, entry, seconds);
    ZelvaneFileTime time;
    time.fromUnixTime64(seconds);
    m_root.setFileTime(local.getString(), time, w.m_log);
}
