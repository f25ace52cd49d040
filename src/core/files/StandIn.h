#pragma once

#include "core/strings/XString.h"

class LogBase;
class ZelvaneHandle;

// Keeps a file whole while its successor is written: that lies beside it, takes its place in one step at the end, and
// is removed when the end doesn't come.
//
// The target itself is written where it is missing or no regular file, or where its directory takes no new files.
class StandIn {
  public:
    enum Kind {
        kNewFile,  // for its owner alone
        // With the old one's owner and rights. What a new file can't imitate, such as a link, is written in place.
        kSameFile
    };

    explicit StandIn(Kind kind) : m_kind(kind) {}
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

    // Once. False when there is no room. The logs may be null.
    bool begin(const char* target, LogBase* log);
    // What to open and write.
    const XString& path() const { return m_beside.isEmpty() ? m_target : m_beside; }
    // When all is written, and the file is closed.
    bool finish(LogBase* log);

    // A new file in the same directory, which the caller owns; null with errno set.
    static ZelvaneHandle* createBeside(const XString& path, int mode, XString& created, LogBase* log);

  private:
    void discard();

    const Kind m_kind;
    XString m_target;
    XString m_beside;  // empty when there is none
};
