#pragma once

// For the sources of ClsSocket only.

#include "core/progress/ProgressMonitorPtr.h"
#include "net/connection/Socket2.h"
#include "net/socket/ClsSocket.h"

// The socket that a member acts on: the selected one of the set, else the object itself.
class ClsSocket::Selected {
  public:
    explicit Selected(const ClsSocket& object, bool forwards = true)
        : m_member(forwards && object.m_numMembers > 0 ? object.getSelectorSocket() : nullptr),
          m_socket(m_member ? *m_member : const_cast<ClsSocket&>(object)) {}

    bool isMember() const { return m_member.get() != nullptr; }
    ClsSocket* operator->() const { return &m_socket; }
    ClsSocket& operator*() const { return m_socket; }

  private:
    ClsRef<ClsSocket> m_member;
    ClsSocket& m_socket;
};

// The frame of a public method: it finds the socket to act on, locks it, opens its log and carries the call's params.
class ClsSocket::Call : public Selected {
  public:
    enum Kind {
        kOnSelected,
        kOnItself,
        kTransfer,  // on the selected socket, and so frequent that the log is written only when it has something to say
    };

    Call(ClsSocket& object, const char* method, ProgressEvent* event = nullptr, Kind kind = kOnSelected);
    ~Call();

    void expect(int64_t numBytes) { m_monitor.progressReset(numBytes, log); }
    void complete() { m_monitor.consumeRemaining(log); }
    // Sets LastMethodFailed and logs the outcome.
    bool finish(bool ok);
    template <typename Object>
    Object* finish(Object* result) {
        finish(result != nullptr);
        return result;
    }
    bool fail(const char* text) {
        log.LogError(text);
        return finish(false);
    }

  private:
    CritSecExitor m_lock;
    ProgressMonitorPtr m_monitor;

  public:
    _zvLogger& log;
    SocketParams params;
};
