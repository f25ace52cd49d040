#pragma once

#include "core/strings/XString.h"

class LogBase;
class StringBuffer;
class ZelvaneHandle;
struct FileStatus;

// Gives a file its name only when it is whole: it is written beside its place, where an old one stays meanwhile, takes
// that place at the end, and is removed when the end doesn't come.
//
// The target itself is written where it is no regular file, or where its directory takes no new files; and at the end
// where nothing can take its place, such as a file that is mounted by itself.
class StandIn {
  public:
    enum Kind {
        // For its owner alone; takes the place of a link, too. It gets an old one's rights, and its owner and group
        // where it can. Another group gets no more than everybody.
        kNewFile,
        // With the old one's owner and rights, behind a link. What a new file can't imitate, such as one that has other
        // names, gets the content once that is complete.
        kSameFile,
        kSecret,    // the same, but a file that wasn't there before is its owner's alone
        kSuccessor  // as kSameFile, but what can't be imitated is left out, so that the old file stays whole
    };

    // The rights are those of a file that wasn't there before, as far as it isn't its owner's alone.
    explicit StandIn(Kind kind, int rights = 0666) : m_kind(kind), m_rights(rights) {}
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

    // Once. False when there is no room, or the old file may not be written. The logs may be null. A file that is
    // made beside the target is handed over open, if somebody takes it, to be closed before the end.
    bool begin(const char* target, LogBase* log, ZelvaneHandle* beside = nullptr);
    // The same, and opens the target where that is written itself. Who knows the size tells it, for a full disk to show
    // before anything is overwritten.
    bool beginOpen(const char* target, ZelvaneHandle& file, LogBase* log, long long size = 0);
    // All at once, for who has all of the content. False when the other way is to be gone: the file isn't new, the
    // system can't do it, or it fails.
    bool createWhole(const char* target, const void* data, unsigned int n);
    // What to open and write.
    const XString& path() const { return m_beside.isEmpty() ? m_target : m_beside; }
    // When all is written, and the file is closed.
    bool finish(LogBase* log);
    // For who has made the file beside the target himself: that is gone then.
    static bool putInPlace(const XString& beside, const XString& target, Kind kind, LogBase* log);

    // Whether a new file takes the place of what has the path. Devices, pipes and /dev/stdout stay, and are written to;
    // a directory can't be opened.
    static bool isReplaced(const XString& path);
    // Whether both are one file, and nothing new can take its place: to open the output would empty the input.
    static bool emptiesInput(const char* input, const char* output);
    // Appends the path for an ending to follow, with no more than `longest` bytes of its last part.
    static void appendWithRoom(const XString& path, unsigned int longest, StringBuffer& out);
    // Of a file that exists. A new one would get past the protection of one that nobody may write.
    static bool mayReplace(const XString& path, Kind kind, LogBase* log);
    // Replaces the path of a link by what it leads to. False for one of the system's own, such as /dev/stdout: that
    // must stay, and whoever has the file behind it open wouldn't see another one.
    static bool followLinks(XString& path);
    // Whether a new file can stand in the same directory; errno says why not.
    static bool hasPlaceBeside(const XString& path);
    // One there, which the caller owns; null with errno set.
    static ZelvaneHandle* createBeside(const XString& path, int mode, XString& created, LogBase* log);

  private:
    bool findPlace(FileStatus& old);
    int rightsOfNew() const;
    bool openItself(ZelvaneHandle& file, long long size, LogBase* log) const;
    void discard();

    const Kind m_kind;
    const int m_rights;
    XString m_target;
    XString m_beside;      // empty when there is none
    bool m_isNew = false;  // the target, which is written itself
};

// For a file that gets its name by other means: it is removed at the end of the scope, also when something is thrown,
// unless the path has been cleared by then.
class DraftRemover {
  public:
    explicit DraftRemover(const XString& path) : m_path(path) {}
    ~DraftRemover();
    DraftRemover(const DraftRemover&) = delete;
    DraftRemover& operator=(const DraftRemover&) = delete;

  private:
    const XString& m_path;
};
