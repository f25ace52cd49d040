// Trees. Their many steps are quiet, so that the log doesn't grow with the tree.
#include <algorithm>

#include "core/files/zvFileInfo.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/EnclosedOutput.h"
#include "objects/files/_zvFileList.h"
#include "objects/files/LocalPaths.h"
#include "ssh/scp/SyncRule.h"
#include "ssh/sftp/ClsSFtpOperation.h"

// What both directions have. Paths are relative to the two bases, and texts of remote names.
class ClsSFtp::TreeSync {
  protected:
    TreeSync(SshCall& call, const XString& localBase, const XString& remoteBase, bool recurses, XString& syncedFiles)
        : m_io{call.params, call.log, true},
          m_localBase(localBase.getUtf8()),
          m_remoteBase(remoteBase.getUtf8()),
          m_recurses(recurses),
          m_syncedFiles(syncedFiles) {
        m_localBase.replaceChar('\\', '/');
        std::replace(m_remoteBase.begin(), m_remoteBase.end(), '\\', '/');
        if (!m_remoteBase.empty() && m_remoteBase.back() != '/') m_remoteBase += '/';
        call.log.LogBracketed("localBaseDir", m_localBase.getUtf8());
        call.log.LogBracketed("remoteBaseDir", m_remoteBase.c_str());
        call.log.LogDataBool("recursiveDescend", recurses);
        call.log.pushVerboseLogging(false);
    }
    ~TreeSync() { m_io.log.popVerboseLogging(); }

    StringBuffer localName(const std::string& path) {
        return m_writesHere ? m_localNames.nameFor(path.c_str()) : localNameOf(path.c_str());
    }
    XString local(const std::string& path) {
        return XString((m_localBase.getUtf8() + std::string("/") + localName(path).getString()).c_str());
    }
    XString remote(const std::string& path) const { return XString((m_remoteBase + path).c_str()); }
    // Some servers take an empty path for no directory.
    XString remoteDir(const std::string& path) const {
        return m_remoteBase.empty() && path.empty() ? XString(".") : remote(path);
    }

    void report(const char* name, const XString& value) const {
        if (m_io.params.m_progressMonitor) m_io.params.m_progressMonitor->progressInfo(name, value.getUtf8());
    }
    void noteSynced(const std::string& path) { appendSyncedPath(path.c_str(), m_syncedFiles.getUtf8Sb_rw()); }
    bool fail(const char* text, const std::string& path) const {
        m_io.log.LogError(text);
        SshMessage::logPeerText("failedPath", {path.data(), static_cast<unsigned int>(path.size())}, m_io.log);
        return false;
    }
    // Whether the server itself has said no since the status was cleared, and so can be asked for the next file.
    bool wasRefused(const SFtpChannel& channel) const {
        return channel.m_lastStatus.code != SFtpChannel::kOk && channel.isOpen() && !m_io.params.hasAnyError();
    }
    bool goesOn() { return !m_io.isAborted() || failWith(m_io.log, "Aborted by application"); }

    SFtpIo m_io;
    XString m_localBase;
    std::string m_remoteBase;
    const bool m_recurses;
    bool m_isComplete = true;
    XString& m_syncedFiles;
    SyncRule m_rule;
    bool m_writesHere = false;
    LocalNamesOfTree m_localNames;
    std::vector<std::string> m_pendingDirs{""};  // each with its "/"
};

// ---- Uploading ----

class ClsSFtp::TreeUpload : TreeSync {
  public:
    TreeUpload(ClsSFtp& sftp, Operation& call, const XString& localBase, const XString& remoteBase, bool recurses)
        : TreeSync(call, localBase, remoteBase, recurses, sftp.m_syncedFiles),
          m_sftp(sftp),
          m_ignoresOpenFailures(sftp.hasDirective("UploadIgnoreLocalOpenFailures")) {}

    bool run(int mode);

  private:
    bool checkBases();
    bool expectTotal();
    bool syncDir(const std::string& dir);
    bool makeDir(const std::string& path);
    bool syncFile(const std::string& path, const SyncRule::File& facts);
    bool upload(const std::string& path, const SyncRule::File& facts);

    ClsSFtp& m_sftp;
    const bool m_ignoresOpenFailures;
    unsigned int m_numUploaded = 0;
    bool m_hasWarnedOfTimes = false;
};

bool ClsSFtp::TreeUpload::run(int mode) {
    m_rule = SyncRule::forUpload(mode, m_io.log);
    bool ok = checkBases() && expectTotal();
    while (ok && !m_pendingDirs.empty()) {
        const std::string dir = std::move(m_pendingDirs.back());
        m_pendingDirs.pop_back();
        ok = syncDir(dir);
    }
    m_io.log.LogDataUint32("numFilesUploaded", m_numUploaded);
    return ok && m_isComplete;
}

bool ClsSFtp::TreeUpload::checkBases() {
    if (!isLocalTree(m_localBase, m_io.log)) return false;
    XString handle;
    if (!m_sftp.openDir(remoteDir(""), handle, {m_io.params, m_io.log}))
        return fail("The remote base directory does not exist.", remoteDir("").getUtf8());
    return m_sftp.closeHandle(handle, m_io) ||
           failWith(m_io.log,
                    "Failed to close directory handle after test to determine remote base directory existence.");
}

bool ClsSFtp::TreeUpload::expectTotal() {
    ProgressMonitor* const monitor = m_io.params.m_progressMonitor;
    if (!monitor) return true;
    LogContextExitor context(m_io.log, "getDirTreeSize");
    TreeSize size;
    if (!_zvFileList::treeSize(m_localBase, m_recurses, m_sftp.m_syncSpec, size, nullptr, monitor, m_io.log) ||
        m_io.isAborted())
        return failWith(m_io.log, "Aborted by application");
    m_io.log.LogDataUint32("fileCount", size.numFiles);
    m_io.log.LogDataInt64("totalSizeInBytes", size.numBytes);
    monitor->progressReset(size.numBytes, m_io.log);
    monitor->m_holdFinalPercent = true;
    return true;
}

bool ClsSFtp::TreeUpload::syncDir(const std::string& dir) {
    std::vector<LocalEntry> entries;
    if (!listLocalEntries(local(dir), m_sftp.m_syncSpec, m_recurses, entries, m_io.log)) {
        fail("Failed to read the local directory.", local(dir).getUtf8());
        return m_ignoresOpenFailures && !dir.empty();
    }
    for (const LocalEntry& entry : entries) {
        const std::string path = dir + entry.name;
        if (!goesOn()) return false;
        const bool isSynced = entry.isDirectory ? makeDir(path) : syncFile(path, entry.facts);
        if (!isSynced) return false;
    }
    return true;
}

bool ClsSFtp::TreeUpload::makeDir(const std::string& path) {
    m_pendingDirs.push_back(path + "/");
    if (m_sftp.createDir(remote(path), m_io)) {
        report("createdRemoteDir", remote(path));
        noteSynced(path);
        return true;
    }
    if (!m_sftp.m_channel.isOpen() || m_io.params.hasAnyError() || m_io.params.m_sshChannelClosed) return false;

    // A refusal mostly means that it exists. If not, nobody would miss it while it holds no file.
    const SFtpChannel::Status refusal = m_sftp.m_channel.m_lastStatus;
    SFtpFileAttr attrs;
    const Answer answer = m_sftp.fetchAttributes({remote(path)}, kFresh, attrs, m_io);
    const auto leaveOut = [&](const char* reason) {
        m_pendingDirs.pop_back();
        m_isComplete = fail(reason, path);
        return true;
    };
    if (answer == kAnswered)
        return attrs.m_type != SFtpFileAttr::kRegular || leaveOut("A file stands in the place of the directory.");
    const unsigned int code = m_sftp.m_channel.m_lastStatus.code;
    if (answer == kRefused && code != SFtpChannel::kNoSuchFile && code != SFtpChannel::kNoSuchPath) return true;
    if (answer == kNoAnswer) return fail("Failed to create the remote directory.", path);
    refusal.logTo("FXP_MKDIR", m_io.log);
    return leaveOut("Failed to create the remote directory.");
}

bool ClsSFtp::TreeUpload::syncFile(const std::string& path, const SyncRule::File& facts) {
    SFtpFileAttr attrs;
    const Answer answer = m_rule.all ? kRefused : m_sftp.fetchAttributes({remote(path)}, kFresh, attrs, m_io);
    if (answer == kNoAnswer) return fail("Failed to ask whether the remote file exists.", path);
    const SyncRule::File there{attrs.hasSize() ? attrs.m_size : -1, attrs.m_mtime.unixTime()};
    const bool isThere = answer == kAnswered && attrs.m_type != SFtpFileAttr::kDirectory;
    if (m_rule.decide(facts, isThere ? &there : nullptr)) return upload(path, facts);
    if (m_io.params.m_progressMonitor) m_io.params.m_progressMonitor->consumeProgressNoAbort(facts.size, m_io.log);
    return true;
}

static void appendAttribute(const char* name, const XString& value, StringBuffer& xml) {
    StringBuffer escaped(value.getUtf8());
    escaped.replaceHTMLSpecial();
    xml.append3(" ", name, "=\"");
    xml.append2(escaped.getString(), "\"");
}

bool ClsSFtp::TreeUpload::upload(const std::string& path, const SyncRule::File& facts) {
    const XString localPath = local(path), remotePath = remote(path);
    XString xml("<file");
    appendAttribute("localPath", localPath, xml.getUtf8Sb_rw());
    appendAttribute("remotePath", remotePath, xml.getUtf8Sb_rw());
    xml.appendUtf8(" />");
    report("syncUploadFile", xml);

    _zvFileDataSource source;
    if (!m_sftp.openLocalFile(localPath, source, m_io)) return m_ignoresOpenFailures;
    OpenedFile file;
    m_sftp.m_channel.m_lastStatus = {};
    if (!m_sftp.createRemoteFile(remotePath, localPath, file, m_io)) {
        m_isComplete = fail("Failed to upload file.", path);
        return wasRefused(m_sftp.m_channel);
    }
    if (!m_sftp.closeUpload(m_sftp.uploadFileSftp(file.handle, 0, 0, source, m_io), file.handle, m_io)) {
        // With its fresh time, the part would pass for a good file in the next run.
        m_sftp.beginRequest(SFtpChannel::kRemove, {file.path});
        m_sftp.tidyUp(m_io);
        return fail("Failed to upload file.", path);
    }
    ++m_numUploaded;
    noteSynced(path);
    if (m_sftp.changeTime(kModified, {file.path}, facts.modified, m_io)) return true;
    if (!wasRefused(m_sftp.m_channel)) return fail("Failed to set the time of the remote file.", path);
    if (!m_hasWarnedOfTimes)
        m_io.log.LogData("warning", "The server refuses to set times, so files have that of their upload.");
    m_hasWarnedOfTimes = true;
    return true;
}

bool ClsSFtp::SyncTreeUpload(const XString& localBase, const XString& remoteBase, int mode, bool recurse,
                             ProgressEvent* event) {
    Operation call(*this, "SyncTreeUpload", event);
    return call.endsTransfer(beginSync(call) && TreeUpload(*this, call, localBase, remoteBase, recurse).run(mode));
}

// ---- Downloading ----

class ClsSFtp::TreeDownload : TreeSync {
  public:
    TreeDownload(ClsSFtp& sftp, Operation& call, const XString& localBase, const XString& remoteBase, bool recurses)
        : TreeSync(call, localBase, remoteBase, recurses, sftp.m_syncedFiles), m_sftp(sftp) {}

    bool run(int mode);

  private:
    bool prepareLocalBase(int mode);
    void findRemoteBase();
    bool syncDirDownload(const std::string& dir);
    bool syncOneFileOrDir(const std::string& dir, const _zvSFtpFile& entry);
    bool isWanted(const std::string& path, const _zvSFtpFile& entry);
    bool lookAtLocal(const std::string& path, bool isDir, zvFileInfo& here, bool& exists);
    bool enterDir(const std::string& path, bool isMissing);
    bool deleteRemote(const std::string& path);
    bool download(const std::string& path);

    ClsSFtp& m_sftp;
    EnclosedDir m_root;
    bool m_deletes = false;
};

bool ClsSFtp::TreeDownload::run(int mode) {
    if (!prepareLocalBase(mode)) return false;
    findRemoteBase();
    while (!m_pendingDirs.empty()) {
        const std::string dir = std::move(m_pendingDirs.back());
        m_pendingDirs.pop_back();
        if (!syncDirDownload(dir)) return false;
    }
    return m_isComplete;
}

bool ClsSFtp::TreeDownload::prepareLocalBase(int mode) {
    constexpr int kDeleteRemote = 99;
    m_deletes = mode == kDeleteRemote;
    m_writesHere = !m_deletes;
    if (!m_deletes) {
        m_localBase.trim2();  // as m_root does, or files would be looked for elsewhere than they are written
        if (m_localBase.isEmpty()) m_localBase.setFromUtf8(".");
        return SyncRule::forDownload(mode, m_rule, m_io.log) &&
               (m_root.open(m_localBase.getUtf8(), m_io.log) ||
                failWith(m_io.log, "Failed to create local root directory."));
    }
    m_io.log.LogInfo("mode 99: Do not download files, but instead delete remote files that do not exist locally.");
    // A mistyped or unmounted one would empty the server.
    return isLocalTree(m_localBase, m_io.log);
}

// What isn't found from the root may be meant from home. Nothing is deleted on such a guess.
void ClsSFtp::TreeDownload::findRemoteBase() {
    SFtpFileAttr attrs;
    if (m_deletes || m_remoteBase.size() < 2 || m_remoteBase[0] != '/' ||
        m_sftp.fetchAttributes({remote("")}, kFresh, attrs, m_io) != kRefused)
        return;
    if (m_sftp.fetchAttributes({XString(m_remoteBase.c_str() + 1)}, kFresh, attrs, m_io) == kAnswered)
        m_remoteBase.erase(0, 1);
}

bool ClsSFtp::TreeDownload::syncDirDownload(const std::string& dir) {
    if (std::count(dir.begin(), dir.end(), '/') > kMostTreeLevels) return fail("The remote tree is too deep.", dir);
    report("syncRemoteDir", remote(dir));
    XString handle;
    if (!m_sftp.openDir(remoteDir(dir), handle, m_io))
        return fail("Failed to open the remote directory.", remoteDir(dir).getUtf8());
    if (handle.isEmpty()) return true;
    std::vector<_zvSFtpFile> entries;
    if (!m_sftp.closeAfter(m_sftp.readDir(handle, entries, m_io), handle, m_io))
        return fail("Failed to read the remote directory.", remoteDir(dir).getUtf8());
    return std::all_of(entries.begin(), entries.end(),
                       [&](const _zvSFtpFile& entry) { return goesOn() && syncOneFileOrDir(dir, entry); });
}

// To open a pipe would wait for ever. A link that leads nowhere, as to a disk that isn't mounted, isn't missing.
static bool isNoFileNorFolder(const XString& path) {
    FileStatus status;
    StringBuffer found;
    int codePage;
    if (Psdk::zv_stat(path.getUtf8(), &status) == 0) return status.type == FileStatus::kSpecial;
    return Psdk::zv_lstat(path.getUtf8(), &status, found, codePage) == 0;
}

bool ClsSFtp::TreeDownload::isWanted(const std::string& path, const _zvSFtpFile& entry) {
    const SFtpFileAttr& attrs = entry.m_attrs;
    const StringBuffer name(entry.m_name.c_str());
    if (entry.m_name == "." || entry.m_name == "..") return false;
    const bool isDir = attrs.m_type == SFtpFileAttr::kDirectory;
    if ((!isDir && attrs.m_type != SFtpFileAttr::kRegular) || attrs.m_attribBits & SFtpFileAttr::kSparse) {
        SshMessage::logPeerText("skippedNoPlainFile", StringBuffer(path.c_str()), m_io.log);
        return false;
    }
    if (isDir && (!m_recurses || m_sftp.m_syncSpec.skipDirectory(name))) return false;
    if (!isDir && m_sftp.m_syncSpec.skipFile(name)) return false;
    if (name.getSize() == entry.m_name.size() && isSingleEntryName(name.getString())) return true;
    m_isComplete = fail("No file can have this name here.", path);
    return false;
}

// False when the entry is to be left out, since what stands here in its place can't be told or compared.
bool ClsSFtp::TreeDownload::lookAtLocal(const std::string& path, bool isDir, zvFileInfo& here, bool& exists) {
    if (isNoFileNorFolder(local(path))) return fail("Skipped, since the local one is no file and no directory.", path);
    exists = here.loadFileInfoX(local(path), nullptr);
    if (!exists && !here.m_notFound && (isDir || m_deletes || here.m_notAccessible))
        return fail("Skipped, since the local one can't be looked at.", path);
    return true;
}

bool ClsSFtp::TreeDownload::syncOneFileOrDir(const std::string& dir, const _zvSFtpFile& entry) {
    // In the order of SyncRule::Reason.
    static constexpr const char* kEvents[] = {"", "syncDownload.all", "syncDownload.nonExist", "syncDownload.sizeDiff",
                                              "syncDownload.newer"};
    const SFtpFileAttr& attrs = entry.m_attrs;
    const std::string path = dir + entry.m_name;
    const bool isDir = attrs.m_type == SFtpFileAttr::kDirectory;
    zvFileInfo here;
    bool exists = false;
    if (!isWanted(path, entry) || !lookAtLocal(path, isDir, here, exists)) return true;
    if (isDir) return enterDir(path, !exists);
    if (m_deletes) return exists || deleteRemote(path);
    if (attrs.hasSize() && attrs.m_size == 0 && m_io.log.hasOption("NoSyncDownloadEmptyFiles")) return true;

    const SyncRule::File facts{here.m_size, here.m_lastModified.toUnixTime64()};
    const int64_t modified = attrs.m_mtime.unixTime() ? attrs.m_mtime.unixTime() : INT64_MAX;
    const bool isFileHere = exists && !here.m_isDirectory;
    const SyncRule::Reason reason = m_rule.decide({attrs.m_size, modified}, isFileHere ? &facts : nullptr);
    if (reason == SyncRule::kSkip) return true;
    report(kEvents[reason], remote(path));
    return download(path) || fail("Failed to download file.", path);
}

bool ClsSFtp::TreeDownload::enterDir(const std::string& path, bool isMissing) {
    m_pendingDirs.push_back(path + "/");
    if (!isMissing || m_deletes || !m_sftp.m_syncCreateAllLocalDirs) return true;
    report("syncCreateLocalDir", local(path));
    if (!m_root.createDir(localName(path).getString(), m_io.log))
        return fail("Failed to create local directory.", path);
    noteSynced(path + "/");
    return true;
}

bool ClsSFtp::TreeDownload::deleteRemote(const std::string& path) {
    report("syncDeleteRemoteFile", remote(path));
    if (!m_sftp.removeFile(remote(path), m_io)) {
        m_sftp.m_channel.m_lastStatus.logTo("FXP_REMOVE", m_io.log);
        return fail("Failed to delete the remote file.", path);
    }
    noteSynced(path);
    return true;
}

// A part of a file would pass for a good one in the next run, so none is left.
bool ClsSFtp::TreeDownload::download(const std::string& path) {
    Download source;
    m_sftp.m_channel.m_lastStatus = {};
    if (!m_sftp.openForDownload(remote(path), source, m_io)) {
        m_isComplete = false;
        return wasRefused(m_sftp.m_channel);
    }
    const StringBuffer name = localName(path);
    EnclosedOutput file(m_root, name.getString());
    _zvOutput* const sink = file.createForDownload(m_io.log);
    if (!sink) m_io.log.LogError("Failed to create output file on local filesystem.");
    if (!m_sftp.endDownload(sink && file.close(m_sftp.runDownload(source, 0, *sink, m_io), m_io.log), source, m_io))
        return false;
    noteSynced(path);
    ZelvaneFileTime modified;
    modified.fromUnixTime64(source.attrs.m_mtime.unixTime());
    if (m_sftp.m_preserveDate && modified.toUnixTime64()) m_root.setFileTime(name.getString(), modified, m_io.log);
    return true;
}

bool ClsSFtp::beginSync(Operation& call) {
    if (!call.isOutermost()) return false;
    m_syncedFiles.clear();
    m_syncSpec.rebuildMustMatchArrays();
    return call.beginsTransfer();
}

bool ClsSFtp::SyncTreeDownload(const XString& remoteBase, const XString& localBase, int mode, bool recurse,
                               ProgressEvent* event) {
    Operation call(*this, "SyncTreeDownload", event);
    return call.ends(beginSync(call) && TreeDownload(*this, call, localBase, remoteBase, recurse).run(mode));
}
