#pragma once

#include "core/progress/ProgressEvent.h"
#include "core/progress/RaiseEvent.h"
#include "ftp/engine/_zvFtp2.h"

class EnclosedDir;
class FileMatchingSpec;
struct FileStatus;

// The application's answer to an event that may skip something.
inline bool askToSkip(ProgressEvent* event, void (ProgressEvent::*ask)(const char*, bool&), const char* path) {
    bool skip = false;
    raiseEvent(event, [&](ProgressEvent& sink) { (sink.*ask)(path, skip); });
    return skip;
}

inline void tellDone(ProgressEvent* event, void (ProgressEvent::*tell)(const char*, int64_t), const char* path,
                     int64_t numBytes) {
    raiseEvent(event, [&](ProgressEvent& sink) { (sink.*tell)(path, numBytes); });
}

// One operation on many files, in the current directory on the server and below it.
//
// What concerns a single file or directory (a refusal, a name that can't be used) is logged and passed over, and makes
// the operation fail at its end. Everything else ends it at once. Even then the walk through a tree tries to end where
// it began: tried again from further down, it would take a subdirectory for the root, and upload or delete there.
class FtpWalk {
  public:
    FtpWalk(_zvFtp2& ftp, const FtpIo& io, ProgressEvent* event, FileMatchingSpec& spec, StringBuffer& syncedFiles);

    // ---- Trees ----

    enum DownloadMode {
        kDownAll = 0,
        kDownMissing = 1,
        kDownMissingOrNewer = 2,
        kDownNewer = 3,
        kDownNothing = 4,
        kDownMissingOrOtherSize = 5,
        kDownAnyDifference = 6,
        kDeleteWhatIsMissing = 99,  // on the server, what the local tree lacks
    };
    bool syncLocalTree(const char* localRoot, int mode, bool recurse);
    bool dirTreeXml(StringBuffer& out);
    bool deleteTree();

    enum UploadMode {
        kUpAll = 0,
        kUpMissing = 1,
        kUpMissingOrNewer = 2,
        kUpNewer = 3,
        kUpMissingOrOtherSize = 4,
        kUpAnyDifference = 5,
    };
    struct Upload {
        int mode = kUpAll;
        bool recurse = true;
        StringBuffer* preview = nullptr;  // gets the paths, and nothing is done on the server
        StringBuffer* plan = nullptr;     // gets the steps, and nothing is done
    };
    bool putTree2(const XString& localRoot, const Upload& upload);
    // The lines of a plan: "c,directory", "d,directory to make", "p,local path,remote name".
    bool putPlan(const StringBuffer& plan, const XString& donePath);

    // ---- One directory. Each answers the number of files, or -1. ----

    int deleteMatching(const char* pattern);
    int getMatching(const char* pattern, const XString& localDir);
    int putMatching(const XString& pattern);

    int64_t m_oldestDate = INT64_MIN;  // seconds since 1970
    bool m_sizesFirst = false;         // for the percentage

  private:
    class Downward;
    class Upward;
    enum Outcome { kDone, kRefused, kMissed, kFailed };  // kMissed: a file that the server should have

    bool skips(void (ProgressEvent::*ask)(const char*, bool&), const StringBuffer& path) const {
        return askToSkip(m_event, ask, path.getString());
    }
    bool decide(bool wanted, const char* reason) const {
        m_io.logStep(reason);
        return wanted;
    }
    bool goesOn() const;
    bool wasOnlyRefused() const;  // what has just failed; the connection is fine
    void passOver(const char* reason, const char* name);
    // For a directory that isn't listed. Answers whether the others may be.
    bool passOverDir(const char* reason, const StringBuffer& path, int level);
    bool isUsableName(const char* name);
    void logPatterns() const;
    void noteSynced(const char* path);
    void expectBytes(int64_t total) const;
    void reportCompletion() const;

    // Some servers list a link to a directory as a directory. What it leads to isn't ours to delete, so who deletes
    // asks for that.
    Outcome enterSubdirectory(const char* name, StringBuffer& parent, int level, bool* throughLink = nullptr);
    void returnToStart();
    bool deleteDir(const StringBuffer& prefix, int level, bool& isEmpty);
    bool deleteSubdirectory(const char* name, const StringBuffer& path, int level, bool& isGone);
    Outcome uploadFile(const char* localPath, const char* remoteName);
    Outcome carryOut(const StringBuffer& planLine);
    bool listMatching(const char* pattern, FtpListing& files);
    bool getMatch(const StringBuffer& path, const FtpEntry& entry, EnclosedDir& root, const StringBuffer& localName);

    // Most listings have the time of the server's clock, and no seconds. Times are seconds since 1970.
    enum Side { kHere, kOnServer };
    bool isNewer(Side side, const char* name, const FtpEntry& entry, const FileStatus& local);
    // Gets a time to compare with another one: the listed one, or where they are near, the server's answer. Without
    // that it is false.
    bool timeBeside(int64_t other, const char* name, const FtpEntry& entry, int64_t& time);
    bool askForTime(const char* name, const FtpEntry& entry, int64_t& time);

    _zvFtp2& m_ftp;
    const FtpIo m_io;
    LogBase& m_log;
    ProgressEvent* m_event;
    FileMatchingSpec& m_spec;
    StringBuffer& m_syncedFiles;
    StringBuffer m_startDir;  // on the server; empty until the walk may have left it
    bool m_isComplete = true;
    bool m_hasWarnedOfZone = false;
};
