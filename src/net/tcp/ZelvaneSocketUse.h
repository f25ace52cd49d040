#pragma once

// For the sources of ZelvaneSocket only.

#include "core/base/CritSecExitor.h"
#include "net/tcp/ZelvaneSocket.h"

// The system's socket, shared by the object and the calls that are inside it. The last of them closes it, so that no
// call ever holds a number that the system has given to somebody else's file.
struct ZelvaneSocket::Descriptor {
    explicit Descriptor(NetHandle socket) : handle(socket) {}

    NetError release() {
        if (--references > 0) return {};
        const NetError error = NetSystem::close(handle);
        delete this;
        return error;
    }

    const NetHandle handle;
    std::atomic<int> references{1};
    std::atomic<bool> givenUp{false};  // the object has closed it
};

// One call's hold on the socket; false when there is none.
class ZelvaneSocket::Use {
  public:
    explicit Use(const ZelvaneSocket& socket) {
        CritSecExitor lock(&socket.m_descriptorLock);
        m_descriptor = socket.m_descriptor;
        if (m_descriptor) ++m_descriptor->references;
    }
    ~Use() {
        if (m_descriptor) m_descriptor->release();
    }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    explicit operator bool() const { return m_descriptor != nullptr; }
    NetHandle handle() const { return m_descriptor->handle; }
    bool wasGivenUp() const { return m_descriptor->givenUp; }

  private:
    Descriptor* m_descriptor;
};
