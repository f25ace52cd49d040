#pragma once

#include "core/strings/XString.h"

class LogBase;
class ZelvaneHandle;

// Keeps a file whole while its successor is written: that lies beside it, takes its place at the end, and is removed
// when the end doesn't come. So is a file that wasn't there before.
//
// The target itself is written where it is missing or no regular file, or where its directory takes no new files.
class StandIn {
  public:
    enum Kind {
        kNewFile,  // for its owner alone; takes the place of a link, too
        // With the old one's owner and rights, behind a link. What a new file can't imitate, such as one that has other
        // names, gets the content once that is complete.
        kSameFile,
        kSuccessor  // the same, but nothing ever writes to the old file: what can't be imitated is left out
    };

    explicit StandIn(Kind kind) : m_kind(kind) {}
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

    // Once. False when there is no room, or the old file may not be written. The logs may be null.
    bool begin(const char* target, LogBase* log);
    // What to open and write.
    const XString& path() const { return m_beside.isEmpty() ? m_target : m_beside; }
    bool isNew() const { return m_isNew; }
    // When all is written, and the file is closed.
    bool finish(LogBase* log);

    // Of a file that exists. A new one would get past the protection of one that nobody may write.
    static bool mayReplace(const XString& path, Kind kind, LogBase* log);
    // Replaces the path of a link by what it leads to. False for one of the system's own, such as /dev/stdout: that
    // must stay, and whoever has the file behind it open wouldn't see another one.
    static bool followLinks(XString& path);
    // A new file in the same directory, which the caller owns; null with errno set.
    static ZelvaneHandle* createBeside(const XString& path, int mode, XString& created, LogBase* log);

  private:
    void discard();

    const Kind m_kind;
    XString m_target;
    XString m_beside;  // empty when there is none
    bool m_isNew = false;
    bool m_copiesBack = false;
};
