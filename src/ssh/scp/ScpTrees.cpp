/*
 * Copies a directory tree over scp, in either direction. A walk over the remote tree reads the
 * records that the command sends, keeps a stack of the directories it is in, and hands each wanted
 * file to a subclass, which stores it or just notes its size and time. An upload first runs the
 * noting walk on a session of its own, unless the rule copies all, then goes through the local
 * tree and compares each file with the notes. The steps return whether the session can go on,
 * while m_isComplete remembers that something was left out; success needs both.
 */
#include "ssh/scp/ScpTrees.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "core/containers/FileMatchingSpec.h"
#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/EnclosedOutput.h"
#include "core/streams/SizedFile.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/files/LocalPaths.h"

namespace {

// Goes through what "scp -r -p -f" offers, and skips the directories that the job doesn't want.
class RemoteWalk {
  public:
    explicit RemoteWalk(const ScpTreeJob& job) : m_job(job), m_session(job.settings, job.params, job.log) {}
    virtual ~RemoteWalk() = default;

    bool run() {
        // m_isComplete comes last in the chain because walk may clear it. A tree that was walked
        // to its end with something left out therefore still fails.
        return m_session.finish(m_session.startDownload("-r -p ", m_job.remoteRoot) && walk() && m_isComplete);
    }

  protected:
    // These are false when the session can't go on. Paths are relative to the root.
    virtual bool onFile(const std::string& path, const ScpRecord& record) = 0;
    virtual void onDirectory(const std::string&) {}
    virtual bool onBadName(const ScpRecord&) { return m_session.skip(); }
    virtual bool goesOnAfterError() const = 0;

    const ScpTreeJob& m_job;
    ScpSession m_session;
    bool m_isComplete = true;

  private:
    bool walk();
    bool onEntry(const ScpRecord& record);

    // Inside a/b it holds "", "a/" and "a/b/". The last one is the prefix for the next name, and
    // an empty stack means that the root has ended.
    std::vector<std::string> m_dirs;  // each with its "/"; the root is empty
};

bool RemoteWalk::walk() {
    ScpRecord record;
    // An error in place of the root ends the walk even for a subclass that goes on after errors,
    // as there is nothing to walk. The root's own name isn't looked at, since paths are relative
    // to it.
    if (!m_session.readRecord(record) || record.kind == ScpRecord::kError) return false;
    if (record.kind != ScpRecord::kDirectory) return failWith(m_job.log, "The remote root is no directory.");
    m_dirs.emplace_back();
    if (!m_session.accept()) return false;
    while (!m_dirs.empty()) {
        if (!m_session.readRecord(record)) return false;
        if (record.kind == ScpRecord::kNoMore) return failWith(m_job.log, "The scp command has ended early.");
        if (record.kind == ScpRecord::kError) {
            m_isComplete = false;
            if (!goesOnAfterError()) return false;
        } else if (!onEntry(record)) {
            return false;
        }
    }
    return m_session.finish(true) && m_session.readRecord(record) &&
           (record.kind == ScpRecord::kNoMore || failWith(m_job.log, "The server sends more than the tree."));
}

bool RemoteWalk::onEntry(const ScpRecord& record) {
    if (record.kind == ScpRecord::kEndOfDirectory) {
        m_dirs.pop_back();
        return m_session.accept();
    }
    XString name;
    // The name is the server's, so it is checked before it becomes part of a path.
    if (!m_session.decodeName(record, name) || !isSingleEntryName(name.getUtf8())) return onBadName(record);
    const std::string path = m_dirs.back() + name.getUtf8();
    if (record.kind == ScpRecord::kFile)
        return m_job.patterns.skipFile(name.getUtf8Sb()) ? m_session.skip() : onFile(path, record);
    // The session skips the directory with all in it, so its end never shows up here and the stack
    // must stay as it is.
    if (!m_job.recurses || m_job.patterns.skipDirectory(name.getUtf8Sb())) return m_session.skip();
    // The root counts as one level, so a directory exactly kMostTreeLevels below it is still
    // entered. Upload::sendContents has the same limit, but leaves the directory's contents out
    // and goes on.
    if (m_dirs.size() > kMostTreeLevels) return failWith(m_job.log, "The remote tree is too deep.");
    m_dirs.push_back(path + "/");
    onDirectory(path);
    return m_session.accept();
}

class Download : public RemoteWalk {
  public:
    using RemoteWalk::RemoteWalk;
    EnclosedDir m_root;
    LocalNamesOfTree m_names;

  private:
    bool goesOnAfterError() const override { return true; }
    bool onBadName(const ScpRecord& record) override {
        const LogContextExitor context(m_job.log, "skipped");
        m_job.log.LogError("No file can have this name here.");
        SshMessage::logPeerText("failedPath", record.name, m_job.log);
        m_isComplete = false;
        return m_session.skip();
    }
    bool onFile(const std::string& path, const ScpRecord& record) override;
};

bool Download::onFile(const std::string& path, const ScpRecord& record) {
    const StringBuffer name = m_names.nameFor(path.c_str());
    LogNull quiet;
    FileStatus status;
    // A directory of this name doesn't count as the file, so the rule takes the file for missing.
    const bool exists = m_root.getStatus(name.getString(), status, quiet) && status.type != FileStatus::kDirectory;
    const SyncRule::File local{status.size, status.modified};
    // Without a time from the server, INT64_MAX makes the remote file look newer. A rule with
    // `newer` then fetches it on every run rather than miss a change.
    if (!m_job.rule.decide({record.size, record.hasTime ? record.modified : INT64_MAX}, exists ? &local : nullptr))
        return m_session.skip();

    // The local file is created before the remote one is accepted, so that a failure here can
    // still turn it down with skip and keep the session in step.
    EnclosedOutput file(m_root, name.getString());
    _zvOutput* const out = file.createForDownload(m_job.log);
    if (!out) {
        m_isComplete = false;
        return m_session.skip();
    }
    const ScpSession::Outcome outcome = m_session.receiveFile(record.size, *out);
    ZelvaneFileTime time;
    time.fromUnixTime64(record.modified);
    // The result of close decides whether the file counts as synced. The time is set after it, as
    // later writing would change the time again; a failure to set it makes the whole result false,
    // though the path stays listed.
    const bool isThere = file.close(outcome == ScpSession::kDone, m_job.log);
    if (isThere) appendSyncedPath(path.c_str(), m_job.syncedFiles);
    if (!isThere || (record.hasTime && !m_root.setFileTime(name.getString(), time, m_job.log))) m_isComplete = false;
    return outcome != ScpSession::kBroken;
}

using RemoteEntries = std::map<std::string, SyncRule::File>;

// Any error ends it: a file that wasn't seen would count as missing, and be overwritten.
class Listing : public RemoteWalk {
  public:
    Listing(const ScpTreeJob& job, RemoteEntries& entries) : RemoteWalk(job), m_entries(entries) {}

  private:
    bool goesOnAfterError() const override { return false; }
    // Only the presence of the key matters. The "/" keeps a directory "a" apart from a file "a",
    // and Upload::sendDirectory looks it up in the same form.
    void onDirectory(const std::string& path) override { m_entries[path + "/"]; }
    bool onFile(const std::string& path, const ScpRecord& record) override {
        m_entries[path] = {record.size, record.modified};
        return m_session.skip();
    }

    RemoteEntries& m_entries;
};

class Upload {
  public:
    explicit Upload(const ScpTreeJob& job) : m_job(job), m_session(job.settings, job.params, job.log) {}

    bool run() {
        // With `all`, decide never looks at the target, so no listing is needed. Otherwise the
        // listing's session is gone, and its channel released, before the upload starts its own
        // command.
        if (!m_job.rule.all && !Listing(m_job, m_remote).run())
            return failWith(m_job.log, "Failed to list the remote tree.");
        const char* const options = m_job.modeOverride < 0 ? "-r -d " : "-r -d -p ";
        return m_session.finish(m_session.startUpload(options, m_job.remoteRoot) && sendContents("", 0) &&
                                m_isComplete);
    }

  private:
    // These are false when the session can't go on.
    bool sendContents(const std::string& dir, int depth);
    bool sendDirectory(const std::string& path, const XString& name, int depth);
    bool sendFile(const std::string& path, const XString& name, const SyncRule::File& local);
    bool leaveOut(const char* why, const std::string& path);

    XString localPath(const std::string& path) const {
        const std::string name = localNameOf(path.c_str()).getString();
        return XString((m_job.localRoot.getUtf8() + ("/" + name)).c_str());
    }
    bool goesOn(ScpSession::Outcome outcome) {
        if (outcome != ScpSession::kDone) m_isComplete = false;
        return outcome != ScpSession::kBroken;
    }

    const ScpTreeJob& m_job;
    ScpSession m_session;
    RemoteEntries m_remote;
    bool m_isComplete = true;
};

// Counts as a refusal, so it returns true: the next entry gets its turn, and only the final result
// becomes false.
bool Upload::leaveOut(const char* why, const std::string& path) {
    m_job.log.LogError(why);
    SshMessage::logPeerText("failedPath", StringBuffer(path.c_str()), m_job.log);
    return goesOn(ScpSession::kRefused);
}

bool Upload::sendContents(const std::string& dir, int depth) {
    std::vector<LocalEntry> entries;
    if (depth > kMostTreeLevels ||
        !listLocalEntries(localPath(dir), m_job.patterns, m_job.recurses, entries, m_job.log))
        return leaveOut("Failed to read the local directory.", dir);
    return std::all_of(entries.begin(), entries.end(), [&](const LocalEntry& entry) {
        const std::string path = dir + entry.name;
        XString name;
        name.getUtf8Sb_rw().setString(entry.name.c_str());  // without a byte-order mark it would be another file's
        // The listing of the remote tree wouldn't show it.
        if (!isSingleEntryName(entry.name.c_str())) return leaveOut("SCP can't send a file of this name.", path);
        return entry.isDirectory ? sendDirectory(path + "/", name, depth) : sendFile(path, name, entry.facts);
    });
}

bool Upload::sendDirectory(const std::string& path, const XString& name, int depth) {
    // Where missing files aren't wanted, a directory that the server lacks can hold nothing to
    // update. It is passed over whole, and that is no failure.
    if (!m_job.rule.missing && !m_remote.count(path)) return true;
    bool hasMode = false;
    const int mode = FileSys::getUnixPerms(localPath(path), hasMode);
    const ScpSession::Outcome entered = m_session.enterDirectory(hasMode ? mode & 0777 : 0755, name);
    // A refused directory was never entered, so leaveDirectory mustn't follow; it would leave the
    // parent instead.
    if (entered != ScpSession::kDone) return goesOn(entered);
    return sendContents(path, depth + 1) && m_session.leaveDirectory();
}

bool Upload::sendFile(const std::string& path, const XString& name, const SyncRule::File& local) {
    const auto remote = m_remote.find(path);
    if (!m_job.rule.decide(local, remote == m_remote.end() ? nullptr : &remote->second)) return true;
    _zvFileDataSource source;
    if (!source.openDataSourceFile(localPath(path), m_job.log)) return leaveOut("Failed to open the local file.", path);
    unsigned int mode = 0644;
    source.getUnixModePerms(mode);
    SizedFile content;  // the directory may have been listed long ago
    // Whatever can fail locally comes before sendTime. Otherwise a file left out would leave its
    // time behind for the next one.
    if (!content.measure(source, m_job.log)) return leaveOut("Failed to open the local file.", path);
    if (!m_session.sendTime(local.modified)) return false;
    const ScpSession::Outcome outcome = m_session.sendFile(m_job.modeOverride < 0 ? mode & 0777 : m_job.modeOverride,
                                                           content.size(), name, content.source());
    if (outcome == ScpSession::kDone) appendSyncedPath(path.c_str(), m_job.syncedFiles);
    return goesOn(outcome);
}

}  // namespace

bool ScpTreeJob::download() const {
    Download download(*this);
    if (!download.m_root.open(localRoot.getUtf8(), log)) return failWith(log, "Failed to create local root directory.");
    return download.run();
}

// The local root is checked first, so that a wrong one fails before any remote command is started.
bool ScpTreeJob::upload() const { return isLocalTree(localRoot, log) && Upload(*this).run(); }
